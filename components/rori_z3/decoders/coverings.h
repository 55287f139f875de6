// Curtains, blinds and shades.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_HaWindowCovering(const Z3_INPUT_S& in);
void DevDataReport_StdWindowCovering(const Z3_INPUT_S& in);
void DevDataReport_StdCurtainMotor(const Z3_INPUT_S& in);

void DevDataReport_HaShadeXm(const Z3_INPUT_S& in);  // only Qandor's are served
void DevDataReport_HaShade(const Z3_INPUT_S& in);
