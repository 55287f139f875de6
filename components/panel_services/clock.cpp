/*
 * Keeps the stored clocks and alerts in line with the cloud, and rings them. Each MQTT connect
 * asks for a full sync, which pages through both lists; between syncs, the cloud's notices are
 * checked on arrival and posted to HomeJobs as small jobs that add, delete or ring. A clock rings
 * on a timer command for MINUTE_DP, an alert on a playAudio notice that names it. Changes of the
 * store go through HomeJobs too, and the callback given to the init hears the outcome.
 */
#include "panel_services/clock.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <set>

#include "network_link/events.h"
#include "panel_services/clock_store.h"
#include "panel_services/home_jobs.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char EVENT_DESC[] = "clock_sync";
// A timer command with this dpid says that some clock is due, not which one;
// ring_clock_of_this_minute() finds it by the time.
constexpr uint8_t MINUTE_DP = 207;
constexpr int PAGE_SIZE = 15;

struct KIND_S {
    TY_CLOCK_TYPE_E type;
    std::string_view target;  // in notices
    const char* list_api;
    const char* get_api;
    const char* del_api;
};
// Also indexed directly, as KINDS[data.type], so the position of a row must equal the value of its
// type.
constexpr KIND_S KINDS[] = {
    // by type
    {TY_CLOCK_TYPE_CLOCK, "clock", "rori.device.ai.speech.alarm.clock.list",
     "rori.device.ai.speech.alarm.clock.get", "rori.device.ai.speech.alarm.clock.del"},
    {TY_CLOCK_TYPE_ALERT, "alert", "rori.device.ai.speech.alert.list",
     "rori.device.ai.speech.alert.get", "rori.device.ai.speech.alert.del"},
};

