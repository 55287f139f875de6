#include "zigbee_svc/zigbee_mgr.h"

#include <unistd.h>

#include <condition_variable>
#include <mutex>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/host_link.h"
#include "rori_z3/needs/start.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/network/start.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/listeners.h"
#include "runtime/log_call.h"
#include "runtime/plat_wait.h"
#include "runtime/steps.h"
#include "runtime/tal_net.h"
#include "runtime/tal_os.h"
#include "storage/rcd_db.h"
#include "subdev/services/gw_msg_queue.h"
#include "svc_gw_base/gw_func_mark.h"
#include "svc_gw_base/rori_iot_api.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/host_child.h"
#include "tal_zigbee_host_slabs/loop/host_process.h"
#include "tal_zigbee_host_slabs/rori_gw_host_init.h"
#include "zigbee_svc/device_layer.h"
#include "zigbee_svc/locks/lock_timers.h"
#include "zigbee_svc/master_only/mcu_version_check.h"
#include "zigbee_svc/master_only/query_cache.h"
#include "zigbee_svc/rori_zigbee_api.h"
#include "zigbee_svc/zigbee_callbacks.h"
#include "zigbee_svc/zigbee_cloud.h"

namespace {

constexpr int64_t CATCH_UP_MS = 10'000;
constexpr int64_t PORT_WAIT_MS = 2000;
constexpr uint32_t PORT_RETRY_MS = 100;
constexpr int SAFE_MODE_MARK = FUNC_MARK_PUWFX;

struct STATE_S {
    Listener<ZIGBEE_ERR_CB> errors;

    std::mutex mtx;  // guards everything below
    std::condition_variable changed;
    bool begun = false;
    uint64_t answers = 0;  // of the host
    bool sub_run = false;
    ZB_RCP_CFG_S rcp;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void change(auto edit) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    edit(st);
    st.changed.notify_all();
}

void wait_until(auto ready) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.changed.wait(lock, [&] { return ready(st); });
}

// --- the host

// The child of a run that was killed a moment ago may not have died yet.
int open_host_port(bool thread_mode) {
    const int64_t until_ms = plat_now_ms() + plat_peer_ms(PORT_WAIT_MS);
    for (;; tal_system_sleep(PORT_RETRY_MS)) {
        const int socket = host_channel_open(Z3_HOST_PORT);
        if (socket >= 0 || thread_mode || plat_now_ms() >= until_ms) return socket;
    }
}

void __zigbee_srv_intf_multithread(ZB_HOST_CFG_S cfg, int socket) {
    cfg.errno_cb = rori_zigbee_errno_notify;
    rori_gw_host_socket_adopt(socket);
    const int ret = rori_gw_host_main(cfg);
    PR_ERR("rori zigbee host main thread run error!!! %d", ret);
}

void __zigbee_srv_intf_multiprocess(const ZB_HOST_CFG_S& cfg, int socket) {
    pid_t child = 0;
    if (host_child_spawn(cfg, socket, child) != 0) return;
    tal_net_close(socket);
    PR_NOTICE("this is father process, pid is %d", getpid());
    host_child_wait(child);
}

int __zigbee_srv_intf_init(const ZB_HOST_CFG_S& cfg) {
    // Bound before the host starts, so that the first link check waits in it.
    const int socket = open_host_port(cfg.thread_mode);
    if (socket < 0) return -1;
    host_paths_set({cfg.bin_path, cfg.storage_path, cfg.cache_path, cfg.backup_path});
    zigbee_query_async_init({.period_ms = 1000, .max_queries = 500});
    (void)tal_log_set_ms_format(true);  // fails only without a log
    const auto run_host = [cfg, socket] {
        if (cfg.thread_mode)
            __zigbee_srv_intf_multithread(cfg, socket);
        else
            __zigbee_srv_intf_multiprocess(cfg, socket);
        LOG_CALL(rcd_db_save_all());
        _exit(1);  // not exit(): other threads still run
    };
    const STEP_S steps[] = {
        {"CreateAndStart err: ",
         [&] {
             return tal_thread_start({8192, 5, "zb_host_thrd"}, run_host);
         }},
        {"delay_queue_init err: ", normal_queue_init},
        {"slow_queue_init err: ", gw_msg_queue_slow_init},
        {"rori_z3_init err: ", rori_z3_init},
    };
    return run_steps(steps);
}

// --- the rest of the start

int rori_zigbee_func_mark_cb(int type, int32_t value) {
    return type == SAFE_MODE_MARK ? rori_z3_set_subdev_safemode(uint8_t(value)) : type;
}

int rori_zigbee_srv_init_complete() {
    zigbee_callbacks_subscribe();
    LOG_CALL(rori_gw_dev_protocol_attr_set(GW_PROTOCOL_ATTR_ZIGBEE_DEV));
    LOG_CALL(rori_iot_func_mark_init());
    LOG_CALL(rori_iot_func_mark_cb_register(rori_zigbee_func_mark_cb));
    int32_t safe_mode = 0;
    const int ret = rori_iot_func_mark_get(SAFE_MODE_MARK, safe_mode);
    if (ret == 0) LOG_CALL(rori_z3_set_subdev_safemode(safe_mode == 1));
    ___zigbee_dev_mcu_ver_check_timmer_enable_();
    return ret;
}

