#include "smart_frame/dp_codec.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_json.h"

namespace {

constexpr uint64_t MAX_SIZE = 1024 * 1024;
constexpr uint32_t WORD_SIZE = 4;
constexpr int CODEC_FAILED = -1;

std::atomic<bool> installed = false;

int missing(const char* what) {
    PR_ERR("%s null", what);
    return OPRT_INVALID_PARM;
}

// --- schema

int read_type(const cJSON* type_spec, DP_SPEC_S& spec);
int read_members(const cJSON* properties, DP_SPEC_S& spec);

int set_size(uint64_t size, DP_SPEC_S& spec) {
    if (size > MAX_SIZE) {
        PR_ERR("struct or array of %llu bytes", static_cast<unsigned long long>(size));
        return OPRT_INVALID_PARM;
    }
    spec.size = uint32_t(size);
    return 0;
}

// A positive length of the schema; 0 when there is none.
uint32_t length_of(const cJSON* type_spec, const char* key) {
    const cJSON* length = cJSON_GetObjectItem(type_spec, key);
    return cJSON_IsNumber(length) && length->valueint > 0 ? uint32_t(length->valueint) : 0;
}

int read_bool(const cJSON*, DP_SPEC_S& spec) {
    return set_size(WORD_SIZE, spec);
}

int read_value(const cJSON* type_spec, DP_SPEC_S& spec) {
    const cJSON* min = cJSON_GetObjectItem(type_spec, "min");
    const cJSON* max = cJSON_GetObjectItem(type_spec, "max");
    spec.has_range = cJSON_IsNumber(min) && cJSON_IsNumber(max);
    if (spec.has_range) {
        spec.min = min->valueint;
        spec.max = max->valueint;
    }
    return set_size(WORD_SIZE, spec);
}

int read_string(const cJSON* type_spec, DP_SPEC_S& spec) {
    const uint32_t max_len = length_of(type_spec, "maxlen");
    if (max_len == 0) {
        PR_ERR("str has no key maxlen");
        return OPRT_INVALID_PARM;
    }
    return set_size(max_len, spec);
}

int read_enum(const cJSON* type_spec, DP_SPEC_S& spec) {
    const cJSON* name = nullptr;
    cJSON_ArrayForEach(name, cJSON_GetObjectItem(type_spec, "range")) {
        if (!cJSON_IsString(name)) return missing("range");
        spec.names.emplace_back(name->valuestring);
    }
    return set_size(WORD_SIZE, spec);
}

int read_bitmap(const cJSON* type_spec, DP_SPEC_S& spec) {
    if (!cJSON_GetObjectItem(type_spec, "maxlen")) {
        PR_ERR("bitmap has no key maxlen");
        return OPRT_INVALID_PARM;
    }
    return set_size(WORD_SIZE, spec);
}

int read_struct(const cJSON* type_spec, DP_SPEC_S& spec) {
    return read_members(cJSON_GetObjectItem(type_spec, "properties"), spec);
}

int read_array(const cJSON* type_spec, DP_SPEC_S& spec) {
    spec.max_size = length_of(type_spec, "maxSize");
    if (spec.max_size == 0) return missing("maxsize");

    DP_MEMBER_S element;
    const int ret = read_type(cJSON_GetObjectItem(type_spec, "elementTypeSpec"), element.spec);
    if (ret != 0) return ret;
    if (element.spec.type == PROP_ARRAY || element.spec.size == 0) {
        PR_ERR("array type invaild %d", element.spec.type);
        return OPRT_INVALID_PARM;
    }
    const uint64_t size = uint64_t(spec.max_size) * element.spec.size;
    spec.members.push_back(std::move(element));
    return set_size(size, spec);
}

constexpr struct {
    std::string_view name;
    DP_PROP_TP_E type;
    int (*read)(const cJSON* type_spec, DP_SPEC_S& spec);
} TYPES[] = {
    {"bool", PROP_BOOL, read_bool},       {"value", PROP_VALUE, read_value},
    {"string", PROP_STR, read_string},    {"enum", PROP_ENUM, read_enum},
    {"bitmap", PROP_BITMAP, read_bitmap}, {"struct", PROP_STRUCT, read_struct},
    {"array", PROP_ARRAY, read_array},
};

int read_type(const cJSON* type_spec, DP_SPEC_S& spec) {
    const cJSON* type = cJSON_GetObjectItem(type_spec, "type");
    if (!cJSON_IsString(type)) return missing("typeSpec");
    for (const auto& known : TYPES) {
        if (known.name != type->valuestring) continue;
        spec.type = known.type;
        return known.read(type_spec, spec);
    }
    PR_ERR("struct type invalid %s", type->valuestring);
    return OPRT_INVALID_PARM;
}

// The ids, 1 to n, give the members their places.
int read_members(const cJSON* properties, DP_SPEC_S& spec) {
    if (!cJSON_IsObject(properties)) return missing("properties");
    const int num = cJSON_GetArraySize(properties);
    PR_DEBUG("struct dp num: %d", num);
    spec.members.resize(num);
    std::vector<bool> taken(num);

    uint64_t size = 0;
    const cJSON* property = nullptr;
    cJSON_ArrayForEach(property, properties) {
        const cJSON* id = cJSON_GetObjectItem(property, "id");
        if (!cJSON_IsNumber(id)) return missing("id");
        if (id->valueint < 1 || id->valueint > num) {
            PR_ERR("cloud num err %d, %d", id->valueint, num);
            return OPRT_INVALID_PARM;
        }
        const size_t place = id->valueint - 1;
        if (taken[place]) {
            PR_ERR("two members with id %d", id->valueint);
            return OPRT_INVALID_PARM;
        }
        taken[place] = true;
        DP_MEMBER_S& member = spec.members[place];
        member.name = property->string;
        const int ret = read_type(cJSON_GetObjectItem(property, "typeSpec"), member.spec);
        if (ret != 0) return ret;
        size += member.spec.size;
    }
    PR_DEBUG("struct len:%llu", static_cast<unsigned long long>(size));
    return set_size(size, spec);
}

// --- JSON to bytes

void put_word(uint32_t word, char* at) {
    std::ranges::copy(ByteWriter().le32(word).view(), at);
}

int write_any(const DP_SPEC_S& spec, const cJSON* json, char* at);

int write_bool(const DP_SPEC_S&, const cJSON* json, char* at) {
    const double value = cJSON_IsNumber(json) ? json->valuedouble : cJSON_IsTrue(json);
    if (!(cJSON_IsNumber(json) || cJSON_IsBool(json)) || (value != 0 && value != 1)) {
        PR_ERR("bool value invaild %d", json->valueint);
        return OPRT_INVALID_PARM;
    }
    put_word(uint32_t(value), at);
    return 0;
}

int write_value(const DP_SPEC_S& spec, const cJSON* json, char* at) {
    if (!spec.has_range) {
        PR_ERR("value min or max not exist");
        return OPRT_INVALID_PARM;
    }
    if (!cJSON_IsNumber(json) || json->valuedouble < spec.min || json->valuedouble > spec.max) {
        PR_ERR("value %d not suit to min %d or max %d", json->valueint, int(spec.min),
               int(spec.max));
        return OPRT_INVALID_PARM;
    }
    put_word(uint32_t(json->valueint), at);
    return 0;
}

int write_string(const DP_SPEC_S& spec, const cJSON* json, char* at) {
    const size_t length = cJSON_IsString(json) ? strlen(json->valuestring) : SIZE_MAX;
    if (length > spec.size) {
        PR_ERR("ctrl str len err %s,%u",
               cJSON_IsString(json) ? std::to_string(length).c_str() : "NULL", unsigned(spec.size));
        return OPRT_INVALID_PARM;
    }
    memcpy(at, json->valuestring, length);
    return 0;
}

int write_enum(const DP_SPEC_S& spec, const cJSON* json, char* at) {
    if (spec.names.empty()) {
        PR_ERR("enum range not exist");
        return OPRT_INVALID_PARM;
    }
    const std::string_view name = cJSON_IsString(json) ? json->valuestring : "";
    const auto found = std::ranges::find(spec.names, name);
    if (!cJSON_IsString(json) || found == spec.names.end()) {
        PR_ERR("enum value invaild :%zu, %s", spec.names.size(), uni_printable(name).c_str());
        return OPRT_INVALID_PARM;
    }
    put_word(uint32_t(found - spec.names.begin()), at);
    return 0;
}

int write_bitmap(const DP_SPEC_S&, const cJSON* json, char* at) {
    if (!cJSON_IsNumber(json) || json->valuedouble < 0 || json->valuedouble > UINT32_MAX) {
        PR_ERR("bitmap value invaild %d", json->valueint);
        return OPRT_INVALID_PARM;
    }
    put_word(uint32_t(json->valuedouble), at);
    return 0;
}

int write_struct(const DP_SPEC_S& spec, const cJSON* json, char* at) {
    const int given = cJSON_IsObject(json) ? cJSON_GetArraySize(json) : 0;
    bool complete = cJSON_IsObject(json) && size_t(given) == spec.members.size();
    for (const DP_MEMBER_S& member : spec.members) {
        if (!complete) break;
        const cJSON* value = cJSON_GetObjectItemCaseSensitive(json, member.name.c_str());
        complete = value != nullptr;
        if (!complete) break;
        const int ret = write_any(member.spec, value, at);
        if (ret != 0) return ret;
        at += member.spec.size;
    }
    if (complete) return 0;
    PR_ERR("struct not complete, struct dp num: %zu,%d", spec.members.size(), given);
    return OPRT_INVALID_PARM;
}

int write_array(const DP_SPEC_S& spec, const cJSON* json, char* at) {
    const int given = cJSON_GetArraySize(json);
    if (!cJSON_IsArray(json) || uint32_t(given) > spec.max_size) {
        PR_ERR("array size invaild %d, %u", given, unsigned(spec.max_size));
        return CODEC_FAILED;
    }
    const DP_SPEC_S& element = spec.members.front().spec;
    const cJSON* value = nullptr;
    cJSON_ArrayForEach(value, json) {
        const int ret = write_any(element, value, at);
        if (ret != 0) return ret;
        at += element.size;
    }
    return 0;
}

// --- bytes to JSON

uint32_t get_word(const char* at) {
    return ByteReader(std::string_view(at, WORD_SIZE)).le32();
}

int print_any(const DP_SPEC_S& spec, const char* at, std::string& json);

int print_bool(const DP_SPEC_S&, const char* at, std::string& json) {
    const uint32_t value = get_word(at);
    if (value > 1) {
        PR_ERR("bool value invaild %d", int(value));
        return OPRT_INVALID_PARM;
    }
    json += value ? '1' : '0';
    return 0;
}

int print_value(const DP_SPEC_S& spec, const char* at, std::string& json) {
    const int32_t value = int32_t(get_word(at));
    if (!spec.has_range) {
        PR_ERR("value min or max not exist");
        return OPRT_INVALID_PARM;
    }
    if (value < spec.min || value > spec.max) {
        PR_ERR("value %d not suit to min %d or max %d", int(value), int(spec.min), int(spec.max));
        return OPRT_INVALID_PARM;
    }
    dp_json_number(value, json);
    return 0;
}

int print_string(const DP_SPEC_S& spec, const char* at, std::string& json) {
    dp_json_text({at, strnlen(at, spec.size)}, json);
    return 0;
}

int print_enum(const DP_SPEC_S& spec, const char* at, std::string& json) {
    const uint32_t index = get_word(at);
    if (spec.names.empty()) {
        PR_ERR("enum range not exist");
        return OPRT_INVALID_PARM;
    }
    if (index >= spec.names.size()) {
        PR_ERR("enum value err %d,%zu", int(index), spec.names.size());
        return OPRT_INVALID_PARM;
    }
    dp_json_text(spec.names[index], json);
    return 0;
}

int print_bitmap(const DP_SPEC_S&, const char* at, std::string& json) {
    dp_json_number(get_word(at), json);
    return 0;
}

int print_struct(const DP_SPEC_S& spec, const char* at, std::string& json) {
    json += '{';
    for (const DP_MEMBER_S& member : spec.members) {
        if (&member != &spec.members.front()) json += ',';
        dp_json_text(member.name, json);
        json += ':';
        const int ret = print_any(member.spec, at, json);
        if (ret != 0) return ret;
        at += member.spec.size;
    }
    json += '}';
    return 0;
}

int print_elements(const DP_SPEC_S& spec, std::string_view data, std::string& json) {
    const DP_SPEC_S& element = spec.members.front().spec;
    const size_t num = data.size() / element.size;
    if (num > spec.max_size) {
        PR_ERR("array size invaild %zu, %u", num, unsigned(spec.max_size));
        return CODEC_FAILED;
    }
    json += '[';
    for (size_t i = 0; i < num; ++i) {
        if (i != 0) json += ',';
        const int ret = print_any(element, data.data() + i * element.size, json);
        if (ret != 0) return ret;
    }
    json += ']';
    return 0;
}

int print_array(const DP_SPEC_S& spec, const char* at, std::string& json) {
    return print_elements(spec, {at, spec.size}, json);
}

// Both directions of each type, by DP_PROP_TP_E. Callers give `write` a zeroed
// room of the type's size, and `print` that many bytes.
constexpr struct {
    int (*write)(const DP_SPEC_S& spec, const cJSON* json, char* at);
    int (*print)(const DP_SPEC_S& spec, const char* at, std::string& json);
} CODECS[] = {
    {write_bool, print_bool},   {write_value, print_value},   {write_string, print_string},
    {write_enum, print_enum},   {write_bitmap, print_bitmap}, {write_struct, print_struct},
    {write_array, print_array},
};
static_assert(std::size(CODECS) == PROP_ARRAY + 1);

int write_any(const DP_SPEC_S& spec, const cJSON* json, char* at) {
    return CODECS[spec.type].write(spec, json, at);
}

int print_any(const DP_SPEC_S& spec, const char* at, std::string& json) {
    return CODECS[spec.type].print(spec, at, json);
}

int parse_property(const cJSON* property, DP_PROP_TP_E type, DP_SPEC_S& spec) {
    if (!installed) return OPRT_NOT_SUPPORTED;
    DP_SPEC_S parsed;
    parsed.type = type;
    const int ret =
        type == PROP_STRUCT ? read_struct(property, parsed) : read_array(property, parsed);
    if (ret == 0) spec = std::move(parsed);
    return ret;
}

}  // namespace

