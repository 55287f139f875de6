// Serial ports, for the radio that hangs on one.
//
// A port id is the type in the high 16 bits (0: /dev/ttyS, 1: /dev/ttyUSB)
// and the number, 0 to 31, in the low ones. Reading never waits: ask
// tkl_uart_wait_for_data first.
#pragma once

#include <cstdint>
#include <span>

#include "runtime/bytes.h"

enum : uint32_t { UART_PARITY_NONE, UART_PARITY_ODD, UART_PARITY_EVEN };
enum : uint32_t { UART_FLOW_NONE, UART_FLOW_RTSCTS, UART_FLOW_XONXOFF };
constexpr uint32_t UART_STOP_BITS_2 = 3;  // any other value means one

struct TKL_UART_CFG_S {
    uint32_t baudrate = 115200;  // 9600 for a rate that the port doesn't know
    uint32_t parity = UART_PARITY_NONE;
    uint32_t databits = 8;
    uint32_t stopbits = 1;
    uint32_t flowctrl = UART_FLOW_NONE;
};

constexpr uint32_t tkl_uart_port(uint16_t type, uint16_t number) {
    return uint32_t{type} << 16 | number;
}

// -2 bad port id, -6 no such device, -1 not configured. An open port is
// closed first.
int tkl_uart_init(uint32_t port_id, const TKL_UART_CFG_S& cfg);
int tkl_uart_deinit(uint32_t port_id);
// The count, less than asked for or 0 when the line is busy; -1 not open, -14
// failed.
int tkl_uart_write(uint32_t port_id, std::span<const uint8_t> data);
// The count, 0 when nothing is there; -1 not open, -15 failed or unplugged.
int tkl_uart_read(uint32_t port_id, std::span<uint8_t> buffer);
// 0 when there is data or reading would fail, -20 after the time; -1 not open.
// -1 ms waits for ever.
int tkl_uart_wait_for_data(uint32_t port_id, int timeout_ms);
