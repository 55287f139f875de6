#include "svc_devos/rori_svc_devos_daemons.h"

#include <algorithm>
#include <atomic>
#include <string>

#include "gw_cntl/cloud_worker.h"
#include "gw_cntl/gw_cntl.h"
#include "network_link/events.h"
#include "network_link/network_link.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "runtime/workq.h"
#include "svc_devos/dynamic_cfg.h"
#include "svc_devos/rori_devos_records.h"
#include "svc_devos/ty_meta_report.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/cloud_trust.h"

namespace {

constexpr char SECURE_VERSION[] = "1.0.0";
constexpr int64_t SECOND_MS = 1000;
constexpr int64_t MINUTE_MS = 60 * SECOND_MS;
constexpr uint32_t ALL_SETTINGS = 0xFFFF;
constexpr size_t PSK_KEY_MAX = 64;

CLOUD_DELAY wait_for_broker();
CLOUD_DELAY update_versions();
CLOUD_DELAY tell_reset_reason();
CLOUD_DELAY fetch_psk_key();
CLOUD_DELAY fetch_settings();

struct STATE_S {
    const WORKQUEUE_HANDLE queue = tal_workq_get_handle(WORKQ_SYSTEM);
    CloudWorker versions{wait_for_broker, update_versions, queue};
    CloudWorker reset_reason{{}, tell_reset_reason, queue};
    CloudWorker psk_key{{}, fetch_psk_key, queue};
    CloudWorker settings{{}, fetch_settings, queue};
    std::atomic<bool> is_started = false;
    std::atomic<bool> has_network = false;

