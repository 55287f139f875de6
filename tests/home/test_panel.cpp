/*
 * Runs `test_panel` on a machine and cuts each answer out of its log by a fresh tag: "ask-1 gives
 * 0: a :ask-1 ends." gives status 0 and the text "a".
 */
#include "tests/home/test_panel.h"

bool TestPanel::start(std::vector<std::string> options) {
    options.insert(options.begin(), program("test_panel"));
    return machine.program.start(std::move(options));
}

TestPanel::ANSWER_S TestPanel::ask(const std::string& line) {
    const std::string tag = "ask-" + std::to_string(++asked_);
    const std::string head = tag + " gives ";
    const std::string tail = " :" + tag + " ends.";
    // A failed write or wait gives the empty answer, with status -1.
    if (!machine.program.type(tag + ' ' + line) || !machine.program.wait_log(tail)) return {};
    const std::string log = machine.program.log();
    const size_t status = log.rfind(head) + head.size();
    const size_t text = log.find(": ", status) + 2;
    return {std::stoi(log.substr(status, text - status)), log.substr(text, log.rfind(tail) - text)};
}
