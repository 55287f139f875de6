/*
 * Turns requests about channel, power and routes into messages to the Zigbee host, and tells the
 * cloud which channel the gateway uses. Most calls check their argument or the gateway's condition
 * and then pass on a single message. Two things need memory, both in one state under a mutex: the
 * guard that spaces out new networks, and the interval for repeating the channel post. That post
 * is driven by a timer, which its callback starts again until the cloud has accepted the channel.
 */
#include "rori_z3/radio/radio.h"

#include <algorithm>

#include "gw_cntl/gw_cntl.h"
#include "rori_z3/command/window.h"
#include "rori_z3/host_link.h"
#include "rori_z3/needs/settings.h"
#include "rori_z3/network_state.h"
#include "rori_z3/z3_work.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr int64_t CHANNEL_GUARD_MS = 7000;
constexpr uint32_t CHANNEL_SETTLE_MS = 500;
constexpr int POWER_MIN_DBM = -70;
constexpr int POWER_MAX_DBM = 20;

constexpr int64_t POST_FIRST_S = 1;
constexpr int64_t POST_OFFLINE_S = 3;
constexpr int64_t POST_MAX_S = 300;
constexpr unsigned OFFLINE_LOGS = 3;

// Declared ahead because the timer in STATE_S refers to it, while its own body needs state().
void rori_z3_gw_info_post_cb();

struct STATE_S {
    std::mutex mtx;                     // guards everything below
    std::optional<int64_t> changed_ms;  // of a new network that the host has not confirmed
    int64_t post_retry_s = POST_FIRST_S;
    unsigned offline_logs = 0;  // in a row

    Z3Timer post{[] { (void)z3_cloud_post(rori_z3_gw_info_post_cb); }};  // that logs
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool is_power(int dbm) {
    return dbm >= POWER_MIN_DBM && dbm <= POWER_MAX_DBM;
}

// Each call draws a new PAN id; the 1 in front keeps 0 from being drawn. The other settings are
// the same for both callers.
int form_anew(bool is_auto, uint8_t channel) {
    const Z3_FORM_S form = {.isAuto = is_auto,
                            .centralizedNetwork = true,
                            .panId = uint16_t(1 + uni_random_range(0xFFFE)),
                            .radioTxPower = 13,
                            .channel = channel,
                            .cca_grade = 2};
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::form_network, form));
}

// The message is taken by value, so the delay is set on this call's own copy.
int send_with_delay(TY_Z3_MSG_S msg, uint32_t delay_ms) {
    msg.delay = delay_ms;
    return rori_z3_MsgSendTo(msg);
}

// The range must be checked before the cast to int8_t: 266 would wrap to 10 and pass for a valid
// power.
int send_power(TO_HOST_E type, int dbm) {
    if (is_power(dbm)) return rori_z3_MsgSendTo(host_msg(type, int8_t(dbm)));
    PR_ERR("Tx Power invaild.");
    return OPRT_COM_ERROR;
}

// A failure is logged, and the radio keeps the power that it has.
void apply_tx_power() {
    // `country` and `region` refer into what `gw` points to, so `gw` is held until the end.
    const auto gw = get_gw_cntl();
    const std::string& country = gw->gw_bi.country_code;
    const std::string& region = gw->gw_wsm.region;
    // 0 means that no power is forced. A forced value out of range is passed over, and the country
    // decides.
    if (const int forced = rori_z3_force_tx_power_get(); forced != 0 && is_power(forced)) {
        PR_NOTICE("country code:%s, region:%s. but set force_tx_power %d.", country.c_str(),
                  region.c_str(), forced);
        (void)rori_z3_set_force_tx_power(forced);
        return;
    }
    PR_DEBUG("country code:%s, region:%s.", country.c_str(), region.c_str());
    // The region counts only while the country is empty, and its first two letters match in either
    // case. For other countries nothing is sent.
    if (country == "CN" || (country.empty() && uni_strncasecmp(region, "AY", 2) == 0))
        (void)rori_z3_set_tx_power(19);
    else if (country == "US")
        (void)rori_z3_set_tx_power(18);
}

