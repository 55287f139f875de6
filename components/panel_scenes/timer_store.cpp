/*
 * Keeps named sets of timers that outlast a restart. Each key has a callback, one QueueTimer and
 * its entries sorted by finish time; the QueueTimer is armed for the earliest. In memory the times
 * are milliseconds of the steady clock, on disk seconds of the wall clock, so the records are
 * neither read nor written until the time is synced, which is checked from the first MQTT connect
 * on. Keys must be created before that load, since a record without its key is deleted. One mutex
 * guards keys and records, and callbacks run without it.
 */
#include "panel_scenes/timer_store.h"

#include <algorithm>
#include <cinttypes>
#include <map>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "network_link/events.h"
#include "panel_services/rcd_encap.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/queue_timer.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "svc_ctrl_center/members.h"
#include "svc_devos/rori_devos_reset.h"

namespace {

constexpr char TM_STO_RCD_FILE[] = "tm_sto_data";
constexpr char TY_TM_STO_EVENT_DESC[] = "tm_sto";
constexpr uint8_t DEFAULT_TIMER_NUM = 5;
constexpr uint64_t LOAD_STEP_MS = 1000;
constexpr uint64_t LOAD_WAIT_MAX_MS = 5000;

struct TIMER_STO_DATA_S {
    QueueTimer timer;
    uint8_t max_timer_num = 0;
    TM_STO_CB tm_msg_cb;
    // A multimap, because two timers of a key may end in the same millisecond.
    std::multimap<int64_t, std::string> timers;  // data by finish time, on the steady clock
};

struct STATE_S {
    std::optional<QueueTimer> load_timer;  // made by the init

