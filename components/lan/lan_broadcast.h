// How phones find the gateway: a broadcast to UDP 6667, under the default LAN key.
//
//   {"ip":"10.0.0.2","gwId":"...","uuid":"...","active":2,...,"clientLink":31}
//
// It goes out on the timer thread: at once when the link gets an address, then by
// the period. Each tick also wakes "lpc_task" for its idle check, and notices when
// the address has changed.
//
// Part of the service in rori_svc_lan.h, whose options reach it. Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string>

constexpr uint16_t LAN_BROADCAST_PORT = 6667;

// One that broadcasts from this address and never blocks; -1, logged.
int lan_broadcast_socket(const std::string& ip);

int lan_broadcast_start(uint32_t period_s);
void lan_broadcast_stop();
void lan_broadcast_anew();  // the link has changed: at once, from a new socket

// Members of other modules, which stand behind "version". Case does not count in
// their names. Adding empties `object`.
void lan_broadcast_add_members(cJSON* object);
void lan_broadcast_remove_members(const cJSON* object);
