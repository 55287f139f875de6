// Thermostats, fan coils, and heating and cooling units.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_HaThermostat(const Z3_INPUT_S& in);
void DevDataReport_HaFanCoil(const Z3_INPUT_S& in);        // those with the standard DP set
void DevDataReport_HaThermostatCmd(const Z3_INPUT_S& in);  // raw frames

void DevDataReport_HaHeatingCooling(const Z3_INPUT_S& in);
void DevDataReport_StdHeatingCooling(const Z3_INPUT_S& in);
