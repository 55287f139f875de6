#include "gateway_replacement/gateway/restore.h"

#include "gateway_replacement/archive/device_list.h"
#include "gateway_replacement/archive/staged.h"
#include "gateway_replacement/archive/transfer.h"
#include "gateway_replacement/gateway/backup.h"
#include "gateway_replacement/gateway/fault_replace.h"
#include "gateway_replacement/gateway/rebind.h"
#include "gateway_replacement/states.h"
#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

// What the cloud is told.
enum ERROR_E {
    ERR_NONE = 0,
    ERR_BUSY = 1,
    ERR_DECRYPT = 1,
    ERR_UPGRADING = 3,
    ERR_RESTORE = 4,
    ERR_NO_SOURCE = 5,
    ERR_DOWNLOAD = 6,
    ERR_NO_SYNC = 7,
    ERR_MALFORMED = 8,
};

constexpr char RECOVERY_ID_KEY[] = "flt_self_rc_id";
constexpr char RECOVERY_FAILED[] = "Local restore failed.";

constexpr uint32_t REBOOT_PAUSE_MS = 5000;
constexpr uint32_t RETRY_S = 5;
constexpr int NOTICE_TRIES = 18;
constexpr int REPORT_TRIES = 5;
constexpr int64_t BACKUP_AFTER_MS = 1000;

// How far this process is. Requests decide by it, and the stored state follows on the
// lane. Whoever moves it to `ending` ends the restore; all others leave off.
enum class PHASE_E { idle, fetching, installed, syncing, ending };
using enum PHASE_E;
std::atomic<PHASE_E> phase = idle;

bool move_on(PHASE_E from, PHASE_E to) {
    return phase.compare_exchange_strong(from, to);
}

Lane& lane() {
    return fault_replace_inf().lane;
}

const GW_FLT_RPL_CBS_S& cbs() {
    return fault_replace_inf().cbs;
}

// --- the ends

bool is_self_recovery() {
    return flt_self_rc_stat().get() == 1;
}

void back_to_normal(RESTORE_OUTCOME_E outcome) {
    (void)cbs().gw_flt_rpl_restore_done_cb(outcome);
    LOG_CALL(fault_replace_stat_clear());
    LOG_CALL(flt_self_rc_stat().set(0));
    LOG_CALL(staged_remove(STAGED_E::backup));
    gw_ext_stat_move(GW_EXT_RESTORE, GW_EXT_NORMAL);
}

void __gateway_self_recovery_finish(std::string_view reason) {
    std::string id;
    LOG_CALL(stored_text_read(RECOVERY_ID_KEY, id));
    (void)http_recover_status_report(std::atoi(id.c_str()), reason);  // logs by itself
    if (reason.empty()) LOG_CALL(flt_last_stat().set(E_LAST_STAT_NORMAL));
    back_to_normal(reason.empty() ? RESTORE_OK : RESTORE_FAILED);
    PR_DEBUG("clear self recovery temp file.");
    PR_NOTICE("reboot to take effect restore procedure.");
    replacement_restart(REBOOT_PAUSE_MS);
}

void end_as_failure() {
    if (flt_rpl_stat().get() == E_FLT_RPL_STAT_RESTORE_STAGE2) subdev_fault_replace_sync_abandon();
    if (is_self_recovery()) return __gateway_self_recovery_finish(RECOVERY_FAILED);
    back_to_normal(RESTORE_FAILED);
    PR_NOTICE("reboot app to recover normal.");
    replacement_restart(REBOOT_PAUSE_MS);
}

void fail_with(int error) {
    (void)http_device_config_restore_done_notify(error);  // logs by itself
    end_as_failure();
}

// --- stage 1

// Changes nothing. `file` is as it came.
int fetch(RESTORE_SOURCE_S& source, std::string& file) {
    if (const int ret = source.url.empty() ? http_get_config_restore_filepath(source) : 0)
        return ret == OPRT_RPL_NO_MEMBER ? ERR_MALFORMED : ERR_NO_SOURCE;
    if (__download_config(source.url, file) != 0) return ERR_DOWNLOAD;

    BACKUP_S backup;
    const BACKUP_OPEN_E opened = backup_file_open(file, source.key, backup);
    if (opened == BACKUP_OPEN_E::not_decrypted) {
        PR_ERR("__restore_write_dec_pack_file failed.");
        return ERR_DECRYPT;
    }
    if (opened == BACKUP_OPEN_E::not_unpacked) {
        PR_ERR("rori_fr_ungzip_tar_file failed.");
        return ERR_RESTORE;
    }
    int error = ERR_NONE;
    if (__dev_inf_extra_parse(backup.archive) &&
        cbs().gw_flt_rpl_restore_notify_cb(backup, error) == 0)
        return ERR_NONE;
    PR_ERR("gw_flt_rpl_restore_notify_cb failed.");
    return error != ERR_NONE ? error : ERR_RESTORE;
}