// Set by the init, before any other call.
struct STATE_S {
    HomeJobs jobs;
    TY_CLOCK_EVENT_CB callback;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Runs the callback on the thread of whoever calls this. A sync has no single entry to tell of, so
// its data is empty.
void tell(TY_CLOCK_EVENT_E event, const TY_CLOCK_DATA_S& data = {}) {
    if (state().callback) state().callback({event, data});
}

int is_null(const char* name, int code = OPRT_INVALID_PARM) {
    PR_ERR("%s is null!", name);
    return code;
}

int not_found() {
    PR_DEBUG("not find clock");
    return OPRT_NOT_FOUND;
}

// Looks at the id alone, whatever the type.
std::optional<TY_CLOCK_DATA_S> find(uint64_t timerId) {
    for (const TY_CLOCK_DATA_S& data : clock_store_sorted())
        if (data.timerId == timerId) return data;
    return {};
}

// --- asking the cloud

int ask(const char* api, const std::string& body, JSON_PTR* result) {
    const int ret = iot_httpc_common_post_simple(api, "1.0", body, {}, result);
    if (ret != OPRT_OK) PR_ERR("call iot_httpc_common_post_simple(%s) return %d", api, ret);
    return ret;
}

// The id goes in as a number, without quotes: 42 gives {"timerId":42}.
std::string id_body(uint64_t timerId) {
    return "{\"timerId\":" + std::to_string(timerId) + "}";
}

// An entry that lacks its id, time, loops or date is refused whole, before the store is touched.
int __clock_data_add(HOME_NO home, TY_CLOCK_TYPE_E type, const cJSON* entry) {
    const auto id = clock_id_of(cJSON_GetObjectItem(entry, "timerId"));
    if (!id) return is_null("clock_timerId");
    if (!json_find_text(entry, "time")) return is_null("clock_time");
    if (!json_find_text(entry, "loops")) return is_null("clock_loops");
    if (!json_find_text(entry, "date")) return is_null("clock_date");

    TY_CLOCK_DATA_S data = clock_data_of(entry, *id, type);
    // Clocks all get the same theme, whatever the entry says; alerts keep the one that was read
    // from it.
    if (type == TY_CLOCK_TYPE_CLOCK) data.theme = TY_CLOCK_THEME;
    return state().jobs.change(home, [&] { clock_store_put(data); }) ? OPRT_OK : OPRT_COM_ERROR;
}

void __del_cache_clock_data(TY_CLOCK_TYPE_E type, const std::set<uint64_t>& listed) {
    for (const TY_CLOCK_DATA_S& data : clock_store_sorted()) {
        // The other type is passed over, since `listed` says nothing about it and its entries
        // would all look deleted.
        if (data.type != type || listed.contains(data.timerId)) continue;
        PR_DEBUG("__del_cache_clock_data, timerid:%" PRIu64 ", type:%d.", data.timerId, type);
        clock_store_erase(data.timerId, type);
    }
}

// Checked as a whole before paging, because the loop in sync_kind() steers by these numbers.
bool is_page(const cJSON* page) {
    for (const char* member : {"pageIndex", "totalPage", "pageSize", "totalCount"})
        if (!cJSON_IsNumber(cJSON_GetObjectItem(page, member))) return false;
    return cJSON_IsArray(cJSON_GetObjectItem(page, "list"));
}

// Stores what the cloud lists, page by page, and at the end drops what it didn't list. Each early
// return skips that last step, so an incomplete list deletes nothing.
int sync_kind(HOME_NO home, const KIND_S& kind) {
    std::set<uint64_t> listed;
    for (int wanted = 1, size = PAGE_SIZE;;) {
        const std::string body = "{\"pageSize\":" + std::to_string(size) +
                                 ", \"pageIndex\":" + std::to_string(wanted) + "}";
        JSON_PTR page;
        if (const int ret = ask(kind.list_api, body, &page)) return ret;
        if (!is_page(page.get())) {
            PR_ERR("para is NULL");
            return OPRT_COM_ERROR;
        }
        const cJSON* entry = nullptr;
        cJSON_ArrayForEach(entry, cJSON_GetObjectItem(page.get(), "list")) {
            // A refused entry isn't counted as listed, so an older stored copy of it is dropped at
            // the end. The id can be dereferenced here, as the add has just checked it.
            if (__clock_data_add(home, kind.type, entry) == OPRT_OK)
                listed.insert(*clock_id_of(cJSON_GetObjectItem(entry, "timerId")));
        }

        const int index = json_int(page.get(), "pageIndex");
        const int total = json_int(page.get(), "totalPage");
        // With 32 entries at 15 to a page, totalPage is 3 and the loop ends after page 3. An
        // answer of index 1 and total 0 ends it at once.
        if (index >= total) break;
        PR_DEBUG("cur pageIndex= %d, totalPage:%d.", index, total);
        // Also keeps the loop finite: if page 2 is asked for and index 1 comes back, `wanted`
        // would be 2 again, and so on. Otherwise it grows with each round.
        if (index < wanted) return OPRT_OK;  // the rest is out of reach, and may well be there
        wanted = index + 1;
        // Goes on with the size the cloud has answered with, so that the next index counts pages
        // of that same size.
        size = json_int(page.get(), "pageSize");
    }
    const auto drop = [&] { __del_cache_clock_data(kind.type, listed); };
    return state().jobs.change(home, drop) ? OPRT_OK : OPRT_COM_ERROR;
}

int rori_iot_clock_sync(HOME_NO home) {
    PR_DEBUG("begin to sync clock.");
    // The first kind that fails ends the sync, and then no SYNC event is told, although entries
    // may have been stored by then.
    for (const KIND_S& kind : KINDS)
        if (const int ret = sync_kind(home, kind)) return ret;
    tell(TY_CLOCK_EVENT_SYNC);
    return OPRT_OK;
}

void fetch_added(HOME_NO home, const TY_CLOCK_DATA_S& told) {
    PR_DEBUG("add clock/alert timerId:%" PRIu64 ".", told.timerId);
    JSON_PTR entry;
    // The notice has just a part of the entry, so the full one is fetched. If that fails, a full
    // sync takes its place.
    if (ask(KINDS[told.type].get_api, id_body(told.timerId), &entry) != OPRT_OK) {
        state().jobs.post_sync(rori_iot_clock_sync);  // that repeats itself
        return;
    }
    PR_DEBUG("get clock result: %s.", json_text(entry).c_str());
    // The store gets the fetched entry, while the event carries the data of the notice.
    if (__clock_data_add(home, told.type, entry.get()) == OPRT_OK) tell(TY_CLOCK_EVENT_ADD, told);
}

void forget(HOME_NO home, const TY_CLOCK_DATA_S& data) {
    // The event follows only if the change went through.
    if (state().jobs.change(home, [&] { clock_store_erase(data.timerId, data.type); }))
        tell(TY_CLOCK_EVENT_DEL, data);
}

// --- ringing

void ring(const TY_CLOCK_DATA_S& data) {
    tell(TY_CLOCK_EVENT_RING, data);
    // Loops of 0 mean that it rings once. It is erased after the event, and so can't be found for
    // another ring.
    if (data.loops == 0) state().jobs.change([&] { clock_store_erase(data.timerId, data.type); });
}

bool is_due_at(const TY_CLOCK_DATA_S& data, const UNI_TM_S& now) {
    unsigned hour = 0, minute = 0, date = 0;
    // Both numbers are needed: "07:30" gives 7 and 30, while a text without them is never due.
    if (std::sscanf(data.triggle_time.c_str(), "%u:%u", &hour, &minute) != 2) return false;
    if (hour != unsigned(now.tm_hour) || minute != unsigned(now.tm_min)) return false;

    // Builds a number that sorts like the date: tm_year 124, tm_mon 4 and tm_mday 9 give 20240509.
    const auto today =
        unsigned((now.tm_year + 1900) * 10000 + (now.tm_mon + 1) * 100 + now.tm_mday);
    // A repeating one needs just the right time. One that rings once also needs its date to have
    // come: "20240508" still counts on 20240509, and so does a date that can't be read.
    return data.loops != 0 || std::sscanf(data.date.c_str(), "%u", &date) != 1 || date <= today;
}

// By the times for which the schedules are due that ring the clocks.
bool is_due(const TY_CLOCK_DATA_S& data) {
    return data.type == TY_CLOCK_TYPE_CLOCK &&
           std::ranges::any_of(uni_schedule_times(uni_time_get_posix()),
                               [&](const UNI_TM_S& now) { return is_due_at(data, now); });
}

int ring_clock_of_this_minute() {
    UNI_TM_S now;
    // The value is just logged, as is_due() works out its times anew, but a failure ends the
    // attempt.
    if (const int ret = uni_local_time_get(now)) return ret;
    PR_DEBUG("get local time: %02d:%02d:%02d", now.tm_hour, now.tm_min, now.tm_sec);

    std::vector<TY_CLOCK_DATA_S> list = clock_store_sorted();
    // One that rings once goes first, or it would stay and ring on another day.
    std::ranges::stable_partition(list, [](const auto& data) { return data.loops == 0; });
    for (const TY_CLOCK_DATA_S& data : list) {
        PR_DEBUG("clock date: %s, triggle_time: %s, timerid: %" PRIu64 ", theme: %s.",
                 uni_printable(data.date).c_str(), uni_printable(data.triggle_time).c_str(),
                 data.timerId, uni_printable(data.theme).c_str());
        if (!is_due(data)) continue;
        ring(data);
        // One command rings one clock. If a one-time A and a repeating B are both due at 07:30,
        // the first command rings and erases A, and a second one in that minute rings B.
        return OPRT_OK;
    }
    return not_found();
}

void on_dp_command(const SF_OBJ_CMD_S& command) {
    if (std::ranges::find(command.dps, MINUTE_DP, &OBJ_DP_S::dpid) == command.dps.end()) return;
    // The same dpid in any other kind of command rings nothing.
    if (command.cmd_tp != DP_CMD_TIMER) {
        PR_DEBUG("not is timer task, tp:%d.", command.cmd_tp);
        return;
    }
    PR_DEBUG("get a clock.");
    LOG_CALL(ring_clock_of_this_minute());
}

int ring_alert(uint64_t timerId) {
    // Looked up when the job runs, not when the notice comes, as the alert may have been added or
    // deleted by the jobs before it.
    const auto data = find(timerId);
    if (!data) return not_found();
    PR_DEBUG("alert time: %s, timerid: %" PRIu64 ", theme: %s.",
             uni_printable(data->triggle_time).c_str(), timerId,
             uni_printable(data->theme).c_str());
    ring(*data);
    return OPRT_OK;
}

// --- the cloud's notices: checked at once, done in their turn

int on_play_audio(const cJSON* notice) {
    const auto id = clock_id_of(cJSON_GetObjectItem(notice, "taskId"));
    // Other tasks are no error, just none of this module's business.
    if (json_string(notice, "taskType") != "alert" || !id) return OPRT_OK;
    PR_DEBUG("task_id: %" PRIu64, *id);
    return state().jobs.post([id](HOME_NO) { LOG_CALL(ring_alert(*id)); });
}

int on_deleted(const cJSON* ids, TY_CLOCK_TYPE_E type) {
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, ids) {
        const auto id = clock_id_of(item);
        // An id that can't be read is skipped, and the others are still deleted.
        if (!id) continue;
        PR_DEBUG("clock/alert timerid :%" PRIu64 ".", *id);
        // The notice gives no more than the id, so the DEL event carries that and the type, with
        // the rest at its defaults.
        const TY_CLOCK_DATA_S data = {.timerId = *id, .type = type};
        LOG_CALL(state().jobs.post([data](HOME_NO home) { forget(home, data); }));
    }
    return OPRT_OK;
}

