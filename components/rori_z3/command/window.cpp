#include "rori_z3/command/window.h"

#include <algorithm>
#include <set>

#include "gw_cntl/gw_event.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/host_link.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/z3_work.h"
#include "runtime/hex_text.h"
#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

// What the host is told. It takes 170 s as the mark of the long window.
constexpr uint16_t RADIO_NORMAL_S = 169;
constexpr uint16_t RADIO_LONG_S = 170;

constexpr uint32_t NORMAL_MAX_S = 254;
constexpr uint32_t LONG_S = 3600;
constexpr int64_t REOPEN_MS = 10'000;  // also: so long before the radio would close
constexpr int64_t AFTER_JOIN_MS = 60'000;
constexpr unsigned JOINS_PER_REOPEN = 5;

constexpr int TRACE_SEND_FAILED = -12813;

enum class KIND_E { closed, normal, long_open, install_code };

struct WINDOW_S {
    KIND_E kind = KIND_E::closed;
    int64_t start_ms = 0;
    uint32_t length_s = 0;
    std::string only_dev = {};  // empty: any device
    unsigned joins = 0;
    int64_t radio_until_ms = 0;

    int64_t end_ms() const { return start_ms + int64_t(length_s) * 1000; }
};

void rori_z3_permit_timeout_cb();

struct STATE_S {
    std::mutex mtx;  // guards everything below, and the order of the messages
    WINDOW_S window;
    unsigned opened = 0;            // counts the windows
    std::set<std::string> refused;  // have joined a window that was for another one
    Z3Timer timer{rori_z3_permit_timeout_cb};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int tell_radio(uint16_t seconds) {
    return rori_z3_msg_send_unpaced(host_msg(TO_HOST_E::permit_join, seconds));
}

// An opening would wait in the host's socket, and let devices in at any later time.
bool may_open() {
    if (rori_z3_is_started()) return true;
    PR_WARN("Gw is uncompleted initialization");
    return false;
}

void open(STATE_S& st, KIND_E kind, uint32_t length_s, uint32_t radio_s, std::string only_dev) {
    const int64_t now = plat_now_ms();
    const int64_t radio_ms = int64_t(radio_s) * 1000;
    st.window = {.kind = kind,
                 .start_ms = now,
                 .length_s = length_s,
                 .only_dev = std::move(only_dev),
                 .radio_until_ms = now + radio_ms};
    ++st.opened;
    st.timer.start(kind == KIND_E::long_open ? radio_ms - REOPEN_MS : int64_t(length_s) * 1000);
}

void close(STATE_S& st) {
    st.window = {};
    st.timer.stop();
    for (const std::string& id : std::exchange(st.refused, {}))
        (void)z3_work_post([id] {  // both log by themselves
            if (!rori_z3_dev_is_known(id)) (void)rori_z3_dev_del(id);
        });
}

// A window for an install code is the host's to keep: this would open for all.
void reopen(WINDOW_S& window) {
    if (window.kind != KIND_E::normal && window.kind != KIND_E::long_open) return;
    const uint16_t seconds = window.kind == KIND_E::long_open ? RADIO_LONG_S : RADIO_NORMAL_S;
    if (tell_radio(seconds) == 0) window.radio_until_ms = plat_now_ms() + seconds * 1000;
}

int set_window(uint32_t seconds, std::string only_dev) {
    const bool is_long = seconds > NORMAL_MAX_S;
    const auto radio_s = uint16_t(is_long                   ? RADIO_LONG_S
                                  : seconds == RADIO_LONG_S ? RADIO_NORMAL_S
                                                            : seconds);
    if (seconds != 0) {
        PR_FLOW(zb_flow::gateway_rev_add_cmd, 0, "[ msg:zigbee gateway rev add cmd %s ]", "succ.");
        if (!may_open()) return OPRT_COM_ERROR;
    }
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const int ret = tell_radio(radio_s);
    if (ret == 0 && seconds == 0) close(st);
    if (ret == 0 && seconds != 0)
        open(st, is_long ? KIND_E::long_open : KIND_E::normal, is_long ? LONG_S : seconds, radio_s,
             std::move(only_dev));
    lock.unlock();

    PR_DEBUG("g_tyz3Globals.permit:%d.", rori_z3_permit_is_open());
    if (seconds != 0)
        PR_FLOW(zb_flow::gateway_to_host_add_cmd, ret == 0 ? 0 : TRACE_SEND_FAILED,
                "[ msg:zigbee gateway send add cmd to zigbee host]");
    return ret;
}

void publish_open(uint32_t dev_type, uint32_t seconds) {
    const GW_PERMIT_STAT_S permit_msg = {dev_type, seconds != 0, seconds};
    if (const int ret = gw_event_publish(GW_EVT_ADD_PERMIT_STAT, permit_msg); ret != 0)
        PR_ERR("call %s return %d", "gw_event_publish(GW_EVT_ADD_PERMIT_STAT, permit_msg)", ret);
}

// Comes back in this thread as rori_z3_PermitJoin.
void publish_end() {
    if (const int ret = gw_event_publish(GW_EVT_CTL_DEVADD, 0); ret != 0)
        PR_ERR("call %s return %d", "gw_event_publish(GW_EVT_CTL_DEVADD, time)", ret);
}

void end(STATE_S& st, unsigned opened) {
    publish_end();

    // Nothing else would end a window whose event has not come back.
    const std::lock_guard lock(st.mtx);
    if (st.opened != opened || st.window.kind == KIND_E::closed) return;
    (void)tell_radio(0);  // logged, and the radio closes by itself
    close(st);
}

void rori_z3_permit_timeout_cb() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const WINDOW_S window = st.window;
    const unsigned opened = st.opened;
    const int64_t now = plat_now_ms();
    if (window.kind == KIND_E::closed) return;
    const bool lasts = now < window.end_ms();
    if (lasts) {
        reopen(st.window);
        st.timer.start(REOPEN_MS);
    }
    lock.unlock();

