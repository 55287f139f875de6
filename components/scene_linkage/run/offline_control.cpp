/*
 * Counts an allowance of seconds down and raises a stop flag once it is used up or its deadline
 * has passed. The cloud's request sets or disables the allowance, a timer books the time in steps,
 * and changes go to memory first and then to the key-value store, from which the init restores
 * them. One mutex covers the parameters, the timer and what was last reported. The init has to
 * come before any counting, because it fetches the thread on which the timer runs.
 */
#include "scene_linkage/run/offline_control.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>
#include <optional>

#include "network_link/events.h"
#include "runtime/gw_thread_pool.h"
#include "runtime/log_call.h"
#include "runtime/uni_time.h"
#include "scene_linkage/rule/rule_time.h"
#include "storage/gw_kv_db.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

struct OFF_EXE_CNTL_PARAM_S {
    uint32_t is_enable = 0;
    uint32_t is_stop = 0;
    uint32_t offline_dura = 0;  // the allowance, in seconds
    uint32_t cur_dura = 0;      // what is used of it
    uint32_t deadline_s = 0;    // its end in POSIX time; 0: not known
};

struct FIELD_S {
    uint32_t OFF_EXE_CNTL_PARAM_S::*member;
    const char* key;
    const char* old_key;
};

// In the order of writing: a new allowance counts only when all of it is stored.
constexpr FIELD_S FIELDS[] = {
    {&OFF_EXE_CNTL_PARAM_S::is_stop, "sl_eoc_is_stop", "is_stop"},
    {&OFF_EXE_CNTL_PARAM_S::offline_dura, "sl_eoc_off_dura", "offline_dura"},
    {&OFF_EXE_CNTL_PARAM_S::deadline_s, "sl_eoc_deadline_s", "deadline_s"},
    {&OFF_EXE_CNTL_PARAM_S::cur_dura, "sl_eoc_cur_dura", "cur_dura"},
    {&OFF_EXE_CNTL_PARAM_S::is_enable, "sl_eoc_is_enable", "is_enable"},
};

constexpr std::string_view OLD_TABLE = "lkgOlExeCntl";
constexpr uint32_t OLD_TABLE_BYTES = 1024;

// Long allowances are counted in long steps, to spare the flash; a short one in one.
constexpr struct {
    uint32_t from_s;
    uint32_t step_s;
} STEPS[] = {{604800, 21600}, {86400, 14400}, {7200, 3600}};

