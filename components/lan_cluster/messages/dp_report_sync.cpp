// The node's half: it asks for its list, and keeps it. The master's is in
// dp_report_lists.cpp.
#include "lan_cluster/messages/dp_report_sync.h"

#include <mutex>
#include <optional>
#include <set>
#include <sstream>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "lan_cluster/cluster_thread.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/messages/lan_simple_mq.h"
#include "runtime/json_ptr.h"
#include "runtime/steps.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"

namespace {

constexpr int64_t FIRST_REQUEST_MS = 60'000;
constexpr uint32_t SPREAD_S = 30;

enum SYNC_ST_E { NO_LIST = 0, RECEIVING = 1, COMPLETE = 2 };

struct LAN_DP_SYNC_SUBDEV_LIST_S {
    int sync_seq;
    int total;
    int start;
    int num;
    std::string id_list;
};

void check_sync();

struct STATE_S {
    LAN_SIMPLE_MQ_SVC_S request;
    LanDevTimer timer{check_sync};

    // Of "lan_dev" alone.
    bool synced = false;
    bool was_synced = false;  // at the timer's last run
    Backoff tries{60'000, 20'000};
    std::optional<int> sync_seq;  // of the list that is coming
    int64_t next_start = 0;

    std::mutex mtx;  // guards everything below
    SYNC_ST_E sync_st = NO_LIST;
    bool wants_any = true;
    std::set<std::string, std::less<>> wanted;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void set_sync_st(STATE_S& st, SYNC_ST_E sync_st) {
    std::unique_lock lock(st.mtx);
    if (std::exchange(st.sync_st, sync_st) == sync_st) return;
    lock.unlock();
    PR_DEBUG("lan_dp_rep_mag->sync_st %d. ", sync_st);
}

void add_ids(STATE_S& st, const std::string& id_list) {
    std::set<std::string, std::less<>> ids;
    std::istringstream pieces(id_list);
    for (std::string id; std::getline(pieces, id, ',');) {
        if (!id.empty() && id.size() <= LAN_NODE_ID_MAX)
            ids.insert(id);
        else
            PR_WARN("subdev_len :%d. Max is %d. omit", int(id.size()), int(LAN_NODE_ID_MAX));
    }
    const std::lock_guard lock(st.mtx);
    st.wanted.merge(ids);
}

void take_chunk(const LAN_DP_SYNC_SUBDEV_LIST_S& chunk) {
    STATE_S& st = state();
    const int64_t expected = chunk.sync_seq == st.sync_seq ? st.next_start : 0;
    if (chunk.total != 0 && chunk.start != expected) {
        PR_WARN("recv idx %d. should=%d", chunk.start, int(expected));
        st.synced = false;
        return set_sync_st(st, NO_LIST);
    }
    set_sync_st(st, RECEIVING);
    st.sync_seq = chunk.sync_seq;
    st.next_start = int64_t{chunk.start} + chunk.num;
    if (chunk.total != 0) add_ids(st, chunk.id_list);
    if (chunk.total != 0 && st.next_start < chunk.total) return;

    std::unique_lock lock(st.mtx);
    st.wants_any = chunk.total != 0;
    lock.unlock();
    set_sync_st(st, COMPLETE);
    st.synced = true;
    st.tries.reset();
}

int on_chunk(const std::string&, const std::string& text) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        PR_ERR("ty_cJSON_Parse [%s] error", uni_printable(text).c_str());
        return OPRT_BAD_JSON;
    }
    const cJSON* in = root.get();
    for (const char* number : {"sync_seq", "total", "start", "num"})
        if (!cJSON_IsNumber(cJSON_GetObjectItem(in, number))) return OPRT_INVALID_PARM;
    if (!cJSON_IsString(cJSON_GetObjectItem(in, "id_list"))) return OPRT_INVALID_PARM;
    const LAN_DP_SYNC_SUBDEV_LIST_S chunk = {json_int(in, "sync_seq"), json_int(in, "total"),
                                             json_int(in, "start"), json_int(in, "num"),
                                             json_string(in, "id_list")};
    PR_DEBUG("recv sync subdev %s. %d %d %d", uni_printable(chunk.id_list).c_str(), chunk.total,
             chunk.start, chunk.num);
    return lan_dev_module_post([chunk] { take_chunk(chunk); });
}

int64_t spread_ms() {
    return int64_t{uni_random_range(SPREAD_S)} * 1000;
}

void check_sync() {
    if (const LAN_CLS_ST_E status = lan_cluster_role().status; status != LAN_CLS_ST_NODE) {
        PR_DEBUG("cur st:%d. not check", status);
        return;
    }
    STATE_S& st = state();
    int64_t pause_ms = st.synced ? Backoff::HOUR_MS : st.tries.next_ms();
    if (pause_ms < Backoff::HOUR_MS) pause_ms += spread_ms();
    if (st.synced)
        PR_DEBUG("check_sync is ok. delay:%d ms", int(pause_ms));
    else
        PR_DEBUG("check sync again, cnt:%d time:%d", st.tries.tries(), int(pause_ms));
    st.timer.start(pause_ms);

    const bool has_just_synced = !std::exchange(st.was_synced, st.synced) && st.synced;
    if (has_just_synced) return;
    if (const int ret = lan_simple_mq_send(st.request, "", "{}"))
        PR_ERR("lan_simple_mq_send error %d", ret);
}

void on_status(LAN_CLS_ST_E status, const LAN_CLUSTER_NODE_BRIEF_S&) {
    STATE_S& st = state();
    if (status != LAN_CLS_ST_NODE) return st.timer.stop();
    PR_DEBUG("start timer check report sync");
    set_sync_st(st, NO_LIST);  // another master has other rules
    st.sync_seq.reset();
    st.synced = false;
    st.tries.reset();
    st.timer.start(FIRST_REQUEST_MS + spread_ms());
}

}  // namespace

int lan_dp_report_cntl_base_init() {
    if (get_gw_cntl()->gw_if.abi == 0) return OPRT_OK;  // it has no sub-devices
    STATE_S& st = state();
    const LAN_SIMPLE_MQ_RECV_DESC_S chunks = {"LAN_SYNC_DP_RPT", LAN_MQ_NODE, on_chunk};
    constexpr char FAILED[] = "lan_dp_report_sync_init ";
    const STEP_S steps[] = {
        {FAILED, [&] { return st.timer.result(); }},
        {FAILED,
         [&] { return lan_simple_mq_add_send_service({"LAN_SYNC_DP_RPT_REQ"}, st.request); }},
        {FAILED, [&] { return lan_simple_mq_add_recv_service(chunks); }},
        {FAILED, [] { return lan_cluster_state_cb_reg(on_status); }},
    };
    return run_steps(steps);
}

int lan_dp_report_is_synced(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.sync_st != COMPLETE || (st.wants_any && st.wanted.contains(dev_id));
}
