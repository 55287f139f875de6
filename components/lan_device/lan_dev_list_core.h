// What the cluster's master does with each device that the client hears:
//
//   JOIN -> WAIT_LK -> WAIT_CON -> CON_OK    in the list
//              |          `-----> CON_ERR    tried again after half an hour
//              `-> GET_LK_ERR                the same, unless the cloud has refused it
//
// Each event of the client sets the state, and 10 s after a device's first one the
// state that it has by then counts. So a short loss never shows in the list, but the
// list's listeners are told "online" again, because reports may have been missed.
//
// A panel that follows another only asks that one for its lists. All of it happens on
// "ty_lan_dev".
#pragma once

#include <cstdint>

#include "svc_rori_lan_pro_client/rori_lan_pro_client.h"

enum LAN_DEV_ST_E : uint8_t {
    LAN_DEV_ST_JOIN = 0,
    LAN_DEV_ST_WAIT_LK = 1,
    LAN_DEV_ST_WAIT_CON = 2,
    LAN_DEV_ST_CON_OK = 3,
    LAN_DEV_ST_GET_LK_ERR = 4,
    LAN_DEV_ST_CON_ERR = 5,
    LAN_DEV_ST_LEAVE = 6,
};

int rori_lan_dev_list_core_mod_init();

const char* rori_lan_dev_event_name(RORI_LAN_PRO_EVENT_E event);
const char* rori_lan_dev_state_name(LAN_DEV_ST_E dev_state);
LAN_DEV_ST_E rori_lan_dev_event_to_state(RORI_LAN_PRO_EVENT_E event);
