// The kit's frames over ASH and the serial port.
//
// A link that is lost stays lost, and every command fails at once, until the
// host's tick has reset the co-processor. Host loop only; results are the
// statuses of ezsp.h.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/zigbee/ezsp.h"

// Opens the port and resets the co-processor, in up to ten attempts; in one, when
// there is firmware to flash it with.
int ezspInit();
bool ezspConnected();
void ezspClose();

// The kit's hooks `send_command` and `response_received`.
int serialSendCommand(ZB_BYTES frame);
int serialResponseReceived(std::vector<uint8_t>& frame, bool awaited);

uint32_t ezspBadFrameCount();  // since the start of the program
