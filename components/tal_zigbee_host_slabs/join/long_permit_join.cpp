#include "tal_zigbee_host_slabs/join/long_permit_join.h"

#include <algorithm>
#include <vector>

#include "platform/zigbee/events.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/join/admission.h"
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"

namespace {

constexpr int64_t WAIT_MS = 20000;

struct ANNOUNCE_S {
    EUI64 eui64;
    uint16_t node_id;
    uint8_t lqi;
    int64_t time_ms;
};

void admit_overdue();

struct STATE_S {
    std::vector<ANNOUNCE_S> waiting;  // oldest first
    ZB_EVENT_S check{admit_overdue};  // started while any waits
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

const ANNOUNCE_S* slabs_host_LPJ_get_oldest_node() {
    const auto& waiting = state().waiting;
    PR_DEBUG("Get LPJ_MAP number %d.", int(waiting.size()));
    if (waiting.empty()) return nullptr;
    PR_DEBUG("slabs_host_LPJ_get_oldest_node, 0x%04X %ld", waiting[0].node_id,
             long(waiting[0].time_ms / 1000));
    return &waiting[0];
}

// Takes a copy: the record goes first, since admitting may delete the device.
void admit(ANNOUNCE_S device) {
    slabs_host_LPJ_forget(device.eui64);
    NewDeviceJoinHandler(device.node_id, device.eui64, device.lqi, JOIN_EVENT_E::long_permit_join);
}

void admit_overdue() {
    while (const ANNOUNCE_S* oldest = slabs_host_LPJ_get_oldest_node()) {
        const int64_t now_ms = plat_now_ms();
        const int64_t waited_ms = now_ms - oldest->time_ms;
        PR_DEBUG("oldest_time:%ld now_time:%ld now-old=%ld", long(oldest->time_ms / 1000),
                 long(now_ms / 1000), long(waited_ms / 1000));
        if (waited_ms < WAIT_MS) {
            PR_DEBUG("long permit join check task need sleep %d s.",
                     int((WAIT_MS - waited_ms) / 1000));
            zb_event_start(state().check, WAIT_MS - waited_ms);
            return;
        }
        PR_NOTICE(
            "------------------------------------>LPJ node time out "
            "%s<-------------------------------------",
            zb_eui64_text(oldest->eui64).c_str());
        admit(*oldest);
    }
    PR_DEBUG("long permit join check_task stop.");
}

}  // namespace

int slabs_host_LPJ_start() {
    state().waiting.clear();
    PR_DEBUG("long permit join init finish.");
    return OPRT_OK;
}

void slabs_host_LPJ_announce_add(uint16_t node_id, const EUI64& eui64, uint8_t lqi) {
    STATE_S& st = state();
    if (std::ranges::count(st.waiting, eui64, &ANNOUNCE_S::eui64) > 0)
        PR_DEBUG("long permit join announce add to map success already exist change node.%s",
                 zb_eui64_text(eui64).c_str());
    else
        PR_DEBUG("long permit join announce add to map success.%s", zb_eui64_text(eui64).c_str());
    slabs_host_LPJ_forget(eui64);
    st.waiting.push_back({eui64, node_id, lqi, plat_now_ms()});

    if (st.check.due_ms) {
        PR_DEBUG("lpj task is runing.");
        return;
    }
    PR_DEBUG("long permit join check_task start.");
    zb_event_start(st.check, WAIT_MS);
}

int slabs_host_LPJ_tc_link_key_status(const EUI64& eui64, uint8_t status) {
    const std::string id = zb_eui64_text(eui64);
    PR_DEBUG("lpj TC link key status %s 0x%02x.", id.c_str(), status);
    if (eui64 == ZB_EUI64_ANY) {
        PR_DEBUG("Transmit tc link key eui64_str valid.");
        return OPRT_COM_ERROR;
    }
    const auto device = std::ranges::find(state().waiting, eui64, &ANNOUNCE_S::eui64);
    if (device == state().waiting.end()) return OPRT_NOT_FOUND;

    if (status == ZB_KEY_VERIFIED) {
        PR_DEBUG("__transmit_link_key_success, %s", id.c_str());
        admit(*device);
    } else if (status == ZB_KEY_FAILED) {
        PR_WARN("__transmit_link_key_fail, %s", id.c_str());
        slabs_host_LPJ_forget(eui64);
    } else if (status == ZB_KEY_TIMEOUT) {
        PR_WARN("__transmit_link_key_timeout, %s", id.c_str());
        slabs_host_LPJ_forget(eui64);
    }
    return OPRT_OK;
}

bool slabs_host_LPJ_node_announced(uint16_t node_id) {
    return std::ranges::count(state().waiting, node_id, &ANNOUNCE_S::node_id) > 0;
}

void slabs_host_LPJ_forget(const EUI64& eui64) {
    std::erase_if(state().waiting, [&](const ANNOUNCE_S& device) { return device.eui64 == eui64; });
}
