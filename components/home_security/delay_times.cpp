/*
 * Keeps the delay in seconds for each security mode as one JSON object, cached in memory, stored
 * under one key and synced with the cloud. A local change is merged in, stamped with the time and
 * followed by a timer; the timer hands a job to a thread pool, and the job uploads the stamped
 * settings or, if none went up, fetches the cloud's list to replace the local one. The mutex
 * guards the cache but is released during requests, so a change counter tells whether an answer is
 * still current. The start makes the timer that the sync runs on.
 */
#include "home_security/delay_times.h"

#include <mutex>
#include <optional>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "home_security/security_records.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/log_call.h"
#include "runtime/queue_timer.h"
#include "runtime/uni_random.h"
#include "runtime/uni_time.h"
#include "storage/rori_ws_db.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr char KEY[] = "delay_time_list";
constexpr int MODES_MAX = 2;
constexpr uint32_t UPLOAD_AFTER_MS = 3000;
constexpr uint32_t OFFLINE_MS = 3000;
constexpr uint32_t RETRIES_MAX = 2;

struct STATE_S {
    // Of the sync job alone.
    uint32_t failed_uploads = 0;
    uint32_t failed_fetches = 0;

    std::mutex mtx;  // guards everything below
    bool loaded = false;
    JSON_PTR delays;                  // null: none
    uint64_t changes = 0;             // so that an answer can tell that it is out of date
    std::optional<QueueTimer> timer;  // made by the start
    GW_THRD_TEMP_HDL jobs;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the settings

void load(STATE_S& st) {
    // The caller holds mtx. A key that isn't there counts as loaded, with no settings; after
    // another read error the next call tries again.
    if (st.loaded) return;
    std::string text;
    const int ret = wd_common_read(KEY, text);
    st.loaded = ret == 0 || ret == OPRT_NOT_FOUND;
    if (ret != 0) PR_DEBUG("read %s err. %d", KEY, ret);
    st.delays.reset(cJSON_Parse(text.c_str()));
    if (!cJSON_IsObject(st.delays.get())) st.delays.reset();
    if (st.delays)
        PR_DEBUG("delay_json_str:%s.", json_text(st.delays).c_str());
    else
        PR_DEBUG("delay_json_str is null.");
}

std::optional<uint32_t> seconds_of(const cJSON* setting) {
    const double seconds = json_number(setting, "enable", -1);
    // A missing number reads as -1 and so gives nothing, while 0 is a proper delay.
    if (!cJSON_IsObject(setting) || seconds < 0) return std::nullopt;
    return json_int(setting, "enable");
}

bool is_valid(const cJSON* delays) {
    if (!cJSON_IsObject(delays)) {
        PR_ERR("Param is null.");
        return false;
    }
    // Holds for the cloud's list too: an empty object is refused and leaves the cache as it was.
    if (const int count = cJSON_GetArraySize(delays); count < 1 || count > MODES_MAX) {
        PR_ERR("Param is error num = %d.", count);
        return false;
    }
    for (const cJSON* setting = delays->child; setting; setting = setting->next) {
        const std::string_view mode = setting->string;
        if (mode.starts_with('0') || mode.size() > SECURITY_MODE_LEN || !seconds_of(setting)) {
            PR_ERR("Param is error.");
            return false;
        }
    }
    return true;
}

void put_number(cJSON* object, const char* name, double value) {
    // cJSON adds without looking for the name, and a second "enable" would stay hidden behind the
    // first in a lookup.
    if (cJSON_HasObjectItem(object, name))
        cJSON_ReplaceItemInObject(object, name, cJSON_CreateNumber(value));
    else
        cJSON_AddNumberToObject(object, name, value);
}

void merge_stamped(JSON_PTR& delays, const cJSON* given) {
    if (!delays) delays.reset(cJSON_CreateObject());
    // Modes that aren't given stay. If the cache has "1" and "2" and only "1" is given, "2" keeps
    // its seconds and its stamp.
    for (const cJSON* setting = given->child; setting; setting = setting->next) {
        cJSON* own = cJSON_GetObjectItemCaseSensitive(delays.get(), setting->string);
        if (!cJSON_IsObject(own)) {
            cJSON_DeleteItemFromObjectCaseSensitive(delays.get(), setting->string);
            own = cJSON_AddObjectToObject(delays.get(), setting->string);
        }
        put_number(own, "enable", json_int(setting, "enable"));
        // The stamp marks the setting for upload. It stays after the upload; a list from the cloud
        // replaces the object, stamps and all.
        put_number(own, "timestamp", uni_time_get_posix());
    }
}

int set(STATE_S& st, const cJSON* given, SECURITY_FROM_E from) {
    if (!is_valid(given)) return OPRT_INVALID_PARM;
    // The caller holds mtx. The cloud's list is taken whole and starts no upload; a local one
    // needs the stored settings loaded first, or the modes not given would be lost.
    if (from == SECURITY_FROM_CLOUD) {
        st.delays.reset(cJSON_Duplicate(given, true));
    } else {
        load(st);
        merge_stamped(st.delays, given);
        // Before the start there is no timer; the stored stamp lets the first sync upload the
        // setting.
        if (st.timer) st.timer->within(UPLOAD_AFTER_MS);
    }
    st.loaded = true;
    ++st.changes;

    const std::string text = json_text(st.delays);
    PR_DEBUG("home security delay_time: %s, cmd_from = %d.", text.c_str(), from);
    const int ret = wd_common_write(KEY, with_nul(text));
    if (ret != 0) PR_ERR("wd_common_write key:%s error,ret:%d.", KEY, ret);
    // After a failed write the new settings still hold in memory.
    return ret == 0 ? 0 : OPRT_COM_ERROR;
}

// --- the sync

void sync_again(uint32_t delay_ms) {
    STATE_S& st = state();
    // Takes the lock itself, and mtx isn't recursive: a caller that holds it would deadlock.
    const std::lock_guard lock(st.mtx);
    st.timer->within(delay_ms);
}

// Counts a failure; false: that was the last try.
bool retry(uint32_t& failures) {
    // Failures 1 and 2 try again after 1000 and 2000 ms; the third returns false.
    if (++failures > RETRIES_MAX) return false;
    sync_again(failures * 1000);
    return true;
}

// An answer without a result is a failure.
int ask_cloud(const char* api, const char* version, const JSON_PTR& body, JSON_PTR& result) {
    const int ret =
        rori_iot_httpc_common_post(api, version, "", get_gw_dev_id(), json_text(body), "", &result);
    return ret == 0 && !result ? OPRT_COM_ERROR : ret;
}

int __save_gw_enable_delay_time(const cJSON* setting) {
    const JSON_PTR body(cJSON_CreateObject());
    cJSON_AddStringToObject(body.get(), "gwId", get_gw_dev_id().c_str());
    cJSON_AddStringToObject(body.get(), "mode", setting->string);
    cJSON_AddNumberToObject(body.get(), "enableDelayTime", json_int(setting, "enable"));
    cJSON_AddNumberToObject(body.get(), "reportTime", json_number(setting, "timestamp"));
    JSON_PTR result;
    const int ret = ask_cloud("rori.device.security.delay.time.save", "1.0", body, result);
    if (ret != 0) PR_ERR("__save_gw_enable_delay_time error:%d", ret);
    return ret;
}

// How many settings went up, or the first failure.
int upload_stamped(const cJSON* delays) {
    int count = 0;
    for (const cJSON* setting = delays ? delays->child : nullptr; setting;
         setting = setting->next) {
        if (!cJSON_IsObject(setting)) PR_ERR("type is not cJSON_Object.");
        if (!cJSON_IsNumber(cJSON_GetObjectItem(setting, "timestamp"))) continue;
        // One failure ends the round. Settings sent before it keep their stamp and go up again
        // with the next try.
        if (const int ret = __save_gw_enable_delay_time(setting); ret != 0) return ret;
        ++count;
    }
    return count;
}

void take_fetched(STATE_S& st, const cJSON* delays, uint64_t changes_before) {
    // Comparing the count and replacing the list under one lock leaves no gap for a local change.
    const std::lock_guard lock(st.mtx);
    if (!delays)
        PR_WARN("json_delay is null.");
    else if (!cJSON_IsObject(delays))
        PR_ERR("json_val->type is error:type:%d.", delays->type);
    else if (st.changes != changes_before)
        PR_NOTICE("the fetched delay times are out of date");
    else if (const int ret = set(st, delays, SECURITY_FROM_CLOUD); ret != 0)
        PR_ERR("__home_security_time_handle fails %d", ret);
}

void fetch(STATE_S& st, uint64_t changes_before) {
    const JSON_PTR body(cJSON_CreateObject());
    cJSON_AddStringToObject(body.get(), "devId", get_gw_dev_id().c_str());
    JSON_PTR result;
    // Only a failed request is tried again. An answer whose list is missing or out of date is
    // dropped, and the counters start afresh.
    if (const int ret = ask_cloud("rori.device.h.s.boot.config.get", "3.0", body, result)) {
        PR_ERR("_secure_http_get_delay_def_time_v30 error:%d", ret);
        if (retry(st.failed_fetches)) return;
    } else {
        take_fetched(st, cJSON_GetObjectItem(result.get(), "delayTimes"), changes_before);
    }
    st.failed_uploads = st.failed_fetches = 0;
}

void __delay_time_sync_job() {
    if (const int stat = get_gw_nw_stat(); stat < NET_CLOUD) {
        PR_TRACE("NetWork Unavailable. schedule again, %d", stat);
        return sync_again(OFFLINE_MS);
    }
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    load(st);
    // The copy lets the uploads run without the lock, which retry has to take. Null stays null and
    // counts as no settings, which leads to a fetch.
    const JSON_PTR delays(cJSON_Duplicate(st.delays.get(), true));
    const uint64_t changes = st.changes;
    lock.unlock();

    const int uploaded = upload_stamped(delays.get());
    // Returns only while an upload is to be retried; after the third failure the cloud's list is
    // fetched instead.
    if (uploaded < 0 && retry(st.failed_uploads)) return;
    PR_DEBUG("isNeedPullTime:%d.", uploaded <= 0);
    if (uploaded > 0)
        st.failed_uploads = 0;
    else
        fetch(st, changes);
}

void __delay_time_sync_timer_cb() {
    // Requests may block, so they go to the pool and not the timer's thread. Offline, or when the
    // pool refuses, the timer tries again after 10 s and a random part.
    if (get_gw_nw_stat() == NET_CLOUD) {
        const int ret = gw_thread_pool_temp_add(state().jobs, __delay_time_sync_job);
        if (ret == 0) return;
        PR_DEBUG("gw_thread_pool_temp_add err %d", ret);
    }
    sync_again((10 + uni_random_range_get(10)) * 1000);
}

int make_timer(STATE_S& st, GW_THRD_POOL_HDL worker) {
    // The timer's callback uses this handle, so it must be there before the timer is.
    if (const int ret = gw_thread_pool_temp_get(st.jobs); ret != 0) {
        PR_ERR("gw_thread_pool_temp_get fail:%d", ret);
        return ret;
    }
    return st.timer.emplace(worker, __delay_time_sync_timer_cb).result();
}

}  // namespace

