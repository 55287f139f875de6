// The interview logs the devices that it doesn't know, so its results are dropped here.
#include "tal_zigbee_host_slabs/loop/host_reports.h"

#include <utility>

#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_ext_api.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "tal_zigbee_host_slabs/interview/rori_gw_host_device_join.h"
#include "tal_zigbee_host_slabs/join/rori_gw_host_whitelist.h"
#include "tal_zigbee_host_slabs/loop/host_backup.h"
#include "tal_zigbee_host_slabs/loop/host_commands.h"
#include "tal_zigbee_host_slabs/loop/host_incoming.h"
#include "tal_zigbee_host_slabs/loop/host_network.h"
#include "tal_zigbee_host_slabs/loop/host_process.h"
#include "tal_zigbee_host_slabs/loop/host_state.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/ops/link_quality.h"
#include "tal_zigbee_host_slabs/ops/network_scan.h"

namespace {

constexpr int64_t OTA_REPORT_GAP_MS = 10'000;
constexpr int64_t TIME_FRESH_MS = 10'000;

void tell(FROM_HOST_E type, const auto& payload) {
    (void)rori_msg_send_now(host_msg(type, payload));  // logged
}

// --- the network and the gateway's own endpoint

void rori_z3_StackStatusCb(uint8_t status) {
    PR_NOTICE(" Waring: zigbee task status change: status:%d.", status);
    if (status == ZB_NETWORK_DOWN) {
        rori_gw_host_set_network_status(HOST_NETWORK_DOWN);
    } else if (status == ZB_NETWORK_UP) {
        rori_gw_host_set_network_status(HOST_NETWORK_UP);
        host_backup_on_network_up();
        host_radio_is_up();
        tell(FROM_HOST_E::stack_up, status);
    } else {
        PR_WARN(" Waring: task status change: status: %d.", status);
        host_backup_look();  // the radio may have changed its PAN id or channel by itself
    }
}

// We are asked once an hour. Of several answers to the last time's requests one may be left.
uint32_t take_time(uint32_t& stored) {
    if (plat_now_ms() - host_state().time_told_ms > TIME_FRESH_MS) stored = 0;
    if (stored == 0) (void)rori_gw_host_send_time_req();  // we are asked again
    return std::exchange(stored, 0);
}

uint32_t rori_z3_GetUtcTimeCb() {
    return take_time(host_state().utc_time);
}

uint32_t rori_z3_GetLocalTimeCb() {
    return take_time(host_state().local_time);
}

void rori_z3_IdentifyCb(uint16_t seconds) {
    PR_DEBUG(" Identify time:%d.", seconds);
    tell(FROM_HOST_E::identify, seconds);
}

void rori_z3_GrpSceneReportCb(const Z3_GROUP_SCENE_S& report) {
    PR_DEBUG(" Grp or Sce report.gid：0x%04X, sid:0x%04x", report.group_id, report.scene_id);
    tell(FROM_HOST_E::group_scene, report);
}

void rori_z3_LqiCb(const EUI64* given, uint16_t node, int8_t rssi, uint8_t lqi, uint16_t parent) {
    if (node == ZB_COORDINATOR) {
        PR_DEBUG("NCP no need hand RSSI/LQI!");
        return;
    }
    if (route_chain_link_check(node, parent) != 0) return;
    EUI64 eui64 = given ? *given : EUI64{};
    if (!given && tal_zigbee_host_get_eui64(0, eui64, node) != 0) return;
    const Z3_LINK_QUALITY_S link{zb_eui64_text(eui64), rssi, lqi, node, parent};
    PR_DEBUG("lqi_get : found NodeId:%s and send Rssi:%d, Lqi:%d, fNodeId=%04X", link.id.c_str(),
             rssi, lqi, parent);
    tell(FROM_HOST_E::link_quality, link);
}

void rori_z3_SendFailPowerCb(uint16_t = 0) {
    if (const int8_t power = host_state().forced_tx_power)
        PR_DEBUG("host force_tx_power has set so not change. %d", power);
}

uint16_t rori_z3_SendFailNodeCb(uint16_t node) {
    return node;
}

// --- updates of devices

void rori_z3_OtaEndCb(const EUI64& eui64, uint8_t status, uint32_t version) {
    tell(FROM_HOST_E::update_end, Z3_OTA_END_S{eui64, status, version});
}

void rori_z3_OtaProgressCb(const EUI64& eui64, uint32_t offset) {
    auto& reported_ms = host_state().ota_reported_ms;
    if (reported_ms && plat_now_ms() - *reported_ms <= OTA_REPORT_GAP_MS) return;
    reported_ms = plat_now_ms();
    tell(FROM_HOST_E::update_progress, Z3_OTA_PROGRESS_S{eui64, offset});
}

// --- coming and going

void rori_z3_ReadAttrRspCb(TY_APS_FRAME_S frame, uint16_t cluster, ZB_BYTES records) {
    if (!host_resolve_sender(frame)) return;
    frame.clusterId = cluster;
    frame.data.assign(records.begin(), records.end());
    host_take_read_answer(std::move(frame));
}

void rori_z3_ActiveEpRspCb(const EUI64& eui64, uint16_t, ZB_BYTES endpoints) {
    (void)dev_active_ep_rsp_handle(eui64, endpoints);
}

void rori_z3_DeviceLeaveCb(const EUI64& eui64, bool removed) {
    const std::string id = zb_eui64_text(eui64);
    rori_gw_host_table_info_del(id);
    if (removed) PR_FLOW(zb_flow::host_app_del_dev, 0, " [ devId:%s ]", id.c_str());
    (void)dev_reset_del_handle(eui64, removed);
}

void rori_z3_DeviceRejoinCb(const EUI64& eui64) {
    const std::string id = zb_eui64_text(eui64);
    PR_DEBUG(" Dev:%s, rori_z3_DeviceRejoinCb.", id.c_str());
    rori_z3_SendFailPowerCb();
    rori_gw_host_rejoin_mark(id);
    tell(FROM_HOST_E::rejoined, eui64);
}

// The EUI-64 is a copy: the entry that it may come from is deleted here.
int rori_z3_DevJoinDoubleCb(EUI64 eui64, uint16_t node) {
    const std::string id = zb_eui64_text(eui64);
    PR_DEBUG(" dev:%s not find dev_rejoin_table, tragger rori_z3_FastDevJoinCb.", id.c_str());
    if (node != ZB_COORDINATOR) (void)tal_zigbee_host_delete_device_data(0, id);
    return dev_join_restart(eui64, node);
}

bool rori_z3_WhitelistCheckCb(const EUI64& eui64) {
    const std::string id = zb_eui64_text(eui64);
    if (!whitelist_timeout_check(id)) return false;
    PR_NOTICE("whitelist dev:%s join", id.c_str());
    return true;
}

// A stranger has answered. It may be a device of the mode that the gateway is not in.
void rori_z3_AddrRspCb(const EUI64& eui64, uint16_t node) {
    const std::string id = zb_eui64_text(eui64);
    if (host_state().permit != HOST_PERMIT_CLOSED) {
        PR_DEBUG(
            "Recv ieee or netaddr rsp, but net is opened, so don't handle.  the dev:%s, "
            "nodeId:0x%04x.",
            id.c_str(), node);
        return;
    }
    if (rori_z3_WhitelistCheckCb(eui64) || node == ZB_COORDINATOR) return;
    if (subdev_other_mode_has_devices(rori_gw_host_config_get().engr_mode)) return;
    PR_NOTICE(
        "Recv ieee or netaddrrsp, but net is closed and device table is null, so will del the "
        "dev:%s, nodeId:0x%04x.",
        id.c_str(), node);
    (void)tal_zigbee_host_delete_device(0, {.id = id, .no_retry = true, .node_id = node});
}

void rori_z3_LeaveReqCb(const EUI64& eui64, uint16_t node, uint8_t flags) {
    if (eui64 == EUI64{})
        PR_DEBUG("device mac is null,return.");
    else
        tell(FROM_HOST_E::leave_sent, Z3_LEAVE_SENT_S{eui64, node, flags});
}

// --- Green Power

// CRC-16/XMODEM of the identifier, least significant byte first and each byte
// bit-reversed; then its high byte XOR its low one. Real switches may differ.
uint8_t gpd_check_byte(const ZB_GPD_ADDRESS_S& address) {
    uint16_t crc = 0;
    for (const uint8_t byte :
         std::span(address.id).first(address.application == ZB_GP_BY_IEEE ? 8 : 4)) {
        for (int bit = 0; bit < 8; ++bit) {
            const bool carry = ((crc >> 15 ^ byte >> bit) & 1) != 0;
            crc = uint16_t(crc << 1 ^ (carry ? 0x1021 : 0));
        }
    }
    return uint8_t(crc >> 8 ^ crc);
}

bool read_gpd_record(const ZB_GP_RECORD& record, uint8_t expected_check, TY_Z3_DEV_IF_S& dev) {
    constexpr uint8_t OUR_RECORD = 0x10;
    constexpr size_t NAME_SIZE = 8, MODEL_SIZE = 6;
    ByteReader in(record);
    if (const uint8_t kind = in.u8(); kind != OUR_RECORD) {
        PR_ERR("Not rori GPD,not allow join! %d", kind);
        return false;
    }
    dev.manuName = in.padded_text(NAME_SIZE);
    dev.appVer = in.u8();
    dev.modeId = in.padded_text(MODEL_SIZE);
    if (const uint8_t check = in.u8(); check != expected_check) {
        PR_ERR("No authorization ,not allow join! dest_check: %2x ,src_check: %2x", expected_check,
               check);
        return false;
    }
    if (dev.manuName.size() == NAME_SIZE) return true;
    PR_ERR("Invalid manuName PID !!!!");
    PR_ERR("manuName:%s", uni_printable(dev.manuName).c_str());
    return false;
}

void rori_z3_GpdJoinCb(const ZB_GPD_ADDRESS_S& address, uint8_t device_id,
                       const ZB_GP_RECORD& record) {
    PR_DEBUG("Green power device fast dev join");
    TY_Z3_DEV_IF_S dev;
    dev.nodeEuiStr = zb_eui64_text(address.id);
    dev.nodeId = ZB_NO_NODE;
    dev.ucEndNum = 1;
    dev.ucEnd[0] = ZB_GP_ENDPOINT;
    dev.profileId[0] = ZB_GP_PROFILE;
    dev.devid[0] = device_id;
    dev.clusters[0][0] = 0x0021;
    const uint8_t check = gpd_check_byte(address);
    PR_DEBUG("GpdDevID:%s, nodeId:0x%X ,crc:0x%x", dev.nodeEuiStr.c_str(), dev.nodeId, check);
    if (read_gpd_record(record, check, dev) &&
        rori_msg_send_now(host_msg(FROM_HOST_E::joined, dev)) == 0)
        return;
    PR_ERR("Invalid GPD, will Mandatory leave");
    (void)tal_zigbee_host_delete_device(
        0, {.id = dev.nodeEuiStr, .node_id = ZB_NO_NODE, .profile_id = ZB_GP_PROFILE});
}

void rori_z3_GpdLeaveCb(const ZB_GPD_ADDRESS_S&) {
    PR_DEBUG("Green power leave");
}

}  // namespace

