#include "lan_device/lan_dp_query.h"

#include <map>
#include <mutex>
#include <utility>

#include "lan_cluster/lan_cluster.h"
#include "lan_device/rori_lan_dev_base.h"
#include "runtime/json_shown.h"
#include "runtime/listeners.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_sync.h"
#include "svc_rori_lan_pro_client/lpc_commands.h"

namespace {

constexpr char LOCAL[] = "local";  // the querier that stands for this panel
constexpr size_t BATCH_MAX = 16;
constexpr int64_t BATCH_MS = 1000;
constexpr int64_t GATHER_MS = 2000;
constexpr int ASKED_AT_ONCE = 4;
constexpr int64_t PACE_MS = 100;
constexpr int64_t WAIT_MS = 60'000;
constexpr int64_t WAIT_CHECK_MS = 20'000;

struct QUERY_S {
    int64_t due_ms;
    LAN_ID_SET cids = {};  // an empty one is the target itself
    LAN_ID_SET queriers = {};
};

struct WAIT_S {
    int64_t asked_ms = 0;
    LAN_ID_SET queriers;
};

void send_batch();
void run_queries();
void check_waits();

struct STATE_S {
    LAN_SIMPLE_MQ_SVC_S questions;
    LAN_SIMPLE_MQ_SVC_S answers;
    Listeners<LAN_DEV_DP_CB, 4> listeners;

    // Of "ty_lan_dev" alone.
    std::string batch_target;
    LAN_ID_SET batch_cids;
    LanServiceTimer batch_timer{send_batch};
    std::map<std::string, QUERY_S> queries;  // by target
    LAN_ID_SET panels;                       // all others that have asked for anything
    LanServiceTimer query_timer{run_queries};
    LanServiceTimer wait_timer{check_waits};

