#include "svc_devos/rori_devos_settings.h"

#include <atomic>
#include <mutex>

#include "runtime/json_ptr.h"
#include "runtime/types.h"
#include "storage/gw_records.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr size_t KEY_MAX = 16;

std::atomic<bool> cmd_allow = false;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::optional<STRIDE_INFO_S> stride;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

int rori_devos_set_upgrade_cmd_allow(int allow) {
    cmd_allow = allow != 0;
    return OPRT_OK;
}

int rori_devos_get_upgrade_cmd_allow() {
    return cmd_allow;
}

std::optional<DEVOS_ACTIVE_API_S> rori_devos_get_active_api() {
    return std::nullopt;  // no product of this kind has another one
}

int rori_devos_stride_set_info(std::string_view product_key, std::string_view firmware_key) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (!st.stride) st.stride.emplace();
    st.stride->product_key = product_key.substr(0, KEY_MAX);
    if (!firmware_key.empty()) st.stride->firmware_key = firmware_key.substr(0, KEY_MAX);
    return OPRT_OK;
}

std::optional<STRIDE_INFO_S> rori_devos_stride_get_info() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.stride;
}

void rori_devos_stride_free_info() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.stride.reset();
}

int get_last_reset_region(std::string& region) {
    std::string text;
    const int ret = wd_common_read(GW_LAST_RESET_KEY, text);
    if (ret != OPRT_OK) return ret;
    const JSON_PTR info(cJSON_Parse(text.c_str()));
    const cJSON* type = cJSON_GetObjectItem(info.get(), "type");
    const cJSON* stored = cJSON_GetObjectItem(info.get(), "region");
    if (!cJSON_IsNumber(type) || type->valueint != 0) return OPRT_INVALID_PARM;
    if (!cJSON_IsString(stored)) return OPRT_INVALID_PARM;
    region = stored->valuestring;
    return OPRT_OK;
}
