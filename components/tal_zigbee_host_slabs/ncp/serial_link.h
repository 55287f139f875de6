// The bytes between the serial port and the ASH link.
//
// The thread "host_ncp_uart" moves what arrives into a queue of 10 KiB, so that
// nothing is lost while the host's loop is busy, and signals ncpSerialWakeFd.
// All calls belong to the host's loop. Results are the statuses of ezsp.h.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/zigbee/ezsp.h"

constexpr int32_t NCP_NO_PORT = -1;

int32_t ncpSerialPortId(std::string_view name);  // as tkl_uart.h wants it, or NCP_NO_PORT

// Opens the configured port, for the caller alone to use. The bootloader knows
// no flow control and only one stop bit.
int ezspSetupSerialPort(int32_t& port, std::string& error, bool bootloader);

// A time-out of the line, for plat_now_ms. The peer gets no quicker when that clock runs fast.
int64_t ncpLineTimeout(int64_t timeout_ms);

// Opens the link's port anew, with empty buffers. `tolerant`: a failure is none.
int ezspInternalSerialInit(bool tolerant);
int ncpSerialInit();
void ncpSerialClose();  // when it returns, the reader has left the port
void ncpSerialReopen();
inline void ncpSerialResetCustom() {}  // no board has a line for it
int32_t ncpSerialGetPort();
bool ncpSerialFailed();  // the open port can no longer be read

// Told 1 when the port was opened, 0 when it was closed. False: there is one already.
bool ncpSerialPortRegisterCallback(std::function<void(int event, int32_t port)> callback);

// Readable while bytes wait, or the port has failed: poll it, don't read it. It
// stays the same descriptor, also before the first opening.
int ncpSerialWakeFd();

int ncpSerialReadAvailable(uint16_t& count);
int ncpSerialReadByte(uint8_t& byte);
void ncpSerialReadFlush();
// Drops the rest of a broken frame, as far as it has been read; the count.
size_t ncpAshFlagCheck();

void ncpSerialWriteByte(uint8_t byte);  // a full block is flushed
int ncpSerialWriteAvailable();
// What the port does not take now stays for the next time: EZSP_NO_TX_SPACE.
int ezspSerialWriteFlush();

void ncpDebugFlush();
