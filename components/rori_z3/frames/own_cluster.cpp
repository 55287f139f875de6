#include "rori_z3/frames/own_cluster.h"

#include <algorithm>
#include <map>
#include <utility>

#include "rori_z3/clusters.h"
#include "rori_z3/dp_record.h"
#include "rori_z3/frames/subscriber_sync.h"
#include "rori_z3/ids.h"
#include "rori_z3/payload_log.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/report/link_filter.h"
#include "runtime/plat_clock.h"
#include "runtime/types.h"
#include "svc_gw_base/rori_iot_api.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr uint8_t LAST_CMD = 97;

// With these the device tells its whole state.
constexpr bool is_sync(uint8_t cmd_id) {
    return cmd_id == 10 || cmd_id == 11;
}

// A number may be the energy since the last report, or the step of a knob: each one counts.
bool may_be_event(const DEV_IF_S& dev, const OBJ_DP_S& value) {
    const auto dp = rori_iot_get_dp_prop(dev.id, value.dpid);
    return dp && dp->desc.mode == DP_MODE_RO && value.type != PROP_VALUE;
}

// Some tell each event two or three times, such as the press of a button. What can also be
// commanded may have been commanded twice, and then whoever has done so waits for each report.
// Another number is another event, such as a knob's next step, which may be a word as well.
// Without numbers two of these look like one that is told again, for the radio's own count goes
// on in any case.
bool is_told_again(const DEV_IF_S& dev, const TY_APS_FRAME_S& frame, const Z3_DP_FRAME_S& dps,
                   std::optional<uint16_t> number) {
    constexpr int64_t SAME_EVENT_WITHIN_MS = 400;
    struct EVENT_S {
        std::vector<uint8_t> records;
        std::optional<uint16_t> number;
        int64_t at_ms;
    };
    static auto* last_of = new std::map<std::string, EVENT_S>;
    if (is_sync(frame.cmdId) || !dps.raws.empty() ||
        !std::ranges::all_of(dps.objects, [&](const auto& dp) { return may_be_event(dev, dp); }))
        return false;
    EVENT_S now = {frame.data, number, plat_now_ms()};
    EVENT_S& last = (*last_of)[dev.id];
    const bool is_same = last.records == now.records && last.number == now.number &&
                         now.at_ms - last.at_ms < SAME_EVENT_WITHIN_MS;
    last = std::move(now);
    return is_same;
}

int report_together(const DEV_IF_S& dev, std::span<const OBJ_DP_S> dps, uint8_t query_type) {
    const int ret = rori_z3_dev_report_obj_dp(dev.id, dps, query_type);
    if (ret != 0) PR_AT_LEVEL(dp_report_level(ret), "report_dev_dp_json_cycle op_ret:%d", ret);
    return ret;
}

int report_objects(const DEV_IF_S& dev, uint8_t cmd_id, std::span<const OBJ_DP_S> dps) {
    // A sleeper wakes because something has happened, or to answer us. After a power cut we
    // ask a button too, and nobody has pressed it.
    const bool is_answer = is_sync(cmd_id) && rori_z3_dev_dp_refreshes(dev.id);
    if (rori_z3_uddd_is_sleepy(dev.uddd) && !is_answer) {
        PR_DEBUG("Sleep dev %s is NONE_QUERY_TYPE.", dev.id.c_str());
        return report_together(dev, dps, NONE_QUERY_TYPE);
    }
    if (is_sync(cmd_id)) {
        PR_DEBUG("Z3 Data SYNC REPORT, %s is GATEWAY_QUERY_TYPE.", dev.id.c_str());
        return report_together(dev, dps, GATEWAY_QUERY_TYPE);
    }
    const int ret = rori_z3_link_filter_process(dev.id, dps);
    if (ret != 0) PR_AT_LEVEL(dp_report_level(ret), "rori_z3_link_filter_process op_ret:%d", ret);
    return ret;
}

}  // namespace

bool rori_com_pro_frame_check(const TY_APS_FRAME_S& frame) {
    if (frame.clusterId != Z3_CLUSTER_PRIVATE)
        PR_WARN("rori com pro drop cluster id: 0x%04x.", frame.clusterId);
    else if (frame.cmdType != Z3_CMD_CLUSTER)
        PR_WARN("rori com pro drop cmd type: 0x%x, no private cmd", frame.cmdType);
    else if (frame.cmdId > LAST_CMD)
        PR_WARN("rori com pro drop cmd: 0x%x.", frame.cmdId);
    else
        return true;
    return false;
}

int rori_z3_com_pro_recv(const TY_APS_FRAME_S& frame, std::string_view dev_id,
                         std::optional<uint16_t> number) {
    if (!rori_com_pro_frame_check(frame)) return OPRT_COM_ERROR;
    rori_z3_print_payload(dev_id, frame.data, "buffer");
    Z3_DP_FRAME_S dps;
    if (const int ret = rori_z3_dp_frame_decode(frame.data, dps)) return ret;
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    if (is_sync(frame.cmdId) && !rori_z3_uddd_is_sleepy(dev->uddd))
        rori_z3_dev_dp_refresh_end(dev_id);

    if (is_told_again(*dev, frame, dps, number)) {
        PR_DEBUG("%s has told this just now.", dev->id.c_str());
        return 0;
    }

    int first_failure = 0;
    for (const Z3_DP_RECORD_S& raw : dps.raws) {
        const int ret = rori_z3_dev_report_raw_dp(dev_id, raw.dpid, raw.value);
        if (ret != 0) PR_AT_LEVEL(dp_report_level(ret), "report_dev_dp_raw_sync op_ret:%d", ret);
        if (first_failure == 0) first_failure = ret;
    }
    if (dps.objects.empty()) return first_failure;
    const int ret = report_objects(*dev, frame.cmdId, dps.objects);
    rori_z3_dp_sync_to_subscriber(dev_id, dps.objects);
    return first_failure != 0 ? first_failure : ret;
}
