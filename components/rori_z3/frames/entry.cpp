/*
 * Passes each incoming frame down a chain until someone takes it. First come the checks on the
 * sender, then the heartbeat and link record, then those who may take the frame before the
 * decoders, and last the choice by cluster. How it ended travels back as a TRACE, from which the
 * entry point writes the closing trace line. A second path starts from a remote's group command:
 * it makes up the report of one member and has it decoded, to learn which DP the group's rules
 * should run with.
 */
#include "rori_z3/frames/entry.h"

#include <algorithm>
#include <optional>

#include "group_scene/group_scene.h"
#include "gw_cntl/dev_if.h"
#include "rori_z3/clusters.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/decoders/battery.h"
#include "rori_z3/frames/dispatch.h"
#include "rori_z3/frames/green_power.h"
#include "rori_z3/frames/own_cluster.h"
#include "rori_z3/frames/sleepy_push.h"
#include "rori_z3/groups/confirmed.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/join/heartbeat.h"
#include "rori_z3/join/join.h"
#include "rori_z3/join/rounds.h"
#include "rori_z3/models/endpoints.h"
#include "rori_z3/needs/acknowledged.h"
#include "rori_z3/needs/block_transfer.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/needs/weather.h"
#include "rori_z3/own_cluster/descriptor_update.h"
#include "rori_z3/payload_log.h"
#include "runtime/bytes.h"
#include "runtime/uni_codec.h"
#include "subdev/services/gw_weather.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/join/rori_whitelist_mgr.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

// How a frame has ended, for the trace line; none: it gets no line. Whoever takes
// a frame logs its own failures, so their results are of no use here.
using TRACE = std::optional<int>;
constexpr int TRACE_UNKNOWN_DEVICE = -12804;
constexpr int TRACE_RELIABLE = -12805;
constexpr int TRACE_UNKNOWN_CHILD = -12806;

constexpr uint8_t PRIVATE_CMD_CHILD_DATA = 0x36;
constexpr uint8_t PRIVATE_CMD_WEATHER = 0x60;
constexpr int RESET_PRIVATE = 1;

// Plain Basic frames are the host's, but for the error codes and settings that
// thermostats keep there.
bool is_hosts_basic_frame(const TY_APS_FRAME_S& frame, uint32_t uddd) {
    if (frame.clusterId != Z3_CLUSTER_BASIC || frame.mfrCode != 0) return false;
    const uint8_t category = rori_z3_uddd_category(uddd);
    if (rori_z3_uddd_kind(uddd) != Z3_KIND_HA) return true;
    if (category != Z3_CAT_HEAT_COOL && category != Z3_CAT_THERMOSTAT) return true;
    // One attribute in this range, both ends included, keeps the whole frame from the host. The
    // other records in it then come along to the decoders.
    return std::ranges::none_of(
        zcl_attribute_records(frame.data, frame.cmdId).records,
        [](const ZCL_ATTR_S& attr) { return attr.id >= 0x8000 && attr.id <= 0x8009; });
}

// --- the private cluster

TRACE from_child(const DEV_IF_S& bridge, TY_APS_FRAME_S& frame, std::optional<uint16_t> number) {
    PR_DEBUG("rori trd dev data rpt");
    std::string child_id;
    size_t head_len = 0;
    const int ret = rori_reliable_trd_get_dev_id(bridge.id, frame.data, child_id, head_len);
    ByteReader in(frame.data);
    // The head is the type byte followed by the address, and `head_len` counts both: a head of 9
    // bytes leaves 8 for the address.
    const uint8_t type = in.u8();
    const auto addr = in.bytes(head_len - 1);
    if (ret != 0 || !in.ok()) {
        PR_ERR("get trd dev id err = %d", ret);
        return TRACE_UNKNOWN_CHILD;
    }
    // A child that isn't bound yet gets an answer with its type and address, and the data in this
    // frame is dropped. This counts as a normal end, hence the 0.
    if (!rori_iot_subdev_exist(child_id)) {
        PR_DEBUG("trd dev not bind, start bind");
        (void)rori_reliable_trd_send_rsp(bridge.id, {type, {addr.begin(), addr.end()}});
        return 0;
    }
    // With the head gone, the protocol code sees the payload as if the child had sent it directly.
    // The reader was set up on these bytes, so neither `in` nor `addr` may be used after this.
    frame.data.erase(frame.data.begin(), frame.data.begin() + ptrdiff_t(head_len));
    (void)rori_z3_com_pro_recv(frame, child_id, number);
    // `from_device` has noted the bridge as heard, but not the child behind it.
    rori_z3_dev_heard(child_id);
    return 0;
}

