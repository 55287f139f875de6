#include "tools/prompt/commands.h"

#include <algorithm>
#include <charconv>
#include <iomanip>

namespace {

constexpr size_t LINE_WIDTH = 80, HELP_AT = 36;
// What a newcomer needs, where a table has it.
constexpr std::string_view FIRST[] = {"pair",     "list",      "set",       "press",    "devices",
                                      "rule add", "phone set", "cloud off", "powercut", "exit"};
constexpr std::string_view BLANKS = " \t\r\n";

struct ENDED_S {
    int status;
    std::string why;
};

// Where the object or array at the start of `text` ends.
size_t json_size(std::string_view text) {
    int depth = 0;
    bool in_string = false;
    for (size_t at = 0; at < text.size(); at++) {
        const char c = text[at];
        if (c == '"') in_string = !in_string;
        if (in_string) {
            if (c == '\\') at++;
            continue;
        }
        if (c == '{' || c == '[') depth++;
        if ((c == '}' || c == ']') && --depth == 0) return at + 1;
    }
    command_mistake("this JSON has no end: " + std::string(text));
}

std::string take_word(std::string_view& rest) {
    const char first = rest.front();
    if (first == '"' || first == '\'') {
        const size_t end = rest.find(first, 1);
        if (end == rest.npos) command_mistake("this quote has no end: " + std::string(rest));
        const std::string word(rest.substr(1, end - 1));
        rest.remove_prefix(end + 1);
        return word;
    }
    const size_t from = first == '{' || first == '[' ? json_size(rest) : 0;
    const std::string word(rest.substr(0, rest.find_first_of(BLANKS, from)));
    rest.remove_prefix(word.size());
    return word;
}

WORDS words_of(std::string_view line) {
    WORDS words;
    for (size_t at = 0; (at = line.find_first_not_of(BLANKS)) != line.npos;) {
        line.remove_prefix(at);
        words.push_back(take_word(line));
    }
    return words;
}

std::string usage(const COMMAND_S& command) {
    return command.name + (command.arguments.empty() ? "" : " ") + command.arguments;
}

bool takes(const COMMAND_S& command, size_t count) {
    size_t least = 0;
    size_t most = 0;
    int depth = 0;
    char before = ' ';
    for (const char c : command.arguments) {
        depth += (c == '[') - (c == ']');
        if (before == ' ') most++;
        if (before == ' ' && depth == 0) least++;
        before = c;
    }
    return count >= least && (count <= most || command.arguments.find("...") != std::string::npos);
}

bool begins_with(const WORDS& words, const WORDS& start) {
    return std::ranges::mismatch(words, start).in2 == start.end();
}

// The rows whose names begin with these words.
std::vector<const COMMAND_S*> rows_under(const TOPICS& topics, const WORDS& start) {
    std::vector<const COMMAND_S*> rows;
    for (const TOPIC_S& topic : topics)
        for (const COMMAND_S& command : topic.commands)
            if (begins_with(words_of(command.name), start)) rows.push_back(&command);
    return rows;
}

[[noreturn]] void unknown(const TOPICS& topics, const std::string& word) {
    std::string names;
    for (const COMMAND_S* row : rows_under(topics, {word}))
        names += (names.empty() ? "" : ", ") + row->name;
    if (names.empty()) command_mistake("there is no command \"" + word + "\"; help lists them");
    command_mistake("there is only: " + names);
}

// The row with the longest name that the words begin with.
const COMMAND_S& find_row(const TOPICS& topics, const WORDS& words) {
    const COMMAND_S* found = nullptr;
    for (const COMMAND_S* row : rows_under(topics, {words[0]}))
        if (begins_with(words, words_of(row->name)) &&
            (!found || row->name.size() > found->name.size()))
            found = row;
    if (!found) unknown(topics, words[0]);
    return *found;
}

// The text from column `at` on, broken between words. The line has `used` characters.
void fill(std::string_view text, size_t used, size_t at, std::ostream& out) {
    while (!text.empty()) {
        out << std::string(at - used, ' ');
        size_t size = std::min(text.size(), LINE_WIDTH - at);
        if (size < text.size()) size = text.rfind(' ', size);
        out << text.substr(0, size) << '\n';
        text.remove_prefix(std::min(text.size(), size + 1));
        used = 0;
    }
}

void list_row(const COMMAND_S& command, std::ostream& out) {
    const std::string line = "  " + usage(command);
    out << line;
    if (line.size() + 2 <= HELP_AT) return fill(command.help, line.size(), HELP_AT, out);
    out << '\n';
    fill(command.help, 0, HELP_AT, out);
}

void list_topic(const TOPIC_S& topic, std::ostream& out) {
    fill(topic.title, 0, 0, out);
    for (const COMMAND_S& command : topic.commands) list_row(command, out);
}

void list_first(const TOPICS& topics, std::ostream& out) {
    out << "For a start:\n";
    for (const std::string_view name : FIRST)
        for (const TOPIC_S& topic : topics)
            for (const COMMAND_S& command : topic.commands)
                if (command.name == name) list_row(command, out);
    std::string names;
    for (const TOPIC_S& topic : topics)
        names += (names.empty() ? "" : ", ") + topic.title.substr(0, topic.title.find(':'));
    out << "The rest by topic, as in: help rules\n";
    fill(names, 0, 2, out);
    out << "help all shows everything, help COMMAND an example.\n";
}

void help(const TOPICS& topics, const WORDS& name, std::ostream& out) {
    if (name.empty()) return list_first(topics, out);
    bool is_topic = false;
    for (const TOPIC_S& topic : topics) {
        if (name[0] != "all" && (name.size() > 1 || !topic.title.starts_with(name[0] + ':')))
            continue;
        list_topic(topic, out);
        is_topic = true;
    }
    if (is_topic) return;
    const auto rows = rows_under(topics, name);
    if (rows.empty()) unknown(topics, name[0]);
    for (const COMMAND_S* row : rows)
        out << usage(*row) << "\n  " << row->help << "\n  Example: " << row->example << '\n';
}

void carry_out(const TOPICS& topics, const WORDS& words, std::ostream& out) {
    if (words.empty()) return;
    if (words[0] == "help") return help(topics, {words.begin() + 1, words.end()}, out);
    const COMMAND_S& command = find_row(topics, words);
    const WORDS args(words.begin() + std::ssize(words_of(command.name)), words.end());
    if (!takes(command, args.size())) command_mistake("usage: " + usage(command));
    command.run(args, out);
}

int status_of(const std::function<void()>& work, std::ostream& out, std::ostream& err) {
    try {
        work();
        out.flush();
        return 0;
    } catch (const ENDED_S& ended) {
        out.flush();
        err << ended.why << std::endl;
        return ended.status;
    }
}

}  // namespace

int command_run(const TOPICS& topics, const WORDS& words, std::ostream& out, std::ostream& err) {
    return status_of([&] { carry_out(topics, words, out); }, out, err);
}

int command_run_line(const TOPICS& topics, std::string_view line, std::ostream& out,
                     std::ostream& err) {
    return status_of([&] { carry_out(topics, words_of(line), out); }, out, err);
}

void command_fail(const std::string& why) {
    throw ENDED_S{COMMAND_FAILED, why};
}

void command_mistake(const std::string& what) {
    throw ENDED_S{COMMAND_MISTAKE, what};
}

int64_t command_number(const std::string& word, std::string_view argument, int64_t least,
                       int64_t most) {
    int64_t number = 0;
    const char* end = word.data() + word.size();
    const auto read = std::from_chars(word.data(), end, number);
    if (read.ec != std::errc() || read.ptr != end || number < least || number > most)
        command_mistake(std::string(argument) + " takes a whole number from " +
                        std::to_string(least) + " to " + std::to_string(most) + ", not \"" + word +
                        '"');
    return number;
}

bool command_on_or_off(const std::string& word) {
    if (word != "on" && word != "off") command_mistake('"' + word + "\" is neither on nor off");
    return word == "on";
}
