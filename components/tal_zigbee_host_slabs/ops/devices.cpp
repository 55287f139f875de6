#include "tal_zigbee_host_slabs/ops/devices.h"

#include <algorithm>
#include <map>

#include "platform/zigbee/green_power.h"
#include "platform/zigbee/local_clusters.h"
#include "platform/zigbee/ota_server.h"
#include "platform/zigbee/zcl.h"
#include "platform/zigbee/zdo.h"
#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"
#include "tal_zigbee_host_slabs/files/host_storage.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/join/discovery.h"
#include "tal_zigbee_host_slabs/join/long_permit_join.h"
#include "tal_zigbee_host_slabs/ncp/gp_switches.h"
#include "tal_zigbee_host_slabs/ncp/host_tables.h"
#include "tal_zigbee_host_slabs/ncp/permit_status.h"
#include "tal_zigbee_host_slabs/ncp/unsettled.h"
#include "tal_zigbee_host_slabs/ops/network.h"

namespace {

constexpr int UNKNOWN_DEVICE = 255;

void log_sent(const TY_APS_FRAME_S& frame, EmberStatus status, uint8_t aps_sequence) {
    constexpr uint8_t COMMAND_FLOW = 1;
    constexpr int SEND_FAILED = -12820;
    if (status != ZB_OK || frame.clusterId != ZB_CLUSTER_BASIC)
        PR_DEBUG(
            "status[0x%02x] dev[%s] cluster[0x%04x] node[0x%04x] gId[0x%04x] dEp[0x%02x] "
            "cmd[0x%02x] type[0x%02x] %sanum[%d].",
            status, zb_eui64_text(frame.eui64).c_str(), frame.clusterId, frame.nodeId,
            frame.groupId, frame.dstEp, frame.cmdId, frame.sendMode,
            frame.data.size() < 2 ? "" : ("znum[" + std::to_string(frame.data[1]) + "] ").c_str(),
            aps_sequence);
    if (frame.traceLink == COMMAND_FLOW && frame.seqNum != 0)
        PR_FLOW(zb_flow::host_slabs_send, status == ZB_OK ? 0 : SEND_FAILED,
                " [ devId:%s, seqNum:%d, sequence:%d, clusterId:0x%04x ]",
                zb_eui64_text(frame.eui64).c_str(), frame.seqNum, aps_sequence, frame.clusterId);
}

// As if the switch itself had said that it goes. Failures leave nothing to undo.
void decommission(const EUI64& eui64) {
    const bool is_source_id = std::all_of(eui64.begin() + 4, eui64.end(), std::logical_not());
    (void)zb_gp_commissioning_mode(ZB_GP_MODE_ENTER);
    tal_system_sleep(100);
    zb_gp_inject({.address = {eui64, is_source_id ? ZB_GP_BY_SOURCE_ID : ZB_GP_BY_IEEE, 0xFF},
                  .command = ZB_GP_DECOMMISSIONING});
    tal_system_sleep(200);
    (void)zb_gp_commissioning_mode(ZB_GP_MODE_LEAVE);
}

// In safe mode a device obeys only this.
EmberStatus send_private_leave(const EUI64& eui64, uint16_t node_id) {
    constexpr uint8_t LEAVE = 0xE1;
    return z3_slabs_ZclSend({
        .eui64 = eui64,
        .nodeId = node_id,
        .clusterId = ZB_CLUSTER_BASIC,
        .dstEp = 1,
        .cmdId = LEAVE,
        .data =
            zb_zcl_frame(ZB_ZCL_CLUSTER_SPECIFIC, LEAVE, ByteWriter().bytes(eui64).u8(0).view()),
    });
}

EmberStatus send_away(const EUI64& eui64, const Z3_DELETE_S& device) {
    uint16_t node_id = zb_device_node_id(eui64);
    if (node_id == ZB_NO_NODE) {
        PR_WARN("Waring:Don't find the nodeid.");
        node_id = device.node_id;
    }
    // A leave to a broadcast address would empty the network.
    if (node_id == ZB_COORDINATOR || node_id >= ZB_BROADCAST_MIN) {
        PR_WARN("Don't find del node id.");
        return ZB_OK;
    }
    const uint16_t options = device.no_retry ? 0 : ZB_APS_RETRY;
    const EmberStatus status = z3_slabs_GetSubdevSafemode() == 1
                                   ? send_private_leave(eui64, node_id)
                                   : zb_zdo_leave(node_id, 0, options, eui64);
    if (status != ZB_OK) PR_ERR("Errordel dev:%s fail.status = 0x%x.", device.id.c_str(), status);
    return status;
}

// Another device has its node id, and it was not found so far.
void search_again(const EUI64& eui64) {
    constexpr int64_t GAP_MS = 180'000;  // each search goes through the whole network
    static auto* searched_ms = new std::map<EUI64, int64_t>;
    const int64_t now_ms = plat_now_ms();
    const auto [last, is_first] = searched_ms->try_emplace(eui64, now_ms);
    if (!is_first && now_ms - last->second < GAP_MS) return;
    last->second = now_ms;
    (void)emberAfFindNodeId(eui64);
}

void forget(const EUI64& eui64) {
    zb_device_remove(eui64);
    zb_ias_remove(eui64);
}

}  // namespace

