#include "gateway_replacement/gateway/backup.h"

#include "gateway_replacement/archive/device_list.h"
#include "gateway_replacement/archive/transfer.h"
#include "gateway_replacement/gateway/fault_replace.h"
#include "gateway_replacement/states.h"
#include "group_scene/group_scene_sto.h"
#include "gw_cntl/gw_event.h"
#include "rori_z3/needs/replacement.h"
#include "rori_z3/network/start.h"
#include "runtime/log_call.h"
#include "runtime/sw_timer.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_events.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char SUBSCRIBER[] = "gw_flt_rpl";
constexpr char FILE_NAME[] = "gw_fr.tar.gz";
constexpr char EVER_MADE_KEY[] = "flt_rpl_bakup_flag";

constexpr int64_t SOON_MS = 5 * 60'000;
constexpr int64_t LATER_MS = 15 * 60'000;
constexpr int WEEK_S = 7 * 24 * 3600;
constexpr int64_t WEEK_MS = int64_t{WEEK_S} * 1000;
constexpr int QUICK_RETRIES = 3;
constexpr int MANUAL_DELAY_S = 30;

std::atomic<TIMER_ID> timer_id = 0;  // until the init
std::atomic<uint32_t> changes = 0;   // tells a run whether it has missed one
int retry_times = 0;                 // the lane's own

// --- a run

bool was_ever_made() {
    bool exists = false;
    return wd_common_exist(EVER_MADE_KEY, exists) == 0 && exists;
}

int collect(std::string& packed, uint16_t& app_ver) {
    ARCHIVE archive;
    if (const int ret = fault_replace_inf().cbs.gw_flt_rpl_back_cb(archive, app_ver); ret != 0) {
        PR_ERR("gw_flt_rpl_back_cb call fail.");
        return ret;
    }
    const int ret = rori_gw_flt_rpl_sdk_cfg_back_up(archive);
    return ret != 0 ? ret : backup_file_pack(archive, packed);
}

int make_backup() {
    std::string packed;
    FLT_RPL_META_DATA_S meta;
    FLT_RPL_OSS_CFG_S target = {FILE_NAME};
    int ret = collect(packed, meta.app_ver);
    if (ret == 0) ret = http_get_config_backup_filepath(target);
    if (ret == 0) ret = http_put_config_backup_file(target, packed, meta);
    if (ret == 0) ret = http_save_config_backup_filepath(target);
    if (ret != 0) {
        PR_ERR("ret:%d", ret);
        return ret;
    }
    if (!was_ever_made()) {
        PR_DEBUG("Never back up,set back flag.");
        LOG_CALL(wd_common_write(EVER_MADE_KEY, std::string_view("\1\0\0\0", 4)));
    }
    PR_NOTICE("=======back up success=======.");
    return 0;
}

int64_t period_after(int result) {
    if (result == 0) {
        retry_times = 0;
        PR_DEBUG("7 day timer backup.");
        return WEEK_MS;
    }
    if (retry_times >= QUICK_RETRIES) {
        PR_DEBUG("retry_times:%d,retry 15min later", retry_times);
        return LATER_MS;
    }
    ++retry_times;
    PR_DEBUG("retry_times:%d,retry 5min later", retry_times);
    return SOON_MS;
}

bool has_devices() {
    uint32_t bound = 0, not_bound = 0;
    if (gw_subdev_get_num(bound, not_bound) == 0 && bound > 0) return true;
    PR_NOTICE("gateway not have device, skip back up process");
    return false;
}

void __gw_flt_rpl_back_up_task() {
    LOG_CALL(group_scene_save_check());  // which counts as a change, so it comes first
    const uint32_t seen = changes;
    const bool is_made = has_devices();
    const int result = is_made ? make_backup() : 0;

    if (result == 0)
        (void)flt_rpl_stat().change([&](int stat) {  // else one more follows the next start
            return stat == E_FLT_RPL_STAT_BACKUP && changes == seen ? E_FLT_RPL_STAT_NORMAL : stat;
        });
    fault_replace_backup_after(period_after(result));
    if (changes != seen) fault_replace_backup_after(SOON_MS);

    gw_ext_stat_move(GW_EXT_BACKUP, GW_EXT_NORMAL);
    if (is_made) (void)fault_replace_inf().cbs.gw_flt_rpl_back_up_done_notify_cb(result);
}

// --- what starts one

