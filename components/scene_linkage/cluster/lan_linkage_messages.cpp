#include "scene_linkage/cluster/lan_linkage_messages.h"

#include <mutex>

#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/lan_dev_base.h"
#include "lan_cluster/messages/dp_report_sync.h"
#include "lan_cluster/messages/lan_simple_mq.h"
#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/json_shown.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "scene_linkage/cluster/remote_actions.h"
#include "smart_frame/dp_report.h"
#include "svc_gw_base/needs.h"

namespace {

constexpr char REPORTS[] = "LAN_DP_REPORT";
constexpr char ACTIONS[] = "LAN_LINKAGE";

struct STATE_S {
    std::mutex init_mtx;  // one init at a time; before `mtx`
    size_t steps_done = 0;

    std::mutex mtx;      // guards everything below
    std::string own_id;  // empty before the init
    LAN_SIMPLE_MQ_SVC_S reports;
    LAN_SIMPLE_MQ_SVC_S actions;
    LAN_LINKAGE_MASTER_CB master;
    LAN_MSG_OTHER_WAY_CB resend;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

template <class T>
T get(T STATE_S::*member) {
    const std::lock_guard lock(state().mtx);
    return state().*member;
}

template <class T>
int set(T STATE_S::*member, T value) {
    const std::lock_guard lock(state().mtx);
    std::swap(state().*member, value);
    return 0;
}

// 0 when both texts are there and the init has run.
int check_call(std::string_view id, std::string_view text) {
    if (id.empty() || text.empty()) {
        PR_ERR("Invalid Param");
        return OPRT_INVALID_PARM;
    }
    if (!get(&STATE_S::own_id).empty()) return 0;
    PR_ERR("Invalid init");
    return OPRT_COM_ERROR;
}

// --- sending

int __lan_msg_send(LAN_SIMPLE_MQ_SVC_S STATE_S::*service, std::string_view gw_id,
                   std::string text) {
    const int ret = lan_simple_mq_send(get(service), gw_id, std::move(text));
    if (ret != 0) PR_ERR("__lan_msg_send %d", ret);
    return ret;
}

int __lan_normal_to_master(std::string_view dev_id, std::string_view dps, bool is_query) {
    if (!lan_dp_report_is_synced(dev_id)) {
        PR_DEBUG("id %s not report", uni_printable(dev_id).c_str());
        return 0;
    }
    std::string text = R"({"dps":)" + std::string(dps) + R"(,"cid":)" + json_quoted(dev_id) +
                       R"(,"query":)" + (is_query ? "true" : "false") + "}";
    PR_INFO("normal_to_master:%s", json_shown(text).c_str());
    return __lan_msg_send(&STATE_S::reports, "", std::move(text));
}

std::string __lan_linkage_msg_merge(std::span<const std::string> texts) {
    std::string array;
    for (const std::string& text : texts) array += (array.empty() ? "[" : ",") + text;
    return array + "]";
}

void __lan_linkage_retry_cb(int attempts, const std::string& gw_id, const std::string& text) {
    if (const auto resend = get(&STATE_S::resend)) resend(attempts, gw_id, text);
}

// Whether the cloud or a phone has heard the report makes no difference.
int __lan_linkage_dp_rept_post_cb(int, const SF_DP_REPT_S& report) {
    if (report.type == T_RAW_REPT || report.data.empty()) return 0;
    // The gateway's own reports name no device, but its rules do.
    const DEV_IF_PTR dev = rori_iot_get_dev_if(report.dev_id);
    (void)lan_scene_linkage_send(dev ? dev->id : report.dev_id, report.data, report.form != 0);
    return 0;  // a failure is logged, and none of the report
}

// --- receiving

int __lan_linkage_dp_handle(const std::string& gw_id, const cJSON* message) {
    const char* cid = json_find_text(message, "cid");
    const cJSON* dps = cJSON_GetObjectItem(message, "dps");
    if (!cid || !cJSON_IsObject(dps)) {
        PR_ERR("id[%p] dp_cmd[%p] gw_id[%p]", static_cast<const void*>(cid),
               static_cast<const void*>(dps), static_cast<const void*>(gw_id.c_str()));
        return OPRT_BAD_JSON;
    }
    const bool is_query = cJSON_IsTrue(cJSON_GetObjectItem(message, "query"));
    if (const auto master = get(&STATE_S::master))
        (void)master(cid, json_text(dps), gw_id, is_query);  // logs
    return 0;
}

int on_reports(const std::string& gw_id, const std::string& text) {
    return __lan_msg_foreach(text, std::bind_front(__lan_linkage_dp_handle, gw_id));
}

int on_actions(const std::string&, const std::string& text) {
    return __lan_msg_foreach(text, __lan_linkage_action_handle);
}

// --- the init

int add_sender(LAN_SIMPLE_MQ_SVC_S STATE_S::*member, LAN_SIMPLE_MQ_SEND_DESC_S desc) {
    desc.merge = __lan_linkage_msg_merge;
    LAN_SIMPLE_MQ_SVC_S service;
    const int ret = lan_simple_mq_add_send_service(std::move(desc), service);
    return ret == 0 ? set(member, service) : ret;
}

int send_reports() {
    return add_sender(&STATE_S::reports, {.name = REPORTS, .target = LAN_MQ_MASTER});
}

int receive_reports() {
    if (!lan_dev_base_can_be_master()) return 0;
    return lan_simple_mq_add_recv_service({REPORTS, LAN_MQ_MASTER, on_reports});
}

int send_actions() {
    if (!lan_dev_base_can_be_master()) return 0;
    return add_sender(
        &STATE_S::actions,
        {.name = ACTIONS, .target = LAN_MQ_NODE, .other_way = __lan_linkage_retry_cb});
}

int receive_actions() {
    return lan_simple_mq_add_recv_service({ACTIONS, LAN_MQ_NODE, on_actions});
}

int watch_reports() {
    SF_DP_REPT_CBS_S hooks;
    hooks.dp_rept_post_cb = __lan_linkage_dp_rept_post_cb;
    hooks.want_data = true;
    return sf_regist_dp_rept_cb(hooks);
}

}  // namespace

int lan_scene_linkage_base_init(std::string_view own_gw_id) {
    const STEP_S steps[] = {
        {"lan_simple_mq_add_send_service ", send_reports},
        {"lan_simple_mq_add_recv_service ", receive_reports},
        {"lan_simple_mq_add_send_service ", send_actions},
        {"lan_simple_mq_add_recv_service ", receive_actions},
        {"sf_regist_dp_rept_cb ", watch_reports},
    };
    STATE_S& st = state();
    const std::lock_guard turn(st.init_mtx);
    if (st.steps_done == 0) set(&STATE_S::own_id, std::string(own_gw_id));
    return resume_steps(steps, st.steps_done);
}

bool __is_self_gw_id(std::string_view gw_id) {
    return !gw_id.empty() && gw_id == get(&STATE_S::own_id);
}

int lan_scene_linkage_set_master_cb(LAN_LINKAGE_MASTER_CB handler) {
    return set(&STATE_S::master, std::move(handler));
}

int lan_scene_linkage_set_resend_cb(LAN_MSG_OTHER_WAY_CB handler) {
    return set(&STATE_S::resend, std::move(handler));
}

int lan_scene_linkage_send(std::string_view dev_id, std::string_view dps, bool is_query) {
    if (const int ret = check_call(dev_id, dps); ret != 0) return ret;
    const LAN_CLS_ST_E status = lan_cluster_role().status;
    if (status == LAN_CLS_ST_NODE) return __lan_normal_to_master(dev_id, dps, is_query);
    if (const auto master = get(&STATE_S::master); master && status == LAN_CLS_ST_MASTER)
        return master(dev_id, dps, get(&STATE_S::own_id), is_query);
    PR_DEBUG("not found master id[%s] dp_cmd[%s]", uni_printable(dev_id).c_str(),
             json_shown(R"({"dps":)" + std::string(dps) + '}').c_str());
    return 0;
}

int __lan_master_to_normal(std::string_view gw_id, std::string message) {
    if (const int ret = check_call(gw_id, message); ret != 0) return ret;
    PR_INFO("master_to_normal id:%s buf:%s", uni_printable(gw_id).c_str(),
            json_shown(message).c_str());
    return __lan_msg_send(&STATE_S::actions, gw_id, std::move(message));
}

int __lan_msg_foreach(const std::string& text, const std::function<int(const cJSON*)>& handle) {
    const auto take = [&handle](const cJSON* message) {
        const int ret = handle(message);
        if (ret != 0) PR_ERR("msg_hdl [%d] error", ret);
        return ret;
    };
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        PR_ERR("ty_cJSON_Parse [%s] error", json_shown(text).c_str());
        return OPRT_BAD_JSON;
    }
    if (cJSON_IsObject(root.get())) return take(root.get());
    if (!cJSON_IsArray(root.get())) {
        PR_ERR("ty_cJSON_Parse type[%u] error", unsigned(root->type));
        return OPRT_BAD_JSON;
    }
    for (const cJSON* message = root->child; message; message = message->next) take(message);
    return 0;
}
