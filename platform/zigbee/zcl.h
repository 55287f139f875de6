// ZCL frames: the header of one that was received, and the answers to it.
#pragma once

#include "platform/zigbee/zigbee_types.h"

enum : uint8_t {
    ZB_ZCL_SUCCESS = 0x00,
    ZB_ZCL_MALFORMED = 0x80,
    ZB_ZCL_UNSUPPORTED_COMMAND = 0x81,
    ZB_ZCL_UNSUPPORTED_GLOBAL_COMMAND = 0x82,
    ZB_ZCL_UNSUPPORTED_MAKER_COMMAND = 0x83,
    ZB_ZCL_INVALID_FIELD = 0x85,
    ZB_ZCL_UNSUPPORTED_ATTRIBUTE = 0x86,
    ZB_ZCL_READ_ONLY = 0x88,
    ZB_ZCL_NO_SPACE = 0x89,
    ZB_ZCL_INVALID_TYPE = 0x8D,
    ZB_ZCL_ABORT = 0x95,
    ZB_ZCL_NO_IMAGE = 0x98,
    ZB_ZCL_UNSUPPORTED_CLUSTER = 0xC3,
};

// Global commands.
enum : uint8_t {
    ZB_ZCL_READ = 0x00,
    ZB_ZCL_READ_RESPONSE = 0x01,
    ZB_ZCL_WRITE = 0x02,
    ZB_ZCL_WRITE_RESPONSE = 0x04,
    ZB_ZCL_CONFIGURE_REPORTING_RESPONSE = 0x07,
    ZB_ZCL_REPORT = 0x0A,
    ZB_ZCL_DEFAULT_RESPONSE = 0x0B,
};

// Bits of the frame control.
enum : uint8_t {
    ZB_ZCL_CLUSTER_SPECIFIC = 0x01,
    ZB_ZCL_MAKER_SPECIFIC = 0x04,
    ZB_ZCL_TO_CLIENT = 0x08,
    ZB_ZCL_NO_DEFAULT_RESPONSE = 0x10,
};

uint8_t emberAfNextSequence();  // 1 to 127, then 0
uint8_t zb_last_sequence();

// A frame of our own, with the next sequence number.
std::vector<uint8_t> zb_zcl_frame(uint8_t control, uint8_t id, ZB_BYTES payload);

// Nothing when the header is cut off.
std::optional<ZB_COMMAND_S> zb_zcl_parse(const ZB_MESSAGE_S& message);

// Answers with a command of the same kind, global or specific.
EmberStatus zb_zcl_answer(ZB_COMMAND_S& command, uint8_t id, ZB_BYTES payload);

// Sends a default response if one is due: to a unicast that has no answer yet
// and is no default response itself; for ZB_ZCL_SUCCESS only unless disabled.
void zb_zcl_default_response(ZB_COMMAND_S& command, uint8_t status);
