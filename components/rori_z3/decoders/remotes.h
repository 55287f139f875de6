// Remotes for lights, and those that learn and send infrared codes.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_HaRemoteDimmableSwitch(const Z3_INPUT_S& in);
void DevDataReport_HaRemoteCmd(const Z3_INPUT_S& in);

void DevDataReport_HaIrRemote(const Z3_INPUT_S& in);
void DevDataReport_HaIrRemoteCmd(const Z3_INPUT_S& in);
