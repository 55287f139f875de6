// What the files of the heartbeat share.
#pragma once

#include <cstdint>
#include <mutex>

#include "runtime/json_ptr.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/subdev_events.h"

struct HB_STATE_S {
    // Guards everything below and `hb` of each node. A leaf: not even the
    // registry is asked with it held.
    std::mutex mtx;
    SUBDEV_HB_QUERY_CB query;
    uint32_t min_interval_ms = 0;
    bool configured = false;
    bool paused = false;
    bool started = true;  // false: nobody was asked yet, so all read online
    SUBDEV_ONLINE_CB notify;
    SUBDEV_HB_ENGR_CBS_S engr;
    uint32_t rept_seq = 0;  // of the last report to the cloud
    bool busy = false;      // that one is in flight
};
HB_STATE_S& hb_state();

// An answer to the last question may take so long.
constexpr int64_t HB_GRACE_MS = 2000;
// Ids in each of the two lists of a report.
constexpr size_t HB_REPORT_MAX = 15;

// --- with the lock held

// Whether that is news, which is to be collected then.
bool hb_change(SUBDEV_HB_S& hb, bool online);
// Takes a device offline whose questions have run out; whether it did.
bool hb_give_up(SUBDEV_HB_S& hb, int64_t now_ms);

// --- without it

void hb_collect_soon();
void hb_low_power_store_soon();
// Gives each bound device its state after a start, and has it reported.
void hb_first_states();

JSON_PTR hb_lists_json(const SUBDEV_ONLINE_S& ids);  // {"online":[...],"offline":[...]}
