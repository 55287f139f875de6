/*
 * Passes the values of Zigbee devices on to the data point engine and shows them to the hooks on
 * the way. Object and raw values both take two steps: the first offers the value to the cache if
 * the gateway has no record of the device, the second calls the local hooks and hands the value to
 * the engine. For object values the query type picks the engine call. Values that come out of the
 * cache enter at the second step, so they aren't stored again.
 */
#include "rori_z3/report/dp_report.h"

#include <atomic>

#include "rori_z3/hooks/local_control.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/needs/dp_cache.h"
#include "rori_z3/report/link_filter.h"
#include "runtime/bytes.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_report.h"

namespace {

std::atomic<int> is_started = 0;

// The cloud may have told an older value already, for a rule that asks for it.
int report_stored(std::string_view dev_id, std::span<const OBJ_DP_S> dps) {
    constexpr uint8_t SYNC = 2;
    const SF_DP_REPT_S report = {
        .dev_id = dev_id, .dps = dps.data(), .cnt = uint32_t(dps.size()), .form = SYNC};
    const int ret = ty_dp_report(report, {.only_unheard = true, .is_repeat = true});
    return ret == DP_NO_CHANNEL ? 0 : ret;  // the cloud gets it later
}

}  // namespace

int rori_z3_set_started(int started) {
    return is_started = started;
}

int rori_z3_is_started() {
    return is_started;
}

// Here and below, no result of a hook may keep a value from the engine.
int rori_z3_dev_report_obj_dp(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                              uint8_t query_type, bool first_dp) {
    const auto& keep = zigbee_subdev_dp_cache_get_ops().obj_dp_add;
    if (keep && !get_dev_cntl(dev_id)) (void)keep(dev_id, dps, query_type);
    return rori_z3_dev_report_dp_filter(dev_id, dps, query_type, first_dp);
}

int rori_z3_dev_report_dp_filter(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                                 uint8_t query_type, bool first_dp) {
    // Stored values branch off before the hooks, so the application and local control don't see an
    // old value as fresh news.
    if (query_type == STORED_QUERY_TYPE) return report_stored(dev_id, dps);
    if (const auto& hook = rori_reliable_trd_get_ops().obj_report) hook(dev_id, dps);
    (void)rori_zigbee_lc_dp_obj_report(dev_id, dps);

    // Stands before the query types, so while the filter is on, a first value is sent by force
    // even if the gateway asked for it. filterlink_is_enabled takes the link filter's mutex, so a
    // caller must not hold that.
    if (first_dp && filterlink_is_enabled()) {
        PR_DEBUG("%s filter link first dp report.", std::string(dev_id).c_str());
        return dev_report_dp_json_async_force(dev_id, dps);
    }
    if (query_type == GATEWAY_QUERY_TYPE) return dev_report_dp_json_async_type2(dev_id, dps);
    if (query_type == CLOUD_QUERY_TYPE) return dev_report_dp_json_async_force(dev_id, dps);
    return dev_report_dp_json_async(dev_id, dps);
}

int rori_z3_dev_report_raw_dp(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> data,
                              uint32_t timeout_s) {
    const auto& keep = zigbee_subdev_dp_cache_get_ops().raw_dp_add;
    if (keep && !get_dev_cntl(dev_id)) (void)keep(dev_id, dpid, data, timeout_s);
    return rori_z3_report_raw_dp(dev_id, dpid, data, timeout_s);
}

int rori_z3_report_raw_dp(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> data,
                          uint32_t timeout_s) {
    (void)rori_zigbee_lc_dp_raw_report(dev_id, dpid, data);

    // All devices' frames stand behind this one, and a raw value is never sent again.
    DP_REPT_OPT_S opt = {.wait = false};
    // With 0 the default timeout of DP_REPT_OPT_S stays in place.
    if (timeout_s != 0) opt.timeout_s = timeout_s;
    return ty_dp_report(
        {.type = T_RAW_REPT, .dev_id = dev_id, .raw_dpid = dpid, .raw_data = text_of(data)}, opt);
}
