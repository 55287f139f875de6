// Plugs and outlets, with their meters.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_SmartPlug(const Z3_INPUT_S& in);
void DevDataReport_StdSmartPlug(const Z3_INPUT_S& in);
void DevDataReport_XmSmartPlug(const Z3_INPUT_S& in);
void DevDataReport_SmartPlugMetering(const Z3_INPUT_S& in);  // their commands
