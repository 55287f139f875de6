#include "svc_rori_lan_pro_client/lpc_commands.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "lan/lan_frame_types.h"
#include "runtime/json_shown.h"
#include "runtime/listeners.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_rori_lan_pro_client/lpc_loop.h"
#include "svc_rori_lan_pro_client/lpc_nodes.h"

namespace {

constexpr size_t SUBSCRIBED_MAX = 32;
constexpr int64_t ANSWER_MS = 2'000;

struct WAITING_S {
    std::string dev_id;
    uint32_t type;
    uint32_t seq;
    int64_t until_ms;
    decltype(LPC_CMD_S::on_response) on_response;
};

struct STATE_S {
    Listener<RORI_LAN_PRO_DP_CB> reports;
    Listener<RORI_LAN_PRO_DP_CB> answers;
    std::atomic<bool> async_started = false;
    Listeners<LPC_FRAME_CB, 4> subscribers;

    std::mutex mtx;  // guards everything below; a connection's mutex may be held before it
    std::list<WAITING_S> wait_rsp_list;  // the oldest first
    std::vector<uint32_t> subscribed;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int __lpc_pro_send(std::string_view dev_virt_id, std::string_view value, uint32_t type,
                   const LPC_NUMBERED_CB& numbered = {}) {
    std::shared_ptr<LpcConnection> connection;
    if (const int ret = rori_lan_pro_client_db_get_connection(dev_virt_id, connection)) {
        PR_ERR("dev_virt_id:%s rori_lan_pro_client_db_get_node_connet_info err:%d",
               uni_printable(dev_virt_id).c_str(), ret);
        return ret;
    }
    return connection ? connection->send(type, value, numbered) : LPC_SEND_FAILED;
}

std::string __lpc_build_new_query_buf(std::string_view cid) {
    return cid.empty() ? "{}" : R"({"cid":)" + json_quoted(cid) + '}';
}

std::string __lpc_build_old_query_buf(std::string_view dev_virt_id) {
    const std::string id = json_quoted(dev_virt_id);
    return R"({"devId":)" + id + R"(,"gwId":)" + id + '}';
}

// Empty: it is no JSON object. The newer protocols put a report into an envelope.
std::string values_of(const LPC_FRAME_S& frame) {
    const std::string text = frame.data.c_str();  // some devices end it with a zero byte
    const JSON_PTR root = lpc_parse_object(text);
    if (!root) return {};
    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    const bool has_envelope =
        frame.type == LAN_TYPE_REPORT && frame.pv != "3.3" && cJSON_IsObject(data);
    return has_envelope ? json_text(data) : text;
}

// --- commands with an answer

int check_started() {
    if (state().async_started) return OPRT_OK;
    PR_ERR("mod not init");
    return OPRT_COM_ERROR;
}

std::optional<WAITING_S> take_waiting(std::string_view dev_id, uint32_t type, uint32_t seq) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = std::ranges::find_if(st.wait_rsp_list, [&](const WAITING_S& one) {
        return one.seq == seq && one.type == type && one.dev_id == dev_id;
    });
    if (it == st.wait_rsp_list.end()) return std::nullopt;
    WAITING_S waiting = std::move(*it);
    st.wait_rsp_list.erase(it);
    return waiting;
}

bool is_subscribed(uint32_t type) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return std::ranges::count(st.subscribed, type) > 0;
}

void on_extension(const LPC_FRAME_S& frame) {
    const JSON_PTR root(cJSON_Parse(frame.data.c_str()));
    const std::string request = json_string(root.get(), "reqType");
    if (request.empty()) PR_ERR("%s", root ? "reqType error" : "Json err");
    if (request != "local_key_update") return;
    PR_DEBUG("set dev %s con false", frame.id.c_str());
    (void)rori_lan_pro_need_connect_set(frame.id, false);  // or it has just left
}

void on_recv_frame(const LPC_FRAME_S& frame) {
    if (frame.type == LAN_TYPE_HEARTBEAT) return;
    const char* id = frame.id.c_str();
    PR_DEBUG("on_recv_frame %s cmd %d seq %d ret %d", id, int(frame.type), int(frame.seq),
             int(frame.ret));
    if (const auto waiting = take_waiting(frame.id, frame.type, frame.seq)) {
        PR_DEBUG("cmd rsp id %s cmd %d dataLen %zu", id, int(frame.type), frame.data.size());
        waiting->on_response({frame.id, frame.type, frame.ret, frame.data});
    }
    if (is_subscribed(frame.type)) {
        PR_DEBUG("rpt subs id %s cmd %d dataLen %zu", id, int(frame.type), frame.data.size());
        state().subscribers.tell(frame);
    }
    if (frame.type == LAN_TYPE_EXTENSION && !frame.data.empty()) on_extension(frame);
}

}  // namespace

