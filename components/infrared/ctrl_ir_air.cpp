/*
 * Presents an air conditioner behind an infrared blaster as standard DPs, though its library holds
 * keys for whole states. rori_ctrl_ir_air_get_keys() adds the wish to the known state and picks
 * the nearest key. Once keys are sent, rori_ctrl_post_ir_com_air_custom_dp() works out the
 * resulting setting, remembers it briefly and reports it locally, to the other panels and to the
 * cloud. Values the cloud lacks are reported again on a sync event. The AIR_DPS table drives the
 * conversions, and one mutex guards the remembered settings and the pool handle.
 */
#include "infrared/ctrl_ir_air.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <mutex>
#include <utility>

#include "infrared/ctrl_ir.h"
#include "panel_services/broadcast_proxy.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/products.h"
#include "svc_ctrl_center/mirror/schemas.h"
#include "svc_ctrl_center/traffic/local.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint8_t DP_POWER = 101, DP_WIND = 105;
constexpr int64_t SENT_COUNTS_MS = 2000;  // the mirror takes a command only a little later
// Start value in the search for the lowest temperature, and so the temp_min of a mode whose keys
// have no temperature.
constexpr uint8_t NO_TEMP_MIN = 125;

// In the order of their numbers.
const std::string MODES[] = {"cold", "hot", "auto", "wind", "wet"};
const std::string SPEEDS[] = {"auto", "low", "middle", "high"};

// One row ties a device's DP to its standard code and to the field that holds its number. For
// enums that number is the index in names: DP 102 with "1" is "mode" with "hot".
constexpr struct AIR_DP_S {
    uint8_t dp_id;
    std::string_view std_code;
    TY_CTRL_PROP_TP type;
    int AIR_STATE_S::*field;  // null: the power
    std::span<const std::string> names = {};
} AIR_DPS[] = {
    {DP_POWER, "switch", PROP_BOOL, nullptr},
    {102, "mode", PROP_ENUM, &AIR_STATE_S::mode, MODES},
    {103, "temp_set", PROP_VALUE, &AIR_STATE_S::temp},
    {104, "fan_speed_enum", PROP_ENUM, &AIR_STATE_S::speed, SPEEDS},
    {DP_WIND, "switch_horizontal", PROP_BOOL, &AIR_STATE_S::wind},
};

struct SETTING_S {
    int power = AIR_UNSET;
    AIR_STATE_S state;

    int& of(const AIR_DP_S& dp) { return dp.field ? state.*dp.field : power; }
    // Not all air conditioners can swing.
    bool is_whole() const {
        // AIR_UNSET is lower than the known values, so the minimum of the four tells whether one
        // is missing.
        return std::min({power, state.mode, state.temp, state.speed}) != AIR_UNSET;
    }
};

// The setting after the last keys sent, which outranks the mirror while plat_now_ms() is below
// until_ms.
struct SENT_S {
    SETTING_S setting;
    int64_t until_ms = 0;
};

