// What the host does with each message of the device layer.
//
// One that is too short for its type, or names a device by anything but 16
// hexadecimal digits, is logged and dropped. No failure is answered. Host thread only.
#pragma once

#include <span>

#include "tal_zigbee_host_slabs/host_message.h"

struct HOST_COMMAND_S {
    TO_HOST_E type;
    const char* log_text;                           // may be null
    bool (*run)(std::span<const uint8_t> payload);  // false: the payload is not of its type
};
std::span<const HOST_COMMAND_S> rori_host_msg_handler_table();

void host_command_dispatch(const TY_Z3_MSG_S& msg);

// The radio is up again. Opens the window that its reset has closed, and sends away the
// devices that were deleted meanwhile.
void host_radio_is_up();