int store_beginning(std::optional<int> recovery_id) {
    int ret = recovery_id ? stored_text_write(RECOVERY_ID_KEY, std::to_string(*recovery_id)) : 0;
    if (ret == 0) ret = flt_self_rc_stat().set(recovery_id.has_value());
    return ret != 0 ? ret : flt_rpl_stat().set(E_FLT_RPL_STAT_RESTORE_STAGE1);
}

// Without a URL the cloud is asked for one.
void __gw_flt_rpl_restore_task(RESTORE_SOURCE_S source, std::optional<int> recovery_id) {
    PR_NOTICE("start restore.");
    std::string file;
    const int error = store_beginning(recovery_id) == 0 ? fetch(source, file) : ERR_RESTORE;
    if (!move_on(fetching, ending)) return;
    if (error != ERR_NONE) return fail_with(error);
    if (staged_backup_keep(file, source.key) != 0 ||
        flt_rpl_stat().set(E_FLT_RPL_STAT_RESTORE_STAGE2) != 0)
        return fail_with(ERR_RESTORE);

    PR_NOTICE("reboot app to enter restore stage 2.");
    replacement_restart(REBOOT_PAUSE_MS);
}

// --- stage 2

void __gw_flt_rpl_cloud_done_notify() {
    PR_NOTICE("device restore cloud done notify,notify gw <==");
    if (phase != syncing) return;
    if (flt_rpl_stat().set(E_FLT_RPL_STAT_RESTORE_STAGE2) == 0 &&
        subdev_fault_replace_sync_start() == 0)
        return;
    if (!move_on(syncing, ending)) return;
    (void)http_service_config_restore_done_notify({}, ERR_NO_SYNC);  // logs by itself
    end_as_failure();
}

// "initNotify" may have come before it, for a report of the last start.
void tell_installed(int attempt) {
    if (phase != installed && !(phase == syncing && attempt == 1)) return;
    int ret = OPRT_API_FAILED;
    if (fault_replace_is_restoring())
        ret = http_device_config_restore_done_notify(ERR_NONE);
    else  // a reset has ended it
        PR_WARN("state:%d, not restore state,return.", flt_rpl_stat().get());
    if (ret == 0) return;

    PR_ERR("http_device_config_restore_done_notify fail.rt:%d", ret);
    if (ret == OPRT_API_FAILED) PR_ERR("HTTP serv verify fail.");
    if (ret != OPRT_API_FAILED && attempt < NOTICE_TRIES)
        lane().post([attempt] { tell_installed(attempt + 1); }, RETRY_S);
    else if (move_on(installed, ending))
        end_as_failure();
}

void __gw_flt_rpl_restore_stage2_task() {
    PR_NOTICE("start retore stage 2.");
    if (staged_has_failed(STAGED_E::backup)) {
        PR_ERR("__rori_gw_flt_rpl_dev_inf_load fail.");
        return fail_with(ERR_RESTORE);
    }
    if (!is_self_recovery()) return tell_installed(1);
    PR_NOTICE("self recove status,skip report.");
    if (move_on(installed, syncing)) __gw_flt_rpl_cloud_done_notify();
}

bool complete(bool is_synced) {
    if (!is_synced) {
        PR_ERR("cloud data sync fail.");
        return false;
    }
    if (cbs().gw_flt_rpl_restore_stage2_cb() == 0) return rcd_db_save_all() == 0;
    PR_ERR("gw_flt_rpl_restore_stage2_cb fail.");
    return false;
}

