// The thermostats of Qandor, which number their attributes in their own way.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_XmFanCoil(const Z3_INPUT_S& in);
void DevDataReport_XmThermostat(const Z3_INPUT_S& in);
void DevDataReport_XmTempController1(const Z3_INPUT_S& in);
void DevDataReport_XmTempController2(const Z3_INPUT_S& in);
void DevDataReport_XmM3TempController(const Z3_INPUT_S& in);
