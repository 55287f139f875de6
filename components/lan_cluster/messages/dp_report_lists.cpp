// The master's half of dp_report_sync.h: the list of each node, and sending it.
//
//   NEED -> DOING   a scan, each minute and soon after a request or a new id
//   DOING -> OK     all chunks are delivered; to NEED when one is not, or too late
//   any -> STOP     the node or the role is lost; to NEED when the node has joined
#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <vector>

#include "lan_cluster/cluster_thread.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/messages/dp_report_sync.h"
#include "lan_cluster/messages/lan_simple_mq.h"
#include "runtime/json_ptr.h"
#include "runtime/plat_clock.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"

namespace {

constexpr size_t CHUNK_IDS = 16;
constexpr int STARTS_IN_A_SCAN = 8;
constexpr int64_t SCAN_MS = 60'000;
constexpr int64_t SOON_MS = 1000;

enum LAN_DP_SYNC_ST_E {
    LAN_DP_SYNC_ST_INIT = 0,
    LAN_DP_SYNC_ST_NEED = 1,
    LAN_DP_SYNC_ST_DOING = 2,
    LAN_DP_SYNC_ST_OK = 3,
    LAN_DP_SYNC_ST_STOP = 4,
};

struct LAN_DP_SYNC_NODE_S {
    uint32_t sync_seq = uni_time_get_posix();  // so that a restart doesn't use one again
    LAN_DP_SYNC_ST_E state = LAN_DP_SYNC_ST_INIT;
    int chunks = 0;
    int acked = 0;
    int tries = 0;
    int64_t deadline_ms = 0;
};

void scan();

struct STATE_S {
    std::atomic<bool> started = false;
    LAN_SIMPLE_MQ_SVC_S chunks;
    LanDevTimer scan_soon{scan};
    LanDevTimer scan_always{scan};
    std::map<std::string, LAN_DP_SYNC_NODE_S> nodes;  // that have asked; of "lan_dev" alone

