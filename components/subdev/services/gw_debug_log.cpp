#include "subdev/services/gw_debug_log.h"

#include <atomic>
#include <map>
#include <mutex>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr size_t TEXT_MAX = 1024;
constexpr int OPRT_NO_DATA = -9;
constexpr int OPRT_NAME_TAKEN = -4;

struct STATE_S {
    std::atomic<bool> inited = false;

    std::mutex mtx;  // guards everything below
    std::map<std::string, GW_DEBUG_LOG_CB> handlers;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

GW_DEBUG_LOG_CB handler_of(const std::string& name) {
    const std::lock_guard lock(state().mtx);
    const auto it = state().handlers.find(name);
    return it == state().handlers.end() ? nullptr : it->second;
}

int on_request(const cJSON* request) {
    const cJSON* data = cJSON_GetObjectItem(request, "data");
    if (!cJSON_IsObject(data)) {
        PR_ERR("data not in json");
        return OPRT_NO_DATA;
    }
    const std::string name = json_string(data, "logType");
    if (name.empty()) {
        PR_ERR("%s is null!", "logType");
        return OPRT_INVALID_PARM;
    }
    if (const GW_DEBUG_LOG_CB handler = handler_of(name)) return handler(data);
    PR_ERR("undefined log name:%s", uni_printable(name).c_str());
    return OPRT_NOT_FOUND;
}

}  // namespace

int gw_debug_log_init() {
    if (state().inited.exchange(true)) {
        PR_DEBUG("gw debug log module had inited.");
        return 0;
    }
    const int ret = mqc_ng_reg_ext_proto("gwDebugLog", on_request);
    if (ret != 0) PR_ERR("ret:%d", ret);
    state().inited = ret == 0;
    return ret;
}

int gw_debug_log_reg_handler(std::string_view name, GW_DEBUG_LOG_CB handler) {
    if (name.empty() || !handler) {
        PR_ERR("%s null", name.empty() ? "log_pro" : "handler");
        return OPRT_INVALID_PARM;
    }
    if (!state().inited && gw_debug_log_init() != 0) {
        PR_ERR("gw debug log module can not inited, return.");
        return OPRT_COM_ERROR;
    }
    const std::lock_guard lock(state().mtx);
    const bool added = state().handlers.try_emplace(std::string(name), std::move(handler)).second;
    return added ? 0 : OPRT_NAME_TAKEN;
}

int gw_debug_log_upload(std::string_view text) {
    if (!state().inited) {
        PR_ERR("gw debug log module NOT inited, do not upload.");
        return OPRT_COM_ERROR;
    }
    if (get_gw_nw_stat() < NET_CLOUD) {
        PR_WARN("gw network status is prepared, do not upload.");
        return OPRT_COM_ERROR;
    }
    if (text.empty()) {
        PR_ERR("upload_data len:0,do not upload.");
        return OPRT_INVALID_PARM;
    }
    if (text.size() > TEXT_MAX) {
        PR_ERR("upload_data len:%d out of limit:%d.", int(text.size()), int(TEXT_MAX));
        return OPRT_INVALID_PARM;
    }
    const std::string body = R"({"type":"gw_debug_log","data":)" + json_quoted(text) + '}';
    const int ret =
        rori_iot_httpc_gw_common_post("rori.device.debug.log.v2", "2.0", body, {}, nullptr);
    if (ret != 0) PR_ERR("iot_httpc_common_post failed,op_ret:%d", ret);
    return ret;
}