TRACE to_private_protocol(const DEV_IF_S& dev, TY_APS_FRAME_S& frame,
                          std::optional<uint16_t> number) {
    // Tested before the rest because the data belongs to another device: handled further down, it
    // would be booked on the bridge.
    if (frame.cmdId == PRIVATE_CMD_CHILD_DATA) return from_child(dev, frame, number);
    if (frame.cmdId == PRIVATE_CMD_WEATHER) {
        PR_DEBUG("zigbee dev requst weather data.");
        rori_zigbee_weather_request(dev.id, WEATHER_TYPE_ZIGBEE, frame.data);
    } else {
        (void)rori_z3_com_pro_recv(frame, dev.id, number);
    }
    return 0;
}

bool has_makers_numbers(const TY_APS_FRAME_S& frame) {
    constexpr uint16_t MAKERS_CLUSTERS = 0xFC00;
    // From 0xFC00 up the whole cluster is a maker's, so its attribute numbers can't clash with
    // standard ones. Below that, a maker's code means that attribute 0 is not the standard
    // attribute 0.
    return frame.mfrCode != 0 && frame.clusterId < MAKERS_CLUSTERS &&
           frame.cmdType == Z3_CMD_GLOBAL &&
           (frame.cmdId == ZCL_REPORT_ATTRIBUTES || frame.cmdId == ZCL_READ_ATTRIBUTES_RESPONSE);
}

TRACE to_decoders(const DEV_IF_S& dev, TY_APS_FRAME_S& frame) {
    if (has_makers_numbers(frame)) {
        frame.data = zcl_makers_attributes(frame.data, frame.cmdId);
        // Nothing is left to decode, which is no error.
        if (frame.data.empty()) return 0;
    }
    // Power configuration goes to the battery decoder whatever the category. A Basic frame is
    // first offered to the heartbeat handler, and goes on to the dispatcher unless that returns 0.
    if (frame.clusterId == Z3_CLUSTER_POWER_CONFIG) {
        PR_DEBUG("Update power config.");
        DevDataReport_PowerConfig(frame, dev.id, dev.uddd);
    } else if (frame.clusterId != Z3_CLUSTER_BASIC ||
               rori_z3_lpdev_hb_time_handle(dev.id, frame) != 0) {
        rori_z3_dev_report_dispatch(frame, dev.id, dev.uddd);
    }
    return 0;
}

// The order is fixed: decryption, then the number, then the acknowledged commands, then the
// protocol. The number is read from decrypted bytes, and what the acknowledged commands take must
// not be handled a second time below.
TRACE on_private_cluster(const DEV_IF_S& dev, TY_APS_FRAME_S& frame) {
    const uint32_t uddd = dev.uddd;
    const bool is_clear = rori_z3_com_pro_cmd_is_special(frame.clusterId, frame.cmdId);
    // An encrypting device still sends these few commands in clear, and decoding them would spoil
    // them.
    if (rori_z3_uddd_is_encrypt(uddd) && is_clear) {
        PR_DEBUG("mcu ota cmd or authkey check cmd[0x%02x] not encrypt", frame.cmdId);
    } else if (rori_z3_uddd_is_encrypt(uddd)) {
        if (const int ret = gw_encrypt_decode_data(rori_encrypt_get_ctx(), dev.id, frame)) {
            PR_ERR("decode ret:%d", ret);
            return std::nullopt;
        }
    }
    std::optional<uint16_t> number;
    // The number is the first two bytes, high byte first: 01 2C gives 300. Reading it doesn't
    // remove it from the data.
    if (rori_z3_uddd_reliable_ver(uddd) != 0) number = ByteReader(frame.data).be16();
    // A device that doesn't number its frames still gets here with the commands of its MCU update.
    if (number || (rori_z3_uddd_need_mcu_update(uddd) && is_clear)) {
        const int ret = rori_reliable_cmd_process(dev, frame);
        // Just OPRT_RELIABLE_PASS lets the frame go on. A 0 also ends it here, as a command that
        // was dealt with, and so is logged at debug level instead of as an error.
        if (ret != OPRT_RELIABLE_PASS) {
            PR_AT_LEVEL(ret == 0 ? LOG_LEVEL_DEBUG : LOG_LEVEL_ERR, "encrypt_rept:%d", ret);
            return TRACE_RELIABLE;
        }
    }
    // Three ways on: a device of the private protocol has all its commands handled there, one with
    // standard clusters goes to the decoders, and one that adds acknowledgement to standard
    // clusters has its private frames read by the protocol code.
    if (rori_z3_uddd_is_ty_pro(uddd)) return to_private_protocol(dev, frame, number);
    if (!rori_z3_uddd_is_std_reliable(uddd)) return to_decoders(dev, frame);
    PR_DEBUG("StdReliabe report");
    (void)rori_z3_com_pro_recv(frame, dev.id, number);
    return 0;
}

