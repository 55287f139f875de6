// The model of a device's data points (DPs): what its schema says, and for each
// DP the current value, how far the cloud knows it, and the last command.
//
// A device has an immutable schema, shared by all devices of its kind, and a
// state of its own. Its mutex guards the state and is taken last: never call a
// callback, another module or another device's record with it held, and find
// the device before locking. Records are shared, so a removed device stays
// readable for whoever still holds it; keep the id, not the record, in anything
// that waits.
#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "gw_cntl/dp_types.h"
#include "smart_frame/dp_codec.h"

using DP_SET = std::bitset<256>;  // by DP id

constexpr int DP_TOO_MANY = -7170;
constexpr int DP_BAD_PROPERTY = -7169;
constexpr int DP_NO_KEY = -9;

enum DP_MODE_E : uint8_t { DP_MODE_RW = 0, DP_MODE_WR = 1, DP_MODE_RO = 2 };
enum DP_TRIGGER_E : uint8_t {
    DP_TRIG_PULSE = 0,   // reported when it changes
    DP_TRIG_DIRECT = 1,  // reported each time
};

struct DP_DESC_S {
    uint8_t id = 0;
    DP_MODE_E mode = DP_MODE_RW;
    uint8_t passive = 0;  // always 0; "passive" marks the whole device
    DP_TYPE_E type = T_OBJ;
    DP_PROP_TP_E prop_tp = PROP_BOOL;  // of object DPs
    DP_TRIGGER_E trigger = DP_TRIG_PULSE;
    uint8_t stat = 0;   // not 0: a statistic, left out of status reports
    uint8_t route = 0;  // kept, without effect
};

// One DP as the schema describes it.
struct DP_SCHEMA_S {
    DP_DESC_S desc;
    int32_t min = 0;  // PROP_VALUE
    int32_t max = 0;
    int16_t scale = 0;
    int32_t max_len = 0;             // PROP_STR, PROP_BITMAP
    std::vector<std::string> names;  // PROP_ENUM
    DP_SPEC_S spec;                  // PROP_STRUCT, PROP_ARRAY
};

struct DEV_SCHEMA_S {
    std::vector<DP_SCHEMA_S> dps;
    std::array<uint8_t, 256> places;  // DP id to index in `dps`, 255: no such DP
    bool passive = false;
};

// The value of a DP; its property type says which member counts.
struct DP_PROP_S {
    template <class T>
    struct VALUE_S {
        T value;
    };
    union {
        VALUE_S<int32_t> prop_bool = {0};
        VALUE_S<int32_t> prop_value;
        VALUE_S<uint32_t> prop_enum;  // index into the schema's names
        VALUE_S<uint32_t> prop_bitmap;
    };
    VALUE_S<std::string> prop_str;  // of a struct or an array its binary value
};

// At most `limit` reports in `period` seconds; period 0: no rule.
struct DP_RATE_RULE_S {
    uint32_t period = 0;
    uint32_t limit = 0;
    uint32_t count = 0;
    uint32_t first_time = 0;  // POSIX seconds
};
constexpr DP_RATE_RULE_S DP_SHORT_RULE = {.period = 60, .limit = 200};

enum DP_PV_STAT_E : uint8_t {
    PV_NONE = 0,       // no value known
    PV_LOCAL = 1,      // known, the cloud has yet to get it
    PV_SENT = 2,       // sent, not confirmed yet
    PV_CONFIRMED = 3,  // the cloud has it
};

// What has become of the last command for a DP, and what follows. A newer one begins anew.
enum class LAST_CMD_E : uint8_t {
    none,  // there has been none since the start
    // Nobody repeats it, as one to a group. A report of the value: over.
    told,
    // Until a report of the value: answered. In vain, or the device is offline: missed.
    repeated,
    // 100 ms later: over. An older value before that: repeated.
    answered,
    // The repetitions were in vain, or the group of a plug or a siren that is on was told "off".
    // A report of the value, or of another by hand: over. The late "off": repeated.
    missed,
    over,  // answered, or ended by something newer, such as a scene
};

