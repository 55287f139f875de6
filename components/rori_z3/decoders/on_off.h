// Wall switches, dimmer switches and relays. As a rule a gang's DP is its endpoint.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_HaOnOffLight(const Z3_INPUT_S& in);
void DevDataReport_XmOnOffLight(const Z3_INPUT_S& in);
void DevDataReport_StdOnOff(const Z3_INPUT_S& in);
void DevDataReport_HaOnOffLightCmd(const Z3_INPUT_S& in);

// Those that only have buttons.
void DevDataReport_HaOnOffSwitch(const Z3_INPUT_S& in);
void DevDataReport_HaOnOffSwitchCmd(const Z3_INPUT_S& in);
