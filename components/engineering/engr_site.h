// The site, as the installer's tool sets it up: its three files, the radio's channel,
// the rules, and an activation without the cloud.
//
// The files lie beside the stores, which in this mode are in a folder of their own. Call
// from any thread; most calls wait for the disk or the radio.
//
// This file also defines util_engr_subdev_remove_all of zigbee_svc/needs.h.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"

// --- files

constexpr char ENGR_PRODUCTS[] = "sub_dev.config";    // {"products":[{"pid",...}]}
constexpr char ENGR_CLOUD_CONFIG[] = "cloud.config";  // for the cloud, after the hand-over
constexpr char ENGR_APP_CONFIG[] = "app.config";      // the tool's own
constexpr const char* ENGR_CONFIG_FILES[] = {ENGR_CLOUD_CONFIG, ENGR_APP_CONFIG, ENGR_PRODUCTS};

void util_engr_set_config_path(std::string path);  // ends with "/"
std::string util_engr_get_config_path();

int engr_config_write(const char* name, std::string_view text);  // whole or not at all; -1
int util_engr_rm_config_files();
int util_engr_reset();  // tells the tools, and removes the three files

// --- products

inline int gw_engineer_add_sub_dev_to_list(std::string_view text) {
    return engr_config_write(ENGR_PRODUCTS, text);
}
// The entry of that "pid", in any case. -6: none; -9: no "products", or one before it
// has no "pid".
int engr_product_find(const cJSON* list, std::string_view pid, JSON_PTR& product);
int engr_gw_get_schema(std::string_view pid, JSON_PTR& product);  // in the stored list

// --- the radio; 0 also without one

int util_engr_set_channel(const cJSON* request);  // {"channel":15}; all devices go
int util_engr_get_channel(int& channel);

// --- rules

// Replaces those of that linkage type by the "rules" of the message, unless they have its
// "gmtModified" already. A "totalCount" of 0 removes them. `error` is for the tool.
int util_engr_linkage_update(int linkage_type, const cJSON* message, std::string& error);

// --- the activation

// Only for GW_STAT_ACTIVE: starts cluster and rules, and tells the application.
int util_engr_set_active(uint8_t stat);
