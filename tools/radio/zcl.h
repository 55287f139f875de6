// The cluster library of a simulated device: which endpoint takes a frame, the
// global commands, and the frames that go back.
//
// An answer repeats the request's sequence number, and a frame of the device's
// own counts up. None asks for a default response.
#pragma once

#include "runtime/bytes.h"
#include "tools/radio/device.h"

constexpr uint8_t RADIO_UINT8 = 0x20;

enum class RADIO_ZCL_E : uint8_t {
    ok = 0x00,
    malformed = 0x80,
    no_command = 0x81,
    no_global_command = 0x82,
    no_maker_command = 0x83,
    invalid_field = 0x85,
    no_attribute = 0x86,
    invalid_value = 0x87,
    read_only = 0x88,
    no_room = 0x89,
    duplicate = 0x8A,
    not_found = 0x8B,
    invalid_type = 0x8D,
    invalid_image = 0x96,
    no_cluster = 0xC3,
};

// One command at one endpoint.
struct RADIO_CALL_S {
    RADIO_NODE_S& node;
    const RADIO_FRAME_S& frame;
    uint8_t endpoint;
    ByteReader in;          // the payload
    bool answered = false;  // so no default response is due

    RADIO_ATTR_S at(uint16_t id) const { return {frame.cluster, id, endpoint, frame.maker()}; }
    void answer(uint8_t command, std::span<const uint8_t> payload);  // global or not, as asked
};

struct RADIO_CLUSTER_COMMAND_S {
    uint16_t cluster;
    uint8_t id;
    size_t least;  // bytes of payload
    RADIO_ZCL_E (*run)(RADIO_CALL_S& call);
};

void radio_zcl_receive(RADIO_NODE_S& node, const RADIO_FRAME_S& frame);

// Frames of the device's own, from the cluster and endpoint of `from`.
RADIO_FRAME_S radio_zcl_report(RADIO_NODE_S& node, RADIO_ATTR_S from,
                               std::span<const uint8_t> records);
RADIO_FRAME_S radio_zcl_command(RADIO_NODE_S& node, RADIO_ATTR_S from, uint8_t command,
                                std::span<const uint8_t> payload);

// Takes a value of this type, a text with its length. An unknown type makes the reader bad.
RADIO_BYTES radio_zcl_value(ByteReader& in, uint8_t type);
bool radio_zcl_is_signed(uint8_t type);