// In a job the network may be another gateway's, and after a failed restore the home
// is only half there: neither may take the place of a good backup.
void __gw_flt_rpl_back_up_timer_cb() {
    const bool home_is_whole = !dev_replace_is_busy() && !fault_replace_last_stat_set();
    if (home_is_whole && gw_ext_stat_move(GW_EXT_NORMAL, GW_EXT_BACKUP) == GW_EXT_NORMAL)
        fault_replace_inf().lane.post(__gw_flt_rpl_back_up_task);
    else
        fault_replace_backup_after(SOON_MS);
}

int __gw_flt_rpl_cfg_change_cb(void*) {
    if (__set_gw_config_back_up() == 0) fault_replace_backup_after(SOON_MS);
    return 0;
}

int __fault_replace_backup_cb(const cJSON* request) {
    const int delay_s = json_int(cJSON_GetObjectItem(request, "data"), "delay", MANUAL_DELAY_S);
    if (!request || delay_s < 0 || delay_s > WEEK_S) {
        PR_ERR("param is invalid.");
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("manual backup delay time is %d", delay_s);
    ++changes;  // or the end of a run would put it off for a week
    fault_replace_backup_after(int64_t{delay_s} * 1000);
    return 0;
}

bool is_due_at_start() {
    const int stat = flt_rpl_stat().get();
    if (stat == E_FLT_RPL_STAT_RESTORE_STAGE2) return false;
    if (stat == E_FLT_RPL_STAT_BACKUP || stat >= E_FLT_RPL_STAT_DONE) return true;
    if (was_ever_made()) return false;
    PR_DEBUG("Never back up,need backup");
    return true;
}

}  // namespace

int fault_replace_backup_init() {
    if (TIMER_ID made = 0; timer_id == 0) {
        if (const int ret = sys_add_timer(__gw_flt_rpl_back_up_timer_cb, made)) return ret;
        timer_id = made;
    }
    const bool is_due = is_due_at_start();
    if (is_due) PR_DEBUG("back up after 5 min");
    fault_replace_backup_after(is_due ? SOON_MS : WEEK_MS);

    for (const char* event :
         {SUBDEV_EVT_BIND, SUBDEV_EVT_UNBIND, EVENT_GROUP_SCENE_STO, EVENT_Z3_NETWORK_STO})
        if (const int ret = ty_subscribe_event(event, SUBSCRIBER, __gw_flt_rpl_cfg_change_cb))
            return ret;
    if (const int ret = gw_event_subscribe(GW_EVT_MTR_FABRIC_CHANGED, SUBSCRIBER,
                                           [] { return __gw_flt_rpl_cfg_change_cb(nullptr); }))
        PR_ERR("GW_EVT_MTR_FABRIC_CHANGED faild:%d.", ret);
    LOG_CALL(mqc_ng_reg_ext_proto("fault_replace_backup", __fault_replace_backup_cb));
    return 0;
}

int __set_gw_config_back_up() {
    ++changes;
    int before = 0;
    const int ret = flt_rpl_stat().change([&](int stat) {
        before = stat;
        return stat == E_FLT_RPL_STAT_NORMAL ? E_FLT_RPL_STAT_BACKUP : stat;
    });
    if (ret != 0) {
        PR_ERR("stat db read err.");
        return OPRT_COM_ERROR;
    }
    if (before == E_FLT_RPL_STAT_NORMAL) PR_DEBUG("stat normal ,set back up.");
    if (!fault_replace_is_restoring()) return 0;
    PR_DEBUG("stat restore ,do not back up.");
    return OPRT_COM_ERROR;
}

void fault_replace_backup_after(int64_t delay_ms) {
    // To the runtime a period of 0 means the one given last.
    const int ret = sys_start_timer(timer_id, uint64_t(std::max<int64_t>(delay_ms, 1)), TIMER_ONCE);
    if (ret != 0) PR_ERR("sys_start_timer error:%d", ret);
}

int fault_replace_backup_timer_start() {
    if (timer_id == 0) {
        PR_ERR("GW fault replace module NOT inited.");
        return OPRT_COM_ERROR;
    }
    if (!fault_replace_is_enabled()) {
        PR_ERR("Fault replace is not enabled");
        return OPRT_COM_ERROR;
    }
    const int ret = __set_gw_config_back_up();
    if (ret == 0 && !sys_timer_is_running(timer_id)) fault_replace_backup_after(WEEK_MS);
    return ret;
}
