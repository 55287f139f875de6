#include "svc_ctrl_center/members.h"

#include <algorithm>
#include <cmath>

#include "panel_svc/utf8_tail.h"
#include "runtime/json_shown.h"
#include "runtime/number_text.h"
#include "runtime/tal_log.h"

std::optional<int32_t> ctrl_integer(const cJSON* item) {
    if (!cJSON_IsNumber(item) || item->valuedouble != item->valueint) return {};
    return item->valueint;
}

std::optional<int32_t> ctrl_integer(std::string_view text) {
    return number_of_text<int32_t>(text);
}

uint8_t ctrl_dp_id(const cJSON* item) {
    const int32_t id = ctrl_integer(item).value_or(0);
    return id > 0 && id <= UINT8_MAX ? uint8_t(id) : 0;
}

uint32_t ctrl_time(const cJSON* object) {
    const double time = json_number(object, "t");
    return time > 0 && time <= UINT32_MAX ? uint32_t(time) : 0;
}

std::string ctrl_cid(const cJSON* message, std::string_view id) {
    const std::string cid = json_string(message, "cid");
    return cid == id ? std::string() : cid;
}

bool ctrl_is_id(std::string_view text, size_t size_max) {
    return !text.empty() && text.size() <= size_max &&
           std::ranges::none_of(text, [](uint8_t c) { return c < ' '; });
}

std::string ctrl_name(std::string_view text) {
    return rori_ctrl_utils_cut_utf8(text, TY_CTRL_NAME_LEN);
}

JSON_PTR ctrl_parse(std::string_view text) {
    return JSON_PTR(cJSON_ParseWithLength(text.data(), text.size()));
}

void rori_ctrl_utils_print_json(const cJSON* message) {
    PR_DEBUG("obj: %s", json_shown(message).c_str());
}

std::string ctrl_group_id(const cJSON* number) {
    constexpr double EXACT_MAX = 1e15;
    if (!cJSON_IsNumber(number) || !(std::abs(number->valuedouble) < EXACT_MAX)) return {};
    const auto whole = int64_t(number->valuedouble);
    if (double(whole) != number->valuedouble) return {};
    return std::string(TY_CTRL_GROUP_PREFIX) + std::to_string(whole);
}