    const auto elapsed_s = unsigned((now - window.start_ms) / 1000);
    PR_DEBUG("permit network join timeout.");
    if (lasts) {
        PR_DEBUG("permit network %u s, timeout:%u.", elapsed_s, unsigned(window.length_s));
        return;
    }
    PR_DEBUG("permit network stop.last time: %u.", elapsed_s);
    end(st, opened);
}

}  // namespace

int rori_z3_PermitJoin(uint8_t, bool enable, uint32_t seconds) {
    return set_window(enable ? seconds : 0, {});
}

bool rori_z3_permit_is_open() {
    const std::lock_guard lock(state().mtx);
    return state().window.kind != KIND_E::closed;
}

void rori_z3_permit_end() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const unsigned opened = st.opened;
    if (st.window.kind == KIND_E::closed) return;
    lock.unlock();
    end(st, opened);
}

void rori_z3_permit_sync() {
    const std::lock_guard lock(state().mtx);
    if (state().window.kind == KIND_E::closed) (void)tell_radio(0);  // it closes by itself, too
}

int rori_z3_add_dev_with_whitelist(std::string_view dev_id, int timeout_s) {
    const std::optional<EUI64> eui64 = z3_eui64_parse(dev_id);
    if (!eui64) return OPRT_INVALID_PARM;
    const std::string id = zb_eui64_text(*eui64);  // in the host's spelling
    PR_DEBUG("add dev with whitelist, mac: %s, timeout: %d", id.c_str(), timeout_s);
    const int ret = set_window(uint32_t(std::max(timeout_s, 0)), id);
    if (ret != 0) PR_WARN("rori_z3_PermitJoin err: %d", ret);
    return ret;
}

int rori_z3_install_code_join(const Z3_INSTALL_CODE_S& join) {
    if (join.window_s != 0 && !may_open()) return OPRT_COM_ERROR;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const int ret = rori_z3_msg_send_unpaced(host_msg(TO_HOST_E::install_code, join));
    if (ret == 0 && join.window_s == 0) close(st);
    if (ret == 0 && join.window_s != 0)
        open(st, KIND_E::install_code, join.window_s, join.window_s, {});
    lock.unlock();

    if (ret != 0) {
        PR_ERR("send install code msg err: %d", ret);
        return ret;
    }
    if (join.window_s != 0)
        PR_DEBUG("install code join start, timeout: %d", int(join.window_s));
    else
        PR_DEBUG("install code join stop");
    publish_open(DEV_TYPE_ZIGBEE, join.window_s);
    return 0;
}

