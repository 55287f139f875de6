#include "rori_z3/join/rounds.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <utility>

#include "rori_z3/command/status_query.h"
#include "rori_z3/command/window.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/report/link_filter.h"
#include "rori_z3/z3_work.h"
#include "runtime/tal_log.h"
#include "scene_linkage/run/dp_detect.h"
#include "subdev/mirror/mirror_table.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr int64_t QUERY_TICK_MS = 1000;
constexpr int64_t LINK_FILTER_TAIL_MS = 3000;
constexpr int64_t BROADCAST_AFTER_MS = 8000;
constexpr int64_t PACE_TICK_MS = 10'000;
constexpr unsigned PACE_BURST = 3;
constexpr unsigned PACE_PERIOD_TICKS = 2160;
constexpr unsigned PACE_IDLE_TICKS = 17;  // after the last join

void rori_z3_query_tick_cb();
void rori_z3_query_broadcast_cb();
void rori_z3_query_sleepy_cb();
void rori_z3_report_ctr_pace_cb();

struct PACE_S {
    bool join_seen = false;  // since the last tick
    bool join_pending = false;
    unsigned idle = 0;
    unsigned period = 0;
    unsigned burst = 0;
};

struct STATE_S {
    std::mutex mtx;                             // guards the next three
    std::string awaited;                        // the device that was asked last, until it answers
    std::set<std::string, std::less<>> missed;  // those that have not
    PACE_S pace;

    // Only on "z3_work", once the first query is due.
    std::deque<std::string> to_ask;
    SUBDEV_ITER_S sleepers;
    Z3Timer query_tick{rori_z3_query_tick_cb};
    Z3Timer query_broadcast{rori_z3_query_broadcast_cb};
    Z3Timer query_sleepy{rori_z3_query_sleepy_cb};
    Z3Timer pace_tick{rori_z3_report_ctr_pace_cb};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the status queries after the start

// A press runs no rule and moves no follower until the device has told its state. So those
// come first for whose presses anybody waits: a large home takes minutes.
std::deque<std::string> in_order_of_need() {
    std::deque<std::string> ids;
    (void)subdev_core_dev_if_traversal([&](const DEV_IF_S& dev) {  // it ends with 0
        if (dev.tp == DEV_TYPE_ZIGBEE && !rori_z3_uddd_is_sleepy(dev.uddd)) ids.push_back(dev.id);
        return 0;
    });
    const auto followed = mirror_table_get();
    std::ranges::stable_partition(ids, [&](const std::string& id) {
        return scene_linkage_dp_is_watched(id) || followed->contains(id);
    });
    return ids;
}

// The next one that is still in the home.
DEV_IF_PTR next_to_ask(std::deque<std::string>& ids) {
    DEV_IF_PTR dev;
    while (!dev && !ids.empty()) {
        dev = rori_iot_get_dev_if(ids.front());
        ids.pop_front();
    }
    return dev;
}

void rori_z3_query_tick_cb() {
    STATE_S& st = state();
    if (const auto& tick = rori_reliable_trd_get_ops().tick) tick();
    const DEV_IF_PTR dev = next_to_ask(st.to_ask);
    std::unique_lock lock(st.mtx);
    if (!st.awaited.empty()) st.missed.insert(st.awaited);
    st.awaited = dev ? dev->id : "";
    if (dev)
        st.query_tick.start(QUERY_TICK_MS);
    else
        st.query_tick.stop();  // a late answer may have started it
    lock.unlock();

    if (dev) {
        filterlink_hold();
        PR_DEBUG("%s start query.", dev->id.c_str());
        return (void)rori_z3_query_state(*dev);
    }
    PR_DEBUG("query finish, start close filterlink timer");
    filterlink_release(LINK_FILTER_TAIL_MS);
    st.query_broadcast.start(BROADCAST_AFTER_MS);
}

void rori_z3_query_broadcast_cb() {
    (void)rori_z3_version_broadcast_read();  // the heartbeat asks whoever has missed it
    state().query_sleepy.start(QUERY_TICK_MS);
}

// Thermometers and the simplest alarm sensors tell their state unasked.
bool is_sleeper_to_ask(const DEV_IF_S& dev) {
    if (dev.tp != DEV_TYPE_ZIGBEE || !rori_z3_uddd_is_sleepy(dev.uddd)) return false;
    if (rori_z3_uddd_is_ty_pro(dev.uddd)) return true;
    const uint8_t category = rori_z3_uddd_category(dev.uddd);
    const uint8_t subtype = rori_z3_uddd_subtype(dev.uddd);
    if (category == Z3_CAT_IAS_ZONE) return subtype != 0 && subtype != 1 && subtype != 3;
    return category != Z3_CAT_TEMPERATURE;
}

// One device a run, so that other work gets its turn in between.
void rori_z3_query_sleepy_cb() {
    STATE_S& st = state();
    while (const DEV_IF_PTR dev = rori_iot_dev_if_traversal(st.sleepers)) {
        if (!is_sleeper_to_ask(*dev)) continue;
        (void)rori_z3_query_state(*dev);
        return st.query_sleepy.start(0);
    }
}

// --- the broadcast that tells devices how to report

// Whether it goes out at this tick.
bool pace_advance(PACE_S& pace) {
    if (std::exchange(pace.join_seen, false))
        pace.idle = 0;
    else if (pace.join_pending)
        ++pace.idle;

    const bool is_due = pace.period == 0;
    if (is_due) pace.join_pending = false;
    if (is_due && ++pace.burst < PACE_BURST) return true;
    pace.burst = 0;
    if (++pace.period > PACE_PERIOD_TICKS || pace.idle > PACE_IDLE_TICKS)
        pace.period = pace.idle = 0;
    return is_due;
}

void rori_z3_report_ctr_pace_cb() {
    STATE_S& st = state();
    st.pace_tick.start(PACE_TICK_MS);
    if (rori_z3_permit_is_open() || rori_z3_get_is_ug() || rori_iot_get_subdev_num() == 0) return;
    std::unique_lock lock(st.mtx);
    const bool is_due = pace_advance(st.pace);
    lock.unlock();
    if (is_due) (void)rori_z3_sub_report_ctr({}, false);  // it goes out three times
}

}  // namespace

void rori_z3_rounds_start() {
    STATE_S& st = state();
    st.to_ask = in_order_of_need();
    st.pace_tick.start(PACE_TICK_MS);
    st.query_tick.start(QUERY_TICK_MS);
}

int rori_z3_query_state(const DEV_IF_S& dev) {
    // Of a device without a category only its translation file knows how to ask.
    if (dev.uddd == 0 && rori_z3_lua_status_query(dev.id) == 0) return 0;
    const int ret = rori_Z3_GetDevStatusPro_process(dev.id, dev.uddd);
    if (ret < 0) PR_ERR("rori_Z3_GetDevStatusPro_process err:%d", ret);
    return ret;
}

void rori_z3_query_init_data_ok(std::string_view dev_id) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.awaited.empty() || st.awaited != dev_id) return;
    const std::string id = std::exchange(st.awaited, {});
    st.query_tick.start(0);
    lock.unlock();
    PR_DEBUG("Dev:%s init data ok.", id.c_str());
}

bool rori_z3_query_found(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto missed = st.missed.find(dev_id);
    if (missed == st.missed.end()) return st.awaited == dev_id;
    st.missed.erase(missed);
    return true;
}

void rori_z3_report_ctr_note_join() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.pace.join_seen = st.pace.join_pending = true;
}