int on_added(const cJSON* details, TY_CLOCK_TYPE_E type) {
    if (!cJSON_IsArray(details)) return is_null("detailList");
    PR_DEBUG("add clock/alert num:%u", unsigned(cJSON_GetArraySize(details)));
    int ret = OPRT_OK;
    const cJSON* detail = nullptr;
    cJSON_ArrayForEach(detail, details) {
        const auto id = clock_id_of(cJSON_GetObjectItem(detail, "timerId"));
        if (!id || !json_find_text(detail, "time")) {
            // A bad detail doesn't stop the good ones after it, but its error is what the caller
            // gets in the end.
            ret = is_null(id ? "triggle_time" : "timerId");
            continue;
        }
        const TY_CLOCK_DATA_S told = clock_data_of(detail, *id, type);
        LOG_CALL(state().jobs.post([told](HOME_NO home) { fetch_added(home, told); }));
    }
    return ret;
}

int on_data_change(const cJSON* notice) {
    const std::string operation = json_string(notice, "operation");
    const auto kind = std::ranges::find(KINDS, json_string(notice, "target"), &KIND_S::target);
    const cJSON* ids = cJSON_GetObjectItem(notice, "idList");
    if (operation.empty()) return is_null("operation_code");
    if (kind == std::end(KINDS)) return is_null("target_type");
    // Required for an "add" as well, though that works from detailList alone.
    if (!cJSON_IsArray(ids)) return is_null("idList");

    if (operation == "del") return on_deleted(ids, kind->type);
    if (operation == "add") return on_added(cJSON_GetObjectItem(notice, "detailList"), kind->type);
    PR_ERR("not support operation:%s", uni_printable(operation).c_str());
    return OPRT_INVALID_PARM;
}

