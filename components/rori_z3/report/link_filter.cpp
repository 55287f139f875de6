/*
 * Sorts device values into mere state, which is sent on as a gateway query, and news, which is
 * sent as a plain report. rori_z3_dev_dp_refresh_add notes that a device was asked, and
 * rori_z3_link_filter_process then treats the first value of each DP as the answer and later ones
 * as news. Unasked values count as state only if the gateway didn't know them. All this works only
 * while the filter is on, which depends on the timeout and three end times. The mutex is released
 * before anything is reported, because reporting may ask for the filter again.
 */
#include "rori_z3/report/link_filter.h"

#include <algorithm>
#include <bitset>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "gw_cntl/dev_if.h"
#include "rori_z3/needs/dp_cache.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/plat_clock.h"
#include "smart_frame/dp_model.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr uint16_t DEFAULT_TIMEOUT_S = 30;
constexpr int64_t QUERY_MS = 30000;
constexpr int64_t HOLD_MS = 10000;

using DP_IDS = std::bitset<256>;

struct QUERY_S {
    // The time of the latest question: asking again starts the 30 s anew but keeps `told`.
    int64_t asked_ms = 0;
    DP_IDS told;  // since it was first asked
};

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::optional<uint16_t> timeout_s;
    // The highest value keeps the filter on until filterlink_disable_init sets a real end. The
    // lowest value in the other two times means that they aren't in use.
    int64_t start_until_ms = INT64_MAX;
    int64_t rejoin_until_ms = INT64_MIN;
    bool follows_queries = false;  // those after the start decide when it ends
    int64_t held_until_ms = INT64_MIN;
    // Serves only to log the end of the filter once.
    bool was_on = true;
    std::map<std::string, QUERY_S, std::less<>> queries;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// The caller holds the mutex. The two special timeouts outrank the clock; otherwise the latest of
// the three ends counts. An unset timeout equals neither of them, so the times decide.
bool is_on(const STATE_S& st) {
    if (st.timeout_s == FILTERLINK_NEVER) return false;
    if (st.timeout_s == FILTERLINK_FOREVER) return true;
    return plat_now_ms() < std::max({st.start_until_ms, st.rejoin_until_ms, st.held_until_ms});
}

bool is_over(const QUERY_S& query, int64_t now_ms) {
    return now_ms - query.asked_ms >= QUERY_MS;
}

// Notes these DPs as told, and gives those that were before. None: it wasn't asked.
std::optional<DP_IDS> note_told(std::string_view dev_id, std::span<const OBJ_DP_S> dps) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.queries.find(dev_id);
    if (it == st.queries.end() || is_over(it->second, plat_now_ms())) return std::nullopt;
    // Copied before the loop marks the new DPs, or each of them would look like a repeat to
    // report_asked.
    const DP_IDS before = it->second.told;
    for (const OBJ_DP_S& dp : dps) it->second.told.set(dp.dpid);
    return before;
}

uint8_t query_type_of(bool is_state) {
    return is_state && filterlink_is_enabled() ? GATEWAY_QUERY_TYPE : NONE_QUERY_TYPE;
}

// `told` is a copy that grows along the way, so a DP that occurs twice in one frame is an answer
// first and news after that. With DP 2 told before and the filter on, DPs 1, 1, 2 go out as
// gateway, none, none. Each is reported alone, and a failure doesn't stop the rest.
void report_asked(const std::string& dev_id, std::span<const OBJ_DP_S> dps, DP_IDS told) {
    for (const OBJ_DP_S& dp : dps) {
        const bool is_first = !told[dp.dpid];
        told.set(dp.dpid);
        if (is_first) PR_DEBUG("%s not found dpid:%d.", dev_id.c_str(), dp.dpid);
        if (const int ret = rori_z3_dev_report_obj_dp(dev_id, {&dp, 1}, query_type_of(is_first)))
            PR_AT_LEVEL(dp_report_level(ret), "report_dev_dp_json_cycle op_ret:%d", ret);
    }
}

void report_unasked(std::string_view dev_id, const OBJ_DP_S& dp) {
    // Without a record for the DP the value goes to the cache hook, if there is one, and not to
    // the engine.
    const std::shared_ptr<DP_CNTL_S> cntl = sf_find_dp_cntl(dev_id, dp.dpid);
    if (!cntl) {
        PR_ERR("dpid:%d not find", dp.dpid);
        if (const auto& keep = zigbee_subdev_dp_cache_get_ops().obj_dp_add_nocntl)
            (void)keep(dev_id, {&dp, 1}, query_type_of(true));  // nothing else can be done
        return;
    }
    const bool is_unknown = cntl->pv_stat == PV_NONE;
    if (is_unknown) PR_DEBUG("dpid:%d is invaild.-->sync.", dp.dpid);
    if (const int ret = rori_z3_dev_report_obj_dp(dev_id, {&dp, 1}, query_type_of(is_unknown)))
        PR_AT_LEVEL(dp_report_level(ret), "report_dev_dp_json_cycle op_ret:%d, dpid: %d", ret,
                    dp.dpid);
}

}  // namespace

