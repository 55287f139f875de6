#include "svc_ctrl_center/api/sensor_log.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <ranges>
#include <set>
#include <span>

#include "panel_services/rcd_encap.h"
#include "panel_svc/gw_thread_pool_encap.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "svc_ctrl_center/api/lists.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/products.h"
#include "svc_ctrl_center/mirror/store.h"
#include "svc_devos/rori_devos_reset.h"

namespace {

constexpr char TY_CTRL_SENSOR_RULE_NAME[] = "ctrl_sensor_rule";
constexpr char RULE_KEY[] = "rori_sensor_rule";
constexpr char TY_HTTP_SENSOR_GET_RULE[] = "rori.device.screen.device.type.config";
constexpr char HISTORY_API[] = "rori.device.screen.dp.history.list.batch";

constexpr int DEVICE_TYPE_SENSOR = 1;
constexpr uint8_t ACTION_QUERY = 1;
constexpr size_t VALUES_KEPT = 2;
constexpr int64_t COPY_S = 5;  // between the clocks and the ways of one report's copies
constexpr size_t BATCH_DPS = 50;
constexpr size_t NEW_DEVICE_DPS = 2;  // whose history is asked when it is added

// Category and standard code.
constexpr std::pair<std::string_view, std::string_view> ALARM_DPS[] = {
    {"pir", "pir"},
    {"mcs", "doorcontact_state"},
    {"sj", "watersensor_state"},
    {"sos", "sos_state"},
    {"sos", "sos"},
    {"rqbj", "gas_sensor_status"},
    {"rqbj", "gas_sensor_state"},
    {"ywbj", "smoke_sensor_status"},
    {"ywbj", "smoke_sensor_state"},
};

struct FIRING_S {
    TY_CTRL_DP_VALUE value;
    uint32_t time = 0;
    uint64_t report = 0;    // the count of the report that brought it; 0: the cloud's history did
    bool is_dated = true;   // else the time is that of the panel
    bool has_copy = false;  // it was one of each
};

struct TRACKED_S {
    std::string std_code;
    uint8_t dp_id = 0;
    TY_CTRL_PROP_TP prop_tp = PROP_BOOL;
    std::vector<FIRING_S> firings = {};  // newest first
};

using DP_KEY = std::pair<std::string, uint8_t>;  // the ids of device and DP

struct STATE_S {
    GW_THRD_TEMP_HDL hdl;  // what starts to track a device or asks for history runs here

