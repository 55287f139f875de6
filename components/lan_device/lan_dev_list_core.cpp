#include "lan_device/lan_dev_list_core.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "lan_cluster/deadline.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/node/cluster_udp.h"
#include "lan_device/lan_dev_list.h"
#include "lan_device/lan_dev_localkey.h"
#include "lan_device/lan_dp_query.h"
#include "lan_device/lan_subdev_ol.h"
#include "lan_device/rori_lan_dev_base.h"
#include "network_link/events.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"

namespace {

constexpr int64_t SETTLE_MS = 10'000;
constexpr int64_t PUBLISH_MS = 500;
constexpr int64_t ERROR_CHECK_MS = 900'000;
constexpr int64_t RETRY_AFTER_MS = 1'800'000;
constexpr int64_t DUMP_MS = 1'800'000;
constexpr uint32_t FIRST_QUERY_S = 10;  // each: and up to as much again by chance
constexpr uint32_t NEXT_QUERY_S = 3600;

// In the order of their numbers.
constexpr const char* STATE_NAMES[] = {"JOIN",       "WAIT_LK", "WAIT_CON", "CON_OK",
                                       "GET_LK_ERR", "CON_ERR", "LEAVE"};
constexpr struct EVENT_S {
    const char* name;
    LAN_DEV_ST_E state;
} EVENTS[] = {{"JOIN", LAN_DEV_ST_JOIN},
              {"LEAVE", LAN_DEV_ST_LEAVE},
              {"CON", LAN_DEV_ST_CON_OK},
              {"DISCON", LAN_DEV_ST_CON_ERR}};

struct DEVICE_S {
    LAN_DEV_ST_E state = LAN_DEV_ST_JOIN;
    int64_t since_ms = plat_now_ms();
    Deadline settles;
    bool is_refused = false;  // GET_LK_ERR by the cloud's word, not for want of it