int host_reports_register() {
    const RORI_HOST_REPORT_CBS_S cbs{
        .new_device = dev_simple_desc_rsp_handle,
        .device_leave = rori_z3_DeviceLeaveCb,
        .read_attr_rsp = rori_z3_ReadAttrRspCb,
        .active_ep_rsp = rori_z3_ActiveEpRspCb,
        .command_received = rori_z3_CommandReceivedCb,
        .dev_online_fresh = rori_z3_DevOnlineFresh,
        .stack_status = rori_z3_StackStatusCb,
        .get_utc_time = rori_z3_GetUtcTimeCb,
        .ota_end = rori_z3_OtaEndCb,
        .ota_progress = rori_z3_OtaProgressCb,
        .bind_rsp = dev_bind_rsp_handle,
        .device_rejoin = rori_z3_DeviceRejoinCb,
        .get_local_time = rori_z3_GetLocalTimeCb,
        .fast_dev_join = rori_z3_FastDevJoinCb_handle,
        .send_fail_power = rori_z3_SendFailPowerCb,
        .lqi = rori_z3_LqiCb,
        .identify = rori_z3_IdentifyCb,
        .dev_join_double = rori_z3_DevJoinDoubleCb,
        .addr_rsp = rori_z3_AddrRspCb,
        .grp_scene_report = rori_z3_GrpSceneReportCb,
        .gpd_join = rori_z3_GpdJoinCb,
        .gpd_leave = rori_z3_GpdLeaveCb,
        .whitelist_check = rori_z3_WhitelistCheckCb,
        .network_scan = rori_host_network_scan_cb,
        .network_scan_status = rori_host_network_scan_status,
        .special_cluster = {},
        .node_id_change = host_sender_found,
        .leave_req = rori_z3_LeaveReqCb,
        .send_fail_node = rori_z3_SendFailNodeCb,
    };
    return tal_zigbee_host_set_report_cbs(0, cbs);
}
