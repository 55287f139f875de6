// Plays the process of the wall panel's screen, which reads what `kembr` prints.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/json_ptr.h"

constexpr char SCREEN_FOLDER[] = "/customer/dwellbox";  // the screen's own: `kembr` doesn't make it
constexpr const char* SCREEN_LISTS[] = {"/customer/dwellbox/kvr_dev_list",
                                        "/customer/dwellbox/kvr_scene_list"};
constexpr char SCREEN_QRCODE[] = "/tmp/qrcode";

// The whole messages in `output` from `position` on, which moves behind the last. Each is one
// line of JSON; an empty one didn't parse.
inline std::vector<std::string> screen_messages(std::string_view output, size_t& position) {
    constexpr std::string_view BEGIN = "\33[34;1mdbRam:\n", END = "\n\33[0m\n";
    std::vector<std::string> messages;
    for (;;) {
        const size_t begin = output.find(BEGIN, position);
        const size_t end = output.find(END, begin);
        if (end == output.npos) return messages;
        const std::string text(output.substr(begin, end - begin).substr(BEGIN.size()));
        messages.push_back(json_text(JSON_PTR(cJSON_ParseWithOpts(text.c_str(), nullptr, true))));
        position = end + END.size();
    }
}