int rori_lan_pro_dp_send(std::string_view dev_virt_id, std::string_view dp_value) {
    const int ret = __lpc_pro_send(dev_virt_id, dp_value, LAN_TYPE_COMMAND);
    if (ret != OPRT_OK)
        PR_ERR("dev_virt_id:%s, dp_value:%s __lpc_pro_send err:%d",
               uni_printable(dev_virt_id).c_str(), json_shown(dp_value).c_str(), ret);
    return ret;
}

int rori_lan_pro_dp_query(std::string_view dev_virt_id, std::string_view cid) {
    RORI_LAN_PRO_DEV_PV_S version;
    const bool is_old = rori_lan_pro_dev_pv_get(dev_virt_id, version) == 0 && !version.is_new_ver;
    const uint32_t type = is_old ? LAN_TYPE_QUERY : LAN_TYPE_QUERY_NEW;
    const std::string query =
        is_old ? __lpc_build_old_query_buf(dev_virt_id) : __lpc_build_new_query_buf(cid);
    PR_DEBUG("query_json:%s, query_cmd:%d", query.c_str(), int(type));
    const int ret = __lpc_pro_send(dev_virt_id, query, type);
    if (ret != OPRT_OK)
        PR_ERR("dev_virt_id:%s, cid:%s __lpc_pro_send err:%d", uni_printable(dev_virt_id).c_str(),
               cid.empty() ? "NULL" : uni_printable(cid).c_str(), ret);
    return ret;
}

int rori_lan_pro_scene_exec(std::string_view dev_virt_id, std::string_view grp_id,
                            std::string_view sce_id) {
    const std::string text =
        R"({"sid":)" + json_quoted(sce_id) + R"(,"gid":)" + json_quoted(grp_id) + '}';
    PR_DEBUG("scene_exec:%s", text.c_str());
    const int ret = __lpc_pro_send(dev_virt_id, text, LAN_TYPE_SCENE);
    if (ret != OPRT_OK)
        PR_ERR("dev_virt_id:%s, grp_id:%s, sce_id:%s __lpc_pro_send err:%d",
               uni_printable(dev_virt_id).c_str(), uni_printable(grp_id).c_str(),
               uni_printable(sce_id).c_str(), ret);
    return ret;
}

int rori_lan_pro_rule_exec(std::string_view dev_virt_id, std::string_view rule_id) {
    const std::string text = R"({"sceneId":)" + json_quoted(rule_id) + '}';
    PR_DEBUG("ruleID_exec:%s", text.c_str());
    const int ret = __lpc_pro_send(dev_virt_id, text, LAN_TYPE_SCENE_BY_ID);
    if (ret != OPRT_OK)
        PR_ERR("dev_virt_id:%s, ruleID %s __lpc_pro_send err:%d",
               uni_printable(dev_virt_id).c_str(), uni_printable(rule_id).c_str(), ret);
    return ret;
}

int rori_lan_pro_cmd_send(std::string_view dev_virt_id, uint32_t type, std::string_view data,
                          uint32_t* seq) {
    uint32_t drawn = 0;
    const int ret = __lpc_pro_send(dev_virt_id, data, type, [&](uint32_t n) { drawn = n; });
    if (ret == OPRT_OK && seq) *seq = drawn;
    return ret;
}

int rori_lan_pro_reg_dev_dpup_cb(RORI_LAN_PRO_DP_CB tell) {
    state().reports.set(std::move(tell));
    return OPRT_OK;
}

int rori_lan_pro_reg_dev_dp_query_cb(RORI_LAN_PRO_DP_CB tell) {
    state().answers.set(std::move(tell));
    return OPRT_OK;
}

int lpc_cmd_async_init() {
    STATE_S& st = state();
    if (st.async_started.exchange(true)) return OPRT_OK;
    const int ret = lpc_frame_cb_reg(on_recv_frame);
    if (ret != OPRT_OK) st.async_started = false;
    return ret;
}

