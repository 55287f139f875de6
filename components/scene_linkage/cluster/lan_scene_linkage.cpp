#include "scene_linkage/cluster/lan_scene_linkage.h"

#include <atomic>
#include <mutex>

#include "lan_cluster/home/local_keys.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/messages/dp_query.h"
#include "runtime/json_find.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/steps.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "scene_linkage/cloud/rule_sync.h"
#include "scene_linkage/cluster/lan_linkage_messages.h"
#include "scene_linkage/cluster/remote_actions.h"
#include "scene_linkage/run/dp_detect.h"
#include "scene_linkage/run/lan_hooks.h"
#include "scene_linkage/scene_linkage.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t SYNC_DELAY_MS = 60'000;
constexpr uint32_t SYNC_SPREAD_S = 60;  // a whole region reconnects at once
constexpr uint32_t PROTOCOL_SCENE = 403;
constexpr uint32_t SETTLED_S = 30;  // by then the members have joined a new master

struct STATE_S {
    std::mutex init_mtx;  // one init at a time
    size_t steps_done = 0;
    std::atomic<bool> cluster_seen = false;
    std::atomic<bool> cloud_was_lost = false;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- actions

int __lan_action_set_execute(std::string_view gw_id, std::string_view cmd, bool check,
                             bool& run_here) {
    PR_DEBUG("__lan_action_set_execute gwid[%s] dp_cmd[%s] check[%d]", uni_printable(gw_id).c_str(),
             json_shown(cmd).c_str(), check);
    run_here = __is_self_gw_id(gw_id);
    if (run_here) return 0;
    const int ret = __lan_master_to_normal(gw_id, __dp_cmd_action_pack(cmd, check));
    PR_DEBUG("__lan_action_set_execute exec [%d]", ret);
    return ret;
}

struct HOOK_S {
    int (*enter)(LINKAGE_LAN_ACTION_CB hook);
    std::string (*pack)(const ACTION_S& action);
};

constexpr HOOK_S HOOKS[] = {
    {scene_linkage_rule_reg_lan_toggle_cb, __toggle_action_pack},
    {scene_linkage_rule_reg_lan_dpstep_cb, __dpstep_action_pack},
    {scene_linkage_rule_reg_lan_group_cb, __group_action_pack},
    {scene_linkage_rule_reg_lan_rule_trigger_cb, __scene_action_pack},
    {scene_linkage_rule_reg_lan_scene_cb, __local_scene_action_pack},
};

int send_to_owner(const HOOK_S& hook, const ACTION_S& action, bool& run_here) {
    run_here = __is_self_gw_id(action.parent_id);
    if (run_here) return 0;
    PR_DEBUG("send to normal to handle.");
    return __lan_master_to_normal(action.parent_id, hook.pack(action));
}

// A toggle or a step that came twice would do harm, so they have no second way.
int __lan_msg_resend_by_mq(const std::string& gw_id, const cJSON* message) {
    const char* kind = json_find_text(message, "act_type");
    if (kind && std::string_view(kind) == "scene") {
        const std::string scene_id = json_string(message, "sceneId");
        const auto t = uint32_t(json_number(message, "t"));
        if (!scene_id.empty()) return lan_mq_ctrl_send_scene(gw_id, scene_id, t);
        PR_ERR("ty_cJSON_Parse  error. no scene_id");
        return OPRT_BAD_JSON;
    }
    if (kind && std::string_view(kind) != "group") return 0;
    const cJSON* cmd = cJSON_GetObjectItem(message, "dp_cmd");
    if (cJSON_IsObject(cmd)) return lan_mq_ctrl_send_dp_cmd(gw_id, json_text(cmd));
    PR_ERR("ty_cJSON_Parse  error. no dp cmd");
    return OPRT_BAD_JSON;
}

void __lan_msg_resend_cb(int attempts, const std::string& gw_id, const std::string& text) {
    PR_INFO("lan_msg_resend cnt [%u] gw_id [%s]", unsigned(attempts), gw_id.c_str());
    if (get_mqc_conn_stat())
        (void)__lan_msg_foreach(text, std::bind_front(__lan_msg_resend_by_mq, gw_id));  // logs
    else
        PR_WARN("mqc not con");
}

// --- conditions

int __lan_dp_detect_cb(std::string_view dev_id, std::string_view dps, std::string_view gw_id,
                       bool is_query) {
    return scene_linkage_dp_detect_match(dev_id, dps, gw_id, LINKAGE_CLUSTER, is_query);
}

int __lan_dp_sync_node_allow(std::string_view gw_id) {
    return lan_cluster_role().status == LAN_CLS_ST_MASTER &&
           uint32_t(plat_now_ms() / 1000) - lan_cluster_get_status_time() >= SETTLED_S &&
           lan_cluster_node_is_member(gw_id) == 0;
}

void fetch_rules_soon() {
    if (!get_mqc_conn_stat()) state().cloud_was_lost = true;  // or has not come yet
    LOG_CALL(scene_linkage_update_from_server(LINKAGE_CLUSTER, SYNC_DELAY_MS));
}

void __cluster_state_change(LAN_CLS_ST_E status, const LAN_CLUSTER_NODE_BRIEF_S&) {
    PR_DEBUG("__cluster_state_change  -> %d", status);
    const bool is_master = status == LAN_CLS_ST_MASTER;
    const bool is_first = status != LAN_CLS_ST_NONE && !state().cluster_seen.exchange(true);
    // A node hears of no change, and refuses rules of members, whom only the master knows.
    if (is_first || is_master) fetch_rules_soon();
    if (is_master) scene_linkage_rule_parse_later(LINKAGE_CLUSTER);
}

// The master has refused rules of a member that was away. Where that had another master,
// the cloud may have told the changes only there.
void on_member(const std::string&, LAN_NODE_ST_E node_state) {
    if (node_state == LAN_NODE_ST_JOINED) fetch_rules_soon();
}

// --- the init

int enter_hooks() {
    scene_linkage_rule_reg_lan_dpissue_cb(__lan_action_set_execute);
    for (const HOOK_S& hook : HOOKS) hook.enter(std::bind_front(send_to_owner, hook));
    lan_scene_linkage_set_master_cb(__lan_dp_detect_cb);
    lan_scene_linkage_set_resend_cb(__lan_msg_resend_cb);
    gw_dp_sync_reg_lan_cbs({lan_dev_dp_query, lan_dp_report_set_rsp_cb, __lan_dp_sync_node_allow});
    return lan_mq_ctrl_init();
}

int follow_cluster() {
    if (const int ret = lan_cluster_state_cb_reg(__cluster_state_change); ret != 0) return ret;
    if (const LAN_CLUSTER_ROLE_S role = lan_cluster_role(); role.status != LAN_CLS_ST_NONE)
        __cluster_state_change(role.status, role.master);  // the election was quicker
    return 0;
}

}  // namespace

