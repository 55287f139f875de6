#include "rori_z3/encoders/temp_ctrl.h"

#include <atomic>

#include "rori_z3/encoders/encoder.h"
#include "rori_z3/host_link.h"
#include "rori_z3/payload_log.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/z3_cmd.h"
#include "runtime/bytes.h"

namespace {

constexpr uint8_t DP_RAW = 24;
constexpr size_t RAW_BYTES = 6;
constexpr uint8_t DP_QUERY = 30;  // its change makes the thermostat tell all
constexpr uint8_t SEQ_MODULUS = 127;

struct DP_ROW_S {
    uint8_t dpid;
    uint8_t size;
    DP_PROP_TP_E type;
};

constexpr DP_ROW_S DPS[] = {
    {1, 1, PROP_BOOL},   {2, 2, PROP_VALUE},  {3, 1, PROP_ENUM},   {4, 1, PROP_BITMAP},
    {5, 2, PROP_VALUE},  {6, 1, PROP_BOOL},   {7, 1, PROP_BOOL},   {8, 2, PROP_VALUE},
    {9, 2, PROP_VALUE},  {10, 1, PROP_VALUE}, {11, 1, PROP_BOOL},  {12, 1, PROP_VALUE},
    {13, 2, PROP_VALUE}, {14, 1, PROP_ENUM},  {15, 2, PROP_VALUE}, {16, 2, PROP_VALUE},
    {17, 2, PROP_VALUE}, {18, 1, PROP_VALUE}, {19, 2, PROP_ENUM},  {20, 1, PROP_ENUM},
    {21, 1, PROP_BOOL},  {22, 2, PROP_VALUE}, {23, 2, PROP_VALUE}, {25, 1, PROP_ENUM},
    {26, 1, PROP_BOOL},  {27, 2, PROP_VALUE}, {28, 1, PROP_VALUE}, {29, 1, PROP_VALUE},
    {30, 1, PROP_BOOL},
};

std::atomic<uint8_t> counter = 0;

const DP_ROW_S* row_of(uint8_t dpid) {
    const auto row = std::ranges::find(DPS, dpid, &DP_ROW_S::dpid);
    return row == std::end(DPS) ? nullptr : row;
}

int send(const TY_APS_FRAME_S& to, uint8_t dpid, std::span<const uint8_t> value) {
    ByteWriter out;
    out.u8(temp_ctrl_next_seq()).u8(dpid).u8(uint8_t(value.size())).bytes(value);
    TY_APS_FRAME_S frame = rori_z3_frame_like(to, Z3_CLUSTER_COMPACT, Z3_CMD_ZDO, 0, out.take());
    frame.srcEp = frame.dstEp = 0;
    rori_z3_print_msg(frame, "Thermostat set");
    return rori_z3_send_zcl(frame) == 0 ? 0 : OPRT_COM_ERROR;
}

void report_raw(std::string_view dev_id, std::span<const uint8_t> record) {
    ByteReader in(record.subspan(1));
    const auto value = in.bytes(in.u8());
    if (!in.ok())
        PR_ERR("dpid:%d length:%d error", DP_RAW, int(record.size()));
    else if (const int ret = rori_z3_report_raw_dp(dev_id, DP_RAW, value, Z3_RAW_TIMEOUT_S))
        PR_ERR("dev_report_dp_raw_sync op_ret:%d", ret);
}

void report_object(std::string_view dev_id, std::span<const uint8_t> record) {
    OBJ_DP_S dp;
    if (const int ret = parse_tc_data(record, dp))
        PR_ERR("parse_tc_data op_ret:%d", ret);
    else if (const int sent = rori_z3_dev_report_obj_dp_nohook(dev_id, {&dp, 1}, NONE_QUERY_TYPE))
        PR_ERR("dev_report_dp_json_async op_ret:%d", sent);
}

}  // namespace

uint8_t temp_ctrl_next_seq() {
    return counter++ % SEQ_MODULUS;
}

int temp_ctrl_dp_to_zcl(uint32_t, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (cmd.raw) {
        if (cmd.raw->dpid == DP_RAW && cmd.raw->data.size() == RAW_BYTES)
            return send(frame, DP_RAW, cmd.raw->data);
        PR_ERR("Don't support raw dpid:%d.", cmd.raw->dpid);
        return OPRT_COM_ERROR;
    }
    for (const OBJ_DP_S& dp : cmd.obj->dps) {
        const DP_ROW_S* row = row_of(dp.dpid);
        if (!row)
            PR_ERR("dpid:%02x error", dp.dpid);
        else if (send(frame, dp.dpid, ByteWriter().be(uint32_t(dp_number(dp)), row->size).view()))
            return OPRT_COM_ERROR;
    }
    return 0;
}

int temp_ctrl_send_default(const TY_APS_FRAME_S& to) {
    const uint8_t off[] = {0}, on[] = {1};
    const int ret = send(to, DP_QUERY, off);
    return send(to, DP_QUERY, on) != 0 ? OPRT_COM_ERROR : ret;
}

int parse_tc_data(std::span<const uint8_t> record, OBJ_DP_S& out) {
    ByteReader in(record);
    const uint8_t dpid = in.u8();
    const DP_ROW_S* row = row_of(dpid);
    if (!row) {
        PR_ERR("dpid:%d error", dpid);
        return OPRT_COM_ERROR;
    }
    in.skip(1);  // the table knows the length
    const auto number = int32_t(row->size == 1 ? in.u8() : in.be_signed(2));
    if (!in.ok()) {
        PR_ERR("dpid:%d length:%d error", dpid, int(record.size()));
        return OPRT_COM_ERROR;
    }
    out = dp_make(dpid, row->type, number);
    return 0;
}

void temp_ctrl_report_parse(const TY_APS_FRAME_S& frame, std::string_view dev_id) {
    ByteReader in(frame.data);
    in.skip(1);  // the counter
    const auto record = in.rest();
    if (frame.clusterId != Z3_CLUSTER_COMPACT)
        PR_ERR("cluster id: 0x%04x don't support.", frame.clusterId);
    else if (record.size() <= 2)
        PR_ERR("length:%d error", int(record.size()));
    else if (record[0] == DP_RAW)
        report_raw(dev_id, record);
    else
        report_object(dev_id, record);
}
