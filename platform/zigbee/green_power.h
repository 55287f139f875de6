// Green Power, the least of it: the gateway as the sink that switches are paired with.
//
// A frame that the co-processor hears itself becomes a Notification from node 0,
// as if a proxy had passed it on. Keys that travel encrypted are refused.
#pragma once

#include <optional>

#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/zigbee_types.h"

// Devices are paired only in this mode. It ends by itself after the seconds of
// the Green Power server's attribute 0x0004.
constexpr uint8_t ZB_GP_MODE_ENTER = 0x09, ZB_GP_MODE_LEAVE = 0x00;
EmberStatus zb_gp_commissioning_mode(uint8_t options);
bool zb_gp_exits_on_pairing();  // the mode is on, and is to end with the first pairing

constexpr uint8_t ZB_GP_COMMISSIONING = 0xE0, ZB_GP_DECOMMISSIONING = 0xE1;

// What a device has sent.
struct ZB_GP_FRAME_S {
    ZB_GPD_ADDRESS_S address{};
    uint32_t counter = 0xFFFFFFFF;
    uint8_t command = 0;
    ZB_BYTES payload{};
};

// Gives the sink a frame, and nobody else: with ZB_GP_DECOMMISSIONING the device is unpaired.
void zb_gp_inject(const ZB_GP_FRAME_S& frame);

// The record of the device that was commissioned last; zeros from then on.
ZB_GP_RECORD zb_gp_take_record();

// The command Pairing, and bits of its options.
constexpr uint8_t ZB_GP_PAIRING = 0x01;
constexpr uint32_t ZB_GP_ADD_SINK = 1 << 3, ZB_GP_REMOVE_GPD = 1 << 4;
std::optional<ZB_GP_PAIRING_S> zb_gp_pairing_parse(ZB_BYTES payload);  // nothing: cut off

uint8_t zb_gp_server(ZB_COMMAND_S& command);  // from a proxy; a ZCL status

// For ezsp_callbacks.cpp: the co-processor has heard it.
void zb_on_gp_frame(const ZB_GP_FRAME_S& frame, uint8_t link, bool paired);
