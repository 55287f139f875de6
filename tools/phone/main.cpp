// rori-phone: the stand-in phone and the installer's tool as a program, in the
// network that it is started in.
//
//   rori-phone [--dir DIRECTORY] COMMAND
//
// The directory is the stand-in cloud's, which need not run.
#include <cstdlib>
#include <iostream>

#include "tools/phone/installer_commands.h"
#include "tools/phone/phone_commands.h"

int main(int argc, char** argv) {
    WORDS words(argv + 1, argv + argc);
    const char* user_home = getenv("HOME");
    std::string dir = std::string(user_home ? user_home : ".") + "/.rori-cloud";
    if (words.size() >= 2 && words[0] == "--dir") {
        dir = words[1];
        words.erase(words.begin(), words.begin() + 2);
    }
    if (words.empty()) words = {"help"};

    const auto read_home = [&] {
        CLOUD_HOME_S home;
        (void)cloud_home_parse(cloud_read_file(dir + "/cloud.json"), home);  // else it is empty
        return home;
    };
    const TOPICS topics = {phone_commands({"", "", dir, read_home}), installer_commands({"", dir})};
    return command_run(topics, words, std::cout, std::cerr);
}
