#include "svc_gw_base/gw_info_report.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "svc_gw_base/needs.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/reli_http.h"

namespace {

constexpr char SDK_NAME[] = "ruzuro-gw-integrated";
constexpr char SDK_VERSION[] = "3.12.5-beta.3";
constexpr char LINKAGE_VERSION[] = "4.0.0-beta.67";
constexpr char DEFAULT_BUILDER[] = "ruzuro-builder";
constexpr uint32_t DEFAULT_COMPILE_TIME = 1750125597;
constexpr size_t BUILDER_MAX_LEN = 63;

constexpr int ATTEMPTS = 3;
constexpr uint32_t PAUSE_MS = 1000;

enum REPORT_TYPE_E { REPORT_WHOLE = 1, REPORT_PART = 2 };

struct STATE_S {
    std::mutex mtx;         // guards everything below
    GW_THRD_TEMP_HDL pool;  // null until the first need
    std::string builder = DEFAULT_BUILDER;
    uint32_t compile_time = 0;  // 0: none given
    bool triggered = false;     // the whole report is on its way
    bool reported = false;      // ... and can take no more modules
    JSON_PTR modules;           // wait for it
    std::string lan_ip;         // as last reported
    std::optional<uint8_t> wifi_channel;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the request

void send(const std::string& body) {
    PR_INFO("post_data:%s", body.c_str());
    int ret = OPRT_COM_ERROR;
    for (int attempt = 0; attempt < ATTEMPTS && ret != OPRT_OK; ++attempt) {
        ret = rori_iot_httpc_gw_common_post("rori.device.properties.report", "1.0", body, {},
                                            nullptr);
        tal_system_sleep(PAUSE_MS);  // also between two reports
    }
    if (ret != OPRT_OK) PR_ERR("properties report err:%d", ret);
}

// The pool's handle, made at the first need. Null when there is none.
GW_THRD_TEMP_HDL pool() {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (st.pool) return st.pool;
    }
    GW_THRD_TEMP_HDL made;
    if (gw_thread_pool_temp_get(made) != OPRT_OK) {
        PR_ERR("gw_thread_pool_temp_get fail");
        return nullptr;
    }
    const std::lock_guard lock(st.mtx);
    if (!st.pool) st.pool = std::move(made);
    return st.pool;
}

std::string request_body(JSON_PTR value, REPORT_TYPE_E type) {
    const JSON_PTR root(cJSON_CreateObject());
    cJSON_AddItemToObject(root.get(), "value", value.release());
    cJSON_AddNumberToObject(root.get(), "type", type);
    return json_text(root);
}

int report_part(JSON_PTR value) {
    const auto hdl = pool();
    if (!hdl) return OPRT_COM_ERROR;
    const std::string body = request_body(std::move(value), REPORT_PART);
    return gw_thread_pool_temp_add(hdl, [body] { send(body); });
}

// --- what it says

// {"security":[{"support":true},{"version":null}]}
void add_ability(cJSON* list, const char* name, bool support, std::string_view version = {}) {
    cJSON* item = cJSON_CreateObject();
    cJSON_AddItemToArray(list, item);
    cJSON* facts = cJSON_AddArrayToObject(item, name);
    cJSON* first = cJSON_CreateObject();
    cJSON_AddItemToArray(facts, first);
    cJSON_AddBoolToObject(first, "support", support);
    cJSON* second = cJSON_CreateObject();
    cJSON_AddItemToArray(facts, second);
    if (support && !version.empty())
        cJSON_AddStringToObject(second, "version", std::string(version).c_str());
    else
        cJSON_AddNullToObject(second, "version");
}

// Enough to recognise one's own network by, and no more.
std::string masked(std::string ssid) {
    if (ssid.empty()) return "No wifi config";
    size_t shown = ssid.size() >= 6 ? 4 : ssid.size() >= 2 ? 1 : 0;
    // A character of several bytes is shown whole or not at all.
    while (shown > 0 && (ssid[ssid.size() - shown] & 0xC0) == 0x80) --shown;
    std::fill(ssid.begin(), ssid.end() - ptrdiff_t(shown), '*');
    return ssid;
}

JSON_PTR whole_report(const std::string& builder, uint32_t compile_time, JSON_PTR modules) {
    JSON_PTR root(cJSON_CreateObject());
    cJSON_AddStringToObject(root.get(), "compiler", builder.c_str());
    cJSON_AddNumberToObject(root.get(), "compile_time",
                            compile_time ? compile_time : DEFAULT_COMPILE_TIME);
    cJSON_AddStringToObject(root.get(), "gw_sdk_name", SDK_NAME);
    cJSON_AddStringToObject(root.get(), "gw_sdk_ver", SDK_VERSION);
    cJSON_AddStringToObject(root.get(), "gw_baseline_ver", SDK_VERSION);
    cJSON_AddStringToObject(root.get(), "wifi_ssid", masked(get_gw_cntl()->gw_wsm.ssid).c_str());

    cJSON* baseline = cJSON_AddArrayToObject(root.get(), "gw_baseline");
    add_ability(baseline, "local_linkage", true, LINKAGE_VERSION);
    add_ability(baseline, "lan_linkage", true, LINKAGE_VERSION);
    add_ability(baseline, "voice_scene", false);
    add_ability(baseline, "engi_mode", true);
    add_ability(baseline, "fault_transfer", true);
    add_ability(baseline, "security", true);
    add_ability(baseline, "pull_local_logs", cloud_operation_pull_log_enabled() == 1);

    if (modules) cJSON_AddItemToObject(root.get(), "gw_app", modules.release());
    return root;
}

// Runs on the pool, so that modules which come too late for it are sent after it.
void send_whole_report() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.reported = true;
    const std::string builder = st.builder;
    const uint32_t compile_time = st.compile_time;
    JSON_PTR modules = std::move(st.modules);
    lock.unlock();
    send(request_body(whole_report(builder, compile_time, std::move(modules)), REPORT_WHOLE));
}

