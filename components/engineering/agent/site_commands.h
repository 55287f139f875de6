// The handlers of commands.cpp for the gateway and its site as a whole.
#pragma once

#include "engineering/agent/request.h"

// Brings the products' schemas, and makes the gateway active without a cloud. The
// reply is sealed with the local key already.
ENGR_RESULT engr_on_bind(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_token(ENGR_REQUEST_S& request);  // a phone's way, which is refused
ENGR_RESULT engr_on_unactive(ENGR_REQUEST_S& request);
// The end: the site is copied over the home, and the application leaves the mode.
ENGR_RESULT engr_on_cloud_config(ENGR_REQUEST_S& request);

ENGR_RESULT engr_on_wifi(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_time(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_channel_set(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_channel_get(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_rules(ENGR_REQUEST_S& request);

// What the tool keeps on the gateway for itself.
ENGR_RESULT engr_on_app_config_put(ENGR_REQUEST_S& request);
ENGR_RESULT engr_on_app_config_get(ENGR_REQUEST_S& request);

ENGR_RESULT engr_on_log(ENGR_REQUEST_S& request);  // from a temporary thread, one at a time