    bool needs_retry() const {
        return state == LAN_DEV_ST_CON_ERR || (state == LAN_DEV_ST_GET_LK_ERR && !is_refused);
    }
};

void check_changes();
void check_errors();
void query_master();
void dump();

struct STATE_S {
    LAN_CLS_ST_E status = LAN_CLS_ST_NONE;
    std::map<std::string, DEVICE_S> devices;  // only on the master
    LanServiceTimer change_timer{check_changes};
    LanServiceTimer error_timer{check_errors};
    LanServiceTimer query_timer{query_master};
    LanServiceTimer dump_timer{dump};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- one device. The client refuses a call for one that has just left; its event follows.

void set_wanted(const std::string& id, bool wanted) {
    (void)rori_lan_pro_need_connect_set(id, wanted);
}

void ask_for_key(const std::string& id, DEVICE_S& device) {
    device.state = LAN_DEV_ST_WAIT_LK;
    rori_lan_dev_localkey_add_node(id);
}

void set_listed(const std::string& id, bool listed) {
    if (listed == (rori_lan_dev_list_cache_find(id) == OPRT_OK)) return;
    if (listed) {
        PR_DEBUG("add cache node %s", id.c_str());
        rori_lan_dev_list_cache_add(id);
    } else {
        PR_DEBUG("remove cache node %s", id.c_str());
        rori_lan_dev_list_cache_del(id);
    }
    rori_lan_dev_list_publish_delay(PUBLISH_MS);
}

void settle(const std::string& id, DEVICE_S& device) {
    const bool is_self = rori_lan_dev_is_self(id);
    if (is_self) device.state = LAN_DEV_ST_CON_OK;
    PR_DEBUG("node st %s %d", id.c_str(), device.state);
    const bool is_connected = device.state == LAN_DEV_ST_CON_OK;
    if (is_connected && !is_self && rori_lan_dev_list_cache_find(id) == OPRT_OK) {
        lan_dev_list_tell_again(id);  // it had lost its connection
        lan_dp_query_for_all(id);     // and the list that the others have shows nothing of it
    }
    set_listed(id, is_connected);
    if (device.state == LAN_DEV_ST_JOIN) ask_for_key(id, device);
    if (device.needs_retry()) state().error_timer.within(ERROR_CHECK_MS);
}

void on_device_event(RORI_LAN_PRO_EVENT_E event, const std::string& id) {
    STATE_S& st = state();
    if (st.status != LAN_CLS_ST_MASTER) return;
    PR_DEBUG("dev st change from pro %s %d %s", id.c_str(), event, rori_lan_dev_event_name(event));
    if (!st.devices.contains(id)) PR_DEBUG("add new dev st  %s %d", id.c_str(), event);
    DEVICE_S& device = st.devices[id];
    device.state = rori_lan_dev_event_to_state(event);
    device.since_ms = plat_now_ms();
    PR_DEBUG("dev st change %s %d %s", id.c_str(), device.state,
             rori_lan_dev_state_name(device.state));
    device.settles.set_by(device.since_ms + SETTLE_MS);
    st.change_timer.by(device.settles.at_ms());
}

void on_key(const LAN_DEV_KEY_REPLY_S& reply) {
    STATE_S& st = state();
    const auto it = st.devices.find(reply.id);
    if (it == st.devices.end() || it->second.state == LAN_DEV_ST_LEAVE) {
        PR_DEBUG("id %s not found", uni_printable(reply.id).c_str());
        return;
    }
    auto& [id, device] = *it;
    set_wanted(id, false);
    if (!reply.info.local_key.empty()) {
        device.state = LAN_DEV_ST_WAIT_CON;
        PR_DEBUG("local key set %s", id.c_str());
        (void)rori_lan_pro_dev_attr_set(id, {reply.info.local_key, reply.info.cad_version});
        set_wanted(id, true);
        return;
    }
    PR_DEBUG("id %s is cannot get lk", id.c_str());
    device.state = LAN_DEV_ST_GET_LK_ERR;
    device.since_ms = plat_now_ms();
    device.is_refused = reply.answered;
    settle(id, device);
}

// --- all devices

void check_changes() {
    STATE_S& st = state();
    PR_DEBUG("check_lan_dev_chgn ");
    const int64_t now_ms = plat_now_ms();
    Deadline next;
    for (auto it = st.devices.begin(); it != st.devices.end();) {
        auto& [id, device] = *it;
        const bool is_due = device.settles.take(now_ms);
        next.set_by(device.settles.at_ms());
        if (is_due) settle(id, device);
        const bool has_left = is_due && device.state == LAN_DEV_ST_LEAVE;
        if (has_left) rori_lan_dev_localkey_del_node(id);
        it = has_left ? st.devices.erase(it) : std::next(it);
    }
    if (next.at_ms() != DEADLINE_NEVER) st.change_timer.by(next.at_ms());
}

void check_errors() {
    STATE_S& st = state();
    int errors = 0;
    int retries = 0;
    for (auto& [id, device] : st.devices) {
        if (!device.needs_retry()) continue;
        errors++;
        if (plat_now_ms() - device.since_ms < RETRY_AFTER_MS) continue;
        retries++;
        PR_DEBUG("dev %s try reconnect", id.c_str());
        ask_for_key(id, device);  // it may have got another
    }
    PR_DEBUG("check_con_err_dev con err num %d retry num %d", errors, retries);
    if (errors > retries) st.error_timer.within(ERROR_CHECK_MS);
}

void reconnect_all() {
    PR_DEBUG("try reconnect all tcp ");
    for (auto& [id, device] : state().devices) {
        if (device.state != LAN_DEV_ST_CON_OK || rori_lan_dev_is_self(id)) continue;
        device.state = LAN_DEV_ST_WAIT_CON;
        set_wanted(id, false);
        set_wanted(id, true);
    }
}

void dump() {
    STATE_S& st = state();
    st.dump_timer.within(DUMP_MS);
    if (st.status == LAN_CLS_ST_MASTER) PR_DEBUG("node dump in core num  %zu", st.devices.size());
    for (const auto& [id, device] : st.devices)
        PR_DEBUG("node dump in core %s %d", id.c_str(), device.state);
    const LAN_ID_SET listed = rori_lan_dev_list_cache_get_all();
    if (listed.empty()) PR_DEBUG("no node in cache");
    for (const std::string& id : listed)
        PR_DEBUG("node dump in cache %s ", uni_printable(id).c_str());
}

// --- the role

// By chance, so that the panels of a home don't ask all at once.
uint32_t spread_s(uint32_t least_s) {
    return least_s + uni_random_range(least_s);
}

void query_master() {
    rori_lan_dev_list_query_start();
    rori_lan_subdev_ol_query_start();
    const uint32_t delay_s = spread_s(NEXT_QUERY_S);
    PR_DEBUG("delay %d s to query", int(delay_s));
    state().query_timer.within(int64_t{delay_s} * 1000);
}

void reset(STATE_S& st) {
    (void)rori_lan_pro_disconnect_all();  // can't fail
    for (const auto& [id, device] : st.devices) rori_lan_dev_localkey_del_node(id);
    st.devices.clear();
    st.change_timer.stop();
    st.error_timer.stop();
    st.query_timer.stop();
}

void take_the_lead(STATE_S& st) {
    std::vector<RORI_LAN_PRO_DEV_INFO_S> nodes;
    (void)rori_lan_pro_dev_list_get(nodes);  // can't fail
    if (nodes.empty()) PR_DEBUG("no lan node ");
    const std::string own_id = rori_lan_dev_get_vid();
    LAN_ID_SET heard = {own_id};
    for (const RORI_LAN_PRO_DEV_INFO_S& node : nodes) {
        heard.insert(node.id);
        if (node.id == own_id)
            st.devices[node.id].state = LAN_DEV_ST_CON_OK;
        else
            ask_for_key(node.id, st.devices[node.id]);
    }
    rori_lan_dev_list_cache_retain(heard);
    rori_lan_dev_list_cache_add(own_id);
}

// What the master has sent before may be lost.
void follow(STATE_S& st) {
    lan_dev_list_follow();
    st.query_timer.within(int64_t{spread_s(FIRST_QUERY_S)} * 1000);
}

void on_new_link() {
    STATE_S& st = state();
    reconnect_all();
    if (st.status == LAN_CLS_ST_NODE) follow(st);
}

void on_status(LAN_CLS_ST_E status) {
    STATE_S& st = state();
    PR_DEBUG("lan_cluste st %d", status);
    const bool leads = status == LAN_CLS_ST_MASTER;
    const bool has_led = std::exchange(st.status, status) == LAN_CLS_ST_MASTER;
    if (leads != has_led) reset(st);
    if (leads && !has_led) take_the_lead(st);
    if (status == LAN_CLS_ST_NODE) follow(st);
}

}  // namespace

int rori_lan_dev_list_core_mod_init() {
    // A post that fails is logged, and nobody else could do more about it.
    (void)rori_lan_pro_reg_dev_st_change_cb([](RORI_LAN_PRO_EVENT_E event, const std::string& id) {
        (void)rori_lan_dev_post([event, id] { on_device_event(event, id); });
    });
    rori_lan_dev_reg_localkey_get_cb([](const std::vector<LAN_DEV_KEY_REPLY_S>& replies) {
        PR_DEBUG("local key get cb %zu", replies.size());
        (void)rori_lan_dev_post([replies] { std::ranges::for_each(replies, on_key); });
    });
    const int ret = lan_cluster_state_cb_reg([](LAN_CLS_ST_E status, const auto& /*master*/) {
        (void)rori_lan_dev_post([status] { on_status(status); });
    });
    if (ret != OPRT_OK) {
        PR_ERR("__init_lan_dev_list_core %d", ret);
        return ret;
    }
    lan_node_search_reg_bcast_cb(__lpc_bcast_recv);

    const auto post_new_link = [] { return rori_lan_dev_post(on_new_link); };
    LOG_CALL(EVENT_LINK_SWITCH.listen("lan.ls", post_new_link));
    LOG_CALL(EVENT_LAN_LINKAGE.listen("lan.ls", post_new_link));
    return rori_lan_dev_post([] {
        state().dump_timer.within(DUMP_MS);
        on_status(lan_cluster_role().status);  // the role may be older than the callback
    });
}

const char* rori_lan_dev_event_name(RORI_LAN_PRO_EVENT_E event) {
    return event < std::size(EVENTS) ? EVENTS[event].name : "unknown";
}

const char* rori_lan_dev_state_name(LAN_DEV_ST_E dev_state) {
    return dev_state < std::size(STATE_NAMES) ? STATE_NAMES[dev_state] : "unknown";
}

LAN_DEV_ST_E rori_lan_dev_event_to_state(RORI_LAN_PRO_EVENT_E event) {
    return event < std::size(EVENTS) ? EVENTS[event].state : LAN_DEV_ST_JOIN;
}