int rori_iot_clock_update(const cJSON* notice, std::string_view type) {
    if (type == "playAudio") return on_play_audio(notice);
    // A notice of another type counts as handled, so that it isn't logged as a failure.
    return type == "dataChangeRemind" ? on_data_change(notice) : OPRT_OK;
}

int __dev_clock_mqc_proto_cb(cJSON* message) {
    const cJSON* data = cJSON_GetObjectItem(message, "data");
    if (!cJSON_IsObject(data)) return is_null("json", OPRT_BAD_JSON);
    // The inner object is the notice itself, and its type stands beside it:
    // {"data":{"type":"playAudio","data":{...}}}.
    const cJSON* notice = cJSON_GetObjectItem(data, "data");
    const char* type = json_find_text(data, "type");
    if (!cJSON_IsObject(notice) || !type) {
        PR_ERR("not found data");
        return OPRT_BAD_JSON;
    }
    const int ret = rori_iot_clock_update(notice, type);
    if (ret != OPRT_OK)
        PR_ERR("call rori_iot_clock_update(sub_json, type->valuestring) return %d", ret);
    return ret;
}

// --- events

int on_connect() {
    PR_DEBUG("mqtt connect");
    return rori_iot_clock_sync_async();
}

void __event_reset_factory_cb(GW_RESET_TYPE_E) {
    PR_DEBUG("__event_reset_factory_cb");
    state().jobs.end_home(rori_iot_clock_storage_delete_all);
}

}  // namespace

int rori_iot_clock_init(TY_CLOCK_EVENT_CB callback) {
    PR_DEBUG("rori_iot_clock_init");
    // Stored before the steps, since the listeners they add can lead to events.
    state().callback = std::move(callback);
    // The order matters: the jobs and the store come before the listeners, because a connect may
    // post a sync as soon as it is heard.
    const STEP_S steps[] = {
        {"ret:", [] { return state().jobs.init(); }},
        {"call rori_iot_rcd_data_init() return ", rori_iot_rcd_data_init},
        {"ret:", [] { return EVENT_MQTT_CON.listen(EVENT_DESC, on_connect); }},
        {"ret:", [] { return reset_listen(EVENT_DESC, __event_reset_factory_cb); }},
        {"ret:", [] { return rori_gw_user_dp_reg({.obj_cmd_cb = on_dp_command}); }},
        {"ret:", [] { return rori_iot_clock_update_mqtt_register(__dev_clock_mqc_proto_cb); }},
    };
    if (const int ret = run_steps(steps)) return ret;
    PR_DEBUG("rori_iot_clock_init ok");
    return OPRT_OK;
}

int rori_iot_clock_get_list(std::vector<TY_CLOCK_DATA_S>& list) {
    std::vector<TY_CLOCK_DATA_S> sorted = clock_store_sorted();
    // `list` is left as it was when there is nothing to give.
    if (sorted.empty()) return not_found();
    list = std::move(sorted);
    return OPRT_OK;
}

int rori_iot_clock_del(uint64_t timerId) {
    const auto data = find(timerId);
    if (!data) return is_null("p_node", OPRT_COM_ERROR);
    // The cloud deletes first and the store follows only on success; an entry dropped here alone
    // would come back with the next sync. The return value covers the queueing, not the deletion.
    return state().jobs.post([data = *data](HOME_NO home) {
        if (ask(KINDS[data.type].del_api, id_body(data.timerId), nullptr) == OPRT_OK)
            forget(home, data);
    });
}

int rori_iot_clock_sync_async() {
    state().jobs.post_sync(rori_iot_clock_sync);
    return OPRT_OK;
}