struct STATE_S {
    std::mutex mtx;  // guards everything below
    // Set once by rori_ctrl_ir_air_init(); it is copied under the lock, and the pool is called
    // without it.
    GW_THRD_TEMP_HDL s_ir_ctrl_hdl;
    std::map<std::string, SENT_S> sent;  // by device
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- values

template <class KEY, class FIELD>
const AIR_DP_S* find_air_dp(const KEY& key, FIELD field) {
    const auto* found = std::ranges::find(AIR_DPS, key, field);
    return found == std::end(AIR_DPS) ? nullptr : found;
}

// Of a device's own value, whose enums are digits.
int number_of(const TY_CTRL_DP_VALUE& value) {
    int number = AIR_UNSET;
    if (const bool* on = std::get_if<bool>(&value)) number = *on;
    if (const int32_t* amount = std::get_if<int32_t>(&value)) number = std::max(*amount, 0);
    if (const std::string* text = std::get_if<std::string>(&value))
        std::from_chars(text->data(), text->data() + text->size(), number);
    return std::max(number, AIR_UNSET);
}

// Turns an enum's digits into its name and passes other values on: for the mode, "1" becomes
// "hot", while "7" is logged and becomes an empty text. Empty text stays empty without a log line.
TY_CTRL_DP_VALUE standard_value(const AIR_DP_S& dp, const TY_CTRL_DP_VALUE& custom) {
    const std::string* text = std::get_if<std::string>(&custom);
    if (dp.names.empty() || !text) return custom;
    const int number = number_of(custom);
    if (number >= 0 && number < std::ssize(dp.names)) return dp.names[size_t(number)];
    if (!text->empty()) PR_ERR("custom=%s not support", uni_printable(*text).c_str());
    return std::string();
}

int enum_number(std::span<const std::string> names, std::string_view text) {
    const int index = rori_ctrl_enum_index(names, text);
    if (index < 0) PR_ERR("std=%s not support", uni_printable(text).c_str());
    return std::max(index, AIR_UNSET);
}

int wished_number(const AIR_DP_S& dp, const TY_CTRL_DP_VALUE& value) {
    // The value must hold the type of the DP: an amount of 1 for "switch" is refused, not read as
    // true. This also keeps std::get() below from throwing on an enum DP.
    if (value.index() != rori_ctrl_dp_value_zero(dp.type).index()) return AIR_UNSET;
    return dp.names.empty() ? number_of(value)
                            : enum_number(dp.names, std::get<std::string>(value));
}

// Starts from what was sent in the last two seconds and fills the gaps with valid values from the
// mirror. If the mode is set to "hot" and the temperature right after, the second command still
// builds on "hot", even if the mirror shows the old mode.
SETTING_S setting_of(const RORI_DEV_DATA_S& dev) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto sent = st.sent.find(dev.dev_if.id);
    const bool is_recent = sent != st.sent.end() && plat_now_ms() < sent->second.until_ms;
    SETTING_S setting = is_recent ? sent->second.setting : SETTING_S();
    lock.unlock();
    for (const AIR_DP_S& dp : AIR_DPS) {
        const TY_CTRL_DEV_DP_S* own = dev.find_dp(dp.dp_id);
        if (setting.of(dp) == AIR_UNSET && own && own->valid)
            setting.of(dp) = number_of(own->value);
    }
    return setting;
}

AIR_STATE_S previous_state(const RORI_DEV_DATA_S& dev) {
    AIR_STATE_S previous = setting_of(dev).state;
    // A stored swing value of a device without that support must not influence the choice of a
    // key.
    if (!dev.ir_ctrl.support_wind) previous.wind = AIR_UNSET;
    return previous;
}

// --- after a send

SETTING_S __ir_com_air_custom_dp_compostion(const RORI_DEV_DATA_S& dev,
                                            const TY_CTRL_STD_DP_S& sent,
                                            std::span<const std::string> keys) {
    // Keys are laid over the known setting in order, so a later key wins, and a state key changes
    // only the fields it carries.
    SETTING_S setting = setting_of(dev);
    for (const std::string& key : keys) {
        if (key == "power_on" || key == "power_off") {
            setting.power = key == "power_on";
        } else if (const auto sets = air_key_parse(key)) {
            for (const AIR_DP_S& dp : AIR_DPS)
                if (dp.field && (*sets).*dp.field != AIR_UNSET) setting.of(dp) = (*sets).*dp.field;
        } else {
            PR_ERR("dev_id:%s parse ir_key:%s failed", dev.dev_if.id.c_str(),
                   uni_printable(key).c_str());
        }
    }
    // A state key sets no power in the loop above, so switching on takes it from the DP. For other
    // DPs the power stays as the keys or the known setting left it.
    if (sent.std_code == "switch") setting.power = number_of(sent.value);
    return setting;
}

void note_sent(const std::string& id, const SETTING_S& setting) {
    const int64_t now_ms = plat_now_ms();
    const std::lock_guard lock(state().mtx);
    // Expired entries go whenever a new one comes, which keeps the map from growing with devices
    // no longer used. A setting sent at 10000 ms counts until 12000 ms.
    std::erase_if(state().sent, [&](const auto& item) { return item.second.until_ms <= now_ms; });
    state().sent[id] = {setting, now_ms + SENT_COUNTS_MS};
}

std::string truth(int value) {
    return value > 0 ? "true" : "false";
}

