// No category of Home Automation devices has an encoder.
#include "rori_z3/encoders/climate.h"
#include "rori_z3/encoders/coverings.h"
#include "rori_z3/encoders/encoder.h"
#include "rori_z3/encoders/light_families.h"
#include "rori_z3/encoders/lights.h"
#include "rori_z3/encoders/locks.h"
#include "rori_z3/encoders/on_off.h"
#include "rori_z3/encoders/remotes.h"
#include "rori_z3/encoders/scene_panels.h"
#include "rori_z3/encoders/sensors.h"
#include "rori_z3/encoders/sirens.h"

void rori_z3_print_msg(const TY_APS_FRAME_S&, const char*) {}

int DevDataDown_ScenePanel(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaIlluminance(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaOnOffLight(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_SmartPlug(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaOnOffSwitch(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaLight(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaHeatingCooling(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaThermostat(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaWindowCovering(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_Shade(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaSensor(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaTempSensor(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_Cat17(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_SimpleSensorLight(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaIasWd(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_HaDoorLock(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int DevDataDown_RemoteDimmableSwitch(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&) {
    return OPRT_NOT_SUPPORTED;
}
int rori_z3_light_family_send(uint32_t, const Z3_CMD_S&, TY_APS_FRAME_S&,
                              std::span<const std::string>) {
    return OPRT_NOT_SUPPORTED;
}

uint16_t rori_z3_rand_grp_id(uint32_t button) {
    return uint8_t(button);
}