int rori_zigbee_init_complete() {
    const STEP_S steps[] = {
        {"rori_zigbee_srv_init_complete err: ", rori_zigbee_srv_init_complete},
        {"rori_zigbee_svc_init_complete err: ", rori_zigbee_svc_init_complete},
    };
    return run_steps(steps);
}

int start_device_layer() {
    (void)rori_z3_set_started(1);  // can't fail
    return rori_z3_dev_layer_start();
}

int __zigbee_srv_intf_start() {
    zigbee_reset_resume();
    const STEP_S steps[] = {
        {"rori_z3_network_init err:", rori_z3_network_init},
        {"rori_encrypt_init err:", rori_encrypt_init},
        {"rori_iot_reg_get_nw_stat_cb err:", start_device_layer},
        {"__set_zigbee_channel_init err:", __set_zigbee_channel_init},
    };
    const int ret = run_steps(steps);
    if (ret == 0) zigbee_subdev_reboot_init();
    return ret;
}

int __gw_evt_cb_srv_start() {
    change([](STATE_S& st) { st.sub_run = true; });
    return OPRT_OK;
}

void rori_zigbee_init_commplete_process() {
    PR_DEBUG("rori_zigbee_init_commplete_process wait for semaphore...");
    wait_until([](const STATE_S& st) { return st.answers > 0; });
    if (rori_zigbee_init_complete() != 0) {
        PR_ERR("error: rori_zigbee_init_complete failed");
        return;
    }
    wait_until([](const STATE_S& st) { return st.sub_run; });
    if (__zigbee_srv_intf_start() != 0)
        PR_ERR("error: __zigbee_srv_intf_start failed");
    else if (const int ret = rori_iot_gw_cap_report(); ret != 0)
        PR_ERR("error: rori_gw_dev_protocol_attr_report err: %d", ret);
    PR_NOTICE("rori_zigbee_init_commplete_process finish");
}

int rori_zigbee_commplete_init() {
    const int ret = gw_event_subscribe(GW_EVT_SUB_RUN, "zigbee_mgr", __gw_evt_cb_srv_start);
    return ret != 0 ? ret
                    : tal_thread_start({8192, 3, "zb_init"}, rori_zigbee_init_commplete_process);
}

}  // namespace

ZB_HOST_CFG_S rori_zigbee_srv_create_host_cfg(std::string_view dev_name, bool is_cts,
                                              bool thread_mode) {
    int level = LOG_LEVEL_DEBUG;
    if (tal_log_get_level(level) != 0) PR_WARN("set host log level to TY_DEAULT_LOG_LEVEL");
    const RORI_IOT_CONFIG_S& config = rori_get_config();
    return {.dev_name = std::string(dev_name),
            .storage_path = config.storage_path,
            .backup_path = config.backup_path,
            .bin_path = config.bin_path,
            .cache_path = config.cache_path,
            .log_level = uint8_t(level),
            .cts = is_cts,
            .thread_mode = thread_mode,
            .engr_mode = gw_mgr_get_engr_mode() != 0};
}

int rori_zigbee_srv_set_rcp_cfg(const ZB_RCP_CFG_S& cfg) {
    change([&](STATE_S& st) { st.rcp = cfg; });
    return OPRT_OK;
}

int rori_zigbee_srv_init(const ZB_HOST_CFG_S& cfg) {
    bool begun = false;
    change([&](STATE_S& st) { begun = std::exchange(st.begun, true); });
    if (begun) {
        PR_ERR("rori_zigbee_commplete_init already inited");
        return -1;
    }
    zigbee_param_set_init();
    const STEP_S steps[] = {
        {"call __zigbee_srv_intf_init(zb_host_cfg, p_zb_tid) return ",
         [&] { return __zigbee_srv_intf_init(cfg); }},
        {"call rori_subdev_zigbee_type_reg(&zigbee_cbs) return ",
         [] { return rori_subdev_zigbee_type_reg(zigbee_cbs()); }},
        {"error: gw_zigbee_init_info.init_thread creat fail :", rori_zigbee_commplete_init},
    };
    const int ret = run_steps(steps);
    return ret != 0 ? ret : OPRT_ZIGBEE_DEFERRED;
}

void rori_zigbee_host_connect_post() {
    change([](STATE_S& st) { ++st.answers; });
}

bool zigbee_host_catch_up() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const uint64_t before = st.answers;
    lock.unlock();
    if (rori_z3_msg_send_unpaced(host_msg(TO_HOST_E::link_check)) != 0) return false;
    lock.lock();
    return plat_wait_for(st.changed, lock, plat_peer_ms(CATCH_UP_MS),
                         [&] { return st.answers != before; });
}

int rori_zigbee_srv_ncp_ver_set(std::string_view version, std::string_view minimum) {
    return rori_z3_ncp_ver_set(version, minimum);
}

void rori_zigbee_reg_err_cb(ZIGBEE_ERR_CB handler) {
    state().errors.set(std::move(handler));
}

int rori_zigbee_errno_notify(int error) {
    PR_NOTICE("zigbee errno callback");
    if (const ZIGBEE_ERR_CB handler = state().errors.get()) {
        (void)handler(error);  // there is nothing else to try
    } else {
        PR_ERR("Receive zg_errno but not reg handle so reset gw");
        tal_system_reset();
    }
    return OPRT_OK;
}
