#include "lan_cluster/decisions/multi_home.h"

#include <algorithm>
#include <utility>

#include "lan_cluster/decisions/cluster_state.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"

namespace {

constexpr size_t STORED_MAX = 64;
constexpr int QUICK_RETRIES = 2;
constexpr int QUICK_RETRY_S = 3;
constexpr int RETRY_S = 60;
constexpr int HALF_A_DAY_S = 43'200;
constexpr int SAVE_S = 3600;
constexpr int CHECK_S = 60;
constexpr int CHECKS_BETWEEN_DUMPS = 30;
constexpr int64_t GONE_MS = 30'000;

constexpr const char* HOME_NAMES[] = {"unknow", "SAME", "NOT SAME"};
constexpr const char* MASTER_NAMES[] = {"LAN_MAX", "LAN_NOT_MAX", "ADAPT_OLD"};

int home_cap(const LAN_CLUSTER_NODE_S& node) {
    return (node.lan_ablilty & LAN_ABILITY_HOME) != 0;
}

// --- the stored states

std::string stored_text(const NODE_TABLE_S& nodes) {
    const bool is_crowded = nodes.records.size() > STORED_MAX;
    if (is_crowded) PR_DEBUG("lan node home cache num %d", int(nodes.records.size()));
    const JSON_PTR array(cJSON_CreateArray());
    size_t count = 0;
    for (const auto& [id, node] : nodes.records) {
        if (node.home == LAN_HOME_ST_NONE) continue;
        if (is_crowded && (!node.heard_ms || node.home == LAN_HOME_ST_NOT_SAME)) continue;
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(array.get(), item);
        cJSON_AddStringToObject(item, "id", id.c_str());
        cJSON_AddNumberToObject(item, "st", node.home);
        cJSON_AddNumberToObject(item, "cap", home_cap(node));
        cJSON_AddNumberToObject(item, "seq", int32_t(node.seq));
        if (++count == STORED_MAX) break;
    }
    return count > 0 ? json_text(array) : "";
}

bool load_record(NODE_TABLE_S& nodes, const cJSON* item) {
    const std::string id = lan_cluster_node_id(json_string(item, "id"));
    const int home = json_int(item, "st", -1);
    const int cap = json_int(item, "cap", -1);
    if (id.empty() || home < 0 || home > LAN_HOME_ST_NOT_SAME || cap < 0 ||
        !cJSON_IsNumber(cJSON_GetObjectItem(item, "seq")))
        return false;
    NODE_RECORD_S& node = nodes.add(id);
    node.home = LAN_HOME_ST_E(home);
    node.lan_ablilty = uint32_t(cap) & LAN_ABILITY_HOME;
    node.seq = uint32_t(json_int(item, "seq"));
    node.ask_cloud = true;
    return true;
}

// --- asking the cloud

bool has_questions(const CLUSTER_S& c) {
    const auto asks = [](const auto& item) { return item.second.ask_cloud; };
    return c.homes.failures > 0 || std::ranges::any_of(c.nodes.records, asks);
}

void ask_about_all(CLUSTER_S& c) {
    std::vector<std::string> ids;
    for (const auto& [id, node] : c.nodes.records) ids.push_back(id);
    if (!c.cloud_up || ids.empty()) {
        PR_DEBUG("%s", c.cloud_up ? "no node" : "mq not conn");
        c.homes.failures = 0;
        return;
    }
    c.homes.under_way = true;
    c.world.ask_homes(ids);
}

void plan_slow_query(CLUSTER_S& c) {
    c.homes.slow_query.set_by(c.in_s(HALF_A_DAY_S, HALF_A_DAY_S));
}

int64_t run_queries(CLUSTER_S& c) {
    MULTI_HOME_S& h = c.homes;
    if (!h.under_way && h.slow_query.take(c.now_ms)) {
        PR_DEBUG("try sync cloud slow");
        plan_slow_query(c);
        ask_about_all(c);
    }
    if (!h.under_way && h.query.take(c.now_ms)) {
        PR_DEBUG("try sync cloud need %d", has_questions(c));
        if (has_questions(c)) ask_about_all(c);
    }
    return h.under_way ? DEADLINE_NEVER : std::min(h.query.at_ms(), h.slow_query.at_ms());
}

void take_answer(CLUSTER_S& c, const std::vector<std::string>& ids, LAN_HOME_ST_E home) {
    for (const std::string& id : ids) {
        NODE_RECORD_S* node = c.nodes.find(id);
        if (!node) continue;
        node->ask_cloud = false;
        lan_cluster_multi_home_set_st(c, *node, home);
    }
}

// --- older gateways

void set_max_node(CLUSTER_S& c, const LAN_CLUSTER_NODE_BRIEF_S& node) {
    if (node.id != c.homes.max_node.id && c.homes.made_up.count())
        PR_DEBUG("cur max node chgn %s to %s ", c.homes.max_node.id.c_str(), node.id.c_str());
    c.homes.max_node = node;
    c.homes.max_confirm_ms = c.now_ms;
}

bool max_node_is_gone(const CLUSTER_S& c) {
    return c.homes.max_node.id != c.own.id && c.now_ms - c.homes.max_confirm_ms > GONE_MS;
}

bool older_ones_are_about(CLUSTER_S& c) {
    bool found = false;
    for (auto& [id, node] : c.nodes.records) {
        if (node.no_cap && c.now_ms - *node.heard_ms > GONE_MS) {
            if (c.homes.made_up.count()) PR_DEBUG("remove no cap dev %s ", id.c_str());
            node.no_cap = false;
        }
        found |= node.no_cap;
    }
    return found;
}

void __tmm_check_st(CLUSTER_S& c) {
    MULTI_HOME_S& h = c.homes;
    h.check.set(c.in_s(CHECK_S));
    h.made_up.forget();
    if (!election_role_is_on(c)) return;
    if (max_node_is_gone(c)) {
        PR_DEBUG("max node %s leave", h.max_node.id.c_str());
        set_max_node(c, c.own);
    }
    const NODE_RECORD_S* max = c.nodes.find(h.max_node.id);
    const bool must_adapt = older_ones_are_about(c) && max && max->home == LAN_HOME_ST_NOT_SAME;
    const HOME_MST_ST_E before = h.state;
    h.state = h.max_node.id == c.own.id ? LAN_MAX : must_adapt ? ADAPT_OLD : LAN_NOT_MAX;
    if (h.state != before)
        PR_INFO("home mst chgn %d %s to %d %s", before, MASTER_NAMES[before], h.state,
                MASTER_NAMES[h.state]);
    lan_cluster_suspend_set(c, SUSPEND_ADAPT_OLD, h.state == ADAPT_OLD);

    if (++h.checks_since_dump < CHECKS_BETWEEN_DUMPS) return;
    h.checks_since_dump = 0;
    PR_DEBUG("home mst info dump my_st %d %s. cur time %lu", h.state, MASTER_NAMES[h.state],
             static_cast<unsigned long>(c.now_ms / 1000));
    PR_DEBUG("LAN Mst %s %lu ", h.max_node.id.c_str(),
             static_cast<unsigned long>(h.max_confirm_ms / 1000));
}

}  // namespace