int report_meta(const char* name, JSON_PTR value) {
    const JSON_PTR root(cJSON_CreateObject());
    cJSON_AddItemToObject(root.get(), name, value.release());
    return gw_http_report_meta(name, json_text(root));
}

}  // namespace

int gw_info_report_set_app_info(std::string_view builder, uint32_t compile_time,
                                std::span<const GW_APP_MODULE_S> modules) {
    JSON_PTR list(cJSON_CreateArray());
    for (const auto& module : modules)
        if (!module.name.empty())
            add_ability(list.get(), module.name.c_str(), module.support, module.version);

    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (!builder.empty() && builder.size() <= BUILDER_MAX_LEN) st.builder = builder;
        if (st.compile_time == 0) st.compile_time = compile_time;
        if (modules.empty()) return OPRT_OK;
        if (!st.reported) {
            st.modules.swap(list);
            return OPRT_OK;
        }
    }
    JSON_PTR added(cJSON_CreateObject());
    cJSON_AddItemToObject(added.get(), "gw_app", list.release());
    return report_part(std::move(added));
}

int gw_info_report_async(JSON_PTR properties) {
    if (!properties) {
        PR_ERR("error input list");
        return OPRT_INVALID_PARM;
    }
    return report_part(std::move(properties));
}

int gw_info_report_lan_ip() {
    std::string ip;
    const int ret = rori_devos_get_ip(ip);
    if (ret != OPRT_OK) {
        PR_ERR("Get LAN IP Fails");
        return ret;
    }
    {
        std::unique_lock lock(state().mtx);
        if (state().lan_ip == ip) {
            lock.unlock();
            PR_INFO("same lan ip, skip meta report");
            return OPRT_OK;
        }
        state().lan_ip = ip;
    }
    return report_meta("lanIp", JSON_PTR(cJSON_CreateString(ip.c_str())));
}

int gw_info_report_wifi_channel() {
    uint8_t channel = 0;
    const int ret = get_cur_channel(channel);
    if (ret == OPRT_NOT_SUPPORTED) return ret;  // a gateway without Wi-Fi
    if (ret != OPRT_OK) {
        PR_ERR("Get channel Fails");
        return ret;
    }
    {
        std::unique_lock lock(state().mtx);
        if (state().wifi_channel == channel) {
            lock.unlock();
            PR_INFO("same wifi channel, skip meta report");
            return OPRT_OK;
        }
        state().wifi_channel = channel;
    }
    return report_meta("wifiChannel", JSON_PTR(cJSON_CreateNumber(channel)));
}

int gw_info_report_once() {
    const auto hdl = pool();
    if (!hdl) return OPRT_COM_ERROR;  // the next connect tries again
    {
        const std::lock_guard lock(state().mtx);
        if (std::exchange(state().triggered, true)) return OPRT_OK;
    }
    return gw_thread_pool_temp_add(hdl, send_whole_report);
}
