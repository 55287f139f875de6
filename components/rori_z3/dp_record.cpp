#include "rori_z3/dp_record.h"

#include <utility>

#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

int write(uint8_t dpid, uint8_t type, std::span<const uint8_t> value, ByteWriter& out) {
    const size_t size = out.size() + Z3_DP_HEAD_BYTES + value.size();
    if (size > Z3_DP_RECORDS_MAX_BYTES) {
        PR_ERR("data is too long, %zu", size);
        return OPRT_INVALID_PARM;
    }
    out.u8(dpid).u8(type).be16(uint16_t(value.size())).bytes(value);
    return 0;
}

constexpr bool is_number(DP_PROP_TP_E type) {
    return type == PROP_BOOL || type == PROP_VALUE || type == PROP_ENUM || type == PROP_BITMAP;
}

constexpr bool is_one_byte(DP_PROP_TP_E type) {
    return type == PROP_BOOL || type == PROP_ENUM;
}

bool is_sound_number(DP_PROP_TP_E type, std::span<const uint8_t> value) {
    const size_t size = value.size();
    if (type == PROP_BOOL && (size == 0 || value[0] > 1))
        PR_ERR("invaild bool value");
    else if ((type == PROP_ENUM && size == 0) || (type == PROP_VALUE && size != 4))
        PR_ERR("val data len error:%zu.", size);
    else if (type == PROP_BITMAP && size != 1 && size != 2 && size != 4)
        PR_ERR("bitmap data len error:%zu.", size);
    else
        return true;
    return false;
}

}  // namespace

int __buildTyComProOneDpData(const OBJ_DP_S& dp, ByteWriter& out) {
    if (dp.type > PROP_ARRAY) {
        PR_ERR("data type error: %d.", dp.type);
        return OPRT_NOT_SUPPORTED;
    }
    const auto type = uint8_t(dp.type + 1);
    if (!is_number(dp.type)) return write(dp.dpid, type, bytes_of(dp.value.dp_str), out);
    const size_t size = is_one_byte(dp.type) ? 1 : 4;
    return write(dp.dpid, type, ByteWriter().be(uint32_t(dp_number(dp)), size).view(), out);
}

int __buildTyComProOneDpData(const DP_RAW_CMD_S& raw, ByteWriter& out) {
    return write(raw.dpid, 0, raw.data, out);
}

int rori_z3_com_pro_build_dps(const Z3_CMD_S& cmd, std::vector<uint8_t>& records) {
    ByteWriter out;
    int ret = cmd.raw ? __buildTyComProOneDpData(*cmd.raw, out) : 0;
    for (size_t i = 0; cmd.obj && ret == 0 && i < cmd.obj->dps.size(); ++i)
        ret = __buildTyComProOneDpData(cmd.obj->dps[i], out);
    if (ret != 0 || out.size() == 0) {
        PR_ERR("__buildTyComProOneDpData error.");
        return ret == OPRT_INVALID_PARM ? ret : OPRT_COM_ERROR;
    }
    records = out.take();
    return 0;
}

Z3_DP_RECORD_S rori_z3_dp_record_read(ByteReader& in) {
    const uint8_t dpid = in.u8();
    const uint8_t type = in.u8();
    const uint16_t length = in.be16();
    if (length > in.left()) PR_ERR("len:%zu sComData.len:%d error", in.left(), length);
    return {dpid, type, in.bytes(length)};
}

int rori_z3_dp_decode(const Z3_DP_RECORD_S& record, OBJ_DP_S& out) {
    const auto type = DP_PROP_TP_E(uint8_t(record.type - 1));
    if (type > PROP_ARRAY) {
        PR_ERR("data type error: %d.", type);
        return OPRT_NOT_SUPPORTED;
    }
    ByteReader in(record.value);
    const size_t size = in.left();
    if (is_number(type)) {
        if (!is_sound_number(type, record.value)) return OPRT_COM_ERROR;
        out = dp_make(record.dpid, type, int32_t(in.be(is_one_byte(type) ? 1 : size)));
        return 0;
    }
    out = dp_make(record.dpid, type, 0);
    out.value.dp_str = type == PROP_STR ? in.padded_text(size) : in.text(size);
    return 0;
}

int rori_z3_dp_frame_decode(std::span<const uint8_t> payload, Z3_DP_FRAME_S& out) {
    Z3_DP_FRAME_S frame;
    for (ByteReader in(payload); in.left() >= Z3_DP_HEAD_BYTES;) {
        const Z3_DP_RECORD_S record = rori_z3_dp_record_read(in);
        if (!in.ok()) return OPRT_INVALID_PARM;
        if (record.is_raw()) {
            frame.raws.push_back(record);
            continue;
        }
        if (frame.objects.size() == Z3_DP_OBJECTS_MAX) {
            PR_ERR("the dp_data is more than the max num %zu", Z3_DP_OBJECTS_MAX);
            return OPRT_COM_ERROR;
        }
        if (const int ret = rori_z3_dp_decode(record, frame.objects.emplace_back())) return ret;
    }
    out = std::move(frame);
    return 0;
}
