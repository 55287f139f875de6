// The cloud gives the radio another address: "gateway_replace_mac".
//
// It is told how that has ended, and a change ends with a restart. The Zigbee
// service does the work, by the two callbacks of fault_replace_reg_zigbee_cb.
#pragma once

#include "zigbee_svc/needs.h"

int fault_replace_ncp_mac_init();