struct STATE_S {
    // Derived from `param` in `adopt`, and atomic so that it can be asked without the mutex, which
    // is held during writes to the store and reports to the cloud.
    std::atomic<bool> stopped = false;
    std::mutex mtx;  // guards everything below
    OFF_EXE_CNTL_PARAM_S param;
    GW_THRD_POOL_HDL thread = nullptr;
    TM_MSG_HANDLE timer;
    uint32_t counting = 0;  // numbers the timers: an old one may be running already
    // What the cloud was last told with success; empty until then, so the first report goes out
    // whatever the state.
    std::optional<bool> reported;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the stored fields

void adopt(STATE_S& st, const OFF_EXE_CNTL_PARAM_S& param) {
    st.param = param;
    st.stopped = param.is_enable == 1 && param.is_stop == 1;
}

// It holds in memory also when the store fails.
int change(STATE_S& st, const OFF_EXE_CNTL_PARAM_S& param) {
    adopt(st, param);
    for (const FIELD_S& field : FIELDS) {
        // Stored as decimal text with its NUL. The first failure ends the loop, so the fields
        // after it keep their old values in the store.
        const int ret =
            gw_kv_db_sec_write(field.key, with_nul(std::to_string(param.*field.member)));
        if (ret == 0) continue;
        PR_ERR("rcd_entry_kv_write error %d", ret);
        return ret;
    }
    return 0;
}

// Copies the old table into the new keys and drops it last. If a write or the save fails, the
// table stays and the next init tries again. A field that the old table lacks is skipped.
int migrate_old_table() {
    if (bool exists = false; rcd_db_is_exist(OLD_TABLE, exists) != 0 || !exists) {
        PR_DEBUG(" no old db");
        return 0;
    }
    if (const int ret = rcd_db_create(OLD_TABLE, OLD_TABLE_BYTES); ret != 0) return ret;
    for (const FIELD_S& field : FIELDS) {
        std::string value;
        if (rcd_entry_kv_read(OLD_TABLE, field.old_key, value) != 0)
            PR_DEBUG("%s not exist", field.old_key);
        else if (const int ret = gw_kv_db_sec_write(field.key, value); ret != 0)
            return ret;
    }
    if (const int ret = rcd_db_save_all(); ret != 0) return ret;
    PR_DEBUG("compatible old db success");
    return rcd_db_drop(OLD_TABLE);
}

OFF_EXE_CNTL_PARAM_S read_fields() {
    OFF_EXE_CNTL_PARAM_S param;
    for (const FIELD_S& field : FIELDS) {
        std::string value;
        if (gw_kv_db_sec_read(field.key, value) != 0) PR_DEBUG("%s not exist", field.old_key);
        // Empty text parses as 0, and with `is_enable` at 0 there is no limit.
        param.*field.member = uint32_t(std::strtoull(value.c_str(), nullptr, 10));
    }
    PR_DEBUG("is_enable: %u,  is_stop: %u,  cur_dura: %u, off_dura: %u, dl_s: %u", param.is_enable,
             param.is_stop, param.cur_dura, param.offline_dura, param.deadline_s);
    return param;
}

// --- telling the cloud

bool publish(const std::string& json) {
    const int ret = mqc_app_ext_proto_report(json);
    if (ret != 0) PR_ERR("mqc app ext proto pub failed,  %d", ret);
    return ret == 0;
}

// Call with the lock held. A state that couldn't be published is not noted in `reported`, so the
// next call tries again, at the latest when MQTT connects.
void report(STATE_S& st) {
    const bool stopped = st.stopped;
    if (st.reported == stopped) {
        PR_INFO("offline status is reported:%d.", stopped);
        return;
    }
    const std::string start = R"({"reqType": "linkageOfflineCntlStatusRep","isStop": )";
    if (publish(start + (stopped ? "true}" : "false}"))) st.reported = stopped;
}

// --- counting

void stop_counting(STATE_S& st) {
    PR_DEBUG("scene_linkage_offline_exe_cntl_detect_stop");
    st.timer.reset();
    // An expiry may already be waiting for the mutex when the timer is reset. The new number makes
    // it return without booking anything.
    st.counting++;
}

void on_step(uint32_t counting, uint32_t step_s) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (counting != st.counting) return;
    OFF_EXE_CNTL_PARAM_S param = st.param;
    // Added in 64 bits and capped, as a wrap to a small number would give the allowance back.
    param.cur_dura = uint32_t(std::min<int64_t>(int64_t{param.cur_dura} + step_s, UINT32_MAX));
    if (param.cur_dura >= param.offline_dura) {
        PR_DEBUG("Reach Given Time , Stop Linkage");
        // The deadline below is absolute, so it also covers time for which no step was booked,
        // such as while counting was off.
        param.is_stop = 1;
    } else if (param.deadline_s != 0 && uni_time_get_posix() >= param.deadline_s) {
        PR_DEBUG("Reach Deadline Time , Stop Linkage");
        param.is_stop = 1;
    }
    (void)change(st, param);  // logs
    if (st.stopped) stop_counting(st);
    report(st);
}

// Call with the lock held. An allowance of 0 s is never counted, so it never stops the rules. Once
// stopped, counting starts again only after a new request or a reset has changed the flags.
void start_counting(STATE_S& st) {
    PR_DEBUG("scene_linkage_offline_exe_cntl_detect_start");
    const OFF_EXE_CNTL_PARAM_S& param = st.param;
    if (param.is_enable != 1 || param.offline_dura == 0) {
        PR_DEBUG("disabled or offline_dura is 0, [is_enable: %u]", param.is_enable);
        return;
    }
    if (st.stopped) {
        PR_INFO("Already Stoped , Don't Start");
        return;
    }
    // What is left, not the whole allowance, picks the step. With 10000 s left the step is 3600 s,
    // and the third one stops at 10800 s. If 3600 s of it are already used, 6400 s are left, less
    // than the last row's 7200, and a single timer of 6400 s ends it exactly. The `min` keeps the
    // difference from wrapping.
    const uint32_t left_s = param.offline_dura - std::min(param.cur_dura, param.offline_dura);
    const auto row = std::ranges::find_if(STEPS, [=](auto& step) { return left_s >= step.from_s; });
    const TIMER_TYPE_E type = row == std::end(STEPS) ? TIMER_ONCE : TIMER_CYCLE;
    const uint32_t step_s = type == TIMER_ONCE ? left_s : row->step_s;
    PR_DEBUG("period: %u, time_type:%d", step_s, type);

    // A new number each time, so that starting twice leaves only the newer timer able to book.
    const auto expire = [counting = ++st.counting, step_s] { on_step(counting, step_s); };
    LOG_CALL(gw_thread_pool_cr_tm_msg_hand(st.thread, expire, st.timer));
    LOG_CALL(gw_thread_pool_start_tm_msg(st.thread, st.timer, uint64_t{step_s} * 1000, type));
}

// --- the cloud's request, and the reset

int refuse(const char* expected) {
    PR_ERR("[%s] wrong, error !!!", expected);
    return OPRT_BAD_JSON;
}

