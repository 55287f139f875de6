// What sensors measure: temperature, humidity, light and air, and their settings.
#pragma once

#include "rori_z3/decoders/decode.h"

// --- alarm and environment sensors; their zone status is in zones.h

void DevDataReport_HaSensor(const Z3_INPUT_S& in);

// --- thermometers

void DevDataReport_HaTempSensor(const Z3_INPUT_S& in);
void DevDataReport_StdTempSensor(const Z3_INPUT_S& in);
void DevDataReport_HaTempSensorCmd(const Z3_INPUT_S& in);

// --- light and air

void DevDataReport_HaIlluminance(const Z3_INPUT_S& in);
void DevDataReport_AirQuality(const Z3_INPUT_S& in);