    // Only the worker that each belongs to uses it.
    uint32_t versions_wait_s = 1;  // upper end of the next wait
    int reset_reason_failures = 0;
    int psk_key_failures = 0;
    uint32_t settings_failures = 0;
    bool has_settings = false;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::atomic<bool> attach_updates = true;

// --- firmware versions

CLOUD_DELAY wait_for_broker() {
    if (rori_svc_netmgr_get_net_stat() == NET_CLOUD) return std::nullopt;
    return 5 * SECOND_MS;
}

CLOUD_DELAY update_versions() {
    constexpr uint32_t WAIT_MAX_S = 50;
    const auto sent = get_gw_cntl();
    if (const int ret = http_gw_versions_update(); ret != 0) {
        uint32_t& wait_s = state().versions_wait_s;
        wait_s = std::min(wait_s + 2, WAIT_MAX_S);
        const uint32_t next_s = uni_random_range(wait_s) + 1;
        PR_ERR("update ver err:%d next:%u %u", ret, unsigned(next_s), unsigned(wait_s));
        return next_s * SECOND_MS;
    }

    (void)ty_publish_event("fw.update");
    const int ret = gw_cntl_update(
        [&](GW_CNTL_S& gw) {
            // Modules that have changed in the meantime are reported next.
            if (gw.gw_if.attr_num == sent->gw_if.attr_num && gw.gw_if.attach == sent->gw_if.attach)
                gw.gw_if.sync = 0;
            return 0;
        },
        GW_STORE_DI);
    if (ret != 0) PR_ERR("desc write err:%d", ret);
    return std::nullopt;
}

// --- reason of the last restart

CLOUD_DELAY tell_reset_reason() {
    constexpr int FAILURES_MAX = 5;
    const int ret = http_online_debug_log_get();
    if (ret == 0) {
        PR_DEBUG("put rst log finish");
        return std::nullopt;
    }
    const int failures = ++state().reset_reason_failures;
    PR_ERR("put rst log err:%d %d", ret, failures);
    return failures < FAILURES_MAX ? CLOUD_DELAY(5 * SECOND_MS) : std::nullopt;
}

// --- PSK key

void take_psk_key(const std::string& key) {
    const int ret = gw_cntl_update(
        [&](GW_CNTL_S& gw) {
            gw.gw_bi.psk_key = key;
            return 0;
        },
        GW_STORE_BI);
    if (ret != 0) PR_ERR("base write err:%d", ret);  // fetched again after the next start
    const auto gw = get_gw_cntl();
    (void)rori_tls_register_constant(gw->gw_bi.uuid, gw->gw_bi.auth_key, key);  // can't fail
}

CLOUD_DELAY fetch_psk_key() {
    constexpr int FAILURES_MAX = 20;
    int& failures = state().psk_key_failures;
    JSON_PTR answer;
    if (const int ret = gw_pskkey_get(answer); ret != 0) {
        PR_ERR("gw_pskkey_get err:%d", ret);
        if (++failures < FAILURES_MAX) return SECOND_MS;
        failures = 0;
        return std::nullopt;
    }
    failures = 0;
    const std::string key = json_string(answer.get(), "pskKey");
    if (key.empty())
        PR_ERR("httpc_err_proc err:%d", OPRT_COM_ERROR);
    else if (key.size() > PSK_KEY_MAX)
        PR_ERR("pskKey too long:%zu", key.size());
    else
        take_psk_key(key);
    return std::nullopt;
}

// --- settings

CLOUD_DELAY fetch_settings() {
    constexpr uint32_t FAILURES_MAX = 20;
    constexpr int64_t SOON_MS = 5 * MINUTE_MS;
    constexpr int64_t DAY_MS = 24 * 60 * MINUTE_MS;
    STATE_S& st = state();
    const int ret = dynamic_cfg_fetch(
        st.has_settings ? DYNAMIC_CFG_TIMEZONE | DYNAMIC_CFG_SENIOR_ABILITY : ALL_SETTINGS);
    if (ret < 0) {
        st.settings_failures = std::min(st.settings_failures + 1, FAILURES_MAX);
        const uint32_t next_min =
            5 + uni_random_range(st.settings_failures < FAILURES_MAX ? 6 : 20);
        PR_ERR("next_min:%u", unsigned(next_min));
        return next_min * MINUTE_MS;
    }
    st.settings_failures = 0;
    if (ret == DYNAMIC_CFG_NOT_TAKEN) return SOON_MS;
    st.has_settings = true;
    return DAY_MS;
}

// --- the start

void kick_off() {
    STATE_S& st = state();
    const auto gw = get_gw_cntl();
    // A failure is logged there.
    if (gw->gw_if.sync) (void)st.versions.start(SECOND_MS);
    (void)st.reset_reason.start(10 * SECOND_MS);
    if (gw->gw_bi.psk_key.empty() && gw->gw_ai.psk21_key.empty())
        (void)st.psk_key.start(3 * SECOND_MS);
    (void)st.settings.start(10 * SECOND_MS);

    const JSON_PTR metas(cJSON_CreateObject());
    cJSON_AddStringToObject(metas.get(), "secureVersion", SECURE_VERSION);
    (void)ty_meta_report_update(metas.get(), META_REPORT_CHANGED);  // tells with the next change
    PR_NOTICE("Main Module: v%s (%s)", SECURE_VERSION, gw->gw_if.swv.c_str());
}

int on_network() {
    if (!state().has_network.exchange(true)) kick_off();
    return 0;
}

}  // namespace

int rori_svc_devos_daemons_start() {
    if (state().is_started.exchange(true)) return 0;

    // First the event: the link may come up between the two.
    const int ret = EVENT_LINK_UP.listen("devos.daemons", on_network, SUBSCRIBE_TYPE_ONETIME);
    if (ret != 0) return ret;
    if (rori_svc_netmgr_get_net_stat() == NET_OFFLINE) return 0;
    (void)EVENT_LINK_UP.ignore("devos.daemons");  // gone when it has just come
    return on_network();
}

int rori_svc_devos_attach_update(std::span<const GW_ATTACH_ATTR_S> attrs) {
    const auto is_bad = [](const GW_ATTACH_ATTR_S& attr) {
        return !uni_is_valid_version(attr.ver);
    };
    if (attrs.size() > GW_ATTACH_MAX || std::ranges::any_of(attrs, is_bad))
        return OPRT_INVALID_PARM;

    const char* change = nullptr;
    (void)gw_cntl_update([&](GW_CNTL_S& gw) {  // in memory it can't fail
        change = devos_attach_change(gw.gw_if, attrs);
        if (!change) return 0;
        devos_attach_store(gw.gw_if, attrs);
        gw.gw_if.sync = 1;
        return 0;
    });
    if (!change) return 0;
    PR_NOTICE("%s", change);
    // Before the daemons run, their own start takes care of what is due.
    if (state().is_started) (void)state().versions.start(SECOND_MS);  // logged there
    return 0;
}

void rori_svc_devos_enable_attach_update(int on) {
    PR_DEBUG("enable attach update? %d", on);
    attach_updates = on != 0;
}

int rori_svc_devos_attach_update_enabled() {
    return attach_updates;
}