    std::mutex mtx;  // guards everything below, and the records
    std::map<std::string, TIMER_STO_DATA_S, std::less<>> keys;
    // Until this is set the records are left alone: the wall clock may be wrong, and a write would
    // replace stored timers that haven't been read yet.
    bool loaded = false;
    uint64_t load_wait_ms = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void insert(TIMER_STO_DATA_S& entry, int64_t finish_ms, std::string data) {
    // A full set makes room by dropping the timer that would end first: with a maximum of 2 and
    // timers at 10 and 20, adding 30 leaves 20 and 30. The maximum must be at least 1, or there
    // would be nothing to erase; rori_tm_sto_create_timer sees to that.
    if (entry.timers.size() >= entry.max_timer_num) {
        PR_NOTICE("timer_data->max_timer_num is %d, num is %d, del lastest timer",
                  entry.max_timer_num, int(entry.timers.size()));
        entry.timers.erase(entry.timers.begin());
    }
    PR_DEBUG("add timer finish_time:%" PRId64, finish_ms / 1000);
    entry.timers.emplace(finish_ms, std::move(data));
}

void wait_for_earliest(TIMER_STO_DATA_S& entry) {
    // The delay is zero or negative for a timer that is overdue, as after a load. An empty set
    // arms nothing.
    if (!entry.timers.empty()) entry.timer.start(entry.timers.begin()->first - plat_now_ms());
}

// --- records

std::string record_of(const TIMER_STO_DATA_S& entry) {
    // Read in this order, and in the other at the load, the clocks never make a time earlier.
    const int64_t now_ms = plat_now_ms();
    // Turns steady time into wall time. With the steady clock at 5,000 ms and the wall clock at
    // 1,000,005,000 ms the offset is 1,000,000,000, and a finish at 65,000 is stored as second
    // 1,000,065.
    const int64_t offset_ms = uni_time_get_posix_ms() - now_ms;
    std::vector<std::string> elements;
    // The data goes in unquoted, so it must be JSON text itself; the load accepts only an object.
    for (const auto& [finish_ms, data] : entry.timers)
        elements.push_back("{\"time\":" + std::to_string((finish_ms + offset_ms) / 1000) +
                           (data.empty() ? "" : ",\"tm_msg\":" + data) + "}");
    return "{\"max_timer_num\":" + std::to_string(entry.max_timer_num) + ",\"data\":[" +
           uni_join(elements, ',') + "]}";
}

int rori_tm_sto_data_write(const STATE_S& st, const std::string& key,
                           const TIMER_STO_DATA_S& entry) {
    // A skipped write isn't lost: the load writes each set that has timers once it is done.
    if (st.loaded) return rcd_entry_kv_write(TM_STO_RCD_FILE, key, record_of(entry));
    PR_DEBUG("time not sync, key:%s do not write to flash", key.c_str());
    return OPRT_OK;
}

int rori_tm_sto_data_del(std::string_view key) {
    const int ret = rcd_entry_kv_delete(TM_STO_RCD_FILE, key);
    // A record that was never there counts as deleted.
    return ret == OPRT_NOT_FOUND ? OPRT_OK : ret;
}

// Adds the stored timers of a key to those that it has.
int merge_record(const std::string& key, const std::string& text, TIMER_STO_DATA_S& entry) {
    const JSON_PTR record = ctrl_parse(text);
    const cJSON* elements = json_find_array(record.get(), "data");
    const bool has_max = cJSON_IsNumber(cJSON_GetObjectItem(record.get(), "max_timer_num"));
    // The stored maximum must be there but isn't used; the one given when the key was created
    // holds. A record that fails here is deleted by the caller.
    if (!has_max || !elements) {
        const char* what = !record ? "json" : has_max ? "data" : "max_timer_num";
        PR_ERR("key:%s, %s parse fails %s", key.c_str(), what, uni_printable(text).c_str());
        return OPRT_BAD_JSON;
    }
    if (!elements->child) PR_DEBUG("key:%s, data_num is 0", key.c_str());

    const int64_t posix_ms = uni_time_get_posix_ms();
    // The way back to steady time, which may have started anew. With the steady clock at 2,000 and
    // the wall clock at 1,000,100,000, the offset is 1,000,098,000 and the stored second 1,000,065
    // becomes -33,000: 35 s overdue, so it is due at once.
    const int64_t offset_ms = posix_ms - plat_now_ms();  // an overdue one's time lies in the past
    // Timers added before the load are set aside and put back last, so that a full set of stored
    // ones can't push them out. With a maximum of 2, stored 10 and 20 and a younger 5, the result
    // is 5 and 20; the other order would lose the 5.
    auto younger = std::exchange(entry.timers, {});
    const cJSON* element = nullptr;
    cJSON_ArrayForEach(element, elements) {
        // A missing time reads as -1 and fails the range check. The upper bound keeps the
        // milliseconds far from an overflow.
        const double time = json_number(element, "time", -1);
        const cJSON* data = json_find_object(element, "tm_msg");
        if (time >= 0 && time <= UINT32_MAX && data)
            insert(entry, int64_t(time) * 1000 - offset_ms, json_text(data));
        else
            PR_ERR("key:%s, a stored timer lacks its time or its tm_msg", key.c_str());
    }
    for (auto& [finish_ms, data] : younger) insert(entry, finish_ms, std::move(data));
    return OPRT_OK;
}

int rori_tm_sto_data_read_all(STATE_S& st) {
    return rcd_encap_traversal_all_obj(TM_STO_RCD_FILE, [&](const auto& key, const auto& text) {
        const std::string shown = uni_printable(text);
        PR_DEBUG("get key:%s timer storage data: %s", uni_printable(key).c_str(), shown.c_str());
        const auto found = st.keys.find(key);
        // A key that nobody has created yet is treated like a broken record, and its timers are
        // lost.
        if (found != st.keys.end() && merge_record(key, text, found->second) == OPRT_OK) return;
        PR_ERR("parse key:%s timer storage data :%s fails", uni_printable(key).c_str(),
               shown.c_str());
        LOG_CALL(rori_tm_sto_data_del(key));
    });
}

void __tmm_load_rcd_cb() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // Later connects arm the load again, but it is done only once.
    if (st.loaded) return;
    if (uni_time_check_time_sync() != OPRT_OK) {
        // The waits grow by a second each time: 1, 2, 3, 4 and then always 5 s.
        st.load_wait_ms = std::min(st.load_wait_ms + LOAD_STEP_MS, LOAD_WAIT_MAX_MS);
        st.load_timer->within(int64_t(st.load_wait_ms));
        return;
    }
    LOG_CALL(rori_tm_sto_data_read_all(st));
    // Must come before the loop, or the writes in it would be skipped. They store the timers that
    // were added while the time was unknown.
    st.loaded = true;
    for (auto& [key, entry] : st.keys) {
        if (entry.timers.empty()) continue;
        LOG_CALL(rori_tm_sto_data_write(st, key, entry));
        wait_for_earliest(entry);
    }
}

// --- running

void __tm_msg_cb(const std::string& key) {
    PR_DEBUG("tm_msg_cb, key:%s", key.c_str());
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto found = st.keys.find(key);
    if (found == st.keys.end()) return;
    TIMER_STO_DATA_S& entry = found->second;

    const int64_t now_ms = plat_now_ms();
    std::vector<decltype(entry.timers)::node_type> due;
    // The entries are sorted, so the first that lies in the future ends the search.
    while (!entry.timers.empty() && entry.timers.begin()->first <= now_ms)
        due.push_back(entry.timers.extract(entry.timers.begin()));
    // Armed for the next one before the callbacks run, and also when nothing was due, as when the
    // earliest entry has since been dropped.
    wait_for_earliest(entry);
    if (due.empty()) return;
    // The due timers leave the record before their callbacks run, and the save below comes first
    // too, so a power cut during a callback doesn't run them twice.
    LOG_CALL(rori_tm_sto_data_write(st, key, entry));
    // A copy, because the key may be destroyed as soon as the lock is released.
    const TM_STO_CB callback = entry.tm_msg_cb;
    // The callback may add or destroy timers, which takes the same mutex and would deadlock if it
    // were still held.
    lock.unlock();

    LOG_CALL(rcd_db_save_all());
    // The second argument is how late the timer is, in milliseconds; it is large for one that
    // ended while the panel was off.
    for (const auto& timer : due) callback(timer.mapped(), now_ms - timer.key());
}

int __event_mqtt_conn_cb() {
    state().load_timer->within(LOAD_STEP_MS);
    return OPRT_OK;
}

void __reset_config(GW_RESET_TYPE_E) {
    PR_NOTICE("delete all db");
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // The keys stay with their callbacks, so new timers can be added after the reset. A QueueTimer
    // that is still armed finds its set empty and does nothing.
    for (auto& [key, entry] : st.keys) entry.timers.clear();
    LOG_CALL(rcd_encap_delete(TM_STO_RCD_FILE));
    LOG_CALL(rcd_encap_create(TM_STO_RCD_FILE));
}

}  // namespace

