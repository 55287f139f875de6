#include "master/src/own_data_points.h"

#include <vector>

#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_report.h"

GW_DP_CBS_S OwnDataPoints::callbacks() {
    return {.obj_cmd_cb = set, .raw_cmd_cb = set_raw, .dp_query_cb = query};
}

void OwnDataPoints::set(const SF_OBJ_CMD_S& cmd) {
    // Also values that are no news: the phone waits for each one that it has set.
    // Not as the answer to a query, which would run no rule.
    const int ret =
        ty_dp_report({.dps = cmd.dps.data(), .cnt = uint32_t(cmd.dps.size())}, {.force = true});
    if (ret != 0) PR_WARN("report of %zu own data points: %d", cmd.dps.size(), ret);
}

void OwnDataPoints::set_raw(const SF_RAW_CMD_S& cmd) {
    constexpr uint32_t TIMEOUT_S = 5;
    // Waits for the cloud, so not on the queue of the commands.
    (void)tal_workq_schedule(WORKQ_SYSTEM, [cmd] {
        const int ret = dev_report_dp_raw_sync({}, cmd.dpid, cmd.data, TIMEOUT_S, true);
        if (ret != 0) PR_WARN("report of own data point %u: %d", unsigned(cmd.dpid), ret);
    });
}

void OwnDataPoints::query(const SF_DP_QUERY_S& query) {
    const auto gateway = get_dev_cntl({});
    if (!gateway) return;
    std::vector<uint8_t> asked = query.dpid;
    if (asked.empty())
        for (const auto& dp : gateway->dps) asked.push_back(dp.dp_desc.id);

    std::vector<OBJ_DP_S> known;
    for (const uint8_t dpid : asked)
        if (OBJ_DP_S dp; get_dev_dp_value({}, dpid, dp) == 0) known.push_back(std::move(dp));
    if (!known.empty()) (void)dev_report_dp_query_async({}, known);  // logs its failures
}
