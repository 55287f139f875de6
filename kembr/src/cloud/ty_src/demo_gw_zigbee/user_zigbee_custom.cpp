/*
 * Carries on/off states between the Zigbee radio and the gateway core. Joins and leaves from the
 * radio become queued binds and unbinds, its attribute frames become data point reports, and the
 * core's commands become on/off frames. Devices bound here carry MARKER in `uddd`, and check_own
 * looks for it before a frame is used or a command is sent. After the init has registered both
 * sets of callbacks, all work starts from them.
 */
#include "kembr/src/cloud/ty_src/demo_gw_zigbee/user_zigbee_custom.h"

#include <cstdio>

#include "kembr/src/cloud/ty_src/demo_gw_zigbee/user_zigbee_svc.h"
#include "panel_svc/gw_thread_pool_encap.h"
#include "rori_z3/network/start.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "runtime/workq.h"
#include "smart_frame/dp_report.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/needs.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"
#include "zigbee_svc/rori_zigbee_api.h"

namespace {

constexpr uint8_t DEV_TYPE = DEV_TYPE_USER_MIN;
constexpr uint32_t MARKER = 0x0100;  // the `uddd` of the devices bound here
constexpr std::string_view MODEL_PREFIX = "TS0001";
constexpr uint8_t GANGS = 6;
constexpr uint32_t HB_TIMEOUT_S = 120;
constexpr uint32_t HB_QUERIES = 3;

constexpr uint16_t PROFILE_HOME = 0x0104;
constexpr uint16_t CLUSTER_BASIC = 0x0000;
constexpr uint16_t CLUSTER_ON_OFF = 0x0006;
constexpr uint16_t ATTR_ON_OFF = 0x0000;
// All are asked for in one read, but z3_onoff_report_to_dp takes only ATTR_ON_OFF from the answer.
constexpr uint16_t STATUS_ATTRS[] = {ATTR_ON_OFF, 0x4001, 0x4002, 0x8001, 0x8002, 0x5000};
constexpr uint8_t ALL_ENDPOINTS = 0xFF;
constexpr uint8_t PROFILE_WIDE = 0;
constexpr uint8_t CLUSTER_SPECIFIC = 1;

int logged(const char* call, int ret) {
    if (ret != OPRT_OK) PR_ERR("%s err: %d", call, ret);
    return ret;
}

// Tells two refusals apart: OPRT_COM_ERROR for a device that is unknown or not bound yet,
// OPRT_NOT_SUPPORTED for one that was bound with another marker.
int check_own(std::string_view dev_id) {
    const DEV_IF_PTR dev = rori_iot_get_dev_if(dev_id);
    if (!dev || !dev->bind) {
        PR_WARN("%s is not bind", uni_printable(dev_id).c_str());
        return OPRT_COM_ERROR;
    }
    if (dev->uddd == MARKER) return OPRT_OK;
    PR_WARN("device_id: %04x is not supported", dev->uddd);
    return OPRT_NOT_SUPPORTED;
}

// --- to the device

int send_on_off(TY_ZIGBEE_ZCL_FRAME_S frame) {
    // Fills in what the reads and the commands share. The frame comes by value, so callers name
    // only the members that differ.
    frame.profile_id = PROFILE_HOME;
    frame.cluster_id = CLUSTER_ON_OFF;
    frame.src_ep = 1;
    return logged("rori_zigbee_send_data", rori_zigbee_send_data(frame));
}

// Endpoint 0xFF reaches all endpoints of the device, so one frame asks every gang. The answers
// come back later through on_frame, each with its own source endpoint. The attribute ids go out
// low byte first, as ZCL wants them: 0x4001 is sent as 01 40.
int z3_onoff_attr_read(std::string_view dev_id) {
    ByteWriter attrs;
    for (const uint16_t attr : STATUS_ATTRS) attrs.le16(attr);
    return send_on_off({.dev_id = std::string(dev_id),
                        .dst_ep = ALL_ENDPOINTS,
                        .cmd_type = PROFILE_WIDE,
                        .command = ZCL_READ_ATTRIBUTES,
                        .msg = attrs.take()});
}

int __z3_dev_get_status(std::string_view dev_id) {
    const int ret = check_own(dev_id);
    return ret != OPRT_OK ? ret : z3_onoff_attr_read(dev_id);
}

// Each data point is judged by itself, so a bad one is logged and the rest are still sent. Data
// point 3 with true becomes command 1 (on) for endpoint 3, with false command 0 (off); data point
// 7 is beyond GANGS and is skipped.
void z3_custom_dp_cmd_send(const SF_OBJ_CMD_S& cmd) {
    for (const OBJ_DP_S& dp : cmd.dps) {
        if (dp.dpid < 1 || dp.dpid > GANGS)
            PR_WARN("dpid: %d is not supported", dp.dpid);
        else if (dp.type != PROP_BOOL)
            PR_WARN("dp type: %d invalid", dp.type);
        else
            send_on_off({.dev_id = cmd.cid,
                         .dst_ep = dp.dpid,
                         .cmd_type = CLUSTER_SPECIFIC,
                         .command = dp_number(dp) != 0});
    }
}

void set_heartbeat(std::string_view dev_id) {
    logged("rori_iot_set_dev_hb_cfg",
           rori_iot_set_dev_hb_cfg(dev_id, HB_TIMEOUT_S, HB_QUERIES, false));
}

void z3_custom_hb_cfg_all() {
    SUBDEV_ITER_S walk;
    while (const DEV_IF_PTR dev = rori_iot_dev_if_traversal(walk)) {
        // The walk meets devices of all types. Only those of DEV_TYPE get the heartbeat settings;
        // for the others, check_own stops the status read before anything is sent.
        if (dev->tp == DEV_TYPE) set_heartbeat(dev->id);
        (void)__z3_dev_get_status(dev->id);  // logs why not
    }
}

// --- from the radio

void on_radio_up(std::string_view version) {
    PR_DEBUG("ncp initiation completed, version: %s", uni_printable(version).c_str());
    // The walk over the devices runs on the work queue, so the radio's callback returns without
    // waiting for it. It serves devices that the core already knows; one that is bound later gets
    // the same treatment from on_bound.
    LOG_CALL(tal_workq_schedule(WORKQ_SYSTEM, z3_custom_hb_cfg_all));
}

// An unbind waits for the cloud, and a bind must not overtake it.
void in_turn(TP_ENCAP_TASK_S task) {
    // One slot for all binds and unbinds, because only tasks that share it keep their order. It is
    // made at the first use and never deleted, so no destructor runs on it while the process
    // exits.
    static auto* slot = new GW_THRD_TEMP_HDL;
    (void)gw_tp_encap_start_temp(slot, std::move(task));  // logs its failure
}

void bind(const TY_Z3_USER_DEV_INFO_S& dev, const std::string& product_key) {
    // The version is packed in one number: the patch in the low four bits, the minor in the two
    // above them, the major from bit 6 up. So 0x53 gives 1 (0x53 >> 6), 1 (5 & 3) and 3, or
    // "1.1.3".
    const std::string version =
        uni_format("%d.%d.%d", dev.app_ver >> 6, dev.app_ver >> 4 & 0x3, dev.app_ver & 0xF);
    logged("rori_iot_gw_bind_dev",
           rori_iot_gw_bind_dev_attr(DEV_TYPE, MARKER, 0, dev.dev_id, product_key, version));
}

void on_join(const TY_Z3_USER_DEV_INFO_S& dev) {
    PR_DEBUG("device join callback, dev_id: %s", dev.dev_id.c_str());
    PR_DEBUG("     node_id: 0x%04x", dev.node_id);
    PR_DEBUG("   manu_name: %s", uni_printable(dev.manu_name).c_str());
    PR_DEBUG("    model_id: %s", uni_printable(dev.model_id).c_str());
    // Read at each join and copied into the task together with `dev`, because the task may run
    // after this callback has returned and its arguments are gone.
    const std::string product_key = json_string(user_zigbee_config(), "custom_pid");
    // Only the first six characters count, so a model id with more after the prefix passes and a
    // shorter one fails.
    if (uni_strncasecmp(dev.model_id, MODEL_PREFIX, MODEL_PREFIX.size()) != 0)
        PR_ERR("model_id[%s] is not supported", uni_printable(dev.model_id).c_str());
    else if (product_key.empty())
        PR_ERR("%s null", "custom_pid");
    else
        in_turn({"bind custom device", [=] { bind(dev, product_key); }});
}

void on_leave(std::string_view dev_id) {
    // The task needs its own copy: the view may point to text that is gone by the time the unbind
    // runs.
    const std::string id(dev_id);
    PR_DEBUG("device leave callback, dev_id: %s", id.c_str());
    in_turn({"unbind custom device",
             [id] { logged("rori_iot_gw_unbind_dev", rori_iot_gw_unbind_dev(id)); }});
}

void log_frame(const TY_ZIGBEE_ZCL_FRAME_S& frame) {
    // Checked first, so that the message isn't turned into hex for nothing when debug lines are
    // off.
    if (!tal_log_wanted(LOG_LEVEL_DEBUG)) return;
    PR_DEBUG("device zcl report callback, dev_id: %s", frame.dev_id.c_str());
    PR_DEBUG("profile_id: 0x%04x", frame.profile_id);
    PR_DEBUG("cluster_id: 0x%04x", frame.cluster_id);
    PR_DEBUG("   node_id: 0x%04x", frame.node_id);
    PR_DEBUG("    src_ep: %d", frame.src_ep);
    PR_DEBUG("    dst_ep: %d", frame.dst_ep);
    PR_DEBUG("  group_id: %d", frame.group_id);
    PR_DEBUG("  cmd_type: %d", frame.cmd_type);
    PR_DEBUG("   command: 0x%02x", frame.command);
    PR_DEBUG("frame_type: %d", frame.frame_type);
    PR_DEBUG("   msg_len: %d", int(frame.msg.size()));
    PR_DEBUG("       msg: ");
    // Collected into one text and written in one call, so that lines of other threads can't fall
    // between the bytes.
    std::string bytes;
    for (const uint8_t byte : frame.msg) bytes += uni_format("%02x ", byte);
    tkl_log_output(bytes + '\n');
}

void z3_onoff_report_to_dp(const TY_ZIGBEE_ZCL_FRAME_S& frame) {
    // Both commands carry attribute values, but in a different layout: a record of a read response
    // has a status byte that a report lacks. That is why the command also goes to the parser
    // below.
    const bool has_values =
        frame.command == ZCL_READ_ATTRIBUTES_RESPONSE || frame.command == ZCL_REPORT_ATTRIBUTES;
    if (frame.cluster_id != CLUSTER_ON_OFF || !has_values) return;
    const auto on = zcl_attribute_number(frame.msg, ATTR_ON_OFF, 1, frame.command);
    if (!on) return;
    // The source endpoint is the data point's number: a value of 1 from endpoint 2 is reported as
    // data point 2, true. This mirrors z3_custom_dp_cmd_send.
    const OBJ_DP_S dps[] = {dp_make(frame.src_ep, PROP_BOOL, *on != 0)};
    logged("dev_report_dp_json_async", dev_report_dp_json_async(frame.dev_id, dps));
}

// Only profile-wide frames can carry attribute values. Cluster commands that a device sends end
// here with a warning.
void z3_custom_zcl_dispatch(const TY_ZIGBEE_ZCL_FRAME_S& frame) {
    if (frame.cmd_type == PROFILE_WIDE)
        z3_onoff_report_to_dp(frame);
    else if (frame.cmd_type == CLUSTER_SPECIFIC)
        PR_WARN("command is specific to a cluster is not supported");
    else
        PR_WARN("cmd_type: %02x is invalid", frame.cmd_type);
}

void on_frame(const TY_ZIGBEE_ZCL_FRAME_S& frame) {
    (void)rori_iot_fresh_dev_hb(frame.dev_id);  // it may not be bound yet
    // Such a frame counts as a sign of life and nothing more. The refresh above must stay ahead of
    // this return, or a device that sends only these would not be noticed.
    if (frame.cluster_id == CLUSTER_BASIC) return;
    log_frame(frame);
    if (check_own(frame.dev_id) == OPRT_OK) z3_custom_zcl_dispatch(frame);
}

// --- from the core

void on_deleted(std::string_view dev_id, int type) {
    PR_DEBUG("gw dev del callback, dev_id: %s, type: %d", uni_printable(dev_id).c_str(), type);
    logged("rori_zigbee_del_dev", rori_zigbee_del_dev(dev_id));
}

void on_reset(std::string_view dev_id, int type) {
    PR_DEBUG("gw dev reset callback, dev_id: %s, type: %d", uni_printable(dev_id).c_str(), type);
    // Only type 0 takes the device off the radio's network; any other type is just logged.
    if (type == 0) logged("rori_zigbee_del_dev", rori_zigbee_del_dev(dev_id));
}

void on_bound(std::string_view dev_id, int result) {
    PR_DEBUG("gw dev bind ifm callback, dev_id: %s, result: %d", uni_printable(dev_id).c_str(),
             result);
    set_heartbeat(dev_id);
    // Asks for the state at once, so the data points needn't wait until the device next reports by
    // itself.
    logged("__z3_dev_get_status", __z3_dev_get_status(dev_id));
}

void on_command(const SF_OBJ_CMD_S& cmd) {
    PR_DEBUG("gw dev cmd obj callback");
    PR_DEBUG("cmd_tp: %d, dtt_tp: %d, dps_cnt: %u", cmd.cmd_tp, cmd.dtt_tp,
             unsigned(cmd.dps.size()));
    // The command's type and transport were only logged; whatever they are, its data points are
    // sent on.
    if (check_own(cmd.cid) == OPRT_OK) z3_custom_dp_cmd_send(cmd);
}

void on_heartbeat(std::string_view dev_id) {
    logged("rori_iot_fresh_dev_hb", rori_iot_fresh_dev_hb(dev_id));
}

int on_upgrade(std::string_view dev_id, const FW_UG_S& fw) {
    PR_DEBUG("gw dev upgrade callback, dev_id: %s", uni_printable(dev_id).c_str());
    PR_DEBUG("fw->tp       : %d", fw.tp);
    PR_DEBUG("fw->fw_url   : %s", uni_printable(fw.fw_url).c_str());
    PR_DEBUG("fw->sw_ver   : %s", uni_printable(fw.sw_ver).c_str());
    PR_DEBUG("fw->file_size: %u", fw.file_size);
    return logged("rori_zigbee_upgrade_dev", rori_zigbee_upgrade_dev(dev_id, fw));
}

}  // namespace