int rori_tm_sto_init() {
    STATE_S& st = state();
    if (st.load_timer) {
        PR_DEBUG("rori_tm_sto_init already inited.");
        return OPRT_OK;
    }
    // Filled by the second step and used by the third, which makes the load timer; the connect
    // handler needs that timer, so it is registered after it.
    GW_THRD_POOL_HDL load_hdl = nullptr;
    const STEP_S steps[] = {
        {"call __rcd_init() return ", [] { return rcd_encap_create(TM_STO_RCD_FILE); }},
        {"call gw_thread_pool_get() return ",
         [&] { return gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "tm_sto_data", load_hdl); }},
        {"call gw_thread_pool_cr_tm_msg_hand() return ",
         [&] { return st.load_timer.emplace(load_hdl, __tmm_load_rcd_cb).result(); }},
        {"call EVENT_MQTT_CON.listen() return ",
         [] { return EVENT_MQTT_CON.listen(TY_TM_STO_EVENT_DESC, __event_mqtt_conn_cb); }},
        {"call reset_listen() return ",
         [] { return reset_listen(TY_TM_STO_EVENT_DESC, __reset_config); }},
    };
    return run_steps(steps);
}

int rori_tm_sto_create_timer(std::string_view key, GW_THRD_POOL_HDL hdl, uint8_t max_timer_num,
                             TM_STO_CB tm_msg_cb) {
    if (key.empty() || !tm_msg_cb) return OPRT_INVALID_PARM;
    const std::string name(key);
    const std::lock_guard lock(state().mtx);
    // A key that exists keeps its first callback, queue and maximum, and its timers; the new
    // arguments are ignored.
    if (state().keys.contains(key)) {
        PR_TRACE("timer key:%s, already exist", name.c_str());
        return OPRT_OK;
    }
    PR_DEBUG("create timer key:%s, max_timer_num:%u", name.c_str(), max_timer_num);
    // The callback has its own copy of the name, as the caller's view may be gone when it runs.
    QueueTimer timer(hdl, [name] { __tm_msg_cb(name); });
    if (timer.result() != OPRT_OK) return timer.result();  // logged
    TIMER_STO_DATA_S entry = {.timer = std::move(timer),
                              .max_timer_num = max_timer_num ? max_timer_num : DEFAULT_TIMER_NUM,
                              .tm_msg_cb = std::move(tm_msg_cb)};
    state().keys.emplace(name, std::move(entry));
    return OPRT_OK;
}

int rori_tm_sto_destroy_timer(std::string_view key) {
    const std::lock_guard lock(state().mtx);
    state().keys.erase(std::string(key));  // its timer goes with it
    LOG_CALL(rori_tm_sto_data_del(key));
    return OPRT_OK;
}

// The key must have been created, else OPRT_NOT_FOUND. A record that can't be written is only
// logged: the timer still runs, but wouldn't outlast a restart.
int rori_tm_sto_insert_delay_timer(std::string_view key, int64_t delay_s, std::string data) {
    PR_DEBUG("insert delay timer key:%s, delay_time:%" PRId64, std::string(key).c_str(), delay_s);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto found = st.keys.find(key);
    if (found == st.keys.end()) return OPRT_NOT_FOUND;
    insert(found->second, plat_now_ms() + delay_s * 1000, std::move(data));
    wait_for_earliest(found->second);
    LOG_CALL(rori_tm_sto_data_write(st, found->first, found->second));
    lock.unlock();

    // Saved after the lock is released, so that other threads don't wait for the disk.
    LOG_CALL(rcd_db_save_all());
    return OPRT_OK;
}
