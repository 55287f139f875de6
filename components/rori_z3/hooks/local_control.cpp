#include "rori_z3/hooks/local_control.h"

#include "runtime/listeners.h"

namespace {

using CBS = TY_ZIGBEE_LC_CBS_S;

// Never destroyed: threads may still use it while the process exits.
Listener<CBS>& callbacks() {
    static auto* cbs = new Listener<CBS>;
    return *cbs;
}

int notify(auto slot, auto... arguments) {
    if (const auto tell = callbacks().get().*slot) tell(arguments...);
    return 0;
}

}  // namespace

int rori_zigbee_lc_cbs_register(const TY_ZIGBEE_LC_CBS_S& cbs) {
    callbacks().set(cbs);
    return 0;
}

int rori_zigbee_lc_dev_join_notify(std::string_view dev_id, std::string_view pid,
                                   std::string_view version) {
    return notify(&CBS::dev_join_cb, dev_id, pid, version);
}

int rori_zigbee_lc_dev_leave_notify(std::string_view dev_id) {
    return notify(&CBS::dev_leave_cb, dev_id);
}

int rori_zigbee_lc_dev_offline_notify(std::string_view dev_id) {
    return notify(&CBS::dev_offline_cb, dev_id);
}

int rori_zigbee_lc_dev_online_notify(std::string_view dev_id, std::string_view version) {
    return notify(&CBS::dev_online_cb, dev_id, version);
}

int rori_zigbee_lc_dev_upgrade_status_notify(std::string_view dev_id, int status) {
    return notify(&CBS::dev_upgrade_status_cb, dev_id, status);
}

int rori_zigbee_lc_dev_upgrade_progress_notify(std::string_view dev_id, uint32_t size,
                                               uint32_t offset) {
    return notify(&CBS::dev_upgrade_progress_cb, dev_id, size, offset);
}

int rori_zigbee_lc_dp_obj_report(std::string_view dev_id, std::span<const OBJ_DP_S> dps) {
    return notify(&CBS::dev_dp_obj_report_cb, dev_id, dps);
}

int rori_zigbee_lc_dp_raw_report(std::string_view dev_id, uint8_t dpid,
                                 std::span<const uint8_t> data) {
    return notify(&CBS::dev_dp_raw_report_cb, dev_id, dpid, data);
}