void multi_home_load(NODE_TABLE_S& nodes, const std::string& text) {
    if (text.empty()) return;
    PR_DEBUG("read home info: %s", uni_printable(text).c_str());
    const JSON_PTR array(cJSON_Parse(text.c_str()));
    if (!cJSON_IsArray(array.get())) {
        PR_ERR("ty_cJSON_Parse [%s] error", uni_printable(text).c_str());
        return;
    }
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, array.get()) {
        if (!load_record(nodes, item)) PR_ERR("node data item invalid");
    }
}

void lan_cluster_multi_home_master_init(CLUSTER_S& c) {
    c.homes.max_node = {c.own.id, 0, c.own.seq, c.profile.cap};
    c.homes.check.set(c.in_s(CHECK_S));
    plan_slow_query(c);
}

int64_t multi_home_run(CLUSTER_S& c) {
    MULTI_HOME_S& h = c.homes;
    if (h.save.take(c.now_ms)) c.world.store_homes(stored_text(c.nodes));
    if (h.check.take(c.now_ms)) __tmm_check_st(c);
    return std::min({run_queries(c), h.check.at_ms(), h.save.at_ms()});
}

void multi_home_on_cloud(CLUSTER_S& c) {
    if (!has_questions(c)) return;
    const int delay_s = 30 + int(c.world.random(30));
    PR_DEBUG("delay %d to sync dev cls info", delay_s);
    multi_home_query_in(c, delay_s);
}

