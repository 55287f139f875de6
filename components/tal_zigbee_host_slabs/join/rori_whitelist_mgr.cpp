#include "tal_zigbee_host_slabs/join/rori_whitelist_mgr.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "runtime/gw_thread_pool_temp.h"
#include "runtime/hex_text.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_core.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/join/rori_gw_host_whitelist.h"

namespace {

constexpr char WHITELIST[] = "zigbee_join_whitelist";
constexpr char NETWORK_INFO[] = "zigbee_network_info";

struct MANAGER_S {
    WHITELIST_DEV_ADD_CB dev_add;
    WHITELIST_NETWORK_INFO_CB network_info;
    GW_THRD_TEMP_HDL jobs;
};

struct STATE_S {
    std::mutex mtx;
    MANAGER_S manager;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

MANAGER_S manager() {
    const std::lock_guard lock(state().mtx);
    return state().manager;
}

int refuse(WHITELIST_ERROR_E code, const char* why) {
    PR_WARN("%s", why);
    (void)zigbee_join_whitelist_err_report(code);  // without a connection there is nobody to tell
    return code == WHITELIST_ERR_PARAMETERS ? OPRT_BAD_JSON : OPRT_COM_ERROR;
}

int on_whitelist(cJSON* request) {
    const MANAGER_S mgr = manager();
    if (subdev_limit_over()) return refuse(WHITELIST_ERR_TOO_MANY_DEVICES, "dev count is over max");
    if (!mgr.dev_add) return refuse(WHITELIST_ERR_NO_CALLBACK, "g_cb_mgr.dev_add is null");
    const double timeout_s = json_number(request, "timeout", -1);
    if (timeout_s < 0 || timeout_s > UINT32_MAX)
        return refuse(WHITELIST_ERR_PARAMETERS, "timeout params not invailed");
    const cJSON* cids = cJSON_GetObjectItem(request, "cids");
    const std::vector<std::string> ids = json_strings(cids);
    if (!cJSON_IsArray(cids) || int(ids.size()) != cJSON_GetArraySize(cids))
        return refuse(WHITELIST_ERR_PARAMETERS, "cids params not invailed");

    return gw_thread_pool_temp_add(mgr.jobs, [=] {
        for (const std::string& id : ids) {
            // Here first: the host may admit the device while `dev_add` still sleeps.
            whitelist_timeout_add(id, uint32_t(timeout_s));
            mgr.dev_add(id, uint32_t(timeout_s));
        }
        if (mgr.network_info) mgr.network_info();
    });
}

int on_network_info(cJSON*) {
    const MANAGER_S mgr = manager();
    return mgr.network_info ? gw_thread_pool_temp_add(mgr.jobs, mgr.network_info) : OPRT_OK;
}

// The blanks are part of the message that the cloud knows.
std::string network_info_text(const TAL_ZG_NWK_INFO_S& info, const std::string& key) {
    return uni_format(R"({"reqType":"%s","info":{"zigChannel":%d,"pan":"%04x","expan":"%s",)"
                      R"(            "nwkkey":"%s"}})",
                      NETWORK_INFO, info.channel, info.panId, info.extendedPanId.c_str(),
                      key.c_str());
}

}  // namespace

int rori_whitelist_mgr_init(WHITELIST_DEV_ADD_CB dev_add, WHITELIST_NETWORK_INFO_CB network_info) {
    MANAGER_S mgr{std::move(dev_add), std::move(network_info), nullptr};
    if (const int ret = gw_thread_pool_temp_get(mgr.jobs)) return ret;
    std::unique_lock lock(state().mtx);
    state().manager = std::move(mgr);
    lock.unlock();

    (void)mqc_app_reg_ext_proto(WHITELIST, on_whitelist);  // fails only as the next one does
    return mqc_app_reg_ext_proto(NETWORK_INFO, on_network_info);
}

bool rori_whitelist_dev_check(std::string_view dev_id) {
    return whitelist_timeout_check(dev_id);
}

int zigbee_join_whitelist_err_report(unsigned code) {
    if (code > WHITELIST_ERR_PARAMETERS) code = WHITELIST_ERR_NO_CALLBACK;
    return mqc_app_ext_proto_report(
        uni_format(R"({"reqType":"%s","errCode":%d})", WHITELIST, int(code)));
}

int rori_whitelist_report_network_info(const TAL_ZG_NWK_INFO_S& info) {
    const std::string key = lower_hex(info.nwk_key);
    PR_DEBUG("rpt netWorkKey:%s", network_info_text(info, "***").c_str());
    return mqc_app_ext_proto_report(network_info_text(info, key));
}

WHITELIST_REPORT_CB& rori_whitelist_get_cbs() {
    static auto* hook = new WHITELIST_REPORT_CB;
    return *hook;
}