bool may_ask_for_routes() {
    if (get_gw_active_stat() != GW_STAT_ACTIVE) {
        PR_NOTICE("GW is unactived and ingore to get route table!!");
        return false;
    }
    if (!rori_z3_permit_is_open()) return true;
    PR_NOTICE("Device is joining and ingore to get route table!!");
    return false;
}

bool has_internet() {
    const bool has = get_gw_nw_stat() >= NET_CLOUD;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool may_log = !has && st.offline_logs < OFFLINE_LOGS;
    // `may_log` adds 1 while a message is still allowed, so the count stops at 3 and later
    // failures stay quiet. Being online sets it back to 0.
    st.offline_logs = has ? 0 : st.offline_logs + may_log;
    lock.unlock();
    if (may_log) PR_DEBUG("Not have WAN internet, so don't post channel");
    return has;
}

void rori_z3_gw_info_post_cb() {
    // Has to come before the lock: has_internet, called inside, takes the same mutex. The channel
    // is read only now, so a change since the timer was started is included.
    const int ret = rori_z3_channel_post(rori_z3_get_globals().net.channel);
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (ret == 0) {
        st.post_retry_s = POST_FIRST_S;
        return;
    }
    // These two come from checks made before the cloud is reached and are repeated at a steady 3
    // s. Other errors double the wait: from 1 s to 2, 4, 8 and so on up to 256, then 300.
    const bool is_our_fault = ret == OPRT_Z3_NO_INTERNET || ret == OPRT_COM_ERROR;
    st.post_retry_s = is_our_fault ? POST_OFFLINE_S : std::min(st.post_retry_s * 2, POST_MAX_S);
    st.post.start(st.post_retry_s * 1000);
}

}  // namespace

int rori_z3_set_channel_limited(uint8_t channel) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const int64_t now = plat_now_ms();
    // Check and new time share one lock, so of two calls at once only one gets through. A refused
    // call doesn't move the time: after one accepted at 0 s and one refused at 5 s, the next
    // passes once more than 7 s are over. The time also stands if sending then fails.
    const bool is_too_soon = st.changed_ms && now - *st.changed_ms <= CHANNEL_GUARD_MS;
    if (!is_too_soon) st.changed_ms = now;
    lock.unlock();
    if (!is_too_soon) return form_anew(false, channel);
    PR_ERR("error: net work change channel frequent!");
    return OPRT_COM_ERROR;
}

void rori_z3_channel_guard_set(bool is_free) {
    const std::lock_guard lock(state().mtx);
    // Free lets the next change pass at once; otherwise the 7 s count from now.
    state().changed_ms = is_free ? std::nullopt : std::optional(plat_now_ms());
}

int rori_z3_net_create_random() {
    // Goes around the guard: it is neither asked nor set here.
    return form_anew(true, 26);
}

