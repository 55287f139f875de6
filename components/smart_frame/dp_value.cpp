#include "smart_frame/dp_value.h"

#include <algorithm>

#include "runtime/number_text.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_json.h"

namespace {

// A value of either record, borrowed: a number, or bytes for the types that
// have no number.
struct VIEW_S {
    uint32_t word = 0;
    std::string_view bytes;
    bool operator==(const VIEW_S&) const = default;
};

VIEW_S view_of(DP_PROP_TP_E type, const OBJ_DP_VALUE_S& value) {
    switch (type) {
        case PROP_BOOL:
            return {.word = uint32_t(value.dp_bool), .bytes = {}};
        case PROP_VALUE:
            return {.word = uint32_t(value.dp_value), .bytes = {}};
        case PROP_ENUM:
            return {.word = value.dp_enum, .bytes = {}};
        case PROP_BITMAP:
            return {.word = value.dp_bitmap, .bytes = {}};
        default:
            return {.bytes = value.dp_str};
    }
}

// The numbers of a DP_PROP_S share one word.
VIEW_S view_of(const DP_PROP_S& prop) {
    return {.word = prop.prop_bitmap.value, .bytes = prop.prop_str.value};
}

// --- from JSON

int from_bool(const DP_SCHEMA_S&, const cJSON* json, OBJ_DP_VALUE_S& out) {
    out.dp_bool = cJSON_IsTrue(json);
    return 0;
}

int from_value(const DP_SCHEMA_S&, const cJSON* json, OBJ_DP_VALUE_S& out) {
    out.dp_value = json->valueint;
    return 0;
}

int from_string(const DP_SCHEMA_S&, const cJSON* json, OBJ_DP_VALUE_S& out) {
    out.dp_str = json->valuestring;
    return 0;
}

int from_enum(const DP_SCHEMA_S& dp, const cJSON* json, OBJ_DP_VALUE_S& out) {
    const auto name = std::ranges::find(dp.names, std::string_view(json->valuestring));
    if (name == dp.names.end()) {
        PR_ERR("dp enum value[%s] invalid", uni_printable(json->valuestring).c_str());
        return OPRT_INVALID_PARM;
    }
    out.dp_enum = uint32_t(name - dp.names.begin());
    return 0;
}

// Reports print bitmaps signed, other senders unsigned: both are understood.
int from_bitmap(const DP_SCHEMA_S&, const cJSON* json, OBJ_DP_VALUE_S& out) {
    const double number = std::clamp(json->valuedouble, double(INT32_MIN), double(UINT32_MAX));
    out.dp_bitmap = uint32_t(int64_t(number));
    return 0;
}

int from_struct(const DP_SCHEMA_S& dp, const cJSON* json, OBJ_DP_VALUE_S& out) {
    return rori_dp_struct_serialize(dp.spec, json, out.dp_str);
}

int from_array(const DP_SCHEMA_S& dp, const cJSON* json, OBJ_DP_VALUE_S& out) {
    return rori_dp_array_serialize(dp.spec, json, out.dp_str);
}

// --- to JSON

int print_bool(const DP_SCHEMA_S&, const VIEW_S& value, DP_PRINT_E, std::string& out) {
    out += value.word ? "true" : "false";
    return 0;
}

int print_value(const DP_SCHEMA_S&, const VIEW_S& value, DP_PRINT_E, std::string& out) {
    dp_json_number(int32_t(value.word), out);
    return 0;
}

int print_string(const DP_SCHEMA_S&, const VIEW_S& value, DP_PRINT_E, std::string& out) {
    dp_json_text(value.bytes, out);
    return 0;
}

int print_enum(const DP_SCHEMA_S& dp, const VIEW_S& value, DP_PRINT_E, std::string& out) {
    if (value.word >= dp.names.size()) return DP_ENUM_RANGE;
    dp_json_text(dp.names[value.word], out);
    return 0;
}

int print_bitmap(const DP_SCHEMA_S&, const VIEW_S& value, DP_PRINT_E form, std::string& out) {
    dp_json_number(form == DP_PRINT_REPORT ? int64_t(int32_t(value.word)) : value.word, out);
    return 0;
}

int print_struct(const DP_SCHEMA_S& dp, const VIEW_S& value, DP_PRINT_E, std::string& out) {
    return rori_dp_struct_deserialize(dp.spec, value.bytes, out) == 0 ? 0 : OPRT_COM_ERROR;
}

int print_array(const DP_SCHEMA_S& dp, const VIEW_S& value, DP_PRINT_E, std::string& out) {
    return rori_dp_array_deserialize(dp.spec, value.bytes, out) == 0 ? 0 : OPRT_COM_ERROR;
}

// --- limits

bool check_bool(const DP_SCHEMA_S&, const OBJ_DP_VALUE_S& value) {
    if (value.dp_bool == 0 || value.dp_bool == 1) return true;
    PR_ERR("bool check err,val:%u", unsigned(value.dp_bool));
    return false;
}

bool check_value(const DP_SCHEMA_S& dp, const OBJ_DP_VALUE_S& value) {
    if (value.dp_value >= dp.min && value.dp_value <= dp.max) return true;
    PR_ERR("value check err:%d[%d,%d]", int(value.dp_value), int(dp.min), int(dp.max));
    return false;
}

bool check_string(const DP_SCHEMA_S& dp, const OBJ_DP_VALUE_S& value) {
    if (int64_t(value.dp_str.size()) <= dp.max_len) return true;
    PR_ERR("str check err %zu %d", value.dp_str.size(), int(dp.max_len));
    return false;
}

bool check_enum(const DP_SCHEMA_S& dp, const OBJ_DP_VALUE_S& value) {
    if (value.dp_enum < dp.names.size()) return true;
    PR_ERR("enum check err:%u %zu", unsigned(value.dp_enum), dp.names.size());
    return false;
}

bool check_nothing(const DP_SCHEMA_S&, const OBJ_DP_VALUE_S&) {
    return true;
}

// What the property types differ in, by DP_PROP_TP_E.
constexpr struct {
    cJSON_bool (*fits)(const cJSON* json);
    int (*from_json)(const DP_SCHEMA_S& dp, const cJSON* json, OBJ_DP_VALUE_S& out);
    int (*print)(const DP_SCHEMA_S& dp, const VIEW_S& value, DP_PRINT_E form, std::string& out);
    bool (*check)(const DP_SCHEMA_S& dp, const OBJ_DP_VALUE_S& value);
} TYPES[] = {
    {cJSON_IsBool, from_bool, print_bool, check_bool},
    {cJSON_IsNumber, from_value, print_value, check_value},
    {cJSON_IsString, from_string, print_string, check_string},
    {cJSON_IsString, from_enum, print_enum, check_enum},
    {cJSON_IsNumber, from_bitmap, print_bitmap, check_nothing},
    {cJSON_IsObject, from_struct, print_struct, check_nothing},
    {cJSON_IsArray, from_array, print_array, check_nothing},
};
static_assert(std::size(TYPES) == PROP_ARRAY + 1);

int print_member(const DP_SCHEMA_S& dp, const VIEW_S& value, DP_PRINT_E form, std::string& out) {
    const size_t before = out.size();
    out += '"';
    dp_json_number(dp.desc.id, out);
    out += "\":";
    const int ret = TYPES[dp.desc.prop_tp].print(dp, value, form, out);
    if (ret != 0) out.resize(before);
    return ret;
}

}  // namespace