void __gw_flt_rpl_app_stage2_task(bool is_synced) {
    if (!move_on(syncing, ending)) return;
    PR_NOTICE("start retore app stage 2 .");
    if (!fault_replace_is_restoring()) return end_as_failure();  // a reset has ended it
    const bool is_whole = complete(is_synced);
    if (!is_whole) subdev_fault_replace_sync_abandon();
    if (is_self_recovery()) {
        PR_NOTICE("=======self recovery step2=======");
        if (!is_whole) PR_ERR("__gateway_self_recovery_stage_2_cb fail.");
        return __gateway_self_recovery_finish(is_whole ? "" : RECOVERY_FAILED);
    }

    (void)cbs().gw_flt_rpl_restore_done_cb(is_whole ? RESTORE_OK : RESTORE_STAGE2_FAILED);
    LOG_CALL(ty_publish_event(EVENT_FAULT_REPLACED));
    LOG_CALL(flt_rpl_stat().set(is_whole ? E_FLT_RPL_STAT_DONE : E_FLT_RPL_STAT_STAGE2_FAIL));
    PR_NOTICE("reboot to take effect restore procedure.");
    replacement_restart(REBOOT_PAUSE_MS);
}

int __gw_flt_rpl_sync_done_cb(void* data) {
    PR_NOTICE("=======restore done=======.");
    if (!data) PR_ERR("param is null.");
    const bool is_synced = data && *static_cast<const int*>(data) == 0;
    lane().post_when_online([is_synced] { __gw_flt_rpl_app_stage2_task(is_synced); });
    return 0;
}

// --- the final report

struct FLT_RPL_RESULT_INF_S {
    int error;
    std::string ncp_mac;
};

void flt_rpl_result_report(const FLT_RPL_RESULT_INF_S& result, int attempt) {
    // The next restore has begun, or a reset has come.
    if (phase != idle || flt_rpl_stat().get() < E_FLT_RPL_STAT_DONE) return;
    PR_NOTICE("flt_rpl_result_report ncp_mac:%s, errcode:%d.", result.ncp_mac.c_str(),
              result.error);
    const int ret = http_service_config_restore_done_notify(result.ncp_mac, result.error);
    if (ret != 0) PR_ERR("Error http_service_config_restore_done_notify:%d", ret);
    if (ret != 0 && attempt < REPORT_TRIES) {
        PR_DEBUG("timer_result_report sys_start_timer times:%d.", attempt);
        return lane().post_when_online([=] { flt_rpl_result_report(result, attempt + 1); },
                                       RETRY_S);
    }
    if (ret != 0) PR_ERR("http_service_config_restore_done_notify max time.");

    const bool is_whole = result.error == ERR_NONE;
    if (is_whole) LOG_CALL(flt_last_stat().set(E_LAST_STAT_NORMAL));
    LOG_CALL(flt_rpl_stat().set(E_FLT_RPL_STAT_BACKUP));
    if (ret != 0) return;
    if (is_whole) {
        LOG_CALL(rori_gw_flt_rpl_ncp_mac_delete());
        PR_NOTICE("fault replace success, backup config.");
        fault_replace_backup_after(BACKUP_AFTER_MS);
    }
    PR_NOTICE("GW fault replace report success.");
}

// The cloud wants one in any case.
std::string made_up_mac() {
    std::string mac;
    for (int i = 0; i < 8; ++i) mac += uni_format("%02x", unsigned(uni_random_range_get(255)));
    return mac;
}

void __gw_flt_rpl_really_done(int stat) {
    PR_NOTICE("Gw fault: gw flt really done");
    FLT_RPL_RESULT_INF_S result = {stat == E_FLT_RPL_STAT_DONE ? ERR_NONE : ERR_RESTORE, {}};
    if (rori_gw_flt_rpl_ncp_mac_get(result.ncp_mac) != 0) {
        PR_WARN("rori_gw_flt_rpl_ncp_mac_get failed");
        result.ncp_mac = made_up_mac();
    }
    PR_DEBUG("ncp_mac:%s", result.ncp_mac.c_str());
    lane().post_when_online([result] { flt_rpl_result_report(result, 1); }, 1);
}

// --- the cloud's requests, which all come on one thread

// Whether a restore may begin, or the code of the refusal.
int claim_gateway() {
    if (dev_replace_is_busy()) return ERR_BUSY;
    const uint8_t before = gw_ext_stat_move(GW_EXT_NORMAL, GW_EXT_RESTORE);
    if (before == GW_EXT_NORMAL) return ERR_NONE;
    PR_WARN("Gateway status is not normal, return,stat:%d.", before);
    return before == GW_EXT_UPGRADE || before == GW_EXT_DEV_UPGRADE ? ERR_UPGRADING : ERR_BUSY;
}