    std::mutex mutex;  // guards everything below; no other lock is taken inside it
    std::vector<std::string> categories;
    std::map<std::string, std::vector<TRACKED_S>, std::less<>> devices;
    bool enabled = false;  // reports count
    uint64_t reports = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Empty for a device that is not tracked.
std::span<TRACKED_S> dps_of(STATE_S& st, std::string_view dev_id) {
    const auto device = st.devices.find(dev_id);
    return device == st.devices.end() ? std::span<TRACKED_S>() : device->second;
}

// At equal times it counts as the newer one.
void note(std::vector<FIRING_S>& firings, FIRING_S firing) {
    const auto place = std::ranges::find_if(
        firings, [&](const FIRING_S& known) { return known.time <= firing.time; });
    firings.insert(place, std::move(firing));
    if (firings.size() > VALUES_KEPT) firings.pop_back();
}

int64_t distance_s(const FIRING_S& a, const FIRING_S& b) {
    return std::abs(int64_t{a.time} - b.time);
}

// The firing whose other copy that is: one of the two has the device's time. Null: it is none.
FIRING_S* find_copy(std::vector<FIRING_S>& firings, const FIRING_S& firing) {
    FIRING_S* nearest = nullptr;
    for (FIRING_S& known : firings)
        if (known.value == firing.value && known.is_dated != firing.is_dated && !known.has_copy &&
            !firing.has_copy && distance_s(known, firing) <= COPY_S &&
            (!nearest || distance_s(known, firing) < distance_s(*nearest, firing)))
            nearest = &known;
    return nearest;
}

// One report can come by LAN, without a time, and by cloud, and be in the cloud's history too.
void note_report(std::vector<FIRING_S>& firings, FIRING_S firing) {
    if (FIRING_S* known = find_copy(firings, firing)) {
        if (firing.is_dated) known->time = firing.time;
        known->report = std::max(known->report, firing.report);
        known->is_dated = known->has_copy = true;
        std::ranges::stable_sort(firings, std::greater(), &FIRING_S::time);
    } else if (firings.empty() || firings[0].time != firing.time ||
               firings[0].value != firing.value) {
        note(firings, std::move(firing));
    }
}

// --- which categories are sensors

bool take_rule(const cJSON* rule) {
    const cJSON* list = json_find_array(rule, "categoryList");
    if (!list) return false;
    const std::lock_guard lock(state().mutex);
    state().categories = json_strings(list);
    return true;
}

void load_rule(const std::string& /*key*/, const std::string& text) {
    if (take_rule(ctrl_parse(text).get()))
        PR_DEBUG("get sensor rule: %s", uni_printable(text).c_str());
    else
        PR_ERR("data: %s parse error", uni_printable(text).c_str());
}

int fetch_rule() {
    return ctrl_fetch({TY_HTTP_SENSOR_GET_RULE, "1.0", {}}, [](const cJSON* result) {
        const cJSON* rule = cJSON_IsArray(result) ? result->child : nullptr;
        while (rule && json_int(rule, "deviceType") != DEVICE_TYPE_SENSOR) rule = rule->next;
        if (take_rule(rule)) return ctrl_store_write_json(TY_CTRL_SENSOR_RULE_NAME, RULE_KEY, rule);
        PR_ERR("not find sensor");
        return OPRT_NOT_FOUND;
    });
}

// --- which DPs are tracked

// Its alarm DPs. Those that were tracked before keep their values.
std::vector<DP_KEY> rori_cc_sensor_dev_add(const std::string& dev_id) {
    const RORI_CTRL_PROD_PTR prod = rori_ctrl_get_dev_prod(dev_id);
    if (!prod) {
        PR_ERR("%s null", "prod");
        return {};
    }
    std::vector<TRACKED_S> dps;
    std::vector<DP_KEY> keys;
    for (const RORI_CTRL_STD_DP_CFG_S& entry : prod->entries) {
        const std::pair<std::string_view, std::string_view> row = {prod->category, entry.std_code};
        if (std::ranges::count(ALARM_DPS, row) == 0) continue;
        dps.push_back({entry.std_code, entry.dp_id, entry.prop_tp});
        keys.emplace_back(dev_id, entry.dp_id);
    }

    STATE_S& st = state();
    const std::lock_guard lock(st.mutex);
    for (const TRACKED_S& old : dps_of(st, dev_id))
        for (TRACKED_S& dp : dps)
            if (dp.std_code == old.std_code && dp.prop_tp == old.prop_tp) dp.firings = old.firings;
    st.devices[dev_id] = std::move(dps);
    return keys;
}

void rori_cc_sensor_dev_del(const std::string& dev_id) {
    const std::lock_guard lock(state().mutex);
    state().devices.erase(dev_id);
}

// --- the cloud's history

std::string history_request(std::span<const DP_KEY> keys) {
    std::vector<std::string> asked;
    for (const auto& [dev_id, dp_id] : keys)
        asked.push_back(R"({"devId":)" + json_quoted(dev_id) + R"(,"dpId":")" +
                        std::to_string(dp_id) + R"(","limit": )" + std::to_string(VALUES_KEPT) +
                        R"(, "sortType": "DESC"})");
    return R"({"queryDpHistoryParam":)" + json_quoted("[" + uni_join(asked, ',') + "]") + "}";
}

struct RECORD_S {
    std::string text;
    uint32_t time = 0;
};
using HISTORY = std::map<DP_KEY, std::vector<RECORD_S>>;  // newest first

void read_item(const cJSON* item, int index, HISTORY& history) {
    const cJSON* records = json_find_array(item, "dps");
    const cJSON* record = records ? records->child : nullptr;
    const std::string dev_id = json_string(record, "devId");
    for (; record; record = record->next) {
        const uint8_t dp_id = ctrl_dp_id(cJSON_GetObjectItem(record, "dpid"));
        const double seconds = json_number(record, "timeStamp", -1) / 1000;
        const char* text = json_find_text(record, "value");
        if (seconds < 0 || seconds > UINT32_MAX)
            PR_ERR("ty_cJSON_GetObjectItem timeStamp fail, i:%d", index);
        else if (!text)
            PR_ERR("ty_cJSON_GetObjectItem dpid %d fail, i:%d", dp_id, index);
        else
            history[{dev_id, dp_id}].push_back({text, uint32_t(seconds)});
    }
}

