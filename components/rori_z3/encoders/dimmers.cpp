#include "rori_z3/encoders/dimmers.h"

#include <optional>

#include "rori_z3/encoders/encoder.h"
#include "rori_z3/models/describe.h"
#include "rori_z3/zcl_scale.h"
#include "smart_frame/dp_model.h"

using namespace encoder;

namespace {

struct GANG_S {
    struct LIMITS_S {
        uint8_t min_dp, max_dp;
    } usual, qandor;
    const char* range_text;
};
constexpr GANG_S GANG_1 = {{3, 5}, {3, 101}, "switch1 range error min: %d, max: %d"};
constexpr GANG_S GANG_2 = {{9, 11}, {106, 107}, "switch2 range error min: %d, max: %d"};

const OBJ_DP_S* last_in_command(const ENCODING_S& enc, uint8_t dpid, uint8_t or_dpid) {
    const OBJ_DP_S* last = nullptr;
    for (const OBJ_DP_S& dp : enc.cmd.obj->dps)
        if (dp.dpid == dpid || dp.dpid == or_dpid) last = &dp;
    return last;
}

std::optional<uint8_t> limit_level(const ENCODING_S& enc, const OBJ_DP_S* given, uint8_t dpid) {
    if (given) return zcl_level_of(dp_number(*given));
    OBJ_DP_S known;
    if (get_dev_dp_value(enc.dev_id(), dpid, known) != 0) return std::nullopt;
    return zcl_level_of(dp_number(known));
}

template <const GANG_S& GANG>
int limits(ENCODING_S& enc) {
    const bool is_qandor = rori_z3_is_qandor_dev(enc.uddd & 0xFFFF);
    const auto [min_dp, max_dp] = is_qandor ? GANG.qandor : GANG.usual;
    const OBJ_DP_S* given_min = last_in_command(enc, GANG.usual.min_dp, GANG.qandor.min_dp);
    const OBJ_DP_S* given_max = last_in_command(enc, max_dp, max_dp);
    if (&enc.dp != (given_min ? given_min : given_max)) return 0;  // one frame for both

    const std::optional<uint8_t> min = limit_level(enc, given_min, min_dp);
    const uint8_t max = limit_level(enc, given_max, max_dp).value_or(is_qandor ? 0 : 255);
    if (!min) return 0;
    if (*min >= max) {
        PR_ERR(GANG.range_text, *min, max);
        return 0;
    }
    return enc.write(LEVEL, 0xFC00, UINT16, *min << 8 | max);
}

constexpr NEED_S NO_RELAY_STATUS = {
    0, {"not support relay_status set, ucTyType:%x", 0, TELLS_E::subtype}};

constexpr ROW_S DIMMER_ROWS[] = {
    on_off(any_of(1, 7, 104)),
    move(any_of(2, 8, 105), LEVEL, MOVE_TO_LEVEL_AND_SWITCH, UINT8,
         {.convert = scaled<zcl_level_of>}),
    own(any_of(3, 5, 101), limits<GANG_1>),
    own(any_of(9, 11, 106, 107), limits<GANG_2>),
    attr(any_of(4, 10), LEVEL, 0xFC02, UINT8),  // the kind of light source
    countdown_or_query(any_of(6, 12, 103, 108)),
    command(13, COLOUR, 0xF0, UINT8),
    refuse(14, NO_RELAY_STATUS),
    attr(102, ON_OFF, 0x8001, ENUM8),
};
// These take the numbers of the DPs as they are.
constexpr ROW_S NATIVE_ROWS[] = {
    command(any_of(2, 8, 105), LEVEL, 0xF0, UINT16),
    attr(any_of(3, 9, 106), LEVEL, 0xFC03, UINT16),
    attr(any_of(5, 11, 101, 107), LEVEL, 0xFC04, UINT16),
    command(any_of(6, 12, 103, 108), ON_OFF, 0xF0, UINT32),
};
constexpr ROW_S RELAY_STATUS_ROWS[] = {attr(14, ON_OFF, 0x8002, ENUM8)};
constexpr SUBTYPE_ROWS_S SUBTYPES[] = {
    {0x8D, NATIVE_ROWS},
    {0x8E, NATIVE_ROWS},
    {0x8E, RELAY_STATUS_ROWS},
};
constexpr TABLE_S DIMMER = {
    .rows = DIMMER_ROWS,
    .subtypes = SUBTYPES,
    .entry = "DimmableSwitch.",
    .label = "Dimmable Switch set",
    .failed = "HaDimmableSwitch error",
};

}  // namespace

int DevDataDown_HaDimmableSwitch(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(DIMMER, uddd, cmd, frame);
}
