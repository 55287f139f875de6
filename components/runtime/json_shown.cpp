#include "runtime/json_shown.h"

#include "runtime/json_ptr.h"
#include "runtime/uni_text.h"

namespace {

constexpr char HIDDEN[] = "***";
constexpr std::string_view VALUES = "dps";
constexpr std::string_view RULE_VALUES = "executorProperty";
constexpr std::string_view KEY = "localKey";

bool is_named(const cJSON* item, std::string_view name) {
    return item->string && item->string == name;
}

void hide_secrets(cJSON* parent) {
    cJSON* item = nullptr;
    cJSON_ArrayForEach(item, parent) {
        if (!cJSON_IsString(item))
            hide_secrets(item);
        else if (is_named(parent, VALUES) || is_named(parent, RULE_VALUES) || is_named(item, KEY))
            cJSON_SetValuestring(item, HIDDEN);
    }
}

std::string without_secrets(const JSON_PTR& copy) {
    hide_secrets(copy.get());
    return json_text(copy);
}

}  // namespace

std::string json_shown(const cJSON* message) {
    return without_secrets(JSON_PTR(cJSON_Duplicate(message, true)));
}

std::string json_shown(std::string_view message) {
    const auto has = [&](std::string_view name) { return message.find(name) != message.npos; };
    if (!has(VALUES) && !has(RULE_VALUES) && !has(KEY)) return uni_printable(message);
    const JSON_PTR copy(cJSON_ParseWithLength(message.data(), message.size()));
    return copy ? without_secrets(copy) : HIDDEN;
}

std::string dps_shown(std::string_view dps) {
    constexpr std::string_view START = R"({"dps":)";
    const std::string message = json_shown(std::string(START).append(dps).append("}"));
    if (message == HIDDEN) return message;
    return message.substr(START.size(), message.size() - START.size() - 1);
}
