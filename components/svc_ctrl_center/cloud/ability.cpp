/*
 * Keeps one rule in memory of what the screen can show, turns it into the report for the cloud,
 * and holds two flags: whether that report was made and whether the home is active. The init fills
 * the rule with defaults, and until then the setters refuse. A report copies the rule under the
 * lock, sends it without the lock and sets the flag from the request's callback. An upgrade of the
 * panel clears the flag, so the next report call sends the rule again. Saved flags come back
 * through the load callback.
 */
#include "svc_ctrl_center/cloud/ability.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <ranges>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "runtime/log_call.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/mirror/store.h"
#include "svc_rori_cloud/fw_upgrade.h"

namespace {

constexpr int OPRT_NOT_INITED = -23;
constexpr int HAS_NOT = 1;
constexpr int HAS = 2;
constexpr std::string_view IR_PREFIX = "ir_";
constexpr std::string_view REPORTED = "reported";
constexpr char DEFAULT_CATEGORIES[] =
    "kg,cz,dj,cl,kt,lyj,wk,pir,mcs,sj,wsdcg,rqbj,sos,dgnbj,xfj,pc,xxj,jsq,rs,tgkg,kj,"
    "ir_air,ir_stb,ir_tv,ir_network_box,ir_fan,ir_diy";

// The lock is held only to read or change the members. Logging, writing the saved flag and the
// request to the cloud come after the unlock. An empty `dev_rule` means that the init hasn't run.
struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::optional<TY_CTRL_DEV_RULE_S> dev_rule;
    bool reported = false;
    bool active = false;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    // The language runs this initialisation once even if several threads make the first call
    // together.
    static auto* st = new STATE_S;
    return *st;
}

// Without the blanks around them, and without empty ones.
std::vector<std::string> codes_of(std::string_view list) {
    constexpr std::string_view BLANKS = " \t\n\v\f\r";
    std::vector<std::string> codes;
    // For example " kg,, ir_tv " gives "kg" and "ir_tv": the middle piece has no character other
    // than blanks and is dropped.
    for (const auto piece : std::views::split(list, ',')) {
        const std::string_view code(piece.begin(), piece.end());
        const size_t first = code.find_first_not_of(BLANKS);
        if (first != code.npos)
            codes.emplace_back(code.substr(first, code.find_last_not_of(BLANKS) + 1 - first));
    }
    return codes;
}

// Splits the one category list into two, so "kg,ir_tv" becomes supportCategoryList ["kg"] and
// supportIrList ["tv"], without the prefix. `media` has no part in this text.
std::string rules_text(const TY_CTRL_DEV_RULE_S& rule) {
    std::vector<std::string> categories;
    std::vector<std::string> ir_categories;
    for (const std::string& code : codes_of(rule.show_rule.category_arr)) {
        if (code.starts_with(IR_PREFIX))
            ir_categories.push_back(code.substr(IR_PREFIX.size()));
        else
            categories.push_back(code);
    }
    const JSON_PTR rules(cJSON_CreateObject());
    // After the init the stored numbers are only ever 1 or 2, since the setter ignores others, so
    // this test and the one for the universal switch read them alike.
    cJSON_AddBoolToObject(rules.get(), "supportQuickSwitch", rule.shortcut != HAS_NOT);
    cJSON_AddStringToObject(rules.get(), "supportDpType", rule.show_rule.dp_type.c_str());
    // cJSON takes over the added array and frees it with `rules`, hence the release.
    cJSON_AddItemToObject(rules.get(), "supportCategoryList", json_array_of(categories).release());
    if (!ir_categories.empty())
        cJSON_AddItemToObject(rules.get(), "supportIrList", json_array_of(ir_categories).release());
    cJSON_AddBoolToObject(rules.get(), "supportUniversalSwitch", rule.universal_switch == HAS);
    return json_text(rules);
}

// The cloud wants each inner object as a text.
std::string report_text(const TY_CTRL_DEV_RULE_S& rule) {
    // The rules are quoted here as a string inside `value`, and `value` is quoted again below. The
    // quotes within the rules are thus escaped twice, and a reader has to parse three times.
    const std::string value = R"({"device_list_show_rules":)" + json_quoted(rules_text(rule)) +
                              R"(,"scene_switch_support":true,"mesh_subscriber_support":true)"
                              R"(,"group_support":false,"light_one_key_execute_support":false})";
    return R"({"devId":)" + json_quoted(get_gw_dev_id()) + R"(,"value":)" + json_quoted(value) +
           "}";
}

// Memory is changed first. The result is OK even if the write fails, so the flag then holds for
// this run though the saved text may differ.
int record_report(bool reported) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.reported = reported;
    lock.unlock();
    // The load callback takes exactly REPORTED for true and any other text for false, so both must
    // use the same constant.
    LOG_CALL(rori_ability_report_write(reported ? REPORTED : "unreported"));
    return OPRT_OK;
}

