#include "svc_devos/rori_svc_devos.h"

#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "network_link/events.h"
#include "network_link/network_link.h"
#include "runtime/event_bus.h"
#include "runtime/steps.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "svc_devos/rori_devos_health.h"
#include "svc_devos/rori_devos_mqc.h"
#include "svc_devos/rori_devos_records.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_devos/rori_svc_devos_activate.h"
#include "svc_devos/rori_svc_devos_daemons.h"
#include "svc_devos/timer_task.h"
#include "svc_devos/ty_meta_report.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/fw_upgrade.h"
#include "svc_rori_cloud/https_client.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t WATCHDOG_S = 60;
constexpr uint32_t DETECT_S = 600;
constexpr size_t TIMER_CAPACITY = 10;
constexpr int STATE_MAX = 4;

// How links are opened.
constexpr uint32_t OPEN_NORMAL = 1;
constexpr uint32_t OPEN_FOR_ACTIVATION = 7;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    int state = DEVOS_STATE_INIT;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the run procedure

void set_times() {
    const auto gw = get_gw_cntl();
    const GW_AI& ai = gw->gw_ai;
    // The gateway runs without them, and the cloud sends them again.
    int ret = ai.time_z.empty() ? 0 : uni_set_time_zone(ai.time_z);
    if (ret != 0) PR_ERR("set timezone err:%d", ret);
    if (ai.s_time_z.empty()) return uni_set_sum_zone_tbl({});
    ret = rori_devos_set_dst_tbl(ai.s_time_z);
    if (ret != 0) PR_ERR("set summer time err:%d", ret);
}

int register_identity() {
    const auto gw = get_gw_cntl();
    const bool own_key = gw->gw_wsm.stat >= GW_STAT_ACTIVE && !gw->gw_ai.psk21_key.empty();
    return rori_tls_register_constant(gw->gw_bi.uuid, gw->gw_bi.auth_key,
                                      own_key ? gw->gw_ai.psk21_key : gw->gw_bi.psk_key);
}

int tell_running() {
    const auto gw = get_gw_cntl();
    if (gw->cbs.active_stat_cb) gw->cbs.active_stat_cb(GW_STATUS_RUNNING);
    return 0;
}

void run_gateway() {
    const STEP_S steps[] = {
        {"application ret:", tell_running},
        {"identity ret:", register_identity},
        {"mqtt ret:", mqc_app_start},
        {"timers ret:", [] { return rori_svc_timer_task_init(TIMER_CAPACITY); }},
        {"upgrade ret:", rori_svc_upgrade_active},
        {"online log ret:", [] { return rori_svc_online_log_active(0); }},
        {"daemons ret:", rori_svc_devos_daemons_start},
        {"commands ret:", rori_devos_mqc_init},
    };
    if (run_steps(steps) != 0) {
        PR_ERR("******activated failed******");
        return;
    }
    set_times();
    (void)EVENT_RUN.tell();
}

// --- activation requests

void start_activation(const LINK_ACTIVATE_S& request) {
    // First the state: the activation may be over before its start returns. The
    // first activation of a gateway leaves it where it is.
    if (!get_gw_cntl()->is_data_lost) (void)rori_svc_devos_set_state(DEVOS_STATE_ACTIVATING);
    if (rori_svc_devos_get_state() == DEVOS_STATE_ACTIVE) {
        PR_NOTICE("activated already");
        return;
    }
    const int ret = devos_activate_start(request);
    if (ret != 0) PR_ERR("ret:%d", ret);
}

int on_request(const LINK_ACTIVATE_S& request) {
    if (request.stage == LINK_ACTIVATE_STOP) {
        // A member that renews its activation would stay without a cloud.
        if (get_gw_active_stat() == GW_STAT_ACTIVE) return 0;
        PR_DEBUG("stop current activate");
        devos_activate_stop();
        return 0;
    }
    if (request.stage != LINK_ACTIVATE_START) return OPRT_INVALID_PARM;
    PR_DEBUG("activate type %d", request.type);
    if (request.type == LINK_ACTIVATE_OUTSIDE) {
        PR_DEBUG("3rd cloud");
        return 0;
    }
    return tal_workq_schedule(WORKQ_HIGHPRI, [request] { start_activation(request); });
}

// --- the start

int check(const DEVOS_INIT_PARAM_S& param) {
    if (param.product_key.empty() || param.sw_ver.empty()) {
        PR_ERR("Param null");
        return OPRT_INVALID_PARM;
    }
    if (!uni_is_valid_version(param.sw_ver)) {
        PR_ERR("sw_ver invalid:%s", param.sw_ver.c_str());
        return OPRT_INVALID_PARM;
    }
    if (param.attrs.size() > GW_ATTACH_MAX) {
        PR_ERR("attr_num[%zu] out of limit:%zu", param.attrs.size(), GW_ATTACH_MAX);
        return OPRT_INVALID_PARM;
    }
    for (size_t i = 0; i < param.attrs.size(); i++) {
        if (uni_is_valid_version(param.attrs[i].ver)) continue;
        PR_ERR("attach version invalid[%zu]:%s", i, param.attrs[i].ver.c_str());
        return OPRT_INVALID_PARM;
    }
    return 0;
}

