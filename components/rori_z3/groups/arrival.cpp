#include "rori_z3/groups/arrival.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>

#include "rori_z3/ids.h"
#include "runtime/plat_clock.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_value.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr int64_t STILL_MS = 15'000;  // some report their way in few steps
constexpr int64_t LONGEST_MS = 60'000;

bool is_covering(const std::string& dev_id) {
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    return dev && rori_z3_uddd_category(dev->uddd) == Z3_CAT_COVERING;
}

// Lamps round a brightness a little. Their colours are texts, which come back in other words.
bool is_reached(const DP_CNTL_S& dp, const OBJ_DP_S& goal) {
    if (dp.pv_stat == PV_NONE || goal.type == PROP_STR) return true;
    if (goal.type != PROP_VALUE) return dp_value_equal(dp.prop, goal);
    const int64_t off = std::abs(int64_t{dp.prop.prop_value.value} - dp_number(goal));
    return off * 200 <= int64_t{dp.schema->max} - dp.schema->min;
}

}  // namespace

Z3_WAY_S rori_z3_way_begin(const std::string& dev_id, std::span<const OBJ_DP_S> goals) {
    const auto dev = get_dev_cntl(dev_id);
    return {dev_id, {goals.begin(), goals.end()}, dev ? dev->orders.load() : 0, plat_now_ms()};
}

Z3_ARRIVAL_E rori_z3_way_look(const Z3_WAY_S& way) {
    const auto dev = get_dev_cntl(way.dev_id);
    if (!dev || dev->orders != way.orders) return Z3_ARRIVAL_E::over;
    const bool tells_too_early = is_covering(way.dev_id);  // "close", as soon as it begins to
    const auto is_done = [&](const OBJ_DP_S& goal) {
        const DP_CNTL_S* dp = dev->find(goal.dpid);
        return !dp || (is_reached(*dp, goal) && !(tells_too_early && goal.type == PROP_ENUM));
    };

    const int64_t now_ms = plat_now_ms();
    const std::lock_guard lock(dev->mtx);
    int64_t told_ms = 0;
    for (const DP_CNTL_S& dp : dev->dps) told_ms = std::max(told_ms, dp.update_ms);
    const bool stands_still = told_ms > way.from_ms && now_ms - told_ms >= STILL_MS;
    const bool is_there = stands_still || now_ms - way.from_ms >= LONGEST_MS ||
                          std::ranges::all_of(way.goals, is_done);
    return is_there ? Z3_ARRIVAL_E::there : Z3_ARRIVAL_E::moving;
}
