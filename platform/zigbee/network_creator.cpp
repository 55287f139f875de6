// Both the creator and zb_network_scan go: active scan, energy scan, end.
#include "platform/zigbee/network_creator.h"

#include <algorithm>
#include <utility>

#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/framework.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"

namespace {

constexpr uint8_t CHANNEL_FIRST = 11, CHANNEL_LAST = 26;
constexpr uint32_t CREATOR_CHANNELS = 1 << 11 | 1 << 15 | 1 << 20 | 1 << 25;
constexpr uint8_t SCAN_DURATION = 4;
constexpr int64_t RETRY_MS = 1000;
constexpr uint16_t NO_PAN_ID = 0xFFFF;

struct SCAN_S {
    bool creating;
    uint32_t channel_mask;
    ZB_SCAN_E kind = ZB_SCAN_E::active;
    std::vector<uint16_t> heard{};
    std::optional<ZB_SCAN_RESULT_S> quietest{};
};

EmberStatus create();

struct STATE_S {
    std::optional<SCAN_S> scan;
    ZB_EVENT_S retry{create};
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool busy(const STATE_S& st) {
    return st.scan || st.retry.due_ms;
}

EmberStatus begin_scan(STATE_S& st, const SCAN_S& scan) {
    const EmberStatus status = ezspStartScan(scan.kind, scan.channel_mask, SCAN_DURATION);
    if (status == ZB_OK) st.scan = scan;
    return status;
}

EmberStatus retry_on_failure(EmberStatus status) {
    if (status == ZB_OK) return status;
    PR_WARN("no network was created: 0x%02x; trying again", status);
    zb_event_start(state().retry, RETRY_MS);
    return status;
}

EmberStatus create() {
    if (emberAfNetworkState() == ZB_JOINED) return ZB_INVALID_CALL;
    return retry_on_failure(begin_scan(state(), {true, CREATOR_CHANNELS}));
}

EmberStatus form_after(const SCAN_S& scan) {
    if (!scan.quietest) return ZB_FAILED;
    uint16_t pan_id = zb_call(zb_hooks().pan_id);
    while (pan_id == 0 || pan_id == NO_PAN_ID || std::ranges::count(scan.heard, pan_id) > 0)
        pan_id = uint16_t(uni_random_u32());
    return emberAfPluginNetworkCreatorNetworkForm(true, pan_id, zb_call(zb_hooks().radio_power),
                                                  scan.quietest->channel);
}

void end_scan(STATE_S& st, EmberStatus status) {
    const SCAN_S scan = *std::exchange(st.scan, {});
    if (scan.creating) {
        retry_on_failure(status == ZB_OK ? form_after(scan) : status);
    } else {
        zb_call(zb_hooks().scan_done, status);
    }
}

}  // namespace

EmberStatus zb_network_form(const ZB_NETWORK_PARAMETERS_S& parameters) {
    PR_NOTICE("forming a network on channel %u, PAN id 0x%04x", parameters.channel,
              parameters.pan_id);
    return ezspFormNetwork(parameters);
}

EmberStatus emberAfPluginNetworkCreatorNetworkForm(bool centralized, uint16_t pan_id,
                                                   int8_t power_dbm, uint8_t channel) {
    if (!centralized || channel < CHANNEL_FIRST || channel > CHANNEL_LAST) return ZB_BAD_ARGUMENT;
    ZB_SECURITY_S security;
    uni_random_bytes(security.link_key);
    uni_random_bytes(security.network_key);
    const EmberStatus status = ezspSetInitialSecurityState(security);
    if (status != ZB_OK) return status;

    ZB_NETWORK_PARAMETERS_S parameters{
        .pan_id = pan_id, .power_dbm = power_dbm, .channel = channel};
    uni_random_bytes(parameters.extended_pan_id);
    return zb_network_form(parameters);
}

EmberStatus emberAfPluginNetworkCreatorStart(bool centralized) {
    if (!centralized) return ZB_BAD_ARGUMENT;
    return busy(state()) ? ZB_INVALID_CALL : create();
}

EmberStatus zb_network_scan(uint32_t channel_mask) {
    return busy(state()) ? ZB_INVALID_CALL : begin_scan(state(), {false, channel_mask});
}

void zb_on_scan_result(const ZB_SCAN_RESULT_S& result) {
    std::optional<SCAN_S>& scan = state().scan;
    if (!scan) return;
    if (!scan->creating) return zb_call(zb_hooks().scan_result, result);
    if (result.pan_id != NO_PAN_ID) {
        scan->heard.push_back(result.pan_id);
    } else if (!scan->quietest || result.rssi < scan->quietest->rssi) {
        scan->quietest = result;
    }
}

void zb_on_scan_complete(EmberStatus status) {
    STATE_S& st = state();
    if (!st.scan) return;
    if (status == ZB_OK && st.scan->kind == ZB_SCAN_E::active) {
        st.scan->kind = ZB_SCAN_E::energy;
        status = ezspStartScan(st.scan->kind, st.scan->channel_mask, SCAN_DURATION);
        if (status == ZB_OK) return;
    }
    end_scan(st, status);
}

void zb_scans_forget() {
    if (state().scan) end_scan(state(), ZB_FAILED);
}
