/*
 * Writes what the Zigbee devices do to the debug log and has no other effect. The handlers share
 * no state and don't call one another, so they may run in any order. Ids and other texts pass
 * through uni_printable before they are logged.
 */
#include "kembr/src/cloud/ty_src/demo_gw_zigbee/user_zigbee_local.h"

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

using TEXT = std::string_view;

void on_join(TEXT dev_id, TEXT pid, TEXT /*version*/) {
    PR_DEBUG("rori zigbee joined, dev_id: %s, pid: %s", uni_printable(dev_id).c_str(),
             uni_printable(pid).c_str());
}

void on_leave(TEXT dev_id) {
    PR_DEBUG("rori zigbee leave, dev_id: %s", uni_printable(dev_id).c_str());
}

void on_offline(TEXT dev_id) {
    PR_DEBUG("rori zigbee offline, dev_id: %s", uni_printable(dev_id).c_str());
}

void on_online(TEXT dev_id, TEXT /*version*/) {
    PR_DEBUG("rori zigbee hb query response, dev_id: %s", uni_printable(dev_id).c_str());
}

void on_upgraded(TEXT dev_id, int status) {
    PR_DEBUG("rori zigbee upgrade result, dev_id: %s, status: %d", uni_printable(dev_id).c_str(),
             status);
}

void on_progress(TEXT dev_id, uint32_t size, uint32_t offset) {
    PR_DEBUG("rori zigbee upgrading progress, dev_id: %s, total: %d, offset: %d",
             uni_printable(dev_id).c_str(), int(size), int(offset));
}

void on_report(TEXT dev_id, std::span<const OBJ_DP_S> dps) {
    PR_DEBUG("rori zigbee report obj dp, dev_id: %s", uni_printable(dev_id).c_str());
    for (const OBJ_DP_S& dp : dps) {
        PR_DEBUG("dpid: %d", dp.dpid);
        // Strings are masked, while every other type is shown as a number, so an enum appears as
        // its numeric value and not as its name.
        if (dp.type == PROP_STR)
            PR_DEBUG("value: %s", "***");  // may be a password
        else
            PR_DEBUG("value: %d", dp_number(dp));
    }
}

// Only the arrival is logged, neither the device nor the bytes.
void on_raw_report(TEXT, uint8_t, std::span<const uint8_t>) {
    PR_DEBUG("rori zigbee report raw dp");
}

}  // namespace

TY_ZIGBEE_LC_CBS_S user_zigbee_local_cbs() {
    // Filled by position, so the order must be that of the struct's members. on_leave and
    // on_offline have the same signature: swapping them would still compile and would only mix up
    // the log.
    return {on_join,     on_leave,    on_offline, on_online,
            on_upgraded, on_progress, on_report,  on_raw_report};
}
