#include "svc_devos/rori_devos_reset.h"

#include <mutex>
#include <optional>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "network_link/events.h"
#include "network_link/network_link.h"
#include "runtime/listeners.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/needs.h"
#include "svc_devos/rori_devos_records.h"
#include "svc_devos/timer_task.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr std::string_view UNACTIVE_MARK = "2";  // any other text: to the factory state

// Never destroyed: threads may still use it while the process exits.
Listener<std::function<int()>>& reboot_hook() {
    static auto* hook = new Listener<std::function<int()>>;
    return *hook;
}

uint8_t stat_after(int type) {
    return reset_kind(type).to_factory ? GW_STAT_FACTORY : GW_STAT_UNACTIVE;
}

// Before the record is loaded, the stored state counts.
int load_state() {
    if (get_gw_cntl()->is_init) return 0;
    const int ret = gw_cntl_update([](GW_CNTL_S& gw) { return wd_gw_wsm_read(gw.gw_wsm); });
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret;
}

// After a power cut the next start reads there who is yet to hear of what.
void leave_mark(int type) {
    if (wd_common_write(GW_PROD_CHG_KEY, reset_kind(type).to_factory ? "1" : UNACTIVE_MARK) != 0)
        PR_ERR("write prod.chg err");
}

void tell_cloud(int type, int lazy) {
    if (get_gw_nw_stat() != NET_CLOUD || reset_kind(type).by_cloud) return;
    if (lazy) {
        (void)mqc_app_quit();  // both end connections that the process ends anyway
        (void)lan_pro_cntl_close_all();
        return;
    }
    const int ret = http_gw_reset(stat_after(type) == GW_STAT_UNACTIVE);
    if (ret != 0) PR_ERR("ret:%d", ret);
}

void end_activation(GW_WSM& wsm, int type, int lazy) {
    if (!lazy) wsm = devos_without_home(wsm);
    wsm.stat = stat_after(type);
    if (reset_kind(type).by_cloud) wsm.is_auto_recover = false;
}

// By now the cloud and the links have let the gateway go. So a disk that takes
// nothing doesn't stop the reset; it only leaves it to the next start, which
// hears of it from the cloud.
void store_end(int type, int lazy) {
    const auto change = [&](GW_CNTL_S& gw) {
        end_activation(gw.gw_wsm, type, lazy);
        return 0;
    };
    int ret = gw_cntl_update(change, GW_STORE_WSM);
    if (ret != 0) ret = gw_cntl_update(change, GW_STORE_WSM);
    if (ret == 0) return;
    PR_ERR("ret:%d", ret);
    (void)gw_cntl_update(change);  // in memory it can't fail
}

void reset_worker(int type, int lazy) {
    if (gw_reset(type, lazy) != 0) return;
    devos_reset_tell(GW_RESET_TYPE_E(type));
    const auto gw = get_gw_cntl();
    if (gw->cbs.reset_cb) gw->cbs.reset_cb(type);
    tal_system_reset();
    // An application that is still here restarts now: this process knows a home
    // that it doesn't belong to.
    (void)EVENT_REBOOT.tell();
}

struct WAITING_S {
    std::mutex mtx;  // guards everything below
    struct RESET_S {
        int type;
        int lazy;
    };
    std::optional<RESET_S> reset;  // queued, and not begun yet
};

// Never destroyed: threads may still use it while the process exits.
WAITING_S& waiting() {
    static auto* st = new WAITING_S;
    return *st;
}

void run_waiting() {
    WAITING_S& st = waiting();
    std::optional<WAITING_S::RESET_S> reset;
    {
        const std::lock_guard lock(st.mtx);
        reset.swap(st.reset);
    }
    if (reset) reset_worker(reset->type, reset->lazy);
}

// The queue may be busy for long, and the first reset ends the process: of those
// that wait together the one that clears more has to be it.
int queue_reset(int type, int lazy) {
    const WORKQUEUE_HANDLE queue = tal_workq_get_handle(WORKQ_SYSTEM);
    WAITING_S& st = waiting();
    const std::lock_guard lock(st.mtx);
    if (!st.reset) {
        const int ret = tal_workqueue_schedule_instant(queue, run_waiting);  // its lock is a leaf
        if (ret != 0) return ret;
    } else if (stat_after(type) >= stat_after(st.reset->type)) {
        return 0;
    }
    st.reset = {type, lazy};
    return 0;
}

}  // namespace

int gw_unregister(const GW_RESET_REQ_S& request) {
    return queue_reset(request.remote ? GW_RESET_REMOTE_FACTORY : GW_RESET_LOCAL_FACTORY,
                       request.lazy);
}

int gw_unactive(const GW_RESET_REQ_S& request) {
    return queue_reset(request.remote ? GW_RESET_REMOTE_UNACTIVE : GW_RESET_LOCAL_UNACTIVE,
                       request.lazy);
}

int gw_reset(int type, int lazy) {
    PR_NOTICE("gw reset called. type:%d lazy:%d", type, lazy);
    if (const int ret = load_state(); ret != 0) return ret;
    wd_last_reset_info_write(type, get_gw_cntl()->gw_wsm.region);
    const auto gw = get_gw_cntl();
    if (gw->cbs.active_stat_cb) gw->cbs.active_stat_cb(GW_STATUS_LEAVING);

    tell_cloud(type, lazy);
    (void)rori_svc_netmgr_linkage_reset_all(type);  // each link logs its own failure
    leave_mark(type);
    store_end(type, lazy);
    if (const int ret = wd_common_delete(DEVOS_STRIDE_KEY); ret != 0)
        PR_ERR("write stride err:%d", ret);
    if (reset_kind(type).to_factory && !gw->gw_if.s_id.empty())
        (void)wd_gw_schema_delete(gw->gw_if.s_id);  // logs its failure
    rori_svc_timer_task_reset();
    return 0;
}

void devos_reset_tell(GW_RESET_TYPE_E type) {
    leave_mark(type);
    reset_tell(type);
    (void)wd_common_delete(GW_PROD_CHG_KEY);  // there may be none
}

void devos_reset_resume() {
    std::string mark;
    if (get_gw_active_stat() >= GW_STAT_ACTIVE || wd_common_read(GW_PROD_CHG_KEY, mark) != 0)
        return;
    PR_NOTICE("goes on with a reset");
    devos_reset_tell(mark == UNACTIVE_MARK ? GW_RESET_CUT_UNACTIVE : GW_RESET_DATA_FACTORY);
}

void devos_forget_keys() {
    const auto change = [](GW_CNTL_S& gw) {
        gw.gw_ai = {};
        return 0;
    };
    int ret = gw_cntl_update(change, GW_STORE_AI);
    if (ret == 0) ret = wd_common_rebuild();
    if (ret != 0) PR_ERR("the keys of the home stay: %d", ret);
}

void rori_devos_rmt_reboot_hook_set(std::function<int()> hook) {
    reboot_hook().set(std::move(hook));
}

int rori_devos_rmt_reboot_hook_run() {
    const std::function<int()> run = reboot_hook().get();
    return run ? run() : 0;
}
