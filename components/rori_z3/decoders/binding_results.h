// Whether a button was bound to its scene: a raw DP of one byte, 0 for yes.
//
// Answers of the Groups and Scenes clusters come here only when nobody waits for
// them (groups/confirmed.h). Of those, the one to Add Scene is such a result.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_GrpSce(const Z3_INPUT_S& in);
void rori_z3_panel_grp_sce(const Z3_INPUT_S& in);  // the same for scene panels

void rori_z3_binding_report(const Z3_INPUT_S& in, uint8_t dpid, bool is_bound);