int rori_z3_set_channel(uint8_t channel) {
    if (!rori_z3_is_channel(channel)) {
        PR_ERR("invalid param");
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("++++++++++++++++++++++change channel to %d", channel);
    if (const int ret = __z3_SetRadioChannel(channel, 0); ret != 0) {
        PR_ERR("__z3_SetRadioChannel error");
        return ret;
    }
    // Blocks the caller, to give the change half a second before the channel is asked for. What is
    // returned below is the status of that question, not the channel.
    tal_system_sleep(CHANNEL_SETTLE_MS);
    const int ret = __z3_GetRadioChannel(0);
    if (ret != 0) PR_ERR("__z3_GetRadioChannel error");
    return ret;
}

int rori_z3_get_channel(uint8_t& channel) {
    channel = rori_z3_get_globals().net.channel;
    return 0;
}

int __z3_SetRadioChannel(uint8_t channel, uint32_t delay_ms) {
    return send_with_delay(host_msg(TO_HOST_E::set_channel, channel), delay_ms);
}

int __z3_GetRadioChannel(uint32_t delay_ms) {
    return send_with_delay(host_msg(TO_HOST_E::get_channel), delay_ms);
}

int rori_z3_channel_post(uint8_t channel) {
    if (!rori_z3_is_channel(channel)) {
        PR_ERR("Post channel check error:%d", channel);
        return OPRT_COM_ERROR;
    }
    if (!has_internet()) return OPRT_Z3_NO_INTERNET;
    // The value of "metas" is itself JSON inside a string, hence the backslashes, which a raw
    // string keeps. Channel 15 gives {"metas":"{\"zigChannel\":15,\"zigBleSubEnable\":true}"}.
    const std::string body = R"({"metas":"{\"zigChannel\":)" + std::to_string(channel) +
                             R"(,\"zigBleSubEnable\":true}"})";
    const int ret =
        rori_iot_httpc_gw_common_post("rori.device.meta.save", "1.0", body, {}, nullptr);
    if (ret == 0)
        PR_DEBUG("Post gateway channel success data:%s", body.c_str());
    else
        PR_ERR("Post gateway channel error:%d, data:%s", ret, body.c_str());
    return ret;
}

void rori_z3_gw_info_post_start() {
    if (rori_iot_get_active_stat() < GW_STAT_ACTIVE) {
        PR_DEBUG("Gateway not active, so don't post gateway information");
        return;
    }
    if (rori_z3_get_globals().net.channel == 0) return;  // called again when there is one
    Z3Timer& post = state().post;
    // A running timer is left alone, so repeated calls neither put off the post nor cut short the
    // wait before a retry.
    if (!post.is_running()) post.start(POST_FIRST_S * 1000);
}

int rori_z3_set_tx_power(int dbm) {
    return send_power(TO_HOST_E::tx_power, dbm);
}

int rori_z3_set_force_tx_power(int dbm) {
    const int ret = send_power(TO_HOST_E::force_tx_power, dbm);
    // 0 lies within the allowed range, so the host is sent it too. Only if that worked is the
    // country's power applied.
    if (ret == 0 && dbm == 0) rori_z3_set_tx_power_by_country();
    return ret;
}

void rori_z3_set_tx_power_by_country() {
    (void)z3_work_post(apply_tx_power);  // logs by itself
}

int rori_z3_GetZ3RouteTable(std::string_view dev_id, uint16_t mode) {
    const bool is_all = mode == Z3_ROUTE_ALL;
    if (dev_id.empty() && !is_all) {
        PR_ERR("param is null!!");
        return OPRT_INVALID_PARM;
    }
    if (!may_ask_for_routes()) return OPRT_NOT_SUPPORTED;
    // An id given together with Z3_ROUTE_ALL is dropped; the request then carries an empty one.
    const Z3_ROUTE_REQUEST_S request = {mode, std::string(is_all ? "" : dev_id)};
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::route, request));
}

int rori_z3_GetZ3RouteTableNodesEui64Info() {
    if (!may_ask_for_routes()) return OPRT_NOT_SUPPORTED;
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::node_list));
}

void rori_z3_scan_result_handle(const Z3_SCAN_S& scan) {
    constexpr uint16_t ENERGY = 0xFFFF;
    if (scan.results.empty()) {
        PR_ERR("network scan error");
        return;
    }
    const int all = int(scan.results.size());
    // Entries with the PAN id 0xFFFF are counted as energy results and the rest as networks found:
    // 20 entries with 16 of them give 4 active ones.
    const int energy = int(std::ranges::count(scan.results, ENERGY, &Z3_SCAN_S::RESULT_S::pan_id));
    PR_DEBUG("scan result num: %d", all);
    PR_DEBUG("active result num: %d", all - energy);
    PR_DEBUG("energy result num: %d", energy);
}