int lan_scene_linkage_init(std::string_view gw_id) {
    const STEP_S steps[] = {
        {"lan_mq_ctrl_init ", enter_hooks},
        {"lan_scene_linkage_base_init error:",
         [gw_id] { return lan_scene_linkage_base_init(gw_id); }},
        {"lan_cluster_node_search_cb_reg ",
         [] { return lan_cluster_node_search_cb_reg(on_member); }},
        {"lan_cluster_state_cb_reg ", follow_cluster},
    };
    STATE_S& st = state();
    const std::lock_guard turn(st.init_mtx);
    const int rules = scene_linkage_init();
    const int cluster = resume_steps(steps, st.steps_done);
    return rules != 0 ? rules : cluster;
}

int lan_scene_linkage_master_stat_cb(int cloud_connected) {
    PR_DEBUG("lan_scene_linkage_on_mqtt_online %d", cloud_connected);
    if (!cloud_connected) state().cloud_was_lost = true;
    if (!cloud_connected || !state().cloud_was_lost) return 0;
    return scene_linkage_update_from_server(
        LINKAGE_CLUSTER, SYNC_DELAY_MS + uni_random_range_get(SYNC_SPREAD_S) * 1000);
}

int lan_mq_ctrl_init() {
    const int ret = gw_mq_ctrl_init();
    return ret == 0 ? gw_mq_ctrl_reg_key_cb(lan_mq_ctrl_get_key_cb) : ret;
}

int lan_mq_ctrl_send_dp_cmd(std::string_view gw_id, std::string_view cmd) {
    return gw_mq_ctrl_send(gw_id, cmd);
}

int lan_mq_ctrl_send_scene(std::string_view gw_id, std::string_view scene_id, uint32_t t) {
    std::string text = R"({"sceneId":)" + json_quoted(scene_id);
    if (t != 0) text += R"(,"t":)" + std::to_string(t);
    return gw_mq_ctrl_send_com_cmd(gw_id, PROTOCOL_SCENE, text + "}");
}