int filterlink_set_timeouts(uint16_t seconds) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const std::optional<uint16_t> before = st.timeout_s;
    // The first call wins; later ones change nothing and get an error.
    if (!before) st.timeout_s = seconds;
    lock.unlock();
    if (before) {
        PR_ERR("filterlink timeouts already set, timeouts:%ds", *before);
        return OPRT_COM_ERROR;
    }
    PR_NOTICE("set filterlink timeouts:%ds success", seconds);
    return 0;
}

int filterlink_disable_init() {
    const bool is_default = filterlink_set_timeouts(DEFAULT_TIMEOUT_S) == 0;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // `timeout_s` surely has a value here, set just now or earlier. Only with the default one may
    // queries move the end of the start.
    st.start_until_ms = plat_now_ms() + int64_t{*st.timeout_s} * 1000;
    st.follows_queries = is_default;
    return 0;
}

bool filterlink_is_enabled() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool on = is_on(st);
    // True just on the first call after the filter went off, so the notice isn't repeated with
    // each value.
    const bool has_ended = std::exchange(st.was_on, on) && !on;
    lock.unlock();
    if (has_ended) PR_NOTICE("filterlink enable timeout, disable filterlink");
    return on;
}

void filterlink_hold() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // Each call moves the end to 10 s from now. A hold 28 s into a start of 30 s keeps the filter
    // on until 38 s.
    if (st.follows_queries) st.held_until_ms = plat_now_ms() + HOLD_MS;
}

void filterlink_release(int64_t after_ms) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // Sets a new end, earlier or later than the old one, but only while the filter is on, so one
    // that has run out isn't revived. is_on also looks at the hold, which is why that is cleared
    // afterwards. Later holds and releases then have no effect on the start.
    if (st.follows_queries && is_on(st)) st.start_until_ms = plat_now_ms() + after_ms;
    st.follows_queries = false;
    st.held_until_ms = INT64_MIN;
}

void filterlink_extend(int64_t for_ms) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // The later end stays, so a short extension can't cut a longer one.
    st.rejoin_until_ms = std::max(st.rejoin_until_ms, plat_now_ms() + for_ms);
}

int rori_z3_dev_dp_refresh_add(const EUI64& eui64) {
    const std::string id = zb_eui64_text(eui64);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const int64_t now = plat_now_ms();
    // The ids are collected first, since erasing inside the loop would invalidate its iterator;
    // they also serve for the log once the mutex is free.
    std::vector<std::string> over;
    for (const auto& [other, query] : st.queries)
        if (is_over(query, now)) over.push_back(other);
    for (const std::string& other : over) st.queries.erase(other);
    const bool is_new = !st.queries.contains(id);
    // If this device's own query had run out, it was erased above and starts here with an empty
    // `told`. One still running keeps its DPs.
    st.queries[id].asked_ms = now;
    lock.unlock();

    for (const std::string& other : over) PR_DEBUG("%s query over time, delete it.", other.c_str());
    if (is_new) PR_DEBUG("map not found dev_id:%s.", id.c_str());
    return 0;
}

bool rori_z3_dev_dp_refreshes(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.queries.find(dev_id);
    return it != st.queries.end() && !is_over(it->second, plat_now_ms());
}

void rori_z3_dev_dp_refresh_end(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // From now on the device's values are treated as unasked.
    st.queries.erase(std::string(dev_id));
}

int rori_z3_link_filter_process(std::string_view dev_id, std::span<const OBJ_DP_S> dps) {
    if (dev_id.empty()) return OPRT_INVALID_PARM;
    const std::string id(dev_id);
    if (const std::optional<DP_IDS> told = note_told(id, dps)) {
        PR_DEBUG("%s during LINK_FILTER_QUERY.", id.c_str());
        report_asked(id, dps, *told);
        return 0;
    }
    PR_DEBUG("%s not during LINK_FILTER_QUERY.", id.c_str());
    // A sleeper that wasn't asked has its whole frame sent as one plain report, even for DPs whose
    // value was unknown.
    if (const DEV_IF_PTR dev = rori_iot_get_dev_if(id); dev && rori_z3_uddd_is_sleepy(dev->uddd)) {
        const int ret = rori_z3_dev_report_obj_dp(id, dps, NONE_QUERY_TYPE);
        if (ret != 0) PR_AT_LEVEL(dp_report_level(ret), "report_dev_dp_json_cycle op_ret:%d", ret);
        return ret;
    }
    // Failures of single DPs are logged inside and don't show in the result.
    for (const OBJ_DP_S& dp : dps) report_unasked(id, dp);
    return 0;
}
