// What all decoders share: one walk over a frame, and the rows that steer it.
//
//   constexpr ROW_S THERMOMETER[] = {{TEMPERATURE, 0x0000, S16, 1, PROP_VALUE, "%d", over<10>}};
//   decode({THERMOMETER}, in);   // attribute 0 of the cluster, a tenth of it, as DP 1
//
// The walk lists the frame's records, runs the family's rows in their order over
// them, and reports the DPs in one call. Each record stands for itself: a bad one
// costs no other. A command is one record, with its payload as the value.
//
// All frames are decoded on "delay_queue". What waits for the cloud goes to
// z3_cloud_post, since the alarms of all other devices stand behind it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "gw_cntl/dp_types.h"
#include "rori_z3/clusters.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

// A frame and its sender.
struct Z3_INPUT_S {
    TY_APS_FRAME_S& frame;
    std::string_view dev_id;
    uint32_t uddd;
    int endpoint = frame.srcEp;  // what DP ids go by

    uint8_t subtype() const { return rori_z3_uddd_subtype(uddd); }
    bool is_std_dp() const { return rori_z3_uddd_is_std_dp(uddd); }
};

namespace z3_decode {

using BYTES = std::span<const uint8_t>;
using NUMBER = std::optional<int64_t>;

constexpr uint16_t BASIC = Z3_CLUSTER_BASIC, ON_OFF = Z3_CLUSTER_ON_OFF, LEVEL = Z3_CLUSTER_LEVEL,
                   COVERING = Z3_CLUSTER_COVERING, THERMOSTAT = Z3_CLUSTER_THERMOSTAT,
                   FAN = Z3_CLUSTER_FAN, COLOUR = Z3_CLUSTER_COLOUR,
                   ILLUMINANCE = Z3_CLUSTER_ILLUMINANCE, TEMPERATURE = Z3_CLUSTER_TEMPERATURE,
                   HUMIDITY = Z3_CLUSTER_HUMIDITY, OCCUPANCY = Z3_CLUSTER_OCCUPANCY,
                   ZONE = Z3_CLUSTER_IAS_ZONE, METERING = Z3_CLUSTER_METERING,
                   ELECTRICAL = Z3_CLUSTER_ELECTRICAL;
constexpr uint16_t ANY = 0xFFFF;  // as a row's cluster or id

// The row says how to read a number, not the record's type: devices type loosely.
enum WIDTH_E : uint8_t { U8, S8, U16, S16, U32, S32, U48 };

// 7; ep(3, -2), which is 3 * endpoint - 2; ep(1, 5).but(1, 9), the same but 9 at endpoint 1.
struct DP_ID_S {
    constexpr DP_ID_S(int id) : plus(id) {}
    constexpr DP_ID_S but(int endpoint, int id) const {
        DP_ID_S odd = *this;
        odd.odd_endpoint = endpoint;
        odd.odd_id = id;
        return odd;
    }
    constexpr int at(int endpoint) const {
        return odd_id != 0 && endpoint == odd_endpoint ? odd_id : times * endpoint + plus;
    }

    int plus, times = 0, odd_endpoint = 0, odd_id = 0;
};

constexpr DP_ID_S ep(int times = 1, int plus = 0) {
    DP_ID_S id = plus;
    id.times = times;
    return id;
}

constexpr char REPORT_FAILED[] = "report_dev_dp_json_cycle op_ret:%d";

// A frame on its way through the rows.
struct DECODING_S : Z3_INPUT_S {
    std::vector<ZCL_ATTR_S> records = {};  // those that have a value
    std::vector<OBJ_DP_S> dps = {};
    bool first_dp = false;  // the gateway knew no value of the gang that is reported

    NUMBER find(uint16_t id, WIDTH_E width) const;