// --- a device of the registry

TRACE by_cluster(const DEV_IF_S& dev, TY_APS_FRAME_S& frame) {
    switch (frame.clusterId) {
        case Z3_CLUSTER_ABILITIES:
            (void)rori_z3_typ5_uddd_update(frame, dev.id, dev.uddd, dev.uddd2);
            return std::nullopt;
        case Z3_CLUSTER_PRIVATE:
            return on_private_cluster(dev, frame);
        case Z3_CLUSTER_BLOCK_TRANSFER:
            // Without this ability the cluster has no special meaning, and the frame goes to the
            // decoders like others.
            if (!rori_z3_uddd2_is_big_data(dev.uddd2)) break;
            (void)rori_svc_packet_recv(frame);
            return 0;
        case Z3_CLUSTER_GROUPS:
        case Z3_CLUSTER_SCENES:
            PR_DEBUG("group or scenes report.");
            break;
        default:
            break;
    }
    return to_decoders(dev, frame);
}

// Notes how well it was heard, and tells whether it has missed a factory reset.
bool is_being_reset(const DEV_IF_S& dev, const TY_APS_FRAME_S& frame) {
    // Stays false when the device has no link record any more, and the frame is then handled as
    // usual.
    bool reset_flag = false;
    (void)subdev_link_update(dev.id, [&](SUBDEV_LINK_S& link) {  // it may be gone by now
        PR_TRACE("Data report lastHopLqi:%d,fNodeID:%d", frame.lastHopLqi, link.parent_node_id);
        link.lqi = frame.lastHopLqi;
        reset_flag = link.reset_flag;
    });
    return reset_flag;
}

TRACE from_device(const DEV_IF_S& dev, TY_APS_FRAME_S& frame) {
    if (is_hosts_basic_frame(frame, dev.uddd)) return std::nullopt;
    rori_z3_print_msg(frame, "Data rept");
    PR_FLOW(zb_flow::gateway_up, 0, "[ devId:%s, cId:0x%04x, seqNum:%u ]", dev.id.c_str(),
            frame.clusterId, unsigned(frame.seqNum));
    // Stands before the tests below, so that a frame which is dropped or taken there still counts
    // as a sign of life. Basic frames left to the host have already returned.
    rori_z3_dev_heard(dev.id);
    // Each frame of such a device makes the gateway send the reset again, and its data is dropped.
    // This goes on until the flag is cleared, as `rori_z3_reset_result_recv` does.
    if (is_being_reset(dev, frame)) {
        PR_WARN("dev[%s] enter reset factory,don't report data", dev.id.c_str());
        (void)rori_z3_dev_reset(dev, RESET_PRIVATE);
        return 0;
    }
    PR_DEBUG("dev_if->uddd = 0x%08x.", unsigned(dev.uddd));
    if (rori_z3_uddd_is_sleepy(dev.uddd) && frame.clusterId == Z3_CLUSTER_WAKE)
        rori_z3_lp_dev_add(dev.id);
    rori_z3_query_init_data_ok(dev.id);

    // Whoever waits for this answer gets it before a script can take the frame.
    if (rori_z3_grp_sce_answer(dev.id, frame)) return 0;
    if (rori_z3_lua_data_report(frame) == 0) {
        PR_DEBUG("devDataDown report by lua success. %s", dev.id.c_str());
        return std::nullopt;
    }
    // The hook sees the frame, but has no say in whether it goes on.
    if (const auto& hook = rori_whitelist_get_cbs()) hook(frame);
    return by_cluster(dev, frame);
}

