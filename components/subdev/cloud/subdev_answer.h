// What the cloud says about a device, read into its record: the same members come
// in the answer to a bind and in the details of a device that it announces.
//
// A member of the wrong kind counts as missing. The readers touch only their
// arguments, so they may run in a `fill` or `change` callback.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "gw_cntl/dev_if.h"

void subdev_answer_read_device_key(const cJSON* entry, DEV_IF_S& dev);  // "deviceKey", "localKey"
void subdev_answer_read_ability(const cJSON* entry, DEV_IF_S& dev);     // and "beaconNodeId"
void subdev_answer_read_virtual_id(const cJSON* entry, DEV_IF_S& dev);  // "devId"
// Of a device's details: "schemaId", "devId", "pid".
void subdev_answer_read_product(const cJSON* entry, DEV_IF_S& dev);
// All of a bind's answer but the schema itself.
void subdev_answer_read_bind(const cJSON* answer, DEV_IF_S& dev);

// By its "ability": such a device is offline until it is connected to.
bool subdev_answer_starts_offline(const cJSON* entry);

std::optional<uint32_t> subdev_answer_hex(const cJSON* entry, const char* member);

// From the store, else from the cloud, for which it waits. Stores nothing.
int subdev_schema_fetch(std::string_view schema_id, std::string& schema);
