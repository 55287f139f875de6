// The co-processor's bootloader: its text menu, and the upload by XMODEM-CRC.
//
// It uses the port while the EZSP link is closed, and waits 5 s for each byte.
// After a failed start or a reboot the port is closed. Host loop only.
#pragma once

#include <cstdint>

#include "platform/zigbee/zigbee_types.h"

constexpr size_t XMODEM_BLOCK = 128;

bool ncpBootloaderCommsStart();  // opens the port, and chooses "upload"
bool ncpBootloaderReboot();      // chooses "run", and closes the port
void ncpBootloaderDelay();       // the 4 s that either program takes to start

bool checkForBootloaderMenu();
bool checkForXmodemStart();

void xmodemStateInit();
bool xmodemSendData(ZB_BYTES bytes, bool last);
bool xmodemSendBlock(uint8_t number, std::span<const uint8_t, XMODEM_BLOCK> data);

bool emAfBootloadSendData(ZB_BYTES bytes);
bool bootloadSendByte(uint8_t byte);
bool bootloadSendByteTwice(uint8_t byte);
bool emAfBootloadWaitChar(uint8_t& byte, bool check, uint8_t expected);
