// The cluster's two requests to the cloud. Each stores the keys that its answer
// brings (local_keys.h), and waits for that answer: call on a temporary thread.
#pragma once

#include <cjson/cJSON.h>

#include <span>
#include <string>
#include <vector>

#include "lan_cluster/cluster_node.h"
#include "lan_cluster/decisions/multi_home.h"

// The master's report of its members and itself. In `acks` the accepted come first.
int http_gw_lan_node_report(std::span<const std::string> ids,
                            std::vector<LAN_CLUSTER_NODE_KEY_S>& acks);
// The same from its answer; doesn't wait. LAN_CLS_BAD_FORMAT.
int __node_ack(const cJSON* result, std::vector<LAN_CLUSTER_NODE_KEY_S>& acks);

// Which are of this home: 50 ids in a request, up to the first that fails.
// `answer` has what came before that one.
int __thread_sync_cloud(std::span<const std::string> ids, HOME_ANSWER_S& answer);