// `uddd`: of the sender, if it has a record.
TRACE route(TY_APS_FRAME_S& frame, const std::string& id, uint32_t& uddd) {
    // Comes before the checks on the sender, because the switch is named inside the payload and
    // not by `frame.eui64`.
    if (frame.profileId == Z3_PROFILE_GREEN_POWER && frame.clusterId == Z3_CLUSTER_GREEN_POWER) {
        PR_DEBUG("DataReport Is green power");
        rori_z3_GreenPower_DataReport_process(frame);
        return 0;
    }
    if (!rori_z3_dev_del_unknown(id, false, false)) {
        PR_WARN("Join permit status is FALSE or gw is initing, so don't handle.");
        return TRACE_UNKNOWN_DEVICE;
    }
    if (rori_z3_user_dev_find(id)) {
        rori_z3_print_msg(frame, "Data rept");
        if (const int ret = rori_z3_user_dev_report(frame))
            PR_ERR("rori_z3_user_dev_report err: %d", ret);
        return std::nullopt;
    }
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) {
        PR_WARN("Waring:Don't found device dev_id: %s.", id.c_str());
        return TRACE_UNKNOWN_DEVICE;
    }
    // Set for the caller's trace line. It stays 0 when the frame ends before this point.
    uddd = dev->uddd;
    return from_device(*dev, frame);
}

// --- a remote's command to a group

// The first member that follows the group's commands.
DEV_IF_PTR first_follower(uint16_t group_start) {
    std::string id;
    // The index runs until the registry returns an error, which serves as the end of the list.
    for (size_t index = 0; rori_iot_get_one_dev_by_group_scene(group_start, 0, index, id) == 0;
         ++index) {
        DEV_IF_PTR dev = rori_iot_get_dev_if(id);
        if (!dev) PR_ERR("Don't found device dev_id: %s.", id.c_str());
        // A member without a record ends the search with null, while senders and members of the
        // illuminance category are passed over.
        if (!dev || (!rori_z3_uddd_is_group_sender(dev->uddd, dev->uddd2) &&
                     rori_z3_uddd_category(dev->uddd) != Z3_CAT_ILLUMINANCE))
            return dev;
    }
    PR_ERR("rori_iot_get_one_dev_by_group_scene error: group_id:%u, sce_id:%u.", group_start, 0);
    return nullptr;
}

// The DP that a member has reported, or 0; none when no member could be asked to.
std::optional<uint8_t> report_for_group(const Z3_GROUP_SCENE_S& command, uint16_t group_start) {
    constexpr uint8_t FOLLOWERS[] = {Z3_CAT_ON_OFF_LIGHT, Z3_CAT_SMART_PLUG, Z3_CAT_OUTLET,
                                     Z3_CAT_DIMMABLE_LIGHT, Z3_CAT_COLOUR_LIGHT};
    const DEV_IF_PTR dev = first_follower(group_start);
    if (!dev) return std::nullopt;
    // `groupId` is what makes the decoders fill in `trigDpId`, which is returned below. The frame
    // carries no sender address, so the dispatcher is given the id separately.
    TY_APS_FRAME_S frame = {
        .clusterId = command.cluster_id, .groupId = command.group_id, .cmdType = Z3_CMD_GLOBAL};
    (void)rori_z3_get_ep_by_grp_indx(dev->uddd, command.group_id, frame.srcEp);  // else it stays 0
    const uint8_t category = rori_z3_uddd_category(dev->uddd);
    PR_DEBUG("usTyDevId:%d, src_ep:%d.", category, frame.srcEp);
    if (!std::ranges::count(FOLLOWERS, category)) {
        PR_ERR("Don't support device id: 0x%02x.", category);
        return std::nullopt;
    }
    if (frame.srcEp == 0) {
        PR_ERR("Group:%d report handle error,because src ep is 0.", command.group_id);
        return std::nullopt;
    }
    if (_z3_cmd_change_to_report_data(frame, command) != 0) {
        PR_ERR("_z3_cmd_change_to_report_data error");
        return std::nullopt;
    }
    rori_z3_dev_report_dispatch(frame, dev->id, dev->uddd);
    return frame.trigDpId;
}

}  // namespace