// What is known of it. An air conditioner without a swing has that off.
std::string report_text(const RORI_DEV_DATA_S& dev, SETTING_S setting) {
    if (setting.is_whole()) setting.state.wind = std::max(setting.state.wind, 0);
    std::vector<std::string> dps;
    for (const AIR_DP_S& dp : AIR_DPS) {
        const int value = setting.of(dp);
        if (value == AIR_UNSET) continue;
        const std::string number = std::to_string(value);
        // Enums go as digits in quotes and amounts as plain numbers. Power 1, mode 1, temperature
        // 24, speed 0 and an unset swing give "101":true,"102":"1","103":24,"104":"0","105":false.
        dps.push_back('"' + std::to_string(dp.dp_id) + "\":" +
                      (dp.type == PROP_BOOL   ? truth(value)
                       : dp.type == PROP_ENUM ? json_quoted(number)
                                              : number));
    }
    return R"({"dps":{)" + uni_join(dps, ',') + R"(},"cid":)" + json_quoted(dev.dev_if.node_id) +
           '}';
}

bool is_ahead(const RORI_DEV_DATA_S& dev) {
    return dev.is_ir_air() && std::ranges::any_of(AIR_DPS, [&](const AIR_DP_S& row) {
               const TY_CTRL_DEV_DP_S* dp = dev.find_dp(row.dp_id);
               return dp && dp->value_at == TY_CTRL_AHEAD;
           });
}

// What has been set since stays ahead of the cloud. On "cc_frame".
void note_taken(const std::string& id, SETTING_S told) {
    const auto take = [&](RORI_DEV_DATA_S& dev) {
        for (const AIR_DP_S& row : AIR_DPS) {
            TY_CTRL_DEV_DP_S* dp = dev.find_dp(row.dp_id);
            // Only a value that is still the one told counts as taken. If 24 was told and 25 has
            // been set meanwhile, the temperature stays ahead and can be reported later. An unset
            // swing was told as off, hence the 0.
            if (dp && dp->value_at == TY_CTRL_AHEAD &&
                number_of(dp->value) == std::max(told.of(row), 0))
                dp->value_at = ctrl_frame_count();
        }
    };
    (void)rori_ctrl_dev_update(id, take, false);  // or it is gone
}

// Runs as a job of the pool. The setting travels along with the body, so that note_taken() can
// compare the mirror with what the cloud was told.
void __msg_post_custom_dp(const std::string& id, const SETTING_S& setting,
                          const std::string& body) {
    const int ret =
        rori_ctrl_http_post("rori.device.infrared.emb.data.report", "2.0", {}, body, {}, nullptr);
    if (ret == OPRT_OK)
        LOG_CALL(ctrl_frame_post([=] { note_taken(id, setting); }));
    else  // it comes again with the next values that are fetched, so after each connect
        PR_ERR("call %s return %d", "rori_ctrl_http_post(emb.data.report)", ret);
}

// Needs a whole setting, which both callers check, since an unset mode or temperature would go out
// as a number.
int __post_custom_dp_to_cloud(const std::string& id, const SETTING_S& setting) {
    // The names bind by position, so they must follow the order of the fields in AIR_STATE_S; all
    // are int, and the compiler wouldn't notice a swap.
    const auto [mode, temp, speed, wind] = setting.state;
    const std::string body = R"({"devId":)" + json_quoted(id) + R"(,"isPower":)" +
                             truth(setting.power) + R"(,"mode":)" + std::to_string(mode) +
                             R"(,"temp":)" + std::to_string(temp) + R"(,"fan":)" +
                             std::to_string(speed) + R"(,"swing":)" + truth(wind) + '}';
    std::unique_lock lock(state().mtx);
    const GW_THRD_TEMP_HDL jobs = state().s_ir_ctrl_hdl;
    lock.unlock();
    return gw_thread_pool_temp_add(jobs, [=] { __msg_post_custom_dp(id, setting, body); });
}

// The other panels may have fetched the cloud's old state meanwhile.
int on_fetched_values(void*) {
    // Without the cloud the values stay ahead, and a later sync event can find them again.
    if (!get_mqc_conn_stat()) return OPRT_OK;
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs()) {
        if (!is_ahead(*dev)) continue;
        const SETTING_S setting = setting_of(*dev);
        if (!setting.is_whole()) continue;
        LOG_CALL(__post_custom_dp_to_cloud(dev->dev_if.id, setting));
        LOG_CALL(rori_ctrl_ir_click_broadcast(dev->communicate, report_text(*dev, setting)));
    }
    return OPRT_OK;
}

