#include "tal_zigbee_host_slabs/join/admission.h"

#include <algorithm>
#include <vector>

#include "platform/zigbee/events.h"
#include "platform/zigbee/zdo.h"
#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/join/discovery.h"
#include "tal_zigbee_host_slabs/join/long_permit_join.h"
#include "tal_zigbee_host_slabs/ncp/permit_status.h"
#include "tal_zigbee_host_slabs/ncp/unsettled.h"
#include "tal_zigbee_host_slabs/ops/devices.h"
#include "tal_zigbee_host_slabs/ops/link_quality.h"
#include "tal_zigbee_host_slabs/ops/network.h"

namespace {

using enum JOIN_EVENT_E;

constexpr int64_t ANNOUNCE_MS = 5000;  // a device does so within a second

struct NEWCOMER_S {
    EUI64 eui64;
    uint16_t node_id;
    int64_t due_ms;
};

void admit_unannounced();

// Those who have joined and are yet to announce themselves.
struct STATE_S {
    std::vector<NEWCOMER_S> newcomers;  // earliest first
    ZB_EVENT_S check{admit_unannounced};
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void forget_newcomer(const EUI64& eui64) {
    std::erase_if(state().newcomers, [&](const auto& device) { return device.eui64 == eui64; });
}

void await_announcement(uint16_t node_id, const EUI64& eui64) {
    STATE_S& st = state();
    forget_newcomer(eui64);
    st.newcomers.push_back({eui64, node_id, plat_now_ms() + ANNOUNCE_MS});
    if (!st.check.due_ms) zb_event_start(st.check, ANNOUNCE_MS);
}

// Their announcement is lost, and they would stay in the network without being asked who
// they are.
void admit_unannounced() {
    STATE_S& st = state();
    while (!st.newcomers.empty()) {
        const NEWCOMER_S device = st.newcomers.front();
        const int64_t left_ms = device.due_ms - plat_now_ms();
        if (left_ms > 0) return zb_event_start(st.check, left_ms);
        st.newcomers.erase(st.newcomers.begin());
        PR_NOTICE("%s has not announced itself", zb_eui64_text(device.eui64).c_str());
        NewDeviceJoinHandler(device.node_id, device.eui64, 0, announcement);
    }
}

bool network_closed() {
    return z3_slabs_GetPermitNetStatus() == Z3_PERMIT_CLOSED;
}

bool whitelisted(const EUI64& eui64) {
    return zb_call(host_report_cbs().whitelist_check, eui64);
}

void admit_stranger(uint16_t node_id, const EUI64& eui64, JOIN_EVENT_E event) {
    if (network_closed() && (event == ieee_address || event == long_permit_join)) {
        if (!whitelisted(eui64)) {
            if (unsettled_is_cut_off(eui64)) return;  // until the network is opened
            PR_NOTICE("Net is closed.");
            zb_call(host_report_cbs().addr_rsp, eui64, node_id);
            return;
        }
        PR_DEBUG("Nodeid:0x%04x is whitelist_join.", node_id);
    } else {
        // The discovery itself searches for a device that is mute to it. If the answer began
        // the discovery anew, it would never be given up.
        if (discovery_asks(eui64, node_id, event != network_address)) {
            PR_DEBUG("Nodeid:0x%04x is joining.", node_id);
            return;
        }
        z3_slabs_QueuePurgeEui(eui64);
    }

    if (zb_device_first_free()) {
        unsettled_joins(eui64);
        zb_call(host_report_cbs().fast_dev_join, eui64, node_id);
        return;
    }
    PR_ERR("Dev table is full.");
    PR_ERR("Dev table is full, will del nodeid:%02x.", node_id);
    (void)zb_zdo_leave(node_id, 0, 0, eui64);  // if it stays, it is a stranger
}

void follow_node_id(uint16_t node_id, const EUI64& eui64) {
    const uint16_t before = zb_device_node_id(eui64);
    if (before == ZB_NO_NODE || before == node_id) return;
    PR_NOTICE("Node ID Change:  was %2x, is %2x", before, node_id);
    zb_device_set_node_id(eui64, node_id);
    zb_call(host_report_cbs().node_id_change, eui64, node_id);
}

// The callbacks may free `entry`.
void admit_known(TAL_ZG_DEVICE_TABLE_S& entry, uint16_t node_id, uint8_t lqi, JOIN_EVENT_E event) {
    const EUI64 eui64 = entry.eui64;
    const bool announced = event == announcement || event == long_permit_join;
    if (announced && ((!network_closed() && entry.join_flag == 1) || whitelisted(eui64))) {
        entry.join_flag = 0;
        unsettled_joins(eui64);
        if (zb_call(host_report_cbs().dev_join_double, eui64, node_id) != 0) return;
    } else if (!network_closed() && unsettled_is_cut_off(eui64)) {
        // Its entries stay: it may be in the home after all, and fall silent again.
        unsettled_joins(eui64);
        zb_call(host_report_cbs().fast_dev_join, eui64, node_id);
    } else {
        // A device that has restarted counts its frames anew; one that only answers does not.
        const bool restarted = event != network_address && event != ieee_address;
        zb_call(host_report_cbs().dev_online_fresh, eui64, false, 0, restarted, 1, false, lqi);
    }
    follow_node_id(node_id, eui64);
}

void log_join(const ZB_JOIN_S& join) {
    constexpr const char* NAMES[] = {"STANDARD_SECURITY_SECURED_REJOIN",
                                     "STANDARD_SECURITY_UNSECURED_JOIN", "DEVICE_LEFT",
                                     "STANDARD_SECURITY_UNSECURED_REJOIN"};
    const std::string id = zb_eui64_text(join.eui64);
    PR_DEBUG("TC Join Callback %2x , decision: %d, status: %d", join.node, join.decision,
             join.status);
    if (join.status < std::size(NAMES))
        PR_NOTICE("****** newNodeEui64  %s  %s ******", id.c_str(), NAMES[join.status]);
    else
        PR_NOTICE("******newNodeEui64 %s  %d ******", id.c_str(), join.status);
}

// Its next announcement is that of a device that has forgotten its set-up.
void set_join_flag(const EUI64& eui64) {
    TAL_ZG_DEVICE_TABLE_S* entry = zb_device_by_eui64(eui64);
    if (!entry) return;
    entry->join_flag = 1;
    PR_DEBUG("join flag:%d.", entry->join_flag);
}

// --- ZDO messages

void on_announce(const ZB_MESSAGE_S& message) {
    PR_FLOW(zb_flow::host_rcv_announce, 0, "[ nodeId:0x%04x, cluster:0x%04x ]", message.sender,
            message.aps.cluster);
    const EUI64 eui64 = ByteReader(message.bytes.subspan(3)).array<8>();
    NewDeviceJoinHandler(message.sender, eui64, message.lqi, announcement);
}

void on_address(const ZB_MESSAGE_S& message) {
    ByteReader in(message.bytes.subspan(1));
    if (in.u8() != 0) return;
    const EUI64 eui64 = in.array<8>();
    const uint16_t node_id = in.le16();
    const bool is_ieee = message.aps.cluster == (ZB_ZDO_RESPONSE | ZB_ZDO_IEEE_ADDR);
    if (is_ieee)
        PR_DEBUG("Ieee source node %2x", node_id);
    else
        PR_DEBUG("netaddr source node %2x", node_id);
    if (message.sender != node_id && admission_is_taken(node_id, eui64)) return;
    NewDeviceJoinHandler(node_id, eui64, message.lqi, is_ieee ? ieee_address : network_address);
}

void on_bind(const ZB_MESSAGE_S& message) {
    if (EUI64 eui64; emberAfDeviceTableGetEui64FromNodeId(message.sender, eui64))
        zb_call(host_report_cbs().bind_rsp, eui64, message.bytes[0], message.bytes[1]);
}

struct ZDO_HANDLER_S {
    uint16_t cluster;
    size_t least_size;
    const char* log_text;  // may be null, like the handler
    void (*handle)(const ZB_MESSAGE_S&);
};

constexpr ZDO_HANDLER_S ZDO_HANDLERS[] = {
    {ZB_ZDO_ANNOUNCE, 12, "END_DEVICE_ANNOUNCE", on_announce},
    {0x8000, 12, "NETWORK_ADDRESS_RESPONSE", on_address},
    {0x8001, 12, "IEEE_ADDRESS_RESPONSE ", on_address},
    {0x8004, 2, "Simple Descriptor Response", discovery_simple_desc_rsp},
    {0x8005, 2, "Active Endpoints Response", discovery_active_ep_rsp},
    {0x8021, 2, "BIND_RESPONSE ", on_bind},
    {0x8031, 2, "LQI_TABLE_RESPONSE handle ZDO cluster 8031",
     [](const ZB_MESSAGE_S& message) { lqi_table_rsp_handle(message.sender, message.bytes); }},
    {0x8033, 0, "BINDING_TABLE_RESPONSE", nullptr},
    {0x8034, 0, nullptr, nullptr},
    {0x8036, 0, nullptr, nullptr},
};

}  // namespace

void NewDeviceJoinHandler(uint16_t node_id, const EUI64& eui64, uint8_t lqi, JOIN_EVENT_E event) {
    PR_DEBUG("%s, node: 0x%04x, eui64:%s",
             event == long_permit_join ? "long_premit NewDeviceJoinHandler" : __func__, node_id,
             zb_eui64_text(eui64).c_str());
    if (eui64 == ZB_EUI64_ANY || node_id >= ZB_BROADCAST_MIN) {
        PR_WARN("The EUI64 invalid, maybe this is a green power device? or some error, return.");
        return;
    }
    zb_device_claim_node_id(eui64, node_id);  // else its frames would pass for another device's
    if (admission_send_away_again(node_id, eui64)) return;
    // In an open network a node is asked only since it may be a device of ours that has moved.
    // A stranger still has to announce itself.
    if (!network_closed() && event == ieee_address) return follow_node_id(node_id, eui64);
    forget_newcomer(eui64);
    if (z3_slabs_GetPermitNetStatus() == Z3_PERMIT_LONG && event != long_permit_join) {
        follow_node_id(node_id, eui64);  // it is heard while it waits
        slabs_host_LPJ_announce_add(node_id, eui64, lqi);
    } else if (TAL_ZG_DEVICE_TABLE_S* entry = zb_device_by_eui64(eui64)) {
        admit_known(*entry, node_id, lqi, event);
    } else {
        admit_stranger(node_id, eui64, event);
    }
}

void admission_hear(uint16_t node_id, const EUI64& eui64, uint8_t lqi) {
    if (!network_closed() && unsettled_is_cut_off(eui64))
        NewDeviceJoinHandler(node_id, eui64, lqi, network_address);
}

bool admission_is_taken(uint16_t node_id, const EUI64& eui64) {
    const TAL_ZG_DEVICE_TABLE_S* owner = zb_device_by_node(node_id);
    return owner && owner->eui64 != eui64;
}

bool admission_send_away_again(uint16_t node_id, const EUI64& eui64) {
    if (!unsettled_is_removed(eui64)) return false;
    if (whitelisted(eui64)) {
        unsettled_forget(eui64);  // it stays welcome when the list has expired
        return false;
    }
    PR_NOTICE("%s is back, and was deleted", zb_eui64_text(eui64).c_str());
    (void)z3_slabs_DeleteDevice(  // or when it is heard again
        {.id = zb_eui64_text(eui64), .no_retry = true, .node_id = node_id});
    return true;
}

void emberAfTrustCenterJoinCallback(const ZB_JOIN_S& join) {
    log_join(join);
    if (join.status == ZB_JOIN_UNSECURED_JOIN) {
        unsettled_joins(join.eui64);
        set_join_flag(join.eui64);
        await_announcement(join.node, join.eui64);
        return;
    }
    if (join.status == ZB_JOIN_DEVICE_LEFT) {
        unsettled_forget(join.eui64);
        set_join_flag(join.eui64);
        forget_newcomer(join.eui64);
        z3_slabs_QueuePurgeEui(join.eui64);
        slabs_host_LPJ_forget(join.eui64);
        zb_call(host_report_cbs().device_leave, join.eui64, false);
        return;
    }
    const TAL_ZG_DEVICE_TABLE_S* entry = zb_device_by_node(join.node);
    if (entry && entry->state == ZB_DEVICE_LEAVE_SENT) {
        zb_device_leave_again(join.node);
        return;
    }
    PR_DEBUG("new device line %d", __LINE__);
    NewDeviceJoinHandler(join.node, join.eui64, 0, trust_center);
    if (join.status == ZB_JOIN_SECURED_REJOIN || join.status == ZB_JOIN_UNSECURED_REJOIN)
        zb_call(host_report_cbs().device_rejoin, join.eui64);
}

void ZDOMessageReceived(const ZB_MESSAGE_S& message) {
    const uint16_t cluster = message.aps.cluster;
    PR_DEBUG("ZDOMessageReceived node id:0x%04x ,cluster:0x%04x ", message.sender, cluster);
    const auto* row = std::ranges::find(ZDO_HANDLERS, cluster, &ZDO_HANDLER_S::cluster);
    if (row == std::end(ZDO_HANDLERS)) {
        PR_DEBUG("Untracked ZDO %2x", cluster);
        return;
    }
    if (row->log_text) PR_DEBUG("%s", row->log_text);
    if (message.bytes.size() < row->least_size)
        PR_WARN("ZDO 0x%04x of node 0x%04x is cut off", cluster, message.sender);
    else if (row->handle)
        row->handle(message);
}
