// The cloud gives the radio another address: "gateway_replace_mac".
//
// It is told how that has ended, and a change ends with a restart. The Zigbee
// service does the work, by the two callbacks of fault_replace_reg_zigbee_cb. The request
// is checked on the MQTT thread, and carried out on the lane of the backup (lane.h).
#pragma once

#include "zigbee_svc/needs.h"

int fault_replace_ncp_mac_init();
