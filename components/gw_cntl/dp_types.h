// The records in which data points (DPs) travel: values, commands, queries, and
// the tables of callbacks that receive them.
//
// All of them own what they hold, so they may be copied, kept and queued.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

constexpr size_t DEV_ID_LEN = 25;  // the longest device id

// The type of a DP's value. Stored in schemas and sent to the radio layers:
// numbers are never reused.
enum DP_PROP_TP_E : uint8_t {
    PROP_BOOL = 0,
    PROP_VALUE = 1,
    PROP_STR = 2,
    PROP_ENUM = 3,
    PROP_BITMAP = 4,
    PROP_STRUCT = 5,
    PROP_ARRAY = 6,
};

enum DP_TYPE_E : uint8_t { T_OBJ = 0, T_RAW = 1, T_FILE = 2 };

// Where a command comes from.
enum DP_CMD_TYPE_E : uint8_t {
    DP_CMD_LAN = 0,  // a phone on the LAN, or this program itself
    DP_CMD_MQ = 1,   // the cloud
    DP_CMD_TIMER = 2,
    DP_CMD_AUTOMATION = 3,
    DP_CMD_RELIABLE = 4,  // the engine repeats a command that was not confirmed
    DP_CMD_CLUSTER = 6,   // automation of another gateway
    DP_CMD_DAEMON = 8,    // queries only: the cloud's daemon
};

// What a report waits for.
enum DP_REPT_TYPE_E : uint8_t {
    T_OBJ_REPT = 0,       // object DPs, nothing
    T_RAW_REPT = 1,       // one raw DP, the cloud's acknowledgement
    T_OBJ_SYNC_REPT = 2,  // object DPs, the cloud's acknowledgement
};

// How a command is distributed ("ctype").
enum DTT_TYPE_E : uint8_t {
    DTT_SCT_UNC = 0,
    DTT_SCT_BNC = 1,
    DTT_SCT_MNC = 2,    // to a group; has a group message id
    DTT_SCT_SCENE = 3,  // part of a scene
};
constexpr unsigned DTT_SCT_NUM = 4;

// The value of one DP. The four numbers are one word, so a bool or an enum may
// be read as `dp_value` too.
struct OBJ_DP_VALUE_S {
    union {
        int32_t dp_bool;  // 0 or 1
        int32_t dp_value = 0;
        uint32_t dp_enum;  // index into the names of the schema
        uint32_t dp_bitmap;
    };
    std::string dp_str = {};  // the text; of a struct or an array its binary value
};

struct OBJ_DP_S {
    uint8_t dpid = 0;
    DP_PROP_TP_E type = PROP_BOOL;
    OBJ_DP_VALUE_S value = {};
    uint32_t time_stamp = 0;  // POSIX seconds; in a report 0: none
};

// The number of a bool, a value, an enum or a bitmap.
inline int32_t dp_number(const OBJ_DP_S& dp) {
    return dp.value.dp_value;
}

inline OBJ_DP_S dp_make(uint8_t dpid, DP_PROP_TP_E type, int32_t number) {
    return {dpid, type, {.dp_value = number}};
}

inline OBJ_DP_S dp_make_text(uint8_t dpid, std::string text) {
    return {dpid, PROP_STR, {.dp_value = 0, .dp_str = std::move(text)}};
}

// `cid` is empty when the gateway itself is meant, here and below.
struct SF_OBJ_CMD_S {
    DP_CMD_TYPE_E cmd_tp = DP_CMD_LAN;
    DTT_TYPE_E dtt_tp = DTT_SCT_UNC;
    std::string cid;
    std::string mb_id;  // group message id, a number as text; only of group commands
    std::vector<OBJ_DP_S> dps;
};
using DP_OBJ_CMD_S = SF_OBJ_CMD_S;
using DP_OBJ_CMD_T = SF_OBJ_CMD_S;
using TY_RECV_OBJ_DP_S = SF_OBJ_CMD_S;

struct SF_RAW_CMD_S {
    DP_CMD_TYPE_E cmd_tp = DP_CMD_LAN;
    DTT_TYPE_E dtt_tp = DTT_SCT_UNC;
    std::string cid;
    uint8_t dpid = 0;
    std::string mb_id;
    std::vector<uint8_t> data;
};
using DP_RAW_CMD_S = SF_RAW_CMD_S;
using DP_RAW_CMD_T = SF_RAW_CMD_S;

struct SF_DP_QUERY_S {
    DP_CMD_TYPE_E cmd_tp = DP_CMD_LAN;
    std::string cid;            // always set, also for the gateway itself
    std::vector<uint8_t> dpid;  // empty: all of them
};
using DP_QUERY_S = SF_DP_QUERY_S;

// A report as its hooks see it.
struct SF_DP_REPT_S {
    DP_REPT_TYPE_E type = T_OBJ_REPT;
    std::string_view dev_id;  // empty: the gateway itself
    const OBJ_DP_S* dps = nullptr;
    uint32_t cnt = 0;
    uint8_t raw_dpid = 0;       // T_RAW_REPT: this and the bytes instead of `dps`
    std::string_view raw_data;  //
    std::string_view data;      // the composed "dps" object; post hooks only
    uint8_t form = 0;           // 0 plain, 1 "query", 2 "sync"
};

// Hooks around commands and reports; each may be empty. They run in the thread
// of the command or the report, with no lock held. A record is borrowed for
// the length of the call.
struct SF_DP_REPT_CBS_S {
    // Not 0: the command to this DP is dropped.
    std::function<int(uint16_t dpid, DP_CMD_TYPE_E cmd_from, std::string_view dev_id)>
        dp_recv_filter_cb;
    // Not 0 ends the report with that code; -3591 ends it as a success.
    std::function<int(const SF_DP_REPT_S&)> dp_rept_pre_cb;
    std::function<int(int result, const SF_DP_REPT_S&)> dp_rept_post_cb;
    // Whether the post hook wants `data` with all DPs, also those held back.
    bool want_data = false;
};

struct FW_UG_S;  // a firmware upgrade, see the upgrade service

// What the core tells of the gateway's life in its home.
enum GW_STATUS_E : uint8_t {
    GW_STATUS_LEAVING = 0,  // a reset begins
    GW_STATUS_ACTIVATED = 1,
    GW_STATUS_CLEARED = 2,  // the stored data was another product's
    GW_STATUS_RUNNING = 3,  // the cloud services start
    GW_STATUS_META = 4,     // activation data stored, activation not finished
};

// What the core calls in the gateway's services. Each slot may be empty.
struct GW_IOT_CBS_S {
    std::function<void(uint8_t status)> active_stat_cb;  // GW_STATUS_E
    std::function<int(const FW_UG_S&)> upgrade_cb;
    std::function<void(int reset_type)> reset_cb;
    std::function<void(const SF_OBJ_CMD_S&)> obj_cmd_cb;
    std::function<void(const SF_RAW_CMD_S&)> raw_cmd_cb;
    std::function<void(const SF_DP_QUERY_S&)> dp_query_cb;
    std::function<int(std::string_view dev_id, const FW_UG_S&)> dev_upgrade_cb;
    std::function<void(std::string_view dev_id, int reset_type)> dev_reset_cb;
    std::function<void(std::string_view json)> short_url_cb;  // empty text: withdrawn
    // May this upgrade start now? 1: yes.
    std::function<int(const FW_UG_S&)> pre_gw_ug_cb;
    std::function<int(std::string_view dev_id, const FW_UG_S&)> pre_dev_ug_cb;
};
