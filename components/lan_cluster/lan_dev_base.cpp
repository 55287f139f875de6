#include "lan_cluster/lan_dev_base.h"

#include <cstdlib>
#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "lan/lan_net_svr.h"
#include "lan_cluster/cluster_runner.h"
#include "lan_cluster/cluster_thread.h"
#include "lan_cluster/home/local_keys.h"
#include "lan_cluster/messages/dp_query.h"
#include "lan_cluster/messages/dp_report_sync.h"
#include "lan_cluster/messages/lan_simple_mq.h"
#include "lan_cluster/messages/pub_sub.h"
#include "lan_cluster/messages/pub_sub_center.h"
#include "lan_cluster/messages/reliable_trans.h"
#include "lan_cluster/node/cluster_loop.h"
#include "lan_cluster/node/cluster_udp.h"
#include "lan_cluster/rpc/key_exch_nodes.h"
#include "lan_cluster/rpc/lan_rpc.h"
#include "network_link/events.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/steps.h"
#include "storage/gw_kv_db.h"
#include "storage/rori_ws_db.h"
#include "svc_gw_base/gw_info_report.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char SUBSCRIBER[] = "lan m";
constexpr char ROLE_EVENT[] = "gw.lanmst.enable";
constexpr char ROLE_OFF_RECORD[] = "lan_master_enable";  // there while the role is off
constexpr char SEQ_RECORD[] = "lan_cls_seq";             // for the next start
constexpr uint32_t LOCAL_CONTROL_S = 60;

struct STATE_S {
    std::mutex start_mtx;  // guards `steps_done`; held over the whole start
    size_t steps_done = 0;

    std::mutex mtx;  // guards the profile
    LAN_CLUSTER_PROFILE_S profile;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

LAN_CLUSTER_PROFILE_S profile() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.profile;
}

uint32_t now_s() {
    return uint32_t(plat_now_ms() / 1000);
}

// --- the role switch

bool role_is_stored_off() {
    std::string mark;
    return gw_kv_db_sec_read(ROLE_OFF_RECORD, mark) == OPRT_OK;
}

int __lan_master_dyn_save(bool enable) {
    if (enable != role_is_stored_off()) return OPRT_OK;
    PR_INFO("%s %d wr db", ROLE_OFF_RECORD, enable);
    return enable ? gw_kv_db_sec_delete(ROLE_OFF_RECORD)
                  : gw_kv_db_sec_write(ROLE_OFF_RECORD, with_nul("1"));
}

void publish_role(int enable) {
    (void)ty_publish_event(ROLE_EVENT, &enable);  // its subscribers answer for themselves
}

int __lan_master_enable_cb(void* data) {
    if (!data) return OPRT_INVALID_PARM;
    const bool enable = *static_cast<const int*>(data) != 0;
    cluster_post([=](CLUSTER_S& c) { lan_dev_base_set_enable(c, enable); });
    return OPRT_OK;
}

int __lan_master_dyn_cmd_cb(cJSON* request) {
    const cJSON* data = cJSON_GetObjectItem(request, "data");
    const cJSON* enable = cJSON_GetObjectItem(data, "lan_master_enable");
    if (!enable) return OPRT_OK;
    PR_INFO("lan_master enable  %d from NG", cJSON_IsTrue(enable));
    return lan_master_dyn_enable_set(cJSON_IsTrue(enable));
}

int lan_master_dyn_enable_module_init() {
    (void)ty_subscribe_event(ROLE_EVENT, SUBSCRIBER, __lan_master_enable_cb);  // can't fail
    if (role_is_stored_off()) publish_role(0);  // for others; the cluster has started so
    return mqc_ng_reg_ext_proto("gw_lan_master", __lan_master_dyn_cmd_cb);
}

// --- the start

int check_cap() {
    if (lan_dev_base_can_be_master()) return OPRT_OK;
    PR_ERR("cluster cap=%u, not allow to be a master", unsigned(lan_dev_base_get_cap()));
    return OPRT_NOT_SUPPORTED;
}

// A new one at each start, by which the others see that this gateway has lost its keys.
uint8_t __try_load_lan_cluster_seqno() {
    std::string text;
    (void)wd_common_read(SEQ_RECORD, text);  // else it stays empty, which is 0
    const auto seq = uint8_t(std::strtoul(text.c_str(), nullptr, 10));
    const int ret = wd_common_write(SEQ_RECORD, with_nul(std::to_string(uint8_t(seq + 1))));
    if (ret != OPRT_OK) PR_ERR("write wd_common_write err. key:%s ret:%d", SEQ_RECORD, ret);
    return seq;
}

int start_transfer() {
    return lan_msg_reli_trans_init([](const std::string& id) {
        cluster_post([=](CLUSTER_S& c) { supervision_peer_silent(c, id); });
    });
}