int z3_slabs_ZclSend(const TY_APS_FRAME_S& frame) {
    if (!z3_slabs_ready()) return Z3_HOST_NOT_READY;
    if (frame.data.empty()) {
        PR_ERR("Error:z3_slabs_ZclSend param error mesg_leng %d , message %p.", frame.msgLen(),
               static_cast<const void*>(frame.data.data()));
        return ZB_FAILED;
    }
    ZB_APS_S aps{
        .cluster = frame.clusterId,
        .source_endpoint = ZB_HOME_ENDPOINT,
        .destination_endpoint = frame.dstEp,
        .options = frame.noApsRetry ? ZB_APS_ADDRESS_DISCOVERY : ZB_APS_USUAL,
        .group = frame.groupId,
    };
    EmberStatus status = ZB_OK;
    switch (frame.sendMode) {
        case Z3_SEND_UNICAST:
            if (frame.nodeId == ZB_LOST_NODE) search_again(frame.eui64);
            status = emberAfSendUnicast(frame.nodeId, aps, frame.data);
            break;
        case Z3_SEND_GROUP:
            status = emberAfSendMulticast(frame.groupId, aps, frame.data);
            break;
        default:
            status = emberAfSendBroadcast(frame.nodeId, aps, frame.data);
    }
    log_sent(frame, status, aps.sequence);
    return status;
}

int z3_slabs_SendZdo(const TY_APS_FRAME_S& frame) {
    if (!z3_slabs_ready()) return Z3_HOST_NOT_READY;
    const EmberStatus status = zb_zdo_send(frame.nodeId, frame.clusterId, ZB_APS_RETRY, frame.data);
    PR_DEBUG("eui:%s, zdo send status: %x.", zb_eui64_text(frame.eui64).c_str(), status);
    return status;
}

int z3_slabs_GetZclNextSeq() {
    return emberAfNextSequence();
}

int z3_slabs_GetZclLastSeq() {
    return zb_last_sequence();
}

int z3_slabs_SendBindRequest(const TY_Z3_BIND_REQ_S& bind) {
    return zb_zdo_bind(bind.node_id,
                       {bind.source_eui64, bind.source_endpoint, bind.cluster_id, bind.dest_eui64,
                        bind.dest_endpoint},
                       ZB_APS_USUAL);
}

int z3_slabs_NwkAddrRequest(std::string_view dev_id) {
    const auto eui64 = z3_slabs_eui64_of(dev_id);
    const uint16_t node_id = eui64 ? zb_device_node_id(*eui64) : ZB_NO_NODE;
    if (node_id == ZB_NO_NODE) {
        PR_ERR("nodeid don't found.");
        return UNKNOWN_DEVICE;
    }
    const EmberStatus status = zb_zdo_nwk_addr(*eui64);
    PR_DEBUG("nodeEuistr:%s, nodeid:0x%04x, netaddr request status = 0x%x.",
             zb_eui64_text(*eui64).c_str(), node_id, status);
    return status;
}

int z3_slabs_IeeeAddrRequest(uint16_t node_id) {
    if (z3_slabs_GetPermitNetStatus() == Z3_PERMIT_LONG) {
        if (slabs_host_LPJ_node_announced(node_id)) {
            PR_DEBUG("dont send ieeeAddrReq. now is lpj and device has announce");
            return ZB_OK;
        }
        PR_DEBUG("need send ieeeAddrReq. now is lpj but device has no announce");
    }
    const EmberStatus status = zb_zdo_ieee_addr(node_id, ZB_APS_RETRY);
    if (status != ZB_OK) PR_ERR("emberIeeeAddressRequest error.");
    return status;
}

int z3_slabs_FindNodeId(std::string_view dev_id, uint8_t endpoint) {
    const auto eui64 = z3_slabs_eui64_of(dev_id);
    if (!eui64) return ZB_NO_NODE;
    if (endpoint == Z3_ANY_ENDPOINT) return zb_device_node_id(*eui64);
    if (const auto* entry = zb_device_by_eui64(*eui64, endpoint)) return entry->node_id;
    PR_DEBUG("Notice,dev %s don't find endpoint %d.", zb_eui64_text(*eui64).c_str(), endpoint);
    return ZB_NO_NODE;
}

