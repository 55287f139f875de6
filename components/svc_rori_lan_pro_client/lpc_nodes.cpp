#include "svc_rori_lan_pro_client/lpc_nodes.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "lan/gw_ty_lan_frame.h"
#include "lan/rare_log.h"
#include "lan_cluster/cluster_node.h"
#include "runtime/listeners.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"
#include "runtime/uni_text.h"
#include "svc_rori_lan_pro_client/lpc_loop.h"

namespace {

constexpr size_t NODES_MAX = 512;  // anybody can broadcast
constexpr size_t PV_MAX = 10;
constexpr size_t CONNECTING_MAX = 8;
constexpr int64_t SILENCE_MS = 20'000;
constexpr int64_t RETRY_DELAYS_MS[] = {6'000, 9'000, 12'000};

struct STATE_S {
    Listener<RORI_LAN_PRO_EVENT_CB> listener;

    std::mutex mtx;  // guards everything below
    std::map<std::string, LPC_NODE_S, std::less<>> nodes;
    std::set<std::string, std::less<>> forbidden;
    std::vector<RORI_LAN_PRO_DEV_INFO_S> events;  // not told yet
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int64_t overtime_from(int64_t now_ms) {
    return now_ms + plat_peer_ms(SILENCE_MS);
}

void queue_event(STATE_S& st, const std::string& id, RORI_LAN_PRO_EVENT_E event) {
    st.events.push_back({id, event});
    lpc_con_wake();
}

void drop_connection(LPC_NODE_S& node) {
    if (node.connection) node.cur_seq = std::exchange(node.connection, nullptr)->hang_up();
    node.is_connect = false;
}

// --- changes from outside

bool must_begin_anew(const LPC_NODE_S& before, const LPC_NODE_S& node) {
    return node.need_connect != before.need_connect ||
           (node.need_connect &&
            (node.localkey != before.localkey || node.ip != before.ip || node.pv != before.pv));
}

void begin_anew(LPC_NODE_S& node, bool is_self) {
    drop_connection(node);
    node.retry_count = 0;
    node.is_connect = node.need_connect && is_self;
    node.next_attempt.set(node.need_connect && !is_self ? 0 : DEADLINE_NEVER);
    lpc_con_wake();
}

void log_update(const LPC_NODE_S& before, const LPC_NODE_S& node) {
    const char* id = node.id.c_str();
    const auto log = [&](const char* field, int from, int to) {
        if (from != to) PR_DEBUG("dev:%s, updata %s from %d to %d", id, field, from, to);
    };
    log("active", before.active, node.active);
    log("is_new_ver", before.is_new_ver, node.is_new_ver);
    log("need_connect", before.need_connect, node.need_connect);
    log("is_connect", before.is_connect, node.is_connect);
    if (node.localkey != before.localkey) PR_DEBUG("dev:%s, updata localkey from *** to ***", id);
    if (node.ip != before.ip) {
        PR_DEBUG("dev:%s, ip update from %x to %x", id, unsigned(before.ip), unsigned(node.ip));
        if (node.need_connect) PR_DEBUG("dev:%s, ip updated so reconnect", id);
    }
    if (node.pv != before.pv)
        PR_DEBUG("dev:%s, pv update from %s to %s", id, uni_printable(before.pv).c_str(),
                 uni_printable(node.pv).c_str());
    if (!must_begin_anew(before, node)) return;
    if (node.need_connect)
        PR_DEBUG("rori_lan_pro_client_connet_add_peer_node id:%s ", id);
    else
        PR_DEBUG("rori_lan_pro_client_connet_del_peer_node id:%s ", id);
}

void rori_lan_pro_client_db_del(const std::function<bool(const LPC_NODE_S&)>& must_go) {
    STATE_S& st = state();
    std::vector<LPC_NODE_S> gone;
    std::unique_lock lock(st.mtx);
    for (auto it = st.nodes.begin(); it != st.nodes.end();) {
        if (!must_go(it->second)) {
            ++it;
            continue;
        }
        if (it->second.connection) (void)it->second.connection->hang_up();
        queue_event(st, it->first, LPC_EVENT_LEAVE);
        gone.push_back(std::move(st.nodes.extract(it++).mapped()));
    }
    lock.unlock();
    for (const LPC_NODE_S& node : gone) PR_DEBUG("del dev:%s", node.id.c_str());
}

// --- broadcasts

int rori_lan_pro_client_db_add(const LPC_NODE_S& node) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.forbidden.contains(node.id)) return OPRT_OK;
    if (st.nodes.size() == NODES_MAX) return OPRT_MALLOC_FAILED;
    if (st.nodes.emplace(node.id, node).second) queue_event(st, node.id, LPC_EVENT_JOIN);
    lock.unlock();
    PR_DEBUG("add dev:%s, ip:%s, overtime:%d, active:%d", node.id.c_str(),
             tal_net_addr2str(node.ip).c_str(), int(node.overtime_ms / 1000), node.active);
    return OPRT_OK;
}

// Ids stand in logs, in requests and in lists that commas part.
bool is_fit_id(const std::string& id) {
    return !id.empty() && lan_cluster_node_id(id) == id && id.find(',') == std::string::npos;
}

// Where and how a device is reached. Anybody can broadcast, so proof decides: what holds
// fast keeps its address and version, and else the last broadcast counts. Those of the
// device itself get their turn between forged ones, for each attempt has its time.
void take_broadcast(const LPC_NODE_S& heard, LPC_NODE_S& node) {
    node.overtime_ms = heard.overtime_ms;
    node.active = heard.active;
    if (node.connection && node.connection->holds_fast(plat_now_ms())) return;
    node.ip = heard.ip;
    if (!heard.pv.empty()) node.pv = heard.pv;
}

int __rori_lan_pro_add_node(uint32_t ip, const std::string& text) {
    static RareLog omitted;
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        if (omitted.count()) PR_DEBUG("de_data[%s] parse error", uni_printable(text).c_str());
        return OPRT_BAD_JSON;
    }
    const LPC_NODE_S heard = {.id = json_string(root.get(), "gwId"),
                              .pv = json_string(root.get(), "version").substr(0, PV_MAX),
                              .overtime_ms = overtime_from(plat_now_ms()),
                              .ip = ip,
                              .active = json_int(root.get(), "active")};
    if (heard.active == 0) {
        if (omitted.count())
            PR_DEBUG("broadcast data unactive node. omit. data[%s]", uni_printable(text).c_str());
        return OPRT_OK;
    }
    if (!is_fit_id(heard.id)) {
        if (omitted.count())
            PR_DEBUG("broadcast data node has no gwId. omit. data[%s]",
                     uni_printable(text).c_str());
        return OPRT_INVALID_PARM;
    }
    const int ret = rori_lan_pro_client_db_update(
        heard.id, [&](LPC_NODE_S& node) { take_broadcast(heard, node); });
    return ret == OPRT_OK || heard.pv.empty() ? OPRT_OK : rori_lan_pro_client_db_add(heard);
}