    std::mutex mtx;  // guards the lists
    std::map<std::string, std::vector<std::string>> lists;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

LAN_DP_SYNC_NODE_S* find(const std::string& id) {
    const auto it = state().nodes.find(id);
    return it == state().nodes.end() ? nullptr : &it->second;
}

std::vector<std::string> lan_dp_report_get_subdev_list(const std::string& id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.lists[id];
}

std::string lan_dp_sync_subdev_list_st2json(uint32_t sync_seq, size_t total, size_t start,
                                            std::span<const std::string> ids) {
    using std::to_string;
    return R"({"sync_seq":)" + to_string(int32_t(sync_seq)) + R"(, "total":)" + to_string(total) +
           R"(,  "start":)" + to_string(start) + R"(,  "num":)" + to_string(ids.size()) +
           R"(, "id_list": )" + json_quoted(uni_join(ids, ',')) + '}';
}

void start_sync(const std::string& id, LAN_DP_SYNC_NODE_S& node) {
    PR_DEBUG("start sync:%s", id.c_str());
    const std::vector<std::string> list = lan_dp_report_get_subdev_list(id);
    node.state = LAN_DP_SYNC_ST_DOING;
    node.sync_seq++;
    node.tries++;
    node.acked = node.chunks = 0;
    for (size_t start = 0; start == 0 || start < list.size(); start += CHUNK_IDS) {
        const auto ids = std::span(list).subspan(start, std::min(CHUNK_IDS, list.size() - start));
        PR_DEBUG("send sync subdev %s %s. %d %d %d", id.c_str(), uni_join(ids, ',').c_str(),
                 int(list.size()), int(start), int(ids.size()));
        node.chunks++;
        const std::string text =
            lan_dp_sync_subdev_list_st2json(node.sync_seq, list.size(), start, ids);
        if (const int ret = lan_simple_mq_send(state().chunks, id, text, node.sync_seq))
            PR_ERR("lan_simple_mq_send error:%d", ret);
    }
    node.deadline_ms = plat_now_ms() + plat_peer_ms((int64_t{node.chunks} * 10 + 20) * 1000);
}

void plan_again(LAN_DP_SYNC_NODE_S& node) {
    node.state = LAN_DP_SYNC_ST_NEED;
    node.sync_seq++;
    node.tries++;
}

void scan() {
    if (lan_cluster_role().status != LAN_CLS_ST_MASTER) return;
    int needed = 0;
    for (auto& [id, node] : state().nodes) {
        if (node.state == LAN_DP_SYNC_ST_DOING && plat_now_ms() > node.deadline_ms) {
            PR_WARN("start sync:%s timeout,%d %d retry", id.c_str(), node.acked, node.chunks);
            plan_again(node);
        }
        if (node.state != LAN_DP_SYNC_ST_NEED) continue;
        if (needed++ < STARTS_IN_A_SCAN)
            start_sync(id, node);
        else
            PR_DEBUG("delay sync:%s", id.c_str());
    }
    if (needed > 0) PR_DEBUG("need sync num:%d", needed);
}

void lan_dp_report_need_sync(const std::string& id) {
    LAN_DP_SYNC_NODE_S* node = find(id);
    if (const LAN_CLS_ST_E status = lan_cluster_role().status; status != LAN_CLS_ST_MASTER) {
        PR_DEBUG("lan st:%d", status);
        return;
    }
    if (!node) {
        PR_DEBUG("%s oimt", uni_printable(id).c_str());
        return;
    }
    PR_DEBUG("%s need sync, st:%d ", id.c_str(), node->state);
    if (node->state == LAN_DP_SYNC_ST_STOP) return;
    node->state = LAN_DP_SYNC_ST_NEED;
    state().scan_soon.within(SOON_MS);
}

void on_outcome(const std::string& id, uint32_t sync_seq, int result) {
    LAN_DP_SYNC_NODE_S& node = state().nodes.at(id);
    if (sync_seq != node.sync_seq) {
        PR_DEBUG("sync not match :%d %d", int(sync_seq), int(node.sync_seq));
    } else if (node.state != LAN_DP_SYNC_ST_DOING) {
        PR_DEBUG("sync st :%d. omit", node.state);
    } else if (result != OPRT_OK) {
        PR_WARN("sync %s. error. retry: %d", id.c_str(), node.tries);
        plan_again(node);
    } else if (++node.acked < node.chunks) {
        PR_DEBUG("sync %s. %d in %d contiue. ", id.c_str(), node.acked, node.chunks);
    } else {
        PR_NOTICE("sync %s. OK", id.c_str());
        node.state = LAN_DP_SYNC_ST_OK;
        node.tries = 0;
    }
}

void on_chunk_done(int result, const std::string& id, const std::string&, const std::any& arg) {
    const auto sync_seq = std::any_cast<uint32_t>(arg);
    (void)lan_dev_module_post([=] { on_outcome(id, sync_seq, result); });  // else it times out
}

int on_request(const std::string& id, const std::string&) {
    PR_DEBUG("lan dp report sync:%s", id.c_str());
    return lan_dev_module_post([id] {
        if (state().nodes.try_emplace(id).second) PR_DEBUG("%s set sync", id.c_str());
        lan_dp_report_need_sync(id);
    });
}

void on_status(LAN_CLS_ST_E status, const LAN_CLUSTER_NODE_BRIEF_S&) {
    if (status == LAN_CLS_ST_MASTER) return;
    for (auto& [id, node] : state().nodes) node.state = LAN_DP_SYNC_ST_STOP;
}

void __lan_node_change_single_cb(const std::string& id, LAN_NODE_ST_E member) {
    PR_DEBUG("__lan_node_change_single_cb node %s st:%d", id.c_str(), member);
    LAN_DP_SYNC_NODE_S* node = find(id);
    if (!node || member == LAN_NODE_ST_JOINING) return;
    const bool is_back = member == LAN_NODE_ST_JOINED || member == LAN_NODE_ST_FAST_REJOIN;
    node->state = is_back ? LAN_DP_SYNC_ST_NEED : LAN_DP_SYNC_ST_STOP;
    PR_DEBUG("node %s st %d", id.c_str(), node->state);
}

}  // namespace

int lan_dp_report_cntl_master_init() {
    STATE_S& st = state();
    const LAN_SIMPLE_MQ_SEND_DESC_S chunks = {"LAN_SYNC_DP_RPT", LAN_MQ_NODE, {}, on_chunk_done};
    const LAN_SIMPLE_MQ_RECV_DESC_S requests = {"LAN_SYNC_DP_RPT_REQ", LAN_MQ_MASTER, on_request};
    constexpr char FAILED[] = "lan_dp_report_sync_master_init ";
    const STEP_S steps[] = {
        {FAILED, [&] { return st.scan_soon.result(); }},
        {FAILED, [&] { return st.scan_always.result(); }},
        {FAILED, [&] { return lan_simple_mq_add_send_service(chunks, st.chunks); }},
        {FAILED, [&] { return lan_simple_mq_add_recv_service(requests); }},
        {FAILED, [] { return lan_cluster_state_cb_reg(on_status); }},
        {FAILED, [] { return lan_cluster_node_search_cb_reg(__lan_node_change_single_cb); }},
    };
    if (const int ret = run_steps(steps)) return ret;
    st.scan_always.repeat(SCAN_MS);
    st.started = true;
    return OPRT_OK;
}

int lan_dp_report_add_subdev(std::string_view gw_id, std::string_view dev_id) {
    STATE_S& st = state();
    if (!st.started || gw_id.empty() || dev_id.empty()) {
        PR_ERR("param is invalid.");
        return OPRT_INVALID_PARM;
    }
    const std::string node(gw_id);
    const std::string id(dev_id.substr(0, LAN_NODE_ID_MAX));
    std::unique_lock lock(st.mtx);
    std::vector<std::string>& list = st.lists[node];
    const bool is_new = std::ranges::count(list, id) == 0;
    if (is_new) list.push_back(id);
    const int count = int(list.size());
    lock.unlock();
    PR_DEBUG("%s add id:%s %d %d", uni_printable(node).c_str(), uni_printable(id).c_str(), is_new,
             count);
    return is_new ? lan_dev_module_post([node] { lan_dp_report_need_sync(node); }) : OPRT_OK;
}