// New firmware of the panel itself may show more.
int on_upgrade(const FW_UG_S& firmware) {
    return firmware.tp == 0 ? record_report(false) : OPRT_OK;
}

}  // namespace

int rori_ctrl_dev_ability_init() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // In the order of the struct: media 1, shortcut 2, the show rule, universal switch 2. Calling
    // the init again puts these defaults over whatever was set since.
    st.dev_rule = {HAS_NOT, HAS, {"standard", DEFAULT_CATEGORIES}, HAS};
    lock.unlock();
    PR_DEBUG("init dev rule success");
    LOG_CALL(gw_event_subscribe(GW_EVT_CTL_UPGRADE, "cc_ability", on_upgrade));
    return OPRT_OK;
}

int rori_ctrl_center_set_dev_ability(const TY_CTRL_DEV_RULE_S& rule) {
    const auto& [dp_type, category_arr] = rule.show_rule;
    PR_DEBUG("dev_ability user set shortcut:%d, media:%d", rule.shortcut, rule.media);
    if (!dp_type.empty()) PR_DEBUG("dev_rule user set dp_type: %s", dp_type.c_str());
    if (!category_arr.empty()) PR_DEBUG("dev_rule user set category_arr: %s", category_arr.c_str());

    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.dev_rule) return OPRT_NOT_INITED;
    // Pointers to members let one loop test all three numbers. With media 0 and shortcut 1 given,
    // media stays as it was and shortcut becomes 1.
    for (const auto number : {&TY_CTRL_DEV_RULE_S::media, &TY_CTRL_DEV_RULE_S::shortcut,
                              &TY_CTRL_DEV_RULE_S::universal_switch})
        if (rule.*number == HAS_NOT || rule.*number == HAS) (*st.dev_rule).*number = rule.*number;
    if (!dp_type.empty()) st.dev_rule->show_rule.dp_type = dp_type;
    // Replaces the whole list, unlike ability_rule_category_add, which appends to it.
    if (!category_arr.empty()) st.dev_rule->show_rule.category_arr = category_arr;
    const TY_CTRL_DEV_RULE_S now = *st.dev_rule;
    lock.unlock();

    PR_DEBUG("dev_ability set success shortcut:%d, media:%d, dp_type: %s, category is %s",
             now.shortcut, now.media, now.show_rule.dp_type.c_str(),
             now.show_rule.category_arr.c_str());
    return OPRT_OK;
}

int ability_rule_category_add(std::string_view categories) {
    if (categories.empty()) return OPRT_INVALID_PARM;
    std::vector<std::string> known;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.dev_rule) return OPRT_NOT_INITED;
    std::string& list = st.dev_rule->show_rule.category_arr;
    for (const std::string& code : codes_of(categories)) {
        // The list is split again for each code, so a code given twice is added once:
        // "cz,cjkg,cjkg" added to "kg,cz" gives "kg,cz,cjkg", with "cz" and the second "cjkg"
        // noted as known.
        if (std::ranges::count(codes_of(list), code))
            known.push_back(code);
        else
            list += ',' + code;
    }
    const std::string now = list;
    lock.unlock();

    for (const std::string& code : known) PR_DEBUG("category %s is exist", code.c_str());
    PR_DEBUG("ability_rule_category_add %s success, now is %s", std::string(categories).c_str(),
             now.c_str());
    return OPRT_OK;
}

int rori_ctrl_http_report_dev_ability() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // A copy, so that a slow request doesn't block the setters. A change made during the request
    // isn't in the text being sent.
    const std::optional<TY_CTRL_DEV_RULE_S> rule = st.dev_rule;
    const bool reported = st.reported;
    lock.unlock();
    if (!rule) return OPRT_INVALID_PARM;
    if (reported) {
        PR_DEBUG("ability has reported");
        return OPRT_OK;
    }

    const std::string body = report_text(*rule);
    PR_DEBUG("dev ability is %s", body.c_str());
    // record_report takes the mutex itself, and a std::mutex can't be locked twice by one thread,
    // so it must be free by now.
    const int ret = ctrl_fetch({"rori.device.screen.device.ability.report", "1.0", body},
                               [](cJSON*) { return record_report(true); });
    return ret == OPRT_OK ? OPRT_OK : OPRT_COM_ERROR;
}

int rori_ctrl_set_active(bool active) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.active = active;
    return OPRT_OK;
}

bool rori_ctrl_get_active() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.active;
}

int __ability_report_load_cb(std::string_view key, std::string_view value) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // Other keys are ignored and still return OK.
    if (key == TY_CTRL_KEY_REPORTED) st.reported = value == REPORTED;
    if (key == TY_CTRL_KEY_ACTIVE) st.active = value == "true";
    return OPRT_OK;
}

// Clears the flags in memory alone; the rule stays, so no new init is needed.
void ctrl_ability_forget() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.reported = st.active = false;
}
