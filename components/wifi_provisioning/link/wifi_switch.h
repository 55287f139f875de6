// Moves the station to another network: a list of them is tried in turn, while
// the monitor (wifi_connect.h) rests.
//
//   connect -> wait --joined, and `on_joined` agrees--> done
//      ^        | no router, the time is over, or it doesn't agree
//      +- next -+--none left--> `on_failed`
//
// One switch at a time. A requested one ends a search, and nothing ends it but a
// network that is set outright. On the queue "wifi" (link/wifi_state.h).
#pragma once

#include <functional>
#include <vector>

#include "wifi_provisioning/link/wifi_state.h"

struct WIFI_TRY_S {
    WIFI_NETWORK_S network;
    std::function<int()> on_joined;  // 0 agrees; none: the time is waited out
};

struct WIFI_SWITCH_S {
    // A user has asked for it: a network has 45 s, and counts once the cloud is reached.
    // Else it is a search: 35 s, and the address is enough.
    bool is_requested = false;
    std::vector<WIFI_TRY_S> tries;    // at least one
    std::function<void()> on_failed;  // may be none
};

int wifi_switch_begin(WIFI_SWITCH_S plan);  // -1: a requested one is under way
bool wifi_switch_is_requested();
void wifi_switch_cancel();

int wifi_switch_connect(const WIFI_NETWORK_S& network);  // logs its failure

// For a phone over Bluetooth: to that network or back, and the cloud is told of a success.
int rori_wifi_switch_start(const WIFI_NETWORK_S& network);
