#include "subdev/gw_subdev.h"

#include <atomic>
#include <span>

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_commands.h"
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
#include "subdev/services/subdev_dp_adapter.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_sto.h"
#include "subdev/subdev_worker.h"

namespace {

std::atomic<bool> init_called = false;
std::atomic<bool> started = false;  // the view of subdev_generic.h

using STEP = int (*)();

constexpr STEP INIT_STEPS[] = {
    gw_subdev_base_init,         subdev_core_init,
    subdev_hb_ol_init,           subdev_bind_init,
    subdev_sigmesh_init,         subdev_com_topo_init,
    subdev_matter_init,          subdev_mq_init,
    subdev_dp_adapter_init,      subdev_upgrade_init,
    subdev_upgrade_schema_init,  subdev_fault_replace_init,
    subdev_dp_subscribe_ext_reg, subdev_bind_load_devices,
    subdev_base_note_inited,     gw_subdev_dp_sync_transfer_init,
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
    for (size_t i = 0; i < steps.size(); i++) {
        const int ret = steps[i]();
        if (ret == 0) continue;
        PR_ERR("ret:%d, step %zu of %zu", ret, i + 1, steps.size());
        return ret;
    }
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

int ty_gw_subdev_init() {
    PR_DEBUG("ty_gw_subdev_init");
    if (started) {
        PR_DEBUG("ty_gw_subdev_init already done.");
        return 0;
    }
    int ret = gw_subdev_base_init();
    if (ret == 0) ret = ty_gw_subdev_hb_init();
    if (ret != 0) PR_ERR("ret:%d", ret);
    started = ret == 0;
    return ret;
}

int ty_gw_subdev_started() {
    return started;
}

int gw_subdev_init() {
    PR_DEBUG("gw_subdev_init");
    return init_called.exchange(true) ? OPRT_COM_ERROR : run(INIT_STEPS);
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
    if (gw_subdev_get_mgr_cbs().dev_wakeup) logged(subdev_base_temp_add(mark_cache));
    PR_DEBUG("gw_subdev_on_mq_con connected");
    gw_subdev_sync_dev_list((LIST_AFTER_S + uni_random_range(SPREAD_S)) * 1000);
    return 0;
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

int gw_subdev_sigmesh_sync() {
    return logged(subdev_sigmesh_need_sync());
}

int gw_subdev_sigmesh_cfg_save() {
    logged(subdev_sigmesh_cfg_clear());
    return 0;
}