// --- what the connections have come to

struct ENDED_S {
    std::shared_ptr<LpcConnection> connection;
    LPC_CON_ST_E next_state;
    size_t retry_count;
};

ENDED_S lpc_con_exch_finish(LPC_NODE_S& node, int64_t now_ms) {
    const bool tries_again = node.retry_count < std::size(RETRY_DELAYS_MS);
    if (tries_again) node.next_attempt.set(now_ms + RETRY_DELAYS_MS[node.retry_count++]);
    ENDED_S ended = {node.connection, tries_again ? LPC_ST_RETRY_WAIT : LPC_ST_ERROR,
                     node.retry_count};
    drop_connection(node);
    return ended;
}

void log_end(const ENDED_S& ended) {
    const LpcConnection& connection = *ended.connection;
    PR_DEBUG("id %s exch finish con_result:%d old_st:%s(%d) new_st:%s(%d)", connection.id().c_str(),
             connection.result(), lpc_con_state_name(connection.state()), connection.state(),
             lpc_con_state_name(ended.next_state), ended.next_state);
    if (ended.next_state == LPC_ST_RETRY_WAIT)
        PR_DEBUG("lpc_con_peer_node_retry id:%s retry cnt: %zu ", connection.id().c_str(),
                 ended.retry_count);
}

void follow_connection(STATE_S& st, LPC_NODE_S& node, int64_t now_ms, std::vector<ENDED_S>& ended) {
    const RORI_LAN_PRO_EVENT_E before = node.event();
    if (node.connection->take_heard()) {
        node.overtime_ms = overtime_from(now_ms);
        node.retry_count = 0;
    }
    if (node.connection->result() != 0) {
        ended.push_back(lpc_con_exch_finish(node, now_ms));
    } else if (!node.is_connect && node.connection->is_usable()) {
        node.is_connect = true;
        node.overtime_ms = overtime_from(now_ms);
    }
    if (node.event() != before) queue_event(st, node.id, node.event());
}

}  // namespace

int rori_lan_pro_client_db_get_node(std::string_view dev_id, LPC_NODE_S& out) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.nodes.find(dev_id);
    if (it == st.nodes.end()) return OPRT_NOT_FOUND;
    out = it->second;
    return OPRT_OK;
}

