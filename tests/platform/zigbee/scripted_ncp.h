// A co-processor in the place of the link: it notes the kit's commands, and
// answers each with zeros unless the test has an answer.
#pragma once

#include <gmock/gmock.h>

#include <deque>
#include <map>

#include "platform/zigbee/ezsp.h"
#include "platform/zigbee/framework.h"
#include "runtime/bytes.h"
#include "tests/platform/zigbee/hex.h"

class ScriptedNcp final {
public:
    ScriptedNcp() {
        zb_ezsp_speak(ZB_EZSP_VERSION);
        zb_hooks().send_command = [this](ZB_BYTES frame) { return take(frame); };
        zb_hooks().response_received = [this](std::vector<uint8_t>& frame, bool awaited) {
            if (line.empty()) return awaited ? EZSP_ERROR_NO_RESPONSE : EZSP_NO_RX_DATA;
            frame = line.front();
            line.pop_front();
            return EZSP_SUCCESS;
        };
    }

    void callback(uint8_t id, ZB_BYTES parameters) {
        line.push_back(ByteWriter().bytes(hex("00 90 FF 00")).u8(id).bytes(parameters).take());
        ezspTickStep();
    }

    // From endpoint 1 of a node. Type 0 is a unicast, 4 a broadcast.
    void message(uint16_t node, uint16_t cluster, const std::string& bytes, uint8_t endpoint = 1,
                 uint8_t type = 0) {
        ByteWriter out;
        out.u8(type).le16(0x0104).le16(cluster).u8(endpoint == 0 ? 0 : 1).u8(endpoint);
        out.bytes(hex("40 00 00 00 21 C8 D8")).le16(node).le16(0xFFFF);
        callback(0x45, out.u8(uint8_t(hex(bytes).size())).bytes(hex(bytes)).view());
    }

    // The parameters of the commands with this id since the last call for it.
    std::vector<std::string> got(uint8_t id) { return std::exchange(commands_[id], {}); }

    // The messages of the unicasts since the last call, with "; " between them.
    std::string unicasts() {
        constexpr size_t HEAD = 16 * 3;
        std::string all;
        for (const std::string& sent : got(0x34))
            all += (all.empty() ? "" : "; ") + sent.substr(HEAD);
        return all;
    }

    std::map<uint8_t, std::string> answers{{0x18, "02"}};  // joined
    bool mute = false;
    std::deque<std::vector<uint8_t>> line;  // to the host
    std::string last_frame;                 // from it

private:
    int take(ZB_BYTES frame) {
        last_frame = hex_text(frame);
        if (mute) return EZSP_SUCCESS;
        const uint8_t id = frame[4];
        commands_[id].push_back(hex_text(frame.subspan(5)));
        ByteWriter out;
        out.u8(frame[0]).bytes(hex("80 FF 00")).u8(id);
        line.push_back((answers.contains(id) ? out.bytes(hex(answers[id])) : out.fill(40)).take());
        return EZSP_SUCCESS;
    }

    std::map<uint8_t, std::vector<std::string>> commands_;
};
