#include "lan_device/lan_subdev_ol.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "lan/lan_frame_types.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_device/lan_dev_list.h"
#include "lan_device/lan_master_query.h"
#include "lan_device/rori_lan_dev_base.h"
#include "runtime/event_bus.h"
#include "runtime/listeners.h"
#include "runtime/plat_clock.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/subdev_events.h"
#include "svc_rori_lan_pro_client/lpc_commands.h"

namespace {

constexpr char GW_ID[] = "gwid";
constexpr size_t MERGED_MAX_BYTES = 3840 - 16;
constexpr int64_t MASTER_START_MS = 5000;
constexpr int64_t FIRST_QUERY_MS = 10'000;
constexpr int64_t NEXT_QUERY_MS = 3000;
constexpr int64_t COLLECT_MS = 3000;  // a gateway tells its list in parts
constexpr int64_t DUMP_MS = 3'600'000;

struct COLLECTED_S {
    LAN_ID_SET offline;
    int64_t due_ms;
};

void on_sync(const std::string& text);
int on_answer(const std::string& text);
std::vector<std::string> answers();
std::string merge_answers(std::span<const std::string> texts);
void on_master_start();
void query_next();
void check_collected();
void dump();

struct STATE_S {
    Listeners<LAN_SUBDEV_ONLINE_CB, 4> listeners;
    LanMasterQuery master{{.topic = "LAN_SUBDEV_OL_SYNC",
                           .queue = "LAN_SUBDEV_OL_QR",
                           .tries = 2,
                           .pause_ms = 20'000,
                           .try_log = "__do subdev ol query, try cnt",
                           .recv_log = "lan subdev ol query recv :",
                           .on_sync = on_sync,
                           .on_answer = on_answer,
                           .answers = answers,
                           .merge = merge_answers}};

    // Of "ty_lan_dev" alone, on the master.
    std::map<std::string, COLLECTED_S> collected;
    LAN_ID_SET to_query;
    LAN_ID_SET set_query_done;
    LanServiceTimer start_timer{on_master_start};
    LanServiceTimer query_timer{query_next};
    LanServiceTimer collect_timer{check_collected};
    LanServiceTimer dump_timer{dump};

