// The road between the Zigbee host and the device layer: UDP on the loopback.
//
// Whoever can send here opens the network and commands the locks. So the ports
// are bound to 127.0.0.1, by one program only, and what comes from another
// address is dropped. Nothing is acknowledged: a message is lost when its
// receiver is away or some 180 messages behind.
//
// Send from any thread; no call pauses.
#pragma once

#include <cstdint>

#include "tal_zigbee_host_slabs/host_message.h"

constexpr uint16_t Z3_HOST_PORT = 12121;
constexpr uint16_t Z3_DEVICE_LAYER_PORT = 12122;
constexpr uint16_t Z3_DEBUG_PORT = 12123;  // for a diagnostic program

// A socket that receives on `port`, or -1, as when the port is taken.
int host_channel_open(uint16_t port);

// The next message; false when none came within `wait_ms` (0: just look, -1: for
// ever) or the one that came was dropped.
bool host_channel_recv(int fd, TY_Z3_MSG_S& msg, int wait_ms);

// 0, also when nobody listens; -1 for a failed send or an overlong payload.
int host_channel_send(uint16_t port, const TY_Z3_MSG_S& msg);

// What the host calls: to the device layer, and to the debug port.
int rori_msg_send_now(const TY_Z3_MSG_S& msg);
int rori_msg_send_dbg(const TY_Z3_MSG_S& msg);
