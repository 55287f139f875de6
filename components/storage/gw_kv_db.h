// Small settings of the gateway's services, in two databases of the record
// store that everybody shares: one in clear, one encrypted.
//
// Call from any thread, after rcd_db_init. Owners store texts with their NUL
// (see rcd_db.h). Results are the record store's: -6 for a key that was never
// written, which is ordinary.
#pragma once

#include <string>
#include <string_view>

constexpr std::string_view GW_KV_DB_COMMON = "gw_cm_kv";
constexpr std::string_view GW_KV_DB_SEC = "gw_cm_kv_s";

int gw_kv_db_init();
int gw_kv_db_reset();  // both databases are empty afterwards

int gw_kv_db_write(std::string_view db, std::string_view key, std::string_view value);
int gw_kv_db_read(std::string_view db, std::string_view key, std::string& value);
int gw_kv_db_delete(std::string_view db, std::string_view key);

int gw_kv_db_common_write(std::string_view key, std::string_view value);
int gw_kv_db_common_read(std::string_view key, std::string& value);
int gw_kv_db_common_delete(std::string_view key);

int gw_kv_db_sec_write(std::string_view key, std::string_view value);
int gw_kv_db_sec_read(std::string_view key, std::string& value);
int gw_kv_db_sec_delete(std::string_view key);
