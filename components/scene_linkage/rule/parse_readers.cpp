/*
 * Reads members of a rule's JSON by kind for the section parsers. Each reader looks up through
 * rule_member, so a member of the wrong kind gives the same empty result as a missing one.
 */
#include <algorithm>
#include <cstdarg>
#include <cstdlib>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/rule/parse_sections.h"
#include "scene_linkage/rule/rule_gateways.h"

int rule_refuse(const char* format, ...) {
    // The log line carries this function's file and line, so the message itself has to say what
    // was refused.
    va_list args;
    va_start(args, format);
    (void)tal_log_vprint(LOG_LEVEL_ERR, __FILE__, __LINE__, format, args);
    va_end(args);
    return OPRT_COM_ERROR;
}

const cJSON* rule_member(const cJSON* object, const char* name, int kind) {
    const cJSON* member = cJSON_GetObjectItem(object, name);
    return member && member->type & kind ? member : nullptr;
}

std::optional<int64_t> rule_number(const cJSON* object, const char* name) {
    constexpr double LIMIT = 9e18;
    const cJSON* number = rule_member(object, name, cJSON_Number);
    if (!number) return std::nullopt;
    // Casting a double beyond the int64_t range is undefined, so it is clamped first; fractions
    // are cut off.
    return int64_t(std::clamp(number->valuedouble, -LIMIT, LIMIT));
}

std::optional<int32_t> rule_number_text(const cJSON* object, const char* name) {
    const cJSON* text = rule_member(object, name, cJSON_String);
    if (!text) return std::nullopt;
    char* end = nullptr;
    const long long number = std::strtoll(text->valuestring, &end, 10);
    // "12abc" gives 12; "abc" never moves `end` off the start and counts as missing.
    if (end == text->valuestring) return std::nullopt;
    return int32_t(std::clamp<long long>(number, INT32_MIN, INT32_MAX));
}

std::optional<std::string> rule_entity(const cJSON* element, bool strict, const char* what) {
    const cJSON* node = rule_member(element, "nodeId", cJSON_String);
    const cJSON* entity = rule_member(element, "entityId", cJSON_String);
    if (!node || (!*node->valuestring && !entity)) {
        PR_ERR("%s is invalid.", node ? "entityId" : "nodeId");
        return std::nullopt;
    }
    if (!entity) return node->valuestring;

    const char* id = entity->valuestring;
    // With nodeId "a001" and entityId "b7" the result is "b7" if that is a gateway, else "a001".
    if (scene_linkage_is_gw_vid(id))
        PR_DEBUG("%s is gw self", what);
    else if (scene_linkage_gw_member_check(id, strict) == 0)
        PR_DEBUG("%s %s is gw not subdev", what, uni_printable(id).c_str());
    else if (*node->valuestring)
        return node->valuestring;
    return id;
}
