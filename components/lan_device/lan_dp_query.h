// Questions for the present values of a device.
//
// A node gathers those for one gateway's devices for a second, and sends them to the
// master on "LAN_DP_QUERY". That gathers all for one target for 2 s and asks once, four
// devices every 100 ms. For a minute each answer of the target goes to all who have
// asked it, on "LAN_DP_QUERY_RSP".
//
// Call from any thread. Answers are told on the threads of the reports (lan_dp_up.h).
#pragma once

#include <string>
#include <string_view>

#include "lan_device/rori_lan_dev.h"

int rori_lan_dp_query_mod_init();
int rori_lan_dp_query_rsp_mod_init();

int lan_dp_query_ask(std::string_view dev_id, std::string_view cid);
int lan_dp_query_listen(LAN_DEV_DP_CB tell);

// Only on "ty_lan_dev" and the master: as if each panel had asked the device.
void lan_dp_query_for_all(const std::string& dev_id);
