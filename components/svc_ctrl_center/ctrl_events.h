// What the mirror of the home tells on the event bus (panel_svc/rori_base_event.h).
//
// Each event has one type of data, named beside it and valid during the call. No lock of
// the mirror is held, so subscribers may call in. They run on "cc_frame" (values, online
// state, a message's new name), on the mirror's job thread (syncs and notices) or on the
// MQTT thread, and must not wait.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "svc_ctrl_center/std_dp.h"

constexpr char TY_CTRL_EVENT_DESC[] = "dev_ctrl";  // the mirror as a subscriber

// --- syncs

constexpr char TY_EVENT_CC_SYNC[] = "cc_sync";
enum TY_CTRL_SYNC_E : uint8_t {
    TY_CTRL_SYNC_START = 1,
    TY_CTRL_SYNC_FINISH = 2,
    TY_CTRL_SYNC_FAIL = 3,
};

constexpr char TY_EVENT_ALL_INFO_SYNC[] = "all_info_sync";
enum TY_CTRL_INFO_SYNC_E : uint8_t {
    TY_CTRL_INFO_ROOMS = 1,
    TY_CTRL_INFO_DEVICES = 2,
    TY_CTRL_INFO_SCENES = 3,
    TY_CTRL_INFO_ALL = 4,
};
void rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_SYNC_E kind);

// Values were fetched: those of one device (its id, a std::string), or without data of all.
constexpr char TY_EVENT_CC_DP_SYNC[] = "cc_dp_sync";

// --- what the home consists of

constexpr char TY_EVENT_CC_DEV_CHANGE[] = "cc_dev_change";
enum TY_CTRL_DEV_CHANGE_E : uint8_t {
    TY_CTRL_DEV_ADD = 1,
    TY_CTRL_DEV_DEL = 2,
    TY_CTRL_DEV_UPDATE = 3,  // added again, or moved to another gateway
    TY_CTRL_DEV_RESTORE = 4,
    TY_CTRL_DEV_HIDE = 5,
    TY_CTRL_DEV_ALL = 6,  // any may have changed; no id
};
struct TY_CTRL_DEV_CHANGE_S {
    TY_CTRL_DEV_CHANGE_E kind = TY_CTRL_DEV_ALL;
    std::string dev_id;
};

constexpr char TY_EVENT_CC_ROOM_CHANGE[] = "cc_room_change";
enum TY_CTRL_ROOM_CHANGE_E : uint8_t {
    TY_CTRL_ROOM_SAME = 0,  // is never published
    TY_CTRL_ROOM_ADD = 1,
    TY_CTRL_ROOM_DEL = 2,
    TY_CTRL_ROOM_UPDATE = 3,
    TY_CTRL_ROOM_ALL = 4,
};
struct TY_CTRL_ROOM_CHANGE_S {
    TY_CTRL_ROOM_CHANGE_E type = TY_CTRL_ROOM_SAME;
    int32_t room_id = 0;
    uint16_t old_num = 0;  // of its devices and groups
    uint16_t new_num = 0;
};

// The device has other standard DPs: its product has changed, or its IR codes have come.
constexpr char TY_EVENT_CC_DPS_CHANGE[] = "cc_dps_update";
constexpr char TY_EVENT_CC_IR_CODE_GET[] = "cc_ir_code_get";
struct TY_CTRL_DPS_CHANGE_S {
    std::string dev_id;
    bool is_category_changed = false;
    bool is_has_shortcut = false;
};

// --- one device

constexpr char TY_EVENT_CC_DP[] = "dp-";
struct TY_CTRL_DP_EVENT_S {
    std::string dev_id;
    std::vector<TY_CTRL_STD_DP_S> dps;
    uint32_t time = 0;   // POSIX seconds; 0: the report has none
    uint8_t action = 0;  // 1: the answer to a query
};

constexpr char TY_EVENT_CC_RAW_DP[] = "raw_dp-";
struct TY_CTRL_RAW_DP_EVENT_S {
    std::string dev_id;
    std::vector<TY_CTRL_STD_RAW_DP_S> dps;
    uint32_t time = 0;
};

// The same report as "dp-", in the device's own terms.
constexpr char TY_EVENT_CC_CST_DP[] = "cst_dp-";
struct TY_CTRL_CST_DP_EVENT_S {
    std::string dev_id;
    std::vector<TY_CTRL_CUSTOM_DP_S> dps;
};

constexpr char TY_EVENT_DEV_SHORTCUT_REPORT[] = "dev_shortcut_report";
struct TY_CTRL_SHORTCUT_EVENT_S {
    std::string dev_id;
    bool state = false;  // one of its switches is on
};

constexpr char TY_EVENT_DEV_ONLINE_UPDATE[] = "dev_online_update";
struct TY_CTRL_ONLINE_EVENT_S {
    std::string dev_id;
    bool online = false;
};

constexpr char TY_EVENT_DEV_NAME_UPDATE[] = "dev_name_update";
struct TY_CTRL_DEV_NAME_EVENT_S {
    std::string dev_id;
    std::string name;
};

constexpr char TY_EVENT_DEV_DP_NAME_UPDATE[] = "dev_dp_name_update";
struct TY_CTRL_DP_NAME_EVENT_S {
    std::string dev_id;
    std::string std_code;
    std::string name;
};

constexpr char TY_EVENT_DEV_ICON_PATH_UPDATE[] = "dev_icon_path_update";
struct TY_CTRL_ICON_EVENT_S {
    std::string dev_id;
    std::string icon_path;
};

// Both: the device's id, a std::string.
constexpr char TY_EVENT_CC_MQ_NOTIFY[] = "cc_mq_notify";          // it was heard through the broker
constexpr char TY_EVENT_SUB_DEV_ADD_SYNC[] = "sub_dev_add_sync";  // it has joined the panel itself

// --- messages that are passed on; cloud/notices.cpp has the names of the others

// "mqtt-" and the number of a protocol that the mirror doesn't know, on a device's topic.
struct TY_CTRL_MQTT_EVENT_S {
    std::string id;
    const cJSON* data = nullptr;
};

constexpr char TY_EVENT_FAMILY_INIT_OK[] = "family_init_ok";        // cJSON: the whole message
constexpr char TY_EVENT_MESHID_CHANGE[] = "meshid_change";          // the same
constexpr char TY_EVENT_CC_IR_DIY_UPDATE[] = "cc_ir_diy_update";    // cJSON: its "data"
constexpr char TY_EVENT_CC_SCREEN_ABILITY[] = "cc_screen_ability";  // the same

// Publishes, and logs a subscriber's failure.
void rori_ctrl_publish(std::string_view name, const void* data = nullptr);
void rori_ctrl_publish_dev_change(TY_CTRL_DEV_CHANGE_E kind, std::string_view dev_id = {});
