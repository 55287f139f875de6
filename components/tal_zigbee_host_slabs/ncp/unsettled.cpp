/*
 * Keeps an age-ordered list of devices, copies it to disk, and runs three timers on it. While the
 * gateway runs, a device enters the list through note() and leaves it through unsettled_forget(),
 * unless the whole list is cleared; both ask for a save, which the writer event does a little
 * later for all changes together. An announced device is forgotten after a delay, and one that is
 * cut off is searched for, one broadcast at a time, while the network is open.
 */
#include "tal_zigbee_host_slabs/ncp/unsettled.h"

#include <algorithm>
#include <set>
#include <utility>
#include <vector>

#include "platform/zigbee/device_table.h"
#include "platform/zigbee/events.h"
#include "platform/zigbee/zdo.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/permit_status.h"

namespace {

constexpr size_t DEVICES_MAX = 200;
constexpr int64_t SAVE_MS = 100;     // most leave before that when they are told to
constexpr int64_t SEARCH_MS = 1000;  // each is a broadcast, and a network bears few of them
constexpr int64_t ON_DISK_MS = 5000;

using DEVICES = std::vector<UNSETTLED_S>;

void save();
void search_next();
void forget_announced();

// A device in `cut_off` is also in `devices`, with `removed` false; unsettled_forget keeps this
// true by dropping both. `saved` is what the disk took last, so an unchanged list is not written
// again.
struct STATE_S {
    DEVICES devices, saved;   // oldest first
    std::set<EUI64> cut_off;  // of those that have joined
    std::vector<EUI64> sought;
    std::vector<std::pair<EUI64, int64_t>> announced;  // with the time to forget it, earliest first
    ZB_EVENT_S writer{save}, searcher{search_next}, forgetter{forget_announced};
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void save() {
    STATE_S& st = state();
    // unsettled_clear calls this directly, so a save may still be pending.
    zb_event_stop(st.writer);
    if (st.devices == st.saved) return;
    const int ret = zb_call(host_operate_cbs().unsettled_save, st.devices);
    if (ret == 0)
        st.saved = st.devices;
    else
        PR_ERR("the unsettled devices are not saved: %d", ret);  // the next change tries again
}

void save_soon() {
    // A pending save is not put off by further changes, so a steady stream of them can't delay it
    // for ever.
    if (!state().writer.due_ms) zb_event_start(state().writer, SAVE_MS);
}

void note(const UNSETTLED_S& device) {
    // Forgetting first avoids a duplicate, moves the device to the young end, and frees its own
    // place, so that a full list loses no other device.
    unsettled_forget(device.eui64);
    DEVICES& devices = state().devices;
    // The address is copied because unsettled_forget takes a reference, and erasing would move
    // another record under it.
    if (devices.size() == DEVICES_MAX) unsettled_forget(EUI64(devices.front().eui64));
    devices.push_back(device);
    save_soon();
}

void forget_announced() {
    STATE_S& st = state();
    while (!st.announced.empty()) {
        // A copy, since unsettled_forget erases this entry. If A is announced at 0 ms and B at
        // 3000, the run at 5000 forgets A and starts the event again with 2000 ms for B.
        const auto [eui64, due_ms] = st.announced.front();
        const int64_t left_ms = due_ms - plat_now_ms();
        if (left_ms > 0) return zb_event_start(st.forgetter, left_ms);
        unsettled_forget(eui64);
    }
}

void search_next() {
    STATE_S& st = state();
    if (z3_slabs_GetPermitNetStatus() == Z3_PERMIT_CLOSED) st.sought.clear();
    std::erase_if(st.sought, [](const EUI64& eui64) { return !unsettled_is_cut_off(eui64); });
    if (st.sought.empty()) return;
    PR_NOTICE("%s has joined and is not in the home, will search",
              zb_eui64_text(st.sought.back()).c_str());
    // A search that could not be sent stays in the queue and is tried again a second later.
    if (emberAfFindNodeId(st.sought.back()) == ZB_OK) st.sought.pop_back();
    zb_event_start(st.searcher, SEARCH_MS);
}

}  // namespace

void unsettled_load() {
    STATE_S& st = state();
    st.devices = st.saved = zb_call(host_operate_cbs().unsettled_load);
    // No interview survives a restart, so each device that was not removed counts as cut off.
    for (const UNSETTLED_S& device : st.devices)
        if (!device.removed) st.cut_off.insert(device.eui64);
}

void unsettled_clear() {
    // `sought` and `announced` may keep old entries: search_next drops those that are not cut off,
    // and forgetting an unlisted device does not touch the list.
    state().devices.clear();
    state().cut_off.clear();
    save();  // the gateway may be about to restart
}

void unsettled_joins(const EUI64& eui64) {
    note({eui64, false});
}

void unsettled_removed(const EUI64& eui64) {
    if (!unsettled_is_removed(eui64)) note({eui64, true});  // some don't obey, and speak often
}

void unsettled_announced(const EUI64& eui64) {
    const bool is_refused = z3_slabs_GetPermitNetStatus() == Z3_PERMIT_CLOSED &&
                            !zb_call(host_report_cbs().whitelist_check, eui64);
    if (is_refused) return unsettled_cut_off(eui64);
    STATE_S& st = state();
    st.announced.emplace_back(eui64, plat_now_ms() + ON_DISK_MS);
    if (!st.forgetter.due_ms) zb_event_start(st.forgetter, ON_DISK_MS);
}

void unsettled_forget(const EUI64& eui64) {
    STATE_S& st = state();
    st.cut_off.erase(eui64);
    std::erase_if(st.announced, [&](const auto& device) { return device.first == eui64; });
    if (std::erase_if(st.devices, [&](const auto& device) { return device.eui64 == eui64; }))
        save_soon();
}

bool unsettled_is_removed(const EUI64& eui64) {
    return std::ranges::count(state().devices, UNSETTLED_S{eui64, true}) != 0;
}

void unsettled_cut_off(const EUI64& eui64) {
    if (std::ranges::count(state().devices, UNSETTLED_S{eui64, false}))
        state().cut_off.insert(eui64);
}

void unsettled_left_over(const EUI64& eui64) {
    if (!zb_device_by_eui64(eui64)) return;  // these are its last words: it was told to leave
    if (unsettled_is_removed(eui64) || unsettled_is_cut_off(eui64)) return;  // it speaks often
    // The order matters: joining puts the device on the list and clears its mark, and
    // unsettled_cut_off marks only what is listed.
    unsettled_joins(eui64);
    unsettled_cut_off(eui64);
}

bool unsettled_is_cut_off(const EUI64& eui64) {
    return state().cut_off.contains(eui64);
}

void unsettled_search() {
    STATE_S& st = state();
    // A search that is already running goes on with the new queue, at its old pace.
    st.sought.assign(st.cut_off.begin(), st.cut_off.end());
    if (!st.sought.empty() && !st.searcher.due_ms) zb_event_start(st.searcher, SEARCH_MS);
}
