// The two roads of the cluster's rules: each node's reports go to the master, where
// the rules run, and their actions (remote_actions.h) to the device's gateway. Up to
// three messages that wait for the same gateway travel as one array.
//
// Call from any thread; nothing waits. Received messages run on "lan_rpc" in their
// order. No lock is held over a handler.
#pragma once

#include <cjson/cJSON.h>

#include <functional>
#include <string>
#include <string_view>

#include "lan_cluster/messages/transfer_queues.h"

// After the cluster's start. After a failure the next call goes on at the step that
// failed; the own id counts in any case.
int lan_scene_linkage_base_init(std::string_view own_gw_id);
bool __is_self_gw_id(std::string_view gw_id);

// Gets the reports of the whole cluster on the master, its own in the reporting
// thread. `dps` is such as {"1":true}.
using LAN_LINKAGE_MASTER_CB = std::function<int(std::string_view dev_id, std::string_view dps,
                                                std::string_view gw_id, bool is_query)>;
int lan_scene_linkage_set_master_cb(LAN_LINKAGE_MASTER_CB handler);
// Gets on "lan_msg_send" the actions that the LAN doesn't bring to their gateway.
int lan_scene_linkage_set_resend_cb(LAN_MSG_OTHER_WAY_CB handler);

// One report of a device of this gateway. 0 also where nobody wants it; -1 before the init.
int lan_scene_linkage_send(std::string_view dev_id, std::string_view dps, bool is_query);

// Queues a packed action. -1 before the init.
int __lan_master_to_normal(std::string_view gw_id, std::string message);

// Hands on the message, or each one of an array. The handler's result for a single
// one, 0 for an array, else -8.
int __lan_msg_foreach(const std::string& text, const std::function<int(const cJSON*)>& handle);
