// Envelopes of messages: a 15-byte head and the JSON text in it.
//
//   0   3  version text        7   4  serial number, big-endian
//   3   4  zero               11   4  source of the serials, big-endian
//  15      the text, by version:
//            "2.0" to "2.3"  {"protocol","t","data"}, sealed with the head as
//                            additional data (the cloud's topics)
//            "3.3"           the command itself with "t" as its last member,
//                            AES-128-ECB (LAN)
//            "3.4", "3.5"    {"protocol","t","data"} in the clear, because the
//                            frame around it is encrypted (LAN); source is 1
//
// A version is taken only on its own road, so that a message in the clear
// never passes for one of the cloud. Pure: no state, any thread.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

constexpr int PROTOCOL_CMD_LAN = 0;
constexpr int PROTOCOL_CMD_CLOUD = 1;
constexpr size_t PROTOCOL_HEAD_SIZE = 15;

struct PROTOCOL_HEAD_S {
    std::string version;
    uint32_t serial = 0;
    uint32_t source = 0;
};

// `data` is JSON text, `key` the 16-character local key of the device. Results:
// 0; -1 for an unknown version or a message that does not open; -2 for a
// missing argument or a payload that is too short.
int rori_pack_protocol_data(int cmd_type, std::string_view version, std::string_view data,
                            uint32_t protocol, uint32_t serial, uint32_t source,
                            std::string_view key, std::string& out);
int rori_parse_protocol_data(int cmd_type, std::string_view version, std::string_view payload,
                             std::string_view key, std::string& text,
                             PROTOCOL_HEAD_S* head = nullptr);

// The same for LAN devices.
int rori_pack_protocol_data(std::string_view version, std::string_view data, uint32_t protocol,
                            uint32_t serial, uint32_t source, std::string_view key,
                            std::string& out);
int rori_parse_protocol_data(std::string_view version, std::string_view payload,
                             std::string_view key, std::string& text,
                             PROTOCOL_HEAD_S* head = nullptr);

// The same bytes; the members of the JSON object `extra` (may be empty) follow
// "data" in the message.
int rori_pack_special_protocol_data(int cmd_type, std::string_view version, std::string_view data,
                                    std::string_view extra, uint32_t protocol, uint32_t serial,
                                    uint32_t source, std::string_view key, std::string& out);
int rori_parse_special_protocol_data(int cmd_type, std::string_view version,
                                     std::string_view payload, std::string_view key,
                                     std::string& text);

// The steps of packing, for a sender that sets the time or the IV itself.
std::string protocol_text(uint32_t protocol, int64_t posix_s, std::string_view data,
                          std::string_view extra = {});
// The JSON object with "t" as its last member; empty when it is no object.
std::string protocol_with_time(std::string_view object, int64_t posix_s);
std::string protocol_head(const PROTOCOL_HEAD_S& head);

// Tells messages that were received before. Senders draw a serial and send in
// two steps, so messages may overtake each other: of each of the last 5 sources
// the newest 65 serials are told apart, older ones count as received. A sender
// that starts anew takes a new source and may begin at any serial.
class ReplayWindow final {
public:
    bool accept(uint32_t source, uint32_t serial);  // false: was here before

private:
    struct SOURCE_S {
        uint32_t source;
        uint32_t highest;
        uint64_t below;  // bit n: serial highest - 1 - n was here
    };
    std::vector<SOURCE_S> sources_;  // the one heard last stands last
};