int __post_custom_dp_to_local(const RORI_DEV_DATA_S& dev, std::string_view communicate,
                              const SETTING_S& setting) {
    const std::string text = report_text(dev, setting);
    const int ret = rori_ctrl_local_post_mq(communicate, text, true);
    // The key has gone out, also when no other panel can be told.
    if (ret == OPRT_OK) LOG_CALL(rori_ctrl_ir_click_broadcast(communicate, text));
    return ret;
}

// --- what can be set

TY_CTRL_AIR_RULE_S rule_of_keys(std::span<const AIR_KEY_S> keys) {
    const auto range_of = [&](int AIR_STATE_S::*field) {
        // Begins with an inverted range, 125 to 0, so a first value between the two sets both
        // ends. Temperatures 16, 24 and 30 give 16 to 30, which is adjustable. A single 24 gives
        // 24 to 24, and no value leaves the range inverted; neither is adjustable.
        std::pair<int, int> range = {NO_TEMP_MIN, 0};
        for (const AIR_KEY_S& key : keys)
            if (const int value = key.state.*field; value != AIR_UNSET)
                range = {std::min(range.first, value), std::max(range.second, value)};
        return range;
    };
    const auto temps = range_of(&AIR_STATE_S::temp), speeds = range_of(&AIR_STATE_S::speed),
               winds = range_of(&AIR_STATE_S::wind);
    return {uint8_t(temps.first), uint8_t(temps.second), temps.first < temps.second,
            speeds.first < speeds.second, winds.first < winds.second};
}

TY_CTRL_AIR_RULE_S rule_of_product(const RORI_CTRL_PROD_STD_S& prod) {
    TY_CTRL_AIR_RULE_S rule;
    for (const RORI_CTRL_STD_DP_CFG_S& entry : prod.entries) {
        rule.speed_adjustable |= entry.std_code == "fan_speed_enum";
        rule.wind_adjustable |= entry.std_code == "switch_vertical";
        if (entry.std_code != "temp_set") continue;
        // The limits are narrowed to a byte, so a minimum of -5 becomes 0 and a maximum of 300
        // becomes 255 rather than wrapping.
        rule.temp_min = uint8_t(std::clamp<int32_t>(entry.prop.range.min, 0, UINT8_MAX));
        rule.temp_max = uint8_t(std::clamp<int32_t>(entry.prop.range.max, 0, UINT8_MAX));
        rule.temp_adjustable = true;
    }
    return rule;
}

int no_rule(const char* lacking, std::string_view dev_id) {
    PR_ERR("rori ir center get %s ERR = %s", lacking, uni_printable(dev_id).c_str());
    return OPRT_INVALID_PARM;
}

}  // namespace

int rori_ctrl_ir_air_init() {
    GW_THRD_TEMP_HDL jobs;
    if (const int ret = gw_thread_pool_temp_get(jobs)) {
        PR_ERR("call %s return %d", "gw_thread_pool_temp_get(&s_ir_ctrl_hdl)", ret);
        return ret;
    }
    std::unique_lock lock(state().mtx);
    // A second call keeps the first handle. It is in place before the subscription, because
    // on_fetched_values() needs the pool.
    if (!state().s_ir_ctrl_hdl) state().s_ir_ctrl_hdl = jobs;
    lock.unlock();
    return rori_base_event_subscribe(TY_EVENT_CC_DP_SYNC, "ir_air", on_fetched_values);
}

