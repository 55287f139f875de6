#include "smart_frame/dp_late.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "runtime/queue_timer.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_value.h"

namespace {

using LATE = std::map<std::string, DP_SET, std::less<>>;  // by device

void report_all();

struct STATE_S {
    QueueTimer timer{tal_workq_get_handle(WORKQ_HIGHPRI), report_all};

    std::mutex mtx;  // guards what is late
    LATE late;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::vector<OBJ_DP_S> values_of(DEV_CNTL_S& dev, const DP_SET& dpids) {
    std::vector<OBJ_DP_S> values;
    const std::lock_guard lock(dev.mtx);
    for (const DP_CNTL_S& dp : dev.dps)
        if (dpids[dp.dp_desc.id] && dp.pv_stat == PV_LOCAL)
            dp_value_load(dp, dp.prop, values.emplace_back());
    return values;
}

// Those whose own rule still holds come back by dp_late_add.
void report_all() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const LATE late = std::exchange(st.late, {});
    lock.unlock();
    for (const auto& [dev_id, dpids] : late) {
        const auto dev = get_dev_cntl(dev_id);
        const std::vector<OBJ_DP_S> values = dev ? values_of(*dev, dpids) : std::vector<OBJ_DP_S>();
        if (values.empty()) continue;
        SF_DP_REPT_S report;
        report.dev_id = dev_id;
        report.dps = values.data();
        report.cnt = uint32_t(values.size());
        // Without the cloud they wait for the DP sync.
        (void)ty_dp_report(report, {.only_late = true, .is_repeat = true});
    }
}

}  // namespace

void dp_late_add(std::string_view dev_id, uint8_t dpid, uint32_t wait_s, uint32_t period_s) {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        st.late[std::string(dev_id)].set(dpid);
    }
    st.timer.within(int64_t{std::clamp(wait_s, 1u, std::max(period_s, 1u))} * 1000);
}
