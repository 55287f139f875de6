// The settings of the serial line to the co-processor, and the options that give them.
#pragma once

#include <cstdint>
#include <span>
#include <string>

enum class NCP_RESET_E {
    frame,   // RST alone
    reopen,  // the port is opened and closed first, which drops its control lines
    custom,  // ncpSerialResetCustom first
};

struct NCP_SERIAL_CONFIG_S {
    std::string port = "/dev/ttyS0";
    uint32_t baud_rate = 115200;
    uint8_t stop_bits = 1;
    bool rts_cts = true;  // else XON/XOFF
    uint16_t out_block_len = 256;
    uint16_t in_block_len = 256;
    NCP_RESET_E reset_method = NCP_RESET_E::frame;
    uint8_t trace_flags = 0;  // not 0: each command and frame is logged, without its parameters
};

// The one record; the host's loop alone touches it. It counts from the next opening on.
NCP_SERIAL_CONFIG_S& ncpHostSerialConfig();

// `argv` begins with the program's name:
//   -n 0|1   first, if at all: 115200 baud with RTS/CTS, or 57600 with XON/XOFF
//   -p PORT  /dev/ttyS1, ttyS1 or 1      -b RATE   -s 1|2 stop bits   -f r|x flow control
//   -i 0|1, -o 0|1 bytewise or in blocks -r d|r|c reset method        -t FLAGS
// False, with a log line and no change, when one is invalid. A port that is not
// there is logged, but it may come yet.
bool ncpSerialOptionsParse(std::span<const std::string> argv);
