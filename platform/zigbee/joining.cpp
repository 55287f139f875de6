#include "platform/zigbee/joining.h"

#include <algorithm>
#include <map>

#include "platform/zigbee/device_table.h"
#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/framework.h"
#include "platform/zigbee/zdo.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"

namespace {

constexpr uint8_t PERMIT_MAX_S = 254;  // 255 would mean for ever
constexpr int64_t RENEW_MS = 240'000, RETRY_MS = 1000;
constexpr uint16_t KEY_WINDOW_S = 180;

void open_again();

struct STATE_S {
    ZB_EVENT_S opening{open_again};
    int64_t until_ms = 0;
    // From a join to the end of its key exchange; the device table may not know them yet.
    std::map<EUI64, uint16_t> newcomers;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

EmberStatus permit(uint8_t seconds, bool broadcast) {
    const EmberStatus status = ezspPermitJoining(seconds);
    return status == ZB_OK && broadcast ? zb_zdo_permit_joining(seconds) : status;
}

void open_again() {
    STATE_S& st = state();
    const int64_t left_s = (st.until_ms - plat_now_ms() + 999) / 1000;
    if (left_s <= 0) return;
    const EmberStatus status = permit(uint8_t(std::min<int64_t>(left_s, PERMIT_MAX_S)), true);
    if (status != ZB_OK) {
        PR_WARN("the network could not be opened: 0x%02x; trying again", status);
        zb_event_start(st.opening, RETRY_MS);
    } else if (left_s > PERMIT_MAX_S) {
        zb_event_start(st.opening, RENEW_MS);
    }
}

}  // namespace

void zb_network_open(uint16_t seconds) {
    state().until_ms = plat_now_ms() + int64_t{seconds} * 1000;
    zb_event_start(state().opening, 0);
}

bool zb_network_opening() {
    return state().opening.due_ms.has_value();
}

EmberStatus zb_network_open_with_key(const EUI64& eui64, const ZB_KEY& key) {
    if (emberAfNetworkState() != ZB_JOINED) return ZB_FAILED;
    // A key lives for the time that is set when it is added.
    EmberStatus status =
        ezspSetConfigurationValue(EZSP_CONFIG_TRANSIENT_KEY_TIMEOUT_S, KEY_WINDOW_S);
    if (emberAfGetNodeId() == ZB_COORDINATOR) {
        if (status == ZB_OK) status = ezspClearTransientLinkKeys();
        if (status == ZB_OK) status = ezspAddTransientLinkKey(eui64, key);
    }
    if (status == ZB_OK) zb_network_open(KEY_WINDOW_S);
    return status;
}

EmberStatus emberAfPermitJoin(uint8_t seconds, bool broadcast) {
    if (seconds == 0) zb_event_stop(state().opening);
    return permit(std::min(seconds, PERMIT_MAX_S), broadcast);
}

void zb_on_join(const ZB_JOIN_S& join) {
    auto& newcomers = state().newcomers;
    if (newcomers.size() >= ZB_DEVICE_TABLE_SIZE) newcomers.clear();  // some never end it
    if (join.status == ZB_JOIN_DEVICE_LEFT) {
        newcomers.erase(join.eui64);
    } else {
        newcomers[join.eui64] = join.node;
    }
    zb_call(zb_hooks().trust_center_join, join);
}

void zb_on_key_status(const EUI64& eui64, uint8_t status) {
    // A time-out is no failure: older devices never verify their key.
    if (status == ZB_KEY_FAILED) {
        const auto newcomer = state().newcomers.find(eui64);
        const uint16_t node =
            newcomer != state().newcomers.end() ? newcomer->second : zb_device_node_id(eui64);
        const EmberStatus sent = zb_zdo_leave(node, 0, ZB_APS_RETRY);
        PR_WARN("%s failed its key exchange; sent away: 0x%02x", zb_eui64_text(eui64).c_str(),
                sent);
    }
    if (status >= ZB_KEY_TIMEOUT && status <= ZB_KEY_VERIFIED) state().newcomers.erase(eui64);
    zb_call(zb_hooks().key_establishment, eui64, status);
}

void zb_joining_forget() {
    zb_event_stop(state().opening);
    state().newcomers.clear();
}
