#include "dp_engine/zigbee/report.h"

#include "dp_engine/failure.h"
#include "dp_engine/translate/transition_engine_inf.h"
#include "dp_engine/zigbee/admit.h"
#include "rori_z3/decoders/dp_fill.h"
#include "rori_z3/frames/dispatch.h"
#include "rori_z3/payload_log.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/bytes.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

int zcl_attr_records_parse(const TY_APS_FRAME_S& received, std::vector<MATTER_ATTR_T>& attrs) {
    constexpr uint8_t ZCL_CHARACTER_STRING = 0x42;
    const ZCL_RECORDS_S found = zcl_attribute_records(received.data, received.cmdId);
    for (const ZCL_ATTR_REC_T& record : found.records) {
        if (record.status != 0) continue;  // every answer to a query ends with one
        const bool is_text = record.type == ZCL_CHARACTER_STRING;
        ByteWriter value;
        if (is_text) value.u8(MT_TEXT_MARKER);
        attrs.push_back({.aid = record.id, .value = {value.bytes(record.value).take(), is_text}});
    }
    if (!found.whole && !found.records.empty()) PR_WARN("Data type error");
    if (found.whole && !attrs.empty()) return 0;
    // Such as the answer to a write, which has no value in it.
    PR_DEBUG("dp_trans_enigne not support this command id:0x%02X", received.cmdId);
    return OPRT_COM_ERROR;
}

// Those that the report can take, each once.
std::vector<OBJ_DP_S> checked(std::string_view dev_id, const std::vector<OBJ_DP_S>& given) {
    std::vector<OBJ_DP_S> dps;
    for (const OBJ_DP_S& dp : given) {
        const int64_t number =
            dp.type == PROP_BITMAP ? int64_t{dp.value.dp_bitmap} : int64_t{dp_number(dp)};
        // Each logs what it refuses.
        (void)(dp.type == PROP_STR ? rori_z3_dp_fill(dev_id, dp.dpid, dp.value.dp_str, dps)
                                   : rori_z3_dp_fill(dev_id, dp.dpid, dp.type, number, dps));
    }
    return dps;
}

int translate(const ZG_SERVED_S& served, const MATTER_FRAME_T& frame, TRANS_DPS_S& dps) {
    const SecretsGuard guard(*served.dev);
    const int ret = transition_eng_frame_to_dp(*served.file, {&frame, 1}, dps);
    dps.objects = checked(frame.nodeId, dps.objects);
    return ret;
}

}  // namespace

int gw_zigbee_data_report(TY_APS_FRAME_S& received) {
    if (received.clusterId == Z3_CLUSTER_SCENES) {
        PR_DEBUG("dp engine dont support clusterID:0x%04X", received.clusterId);
        return OPRT_COM_ERROR;
    }
    const std::string id = zb_eui64_text(received.eui64);
    const std::optional<ZG_SERVED_S> served = gw_zigbee_admit(id);
    if (!served) return OPRT_COM_ERROR;
    // Only its session can tell what a lock has really said.
    if (rori_z3_uddd_is_encrypt(served->dev->uddd) && received.clusterId == Z3_CLUSTER_PRIVATE)
        return OPRT_COM_ERROR;

    MATTER_FRAME_T frame;
    if (const int ret = zigbee_report_frame_prepare(received, frame)) {
        PR_DEBUG("dp_trans_enigne prepare zigbee report fail.");
        return ret;
    }
    TRANS_DPS_S dps;
    if (translate(*served, frame, dps) != 0) return DP_ENG_FAIL("dp_trans_engine zcl_to_dp fail.");

    // Without the cloud these fail, and the frame is ours all the same.
    rori_z3_query_origin_check(received);
    if (!dps.objects.empty())
        (void)rori_z3_dev_report_obj_dp_nohook(id, dps.objects, uint8_t(received.queryFlag));
    if (received.queryFlag == STORED_QUERY_TYPE) return 0;  // raw values are events
    for (const TRANS_RAW_DP_T& raw : dps.raws)
        (void)rori_z3_gw_report_raw_dp(id, raw.dpid, raw.data, 0);
    return 0;
}

int zigbee_report_frame_prepare(const TY_APS_FRAME_S& received, MATTER_FRAME_T& frame) {
    PR_DEBUG(
        "zigbee dev report node_id:0x%04X cluster_id:%04x manuCode:%04X ep:%02x cmdType:%d "
        "command:%02x msg_len:%d",
        received.nodeId, received.clusterId, received.mfrCode, received.srcEp, received.cmdType,
        received.cmdId, received.msgLen());
    MATTER_FRAME_T made = {.nodeId = zb_eui64_text(received.eui64),
                           .cid = uint32_t(received.mfrCode) << 16 | received.clusterId,
                           .ep = received.srcEp};
    if (received.cmdType == Z3_CMD_GLOBAL) {
        made.subTp = MT_ATTRIBUTE;
        if (zcl_attr_records_parse(received, made.attrs) != 0) return OPRT_COM_ERROR;
    } else if (received.cmdType == Z3_CMD_CLUSTER) {
        made.subTp = MT_COMMAND;
        made.cmd = received.cmdId;
        made.msg = received.data;
    } else {
        return DP_ENG_FAIL("zigbee dev report don't support data type:%d.", received.cmdType);
    }
    PR_DEBUG("zigbee dev report unit_cnt:%zu.", made.attrs.size());
    rori_z3_print_payload(made.nodeId, received.data, "zigbee payload");
    frame = std::move(made);
    return 0;
}