int home_security_time_set(const cJSON* delays, SECURITY_FROM_E from) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return set(st, delays, from);
}

std::optional<uint32_t> delay_times_get(const std::string& mode) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    load(st);
    const cJSON* setting = cJSON_GetObjectItemCaseSensitive(st.delays.get(), mode.c_str());
    const std::optional<uint32_t> seconds = seconds_of(setting);
    if (seconds)
        PR_DEBUG("Enable time:%u.", *seconds);
    else if (!st.delays)
        PR_WARN("Delay json str is null.");
    else
        PR_WARN(setting ? "enable_delay_json is error.." : "mode_delay_json is error..");
    return seconds;
}

int delay_times_sync_start(GW_THRD_POOL_HDL worker, uint32_t delay_ms) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // A repeated start keeps the timer and only sets its time anew.
    if (const int ret = st.timer ? 0 : make_timer(st, worker); ret != 0) return ret;
    st.timer->within(delay_ms);
    return 0;
}

void delay_times_clear() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (st.timer) st.timer->stop();
    st.delays.reset();
    // Counts as loaded so that the old text isn't read back even if the delete fails. The raised
    // count makes a fetch under way drop its answer: begun at 4, it finds 5.
    st.loaded = true;
    ++st.changes;
    (void)security_key_delete(KEY);  // the next home's settings replace what is left
}
