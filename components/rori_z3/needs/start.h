// What the start of the network tells the Zigbee service, and asks it.
#pragma once

#include <cstdint>

constexpr int ZG_ERRNO_HOST_CONNECT_FAIL = 2;
int rori_zigbee_errno_notify(int error);
void rori_zigbee_host_connect_post();                // "ty_z3_msg": at each answer of the host
int rori_zigbee_read_app_channel(uint8_t& channel);  // 0: one is stored