int lpc_cmd_send_async(const LPC_CMD_S& cmd) {
    if (const int ret = check_started()) return ret;
    std::optional<uint32_t> seq;
    const auto note = [&](uint32_t drawn) {  // before the frame is out, and so before its answer
        seq = drawn;
        if (!cmd.on_response) return;
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        st.wait_rsp_list.push_back({cmd.dev_id, cmd.pro_type, drawn,
                                    plat_now_ms() + plat_peer_ms(ANSWER_MS), cmd.on_response});
    };
    const int ret = __lpc_pro_send(cmd.dev_id, cmd.data, cmd.pro_type, note);
    if (ret == OPRT_OK) {
        PR_DEBUG("pro_cmd_send %s cmd %d seq %d", cmd.dev_id.c_str(), int(cmd.pro_type), int(*seq));
        if (cmd.on_response) lpc_con_wake();
        return ret;
    }
    PR_ERR("cmd_send_async:%s pro_type:%d err %d", uni_printable(cmd.dev_id).c_str(),
           int(cmd.pro_type), ret);
    const bool was_told = seq && cmd.on_response && !take_waiting(cmd.dev_id, cmd.pro_type, *seq);
    return was_told ? OPRT_OK : ret;
}

int lpc_cmd_async_reg_rpt_cb(LPC_FRAME_CB tell) {
    if (const int ret = check_started()) return ret;
    if (!tell) return OPRT_INVALID_PARM;
    if (state().subscribers.add(std::move(tell))) return OPRT_OK;
    PR_ERR("cb num is over");
    return OPRT_INVALID_PARM;
}

int lpc_cmd_async_sub_cmd(uint32_t type) {
    if (const int ret = check_started()) return ret;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_known = std::ranges::count(st.subscribed, type) > 0;
    const size_t slot = st.subscribed.size();
    if (!is_known && slot < SUBSCRIBED_MAX) st.subscribed.push_back(type);
    lock.unlock();
    if (is_known) {
        PR_DEBUG("cmd %d is already sub", int(type));
    } else if (slot < SUBSCRIBED_MAX) {
        PR_DEBUG("add sub cmd %d in slot %zu", int(type), slot);
    } else {
        PR_ERR("cmd max num reach, subs cmd %d err", int(type));
        return OPRT_INVALID_PARM;
    }
    return OPRT_OK;
}

void lpc_protocol_processor_on_frame(const LPC_FRAME_S& frame) {
    if (frame.type == LAN_TYPE_HEARTBEAT) return;
    PR_DEBUG("id:%s Process Data. Type:%u Len:%zu ret:%u", frame.id.c_str(), unsigned(frame.type),
             frame.data.size(), unsigned(frame.ret));
    const bool is_report = frame.type == LAN_TYPE_REPORT;
    const bool is_answer = frame.type == LAN_TYPE_QUERY || frame.type == LAN_TYPE_QUERY_NEW;
    if (frame.data.empty() || !(is_report || is_answer)) return;
    const std::string values = values_of(frame);
    if (values.empty())
        PR_ERR("%s null", "decrpt_data");
    else
        (is_report ? state().reports : state().answers).tell(frame.id, values);
}

void lpc_node_tcp_heart_beat(std::span<const std::shared_ptr<LpcConnection>> connections) {
    for (const auto& connection : connections) {
        if (!connection->is_usable()) continue;
        if (const int ret = connection->send(LAN_TYPE_HEARTBEAT, {}))
            PR_ERR("id:%s send FRM_TP_HB err:%d", connection->id().c_str(), ret);
    }
}

int64_t lpc_cmd_async_check(int64_t now_ms) {
    STATE_S& st = state();
    for (;;) {
        std::unique_lock lock(st.mtx);
        if (st.wait_rsp_list.empty()) return DEADLINE_NEVER;
        if (st.wait_rsp_list.front().until_ms > now_ms) return st.wait_rsp_list.front().until_ms;
        const WAITING_S late = std::move(st.wait_rsp_list.front());
        st.wait_rsp_list.pop_front();
        lock.unlock();
        PR_DEBUG("cmd timeout id %s cmd %d ", late.dev_id.c_str(), int(late.type));
        late.on_response({late.dev_id, late.type, LPC_CMD_TIMEOUT, {}});
    }
}