    std::mutex mtx;                                          // guards the cache
    std::map<std::string, LAN_ID_SET, std::less<>> offline;  // by gateway
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the cache

std::optional<LAN_ID_SET> cached(const std::string& gw_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.offline.find(gw_id);
    return it == st.offline.end() ? std::nullopt : std::optional(it->second);
}

LAN_SUBDEV_STATE_E rori_lan_subdev_ol_cache_state(std::string_view gw_id, std::string_view cid) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.offline.find(gw_id);
    if (it == st.offline.end()) return LAN_SUBDEV_UNKNOWN;
    return it->second.contains(std::string(cid)) ? LAN_SUBDEV_OFFLINE : LAN_SUBDEV_ONLINE;
}

LAN_ID_SET without(const LAN_ID_SET& ids, const LAN_ID_SET& others) {
    LAN_ID_SET rest;
    std::ranges::set_difference(ids, others, std::inserter(rest, rest.end()));
    return rest;
}

// False: it is no news.
bool rori_lan_subdev_ol_cache_update(const std::string& gw_id, const LAN_ID_SET& offline) {
    const std::optional<LAN_ID_SET> known = cached(gw_id);
    if (known == offline) return false;
    if (!known) PR_DEBUG("add new dev st %s ", uni_printable(gw_id).c_str());
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.offline[gw_id] = offline;
    lock.unlock();
    const LAN_ID_SET before = known.value_or(LAN_ID_SET());
    st.listeners.tell(gw_id, without(before, offline), without(offline, before));
    return true;
}

// For what this panel has found out itself.
void apply(const std::string& gw_id, const LAN_ID_SET& offline) {
    if (!rori_lan_subdev_ol_cache_update(gw_id, offline)) return;
    PR_DEBUG("gw %s subdev off list changed", gw_id.c_str());
    state().master.publish(rori_lan_dev_set2jsonObj(offline, GW_ID, gw_id));
}

void refresh_own_list() {
    const std::string own_id = rori_lan_dev_get_vid();
    std::vector<std::string> online, offline;
    if (own_id.empty())
        PR_ERR("my_dev_id is invalid ");
    else if (const int ret = gw_subdev_get_online_dev_list(online, offline))
        PR_ERR("call %s return %d", "gw_subdev_get_online_dev_list", ret);
    else
        apply(own_id, {offline.begin(), offline.end()});
}

// --- between the panels

void take_list(int read_result, const std::string& gw_id, const LAN_ID_SET& offline) {
    if (read_result != OPRT_OK) PR_ERR("rori_lan_dev_jsonObj2set %d", read_result);
    if (!gw_id.empty()) rori_lan_subdev_ol_cache_update(gw_id, offline);
}

void on_sync(const std::string& text) {
    PR_DEBUG("__subdev_ol_topic sync %s", uni_printable(text).c_str());
    std::string gw_id;
    LAN_ID_SET offline;
    take_list(rori_lan_dev_json2set(text, GW_ID, offline, gw_id), gw_id, offline);
}

void take_answer(const cJSON* object) {
    std::string gw_id;
    LAN_ID_SET offline;
    take_list(rori_lan_dev_jsonObj2set(object, GW_ID, offline, gw_id), gw_id, offline);
}

int on_answer(const std::string& text) {
    const JSON_PTR root = rori_lan_dev_parse(text);
    if (cJSON_IsObject(root.get())) {
        take_answer(root.get());
    } else if (cJSON_IsArray(root.get())) {
        for (const cJSON* item = root->child; item; item = item->next) take_answer(item);
    } else {
        if (root) PR_ERR("ty_cJSON_Parse type [%d] error", root->type);
        return OPRT_BAD_JSON;
    }
    return OPRT_OK;
}

std::vector<std::string> answers() {
    STATE_S& st = state();
    std::vector<std::string> texts;
    const std::lock_guard lock(st.mtx);
    for (const auto& [gw_id, offline] : st.offline)
        texts.push_back(rori_lan_dev_set2jsonObj(offline, GW_ID, gw_id));
    return texts;
}

// The queue offers three at most.
std::string merge_answers(std::span<const std::string> texts) {
    const std::string joined = uni_join(texts, ',');
    if (joined.size() <= MERGED_MAX_BYTES) return '[' + joined + ']';
    PR_DEBUG("len [%zu] is long, so not merge", joined.size());
    return {};
}

// --- between the master and the gateways

void on_master_start() {
    STATE_S& st = state();
    if (!rori_lan_dev_is_master()) {
        st.collected.clear();
        st.to_query.clear();
        st.set_query_done.clear();
        return;
    }
    refresh_own_list();
    st.to_query = without(rori_lan_dev_list_cache_get_all(), {rori_lan_dev_get_vid()});
    if (!st.to_query.empty()) st.query_timer.within(FIRST_QUERY_MS);
}

void on_device_online(const std::string& id, bool online) {
    if (!rori_lan_dev_is_master() || rori_lan_dev_is_self(id)) return;
    PR_DEBUG("lan dev st change  %s %d ", uni_printable(id).c_str(), online);
    STATE_S& st = state();
    if (online) {
        st.to_query.insert(id);
        st.query_timer.within(FIRST_QUERY_MS);
    } else {
        st.to_query.erase(id);
    }
}

void query_next() {
    STATE_S& st = state();
    if (st.to_query.empty()) return;
    const std::string id = st.to_query.extract(st.to_query.begin()).value();
    PR_DEBUG("query subdev ol: %s ", uni_printable(id).c_str());
    // It logs its failure; the device is asked again when it has been away.
    (void)lpc_cmd_send_async(
        {id, LAN_TYPE_EXTENSION, R"({"reqType":"subdev_online_stat_query", "data":{}})"});
    st.query_timer.within(NEXT_QUERY_MS);
}

// A report is never the whole list: a gateway leaves out what it has told lately, and
// sends its answer for one device to everybody.
void collect(const std::string& gw_id, const SUBDEV_ONLINE_S& part) {
    STATE_S& st = state();
    if (!st.collected.contains(gw_id)) {
        PR_DEBUG("add new dev %s ", gw_id.c_str());
        st.collected[gw_id] = {cached(gw_id).value_or(LAN_ID_SET()), plat_now_ms() + COLLECT_MS};
    }
    COLLECTED_S& collected = st.collected[gw_id];
    for (const std::string& cid : part.online) collected.offline.erase(cid);
    collected.offline.insert(part.offline.begin(), part.offline.end());
    collected.offline.erase("");
    st.collect_timer.by(collected.due_ms);
}

void check_collected() {
    STATE_S& st = state();
    const int64_t now_ms = plat_now_ms();
    for (const auto& [gw_id, collected] : st.collected) {
        if (collected.due_ms > now_ms) {
            st.collect_timer.by(collected.due_ms);
            continue;
        }
        PR_DEBUG("gw %s recv subdev ol end", gw_id.c_str());
        apply(gw_id, collected.offline);
        st.set_query_done.insert(gw_id);  // but it is still asked: this may have been a part
    }
    std::erase_if(st.collected, [&](const auto& item) { return item.second.due_ms <= now_ms; });
}

void on_extension_frame(const LPC_FRAME_S& frame) {
    if (frame.type != LAN_TYPE_EXTENSION || frame.data.empty() || !rori_lan_dev_is_master()) return;
    const JSON_PTR root(cJSON_Parse(frame.data.c_str()));
    const std::string request = json_string(root.get(), "reqType");
    if (request.empty()) PR_ERR("%s", root ? "parse Json err. no reqType" : "Json err");
    if (request != "subdev_online_stat_report") return;
    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    if (!cJSON_IsObject(data)) {
        PR_ERR("parse Json err. no data");
        return;
    }
    const SUBDEV_ONLINE_S part = {json_strings(cJSON_GetObjectItem(data, "online")),
                                  json_strings(cJSON_GetObjectItem(data, "offline"))};
    (void)rori_lan_dev_post([gw_id = frame.id, part] { collect(gw_id, part); });  // logs
}

void dump() {
    STATE_S& st = state();
    st.dump_timer.within(DUMP_MS);
    if (!rori_lan_dev_is_master()) return;
    PR_DEBUG("lan ol dump in master num  %zu", st.set_query_done.size());
    PR_DEBUG("list: %s", rori_lan_dev_join(st.set_query_done).c_str());
}

int on_role_change() {
    return rori_lan_dev_post([] { state().start_timer.within(MASTER_START_MS); });
}

}  // namespace

