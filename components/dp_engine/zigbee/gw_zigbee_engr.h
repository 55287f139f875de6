// What the installer's tool brings in the cloud's place: translation files, and the
// product ids of other makers' devices. A new list of products empties both.
//
// The handlers run on "lpc_task". They give -8 for what is no JSON, else -1 when they
// have stored nothing.
#pragma once

#include "dp_engine/needs.h"

int gw_zigbee_engr_handlers_register();
void gw_zigbee_engr_bind_cb(ENGR_BIND_STAGE_E stage);
