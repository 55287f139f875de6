/*
 * Lays out the payloads for the Groups and Scenes clusters and hands the frames to the host link
 * without waiting for answers. The narrower add and remove functions pick command and endpoint,
 * then go through one general sender per cluster, which checks the command, parses the address and
 * ends in a shared length check. Whether a scene is stored from the present state or added with
 * records is decided in one place, as the code that awaits the answer needs the same choice.
 * Button bindings are also passed on as raw data, and their result comes back as a DP report.
 */
#include "rori_z3/groups/frames.h"

#include <array>

#include "rori_z3/clusters.h"
#include "rori_z3/groups/group_file.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/bytes.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr size_t PAYLOAD_MAX_BYTES = 128;
constexpr uint8_t DP_BUTTON_BINDING = 15;

int unknown_command(uint8_t cmd_id) {
    PR_ERR("Don't support the type 0x%x.\n.!", cmd_id);
    return OPRT_NOT_SUPPORTED;
}

bool is_too_long(std::span<const uint8_t> payload) {
    if (payload.size() <= PAYLOAD_MAX_BYTES) return false;
    PR_ERR("data is too long, %zu", payload.size());
    return true;
}

// "door" becomes 04 64 6F 6F 72. A name too long for the length byte is also over
// PAYLOAD_MAX_BYTES, so send() refuses its frame.
void write_name(std::string_view name, ByteWriter& out) {
    out.u8(uint8_t(name.size())).text(name);
}

// Returns 0 with the payload in `out`, or an error, after which the caller must not send it.
int groups_payload(uint8_t cmd_id, std::span<const uint16_t> groups, std::string_view name,
                   ByteWriter& out) {
    if (cmd_id > GROUPS_ADD_IF_IDENTIFYING) return unknown_command(cmd_id);
    if (cmd_id == GROUPS_REMOVE_ALL) return 0;
    if (cmd_id == GROUPS_MEMBERSHIP) {
        // Groups 5 and 300 become 02 05 00 2C 01. An empty list is allowed and gives a lone zero
        // count.
        out.u8(uint8_t(groups.size()));
        for (const uint16_t group : groups) out.le16(group);
        return 0;
    }
    // The remaining commands concern one group, the first in the span; further ones are ignored.
    // This check also lets __gw_adapter_grp_send read groups[0] afterwards.
    if (groups.empty()) return OPRT_INVALID_PARM;
    out.le16(groups[0]);
    if (cmd_id == GROUPS_VIEW || cmd_id == GROUPS_REMOVE) return 0;
    if (cmd_id == GROUPS_ADD_IF_IDENTIFYING && name.empty()) {
        PR_ERR("Add group if indentify name null.\n!");
        return OPRT_COM_ERROR;
    }
    // A nameless group is sent with a name of one zero byte, not with an empty one: group 5 gives
    // 05 00 01 00.
    write_name(name.empty() ? std::string_view("\0", 1) : name, out);
    return 0;
}

int send(const TY_APS_FRAME_S& frame) {
    if (is_too_long(frame.data)) return OPRT_INVALID_PARM;
    PR_DEBUG("profileId[0x%04x] msgLen[%d] srcEp[0x%02x] desEp[0x%02x]", frame.profileId,
             frame.msgLen(), frame.srcEp, frame.dstEp);
    PR_DEBUG("groupId[0x%04x(%d)] clusterId[0x%04x] cmdId[0x%02x]", frame.groupId, frame.groupId,
             frame.clusterId, frame.cmdId);
    return rori_z3_send_zcl(frame);
}

// These keep their DPs of a scene on endpoint 1, as the records that they know.
bool takes_records(uint32_t uddd, uint8_t endpoint) {
    // The first kind takes records whatever endpoint was asked for, the second on endpoint 1
    // alone.
    return rori_z3_uddd_is_ty_pro(uddd) || (rori_z3_uddd_is_std_reliable(uddd) && endpoint == 1);
}

int rori_z3_sce_private_add(const DEV_IF_S& dev, uint16_t group, uint8_t scene,
                            const Z3_SCENE_DEV_S& booked) {
    if (rori_z3_uddd_is_encrypt(dev.uddd)) {
        PR_ERR("%s is encrypted and keeps no scene", dev.id.c_str());
        return OPRT_NOT_SUPPORTED;
    }
    // The objects' records come first, then the raw ones, without anything between them.
    ByteWriter records;
    for (const auto& copy : booked.objects) records.bytes(copy.record);
    for (const auto& copy : booked.raws) records.bytes(copy.record);
    // A standard device reads a standard field set: cluster, length, values.
    ByteWriter extension;
    // With 6 bytes of records a standard device gets 9 bytes, the others the bare 6. Records too
    // long for the length byte make the payload exceed its limit, and send() refuses it.
    if (!rori_z3_uddd_is_ty_pro(dev.uddd))
        extension.le16(Z3_CLUSTER_PRIVATE).u8(uint8_t(records.size()));
    extension.bytes(records.view());
    return __gw_adapter_sce_send(dev.id, SCENES_ADD, group, scene, 0, {}, extension.view(), 1);
}

}  // namespace