int z3_slabs_FindEndpointByInfo(const Z3_ENDPOINT_QUERY_S& query, Z3_ENDPOINT_S& found) {
    const auto eui64 = z3_slabs_eui64_of(query.dev_id);
    if (!eui64) return 1;
    for (const auto* entry = zb_device_by_eui64(*eui64); entry; entry = zb_device_next(*entry)) {
        if (query.device_id != Z3_ANY_DEVICE_ID && query.device_id != entry->device_id) continue;
        if (std::ranges::count(entry->clusters, query.cluster_id) == 0) continue;
        found = {entry->endpoint, entry->node_id};
        return 0;
    }
    return 1;
}

int z3_slabs_DeviceTableForceUpdate(uint16_t node_id, std::string_view dev_id) {
    const auto eui64 = z3_slabs_eui64_of(dev_id);
    if (!eui64) return OPRT_COM_ERROR;
    const std::string id(dev_id);
    PR_DEBUG("check update:dev:%s, nodeid:0x%x.", id.c_str(), node_id);
    if (zb_device_by_eui64(*eui64)) {
        PR_DEBUG("Don't force update dev:%s.", id.c_str());
        return OPRT_OK;
    }
    TAL_ZG_DEVICE_TABLE_S* entry = zb_device_first_free();
    if (!entry) {
        PR_ERR("Force check update:dev:%s error.", id.c_str());
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("Force check update:dev:%s start.", id.c_str());
    *entry = {.node_id = node_id, .eui64 = *eui64};
    deviceTableSave();
    PR_DEBUG("Force check update:dev:%s end.", id.c_str());
    return OPRT_OK;
}

int z3_slabs_DeleteDevice(const Z3_DELETE_S& device) {
    const auto eui64 = z3_slabs_eui64_of(device.id);
    if (!eui64) return UNKNOWN_DEVICE;
    const bool is_green_power = device.profile_id == ZB_GP_PROFILE;
    if (!is_green_power) unsettled_removed(*eui64);
    if (!z3_slabs_ready()) return Z3_HOST_NOT_READY;
    if (is_green_power) {
        decommission(*eui64);
        return ZB_OK;
    }

    PR_NOTICE("Will del nodeEuistr = %s.", device.id.c_str());
    const EmberStatus status = send_away(*eui64, device);
    if (*eui64 != EUI64{}) {
        PR_DEBUG("Clear tmp data start.");
        forget(*eui64);
        zb_call(host_report_cbs().device_leave, *eui64, true);
        PR_DEBUG("Clear tmp data end.");
    }
    z3_slabs_QueuePurgeEui(*eui64);
    slabs_host_LPJ_forget(*eui64);
    return status;
}

int z3_slabs_DeleteDeviceData(std::string_view dev_id) {
    if (!z3_slabs_ready()) return Z3_HOST_NOT_READY;
    const auto eui64 = z3_slabs_eui64_of(dev_id);
    if (!eui64) return UNKNOWN_DEVICE;
    forget(*eui64);
    return ZB_OK;
}

// The callbacks log their failures, and a reset goes on whatever is left.
void z3_slabs_ClearDeviceTable() {
    PR_DEBUG("Clear ias start.");
    zb_ias_clear();
    (void)zb_call(host_operate_cbs().iaszone_table_clear);
    PR_DEBUG("Clear ias end.");
    PR_DEBUG("Clear all dev table start.");
    zb_device_table_clear();
    (void)zb_call(host_operate_cbs().device_table_delete);
    PR_DEBUG("Clear gw bind table end.");
    (void)ezspClearBindingTable();
    unsettled_clear();
    gp_switches_clear();
    PR_NOTICE("Clear all dev table end.");
}

int z3_slabs_StartOtaDevice(std::string_view dev_id) {
    auto image = zb_ota_open(tal_zg_host_storage_get().dev_image);
    if (!image) {
        PR_ERR("Error: no/invalid image at index %d.", 0);
        return 1;
    }
    Z3_ENDPOINT_S client;
    if (z3_slabs_FindEndpointByInfo({dev_id, Z3_ANY_DEVICE_ID, ZB_CLUSTER_OTA}, client) != 0) {
        PR_ERR("z3_slabs_FindEndpointByInfo error.");
        return 2;
    }
    PR_NOTICE("Will update dev nodeEuistr = %s.", std::string(dev_id).c_str());
    PR_DEBUG("dest = 0x%x.", client.node_id);
    PR_DEBUG("endpoint = 0x%x.", client.endpoint);
    PR_DEBUG("payloadType = 0x%x.", 2);
    PR_DEBUG("jitter = 0x%x.", 1);
    PR_DEBUG("ota file manufacturerId = 0x%x.", image->id.maker);
    PR_DEBUG("ota file imageTypeId = 0x%x.", image->id.image_type);
    PR_DEBUG("ota file firmwareVersion = 0x%x.", image->id.version);
    return zb_ota_notify(std::move(*image), client.node_id, client.endpoint) == ZB_OK ? 0 : 2;
}
