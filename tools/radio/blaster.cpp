// An infrared blaster. It keeps the files of its remotes and notes every other command;
// pressed while it learns, it has seen a key of somebody's remote.
#include "runtime/json_ptr.h"
#include "runtime/types.h"
#include "tools/radio/air.h"
#include "tools/radio/role.h"

namespace {

constexpr uint8_t STUDY = 0, SEND_KEYS = 1, SEND_CODES = 2, DELETE = 3, LEARNED = 4, FILE_WHOLE = 6,
                  FILE_MORE = 7;
constexpr size_t NOTED_MAX = 256;

// 4000, 2000, 500 seven times, 1500, 500, 1500, 500 and 30000 µs, packed.
constexpr uint8_t SEEN[] = {0x05, 0xA0, 0x0F, 0xD0, 0x07, 0xF4, 0x01, 0xE0, 0x03,
                            0x01, 0x01, 0xDC, 0x05, 0x80, 0x03, 0x01, 0x30, 0x75};

// Text that is not JSON is refused before anything changes. File commands end up in `files` only,
// and all others, DELETE included, in `commands`.
RADIO_ZCL_E on_command(RADIO_CALL_S& call) {
    RADIO_BLASTER_S& blaster = call.node.blaster;
    const uint8_t command = call.frame.command();
    const std::string text(text_of(call.in.rest()));
    const JSON_PTR json(cJSON_Parse(text.c_str()));
    if (!json) return RADIO_ZCL_E::malformed;
    const std::string remote = json_string(json.get(), "vir_id");

    // The sense is inverted: 0 starts learning and another number ends it.
    if (command == STUDY) blaster.is_learning = json_int(json.get(), "study") == 0;
    // A whole file replaces all that is held for its remote, while FILE_MORE adds a piece. One
    // whole file and two more pieces leave three entries, in order of arrival.
    if (command == DELETE || command == FILE_WHOLE)
        std::erase_if(blaster.files, [&](const auto& file) { return file.remote == remote; });
    if (command == FILE_WHOLE || command == FILE_MORE) {
        blaster.files.push_back({remote, text});
        return RADIO_ZCL_E::ok;
    }
    // At 256 notes the oldest makes room. A note is the number, a blank and the text, as in "1
    // {}".
    if (blaster.commands.size() == NOTED_MAX) blaster.commands.erase(blaster.commands.begin());
    blaster.commands.push_back(std::to_string(command) + ' ' + text);
    return RADIO_ZCL_E::ok;
}

// The button does not matter. Learning stays on after a press, so the next one sends the same code
// again, until a STUDY command ends it.
int press(RADIO_NODE_S& node, uint8_t /*button*/) {
    if (!node.blaster.is_learning) return OPRT_NOT_FOUND;
    air_send(node, radio_zcl_command(node, {RADIO_INFRARED_CLUSTER}, LEARNED, SEEN));
    return 0;
}

constexpr RADIO_CLUSTER_COMMAND_S COMMANDS[] = {
    {RADIO_INFRARED_CLUSTER, STUDY, 2, on_command},
    {RADIO_INFRARED_CLUSTER, SEND_KEYS, 2, on_command},
    {RADIO_INFRARED_CLUSTER, SEND_CODES, 2, on_command},
    {RADIO_INFRARED_CLUSTER, DELETE, 2, on_command},
    {RADIO_INFRARED_CLUSTER, FILE_WHOLE, 2, on_command},
    {RADIO_INFRARED_CLUSTER, FILE_MORE, 2, on_command},
};

}  // namespace

constinit const RADIO_ROLE_S RADIO_BLASTER = {"blaster", COMMANDS, nullptr, press};