    void add(DP_ID_S dp, DP_PROP_TP_E type, NUMBER number);  // none: nothing
    void add_text(DP_ID_S dp, std::string_view text);
    // Reports what was added so far, for DPs that are to have a report of their own.
    void report(const char* failure_log = REPORT_FAILED);
};

using WHEN = bool (*)(const DECODING_S&);
using RUN = void (*)(DECODING_S&, BYTES value);

struct ROW_S {
    uint16_t cluster, id;
    WIDTH_E width = U8;
    DP_ID_S dp = 0;
    DP_PROP_TP_E type = PROP_BOOL;
    const char* log = nullptr;             // gets the number as read
    NUMBER (*convert)(int64_t) = nullptr;  // none: no DP
    WHEN when = nullptr;
    RUN run = nullptr;  // does the work itself; a command's value may be empty
};

constexpr ROW_S own(uint16_t cluster, uint16_t id, RUN run, const char* log = nullptr) {
    return {.cluster = cluster, .id = id, .log = log, .run = run};
}

constexpr ROW_S only(WHEN when, ROW_S row) {
    row.when = when;
    return row;
}

struct COMPLAINT_S {
    const char* text = nullptr;  // gets the number that is unknown; null: say nothing
    LOG_LEVEL level = LOG_LEVEL_ERR;
};
constexpr COMPLAINT_S UNKNOWN_CLUSTER = {"Wraing: Don't support cluster id: 0x%x.\n"};
constexpr COMPLAINT_S UNKNOWN_COMMAND = {"Waring: don't susport ty command :0x%x.\n"};
constexpr COMPLAINT_S NO_PLUG_CLUSTER = {"SmartPlug don't suspport cluster id: 0x%04x.\n"};

struct FAMILY_S {
    std::span<const ROW_S> rows;
    COMPLAINT_S cluster = {};  // has no rows
    COMPLAINT_S id = {};       // of an attribute or a command, has no rows
    COMPLAINT_S subtype = {};  // a record has rows, but all are for other devices
    // A frame with a group id is not reported, but leaves its first DP in `trigDpId`.
    bool group_rule = false;
    // The Default Response to an On or an Off that has worked counts as a report of it.
    bool default_response = false;
};

// Gives the DPs of the last report.
std::vector<OBJ_DP_S> decode(const FAMILY_S& family, const Z3_INPUT_S& in);
// By the first family that has rows for the cluster, else by the last.
std::vector<OBJ_DP_S> decode(std::span<const FAMILY_S> families, const Z3_INPUT_S& in);

// --- for `run`

// A short value is filled with zeros, a long one gives its first bytes.
int64_t number_of(BYTES value, WIDTH_E width);
bool is_too_short(BYTES value, size_t needed);  // and logs it
void report_raw(const Z3_INPUT_S& in, uint8_t dpid, BYTES value);

template <uint8_t DP>
void raw(DECODING_S& d, BYTES value) {
    if (!is_too_short(value, 1)) report_raw(d, DP, value);
}

// Whatever the record holds, it says that something has worked.
template <uint8_t DP>
void raw_zero(DECODING_S& d, BYTES) {
    constexpr uint8_t ZERO[] = {0};
    report_raw(d, DP, ZERO);
}

template <int DP>
void text(DECODING_S& d, BYTES value) {
    d.add_text(DP, text_of(value));
}

// A button's command: its first byte says how it was pressed.
template <DP_ID_S DP>
void press(DECODING_S& d, BYTES value) {
    if (is_too_short(value, 1)) return;
    PR_DEBUG("dp[%d] enum val is: 0x%x.\n", DP.at(d.endpoint), value[0]);
    d.add(DP, PROP_ENUM, value[0]);
}

// --- for `when`

template <uint8_t... SUBTYPES>
bool subtype(const DECODING_S& d) {
    return ((d.subtype() == SUBTYPES) || ...);
}

template <uint8_t... SUBTYPES>
bool other_than(const DECODING_S& d) {
    return !subtype<SUBTYPES...>(d);
}

template <int... ENDPOINTS>
bool endpoint(const DECODING_S& d) {
    return ((d.endpoint == ENDPOINTS) || ...);
}

template <uint16_t ID>
bool lacks(const DECODING_S& d) {
    return !d.find(ID, U8);
}

inline bool std_dp(const DECODING_S& d) {
    return d.is_std_dp();
}

template <WHEN... TESTS>
bool all(const DECODING_S& d) {
    return (TESTS(d) && ...);
}

template <WHEN... TESTS>
bool none(const DECODING_S& d) {
    return !(TESTS(d) || ...);
}

// A countdown is OnTime (0x4001). OffWaitTime (0x4002) stands in for it when that is
// absent, and for some families also when it is 0.
constexpr WHEN no_on_time = lacks<0x4001>;
inline bool on_time_is_over(const DECODING_S& d) {
    return d.find(0x4001, U16).value_or(0) == 0;
}

}  // namespace z3_decode
