#include "engineering/engr_callbacks.h"

#include <optional>

#include "runtime/tal_log.h"

namespace {

struct STATE_S {
    GW_ENGR_CBS_S cbs;
    std::optional<ENG_ZIG_CBS_S> offered;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

void gw_engineer_cbs_set(GW_ENGR_CBS_S cbs) {
    state().cbs = std::move(cbs);
}

const GW_ENGR_CBS_S& gw_engineer_cbs_get() {
    return state().cbs;
}

int engineer_gw_upgrade_dispatch(const FW_UG_S& fw) {
    constexpr uint8_t GATEWAY = 0, MCU = 9;
    const GW_ENGR_CBS_S& cbs = state().cbs;
    const auto& take =
        fw.tp == GATEWAY || fw.tp == MCU ? cbs.infra.gw_upgrade : cbs.zigbee.upgrade_notify;
    return take ? take(fw) : OPRT_NOT_SUPPORTED;
}

int rori_engineer_reg_zig_cb(const ENG_ZIG_CBS_S& cbs) {
    state().offered = cbs;
    return 0;
}

bool rori_engineer_get_rori_zigbee_used() {
    PR_DEBUG("rori_engineer_get_rori_zigbee_used, %d", state().offered.has_value());
    return state().offered.has_value();
}

int rori_engineer_get_zig_cbs(ENG_ZIG_CBS_S& out) {
    if (rori_engineer_get_rori_zigbee_used()) {
        out = *state().offered;
        return 0;
    }
    PR_INFO(
        "if you want to use rori zigbee, please execute the function "
        "(rori_engineer_set_rori_zigbee_enable) first! ");
    return OPRT_NOT_SUPPORTED;
}