int rori_z3_add_dev_with_mac_handle(const cJSON* request) {
    if (!request) {
        PR_ERR("invalid param");
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("data: %s", json_text(request).c_str());
    const std::string mac = json_string(request, "mac");
    const cJSON* time = cJSON_GetObjectItem(request, "time");
    if (!z3_eui64_parse(mac) || !cJSON_IsNumber(time)) {
        PR_ERR("mac or time field error");
        return OPRT_Z3_BAD_FIELD;
    }
    return rori_z3_add_dev_with_whitelist(mac, time->valueint);
}

int rori_z3_install_code_handle(const cJSON* request) {
    if (!request) {
        PR_ERR("param is null");
        return OPRT_INVALID_PARM;
    }
    const char* mac = json_find_text(request, "mac");
    const char* code = json_find_text(request, "installCode");
    const cJSON* time = cJSON_GetObjectItem(request, "time");
    if (!mac || !code || !cJSON_IsNumber(time) || time->valuedouble < 0) {
        PR_ERR("install code joins failed");
        return OPRT_Z3_BAD_FIELD;
    }
    PR_DEBUG("data: mac %s, installCode ***, time %d", uni_printable(mac).c_str(), time->valueint);
    Z3_INSTALL_CODE_S join;
    const std::optional<EUI64> eui64 = z3_eui64_parse(mac);
    if (!eui64 || std::string_view(code).size() != 2 * join.code.size()) {
        PR_ERR("mac address or install code string length error");
        return OPRT_INVALID_PARM;
    }
    if (const int ret = rori_z3_hex_str_to_bin(code, join.code); ret != 0) {
        PR_WARN("install code str2hex, err: %d", ret);
        return ret;
    }
    join.eui64 = *eui64;
    join.code_len = uint32_t(join.code.size());
    join.window_s = uint32_t(time->valueint);
    PR_NOTICE("install code joins");
    return rori_z3_install_code_join(join);
}

int rori_z3_install_code_engr_handle(std::string_view json) {
    if (json.empty()) {
        PR_ERR("json data is null");
        return OPRT_INVALID_PARM;
    }
    const JSON_PTR root(cJSON_ParseWithLength(json.data(), json.size()));
    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    if (data) return rori_z3_install_code_handle(data);
    PR_ERR("%s", root ? "data field is missing" : "json data is invalid");
    return OPRT_BAD_JSON;
}

int rori_z3_hex_str_to_bin(std::string_view text, std::span<uint8_t> out) {
    if (text.size() != 2 * out.size()) {
        PR_ERR("string length validation failed, str_len: %zu, hex_len: %zu", text.size(),
               out.size());
        return OPRT_INVALID_PARM;
    }
    if (!is_hex_text(text)) {
        PR_ERR("str2hex error, invalid character in identifier");
        return OPRT_INVALID_PARM;
    }
    std::ranges::copy(uni_ascs_to_hex(text), out.begin());
    return 0;
}

bool rori_z3_dev_is_known(std::string_view dev_id) {
    return rori_iot_subdev_exist(dev_id) || rori_z3_user_dev_find(dev_id);
}

bool rori_z3_permit_admits(std::string_view dev_id) {
    const bool is_stranger = !rori_z3_dev_is_known(dev_id);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const std::string only_dev = st.window.only_dev;
    if (only_dev.empty() || only_dev == dev_id) return true;
    if (is_stranger) st.refused.emplace(dev_id);
    lock.unlock();
    PR_WARN("dev %s is mismatch with whitelist dev %s, skip to join", uni_printable(dev_id).c_str(),
            only_dev.c_str());
    return false;
}

void rori_z3_join_count_reset() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    WINDOW_S& window = st.window;
    if (window.kind == KIND_E::closed) return;
    const unsigned joins = ++window.joins;
    const bool reopens = joins % JOINS_PER_REOPEN == 0;
    if (reopens) {
        (void)z3_work_post([&st] {  // logs by itself
            const std::lock_guard order(st.mtx);
            reopen(st.window);
        });
    } else {
        // A chain of joins must not put off the re-opening until the radio has closed.
        const bool outlasts_radio = window.radio_until_ms < window.end_ms();
        const int64_t reopen_in_ms = window.radio_until_ms - REOPEN_MS - plat_now_ms();
        st.timer.start(outlasts_radio ? std::min(reopen_in_ms, AFTER_JOIN_MS) : AFTER_JOIN_MS);
    }
    lock.unlock();
    PR_DEBUG("join num:%u, will %s reset join.", joins, reopens ? "1s" : "60s");
}

void rori_z3_permit_stat_recv(uint16_t seconds) {
    PR_DEBUG("Identify Time: %d.", seconds);
    if (seconds != 0) return publish_open(0, seconds);
    publish_end();
}
