/*
 * Runs one command through the real dispatch and turns what reaches the host into text that a test
 * can compare. send and send_raw build the command, run passes it down, and host_channel_send
 * decodes each message back into world.frames. The functions of the gateway and the services
 * answer from world, so a test sets its inputs there before it sends. Frames and log belong to the
 * last command and are cleared by the next; lock commands, reports and cleared DPs add up. Inputs
 * stay as set until the test changes them.
 */
#include "tests/components/rori_z3/encoders/encoder_world.h"

#include "group_scene/group_scene.h"
#include "rori_z3/command/data_down.h"
#include "rori_z3/encoders/temp_ctrl.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/network_state.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_ext_api.h"
#include "tal_zigbee_host_slabs/host_channel.h"

ENCODER_WORLD_S world;

namespace {

// Outlives the command, so a direct call of the dispatch meets the same kind of device as the last
// send.
uint32_t device_uddd = 0;
// Counts failed sends as well, or the numbers in failing_sends would shift.
size_t sends = 0;
// Null until device_holds is called; until then no DP has a known value.
std::shared_ptr<DEV_CNTL_S> device_dps;

// A group frame to 20001 with cluster 6 and command 1 becomes "@20001 0006 01". The checks on
// address and source endpoint cover each frame that is turned into text, so the tests needn't
// repeat them.
std::string text_of_frame(const TY_APS_FRAME_S& frame) {
    EXPECT_EQ(zb_eui64_text(frame.eui64), DEVICE);
    EXPECT_EQ(frame.srcEp, 1);
    std::string text = frame.sendMode == Z3_SEND_GROUP ? '@' + std::to_string(frame.groupId)
                                                       : std::to_string(frame.dstEp);
    text += ' ' + uni_hex_to_ascs(ByteWriter().be16(frame.clusterId).view()) + ' ';
    if (frame.cmdType == Z3_CMD_CLUSTER)
        text += uni_hex_to_ascs(BYTES{frame.cmdId});
    else if (frame.cmdType == Z3_CMD_GLOBAL)
        text += frame.cmdId == 0 ? "read" : frame.cmdId == 2 ? "write" : "?";
    // Without a payload there is no space at the end, which the expected texts rely on.
    if (!frame.data.empty()) text += ' ' + uni_hex_to_ascs(frame.data);
    std::ranges::transform(text, text.begin(), uni_tolower);
    return text;
}

SENT_S run(uint32_t uddd, const Z3_CMD_S& cmd) {
    tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, 1024, tkl_log_output);
    // Collects the lines in world.log, where tests look for a message or make sure that something
    // is absent.
    tal_log_add_output_term("def_output", [](std::string_view line) { world.log += line; });
    device_uddd = uddd;
    // Failures are numbered from 0 within one command, so the count starts anew.
    sends = 0;
    world.frames.clear();
    world.log.clear();
    SENT_S sent = {.result = rori_z3_dev_data_down(DEVICE, cmd)};
    for (const TY_APS_FRAME_S& frame : world.frames)
        sent.frames += (sent.frames.empty() ? "" : "; ") + text_of_frame(frame);
    return sent;
}

}  // namespace

// Lets a failed comparison show the frames and the result as the tables write them.
std::ostream& operator<<(std::ostream& out, const SENT_S& sent) {
    return out << '"' << sent.frames << "\", " << sent.result;
}

// The group travels as decimal text, "0" when the command is for the device alone.
SENT_S send(uint32_t uddd, DPS dps, DTT_TYPE_E type, uint16_t group) {
    const DP_OBJ_CMD_S cmd = {DP_CMD_MQ, type, DEVICE, std::to_string(group), std::move(dps)};
    return run(uddd, {.obj = &cmd});
}

SENT_S send_raw(uint32_t uddd, uint8_t dpid, BYTES data) {
    const DP_RAW_CMD_S cmd = {.cid = DEVICE, .dpid = dpid, .data = std::move(data)};
    return run(uddd, {.raw = &cmd});
}

