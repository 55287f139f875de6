// The world around the device OS, for its tests: the cloud, the network, the
// phone apps and the services that it starts, all played by the test. Stores,
// events, queues and the control record are the real ones.
//
// Timers run only when the test fires them, so nothing here waits.
//
// Its notes: "state 3", "event dev.run", "status 1", "api rori...".
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "network_link/network_link.h"
#include "notes.h"
#include "one_life.h"
#include "svc_devos/rori_svc_devos.h"
#include "test_cloud.h"

struct WORLD_S {
    WORLD_S();

    std::atomic<bool> link_up = true;
    std::function<void()> on_mqtt_start;
    std::function<void()> on_net_stat;  // between the question and its answer
    NETMGR_LINKAGE_S link = {.type = NETMGR_LINK_WIRED,
                             .flags = NETMGR_FLAG_NETWORK};  // the active one
    int8_t rssi = 0;
    // Answers the requests of the API; without it they fail.
    std::function<ANSWER_S(const std::string& api, const std::string& body)> cloud;
};
extern WORLD_S world;

// The cloud's answer to an activation, with a schema of its own for each name.
std::string activation_answer(const std::string& name);
std::string local_key(const std::string& name);  // in that answer

// A message of the cloud's broker, or a request of its protocol 22, to the
// handler of the gateway. -1 when there is none.
int deliver(uint32_t protocol, const std::string& message);
int deliver_request(const std::string& request);

// Lets each running timer fire once; their periods, shortest first.
std::vector<uint64_t> fire_timers();

// Waits until both queues have done what they have.
void settle();

DEVOS_INIT_PARAM_S this_firmware();

// Opens the store in `folder`, with an identity if it has none, and notes from
// now on what the device OS tells.
void power_on(const std::string& folder);
// The same, and starts the device OS.
void boot(const std::string& folder, const DEVOS_INIT_PARAM_S& firmware = this_firmware());

// A phone delivers a token.
void bind(const std::string& token, uint32_t attempts = 0);
