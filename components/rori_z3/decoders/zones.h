// Alarms: the zone status of sensors, and sirens.
#pragma once

#include "rori_z3/decoders/decode.h"

// These two report by themselves, many DPs each in a report of its own.
void DevDataReport_IasZoneStatus(const Z3_INPUT_S& in, uint16_t status);
void DevDataReport_BoschIasZone(const Z3_INPUT_S& in, uint16_t status);

void DevDataReport_HaIasZone(const Z3_INPUT_S& in);
void DevDataReport_AirQualityZone(const Z3_INPUT_S& in);

void DevDataReport_HaIasWd(const Z3_INPUT_S& in);
void DevDataReport_HaIasWdLight(const Z3_INPUT_S& in);
void DevDataReport_HaIasWdCmd(const Z3_INPUT_S& in);
