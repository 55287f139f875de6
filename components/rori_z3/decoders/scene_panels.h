// Scene panels and keypads, also those that have gangs and curtain buttons.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_ScenePanel(const Z3_INPUT_S& in);
void DevDataReport_ScenePanelMix(const Z3_INPUT_S& in);
void DevDataReport_ScenePanelTypeB(const Z3_INPUT_S& in);

void DevDataReport_ScenePanelGrpSce(const Z3_INPUT_S& in);  // all their commands
void DevDataReport_HaIlluminanceCmd(const Z3_INPUT_S& in);  // some keypads join as light sensors
