#include "tal_zigbee_host_slabs/loop/host_incoming.h"

#include <map>
#include <optional>
#include <utility>

#include "platform/zigbee/ias_zone.h"
#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/interview/rori_gw_host_device_join.h"
#include "tal_zigbee_host_slabs/loop/held_frames.h"
#include "tal_zigbee_host_slabs/loop/host_join_reports.h"
#include "tal_zigbee_host_slabs/loop/host_send.h"
#include "tal_zigbee_host_slabs/loop/host_state.h"
#include "tal_zigbee_host_slabs/loop/read_answers.h"
#include "tal_zigbee_host_slabs/loop/repeats.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr uint16_t CLUSTER_BASIC = 0x0000;
constexpr uint16_t CLUSTER_TIME = 0x000A;
constexpr uint16_t CLUSTER_GREEN_POWER = 0x0021;
constexpr uint16_t CLUSTER_IAS_ZONE = 0x0500;

constexpr int FLOW_UNKNOWN_SENDER = -12800;
constexpr int FLOW_REPEAT = -12801;
constexpr int FLOW_NOT_SENT = -12802;
constexpr int FLOW_TOO_LONG = -12803;

constexpr int64_t ROUTE_REFRESH_GAP_MS = 30'000;

struct STATE_S {
    std::map<EUI64, int64_t> rejoined_ms;
    std::optional<int64_t> route_refresh_ms;
};

// Never destroyed: the host's thread may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void forget_rejoin(const EUI64& eui64) {
    if (state().rejoined_ms.erase(eui64) > 0)
        PR_DEBUG("Del dev rejoin %s table tmp.", zb_eui64_text(eui64).c_str());
}

// --- the Basic cluster. Each `take_` is true when the frame has no more to say.

constexpr uint16_t BASIC_DEBUG_LOG = 0xFFDF;
constexpr uint16_t BASIC_SDK_VERSION = 0xFFE3;
constexpr uint16_t BASIC_MCU_VERSION = 0xFFE6;
constexpr uint16_t BASIC_RESET_RESULT = 0xFFFE;

// Empty unless the frame reports it, in at most `max_size` bytes.
std::vector<uint8_t> reported(const TY_APS_FRAME_S& frame, uint16_t id, size_t max_size) {
    std::vector<uint8_t> value(max_size);
    size_t size = 0;
    if (frame.cmdId == ZCL_REPORT_ATTRIBUTES)
        (void)rori_z3_GetAttributerVal(frame.data, id, value, size, frame.cmdId);  // size stays 0
    value.resize(size);
    return value;
}

bool take_debug_log(const TY_APS_FRAME_S& frame) {
    constexpr size_t RECORD_SIZE = 5, RECORDS_MAX = 15;
    constexpr uint32_t YEAR_2000_S = 946684800;
    const auto value = reported(frame, BASIC_DEBUG_LOG, 128);
    if (value.empty()) return false;
    Z3_DEVICE_LOG_S log{zb_eui64_text(frame.eui64)};
    PR_DEBUG(" nodeEuistr:%s, zigbee_debug_info: len:%zu, data: %s", log.id.c_str(), value.size(),
             uni_hex_to_ascs(value).c_str());
    for (ByteReader in(value); in.left() >= RECORD_SIZE && log.records.size() < RECORDS_MAX;) {
        const uint32_t time = in.le32();
        const auto& record = log.records.emplace_back(time == 0 ? 0 : time + YEAR_2000_S, in.u8());
        PR_DEBUG(" tmpTime: %u, tmpCode:%d.", record.time, record.code);
    }
    (void)rori_msg_send_now(host_msg(FROM_HOST_E::device_log, log));  // logged
    return true;
}

bool take_reset_result(const TY_APS_FRAME_S& frame) {
    if (frame.cmdId != ZCL_REPORT_ATTRIBUTES)
        PR_DEBUG(" this is not basic report cmd:0x%x.", frame.cmdId);
    const auto value = reported(frame, BASIC_RESET_RESULT, 1);
    if (value.empty()) return false;
    const TY_APS_FRAME_S notice{
        .eui64 = frame.eui64, .cmdId = Z3_CMD_ID_VALUE, .sendMode = value[0]};
    host_send_insisting(host_msg(FROM_HOST_E::reset_result, notice),
                        " Error:send dev_join_cb_cmd to ty.");
    return true;
}

void tell_versions(const TY_APS_FRAME_S& frame) {
    if (const auto text = reported(frame, BASIC_SDK_VERSION, 64); !text.empty()) {
        const Z3_SDK_VERSION_S sdk{frame.eui64, std::string(text_of(text))};
        PR_DEBUG("sdk ver:%s.", sdk.text.c_str());
        (void)rori_msg_send_now(host_msg(FROM_HOST_E::sdk_version, sdk));  // logged, as the next
    }
    if (const auto mcu = zcl_attribute_number(frame.data, BASIC_MCU_VERSION, 1, frame.cmdId))
        (void)rori_msg_send_now(
            host_msg(FROM_HOST_E::mcu_version, Z3_MCU_VERSION_S{frame.eui64, uint8_t(*mcu)}));
}