void rori_z3_dev_data_report(TY_APS_FRAME_S& frame) {
    const std::string id = zb_eui64_text(frame.eui64);
    uint32_t uddd = 0;
    // The condition asks whether there is a value, not whether it differs from 0: a frame that
    // ended well gets its line too.
    if (const TRACE trace = route(frame, id, uddd))
        PR_FLOW(zb_flow::gateway_end, *trace, " [ devId:%s, uddd:0x%08x, seqNum:%u ]", id.c_str(),
                unsigned(uddd), unsigned(frame.seqNum));
}

void rori_z3_dev_heard(std::string_view dev_id) {
    if (const int ret = rori_iot_fresh_dev_hb(dev_id)) PR_ERR("rori_iot_fresh_dev_hb err:%d", ret);
    // Runs even when the refresh has failed, since a child of a bridge may be known to the hook.
    if (const auto& hook = rori_reliable_trd_get_ops().heard) hook(dev_id);
}

void rori_z3_grp_scene_trigger(const Z3_GROUP_SCENE_S& command) {
    // A group has up to ten ids, one for each gang.
    const bool is_scene = command.scene_id != 0;
    // Group ids go in tens: a command to 4127 belongs to the group that starts at 4120. The full
    // id is still needed, to find the endpoint. A scene's group id is used as it is.
    const auto group_start = uint16_t(command.group_id - (is_scene ? 0 : command.group_id % 10));
    // A scene needs no DP, so it gets 0 and goes on. A group command without a usable member ends
    // here, and no rule runs.
    const std::optional<uint8_t> dpid = is_scene ? 0 : report_for_group(command, group_start);
    if (!dpid) return;
    PR_DEBUG("Dev triggle group_start:%u, group:%u scene:%u, dp_id:%d.", group_start,
             command.group_id, command.scene_id, *dpid);
    (void)rori_iot_group_scene_cmd_exec(std::to_string(group_start), command.scene_id, *dpid);
}

int _z3_cmd_change_to_report_data(TY_APS_FRAME_S& frame, const Z3_GROUP_SCENE_S& command) {
    constexpr uint8_t KIND_MASK = 0x05;  // of the frame control: the cluster's own, no maker's
    constexpr uint8_t MOVE_TO_LEVEL = 0x00;
    const bool is_level = command.cluster_id == Z3_CLUSTER_LEVEL;
    if (!is_level && command.cluster_id != Z3_CLUSTER_ON_OFF) {
        PR_ERR("Group report don't support clusterid:0x%04x.", command.cluster_id);
        return OPRT_COM_ERROR;
    }
    ByteReader in(command.zcl);
    const uint8_t control = in.u8();
    in.skip(1);  // the sequence number
    const uint8_t cmd = in.u8();
    // The commands off and on are 0 and 1, just like the values of the attribute, so the command
    // is the value. A level stands in the byte after the command.
    const uint8_t value = is_level ? in.u8() : cmd;
    // Control bytes 0x01 and 0x11 pass, while 0x05, with a maker's code, doesn't. Thus 01 2A 01
    // gives on, and 01 2A 00 80 for the level cluster gives 0x80. Toggle, command 2, is refused
    // because it doesn't tell the new state.
    if (!in.ok() || (control & KIND_MASK) != 0x01 || (is_level ? cmd != MOVE_TO_LEVEL : cmd > 1)) {
        PR_ERR("Don't support frame control. len = %zu. %s", command.zcl.size(),
               uni_hex_to_ascs(command.zcl).c_str());
        return OPRT_COM_ERROR;
    }
    frame.cmdId = ZCL_REPORT_ATTRIBUTES;
    // The id has its low byte first, then comes type 0x20, an unsigned byte, and the value.
    // Switching on gives 00 00 20 01.
    frame.data = {0x00, 0x00, 0x20, value};  // attribute 0, of one byte
    return 0;
}
