// The requests of sub-device management to the cloud: each builds one body and
// makes one request as the gateway. Results, waiting and threads as in
// cloud_api.h; -2 for an argument that is missing.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "runtime/json_ptr.h"

// --- one device

int http_device_bind_v46(const DEV_IF_S& dev, JSON_PTR& result);
int http_ble_mesh_join_v20(const DEV_IF_S& dev, JSON_PTR& result);  // by its `sub_tp`, 0 to 3
int http_device_unbind_v41(std::string_view id);
int http_device_update_versions_v41(const DEV_IF_S& dev);
int http_subdev_cache_dp_publish(std::string_view id);

// --- several

int http_subdev_list_get_v20(JSON_PTR& result);  // {"nodes":["d1"]}
int http_subdev_list_get_v30(JSON_PTR& result);  // [{"node":"d1","type":3}]
int http_subdev_detail_batch_get(std::span<const std::string> ids, bool ignore_schema,
                                 JSON_PTR& result);
int http_matter_info_detail_get(std::span<const std::string> ids, JSON_PTR& result);
int http_matter_relation_update(const cJSON* nodes, JSON_PTR& result);
int http_subdev_info_fetch(std::span<const std::string> ids, JSON_PTR& result);
int http_subdev_add_result(std::string_view json);

// --- a group's upgrade

int subdev_group_upgrade_http_get(uint32_t gid, uint8_t type, JSON_PTR& result);
int subdev_group_upgrade_http_status(uint32_t gid, uint8_t type, int status);
int subdev_group_upgrade_http_versions(uint32_t gid, std::string_view dev_id,
                                       std::span<const SUBDEV_ATTR_S> versions);

// --- the gateway

int http_schema_get(std::string_view schema_id, JSON_PTR& result);  // a text
int http_dp_trans_mapping_list_get(std::string_view dev_ids, int search_type, JSON_PTR& result);
int http_sigmesh_create(JSON_PTR& result);
int http_gw_cache_mark_publish();