int rori_dp_codec_init() {
    installed = true;
    return 0;
}

int rori_dp_struct_prop_parse(const cJSON* property, DP_SPEC_S& spec) {
    return parse_property(property, PROP_STRUCT, spec);
}

int rori_dp_array_prop_parse(const cJSON* property, DP_SPEC_S& spec) {
    return parse_property(property, PROP_ARRAY, spec);
}

int rori_dp_struct_serialize(const DP_SPEC_S& spec, const cJSON* json, std::string& data) {
    std::string bytes(spec.size, '\0');
    const int ret = write_struct(spec, json, bytes.data());
    if (ret == 0) data = std::move(bytes);
    return ret;
}

int rori_dp_array_serialize(const DP_SPEC_S& spec, const cJSON* json, std::string& data) {
    const int num = cJSON_GetArraySize(json);
    if (!cJSON_IsArray(json) || uint32_t(num) > spec.max_size) {
        PR_ERR("ctrl array num %d large than max %u", num, unsigned(spec.max_size));
        return OPRT_INVALID_PARM;
    }
    std::string bytes(size_t(num) * spec.members.front().spec.size, '\0');
    const int ret = write_array(spec, json, bytes.data());
    if (ret == 0) data = std::move(bytes);
    return ret;
}

int rori_dp_struct_deserialize(const DP_SPEC_S& spec, std::string_view data, std::string& json) {
    if (data.size() != spec.size) {
        PR_ERR("rept len err, serialize len %zu, prop len %u", data.size(), unsigned(spec.size));
        return OPRT_INVALID_PARM;
    }
    const size_t before = json.size();
    const int ret = print_struct(spec, data.data(), json);
    if (ret != 0) json.resize(before);
    return ret;
}

int rori_dp_array_deserialize(const DP_SPEC_S& spec, std::string_view data, std::string& json) {
    const size_t before = json.size();
    const int ret = print_elements(spec, data, json);
    if (ret != 0) json.resize(before);
    return ret;
}

bool rori_dp_is_basic_type(std::string_view type) {
    const auto* known = std::ranges::find(TYPES, type, [](const auto& row) { return row.name; });
    return known != std::end(TYPES) && known->type < PROP_STRUCT;
}

uint32_t rori_dp_basic_size(const cJSON* type_spec) {
    DP_SPEC_S spec;
    return read_type(type_spec, spec) == 0 && spec.type < PROP_STRUCT ? spec.size : 0;
}

int rori_dp_struct_size(const cJSON* properties, uint32_t& size) {
    DP_SPEC_S spec;
    const int ret = read_members(properties, spec);
    if (ret == 0) size = spec.size;
    return ret;
}

int rori_dp_array_elem_size(const cJSON* array_schema, uint32_t& size) {
    DP_SPEC_S spec;
    const int ret = read_array(array_schema, spec);
    if (ret == 0) size = spec.members.front().spec.size;
    return ret;
}
