// Commands to window coverings and shades. See encoder.h.
#pragma once

#include "rori_z3/encoders/encoder.h"
#include "rori_z3/zcl_scale.h"

int DevDataDown_HaWindowCovering(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int HaWindowCovering_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int CurtainMotor_Standard(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

// Only Qandor's shades take commands; for any other nothing is sent, with result 0.
int DevDataDown_Shade(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);
int DevDataDown_HaShade(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

// The rows of a shade, whose position is a level. Some scene panels drive one too.
namespace encoder {

int run_level_or_stop(ENCODING_S& enc);

constexpr ROW_S shade_control(IDS_S ids, uint8_t endpoint = 0) {  // 0 open, 1 stop, 2 close
    return own(ids, run_level_or_stop, {.need = &ENUM_UP_TO<2>, .endpoint = endpoint});
}
constexpr ROW_S shade_percent(IDS_S ids, uint8_t endpoint = 0) {
    return move(
        ids, LEVEL, MOVE_TO_LEVEL_AND_SWITCH, UINT8,
        {.convert = scaled<zcl_level_of_percent>, .need = &VALUE_IN<0, 100>, .endpoint = endpoint});
}
constexpr int64_t one_minus(int32_t value) {
    return 1 - int64_t{value};
}
constexpr ROW_S shade_direction(IDS_S ids, const NEED_S& need, uint8_t endpoint = 0) {
    return attr(ids, Z3_CLUSTER_SHADE, 0x0011, ENUM8,
                {.convert = one_minus, .need = &need, .endpoint = endpoint, .in_scene = false});
}

}  // namespace encoder