bool take_heartbeat(const TY_APS_FRAME_S& frame) {
    uint8_t version = 0, power_on = 0;
    if (frame.mfrCode != 0) return false;  // its 0x0001 is no version then
    if (rori_gw_host_app_version_get(version, frame.data, frame.cmdId, power_on) != 0) return false;
    const bool announced = power_on == 1;
    const bool restarted = announced || version == 0xFF;  // so its numbers begin anew
    PR_DEBUG(restarted ? " dev is power on." : " dev is version update heart.");
    rori_z3_DevOnlineFresh(frame.eui64, announced || !restarted, version, restarted, 0, announced,
                           frame.lastHopLqi);
    return true;
}

bool take_basic(const TY_APS_FRAME_S& frame) {
    if (frame.clusterId != CLUSTER_BASIC) return false;
    if (take_debug_log(frame) || take_reset_result(frame)) return true;
    tell_versions(frame);
    return take_heartbeat(frame);
}

// --- passing on

bool is_of_no_use(const TY_APS_FRAME_S& frame) {
    if (frame.clusterId == CLUSTER_TIME) {
        PR_DEBUG(" Waring:don't send to ty, time cluster id.");
        return true;
    }
    if (frame.cmdType != Z3_CMD_GLOBAL || frame.cmdId != ZCL_DEFAULT_RESPONSE) return false;
    PR_DEBUG(" Waring:don't send to ty, default responese.");
    return true;
}

int pass_green_power(const TY_APS_FRAME_S& frame) {
    PR_DEBUG("Command recevice is green power");
    if (frame.cmdId != 0) {
        PR_DEBUG("greenpower cmd:0x%02X, not ZCL_GP_NOTIFICATION_COMMAND_ID", frame.cmdId);
        return 0;
    }
    if (frame.data.size() > Z3_FRAME_UP_MAX) {
        PR_ERR(" Waring: Data len too big.");
        return OPRT_INVALID_PARM;
    }
    const int ret = rori_msg_send_now(host_msg(FROM_HOST_E::frame, frame));
    if (ret != 0) PR_ERR("[%d] Error: send CommandReceivedCb to ty.", __LINE__);
    return ret;
}

int traced(const TY_APS_FRAME_S& frame, int flow_err, int result) {
    PR_FLOW(zb_flow::host_app_rcv, flow_err, " [ devId:%s nodeId:0x%04x, seqNum:%u ]",
            zb_eui64_text(frame.eui64).c_str(), frame.nodeId, frame.seqNum);
    return result;
}

// For the next start. A change that got lost, as one without power, is told by its answer
// to a read.
void keep_zone_status(const TY_APS_FRAME_S& frame) {
    constexpr uint16_t ZONE_STATUS = 0x0002;
    if (frame.clusterId != CLUSTER_IAS_ZONE || frame.mfrCode != 0) return;
    std::optional<uint64_t> status;
    if (frame.cmdType != Z3_CMD_CLUSTER)
        status = zcl_attribute_number(frame.data, ZONE_STATUS, 2, frame.cmdId);
    else if (is_zone_change(frame) && frame.data.size() >= 2)
        status = ByteReader(frame.data).le16();
    if (status) zb_ias_keep_status(frame.eui64, frame.srcEp, uint16_t(*status));
}

// What is read there comes as no frame, for the interview asks for it too.
bool is_interviews(const TY_APS_FRAME_S& answer) {
    return answer.clusterId == CLUSTER_BASIC || answer.clusterId == CLUSTER_IAS_ZONE;
}

void pass_to_interview(const TY_APS_FRAME_S& answer) {
    keep_zone_status(answer);
    (void)dev_read_attr_rsp_handle(answer);  // most devices aren't interviewed
}

int pass_on(const TY_APS_FRAME_S& frame) {
    if (frame.data.size() > Z3_FRAME_UP_MAX) {
        PR_ERR("Data len too big, drop data.");
        return traced(frame, FLOW_TOO_LONG, OPRT_INVALID_PARM);
    }
    keep_zone_status(frame);
    const int ret = rori_msg_send_now(host_msg(FROM_HOST_E::frame, frame));
    if (ret != 0) PR_ERR("Error:ZB data send gateway.");
    return traced(frame, ret == 0 ? 0 : FLOW_NOT_SENT, ret);
}

}  // namespace