int start_node_b() {
    return lan_key_exch_nodeB_init([](const LAN_KEY_EXCH_RESULT_S& outcome) {
        cluster_post([=](CLUSTER_S& c) { __nodeB_key_exch_result_cb(c, outcome); });
    });
}

int lan_cluster_init(std::string_view gw_id) {
    const std::string id = lan_cluster_node_id(gw_id);
    if (id.empty()) return OPRT_INVALID_PARM;
    const LAN_CLUSTER_PROFILE_S own = profile();
    const bool is_off = own.gateway_services && role_is_stored_off();
    PR_DEBUG("%s is in db %d", ROLE_OFF_RECORD, is_off);
    return cluster_runner_start(own, {id, 0, __try_load_lan_cluster_seqno(), own.cap}, !is_off);
}

template <bool IS_UP>
int on_cloud() {
    cluster_post([](CLUSTER_S& c) { cluster_on_cloud(c, IS_UP); });
    return OPRT_OK;
}

int watch_cloud() {
    // Neither can fail.
    (void)EVENT_MQTT_CON.listen(SUBSCRIBER, on_cloud<true>);
    (void)EVENT_MQTT_DISC.listen(SUBSCRIBER, on_cloud<false>);
    cluster_post([](CLUSTER_S& c) { cluster_on_cloud(c, get_mqc_conn_stat()); });
    return OPRT_OK;
}

int report_cap() {
    JSON_PTR properties(cJSON_CreateObject());
    cJSON_AddNumberToObject(properties.get(), "lan_master_cap", lan_dev_base_get_cap());
    LOG_CALL(gw_info_report_async(std::move(properties)));
    return OPRT_OK;
}

std::function<int()> on_a_gateway(int (*init)()) {
    return [init] { return profile().gateway_services ? init() : OPRT_OK; };
}

}  // namespace

void lan_cluster_set_profile(const LAN_CLUSTER_PROFILE_S& profile) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.profile = profile;
}

int lan_dev_base_module_init(std::string_view gw_id) {
    // No socket is open before lan_cluster_init, when all that serves them is in place.
    const STEP_S steps[] = {
        {"lan_cluster_master_core_init error ", check_cap},
        {"lan_dev_module_base_init error:", lan_dev_module_base_init},
        {"lan_net_svr_init error:", lan_net_svr_init},
        {"call lan_cluster_local_key_init() return ", lan_cluster_local_key_init},
        {"lan_rpc_init error ", lan_rpc_init},
        {"lan_msg_reli_trans_init error:", start_transfer},
        {"lan_key_exch_nodeB_init error:", start_node_b},
        {"call lan_cluster_udp_init() return ", lan_cluster_udp_init},
        {"lan_simple_mq_init error ", lan_simple_mq_init},
        {"call lan_pub_sub_mq_center_init() return ", lan_pub_sub_mq_center_init},
        {"lan_pub_sub_mq_init error ", lan_pub_sub_mq_init},
        {"lan_dp_report_cntl_base_init error ", lan_dp_report_cntl_base_init},
        {"call lan_dp_report_cntl_master_init() return ", lan_dp_report_cntl_master_init},
        {"call lan_dev_dp_report_mod_init() return ", on_a_gateway(lan_dev_dp_report_mod_init)},
        {"lan_cluster_init error:", [=] { return lan_cluster_init(gw_id); }},
        {"call lan_master_node_report_init() return ", watch_cloud},
        {"call gw_info_report_async() return ", on_a_gateway(report_cap)},
        {"call lan_master_dyn_enable_module_init() return ",
         on_a_gateway(lan_master_dyn_enable_module_init)},
    };
    STATE_S& st = state();
    const std::lock_guard lock(st.start_mtx);
    return resume_steps(steps, st.steps_done);
}

int lan_master_dyn_enable_set(bool enable) {
    publish_role(enable);
    return __lan_master_dyn_save(enable);
}

bool lan_dev_base_get_enable() {
    return cluster_view()->role_on;
}

void lan_cluster_forget_home() {
    lan_cluster_local_key_clear();
    cluster_runner_forget_homes();
}

uint16_t lan_dev_base_get_cap() {
    return profile().cap;
}

bool lan_dev_base_can_be_master() {
    return lan_cluster_cap_can_be_master(lan_dev_base_get_cap());
}

uint32_t lan_cluster_get_master_alive_time() {
    if (lan_cluster_role().status != LAN_CLS_ST_MASTER)
        return uint32_t(cluster_view()->confirm_ms / 1000);
    return lan_cluster_node_get_num() > 0 ? now_s() : 0;
}

int lan_dev_base_is_local_ctrl_allowed() {
    const LAN_CLS_ST_E status = lan_cluster_role().status;
    if (status == LAN_CLS_ST_MASTER) return lan_cluster_node_get_num() > 0;
    const uint32_t heard_s = lan_cluster_get_master_alive_time();
    return status == LAN_CLS_ST_NODE && now_s() - heard_s < LOCAL_CONTROL_S;
}
