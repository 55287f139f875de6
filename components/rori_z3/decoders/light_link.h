// Lamps and plugs of the Light Link profile. They are polled, so their answers
// carry no mark of who has asked, and run rules like any report.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_ZllColorLight(const Z3_INPUT_S& in);
void DevDataReport_ZllOnOff(const Z3_INPUT_S& in);
