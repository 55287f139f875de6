// Link quality for the cloud: of the devices that it names, or of all.
//
// The host is asked, the device layer writes its answers into the registry, and
// from there they are uploaded: a named device with its route as the log sequence
// "z3_lqi", all devices as one MQTT message each. That takes minutes, in short runs
// of a temporary thread. Any new query ends one of all devices. A failure is only
// logged. Call from any thread; nothing waits.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

int rori_z3_lqi_init();

// {"z3_lqi":[{"id":ID},...]} or {"z3_lqi_all":1,"seq":TEXT}. -8: a member is missing;
// -9: an element has no id; -2: "z3_lqi_all" is 0.
int rori_z3_lqi_query_handle(const cJSON* request);

enum Z3_LQI_STATUS_E { Z3_LQI_PREPARE = 0, Z3_LQI_QUERY = 1, Z3_LQI_IDLE = 2 };
int rori_z3_lqi_all_status_get();

// --- the host's answers

int rori_z3_lqi_route_pkg_recv(const Z3_NODE_LIST_S& package);  // "ty_z3_msg"
// Records of the log sequence "z3_lqi": a number; a device at `record` and its
// link quality behind it; the last text, after which the sequence is written.
int rori_z3_lqi_state_set(uint32_t value, uint8_t record);
int rori_z3_lqi_query_set(std::string_view dev_id, uint8_t lqi, uint8_t record);
int rori_z3_lqi_eui_get(std::string_view text, uint8_t record);
