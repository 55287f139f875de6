// The scene interval: a pause behind each frame, which the user sets in the cloud so that
// the commands of a large scene don't overrun the network.
//
// It is -1 (none), 50, 100, 150 or 200 ms, and is stored. Call from any thread; each use
// opens the table if need be. What the device layer calls stands in rori_z3/needs/settings.h: its
// report waits for the cloud, and one that fails is made again at the next connect.
#pragma once

#include <cjson/cJSON.h>

int rori_zigbee_smb_set_init();
int rori_zigbee_smb_set_save(int interval_ms);   // and uses it; -2 for another value
int rori_zigbee_smb_set_load(int& interval_ms);  // -6: none is stored
int rori_zigbee_smb_set_del();
int rori_zigbee_smb_interval_report();
int rori_zigbee_smb_interval_handler(cJSON* request);
void rori_zigbee_smb_sce_interval_change(int interval_ms);  // until the next start