int __gw_adapter_grp_send(std::string_view dev_id, uint8_t cmd_id, std::span<const uint16_t> groups,
                          std::string_view name, uint8_t endpoint) {
    ByteWriter payload;
    if (const int ret = groups_payload(cmd_id, groups, name, payload)) return ret;
    // An empty id means all devices: the default address just fills the field, and the broadcast
    // flag is set below. A text that can't be parsed is an error, so it doesn't turn into a
    // broadcast.
    const std::optional<EUI64> eui64 = dev_id.empty() ? EUI64{} : z3_eui64_parse(dev_id);
    if (!eui64) return OPRT_INVALID_PARM;

    TY_APS_FRAME_S frame =
        rori_z3_frame_to(*eui64, Z3_CLUSTER_GROUPS, Z3_CMD_CLUSTER, cmd_id, payload.take());
    frame.dstEp = endpoint;
    frame.broadcast = dev_id.empty();
    // The payload has been built by now, so `groups` is known to have a first element for these
    // commands.
    if (cmd_id == GROUPS_ADD || cmd_id == GROUPS_REMOVE) frame.groupId = groups[0];
    PR_DEBUG("************ group set ***************");
    if (frame.broadcast)
        PR_DEBUG("nodeEuistr arp.");
    else
        PR_DEBUG("nodeEuistr = %s.", std::string(dev_id).c_str());
    return send(frame);
}

int __gw_adapter_sce_send(std::string_view dev_id, uint8_t cmd_id, uint16_t group, uint8_t scene,
                          uint16_t transition, std::string_view name,
                          std::span<const uint8_t> extension, uint8_t endpoint) {
    // The enhanced commands lie apart from the consecutive basic ones and are let through by name.
    if (cmd_id > SCENES_MEMBERSHIP && cmd_id != SCENES_ENHANCED_ADD &&
        cmd_id != SCENES_ENHANCED_VIEW)
        return unknown_command(cmd_id);
    const std::optional<EUI64> eui64 = z3_eui64_parse(dev_id);
    if (!eui64) return OPRT_INVALID_PARM;

    ByteWriter payload;
    payload.le16(group);
    // These two concern the whole group and carry no scene.
    if (cmd_id != SCENES_REMOVE_ALL && cmd_id != SCENES_MEMBERSHIP) payload.u8(scene);
    if (cmd_id == SCENES_ADD || cmd_id == SCENES_ENHANCED_ADD) {
        // The transition is written while the argument is evaluated, thus before the name. Group
        // 5, scene 3, no transition and no name give 05 00 03 00 00 00, and the extension follows.
        write_name(name, payload.le16(transition));
        payload.bytes(extension);
    }
    TY_APS_FRAME_S frame =
        rori_z3_frame_to(*eui64, Z3_CLUSTER_SCENES, Z3_CMD_CLUSTER, cmd_id, payload.take());
    frame.dstEp = endpoint;
    // A recall goes out as a broadcast, yet `dev_id` must still be a valid address, or the
    // function has failed above.
    if (cmd_id == SCENES_RECALL) frame.sendMode = Z3_SEND_BROADCAST;
    PR_DEBUG("************ scense set ***************");
    PR_DEBUG("nodeEuistr = %s", std::string(dev_id).c_str());
    return send(frame);
}

int __gw_adapter_grp_add(std::string_view dev_id, uint16_t group, uint8_t endpoint) {
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    // Overrides the endpoint that was asked for. The answer still matches, as the endpoint is no
    // part of the awaited request.
    if (rori_z3_uddd_is_ty_pro(dev->uddd)) endpoint = 1;
    return __gw_adapter_grp_send(dev->id, GROUPS_ADD, {&group, 1}, {}, endpoint);
}

int __gw_adapter_grp_del(std::string_view dev_id, uint16_t group, uint8_t endpoint) {
    if (dev_id.empty()) return OPRT_INVALID_PARM;  // it would go to all
    return __gw_adapter_grp_send(dev_id, GROUPS_REMOVE, {&group, 1}, {}, endpoint);
}