uint8_t dp_id_parse(std::string_view name) {
    return number_of_text<uint8_t>(name).value_or(0);
}

bool dp_json_fits(DP_PROP_TP_E type, const cJSON* json) {
    return TYPES[type].fits(json);
}

int dp_value_from_json(const DP_SCHEMA_S& dp, const cJSON* json, OBJ_DP_S& out) {
    const DP_PROP_TP_E type = dp.desc.prop_tp;
    // A struct or an array of the wrong kind is the codec's to refuse.
    if (type != PROP_BOOL && type < PROP_STRUCT && !dp_json_fits(type, json)) {
        PR_ERR("dp %d: not a value of type %d", dp.desc.id, type);
        return OPRT_INVALID_PARM;
    }
    OBJ_DP_VALUE_S value;
    const int ret = TYPES[type].from_json(dp, json, value);
    if (ret != 0) return ret;
    out.dpid = dp.desc.id;
    out.type = type;
    out.value = std::move(value);
    return 0;
}

int dp_value_check(const DP_SCHEMA_S& dp, const OBJ_DP_S& value) {
    return TYPES[dp.desc.prop_tp].check(dp, value.value) ? 0 : OPRT_INVALID_PARM;
}

bool dp_value_equal(const DP_PROP_S& prop, const OBJ_DP_S& value) {
    return view_of(prop) == view_of(value.type, value.value);
}

bool dp_value_equal(const DP_PROP_S& a, const DP_PROP_S& b) {
    return view_of(a) == view_of(b);
}

void dp_value_store(const OBJ_DP_S& value, DP_PROP_S& prop) {
    const VIEW_S view = view_of(value.type, value.value);
    prop.prop_bitmap.value = view.word;
    prop.prop_str.value = view.bytes;
}

void dp_value_load(const DP_CNTL_S& dp, const DP_PROP_S& prop, OBJ_DP_S& out) {
    out.dpid = dp.dp_desc.id;
    out.type = dp.dp_desc.prop_tp;
    switch (out.type) {
        case PROP_BOOL:
            out.value.dp_bool = prop.prop_bool.value;
            break;
        case PROP_VALUE:
            out.value.dp_value = prop.prop_value.value;
            break;
        case PROP_ENUM:
            out.value.dp_enum = prop.prop_enum.value;
            break;
        case PROP_BITMAP:
            out.value.dp_bitmap = prop.prop_bitmap.value;
            break;
        default:
            out.value.dp_str = prop.prop_str.value;
            break;
    }
}

int dp_print_member(const DP_SCHEMA_S& dp, const OBJ_DP_S& value, DP_PRINT_E form,
                    std::string& out) {
    return print_member(dp, view_of(dp.desc.prop_tp, value.value), form, out);
}

int dp_print_member(const DP_SCHEMA_S& dp, const DP_PROP_S& prop, DP_PRINT_E form,
                    std::string& out) {
    return print_member(dp, view_of(prop), form, out);
}