std::optional<TY_CTRL_CENTER_DEV_S> rori_ctrl_ir_air_get_dev(std::string_view id) {
    const RORI_DEV_PTR dev = ctrl_ir_find_dev(id);
    if (!dev) return {};
    const TY_CTRL_SCHEMA_PTR schema = rori_ctrl_get_schema_unlock(dev->pid);
    if (!schema) {
        PR_ERR("rori_ctrl_get_schema_unlock err, pid=%s", dev->pid.c_str());
        return {};
    }
    TY_CTRL_CENTER_DEV_S view = ctrl_ir_view_of(*dev);
    for (const TY_CTRL_SCHEMA_DP_S& described : schema->dp) {
        // The schema decides which DPs appear and in what order; those outside the table and an
        // unsupported swing are skipped.
        const AIR_DP_S* dp = find_air_dp(described.dp_id, &AIR_DP_S::dp_id);
        if (!dp || (dp->dp_id == DP_WIND && !dev->ir_ctrl.support_wind)) continue;
        const TY_CTRL_DEV_DP_S* own = dev->find_dp(dp->dp_id);
        // One DP that is missing at the device or has another type makes the whole result empty,
        // so callers don't get a partial device.
        if (!own || described.prop_tp != dp->type) {
            PR_ERR("dp_id=%d, prop_tp=%d err", dp->dp_id, described.prop_tp);
            return {};
        }
        view.dps.push_back({.std_code = std::string(dp->std_code),
                            .prop_tp = dp->type,
                            .prop = described.prop,
                            .value = standard_value(*dp, own->value),
                            .name = own->name});
        // The standard names replace the schema's own enum texts, to match the value above.
        view.dps.back().prop.pp_enum.assign(dp->names.begin(), dp->names.end());
    }
    return view;
}

int rori_ctrl_ir_is_air_dev(std::string_view id, std::string_view node_id) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id, node_id);
    return dev && dev->is_ir_air();
}

// Reads the mirror alone, not the setting just sent; an absent or unset power counts as off.
bool rori_ctrl_ir_air_get_power(const RORI_DEV_DATA_S& dev) {
    const TY_CTRL_DEV_DP_S* power = dev.find_dp(DP_POWER);
    if (!power)
        PR_ERR("id:%s dp_idx:%d larger than dp_num:%d", dev.dev_if.id.c_str(), DP_POWER,
               int(dev.dp.size()));
    return power && number_of(power->value) > 0;
}

int __get_pre_dp(std::string_view id, AIR_STATE_S& previous) {
    const RORI_DEV_PTR dev = ctrl_ir_find_dev(id);
    if (dev) previous = previous_state(*dev);
    return dev ? OPRT_OK : OPRT_COM_ERROR;
}

int rori_ctrl_ir_air_get_keys(std::string_view id, const TY_CTRL_STD_DP_S& dp,
                              std::vector<std::string>& keys) {
    const AIR_DP_S* row = find_air_dp(dp.std_code, &AIR_DP_S::std_code);
    const int value = row ? wished_number(*row, dp.value) : AIR_UNSET;
    if (value == AIR_UNSET) {
        PR_ERR("dev_id:%s, convert dp_code:%s error", uni_printable(id).c_str(),
               uni_printable(dp.std_code).c_str());
        return OPRT_INVALID_PARM;
    }
    if (!row->field && value == 0) {
        keys = {"power_off"};
        return OPRT_OK;
    }

    AIR_STATE_S previous;
    const IR_LIBRARY_PTR library = ir_library_get(id);
    if (!library || __get_pre_dp(id, previous) != OPRT_OK) return OPRT_COM_ERROR;
    // With 25 asked for while cold at 24, wished is cold at 25. For switching on, wished equals
    // previous, so the key nearest to the last known state goes out.
    AIR_STATE_S wished = previous;
    if (row->field) wished.*row->field = value;
    const AIR_KEY_S* nearest = air_key_nearest(library->state_keys, previous, wished);
    if (!nearest) {
        PR_ERR("dev_id:%s, convert dp_code:%s(%d) error", std::string(id).c_str(),
               dp.std_code.c_str(), value);
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("get com key %s", nearest->name.c_str());
    keys = {nearest->name};
    // Such a library gets a separate "power_on" ahead of the state key, but only when switching
    // on.
    if (!row->field && library->base.sendTwoTimes) keys.insert(keys.begin(), "power_on");
    return OPRT_OK;
}

int rori_ctrl_post_ir_com_air_custom_dp(std::string_view id, std::string_view communicate,
                                        const TY_CTRL_STD_DP_S& sent,
                                        std::span<const std::string> ir_keys) {
    if (id.empty() || communicate.empty() || ir_keys.empty()) {
        PR_ERR("%s is null!", id.empty() ? "id" : communicate.empty() ? "communicate" : "ir_key");
        return OPRT_INVALID_PARM;
    }
    const RORI_DEV_PTR dev = ctrl_ir_find_dev(id);
    if (!dev) return OPRT_COM_ERROR;
    // Built before note_sent() replaces the entry it draws on, and noted before anything is
    // reported, so that the next command already builds on it.
    const SETTING_S setting = __ir_com_air_custom_dp_compostion(*dev, sent, ir_keys);
    note_sent(dev->dev_if.id, setting);
    const auto [mode, temp, speed, wind] = setting.state;
    if (!setting.is_whole())  // after a start without the cloud
        PR_NOTICE("dev_id:%s, power:%s, m:%d, t:%d, s:%d, w:%d", dev->dev_if.id.c_str(),
                  setting.power == AIR_UNSET ? "null" : truth(setting.power).c_str(), mode, temp,
                  speed, wind);
    const int ret = __post_custom_dp_to_local(*dev, communicate, setting);
    if (get_mqc_conn_stat() && setting.is_whole())
        LOG_CALL(__post_custom_dp_to_cloud(dev->dev_if.id, setting));
    return ret;
}

void ctrl_ir_air_tell_sent(std::string_view id, std::string_view dps) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    if (!dev || !dev->is_ir_air()) return;
    // DP 201 holds JSON inside a text, so it is parsed twice: {"201":"[{\"key\":\"power_off\"}]"}
    // gives the key "power_off". cJSON_ArrayForEach() takes a null list as empty.
    const JSON_PTR command = ctrl_parse(json_string(ctrl_parse(dps).get(), "201"));
    std::vector<std::string> keys;
    const cJSON* key = nullptr;
    cJSON_ArrayForEach(key, command.get()) {
        if (const char* name = json_find_text(key, "key")) keys.emplace_back(name);
    }
    if (keys.empty()) return;  // some blasters get only codes
    TY_CTRL_STD_DP_S sent;
    // Without a state key, sent stays empty, and the power comes from "power_on" or "power_off"
    // themselves.
    if (std::ranges::any_of(keys, [](auto& name) { return air_key_parse(name).has_value(); }))
        sent = {"switch", PROP_BOOL, true};  // a state switches it on
    LOG_CALL(rori_ctrl_post_ir_com_air_custom_dp(id, dev->communicate, sent, keys));
}

