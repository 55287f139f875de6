/*
 * Gathers the results of one channel scan and sends them on as a single message. A start empties
 * the list, `rori_host_network_scan_cb` fills it, and `rori_host_network_scan_status` sends it
 * whatever the status says. That last call also makes the next start possible.
 */
#include "tal_zigbee_host_slabs/ops/network_scan.h"

#include <utility>

#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"

namespace {

constexpr size_t MAX_RESULTS = 170;

struct STATE_S {
    bool scanning = false;  // the kit ends each scan with a status, also when the radio is reset
    Z3_SCAN_S found;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

void rori_host_network_scan_start(uint32_t channel_mask) {
    STATE_S& st = state();
    if (st.scanning) {
        PR_ERR(" Waring: network scan is running. ");
        return;
    }
    st.found = {};
    st.scanning = tal_zigbee_host_network_scan(0, channel_mask) == 0;
    if (!st.scanning) PR_ERR(" Error: network scan error. ");
}

void rori_host_network_scan_cb(uint16_t pan_id, uint8_t channel, int8_t rssi, uint8_t lqi) {
    auto& results = state().found.results;
    if (results.size() < MAX_RESULTS)
        results.push_back({pan_id, channel, rssi, lqi});
    else
        PR_ERR("rori_host_network_scan_cb out of range");
}

void rori_host_network_scan_status(uint8_t status) {
    PR_DEBUG(" Network Scan Status: 0x%02x ", status);
    // Takes the results and resets `scanning` in one step before the send, so a start that comes
    // while the message is handled isn't refused.
    const STATE_S ended = std::exchange(state(), {});
    if (rori_msg_send_now(host_msg(FROM_HOST_E::scan, ended.found)) != 0)
        PR_ERR(" rori_host_network_scan_status msg send failed ");
}
