#include "subdev/gw_subdev.h"

#include <atomic>
#include <span>

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_group_upgrade.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/cloud/subdev_list.h"
#include "subdev/cloud/subdev_matter.h"
#include "subdev/cloud/subdev_topo.h"
#include "subdev/cloud/subdev_upgrade.h"
#include "subdev/cloud/subdev_upgrade_schema.h"
#include "subdev/heartbeat/hb_settings.h"
#include "subdev/mesh/subdev_sigmesh.h"
#include "subdev/mirror/mirror.h"
#include "subdev/mirror/mirror_table.h"
#include "subdev/mirror/subdev_dp_subscribe.h"
#include "subdev/needs.h"
#include "subdev/subdev_commands.h"
#include "subdev/subdev_dp_adapter.h"
#include "subdev/subdev_events.h"
#include "subdev/subdev_generic.h"
#include "subdev/subdev_sto.h"
#include "svc_rori_cloud/cloud_log.h"

namespace {

struct STATE_S {
    std::atomic<bool> init_called = false;
    std::atomic<bool> inited = false;  // the devices are loaded
    GW_SUBDEV_MGR_CBS_S mgr_cbs;
    SUBDEV_SF_CBS_S sf_cbs;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

using STEP = int (*)();

int note_inited() {
    state().inited = true;
    return 0;
}

constexpr STEP INIT_STEPS[] = {
    gw_subdev_base_init,
    subdev_core_init,
    subdev_hb_ol_init,
    subdev_bind_init,
    subdev_sigmesh_init,
    subdev_com_topo_init,
    subdev_matter_init,
    subdev_mq_init,
    subdev_dp_adapter_init,
    subdev_upgrade_init,
    subdev_upgrade_schema_init,
    subdev_fault_replace_init,
    subdev_dp_subscribe_ext_reg,
    subdev_bind_load_devices,
    note_inited,
    gw_subdev_dp_sync_transfer_init,
};

constexpr STEP ACTIVE_STEPS[] = {
    subdev_bind_active,           subdev_com_topo_active,      subdev_mq_active,
    subdev_lan_cmd_active,        subdev_sigmesh_active,       subdev_upgrade_active,
    subdev_upgrade_schema_active, subdev_group_upgrade_active, subdev_query_cloud_active,
};

int logged(int ret) {
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret;
}

int run(std::span<const STEP> steps) {
    for (const STEP step : steps)
        if (const int ret = step(); ret != 0) return logged(ret);
    return 0;
}

void mark_cache() {
    if (get_gw_nw_stat() == NET_CLOUD)
        logged(http_gw_cache_mark_publish());
    else
        PR_ERR("mq is error");
}

}  // namespace

// --- start

int rori_iot_gw_subdev_init() {
    return ty_gw_subdev_init();
}

int rori_iot_gw_pre_init(const GW_SUBDEV_MGR_CBS_S& cbs) {
    (void)gw_mgr_pre_init();  // reports its failures itself
    return gw_subdev_reg_mgr_cbs(cbs);
}

int rori_iot_gw_subdev_start() {
    return 0;  // the generic view has nothing to load
}

int gw_subdev_init() {
    PR_DEBUG("gw_subdev_init");
    return state().init_called.exchange(true) ? OPRT_COM_ERROR : run(INIT_STEPS);
}

bool gw_subdev_is_inited() {
    return state().inited;
}

int gw_subdev_active() {
    PR_DEBUG("gw_subdev_active");
    return run(ACTIVE_STEPS);
}

int gw_subdev_lansrv_enable() {
    PR_DEBUG("gw_subdev_lansrv_enable");
    return logged(subdev_hb_ol_lansrv_enable());
}

int gw_subdev_on_mq_con(int connected) {
    constexpr uint32_t LIST_AFTER_S = 60;
    constexpr uint32_t SPREAD_S = 240;  // not all homes at once after an outage
    if (!connected) return 0;
    if (state().mgr_cbs.dev_wakeup) logged(subdev_base_temp_add(mark_cache));
    PR_DEBUG("gw_subdev_on_mq_con connected");
    gw_subdev_sync_dev_list((LIST_AFTER_S + uni_random_range(SPREAD_S)) * 1000);
    return 0;
}

// --- whom it calls

int gw_subdev_reg_mgr_cbs(const GW_SUBDEV_MGR_CBS_S& cbs) {
    GW_SUBDEV_MGR_CBS_S wrapped = cbs;
    wrapped.dev_del = [app = cbs.dev_del](std::string_view id, int kind) {
        if (app) app(id, kind);
        subdev_event_publish(SUBDEV_EVT_DEL, id, kind);
    };
    wrapped.dev_bind_ifm = [app = cbs.dev_bind_ifm](std::string_view id, int result) {
        subdev_event_publish(SUBDEV_EVT_BIND_RET, id, result);
        return app ? app(id, result) : 0;
    };
    state().mgr_cbs = std::move(wrapped);
    return 0;
}

const GW_SUBDEV_MGR_CBS_S& gw_subdev_get_mgr_cbs() {
    return state().mgr_cbs;
}

int subdev_base_reg_sf_cbs(const SUBDEV_SF_CBS_S& cbs) {
    state().sf_cbs = cbs;
    return 0;
}

const SUBDEV_SF_CBS_S& subdev_base_get_sf_cbs() {
    return state().sf_cbs;
}

// --- heartbeat

int rori_gw_subdev_hb_cfg_start(SUBDEV_HB_QUERY_CB query, SUBDEV_HB_STATE_CB /*state*/,
                                uint32_t /*query_num*/, uint32_t send_times, uint32_t timeout_s) {
    constexpr uint32_t MIN_INTERVAL_MS = 1000;
    const int ret = gw_subdev_sys_mag_hb_init(std::move(query), MIN_INTERVAL_MS);
    return ret + ty_gw_subdev_hb_config_init(send_times, timeout_s);
}

int rori_iot_reg_online_notify_cb(int on, SUBDEV_ONLINE_CB tell) {
    return subdev_hb_ol_reg_notify_cb(on, std::move(tell));
}

// --- leaving the home

int gw_subdev_sto_clear() {
    int ret = subdev_core_leave_home();
    subdev_hb_ol_sto_clear();
    for (const STEP clear :
         {subdev_sto_encrypt_delete_all, subdev_sigmesh_cfg_clear, mirror_table_clear})
        if (const int failed = clear(); ret == 0) ret = failed;
    return ret;
}

// --- Bluetooth mesh

int gw_subdev_sigmesh_is_enable() {
    constexpr int32_t CAP_MESH = 1 << 15;
    return (get_gw_cntl()->gw_ai.cloud_cap & CAP_MESH) != 0;
}

int gw_subdev_sigmesh_sync() {
    return logged(subdev_sigmesh_need_sync());
}

int gw_subdev_sigmesh_cfg_save() {
    logged(subdev_sigmesh_cfg_clear());
    return 0;
}

int gw_subdev_old_topo_api() {
    return state().mgr_cbs.topo_address != nullptr;
}

DEV_IF_S gw_subdev_sigmesh_dev_if_init(std::string_view id) {
    return {.id = std::string(id), .tp = DEV_TYPE_BT, .sigmesh_sync = true};
}

// --- for the modules of this folder

int gw_get_gpd_type(int join_type, uint8_t& dev_type) {
    constexpr uint8_t TYPES[] = {DEV_TYPE_ANY, DEV_TYPE_ZIGBEE, DEV_TYPE_BT};
    if (join_type < 0 || join_type >= int(std::size(TYPES))) return OPRT_INVALID_PARM;
    dev_type = TYPES[join_type];
    return 0;
}

void subdev_log_seq_record_err(std::string_view dev_id, int code) {
    constexpr uint8_t RECORD_CODE = 36, RECORD_DEVICE = 0;
    if (dev_id.empty()) {
        PR_ERR("dev_id is NULL");
        return;
    }
    // A log that fails has nowhere to say so.
    (void)log_seq_add_str("subdev", RECORD_CODE, LOG_SEQ_DECIMAL, std::to_string(code));
    (void)log_seq_add_str_flush("subdev", RECORD_DEVICE, LOG_SEQ_TEXT, dev_id);
}
