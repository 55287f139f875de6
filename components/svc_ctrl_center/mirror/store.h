// The mirror on disk: seven record sets, from which the panel starts before the cloud answers.
//
// Each set reaches the disk by itself, so after a power cut a device may be there without its
// schema or its product. Values, online states and the URLs of icons are not stored. A write
// that fails is logged and not repeated; the mirror in memory stays as it is.
// Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <string_view>

#include "svc_ctrl_center/mirror/devices.h"

constexpr uint32_t TY_CTRL_RCD_MAX_LEN = 1024 * 1024;  // of each set
constexpr int OPRT_CTRL_RCD_FAILED = -17;

// By product id: its item and its information, as the cloud gave them; its schema's array.
constexpr char TY_PROD_STD_FILE_NAME[] = "ctrl_prod_std";
constexpr char TY_CTRL_PRODUCT_FILE_NAME[] = "ctrl_product";
constexpr char TY_CTRL_SCHMEA_NAME[] = "ctrl_schema";
constexpr char TY_CTRL_DEV_FILE_NAME[] = "ctrl_dev";      // see device_record.h
constexpr char TY_CTRL_ROOM_FILE_NAME[] = "ctrl_room";    // the cloud's item with a "seq"
constexpr char TY_CTRL_GROUP_FILE_NAME[] = "ctrl_group";  // nothing fetches groups yet
constexpr char TY_CTRL_ABILITY_REPORT_FILE_NAME[] = "ctrl_ability_report";

constexpr char TY_CTRL_KEY_REPORTED[] = "is_reported";  // the keys of that last one
constexpr char TY_CTRL_KEY_ACTIVE[] = "is_active";

int rori_ctrl_storage_init();
// Fills the mirror, and writes nothing. A record that can't be read is passed over.
using CTRL_RECORD_CB = std::function<int(std::string_view key, std::string_view text)>;
int ctrl_store_load(const CTRL_RECORD_CB& take_flag);
int ctrl_store_wipe();  // and empties the mirror

int ctrl_store_write(const char* set, std::string_view key, std::string_view text);
int ctrl_store_write_json(const char* set, std::string_view key, const cJSON* json);
int ctrl_store_read(const char* set, std::string_view key, std::string& text);  // or -17
int ctrl_store_delete(const char* set, std::string_view key);  // 0 also when there is none

int rori_ctrl_dev_write(const RORI_DEV_DATA_S& dev);  // rori_ctrl_dev_update does it for you
inline int rori_ability_report_write(std::string_view text) {
    return ctrl_store_write(TY_CTRL_ABILITY_REPORT_FILE_NAME, TY_CTRL_KEY_REPORTED, text);
}
inline int rori_active_write(std::string_view text) {
    return ctrl_store_write(TY_CTRL_ABILITY_REPORT_FILE_NAME, TY_CTRL_KEY_ACTIVE, text);
}

// How many records one delivery of icons, one answer of products and one of rooms may write.
// 0: all of them.
struct TY_CTRL_STORE_LIMIT_S {
    uint32_t dev = 0;
    uint32_t prod = 0;
    uint32_t room = 0;
};
int rori_ctrl_center_set_store_limit(uint32_t dev_limit, uint32_t prod_limit, uint32_t room_limit);
TY_CTRL_STORE_LIMIT_S ctrl_store_limit();
inline bool ctrl_store_allows(uint32_t limit, uint32_t written) {
    return limit == 0 || written < limit;
}
