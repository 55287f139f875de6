// No category of Zigbee devices has an encoder.
#include "rori_z3/encoders/encoder.h"
#include "rori_z3/encoders/scene_panels.h"

void rori_z3_print_msg(const TY_APS_FRAME_S&, const char*) {}

int DevDataDown_ScenePanel(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