int on_set(cJSON* request) {
    if (!request) return OPRT_INVALID_PARM;
    const cJSON* enable = cJSON_GetObjectItem(request, "isEnable");
    if (!cJSON_IsBool(enable)) return refuse("TRUE == ty_cJSON_IsBool(json)");
    // The -1 stands for a missing number. It is refused only when enabling, since disabling needs
    // no seconds.
    const int seconds = json_int(request, "secFromNow", -1);
    if (cJSON_IsTrue(enable) && seconds < 0)
        return refuse("json != NULL && json->type == ty_cJSON_Number");

    const int ret = cJSON_IsTrue(enable)
                        ? scene_linkage_offline_exe_cntl_enable_with_tm(uint32_t(seconds))
                        : scene_linkage_offline_exe_cntl_disable();
    if (ret != 0) {
        PR_ERR("Set Param Error");
        return ret;
    }
    // Locked only now, because the two calls above take the same mutex themselves.
    const std::lock_guard lock(state().mtx);
    // The request goes back as the confirmation, but only once it is stored. The stop state
    // follows if it differs from the last one reported.
    publish(json_text(request));
    report(state());
    return 0;
}

void on_reset(GW_RESET_TYPE_E) {
    PR_DEBUG("remove offline execntl param");
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // Stopped before the keys are deleted, or a late step would write them anew.
    stop_counting(st);
    adopt(st, {});
    for (const FIELD_S& field : FIELDS) (void)gw_kv_db_sec_delete(field.key);  // may be absent
}

}  // namespace

int scene_linkage_offline_exe_cntl_init() {
    PR_DEBUG("scene_linkage_offline_exe_cntl_init");
    // Before `read_fields`, which knows only the new keys. A failure is logged and doesn't end the
    // init.
    LOG_CALL(migrate_old_table());
    GW_THRD_POOL_HDL thread = nullptr;
    if (gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "lnk_offline_exe_cntl", thread) != 0) {
        PR_ERR("[%s] wrong, error !!!", "op_ret == OPRT_OK");
        return OPRT_COM_ERROR;
    }
    {
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        // Needed before `start_counting`, which makes its timer on this thread.
        st.thread = thread;
        adopt(st, read_fields());
        start_counting(st);
    }
    LOG_CALL(mqc_app_reg_ext_proto("linkageOfflineCntlSet", on_set));
    LOG_CALL(EVENT_MQTT_CON.listen("lkg_cntl", scene_linkage_offline_exe_cntl_mq_online_handle));
    LOG_CALL(reset_listen("ofle_rst", on_reset));
    // If MQTT is connected already, no event may come for it, so the state is reported here. The
    // handler locks the mutex, hence the block above that releases it.
    if (get_mqc_conn_stat()) (void)scene_linkage_offline_exe_cntl_mq_online_handle();
    PR_DEBUG("scene_linkage_offline_exe_cntl_init success");
    return 0;
}

int scene_linkage_offline_exe_cntl_is_stop() {
    return state().stopped;
}

int scene_linkage_offline_exe_cntl_enable_with_tm(uint32_t seconds) {
    PR_DEBUG("scene_linkage_offline_exe_cntl_enable_with_tm");
    // Without a valid clock the deadline stays 0, not known, and only the counted steps can end
    // the allowance.
    const int64_t end_s = rule_time_is_valid() ? int64_t{uni_time_get_posix()} + seconds : 0;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    stop_counting(st);
    // The fields not named here become 0, so a new allowance starts unused and lifts an earlier
    // stop.
    const int ret = change(st, {.is_enable = 1,
                                .offline_dura = seconds,
                                .deadline_s = uint32_t(std::min<int64_t>(end_s, UINT32_MAX))});
    start_counting(st);
    return ret;
}

int scene_linkage_offline_exe_cntl_disable() {
    PR_DEBUG("scene_linkage_offline_exe_cntl_disable");
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    stop_counting(st);
    // The rest of the allowance is kept as it was. Even if `is_stop` remains 1, the flag falls, as
    // `adopt` wants both fields set.
    OFF_EXE_CNTL_PARAM_S param = st.param;
    param.is_enable = 0;
    return change(st, param);
}

void scene_linkage_offline_exe_cntl_detect_start() {
    const std::lock_guard lock(state().mtx);
    start_counting(state());
}

void scene_linkage_offline_exe_cntl_detect_stop() {
    const std::lock_guard lock(state().mtx);
    stop_counting(state());
}

int scene_linkage_offline_exe_cntl_mq_online_handle() {
    PR_DEBUG("scene_linkage_offline_exe_cntl_mq_online_handle");
    const std::lock_guard lock(state().mtx);
    report(state());
    return 0;
}