// None for a number that is none.
std::optional<TY_CTRL_DP_VALUE> value_of(TY_CTRL_PROP_TP type, const std::string& text) {
    if (type == PROP_BOOL) return text == "true";
    if (type == PROP_STR || type == PROP_ENUM) return text;
    if (type == PROP_VALUE) return ctrl_integer(text);
    if (type != PROP_BITMAP) return TY_CTRL_DP_VALUE();
    uint32_t bits = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), bits).ec != std::errc()) return {};
    return int32_t(bits);
}

// Of its values only those stay that were reported after the request had left.
void replace_firings(TRACKED_S& dp, std::span<const RECORD_S> records, uint64_t reports_before) {
    std::vector<FIRING_S> firings;
    for (const RECORD_S& record : records | std::views::reverse)
        if (auto value = value_of(dp.prop_tp, record.text))
            note(firings, {std::move(*value), record.time});
    if (firings.empty()) return;
    for (const FIRING_S& known : dp.firings | std::views::reverse)
        if (known.report > reports_before) note_report(firings, known);
    dp.firings = std::move(firings);
}

int __sensor_http_get_dp_history(std::span<const DP_KEY> keys) {
    const std::string body = history_request(keys);
    PR_DEBUG("__sensor_request_data_format data: %s", body.c_str());
    STATE_S& st = state();
    std::unique_lock lock(st.mutex);
    const uint64_t reports_before = st.reports;
    lock.unlock();

    JSON_PTR result;
    if (rori_ctrl_http_post(HISTORY_API, "1.0", {}, body, {}, &result) != OPRT_OK) {
        PR_ERR("rori dev get dp log dev query error");
        return OPRT_COM_ERROR;
    }
    if (!cJSON_IsArray(result.get()) || !result->child) return OPRT_NOT_FOUND;
    HISTORY history;
    int index = 0;
    for (const cJSON* item = result->child; item; item = item->next)
        read_item(item, index++, history);

    lock.lock();
    for (const auto& [key, records] : history)
        for (TRACKED_S& dp : dps_of(st, key.first))
            if (dp.dp_id == key.second) replace_firings(dp, records, reports_before);
    return OPRT_OK;
}

void fetch_history(std::span<const DP_KEY> keys) {
    while (!keys.empty()) {
        const auto batch = keys.first(std::min(keys.size(), BATCH_DPS));
        keys = keys.subspan(batch.size());
        if (__sensor_http_get_dp_history(batch) == OPRT_OK) continue;
        PR_ERR("post dev devids request FAIL");
        LOG_CALL(__sensor_http_get_dp_history(batch));
    }
}

void __sensor_sync_alarm_cb() {
    std::vector<RORI_DEV_BRIEF_INFO_S> listed;
    if (rori_get_dev_brief_info_list(listed) != OPRT_OK)
        PR_NOTICE("sync alarm sensor log rori get dev brief info FAIL");  // the home is empty
    std::set<std::string> sensors;
    std::vector<DP_KEY> keys;
    for (const RORI_DEV_BRIEF_INFO_S& dev : listed) {
        if (!rori_cc_sensor_category_check(dev.category)) continue;
        sensors.insert(dev.dev_id);
        std::ranges::move(rori_cc_sensor_dev_add(dev.dev_id), std::back_inserter(keys));
    }
    STATE_S& st = state();
    std::unique_lock lock(st.mutex);
    std::erase_if(st.devices, [&](const auto& device) { return !sensors.contains(device.first); });
    st.enabled = true;
    lock.unlock();

    fetch_history(keys);
    PR_DEBUG("event sync type: %s", TY_EVENT_SENSOR_HISTORY_LOG);
    rori_ctrl_publish(TY_EVENT_SENSOR_HISTORY_LOG);
}

void follow_new_device(const std::string& dev_id) {
    std::vector<DP_KEY> keys = rori_cc_sensor_dev_add(dev_id);
    if (keys.empty()) PR_DEBUG("get valid sensor dp fail, check list");
    keys.resize(std::min(keys.size(), NEW_DEVICE_DPS));
    fetch_history(keys);
}

// --- events