int load_records(const DEVOS_INIT_PARAM_S& param) {
    PR_DEBUG("Last reset reason: %d", tal_system_get_reset_reason());
    switch (devos_records_load(param)) {
        case DEVOS_RECORDS_E::FIT:
            devos_reset_resume();
            return 0;
        case DEVOS_RECORDS_E::CLEAR:
            return devos_records_clear(param);
        case DEVOS_RECORDS_E::RESTORE:
            devos_records_await_restore(param);
            return 0;
        case DEVOS_RECORDS_E::NO_IDENTITY:
            return OPRT_DEVOS_NO_IDENTITY;
        case DEVOS_RECORDS_E::UNREADABLE:
            break;
    }
    return OPRT_COM_ERROR;
}

void on_init_event() {
    const auto gw = get_gw_cntl();
    const uint8_t stat = gw->gw_wsm.stat;
    const bool has_home = stat > GW_STAT_UNACTIVE;
    const bool reconnect = !has_home && gw->gw_wsm.is_auto_connect;
    const bool waits = !has_home && !reconnect;

    int ret = rori_svc_devos_set_state(stat == GW_STAT_ACTIVE ? DEVOS_STATE_ACTIVE
                                       : waits                ? DEVOS_STATE_UNACTIVE
                                                              : DEVOS_STATE_ACTIVATING);
    if (ret == 0) ret = rori_svc_netmgr_linkage_init_all(waits ? OPEN_FOR_ACTIVATION : OPEN_NORMAL);
    if (ret != 0) {
        PR_ERR("ERR in __devos_init_evt %d", ret);
        return;
    }
    if (reconnect) {
        (void)ty_publish_event("devos.recover");
        ret = rori_svc_netmgr_linkage_activate(nullptr, {});
        if (ret != 0) PR_ERR("ret:%d", ret);
    }
    PR_DEBUG("__devos_init_evt success");
}

int start_services() {
    PR_DEBUG("enter success_proc");
    const std::string serial_no = rori_devos_get_serial_no();
    PR_NOTICE("serial_no:%s", serial_no.empty() ? "NULL" : serial_no.c_str());

    int ret = rori_devos_health_init(WATCHDOG_S, DETECT_S);
    if (ret != 0) return ret;
    const GW_IOT_CBS_S cbs = get_gw_cntl()->cbs;
    ret = rori_svc_upgrade_init(
        {cbs.upgrade_cb, cbs.dev_upgrade_cb, cbs.pre_gw_ug_cb, cbs.pre_dev_ug_cb});
    if (ret != 0) return ret;
    ret = ty_meta_report_init();
    if (ret != 0) return ret;

    // A gateway that leaves its home mustn't be on the way into one, unless the cloud tells
    // of the reset on that very way.
    ret = reset_listen("devos.activate", [](GW_RESET_TYPE_E type) {
        if (type != GW_RESET_CLOUD_FACTORY) devos_activate_stop();
    });
    if (ret != 0) return ret;

    (void)gw_cntl_update([&](GW_CNTL_S& gw) {  // can't fail
        gw.serial_no = serial_no;
        gw.is_init = true;
        return 0;
    });
    (void)EVENT_INIT.tell();
    return tal_workq_schedule(WORKQ_HIGHPRI, on_init_event);
}

int start(const DEVOS_INIT_PARAM_S& param) {
    int ret = check(param);
    if (ret == 0) ret = load_records(param);
    if (ret == 0) ret = register_identity();
    if (ret != 0) return ret;

    // Without them the gateway is offline, and still does its work at home.
    ret = rori_tls_load_ca_from_db();
    if (ret != 0) PR_ERR("load ca err:%d", ret);
    ret = iot_httpc_dns_cache_update();
    if (ret != 0) PR_ERR("dns cache err:%d", ret);
    return start_services();
}

}  // namespace

int rori_svc_devos_init(const DEVOS_INIT_PARAM_S& param) {
    const int ret = start(param);
    if (ret == 0) return 0;
    PR_ERR("ret:%d", ret);
    PR_ERR("ERR_EXIT is Jumped!");
    return ret;
}

int rori_svc_devos_get_state() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.state;
}

int rori_svc_devos_set_state(int next) {
    if (next < 0 || next > STATE_MAX) return OPRT_INVALID_PARM;
    const auto gw = get_gw_cntl();
    if (next == DEVOS_STATE_ACTIVE && (gw->is_data_lost || gw->is_stride)) return on_request({});
    STATE_S& st = state();
    int from = 0;
    {
        const std::lock_guard lock(st.mtx);
        from = st.state;
        if (from == next || from == DEVOS_STATE_ACTIVE) return OPRT_INVALID_PARM;
        st.state = next;
    }
    PR_NOTICE("state change from %d to %d", from, next);
    int ret = 0;
    if (next == DEVOS_STATE_ACTIVE)
        ret = EVENT_LINK_ACTIVATE.ignore("devos");
    else if (next == DEVOS_STATE_UNACTIVE || from != DEVOS_STATE_UNACTIVE)
        ret = EVENT_LINK_ACTIVATE.listen("devos", on_request);
    if (ret != 0) PR_ERR("ret:%d", ret);

    (void)ty_publish_event("devos.stat.chg", reinterpret_cast<void*>(intptr_t{next}));
    if (next != DEVOS_STATE_ACTIVE) return 0;
    // Behind the event, so that "dev.run" is always the later one.
    if (tal_workq_schedule(WORKQ_HIGHPRI, run_gateway) != 0) run_gateway();  // the queue is full
    return 0;
}
