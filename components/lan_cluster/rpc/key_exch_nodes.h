// The two ends of key exchanges (key_exch.h) on TCP 6682.
//
// Node A connects, on the thread "lan_key_exch". Node B serves one connection at a
// time on "lan_nsvr"; while this gateway follows a master, only from its addresses.
// Call from any thread; nothing waits. Callbacks run with no lock held.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "lan_cluster/decisions/supervision.h"

constexpr uint16_t LAN_KEY_EXCH_PORT = 6682;

using LAN_KEY_EXCH_CB = std::function<void(const LAN_KEY_EXCH_RESULT_S& outcome)>;

// `tell` hears how it finished, within 30 s, unless it is cancelled before.
void lan_key_exch_nodeA_start(uint32_t attempt, uint32_t ip, const std::string& local_key,
                              LAN_KEY_EXCH_CB tell);
void lan_key_exch_nodeA_cancel(uint32_t attempt);

// `tell` hears only of success: anybody can connect and fail.
int lan_key_exch_nodeB_init(LAN_KEY_EXCH_CB tell);  // opens nothing yet
void lan_key_exch_nodeB_open();                     // unless it is open
