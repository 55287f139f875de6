// How far the start of the Zigbee network is, and what the host has told of it.
//
// Call from any thread. Only network/start.cpp changes it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "tal_zigbee_host_slabs/host_message.h"

enum TY_Z3_STATUS_E : uint32_t {
    TY_Z3_MSG_INIT = 0,      // the port is not open
    TY_Z3_MSG_CHECK = 1,     // the host has not answered
    TY_Z3_NET_INIT = 2,      // it has
    TY_Z3_NET_CREATE = 3,    // it was told to form a network
    TY_Z3_NET_INFO_GOT = 4,  // it has told of its network
    TY_Z3_NET_INFO_REQ = 5,  // it is being asked for that
    TY_Z3_NET_SAVED = 8,     // passed at once
    TY_Z3_INIT_END = 9,
};

struct TY_Z3_GLOBALS_S {
    TY_Z3_STATUS_E eTyZ3status = TY_Z3_MSG_INIT;
    TAL_ZG_NWK_INFO_S net;     // as the host told it last; empty before
    uint32_t net_answers = 0;  // how often it has
};
TY_Z3_GLOBALS_S rori_z3_get_globals();
std::string rori_z3_get_user_cfg_str();  // the radio's EUI-64; empty while it is unknown
bool rori_z3_host_is_connected();

// `change` runs under the lock, and only touches what it gets.
void rori_z3_globals_change(const std::function<void(TY_Z3_GLOBALS_S&)>& change);
bool rori_z3_globals_wait(TY_Z3_STATUS_E status, int64_t wait_ms);  // whether it has come