    std::mutex mtx;  // guards the waits
    std::map<std::string, WAIT_S> waits;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- answers

void rori_lan_dev_dp_query_rsp_notify(const std::string& dev_id, const std::string& dp_json) {
    PR_DEBUG("dp query cb %s %s", uni_printable(dev_id).c_str(), json_shown(dp_json).c_str());
    state().listeners.tell(dev_id, dp_json);
}

void await_answers(const std::string& target, const LAN_ID_SET& queriers) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_known = st.waits.contains(target);
    WAIT_S& wait = st.waits[target];
    wait.asked_ms = plat_now_ms();
    wait.queriers.insert(queriers.begin(), queriers.end());
    lock.unlock();
    if (is_known) PR_DEBUG("merge node %s", uni_printable(target).c_str());
    st.wait_timer.within(WAIT_CHECK_MS);
}

void check_waits() {
    STATE_S& st = state();
    const int64_t now_ms = plat_now_ms();
    LAN_ID_SET over;
    std::unique_lock lock(st.mtx);
    for (const auto& [target, wait] : st.waits)
        if (now_ms - wait.asked_ms >= WAIT_MS) over.insert(target);
    for (const std::string& target : over) st.waits.erase(target);
    const bool has_waits = !st.waits.empty();
    lock.unlock();
    for (const std::string& target : over) PR_DEBUG("del node %s", uni_printable(target).c_str());
    if (has_waits)
        st.wait_timer.within(WAIT_CHECK_MS);
    else
        PR_DEBUG("tmm check no query node");
}

void on_device_answer(const std::string& dev_id, const std::string& dp_json) {
    const LAN_CLS_ST_E status = lan_cluster_role().status;
    PR_DEBUG("dp_query id[%s] dp_v[%s] state[%d]", dev_id.c_str(), json_shown(dp_json).c_str(),
             status);
    if (status != LAN_CLS_ST_MASTER) return;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto it = st.waits.find(dev_id);
    const LAN_ID_SET queriers = it == st.waits.end() ? LAN_ID_SET() : it->second.queriers;
    lock.unlock();
    if (queriers.empty()) PR_DEBUG("no query wait node care it");

    const std::string text = R"({"dev":)" + json_quoted(dev_id) + R"(, "data": )" + dp_json + '}';
    for (const std::string& querier : queriers) {
        if (querier == LOCAL)
            rori_lan_dev_dp_query_rsp_notify(dev_id, dp_json);
        else
            (void)rori_lan_dev_send(st.answers, querier, text);  // the others still get theirs
    }
}

int on_master_answer(const std::string& /*master_id*/, const std::string& text) {
    PR_DEBUG("lan dp query rsp recv :%s", json_shown(text).c_str());
    const JSON_PTR root = rori_lan_dev_parse(text);
    const std::string dev_id = json_string(root.get(), "dev");
    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    if (dev_id.empty() || !cJSON_IsObject(data)) {
        PR_ERR("data invalid ");
        return OPRT_BAD_JSON;
    }
    rori_lan_dev_dp_query_rsp_notify(dev_id, json_text(data));
    return OPRT_OK;
}

// For this panel, or a device behind it.
void answer_myself(const std::string& cid, const LAN_DEV_DP_CB& tell) {
    const auto dev = get_dev_cntl(cid);
    const std::string values = dev ? sf_pack_local_obj_data(*dev) : "";
    if (!values.empty())
        tell(rori_lan_dev_get_vid(), values);
    else if (cid.empty())
        PR_ERR("%s", dev ? "my_dev devid Not find dp" : "my dev cntl Not Find");
    else
        PR_ERR("devId %s %s", uni_printable(cid).c_str(), dev ? "Not find dp" : "Not Find");
}

// --- on the master

void __do_lan_dp_delay_query_in_master(const std::string& querier, const std::string& target,
                                       const LAN_ID_SET& cids) {
    PR_DEBUG("lan dp query in_master src:%s dst:%s", querier.c_str(),
             uni_printable(target).c_str());
    STATE_S& st = state();
    if (querier != LOCAL) st.panels.insert(querier);
    QUERY_S& query = st.queries.try_emplace(target, plat_now_ms() + GATHER_MS).first->second;
    query.queriers.insert(querier);
    if (cids.empty()) query.cids.emplace();
    for (const std::string& cid : cids) query.cids.insert(cid == target ? "" : cid);
    st.query_timer.by(query.due_ms);
}

void do_query_by_pro(const std::string& target, QUERY_S& query) {
    PR_DEBUG("do_query_by_pro :%s", uni_printable(target).c_str());
    await_answers(target, query.queriers);
    for (int count = 1; count <= ASKED_AT_ONCE && !query.cids.empty(); count++) {
        const std::string cid = query.cids.extract(query.cids.begin()).value();
        if (cid.empty())
            PR_DEBUG("cid is NULL");
        else
            PR_DEBUG("query cid %s %d", uni_printable(cid).c_str(), count);
        if (rori_lan_dev_is_self(target))
            answer_myself(cid, on_device_answer);
        else
            (void)rori_lan_pro_dp_query(target, cid);  // it logs, and no answer comes
    }
}

void run_queries() {
    STATE_S& st = state();
    const int64_t now_ms = plat_now_ms();
    for (auto& [target, query] : st.queries) {
        if (query.due_ms <= now_ms) {
            PR_DEBUG("do query node %s", uni_printable(target).c_str());
            do_query_by_pro(target, query);
            query.due_ms = now_ms + PACE_MS;
        }
        if (!query.cids.empty()) st.query_timer.by(query.due_ms);
    }
    std::erase_if(st.queries, [](const auto& item) { return item.second.cids.empty(); });
}

int on_node_question(const std::string& node_id, const std::string& text) {
    PR_DEBUG("lan dp query recv :%s", uni_printable(text).c_str());
    const JSON_PTR root = rori_lan_dev_parse(text);
    const std::string target = json_string(root.get(), "dev");
    if (target.empty()) {
        PR_ERR("data invalid ");
        return OPRT_BAD_JSON;
    }
    const LAN_ID_SET cids = rori_lan_dev_split(json_string(root.get(), "cid"));
    return rori_lan_dev_post([=] { __do_lan_dp_delay_query_in_master(node_id, target, cids); });
}

// --- on a node

void ask_master(const std::string& target, const LAN_ID_SET& cids) {
    std::string text = R"({"dev":)" + json_quoted(target);
    if (!cids.empty()) text += R"(, "cid": )" + json_quoted(rori_lan_dev_join(cids));
    text += '}';
    PR_DEBUG("query msg: %s", text.c_str());
    (void)rori_lan_dev_send(state().questions, "", text);  // it logs, and no answer comes
}

void send_batch() {
    STATE_S& st = state();
    st.batch_timer.stop();
    if (!st.batch_cids.empty()) ask_master(st.batch_target, std::exchange(st.batch_cids, {}));
}

void add_to_batch(const std::string& target, const LAN_ID_SET& cids) {
    if (cids.empty()) return ask_master(target, cids);
    STATE_S& st = state();
    if (st.batch_cids.size() >= BATCH_MAX || st.batch_target != target) send_batch();
    st.batch_target = target;
    st.batch_cids.insert(cids.begin(), cids.end());
    PR_DEBUG("delay send query");
    st.batch_timer.within(BATCH_MS);
}

void take_question(LAN_DEV_ROUTE_E route, const std::string& target, const std::string& cid) {
    if (route == LAN_ROUTE_SELF) return answer_myself(cid, rori_lan_dev_dp_query_rsp_notify);
    PR_DEBUG("dp_query id[%s] cid[%s] state[%d]", uni_printable(target).c_str(),
             cid.empty() ? "none" : uni_printable(cid).c_str(), lan_cluster_role().status);
    const LAN_ID_SET cids = cid.empty() ? LAN_ID_SET() : LAN_ID_SET{cid};
    if (route == LAN_ROUTE_AS_MASTER)
        __do_lan_dp_delay_query_in_master(LOCAL, target, cids);
    else
        add_to_batch(target, cids);
}

}  // namespace

int rori_lan_dp_query_mod_init() {
    return rori_lan_dev_add_queue({"LAN_DP_QUERY", LAN_MQ_MASTER}, on_node_question,
                                  state().questions);
}

int rori_lan_dp_query_rsp_mod_init() {
    const int ret = rori_lan_dev_add_queue({"LAN_DP_QUERY_RSP", LAN_MQ_NODE}, on_master_answer,
                                           state().answers);
    return ret == OPRT_OK ? rori_lan_pro_reg_dev_dp_query_cb(on_device_answer) : ret;
}

int lan_dp_query_ask(std::string_view dev_id, std::string_view cid) {
    LAN_DEV_ROUTE_E route;
    if (const int ret = rori_lan_dev_route(dev_id, route)) return ret;
    return rori_lan_dev_post(
        [route, target = std::string(dev_id), sub_id = std::string(cid == dev_id ? "" : cid)] {
            take_question(route, target, sub_id);
        });
}

void lan_dp_query_for_all(const std::string& dev_id) {
    STATE_S& st = state();
    std::erase_if(st.panels, [](const auto& id) { return lan_cluster_node_is_member(id) != 0; });
    for (const std::string& panel : st.panels) __do_lan_dp_delay_query_in_master(panel, dev_id, {});
}

int lan_dp_query_listen(LAN_DEV_DP_CB tell) {
    return rori_lan_dev_listen(state().listeners, std::move(tell));
}