void device_holds(const DPS& dps) {
    std::vector<std::string> entries;
    for (const OBJ_DP_S& dp : dps)
        entries.push_back(R"({"mode":"rw","type":"obj","id":)" + std::to_string(dp.dpid) +
                          R"(,"property":{"type":"value","min":0,"max":1000,"scale":0}})");
    // If the schema is refused, this leaves only device_holds; the calling test runs on.
    ASSERT_EQ(gw_create_dev_cntl(DEVICE, '[' + uni_join(entries, ',') + ']', device_dps), 0);
    for (const OBJ_DP_S& dp : dps) {
        // A value of 0 keeps the state that the schema gave it, so it can't serve as a known zero.
        if (dp_number(dp) == 0) continue;
        device_dps->find(dp.dpid)->prop.prop_value.value = dp_number(dp);
        device_dps->find(dp.dpid)->pv_stat = PV_CONFIRMED;
    }
}

// Each case needs at least one DP, as the trace names the first. An empty logged text is found in
// any log and so checks nothing.
void expect_all(std::initializer_list<CASE_S> cases) {
    for (const CASE_S& c : cases) {
        SCOPED_TRACE(testing::Message() << "DP " << int{c.dps[0].dpid} << " = "
                                        << dp_number(c.dps[0]) << " of 0x" << std::hex << c.uddd);
        EXPECT_EQ(send(c.uddd, c.dps), (SENT_S{c.frames, c.result}));
        EXPECT_THAT(world.log, testing::HasSubstr(c.logged));
    }
}

// --- the host

bool rori_z3_host_is_connected() {
    return true;
}

int host_channel_send(uint16_t, const TY_Z3_MSG_S& msg) {
    // With {0} the first of two frames returns -1 and is not stored, so the second becomes
    // world.frames[0].
    if (world.failing_sends.contains(sends++)) return -1;
    EXPECT_TRUE(host_decode(msg.payload, world.frames.emplace_back()));
    return 0;
}

// --- the gateway

DEV_IF_PTR rori_iot_get_dev_if(std::string_view id) {
    auto dev = std::make_shared<DEV_IF_S>();
    dev->id = id;
    dev->uddd = device_uddd;
    dev->uddd2 = world.uddd2;
    // Any id but DEVICE is an unknown device.
    return id == DEVICE ? dev : nullptr;
}

int rori_iot_ext_dp_cntl_clear_flag(std::string_view id, uint8_t dpid) {
    EXPECT_EQ(id, DEVICE);
    world.no_longer_repeated.push_back(dpid);
    return 0;
}

std::shared_ptr<DEV_CNTL_S> rori_iot_ext_get_dev_cntl(std::string_view) {
    return device_dps;
}

int get_dev_dp_value(std::string_view id, uint8_t dpid, OBJ_DP_S& out) {
    const DP_CNTL_S* dp = device_dps && id == DEVICE ? device_dps->find(dpid) : nullptr;
    // No schema, no such DP and no value yet all give -6.
    if (!dp || dp->pv_stat == PV_NONE) return -6;
    out = num(dpid, dp->prop.prop_value.value);
    return 0;
}

int rori_z3_dev_report_obj_dp(std::string_view id, std::span<const OBJ_DP_S> dps, uint8_t, bool) {
    EXPECT_EQ(id, DEVICE);
    world.reported.insert(world.reported.end(), dps.begin(), dps.end());
    return 0;
}

std::vector<std::string> rori_iot_group_get_dev_list(uint16_t) {
    return world.flags;
}

int rori_iot_get_group_scene_by_dev(uint16_t& group_id, uint16_t&, size_t index,
                                    std::string_view id) {
    // Past the end the group is left untouched and the result is still 0, so the caller must tell
    // by the group it had put there.
    if (id == DEVICE && index < world.groups.size()) group_id = world.groups[index];
    return 0;
}

int rex_encrypt_process_cmd(ENCRYPT_CTX_E ctx, const REX_LOCK_CMD_S& cmd) {
    EXPECT_EQ(ctx, ENCRYPT_CTX_REX);
    world.lock_commands.push_back(cmd);
    return world.service_result;
}

int temp_ctrl_dp_to_zcl(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    // The frame stays empty; just the result passes through.
    return world.service_result;
}
