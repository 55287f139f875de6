// The Zigbee service, for a panel that has a radio: "rori"."zigbee" of its
// configuration. Without that the init gives -2, and the panel does all else.
#pragma once

#include <cjson/cJSON.h>

int user_zigbee_svc_init();   // before the SDK's init
int user_zigbee_svc_start();  // after its start

const cJSON* user_zigbee_config();  // may be null
