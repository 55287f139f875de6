// What the client writes to a device and reads from it, by protocol version.
//
//          frame        its key   the 15-byte header of types 7, 13 and 8
//   "3.3"  55AA, CRC    local     in the clear, before the encrypted text
//   "3.4"  55AA, HMAC   session   encrypted with the text
//   "3.5"  LPV35        session   encrypted with the text
//
// The frames that negotiate a session key go under the local key. Pure; any thread.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "lan/lan_frame.h"
#include "runtime/json_ptr.h"

constexpr int LPC_RECV_FAILED = -15;  // also: a 55AA frame that does not open

struct LPC_PROTOCOL_S {
    std::string_view pv;
    LAN_FORM_E answer_form;
    bool has_session;
};
const LPC_PROTOCOL_S* lpc_protocol_find(std::string_view pv);  // null: unknown

// A frame from a device.
struct LPC_FRAME_S {
    uint32_t ret = 0;  // not 0: the device refuses, and there is no `data`
    uint32_t type = 0;
    uint32_t seq = 0;
    std::string raw;
    std::string data;  // the plain text, without the header
    std::string id;    // of the device
    std::string pv;
    uint32_t hdr1 = 0;  // the header's serial number and source
    uint32_t hdr2 = 0;
};

// Sending is two steps, of which only the second needs the sequence number. The
// first puts a command's text under its header, and leaves any other as it is.
int lpc_pack_payload(const LPC_PROTOCOL_S& protocol, uint32_t type, std::string_view text,
                     std::string_view local_key, std::string& payload);
int lpc_pack_frame(const LPC_PROTOCOL_S& protocol, uint32_t seq, uint32_t type,
                   std::string_view payload, std::string_view key, std::string& out);

// `bytes` is one frame. A heartbeat says nothing, so it is not opened. Leaves `id` empty.
int lpc_unpack_frame(const LPC_PROTOCOL_S& protocol, std::string_view bytes, std::string_view key,
                     LPC_FRAME_S& out);

// Null unless the text is one JSON object and nothing more; only such a text may be
// put into another.
JSON_PTR lpc_parse_object(const std::string& text);