int on_report(void* data) {
    if (!data) return OPRT_INVALID_PARM;
    const auto& event = *static_cast<const TY_CTRL_DP_EVENT_S*>(data);
    if (event.action == ACTION_QUERY) return OPRT_OK;
    const bool is_dated = event.time != 0;
    const uint32_t time = is_dated ? event.time : uni_time_get_posix();

    STATE_S& st = state();
    const std::lock_guard lock(st.mutex);
    if (!st.enabled) return OPRT_OK;
    for (TRACKED_S& tracked : dps_of(st, event.dev_id))
        for (const TY_CTRL_STD_DP_S& dp : event.dps)
            if (dp.std_code == tracked.std_code && dp.std_type == tracked.prop_tp)
                note_report(tracked.firings, {dp.value, time, ++st.reports, is_dated});
    return OPRT_OK;
}

int on_sync(void* data) {
    if (!data) return OPRT_INVALID_PARM;
    const auto stage = *static_cast<const TY_CTRL_SYNC_E*>(data);
    // The sync waits for this, because the lists that it announces flag the sensors.
    if (stage == TY_CTRL_SYNC_START) LOG_CALL(fetch_rule());
    if (stage != TY_CTRL_SYNC_FINISH) return OPRT_OK;
    return gw_tp_encap_start_temp(&state().hdl, {"sensor history", __sensor_sync_alarm_cb});
}

int on_dev_change(void* data) {
    if (!data) return OPRT_INVALID_PARM;
    const auto& change = *static_cast<const TY_CTRL_DEV_CHANGE_S*>(data);
    if (change.kind == TY_CTRL_DEV_DEL) rori_cc_sensor_dev_del(change.dev_id);
    if (change.kind != TY_CTRL_DEV_ADD) return OPRT_OK;
    return gw_tp_encap_start_temp(&state().hdl,
                                  {"new sensor", [id = change.dev_id] { follow_new_device(id); }});
}

void on_reset(GW_RESET_TYPE_E) {
    PR_NOTICE("delete all db");
    STATE_S& st = state();
    std::unique_lock lock(st.mutex);
    st.categories.clear();
    st.devices.clear();
    st.enabled = false;
    lock.unlock();
    (void)rcd_encap_delete(TY_CTRL_SENSOR_RULE_NAME);  // always 0
    LOG_CALL(rcd_encap_create(TY_CTRL_SENSOR_RULE_NAME));
}

constexpr std::pair<const char*, int (*)(void*)> SUBSCRIPTIONS[] = {
    {TY_EVENT_CC_DP, on_report},
    {TY_EVENT_CC_SYNC, on_sync},
    {TY_EVENT_CC_DEV_CHANGE, on_dev_change},
};

}  // namespace

int rori_cc_sensor_init() {
    if (const int ret = rcd_encap_create(TY_CTRL_SENSOR_RULE_NAME)) {
        PR_ERR("call %s return %d", "__rori_sensor_storage_init()", ret);
        return ret;
    }
    LOG_CALL(rcd_encap_traversal_all_obj(TY_CTRL_SENSOR_RULE_NAME, load_rule));
    for (const auto& [event, handler] : SUBSCRIPTIONS) {
        if (const int ret = rori_base_event_subscribe(event, "dev_ctrl_sensor", handler)) {
            PR_ERR("call rori_base_event_subscribe(%s) return %d", event, ret);
            return ret;
        }
    }
    return reset_listen("dev_ctrl_sensor", on_reset);
}

int rori_cc_sensor_category_check(std::string_view category) {
    const std::lock_guard lock(state().mutex);
    return !category.empty() && std::ranges::count(state().categories, category) > 0;
}

int rori_ctrl_get_dp_log(std::string_view id, std::string_view dpcode,
                         std::vector<RORI_CTRL_DP_LOG_S>& log) {
    if (id.empty() || dpcode.empty()) {
        PR_ERR("%s null", id.empty() ? "id" : "dpcode");
        return OPRT_INVALID_PARM;
    }
    std::unique_lock lock(state().mutex);
    for (const TRACKED_S& dp : dps_of(state(), id)) {
        if (dp.std_code != dpcode || dp.firings.empty()) continue;
        log.clear();
        for (const FIRING_S& firing : dp.firings)
            log.push_back({dp.std_code, dp.prop_tp, firing.value, firing.time});
        return OPRT_OK;
    }
    lock.unlock();
    PR_DEBUG("not find sensor log");
    return OPRT_NOT_FOUND;
}