TY_Z3_CUSTOM_DEV_CBS_S user_zigbee_custom_radio_cbs() {
    return {
        .user_dev_join_cb = on_join, .user_dev_leave_cb = on_leave, .user_dev_report_cb = on_frame};
}

GW_USER_DEV_CBS_S user_zigbee_custom_gateway_cbs() {
    return {.dev_del = on_deleted,
            .dev_reset = on_reset,
            .dev_bind_ifm = on_bound,
            .dev_obj_cmd = on_command,
            .dev_hb_query = on_heartbeat,
            .dev_upgrade = on_upgrade};
}

int user_zigbee_custom_init() {
    const std::vector<Z3_USER_MODEL_S> models = {{"example-manuname", "example-modelid"}};
    // The device type is made known to the core before the radio learns of the models, so a join
    // that follows at once can already be bound under DEV_TYPE.
    const STEP_S steps[] = {
        {"ret:", [] { return rori_z3_reg_nwk_info_cb(on_radio_up); }},
        {"ret:",
         [] { return rori_subdev_user_dev_type_reg(user_zigbee_custom_gateway_cbs(), DEV_TYPE); }},
        {"ret:",
         [&] { return rori_zigbee_custom_dev_register(models, user_zigbee_custom_radio_cbs()); }},
    };
    return run_steps(steps);
}
