// Lamps and dimmers of the Home Automation profile.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_HaDimmableSwitch(const Z3_INPUT_S& in);
void DevDataReport_HaColorLight(const Z3_INPUT_S& in);
void HADimmableLight(const Z3_INPUT_S& in);  // the commands of lamps