void refuse(int error) {
    lane().post([error] { (void)http_device_config_restore_done_notify(error); });
}

int refuse_as_malformed() {
    if (move_on(fetching, ending) || move_on(installed, ending) || move_on(syncing, ending))
        lane().post([] { fail_with(ERR_MALFORMED); });
    else
        refuse(ERR_MALFORMED);
    return OPRT_RPL_NO_MEMBER;
}

int begin(PHASE_E first, THREAD_POOL_RUN_CB work) {
    if (const int error = claim_gateway(); error != ERR_NONE) {
        refuse(error);
        return OPRT_COM_ERROR;
    }
    phase = first;
    lane().post(std::move(work));
    return 0;
}

int on_restore_notify() {
    const PHASE_E now = phase;
    if (now == idle) return begin(fetching, [] { __gw_flt_rpl_restore_task({}, std::nullopt); });
    if (now == fetching || now == ending) return 0;
    PR_ERR("restoreNotify, current stat:%d invalid.", E_FLT_RPL_STAT_RESTORE_STAGE2);
    return refuse_as_malformed();
}

int on_init_notify() {
    if (phase == idle) return begin(syncing, __gw_flt_rpl_cloud_done_notify);
    if (phase == fetching) {
        PR_ERR("initNotify, current stat:%d invalid.", E_FLT_RPL_STAT_RESTORE_STAGE1);
        return refuse_as_malformed();
    }
    if (move_on(installed, syncing)) lane().post(__gw_flt_rpl_cloud_done_notify);
    return 0;
}

int __gw_cfg_restore_cb(const cJSON* request) {
    PR_NOTICE("device restore notify,notify gw <==");
    if (phase != idle) PR_DEBUG("device restore stat");
    const std::string message = json_string(request, "message");
    if (message == "restoreNotify") return on_restore_notify();
    if (message == "initNotify") return on_init_notify();
    PR_ERR("%s", message.empty() ? "message get fail." : "message value get fail.");
    return refuse_as_malformed();
}

int __gateway_self_recovery_cb(const cJSON* request) {
    PR_NOTICE("device self recovery notify,notify gw <==");
    if (!cJSON_IsNumber(cJSON_GetObjectItem(request, "id"))) {
        PR_ERR("not have id");
        return OPRT_INVALID_PARM;
    }
    const int id = json_int(request, "id");
    if (phase != idle || claim_gateway() != ERR_NONE) {
        lane().post(
            [id] { (void)http_recover_status_report(id, "Current status is not allowed"); });
        return 0;
    }
    PR_NOTICE("Gateway sele recovery start");
    phase = fetching;
    const RESTORE_SOURCE_S source = restore_source_read(request).value_or(RESTORE_SOURCE_S{});
    lane().post([source, id] { __gw_flt_rpl_restore_task(source, id); });
    return 0;
}

void resume(int stat) {
    if (stat == E_FLT_RPL_STAT_RESTORE_STAGE2) {
        set_gw_ext_stat(GW_EXT_RESTORE);
        phase = staged_has_failed(STAGED_E::backup) ? ending : installed;
        return lane().post_when_online(__gw_flt_rpl_restore_stage2_task, 1);
    }
    if (is_self_recovery()) LOG_CALL(flt_self_rc_stat().set(0));
    if (stat == E_FLT_RPL_STAT_RESTORE_STAGE1) {
        PR_NOTICE("restore stat stage 1 ,set normal.");
        LOG_CALL(fault_replace_stat_clear());
    }
    if (stat == E_FLT_RPL_STAT_DONE || stat == E_FLT_RPL_STAT_STAGE2_FAIL)
        __gw_flt_rpl_really_done(stat);
}

}  // namespace

int fault_replace_restore_init() {
    int ret = ty_subscribe_event(EVENT_SYNC_DONE, "gw_flt_rpl", __gw_flt_rpl_sync_done_cb);
    if (ret != 0) return ret;
    if (const std::optional<int> stat = flt_rpl_stat().read()) resume(*stat);
    ret = mqc_app_reg_cmd_proto("gwCfgRestore", __gw_cfg_restore_cb);
    if (ret == 0) ret = mqc_app_reg_cmd_proto("gateway_self_recovery", __gateway_self_recovery_cb);
    return ret;
}
