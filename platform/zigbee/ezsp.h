// EZSP: commands to the co-processor with their responses, and its callbacks.
//
// A command waits for its response. Callbacks that come meanwhile are queued,
// and only ezspTickStep dispatches them: so a hook may send commands, and is
// never entered from within one.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/zigbee/zigbee_types.h"

// Statuses of the link.
constexpr int EZSP_SUCCESS = 0x00;
constexpr int EZSP_HOST_FATAL_ERROR = 0x21;
constexpr int EZSP_NO_TX_SPACE = 0x25;
constexpr int EZSP_NO_RX_DATA = 0x27;
constexpr int EZSP_NOT_CONNECTED = 0x28;
constexpr int EZSP_ERROR_NO_RESPONSE = 0x39;
constexpr int EZSP_ERROR_QUEUE_FULL = 0x41;
constexpr int EZSP_ERROR_SERIAL_INIT = 0x54;
constexpr int EZSP_ERROR_LINE_NOISE = 0x57;

constexpr uint8_t ZB_EZSP_VERSION = 7;

// After a reset of the co-processor: the next command is its first.
void zb_ezsp_restart();
// The header takes the form of this protocol version from now on.
void zb_ezsp_speak(uint8_t version);

// Carries every command. The response's parameters; nothing when none came, or
// the co-processor called the command invalid.
std::optional<std::vector<uint8_t>> zb_ezsp_command(uint8_t id, ZB_BYTES parameters);

// Takes what has arrived, and dispatches all callbacks that are there.
void ezspTickStep();
bool zb_callbacks_wait();  // some are queued

// The co-processor has said that it holds callbacks back; ezspCallback fetches one.
bool ezspCallbackPending();
void ezspCallback();