int rori_lan_pro_client_db_get_connection(std::string_view dev_id,
                                          std::shared_ptr<LpcConnection>& out) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.nodes.find(dev_id);
    if (it == st.nodes.end()) return OPRT_NOT_FOUND;
    out = it->second.connection;
    return OPRT_OK;
}

std::vector<LPC_NODE_S> rori_lan_pro_client_db_get_list() {
    STATE_S& st = state();
    std::vector<LPC_NODE_S> list;
    const std::lock_guard lock(st.mtx);
    for (const auto& [id, node] : st.nodes) list.push_back(node);
    return list;
}

void rori_lan_pro_client_db_show_all() {
    for (const LPC_NODE_S& node : rori_lan_pro_client_db_get_list())
        PR_DEBUG(
            "db_key:%s, node[id:%s, ip:%s, overtime:%d, localkey:%s, pv:%s, active:%d, "
            "need_connect:%d, is_connect:%d, is_new_ver:%d]",
            node.id.c_str(), node.id.c_str(), tal_net_addr2str(node.ip).c_str(),
            int(node.overtime_ms / 1000), node.localkey.empty() ? "" : "***",
            uni_printable(node.pv).c_str(), node.active, node.need_connect, node.is_connect,
            node.is_new_ver);
}

int rori_lan_pro_client_db_update(std::string_view dev_id, const LPC_NODE_CHANGE_CB& change) {
    const bool is_self = dev_id == get_gw_dev_id();
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto it = st.nodes.find(dev_id);
    if (it == st.nodes.end()) return OPRT_NOT_FOUND;
    LPC_NODE_S& node = it->second;
    const LPC_NODE_S before = node;
    change(node);
    if (must_begin_anew(before, node)) begin_anew(node, is_self);
    if (node.event() != before.event()) queue_event(st, node.id, node.event());
    const LPC_NODE_S after = node;
    lock.unlock();
    log_update(before, after);
    return OPRT_OK;
}

LPC_CONNECTIONS lpc_nodes_advance(int64_t now_ms, Deadline& next) {
    STATE_S& st = state();
    std::vector<ENDED_S> ended;
    size_t connecting = 0;
    std::unique_lock lock(st.mtx);
    for (auto& [id, node] : st.nodes) {
        if (node.connection) follow_connection(st, node, now_ms, ended);
        if (node.connection && node.connection->state() == LPC_ST_CONNECTING) connecting++;
    }

    LPC_CONNECTIONS alive;
    for (auto& [id, node] : st.nodes) {
        if (node.next_attempt.at_ms() > now_ms) {
            next.set_by(node.next_attempt.at_ms());
        } else if (connecting < CONNECTING_MAX) {  // else the end of one of them brings us back
            connecting++;
            node.next_attempt.stop();
            node.connection = std::make_shared<LpcConnection>(
                LPC_CON_PEER_S{id, node.ip, node.pv, node.localkey, node.cur_seq});
        }
        if (node.connection) alive.push_back(node.connection);
    }
    lock.unlock();
    std::ranges::for_each(ended, log_end);
    return alive;
}

void rori_lan_pro_client_db_clean_timeover_node(int64_t now_ms) {
    rori_lan_pro_client_db_del([now_ms, own_id = get_gw_dev_id()](const LPC_NODE_S& node) {
        return node.overtime_ms < now_ms && node.id != own_id;
    });
}

void lpc_nodes_tell_events() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto events = std::exchange(st.events, {});
    lock.unlock();
    for (const RORI_LAN_PRO_DEV_INFO_S& one : events) st.listener.tell(one.event, one.id);
}

int rori_lan_pro_reg_dev_st_change_cb(RORI_LAN_PRO_EVENT_CB tell) {
    state().listener.set(std::move(tell));
    return OPRT_OK;
}

int rori_lan_pro_forbid_node(std::string_view virt_id) {
    PR_DEBUG("lan pro forbid node %s", uni_printable(virt_id).c_str());
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.forbidden.emplace(virt_id);
    lock.unlock();
    rori_lan_pro_client_db_del([&](const LPC_NODE_S& node) { return node.id == virt_id; });
    return OPRT_OK;
}

void __lpc_bcast_recv(uint32_t ip, std::string_view datagram) {
    static RareLog unreadable, unfit;
    std::string text;
    if (gw_ty_lan_frame_unpack(datagram, text) != OPRT_OK) {
        if (const auto number = unreadable.count())
            PR_ERR("lan_decrpt_frame_key2 error %u", *number);
    } else if (__rori_lan_pro_add_node(ip, text) != OPRT_OK) {
        if (const auto number = unfit.count()) PR_ERR("__rori_lan_pro_add_node error %u", *number);
    }
}
