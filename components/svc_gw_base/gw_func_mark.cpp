#include "svc_gw_base/gw_func_mark.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "gw_cntl/gw_event.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"

namespace {

constexpr char STORE_KEY[] = "gw_sensor_ablity";
constexpr size_t CALLBACK_MAX = 6;

int32_t is_true(const char* text) {
    return strcmp(text, "true") == 0;
}

int32_t is_3s(const char* text) {
    return strcmp(text, "3s") == 0;
}

int32_t minus_one_or_30(const char* text) {
    return strcasecmp(text, "FFFF") == 0 ? -1 : 30;
}

int32_t number(const char* text) {
    return int32_t(std::clamp<int64_t>(strtoll(text, nullptr, 10), INT32_MIN, INT32_MAX));
}

struct MARK_S {
    const char* key;  // in the cloud's ability object
    int32_t initial;  // also when the key is missing
    int32_t (*parse)(const char* text);
    uint32_t change_bit;
};

// The index is the mark's type.
constexpr MARK_S MARKS[FUNC_MARK_NUM] = {
    {"deabiGTwA9", 0, is_3s, 0x02},    {"deabiRq2oU", 30, minus_one_or_30, 0x04},
    {"deabilxxIm", 0, is_true, 0x01},  {"deabipuWFx", 0, is_true, 0x08},
    {"deabiUryQ9", 200, number, 0x10}, {"deabiAvspQ", 0, is_true, 0x20},
    {"deabiuuht3", 0, is_true, 0x40},
};
// The order in which changes are told.
constexpr int TELL_ORDER[FUNC_MARK_NUM] = {2, 1, 0, 3, 4, 5, 6};

using VALUES = std::array<int32_t, FUNC_MARK_NUM>;

VALUES values_of(const cJSON* ability) {
    VALUES values;
    for (int type = 0; type < FUNC_MARK_NUM; ++type) {
        const cJSON* item = cJSON_GetObjectItem(ability, MARKS[type].key);
        values[type] =
            cJSON_IsString(item) ? MARKS[type].parse(item->valuestring) : MARKS[type].initial;
    }
    return values;
}

struct STATE_S {
    std::mutex mtx;  // guards everything below
    VALUES values = values_of(nullptr);
    std::vector<FUNC_MARK_CB> callbacks;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void tell(const VALUES& values, uint32_t mask) {
    std::unique_lock lock(state().mtx);
    const auto callbacks = state().callbacks;
    lock.unlock();
    for (const auto& callback : callbacks)
        for (const int type : TELL_ORDER)
            if (mask & MARKS[type].change_bit) (void)callback(type, values[type]);
}

// `data` is the cloud's ability object, or null when it withdrew the setting:
// then all marks are 0, and at the next start they have their first values.
int on_ability(void* data) {
    PR_DEBUG("gw base ability noitfy...");
    const auto* ability = static_cast<const cJSON*>(data);
    const VALUES values = ability ? values_of(ability) : VALUES{};
    const std::string text = ability ? json_text(ability) : "null";

    std::unique_lock lock(state().mtx);
    const VALUES old = std::exchange(state().values, values);
    lock.unlock();

    if (ability)
        PR_DEBUG("gw ablity: %s", text.c_str());
    else
        PR_DEBUG("gw base ability value delete");
    PR_DEBUG("gw old ablity : %d, %d, %d, %d, %d, %d", int(old[2]), int(old[0]), int(old[1]),
             int(old[3]), int(old[4]), int(old[5]));
    PR_DEBUG("-> : %d", int(old[6]));

    uint32_t mask = 0;
    for (int type = 0; type < FUNC_MARK_NUM; ++type)
        if (old[type] != values[type]) mask |= MARKS[type].change_bit;
    PR_NOTICE("rori hardware cloud ablity mask 0x%04x", unsigned(mask));
    if (mask == 0) return OPRT_OK;

    PR_DEBUG("uf ablity write: %s", text.c_str());
    if (wd_common_write(STORE_KEY, with_nul(text)) != OPRT_OK) {
        PR_ERR("uf write err, ret: %s", STORE_KEY);
        return OPRT_OK;
    }
    tell(values, mask);
    return OPRT_OK;
}

int on_reset(const uint32_t& type) {
    if (!reset_kind(int(type)).to_factory) return OPRT_OK;  // it keeps its set-up
    PR_DEBUG("delete hardware ability");
    return wd_common_delete(STORE_KEY);
}

void load() {
    std::string text;
    const int ret = wd_common_read(STORE_KEY, text);
    if (ret == OPRT_NOT_FOUND) return;
    if (ret != OPRT_OK) {
        PR_ERR("gw ablity read err ,ret = %d", ret);
        return;
    }
    up_to_nul(text);
    PR_NOTICE("uf ablity read : %s", text.c_str());
    const JSON_PTR ability(cJSON_Parse(text.c_str()));
    if (!ability) {
        PR_ERR("%s json parse err, size = %zu", STORE_KEY, text.size());
        return;
    }
    const std::lock_guard lock(state().mtx);
    state().values = values_of(ability.get());
}

void init() {
    PR_NOTICE("rori gw func mark init");
    int ret = ty_subscribe_event("senior.ability", "gw_svc_user", on_ability);
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    ret = gw_event_subscribe(GW_EVT_RESET_STAT, "gw_func_mark", on_reset);
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    load();
}

}  // namespace

int rori_iot_func_mark_init() {
    static std::once_flag once;
    std::call_once(once, init);
    return OPRT_OK;
}

int rori_iot_func_mark_get(int type, int32_t& value) {
    if (type < 0 || type >= FUNC_MARK_NUM) return OPRT_INVALID_PARM;
    const std::lock_guard lock(state().mtx);
    value = state().values[type];
    return OPRT_OK;
}

int rori_iot_func_mark_cb_register(FUNC_MARK_CB tell_cb) {
    if (!tell_cb) return OPRT_INVALID_PARM;
    {
        const std::lock_guard lock(state().mtx);
        if (state().callbacks.size() < CALLBACK_MAX) {
            state().callbacks.push_back(std::move(tell_cb));
            return OPRT_OK;
        }
    }
    PR_ERR("rori_iot_func_mark_cb_register failed.");
    return OPRT_COM_ERROR;
}