// DPs that aren't in the table or have another type are skipped, so the list can come out empty
// with OPRT_OK.
int rori_ctrl_get_std_dps_form_custom(std::span<const TY_CTRL_CUSTOM_DP_S> custom,
                                      std::vector<TY_CTRL_STD_DP_S>& dps) {
    if (custom.empty()) return OPRT_INVALID_PARM;
    dps.clear();
    for (const TY_CTRL_CUSTOM_DP_S& own : custom)
        if (const AIR_DP_S* dp = find_air_dp(own.dp_id, &AIR_DP_S::dp_id);
            dp && dp->type == own.type)
            dps.push_back({std::string(dp->std_code), dp->type, standard_value(*dp, own.value)});
    return OPRT_OK;
}

// A device that isn't infrared is judged by its product, and mode then plays no part. For a remote
// the rule is drawn from the keys of that mode alone, so it can differ between "cold" and "wind".
int rori_ctrl_ir_air_get_rule(std::string_view mode, std::string_view dev_id,
                              TY_CTRL_AIR_RULE_S& rule) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(dev_id);
    if (!dev) return no_rule("dev unlock", dev_id);
    if (!dev->ir_ctrl.is_ir) {
        const RORI_CTRL_PROD_PTR prod = rori_ctrl_get_prod_unlock(dev->pid);
        if (!prod) return no_rule("prod unlock", dev_id);
        rule = rule_of_product(*prod);
        return OPRT_OK;
    }
    const IR_LIBRARY_PTR library = ir_library_get(dev_id);
    if (!library) return no_rule("lib key info", dev_id);
    const int number = enum_number(MODES, rori_ctrl_str_trim(mode));
    if (number == AIR_UNSET) return OPRT_INVALID_PARM;
    rule = rule_of_keys(air_keys_of_mode(library->state_keys, number));
    return OPRT_OK;
}

std::string_view rori_ctrl_str_trim(std::string_view text) {
    constexpr std::string_view BLANKS = " \t\n\v\f\r";
    // Blank text gives npos here, which std::min() turns into the full length; below, npos + 1
    // wraps to 0, so the result is empty. The result points into the caller's text and must not
    // outlive it.
    text.remove_prefix(std::min(text.find_first_not_of(BLANKS), text.size()));
    return text.substr(0, text.find_last_not_of(BLANKS) + 1);
}