// The last command for a DP. A new schema takes over all of it.
struct DP_LAST_CMD_S {
    LAST_CMD_E state = LAST_CMD_E::none;
    DP_PROP_S set_prop;       // its value
    bool is_answer = false;   // `prop` is what the device has made of `set_prop`
    int64_t set_ms = 0;       // when it was given
    int64_t send_ms = 0;      // when it was sent last
    int64_t ask_ms = 0;       // when the device was asked last whether it has missed it
    uint32_t send_count = 0;  // repetitions of the command so far
};

// What does harm when it stays on, so that it gets an "off" late that it has missed.
enum class APPLIANCE_E : uint8_t {
    none,
    plug,   // a heater or a valve too: it tells that it is on
    siren,  // it doesn't
};

// Readers may look at the atomic members without the device's mutex.
struct DP_CNTL_S : DP_LAST_CMD_S {
    const DP_SCHEMA_S* schema = nullptr;  // lives as long as the device's record
    DP_DESC_S dp_desc;                    // the same as in the schema

    DP_PROP_S prop;  // the current value
    std::atomic<uint8_t> pv_stat = PV_NONE;
    uint8_t sync_skip = 0;  // syncs that left it out while it was PV_SENT
    DP_RATE_RULE_S short_rule = DP_SHORT_RULE;
    DP_RATE_RULE_S long_rule;
    int64_t update_ms = 0;     // last report of the device, by plat_now_ms; 0: never
    uint32_t rept_serial = 0;  // the last message that carried it
};

struct DEV_CNTL_S {
    explicit DEV_CNTL_S(std::shared_ptr<const DEV_SCHEMA_S> with_schema);

    DP_CNTL_S* find(uint8_t dpid);  // null: no such DP

    std::string id;  // set before anybody else sees the record
    const std::shared_ptr<const DEV_SCHEMA_S> schema;
    std::atomic<bool> reliable_pending = false;  // some DP's command is repeated
    std::atomic<uint32_t> orders = 0;            // how often it was told something, by any way

    // Held from reading or filtering the values of a message to the end of its
    // publish call, so that messages leave in the order of their values. Taken
    // before `mtx`.
    std::mutex send_mtx;
    std::mutex mtx;              // guards what the DPs hold, and what follows
    std::vector<DP_CNTL_S> dps;  // in the order of the schema
    int64_t announced_ms = 0;    // when it last came into the network; 0: not since the start
    int64_t powered_ms = 0;      // when it was last powered on, as far as it says so; 0: as above
    APPLIANCE_E appliance = APPLIANCE_E::none;  // at its last command
};

// `schema` is the cloud's JSON array; an empty text is a device without DPs.
int gw_device_schema_parse(std::string_view schema, std::shared_ptr<const DEV_SCHEMA_S>& out);
int gw_create_dev_cntl(std::string_view id, std::string_view schema,
                       std::shared_ptr<DEV_CNTL_S>& out);
// Another device of the same kind: same schema, no values, no id yet.
int gw_dup_dev_cntl(const std::shared_ptr<DEV_CNTL_S>& src, std::shared_ptr<DEV_CNTL_S>& out);

// Where sub-devices are found. Called with no lock held.
using SUBDEV_ADAPTER_CB = std::function<std::shared_ptr<DEV_CNTL_S>(std::string_view dev_id)>;
int gw_cntl_set_subdev_adapter_cb(SUBDEV_ADAPTER_CB find);

// An empty id is the gateway itself. Null: not found, or the gateway's record is
// not loaded yet. A DP keeps its device's record alive; to lock it, take the
// device's record instead.
std::shared_ptr<DEV_CNTL_S> get_dev_cntl(std::string_view id);
std::shared_ptr<DP_CNTL_S> get_dev_dp_cntl(std::string_view id, uint8_t dpid);
// The device's record with its `send_mtx` held, so that no other takes its place.
std::unique_lock<std::mutex> dev_cntl_hold(std::string_view id, std::shared_ptr<DEV_CNTL_S>& dev);
// As get_dev_dp_cntl, but logs what is missing; the id must be given.
std::shared_ptr<DP_CNTL_S> sf_find_dp_cntl(std::string_view id, uint8_t dpid);

// Copies a DP's current value. -6: no such DP, or no value known.
int get_dev_dp_value(std::string_view id, uint8_t dpid, OBJ_DP_S& out);
