/*
 * Ties the kit's hooks to the host's own handling and to the device layer's report callbacks.
 * `z3_stack_events_hook` fills the hook table, and from then on the kit calls in with frames, send
 * results, network changes, updates and questions about the time. For a received command the
 * sender is looked up, admission hears of it, and the command is reported unless it belongs to
 * another handler. A failed unicast starts a search for the device, and the address response
 * corrects its node id. The shared state holds the frame count, the recent searches and two
 * clocks.
 */
#include "tal_zigbee_host_slabs/ops/stack_events.h"

#include <map>

#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/local_clusters.h"
#include "platform/zigbee/zcl.h"
#include "platform/zigbee/zdo.h"
#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/join/admission.h"
#include "tal_zigbee_host_slabs/join/join_table.h"
#include "tal_zigbee_host_slabs/join/long_permit_join.h"
#include "tal_zigbee_host_slabs/ncp/gp_switches.h"
#include "tal_zigbee_host_slabs/ncp/permit_status.h"
#include "tal_zigbee_host_slabs/ops/custom_frame.h"
#include "tal_zigbee_host_slabs/ops/network.h"

namespace {

// ZDO messages on this cluster are reported to the device layer as raw bytes instead of going
// through `ZDOMessageReceived`.
constexpr uint16_t PRIVATE_ZDO_CLUSTER = 0x0FA0;
constexpr int8_t OWN_CHOICE_POWER_DBM = 13;

constexpr int64_t SEARCH_GAP_MS = 180'000;
// Serves as the age at which a search is forgotten and as the least time between two sweeps. It
// must stay above SEARCH_GAP_MS, or a forgotten node would be searched for again too early.
constexpr int64_t SEARCH_MEMORY_MS = 600'000;
constexpr int64_t TIME_VALID_MS = 3'600'000;

// The device layer's last answer, which goes on by the steady clock.
struct CLOCK_S {
    uint32_t answer_s = 0;  // 0: none yet
    int64_t answered_ms = 0;
};

struct STATE_S {
    uint32_t received = 0;                    // numbers the frames in the trace lines
    std::map<uint16_t, int64_t> searched_ms;  // by node, after a failed send
    int64_t swept_ms = 0;
    CLOCK_S utc, local;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

const RORI_HOST_REPORT_CBS_S& report() {
    return host_report_cbs();
}

// Zero for a node that the device table does not hold.
EUI64 eui64_of(uint16_t node_id) {
    const TAL_ZG_DEVICE_TABLE_S* entry = zb_device_by_node(node_id);
    return entry ? entry->eui64 : EUI64{};
}

// --- Frames

TY_APS_FRAME_S describe(const ZB_MESSAGE_S& message, const EUI64& sender) {
    // Fills what each kind of message has. Command type, sequence and data keep their defaults
    // until the caller sets them.
    return {.eui64 = sender,
            .nodeId = message.sender,
            .profileId = message.aps.profile,
            .clusterId = message.aps.cluster,
            .groupId = message.aps.group,
            .srcEp = message.aps.source_endpoint,
            .dstEp = message.aps.destination_endpoint,
            .lastHopLqi = message.lqi};
}

TY_APS_FRAME_S describe_command(const ZB_COMMAND_S& command, const EUI64& sender) {
    TY_APS_FRAME_S frame = describe(command, sender);
    // A command without a manufacturer code is reported with 0.
    frame.mfrCode = command.maker.value_or(0);
    frame.cmdType = command.cluster_specific ? Z3_CMD_CLUSTER : Z3_CMD_GLOBAL;
    frame.cmdId = command.id;
    frame.zclSeq = command.sequence;
    frame.seqNum = state().received;
    frame.data.assign(command.payload.begin(), command.payload.end());
    return frame;
}

// A device may have changed its node id unheard. Our neighbours we know; others are asked.
void resolve(uint16_t node_id) {
    const uint8_t count = ezspNeighborCount();
    // The radio's neighbour table holds the EUI-64 beside the node id, so a hit corrects the
    // device table at once, without a frame on the air. Rows that can't be read are passed over.
    for (uint8_t index = 0; index < count; ++index) {
        ZB_NEIGHBOR_S neighbor;
        if (ezspGetNeighbor(index, neighbor) != ZB_OK || neighbor.node != node_id) continue;
        zb_device_set_node_id(neighbor.eui64, node_id);
        (void)admission_send_away_again(node_id, neighbor.eui64);  // most are welcome
        return;
    }
    // The answer comes later, so the second look-up in `find_sender` can still miss for the
    // present frame.
    if (zb_zdo_ieee_addr(node_id, ZB_APS_RETRY) != ZB_OK) PR_ERR("emberIeeeAddressRequest error..");
}

// Then it has said who it is, but the device table doesn't have it yet.
bool is_joining(uint16_t node_id) {
    return slabs_host_LPJ_node_announced(node_id) || get_dev_z3_table_by_nodeid(node_id);
}

// Zero means that the sender isn't known yet; the caller still handles the frame with it. The
// table is tried first, then a search, then the table once more, which now succeeds if the sender
// is a neighbour that the table held under an older node id.
EUI64 find_sender(uint16_t node_id) {
    EUI64 eui64{};
    if (emberAfDeviceTableGetEui64FromNodeId(node_id, eui64)) return eui64;
    PR_DEBUG("emberAfDeviceTableGetEui64FromNodeId1.");
    // A node in the middle of joining isn't searched for: its table entry is still to come from
    // the join.
    if (is_joining(node_id)) return {};
    PR_DEBUG("emberAfDeviceTableGetEui64FromNodeId2.");
    resolve(node_id);
    if (emberAfDeviceTableGetEui64FromNodeId(node_id, eui64)) return eui64;
    PR_DEBUG("emberAfDeviceTableGetEui64FromNodeId3.");
    return {};
}

// The interview's answers, the enrolment of zones, and updates.
bool has_own_road(const ZB_COMMAND_S& command) {
    // True keeps the command from `command_received`. On the Basic cluster this holds for the read
    // response alone, so an attribute report there still goes out, while on the update cluster it
    // holds for each command.
    switch (command.aps.cluster) {
        case ZB_CLUSTER_BASIC:
            return command.id == ZB_ZCL_READ_RESPONSE;
        case ZB_CLUSTER_IAS_ZONE:
            return command.id == ZB_ZCL_READ_RESPONSE || command.id == ZB_ZCL_WRITE_RESPONSE;
        default:
            return command.aps.cluster == ZB_CLUSTER_OTA;
    }
}

void emberAfPreCommandReceivedCallback(const ZB_COMMAND_S& command) {
    const uint16_t cluster = command.aps.cluster;
    // Counted before the first return, so frames that aren't passed on leave gaps in the `seqNum`
    // that the device layer sees.
    ++state().received;
    // Tested before the sender: these frames go on whatever node id they carry, with a zero EUI-64
    // and no search.
    if (command.aps.profile == ZB_GP_PROFILE && cluster == ZB_CLUSTER_GREEN_POWER) {
        PR_DEBUG("Revice Green Power cmd");
        zb_call(report().command_received, describe_command(command, {}));
        return;
    }
    if (command.sender == ZB_COORDINATOR) {
        PR_DEBUG("NodeId is 0x0000, Don't handle.");
        return;
    }
    if (command.sender == ZB_NO_NODE) {
        PR_DEBUG("NodeId is interpan msg report, Don't handle.");
        return;
    }
    const EUI64 sender = find_sender(command.sender);
    // Stands before the `has_own_road` test so that admission also hears of interview answers,
    // which return there.
    admission_hear(command.sender, sender, command.lqi);
    if (has_own_road(command)) return;

    // Limits only the trace line; commands on these two clusters are reported below like the
    // others.
    if (cluster != ZB_CLUSTER_BASIC && cluster != ZB_CLUSTER_TIME)
        PR_FLOW(zb_flow::host_cmd_rcv, 0,
                " [ devId:%s, nodeId:0x%04x, seqNum:%d, proId:0x%04x, cId:0x%04x, zclNum:%d ]",
                zb_eui64_text(sender).c_str(), command.sender, state().received,
                command.aps.profile, cluster, command.sequence);
    PR_DEBUG("************ EuiStr:%s cmd recv, data rept nodeId = 0x%x.***************",
             zb_eui64_text(sender).c_str(), command.sender);
    zb_call(report().command_received, describe_command(command, sender));
}

// It has passed the function above, which has searched for an unknown sender.
void on_read_attributes_response(const ZB_COMMAND_S& command) {
    // A plain table look-up with no new search. A miss is only logged, and the report goes out
    // with a zero EUI-64.
    TY_APS_FRAME_S frame = describe(command, eui64_of(command.sender));
    if (frame.eui64 == EUI64{}) {
        PR_DEBUG("emberAfDeviceTableGetEui64FromNodeId.");
        PR_DEBUG("Waring: Don't find device tabls in ReadAttributesResponse.");
    }
    frame.cmdType = Z3_CMD_GLOBAL;
    frame.cmdId = ZB_ZCL_READ_RESPONSE;
    frame.zclSeq = command.sequence;
    frame.mfrCode = command.maker.value_or(0);
    // The attribute records travel as an argument of their own; `frame.data` stays empty here.
    zb_call(report().read_attr_rsp, frame, frame.clusterId, command.payload);
}

// True claims the message, which happens for the private cluster alone. For the others
// `ZDOMessageReceived` takes its look and false leaves them to the kit.
bool on_zdo(const ZB_MESSAGE_S& message) {
    if (message.aps.cluster != PRIVATE_ZDO_CLUSTER) {
        ZDOMessageReceived(message);
        return false;
    }
    TY_APS_FRAME_S frame = describe(message, eui64_of(message.sender));
    if (frame.eui64 == EUI64{}) PR_DEBUG("Waring: Don't find device tabls.");
    frame.cmdType = Z3_CMD_ZDO;
    // A ZDO message has no ZCL header, so the APS sequence number takes this field.
    frame.zclSeq = message.aps.sequence;
    frame.data.assign(message.bytes.begin(), message.bytes.end());
    PR_DEBUG("********* EuiStr:%s cmd recv, data rept, nodeId: 0x%04x *********",
             zb_eui64_text(frame.eui64).c_str(), message.sender);
    zb_call(report().command_received, frame);
    return true;
}

void log_last_hop(const ZB_MESSAGE_S& message) {
    if (message.aps.cluster == ZB_CLUSTER_BASIC || message.aps.cluster == ZB_CLUSTER_OTA) return;
    PR_DEBUG("NodeId:0x%x, LastHopRssi:%d, LastHopLqi:%d.", message.sender, message.rssi,
             message.lqi);
}

// --- Failed sends: the device may have another node id by now

bool search_due(STATE_S& st, uint16_t node_id, int64_t now_ms) {
    // `try_emplace` leaves an existing time alone, so `added` tells a first failure, which is due
    // at once. After a search at 0 s, a failure at 100 s or at exactly 180 s starts none, and one
    // at 181 s does. A true result has already noted the new time.
    const auto [entry, added] = st.searched_ms.try_emplace(node_id, now_ms);
    if (added)
        PR_DEBUG("NOTE: add new dev:0x%04x send status, num = %d.", node_id,
                 int(st.searched_ms.size()));
    if (!added && now_ms - entry->second <= SEARCH_GAP_MS) return false;
    entry->second = now_ms;
    return true;
}

void forget_old_searches(STATE_S& st, int64_t now_ms) {
    // Called only after failed sends, so an entry goes with the first such call that sweeps once
    // it is more than ten minutes old, which may be much later.
    if (now_ms - st.swept_ms < SEARCH_MEMORY_MS) return;
    st.swept_ms = now_ms;
    std::erase_if(st.searched_ms, [&](const auto& entry) {
        if (now_ms - entry.second <= SEARCH_MEMORY_MS) return false;
        PR_DEBUG("del dev send status:0x%04x.", entry.first);
        PR_DEBUG("will del dev send table:0x%04x, num:%d.", entry.first,
                 int(st.searched_ms.size()));
        return true;
    });
}

void on_message_sent(const ZB_SENT_S& sent) {
    // Only a unicast to a single node tells something about that node; ids from ZB_BROADCAST_MIN
    // up address groups of nodes.
    if (sent.cast != ZB_CAST_E::unicast || sent.destination >= ZB_BROADCAST_MIN) return;
    EUI64 eui64;
    // The search goes by EUI-64, so a node that the table doesn't hold can't be searched for.
    if (!emberAfDeviceTableGetEui64FromNodeId(sent.destination, eui64)) {
        PR_DEBUG("Waring: Don't find device tabls, data don't handle.");
        return;
    }
    if (sent.status == ZB_OK) return;

    const int64_t now_ms = plat_now_ms();
    // `search_due` has just noted the time. If the radio then refuses the request, the entry must
    // go again, or the node would wait out the gap without having been searched for.
    if (search_due(state(), sent.destination, now_ms)) {
        PR_DEBUG("Send FindNodeId: 0x%04x.", sent.destination);
        // The radio bears few broadcasts. The next failure tries again.
        if (emberAfFindNodeId(eui64) != ZB_OK) state().searched_ms.erase(sent.destination);
    }
    forget_old_searches(state(), now_ms);
}

void on_address_response(const EUI64& eui64, uint16_t node_id) {
    PR_DEBUG("dev:%s address respon.", zb_eui64_text(eui64).c_str());
    // When admission reports the pair as taken, the device table is left alone here.
    if (!admission_is_taken(node_id, eui64)) zb_device_set_node_id(eui64, node_id);
}

// --- The rest

uint32_t time_now(CLOCK_S& clock, const std::function<uint32_t()>& ask) {
    const int64_t now_ms = plat_now_ms();
    // Asks at first use and again once the answer is over an hour old. If the device layer then
    // gives 0, the old answer runs on and the next call asks again.
    if (clock.answer_s == 0 || now_ms - clock.answered_ms > TIME_VALID_MS)
        if (const uint32_t answer_s = zb_call(ask)) clock = {answer_s, now_ms};
    if (clock.answer_s == 0) return 0;
    // An answer of 1000 received at 5,000 ms gives 1007 at 12,900 ms, since part seconds are cut
    // off.
    return clock.answer_s + uint32_t((now_ms - clock.answered_ms) / 1000);
}

uint16_t choose_pan_id() {
    uint16_t number = 0;
    if (ezspGetRandomNumber(number) != ZB_OK || number == 0) return 0;  // the kit draws one
    PR_DEBUG("RealRandomNum:0x%04x.", number);
    return number;
}

void log_image(const ZB_OTA_ID_S& image) {
    PR_DEBUG("manufacturerId = 0x%x.", image.maker);
    PR_DEBUG("imageTypeId = 0x%x.", image.image_type);
    PR_DEBUG("firmwareVersion = 0x%x.", image.version);
}

void hook_updates(ZB_KIT_HOOKS_S& hooks) {
    // Only logs; progress is reported from `ota_block_sent`, once a block has gone out.
    hooks.ota_block_request = [](const ZB_OTA_ID_S& image, uint32_t offset, uint8_t max_size) {
        log_image(image);
        PR_DEBUG("maxDataSize = %d.", max_size);
        PR_DEBUG("offset = %d.", offset);
    };
    hooks.ota_block_sent = [](uint16_t node_id, uint32_t offset) {
        zb_call(report().ota_progress, eui64_of(node_id), offset);
    };
    // Reported whatever the status is, so the device layer has to tell a finished update from a
    // failed one by `status`.
    hooks.ota_end = [](uint16_t node_id, const ZB_OTA_ID_S& image, uint8_t status) {
        log_image(image);
        PR_DEBUG("source = 0x%x.", node_id);
        PR_DEBUG("status = 0x%x.", status);
        zb_call(report().ota_end, eui64_of(node_id), status, image.version);
    };
}

void hook_network(ZB_KIT_HOOKS_S& hooks) {
    hooks.stack_status = [](EmberStatus status) {
        PR_DEBUG("status = %d.", status);
        // Done before the report, so the switches have been restored by the time the device layer
        // learns that the network is up.
        if (status == ZB_NETWORK_UP) gp_switches_restore();
        zb_call(report().stack_status, uint8_t(status));
    };
    hooks.trust_center_join = emberAfTrustCenterJoinCallback;
    hooks.key_establishment = [](const EUI64& eui64, uint8_t status) {
        // Outside a long permit-join the key status is dropped, since only that procedure uses it
        // here.
        if (z3_slabs_GetPermitNetStatus() == Z3_PERMIT_LONG)
            slabs_host_LPJ_tc_link_key_status(eui64, status);
    };
    hooks.leave_sent = [](const EUI64& eui64, uint16_t node_id, uint8_t flags) {
        zb_call(report().leave_req, eui64, node_id, flags);
    };
    hooks.scan_result = [](const ZB_SCAN_RESULT_S& result) {
        zb_call(report().network_scan, result.pan_id, result.channel, result.rssi, result.lqi);
    };
    hooks.scan_done = [](EmberStatus status) {
        PR_DEBUG("Scan Result. Status: 0x%02x", status);
        zb_call(report().network_scan_status, uint8_t(status));
    };
    // This hook and the next answer a question from the kit instead of reporting an event.
    hooks.pan_id = choose_pan_id;
    hooks.radio_power = [] { return OWN_CHOICE_POWER_DBM; };
}

}  // namespace

// Has to run before the kit delivers events, since one that comes earlier finds none of these
// handlers. Running it again only sets the same entries anew.
void z3_stack_events_hook() {
    ZB_KIT_HOOKS_S& hooks = zb_hooks();
    hooks.incoming_message = log_last_hop;
    hooks.pre_zdo = on_zdo;
    hooks.pre_command = emberAfPreCommandReceivedCallback;
    hooks.read_attributes_response = on_read_attributes_response;
    hooks.configure_reporting_response = [](const ZB_COMMAND_S& command) {
        zb_call(report().bind_rsp, eui64_of(command.sender), uint8_t(command.aps.cluster),
                command.payload[0]);
    };
    hooks.custom_frame = ezspCustomFrameHandler;
    hooks.message_sent = on_message_sent;
    hooks.address_response = on_address_response;

    hooks.identify = [](uint16_t seconds) { zb_call(report().identify, seconds); };
    // UTC and local time are asked for and kept apart, so a missing answer for one doesn't affect
    // the other.
    hooks.utc_time = [] { return time_now(state().utc, report().get_utc_time); };
    hooks.local_time = [] { return time_now(state().local, report().get_local_time); };
    hook_network(hooks);
    hook_updates(hooks);
}