int __gw_adapter_all_grp_del(std::string_view dev_id) {
    if (dev_id.empty()) return OPRT_INVALID_PARM;
    // The device may be unknown. Its groups are then still deleted, with `broadcast` false.
    const DEV_IF_PTR dev = rori_iot_get_dev_if(dev_id);
    if (dev)
        PR_DEBUG("__gw_adapter_all_grp_del:dev:%s, uddd:0x%x, uddd2:0x%x", dev->id.c_str(),
                 unsigned(dev->uddd), unsigned(dev->uddd2));
    PR_DEBUG("CALL __gw_grpid_delete_by_devid .......");
    const bool broadcast = dev && rori_z3_uddd_is_group_sender(dev->uddd, dev->uddd2);
    // The gateway's records go first; if that fails, the device isn't told to leave.
    if (const int ret = __gw_grpid_delete_by_devid(dev_id, broadcast)) {
        PR_ERR("grpid_delete_by_devid err:%d", ret);
        return ret;
    }
    return __gw_adapter_grp_send(dev_id, GROUPS_REMOVE_ALL, {}, {}, Z3_ENDPOINT_ALL);
}

// SCENES_ADD needs both a device that takes records here and at least one booked copy. Otherwise
// the device is to store its present state.
Z3_SCENES_CMD_E rori_z3_sce_add_command(uint32_t uddd, uint8_t endpoint,
                                        const Z3_SCENE_DEV_S& booked) {
    const bool has_copies = !booked.objects.empty() || !booked.raws.empty();
    return has_copies && takes_records(uddd, endpoint) ? SCENES_ADD : SCENES_STORE;
}

int __gw_adapter_sce_add(const DEV_IF_S& dev, uint16_t group, uint8_t scene, uint8_t endpoint,
                         const Z3_SCENE_DEV_S& booked) {
    if (rori_z3_sce_add_command(dev.uddd, endpoint, booked) == SCENES_ADD)
        return rori_z3_sce_private_add(dev, group, scene, booked);
    // Reached by a device that takes records but has none booked. One that was asked for endpoint
    // 3 stores on endpoint 1, where it keeps its scenes.
    if (takes_records(dev.uddd, endpoint)) endpoint = 1;
    return __gw_adapter_sce_send(dev.id, SCENES_STORE, group, scene, 0, {}, {}, endpoint);
}

int __gw_adapter_sce_del(std::string_view dev_id, uint16_t group, uint8_t scene, uint8_t endpoint) {
    return __gw_adapter_sce_send(dev_id, SCENES_REMOVE, group, scene, 0, {}, {}, endpoint);
}

// Passes the raw value on unchanged as the payload of a private command, with the frame modelled
// on `to`. Other devices and DPs get OPRT_NOT_SUPPORTED.
int rori_z3_std_dp15_data_down(uint32_t uddd2, const Z3_CMD_S& cmd, const TY_APS_FRAME_S& to) {
    constexpr uint8_t CMD_BIND = 0xE1;
    if (!cmd.raw || !rori_z3_uddd2_is_std_dp39(uddd2)) return OPRT_NOT_SUPPORTED;
    if (cmd.raw->dpid != DP_BUTTON_BINDING) {
        PR_DEBUG("don't support dp.");
        return OPRT_NOT_SUPPORTED;
    }
    if (is_too_long(cmd.raw->data)) return OPRT_COM_ERROR;
    PR_DEBUG("Standart DP15 Data Down Send.");
    return rori_z3_send_zcl(
        rori_z3_frame_like(to, Z3_CLUSTER_COMMON_PRIVATE, Z3_CMD_CLUSTER, CMD_BIND, cmd.raw->data));
}

int rori_z3_button_bind_report(const TY_APS_FRAME_S& frame, std::string_view dev_id) {
    constexpr uint16_t ATTR_BOUND = 0x0001;
    if (frame.clusterId != Z3_CLUSTER_COMMON_PRIVATE) return OPRT_NOT_SUPPORTED;
    // The device is found by the frame's own address, while the report below goes out under
    // `dev_id`.
    const DEV_IF_PTR dev = rori_iot_get_dev_if(zb_eui64_text(frame.eui64));
    if (!dev || !rori_z3_uddd2_is_std_dp39(dev->uddd2)) return OPRT_NOT_SUPPORTED;
    // Zeroed, so that a value without any byte counts as a failure below.
    std::array<uint8_t, 32> value = {};
    size_t length = 0;
    if (rori_z3_GetAttributerVal(frame.data, ATTR_BOUND, value, length, frame.cmdId) != 0) {
        PR_ERR("RORI_ZCL_COMMON_PRIVATE_CLUSTER_ID Don't support this attr.");
        return OPRT_NOT_SUPPORTED;
    }
    // The sense is turned round: an attribute of 1 is reported as 0, and anything else as 1.
    const uint8_t failed = value[0] != 1;
    PR_DEBUG(failed ? "button bind group and scene fail" : "button bind group and scene success");
    const int ret = rori_z3_dev_report_raw_dp(dev_id, DP_BUTTON_BINDING, {&failed, 1});
    if (ret != 0) PR_AT_LEVEL(dp_report_level(ret), "report_dev_dp_raw_sync op_ret:%d", ret);
    return ret;
}
