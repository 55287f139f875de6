#include "dp_engine/translate/transition_engine_com_protocol.h"

#include "dp_engine/failure.h"
#include "runtime/bytes.h"

namespace {

constexpr uint8_t CODE_RAW = 0;  // the others are DP_PROP_TP_E plus 1
constexpr size_t HEAD_BYTES = 3;

std::vector<uint8_t> value_of(const DP_DATA_T& dp) {
    if (dp.is_raw) return dp.raw;
    if (dp.is_text()) return ByteWriter().text(dp.mt_obj_dp.value.dp_str).take();
    const bool is_byte = dp.mt_obj_dp.type == PROP_BOOL || dp.mt_obj_dp.type == PROP_ENUM;
    return ByteWriter().be(uint32_t(dp.number()), is_byte ? 1 : 4).take();
}

int check_number(int type, std::span<const uint8_t> value) {
    const size_t size = value.size();
    switch (type) {
        case PROP_BOOL:
            return size == 1 && value[0] <= 1 ? 0 : DP_ENG_FAIL("invaild bool value");
        case PROP_VALUE:
            return size == 4 ? 0 : DP_ENG_FAIL("val data len error:%zu.", size);
        case PROP_ENUM:
            return size > 0 ? 0 : DP_ENG_FAIL("enum data len error:%zu.", size);
        case PROP_BITMAP:
            if (size == 1 || size == 2 || size == 4) return 0;
            return DP_ENG_FAIL("bitmap data len error:%zu.", size);
        default:
            return DP_ENG_FAIL("data type error:%d.", type);
    }
}

int unpack(uint8_t dpid, uint8_t code, std::span<const uint8_t> value, TRANS_DPS_S& dps) {
    const int type = code - 1;
    ByteReader in(value);
    if (code == CODE_RAW) {
        PR_DEBUG("dp_engine common_protocol raw_len:%zu", value.size());
        dps.raws.push_back({dpid, {value.begin(), value.end()}});
    } else if (type == PROP_STR) {
        dps.objects.push_back(dp_make_text(dpid, std::string(in.padded_text(value.size()))));
    } else if (check_number(type, value) == 0) {
        const auto number = int32_t(in.be(type == PROP_ENUM ? 1 : value.size()));
        dps.objects.push_back(dp_make(dpid, DP_PROP_TP_E(type), number));
    } else {
        return OPRT_COM_ERROR;
    }
    return 0;
}

}  // namespace

int transition_com_dp_to_frame(std::string_view dev_id, const DP_DATA_T& dp,
                               MATTER_FRAMES& frames) {
    const OBJ_DP_S& obj = dp.mt_obj_dp;
    if (!dp.is_raw && obj.type > PROP_BITMAP) return DP_ENG_FAIL("data type error:%d.", obj.type);
    const std::vector<uint8_t> value = value_of(dp);
    if (value.size() > UINT8_MAX)
        return DP_ENG_FAIL("dp_engine common_protocol can't carry %zu bytes", value.size());

    ByteWriter record;
    record.u8(obj.dpid).u8(dp.is_raw ? CODE_RAW : obj.type + 1).u8(uint8_t(value.size()));
    frames.push_back({.nodeId = std::string(dev_id),
                      .cid = COM_PROTOCOL_ATTRIBUTE.CID,
                      .ep = COM_PROTOCOL_ATTRIBUTE.EPID,
                      .subTp = MT_COMMAND,
                      .action = MT_ACT_INVOKE,
                      .msg = record.bytes(value).take(),
                      .fmt = mt_format_parse(R"([{"T":16,"L":-1,"F":1}])"),
                      .dpid = obj.dpid});
    return 0;
}

int transition_com_frame_to_dp(std::span<const uint8_t> records, TRANS_DPS_S& dps) {
    PR_DEBUG("dp_engine common_protocol msg_len:%zu", records.size());
    TRANS_DPS_S found;
    for (ByteReader in(records); in.left() >= HEAD_BYTES;) {
        const auto [dpid, code, size] = in.array<HEAD_BYTES>();
        const std::span<const uint8_t> value = in.bytes(size);
        if (!in.ok()) {
            PR_ERR("dp_engine len:%zu sComData.len:%d error", records.size(), size);
            return OPRT_INVALID_PARM;
        }
        if (unpack(dpid, code, value, found) != 0) return OPRT_COM_ERROR;
    }
    dp_ptr_list_append(dps, found);
    return 0;
}

int transition_com_frames_filter(MATTER_FRAMES& frames, int mode) {
    if (mode != FILTER_COM_PROTOCOL) return 0;
    std::erase_if(frames, [](const MATTER_FRAME_T& frame) {
        return frame.subTp == MT_COMMAND && frame.cid == COM_PROTOCOL_ATTRIBUTE.CID &&
               frame.cmd == 0;
    });
    return 0;
}

void dp_ptr_list_append(TRANS_DPS_S& dps, const TRANS_DPS_S& more) {
    dps.objects.insert(dps.objects.end(), more.objects.begin(), more.objects.end());
    dps.raws.insert(dps.raws.end(), more.raws.begin(), more.raws.end());
}