void lan_cluster_multi_home_node_update(CLUSTER_S& c, NODE_RECORD_S& node,
                                        const LAN_CLUSTER_NODE_S& heard) {
    const char* id = node.id.c_str();
    if (!node.heard_ms && node.home == LAN_HOME_ST_NONE) {
        if (c.nodes.records.size() <= STORED_MAX)  // more have been made up, which has no end
            PR_DEBUG("add dev %s. home cap %d. home st %d %s", id, home_cap(heard), node.home,
                     HOME_NAMES[node.home]);
        node.ask_cloud = true;
        return c.homes.query.set_by(c.in_s(10, 10));
    }
    const bool is_ours = node.home == LAN_HOME_ST_SAME;  // others may change as they like
    if (is_ours && home_cap(node) != home_cap(heard) && c.homes.made_up.count())
        PR_DEBUG("dev %s cap chgn %d to %d", id, home_cap(node), home_cap(heard));
    if (node.seq == heard.seq) return;

    // It may have restarted in another home.
    if (std::exchange(node.ask_cloud, true)) return;
    if (!is_ours) return c.homes.slow_query.set_by(c.in_s(180, 60));
    PR_DEBUG("dev %s [%s] lan seq chgn %d to %d. up %d", id, HOME_NAMES[node.home], int(node.seq),
             int(heard.seq), 0);
    c.homes.query.set_by(c.in_s(30, 30));
}

void multi_home_on_broadcast(CLUSTER_S& c, NODE_RECORD_S& node) {
    if (!home_cap(node) && !node.no_cap && c.homes.made_up.count())
        PR_DEBUG("add no cap dev %s ", node.id.c_str());
    node.no_cap = !home_cap(node);
}

void multi_home_on_confirm(CLUSTER_S& c, const LAN_CLUSTER_NODE_BRIEF_S& sender) {
    const LAN_CLUSTER_NODE_BRIEF_S& max = c.homes.max_node;
    if (sender.id == max.id || lan_cluster_node_compare(sender, max))
        set_max_node(c, sender);
    else if (max_node_is_gone(c))
        set_max_node(c, lan_cluster_node_compare(sender, c.own) ? sender : c.own);
}

void lan_cluster_multi_home_set_st(CLUSTER_S& c, NODE_RECORD_S& node, LAN_HOME_ST_E home) {
    if (node.home != home && !c.nodes.any_home) {
        // Anybody can make up neighbours, which would wear out the flash and fill the log.
        const bool concerns_us = home == LAN_HOME_ST_SAME || node.home == LAN_HOME_ST_SAME;
        if (concerns_us || c.nodes.records.size() <= STORED_MAX)
            PR_INFO("dev %s home st  %s -->> %s", node.id.c_str(), HOME_NAMES[node.home],
                    HOME_NAMES[home]);
        c.homes.save.set_by(concerns_us ? c.now_ms : c.in_s(SAVE_S));
        node.home = home;
        c.world.home_changed(node.id, home);
    }
    if (home == LAN_HOME_ST_SAME) return;

    node.present = node.present && c.nodes.admits(node);
    c.world.forget_key(node.id);
    members_refuse(c, node);
    if (c.role.status == LAN_CLS_ST_NODE && c.role.master.id == node.id) __cluster_restart(c);
}

void multi_home_query_ended(CLUSTER_S& c, int result, const HOME_ANSWER_S& answer) {
    MULTI_HOME_S& h = c.homes;
    h.under_way = false;
    take_answer(c, answer.same, LAN_HOME_ST_SAME);
    take_answer(c, answer.others, LAN_HOME_ST_NOT_SAME);
    h.failures = result == OPRT_OK ? 0 : h.failures + 1;
    if (result == OPRT_OK) return;
    PR_ERR("__http_gw_lan_info_get err %d %d", result, h.failures);
    multi_home_query_in(c, h.failures <= QUICK_RETRIES ? h.failures * QUICK_RETRY_S : RETRY_S);
}

void multi_home_query_in(CLUSTER_S& c, int delay_s) {
    c.homes.query.set_by(c.in_s(delay_s));
}

void multi_home_forget(CLUSTER_S& c) {
    for (auto& [id, node] : c.nodes.records) {
        lan_cluster_multi_home_set_st(c, node, LAN_HOME_ST_NONE);
        node.ask_cloud = !c.nodes.any_home;
    }
}
