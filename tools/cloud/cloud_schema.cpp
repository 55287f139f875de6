#include "tools/cloud/cloud_schema.h"

#include <algorithm>
#include <charconv>

#include "runtime/uni_codec.h"
#include "tools/cloud/cloud_home.h"

namespace {

using VALUE = std::optional<std::string>;

std::string quoted(const std::string& word) {
    return json_text(JSON_PTR(cJSON_CreateString(word.c_str())));
}

std::string takes_bool(const CLOUD_DP_S&) {
    return "true or false";
}
VALUE read_bool(const CLOUD_DP_S&, const std::string& word) {
    return word == "true" || word == "false" ? VALUE(word) : std::nullopt;
}

std::string takes_number(const CLOUD_DP_S& dp) {
    return std::to_string(dp.least) + " to " + std::to_string(dp.most);
}
VALUE read_number(const CLOUD_DP_S& dp, const std::string& word) {
    int64_t number = 0;
    const char* end = word.data() + word.size();
    const auto read = std::from_chars(word.data(), end, number);
    if (read.ec != std::errc() || read.ptr != end || number < dp.least || number > dp.most)
        return {};
    return std::to_string(number);
}

std::string takes_name(const CLOUD_DP_S& dp) {
    std::string text;
    for (const std::string& name : dp.names) text += (text.empty() ? "one of " : ", ") + name;
    return text;
}
VALUE read_name(const CLOUD_DP_S& dp, const std::string& word) {
    return std::ranges::count(dp.names, word) ? VALUE(quoted(word)) : std::nullopt;
}

std::string takes_text(const CLOUD_DP_S& dp) {
    return "a text of up to " + std::to_string(dp.most) + " bytes";
}
VALUE read_text(const CLOUD_DP_S& dp, const std::string& word) {
    return std::ssize(word) <= dp.most ? VALUE(quoted(word)) : std::nullopt;
}

std::string takes_bytes(const CLOUD_DP_S&) {
    return "bytes in base64";
}
VALUE read_bytes(const CLOUD_DP_S&, const std::string& word) {
    std::vector<uint8_t> bytes;
    return uni_base64_decode(word, bytes) == 0 ? VALUE(quoted(word)) : std::nullopt;
}

std::string takes_json(const CLOUD_DP_S&) {
    return "JSON";
}
VALUE read_json(const CLOUD_DP_S&, const std::string& word) {
    return json_parse_whole(word) ? VALUE(word) : std::nullopt;
}

struct TYPE_S {
    std::string_view name;
    std::string (*takes)(const CLOUD_DP_S& dp);
    VALUE (*read)(const CLOUD_DP_S& dp, const std::string& word);
};
constexpr TYPE_S TYPES[] = {
    {"bool", takes_bool, read_bool},       {"value", takes_number, read_number},
    {"bitmap", takes_number, read_number}, {"enum", takes_name, read_name},
    {"string", takes_text, read_text},     {"raw", takes_bytes, read_bytes},
};
constexpr TYPE_S OTHER_TYPE = {"", takes_json, read_json};

const TYPE_S& type_of(const CLOUD_DP_S& dp) {
    const auto* row = std::ranges::find(TYPES, dp.type, &TYPE_S::name);
    return row == std::end(TYPES) ? OTHER_TYPE : *row;
}

CLOUD_DP_S read_entry(const cJSON* entry) {
    const cJSON* property = cJSON_GetObjectItem(entry, "property");
    const auto number = [&](const char* name) { return int64_t(json_number(property, name)); };
    CLOUD_DP_S dp;
    dp.type = json_string(entry, "type");
    if (dp.type.empty() || dp.type == "obj") dp.type = json_string(property, "type");
    dp.read_only = json_string(entry, "mode") == "ro";
    dp.is_event = json_string(entry, "trigger") == "direct";
    dp.least = number("min");
    dp.most = number(dp.type == "value" ? "max" : "maxlen");
    if (dp.type == "bitmap") dp.most = (int64_t{1} << std::clamp<int64_t>(dp.most, 0, 32)) - 1;
    const cJSON* name = nullptr;
    cJSON_ArrayForEach(name, cJSON_GetObjectItem(property, "range")) {
        if (cJSON_IsString(name)) dp.names.emplace_back(name->valuestring);
    }
    return dp;
}

}  // namespace

std::map<int, CLOUD_DP_S> cloud_schema_dps(const std::string& schema) {
    std::map<int, CLOUD_DP_S> dps;
    const JSON_PTR json(cJSON_Parse(schema.c_str()));
    const cJSON* entry = nullptr;
    cJSON_ArrayForEach(entry, json.get()) {
        const double id = json_number(entry, "id", atoi(json_string(entry, "id").c_str()));
        dps[int(id)] = read_entry(entry);
    }
    return dps;
}

bool cloud_dp_answers(const CLOUD_DP_S& dp, const std::string& sent, const std::string& reported) {
    constexpr int64_t STEPS = 254;
    if (dp.type == "bool" || dp.type == "enum" || dp.type == "bitmap") return sent == reported;
    if (dp.type != "value") return true;
    return std::abs(atoll(sent.c_str()) - atoll(reported.c_str())) <= (dp.most - dp.least) / STEPS;
}

std::string cloud_dp_takes(const CLOUD_DP_S& dp) {
    return type_of(dp).takes(dp);
}

std::optional<std::string> cloud_dp_json(const CLOUD_DP_S& dp, const std::string& word) {
    return type_of(dp).read(dp, word);
}