int rori_z3_CommandReceivedCb(TY_APS_FRAME_S frame) {
    if (frame.profileId == ZB_GP_PROFILE && frame.clusterId == CLUSTER_GREEN_POWER)
        return pass_green_power(frame);
    if (!host_resolve_sender(frame)) {
        if (frame.nodeId != ZB_COORDINATOR && !is_of_no_use(frame) && held_frames_add(frame))
            PR_DEBUG("a frame waits until node 0x%04x is known", frame.nodeId);
        return traced(frame, FLOW_UNKNOWN_SENDER, 0);
    }
    host_sender_found(frame.eui64, frame.nodeId);  // its earlier frames first
    PR_DEBUG("profileId = 0x%04x.", frame.profileId);
    PR_DEBUG("clusterId = 0x%04x, curSeqnum = %d.", frame.clusterId, frame.zclSeq);
    if (frame.clusterId == CLUSTER_BASIC && frame.cmdId == ZCL_WRITE_ATTRIBUTES_RESPONSE)
        (void)dev_write_attr_rsp_handle(frame.nodeId, frame.zclSeq);  // -1: not the interview's
    forget_rejoin(frame.eui64);
    if (is_of_no_use(frame) || take_basic(frame)) return 0;

    if (repeats_take(frame)) {
        PR_DEBUG(" Waring:*********seq num invalid, drop data.");
        return traced(frame, FLOW_REPEAT, 0);
    }
    return read_answers_join(frame) ? pass_on(frame) : 0;
}

void host_answers_step() {
    read_answers_step(host_read_rest, [](const TY_APS_FRAME_S& answer) {
        if (is_interviews(answer))
            pass_to_interview(answer);
        else
            (void)pass_on(answer);  // logs
    });
}

void host_take_read_answer(TY_APS_FRAME_S answer) {
    if (!is_interviews(answer) || read_answers_join(answer)) pass_to_interview(answer);
}

void host_sender_found(const EUI64& eui64, uint16_t node) {
    for (TY_APS_FRAME_S& frame : held_frames_take(node)) {
        frame.eui64 = eui64;
        (void)rori_z3_CommandReceivedCb(std::move(frame));  // logged
    }
}

bool host_resolve_sender(TY_APS_FRAME_S& frame) {
    if (frame.nodeId == 0) return false;
    if (!rori_gw_host_eui_is_zero(frame.eui64)) return true;
    const TY_Z3_TABLE_TEMP_S* joining = get_dev_z3_table_by_nodeid(frame.nodeId);
    if (!joining) {
        PR_WARN(" Waring: nodeid:0x%04x table is null.Don't send to cloud.", frame.nodeId);
        return false;
    }
    frame.eui64 = joining->eui64;
    PR_DEBUG(" nodeEuiStr: %s.", joining->dev_if.nodeEuiStr.c_str());
    return true;
}

int rori_z3_DevOnlineFresh(const EUI64& eui64, bool version_update, uint8_t app_version,
                           bool drop_history, int kind, bool route_refresh, uint8_t lqi) {
    TY_APS_FRAME_S notice{.eui64 = eui64,
                          .lastHopLqi = lqi,
                          .restarted = drop_history,
                          .routeRefresh = route_refresh};
    if (version_update) {
        notice.cmdId = Z3_CMD_ID_VALUE;
        notice.sendMode = app_version;
    }
    auto& refresh_ms = state().route_refresh_ms;
    if (route_refresh && (!refresh_ms || plat_now_ms() - *refresh_ms > ROUTE_REFRESH_GAP_MS)) {
        PR_DEBUG("************ Will send many to one update link ***************");
        (void)tal_zigbee_host_send_manytoone(0);  // has no result
        refresh_ms = plat_now_ms();
    }
    forget_rejoin(eui64);
    if (drop_history) repeats_forget(eui64);
    const auto type = kind == 0 ? FROM_HOST_E::heard : FROM_HOST_E::heard_again;
    if (rori_msg_send_now(host_msg(type, notice)) != 0)
        PR_ERR("[%s:%d] Error:send dev_oneline_fresh_cmd to ty fail.", __func__, __LINE__);
    return 0;
}

void rori_gw_host_table_info_del(std::string_view id) {
    if (const auto eui64 = z3_eui64_parse(id)) repeats_forget(*eui64);
}

void rori_gw_host_rejoin_mark(std::string_view id) {
    const auto eui64 = z3_eui64_parse(id);
    if (!eui64) {
        PR_ERR("Param is null.");
        return;
    }
    auto& marks = state().rejoined_ms;
    if (marks.insert_or_assign(*eui64, plat_now_ms()).second)
        PR_DEBUG("NOTE: add new dev:%s rejoin table tmp num:%zu.", zb_eui64_text(*eui64).c_str(),
                 marks.size());
}

void rori_gw_host_rejoin_clear(std::string_view id) {
    if (const auto eui64 = z3_eui64_parse(id)) forget_rejoin(*eui64);
}

bool rori_gw_host_rejoin_check(std::string_view id, int window_s) {
    const auto eui64 = z3_eui64_parse(id);
    const auto& marks = state().rejoined_ms;
    const auto mark = eui64 ? marks.find(*eui64) : marks.end();
    if (mark == marks.end()) return true;
    if (plat_now_ms() - mark->second <= int64_t{window_s} * 1000) {
        PR_DEBUG("dev is rejoining.");
        return false;
    }
    forget_rejoin(*eui64);
    return true;
}