int rori_lan_subdev_ol_cache_mod_init() {
    return state().master.init();
}

int rori_lan_subdev_ol_core_mod_init() {
    const auto on_status = [](LAN_CLS_ST_E, const auto&) { (void)on_role_change(); };  // logs
    const auto on_own_change = [](void*) { return rori_lan_dev_post(refresh_own_list); };
    constexpr char FAILED[] = "call __init_lan_subdev_ol() return ";
    const STEP_S steps[] = {
        {FAILED, lpc_cmd_async_init},
        {FAILED, [] { return lpc_cmd_async_reg_rpt_cb(on_extension_frame); }},
        {FAILED, [] { return lpc_cmd_async_sub_cmd(LAN_TYPE_EXTENSION); }},
        {FAILED, [] { return lan_dev_list_listen(on_device_online); }},
        {FAILED, [&] { return lan_cluster_state_cb_reg(on_status); }},
        {FAILED, [&] { return ty_subscribe_event(SUBDEV_EVT_ONLINE, "lan dev", on_own_change); }},
        {FAILED, [] { return rori_lan_dev_post([] { state().dump_timer.within(DUMP_MS); }); }},
        {FAILED, on_role_change},  // the role may be older than the callback
    };
    return run_steps(steps);
}

int lan_subdev_ol_query(std::string_view gw_id, std::string_view cid, LAN_SUBDEV_STATE_E& online) {
    if (gw_id.empty() || cid.empty()) {
        PR_ERR("param is NULL");
        return OPRT_INVALID_PARM;
    }
    online = LAN_SUBDEV_UNKNOWN;
    if (rori_lan_dev_is_self(gw_id)) {
        if (bool is_online = false; gw_subdev_is_online(cid, is_online) == OPRT_OK)
            online = is_online ? LAN_SUBDEV_ONLINE : LAN_SUBDEV_OFFLINE;
    } else if (rori_lan_dev_list_cache_find(gw_id) == OPRT_OK) {
        online = rori_lan_subdev_ol_cache_state(gw_id, cid);
    }
    return OPRT_OK;
}

int lan_subdev_ol_listen(LAN_SUBDEV_ONLINE_CB tell) {
    return rori_lan_dev_listen(state().listeners, std::move(tell));
}

void rori_lan_subdev_ol_query_start() {
    state().master.start();
}
