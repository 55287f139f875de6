// The world around the service of the LAN's devices: the test plays the cluster, the
// client and the cloud. Store and threads are the real ones; the clock is set by hand.
#pragma once

#include <gmock/gmock.h>

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "lan_cluster/lan_cluster.h"
#include "svc_rori_lan_pro_client/rori_lan_pro_client.h"

using TEXTS = std::vector<std::string>;

void boot(const std::string& folder);  // as the panel "me", without a role
void take_role(LAN_CLS_ST_E status);
void pass(int64_t ms);  // in steps, after each of which the service has come to rest
bool pass_until_noted(const std::string& prefix);  // for what a temporary thread does

// What the service did since the last call, in order: calls of the client ("connect a"),
// messages ("LAN_DP_QUERY>PEER TEXT", "LAN_DP_UP TEXT"), requests ("cloud BODY") and
// callbacks ("online a 1"). Only those that begin so.
TEXTS take(const std::string& prefix);
std::string whole_log();

void cloud_answers(std::optional<std::string> result);  // none: it is away; empty: it fails
int cluster_brings(const std::string& queue_or_topic, const std::string& text,
                   const std::string& sender = "other");
void client_tells(RORI_LAN_PRO_EVENT_E event, const std::string& id);
void client_reports(const std::string& id, const std::string& json);
void client_answers(const std::string& id, const std::string& json);
void client_brings_request(const std::string& id, const std::string& json);
bool would_push(const std::string& report);  // to this panel, by its watch list
