// Reports: every value that leaves the gateway towards the cloud and the phones.
//
//   dev_report_dp_json_async(dev_id, dps);
//
// A report passes the hooks, then each DP passes the schema, the rate rules and
// the question whether its value is news. What is left goes out as one message,
// to the cloud and to the phones on the LAN.
//
// No value is lost: what was accepted is in the model, and the DP sync sends it
// later if the cloud didn't get it now. What a rate rule has held back is reported
// again when the rule's period is over. So a report that failed need not be repeated.
//
// Call from any thread, with no device's mutex held. An empty device id is the
// gateway itself.
//
// Results: 0 (also when nothing was news); -1 not activated; -2 no DP, or more
// than 256; -6 no such device or raw DP; -24 a raw report was held back; -3586
// another type than in the schema; -3587 the sub-device isn't bound; -3588 an
// enum value without a name; -3589 neither cloud nor phone; -5890 no cloud.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "gw_cntl/dp_types.h"
#include "runtime/tal_log.h"

constexpr int DP_NOTHING_LEFT = -3585;
constexpr int DP_TYPE_MISMATCH = -3586;
constexpr int DP_NOT_BOUND = -3587;
constexpr int DP_NO_CHANNEL = -3589;
constexpr int DP_NO_CLOUD = -5890;      // but a phone or a panel may have it
constexpr int DP_HOOK_HANDLED = -3591;  // of a pre hook: it took the report over

// For the log: without the cloud nothing has gone wrong.
constexpr LOG_LEVEL dp_report_level(int ret) {
    return ret == DP_NO_CHANNEL || ret == DP_NO_CLOUD ? LOG_LEVEL_DEBUG : LOG_LEVEL_ERR;
}

// --- reports

int dev_report_dp_json_async(std::string_view dev_id, std::span<const OBJ_DP_S> dps);

// Answers a query: also sent when nothing has changed.
int dev_report_dp_query_async(std::string_view dev_id, std::span<const OBJ_DP_S> dps);
inline int dev_report_dp_json_async_force(std::string_view dev_id, std::span<const OBJ_DP_S> dps) {
    return dev_report_dp_query_async(dev_id, dps);
}

// Brings the cloud up to date, without anybody having asked.
int dev_report_dp_sync_async(std::string_view dev_id, std::span<const OBJ_DP_S> dps);
inline int dev_report_dp_json_async_type2(std::string_view dev_id, std::span<const OBJ_DP_S> dps) {
    return dev_report_dp_sync_async(dev_id, dps);
}

// These wait for the cloud's acknowledgement, at most 2 s longer than the
// timeout. `retransmit`: a value that didn't arrive stays for the DP sync, else
// it counts as unknown. Never call them in a callback of a publish.
int dev_report_dp_raw_sync(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> data,
                           uint32_t timeout_s, bool retransmit);
int dev_report_dp_stat_sync_extend(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                                   uint32_t timeout_s, bool retransmit);
inline int dev_report_dp_json_sync(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                                   uint32_t timeout_s, bool retransmit) {
    return dev_report_dp_stat_sync_extend(dev_id, dps, timeout_s, retransmit);
}

// What all of them call.
struct DP_REPT_OPT_S {
    bool force = false;  // also values that are no news; always so for raw and waiting ones
    // These report what is no word of the device's just now, so it confirms no command.
    bool only_unknown = false;  // leaves out DPs whose value is known
    bool only_unheard = false;  // those that the device has reported since the start
    bool only_late = false;     // those that the cloud has, or that have changed since
    bool retransmit = true;     // see above
    bool is_repeat = false;     // the post hooks had it before, and don't get it again
    bool is_told = true;        // false: the cloud has it, and it is only kept
    bool wait = true;           // false: a raw or waiting one returns once it is published
    uint32_t timeout_s = 6;
};
int ty_dp_report(const SF_DP_REPT_S& report, const DP_REPT_OPT_S& opt = {});

// --- around reports

int sf_regist_dp_rept_cb(const SF_DP_REPT_CBS_S& hooks);  // -22: 8 sets are there

// Whether a DP of a sub-device is an event, as the one that opens a door: each command to it
// and each answer counts, whatever its value was before. The last callback counts; it is
// called with no lock held.
using SF_EVENT_DP_CB = std::function<bool(std::string_view dev_id, uint8_t dpid)>;
int sf_event_dp_register_cb(SF_EVENT_DP_CB is_event);
bool sf_dp_is_event(std::string_view dev_id, uint8_t dpid);

// The first hook that refuses a command to this DP ends the walk with true.
bool dp_recv_filtered(uint16_t dpid, DP_CMD_TYPE_E cmd_from, std::string_view dev_id);

// Sends a finished message to phones and cloud; nobody looks at what became of it.
int report_async(std::string_view text, uint32_t timeout_s = 6);
