// What is stored about sub-devices: records, schemas with their versions, the
// session keys of locks, and the keys of the gateway's Bluetooth mesh.
//
// The tables are opened at their first use, and what older firmware left is moved
// into them then. Once the devices are loaded only the registry writes records
// and schemas. Call from any thread; results are those of the two stores.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "gw_cntl/dev_if.h"

constexpr std::string_view SUBDEV_DB_DEVICES = "sub_dev_ddi_s";
constexpr std::string_view SUBDEV_DB_SCHEMAS = "sub_dev_schm";
constexpr std::string_view SUBDEV_DB_SCHEMA_VERSIONS = "s_dev_schm_ver";

constexpr int OPRT_SUBDEV_STO_FAILED = -17;

int subdev_sto_init();
int subdev_sto_resize();  // makes room for the present limit of devices
int subdev_sto_clear();   // the three tables are empty afterwards

// --- records

// The stored members as JSON. -1: a text is too long.
int subdev_sto_if_text(const DEV_IF_S& dev, std::string& text);
int subdev_sto_if_write(const DEV_IF_S& dev);
int subdev_sto_if_delete(std::string_view id);
int subdev_sto_if_num();  // 0 also when it can't be read
// Oldest first, without those that are damaged. Not 0 from `take` ends the pass,
// which still gives 0.
int subdev_sto_if_read_all(const std::function<int(const DEV_IF_S&)>& take);
// For a rewrite of many records before the load. When the power fails during
// `rewrite`, the next call begins with the table as it was before.
int subdev_sto_if_safe_run(const std::function<int()>& rewrite);

// --- schemas; reads and deletes fail with OPRT_SUBDEV_STO_FAILED

int subdev_sto_schema_write(std::string_view schema_id, std::string_view schema);
int subdev_sto_schema_read(std::string_view schema_id, std::string& schema);
int subdev_sto_schema_delete(std::string_view schema_id);  // with its version
// {"version":"1.2","update":true}; "update": the cloud has yet to learn of it.
int subdev_sto_schema_ver_write(std::string_view schema_id, std::string_view record);
int subdev_sto_schema_ver_read(std::string_view schema_id, std::string& record);
int subdev_sto_schema_ver_delete(std::string_view schema_id);

// --- keys: on disk when the call returns

using SUBDEV_ENCRYPT_KEY = std::array<uint8_t, 16>;
int subdev_sto_encrypt_write(std::string_view id, const SUBDEV_ENCRYPT_KEY& key);
int subdev_sto_encrypt_read(std::string_view id, SUBDEV_ENCRYPT_KEY& key);  // -6 none, -8 damaged
int subdev_sto_encrypt_delete(std::string_view id);
int subdev_sto_encrypt_delete_all();

struct GW_SIGMESH_IF_S {
    std::string net_key;  // 32
    std::string app_key;  // 32
    uint16_t node_id = 0;
};
int wd_gw_sigmesh_if_write(const GW_SIGMESH_IF_S& mesh);
int subdev_sto_sigmesh_read(GW_SIGMESH_IF_S& mesh);
