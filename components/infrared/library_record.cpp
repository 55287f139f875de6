#include "infrared/library_record.h"

#include <algorithm>
#include <span>
#include <utility>

#include "gw_cntl/dp_types.h"
#include "runtime/tal_log.h"

namespace {

constexpr const char* LANGUAGES[] = {
    "zh", "zh_tw", "en", "de",    "it",         "es",    "fr",    "ja", "ko", "pt",
    "th", "ru",    "el", "pl",    "id",         "ms",    "ar",    "nl", "hu", "vi",
    "no", "da",    "fi", "sv",    "ro",         "hi",    "uk",    "ug", "mn", "tl",
    "lo", "fa",    "la", "en_GB", "zh_Hant_HK", "pt_BR", "es_419"};

struct STD_KEY_S {
    int id;
    const char* name;
};
constexpr STD_KEY_S AIR_KEYS[] = {
    {1, "power"},
    {3, "temperature_up"},
    {4, "temperature_down"},
    {5, "wind_speed"},
    {6, "ud_wind_mode_swing"},
    {8, "strong"},
    {12, "heat"},
    {22, "sleep"},
    {23, "timing"},
};
constexpr STD_KEY_S FAN_KEYS[] = {
    {1, "power"},    {2, "mode"},         {23, "timing"},       {31, "anion_ac"},
    {9362, "swing"}, {9367, "fan_speed"}, {9372, "swing_mode"},
};
constexpr STD_KEY_S TV_KEYS[] = {
    {1, "power"},
    {45, "menu"},
    {50, "volume_up"},
    {51, "volume_down"},
    {43, "channel_up"},
    {44, "channel_down"},
    {46, "navigate_up"},
    {47, "navigate_down"},
    {48, "navigate_left"},
    {49, "navigate_right"},
    {136, "homepage"},
    {56, "0"},
    {61, "1"},
    {66, "2"},
    {71, "3"},
    {76, "4"},
    {81, "5"},
    {86, "6"},
    {91, "7"},
    {96, "8"},
    {101, "9"},
    {10195, "-/--"},
    {1000001, "."},
};
constexpr STD_KEY_S LIGHT_KEYS[] = {
    {1, "power"},          {5907, "power_on"},     {5912, "power_off"},
    {1980, "cold"},        {1981, "warm"},         {2207, "brightness-"},
    {2202, "brightness+"}, {318, "chang_ye_deng"}, {297, "quan_deng"},
};
constexpr struct CATEGORY_S {
    std::string_view name;
    std::span<const STD_KEY_S> keys;
} CATEGORIES[] = {
    {IR_SINGLE_AIR, AIR_KEYS},   {"ir_fan", FAN_KEYS}, {"ir_tv", TV_KEYS},
    {"ir_network_box", TV_KEYS}, {"ir_stb", TV_KEYS},  {"ir_lighting", LIGHT_KEYS},
};

std::string standard_name(const TY_IR_LIB_KEY_S& key, std::string_view category) {
    const auto* row = std::ranges::find(CATEGORIES, category, &CATEGORY_S::name);
    if (key.learned || row == std::end(CATEGORIES)) return key.key;
    const auto found = std::ranges::find(row->keys, key.keyId, &STD_KEY_S::id);
    return found == row->keys.end() ? key.key : found->name;
}

// The cloud writes such a member as a number in one answer and as a bool in another.
std::optional<bool> flag_of(const cJSON* object, const char* member) {
    const cJSON* item = cJSON_GetObjectItem(object, member);
    if (cJSON_IsNumber(item)) return item->valueint != 0;
    return cJSON_IsBool(item) ? std::optional<bool>(cJSON_IsTrue(item)) : std::nullopt;
}

TY_IR_LIB_BASE_S read_base(const cJSON* json) {
    TY_IR_LIB_BASE_S base;
    base.head = json_string(json, "head");
    base.issueType = json_int(json, "issueType", base.issueType);
    base.singleAir = flag_of(json, "singleAir").value_or(false);
    base.sendTwoTimes = flag_of(json, "sendTwoTimes").value_or(false);
    base.codeDataType = json_int(json, "codeDataType", base.codeDataType);
    base.latestUpdateTime = json_number(json, "latestUpdateTime");
    return base;
}

void read_names(const cJSON* names, TY_IR_LIB_KEY_S& key) {
    if (!cJSON_IsObject(names)) return;
    for (const cJSON* item = names->child; item; item = item->next)
        if (cJSON_IsString(item) && std::ranges::count(LANGUAGES, std::string_view(item->string)))
            key.names[item->string] = item->valuestring;
}

}  // namespace

bool ir_is_sound_id(std::string_view id) {
    constexpr std::string_view ALLOWED =
        "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_";
    return !id.empty() && id.size() <= DEV_ID_LEN && id.find_first_not_of(ALLOWED) == id.npos;
}

const std::string* TY_IR_LIB_KEY_S::name_in(std::string_view lang) const {
    if (names.empty()) return &key;
    const auto it = names.find(lang);
    return it == names.end() ? nullptr : &it->second;
}

const TY_IR_LIB_KEY_S* IR_LIBRARY_S::find(std::string_view name) const {
    const auto it = by_name.find(name);
    return it == by_name.end() ? nullptr : &keys[it->second];
}

std::optional<TY_IR_LIB_KEY_S> ir_library_key_read(const cJSON* item) {
    const std::optional<bool> learned = flag_of(item, "weatherStudy");
    if (!learned || !cJSON_IsString(cJSON_GetObjectItem(item, "compressPulse"))) return {};
    TY_IR_LIB_KEY_S key;
    key.key = json_string(item, "key");
    key.keyId = json_int(item, "keyId");
    key.sendNum = json_int(item, "sendNum", key.sendNum);
    key.frequency = json_int(item, "frequency", key.frequency);
    key.code = json_string(item, "compressPulse");
    key.learned = *learned;
    return key;
}

std::shared_ptr<IR_LIBRARY_S> ir_library_read(const cJSON* json, std::string_view category) {
    const cJSON* list = cJSON_GetObjectItem(json, "keyCodeList");
    if (!cJSON_IsArray(list)) {
        PR_ERR("parse pCmd error");
        return nullptr;
    }
    const auto library = std::make_shared<IR_LIBRARY_S>();
    library->base = read_base(json);
    // The device gets that category only once this is read.
    if (library->base.singleAir) category = IR_SINGLE_AIR;

    for (const cJSON* item = list->child; item; item = item->next) {
        std::optional<TY_IR_LIB_KEY_S> key = ir_library_key_read(item);
        if (key) key->name = standard_name(*key, category);
        if (!key || key->name.empty() || !cJSON_IsNumber(cJSON_GetObjectItem(item, "keyId"))) {
            PR_ERR("cJSON is parse error.");
            return nullptr;
        }
        if (key->key.empty()) key->key = key->name;
        read_names(cJSON_GetObjectItem(item, "keyName"), *key);
        library->by_name.emplace(key->name, library->keys.size());
        if (const auto state = air_key_parse(key->name))
            library->state_keys.push_back({*state, key->name});
        library->keys.push_back(std::move(*key));
    }
    air_keys_sort(library->state_keys);
    library->toggles = std::vector<std::atomic<uint32_t>>(library->keys.size());
    return library;
}

void ir_library_add_names(IR_LIBRARY_S& library, const cJSON* answer, const std::string& lang) {
    std::map<std::pair<int, std::string>, std::string> names;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, cJSON_GetObjectItem(answer, "keyCodeList"))
        names[{json_int(item, "keyId"), json_string(item, "key")}] = json_string(item, "keyName");
    for (TY_IR_LIB_KEY_S& key : library.keys) {
        auto it = names.find({key.keyId, key.key});
        if (it == names.end()) it = names.find({key.keyId, ""});
        key.names[lang] = it == names.end() || it->second.empty() ? key.key : it->second;
    }
}

std::string ir_library_print(const IR_LIBRARY_S& library) {
    const TY_IR_LIB_BASE_S& base = library.base;
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "head", base.head.c_str());
    cJSON_AddNumberToObject(json.get(), "issueType", base.issueType);
    cJSON_AddNumberToObject(json.get(), "singleAir", base.singleAir);
    cJSON_AddNumberToObject(json.get(), "codeDataType", base.codeDataType);
    cJSON_AddBoolToObject(json.get(), "sendTwoTimes", base.sendTwoTimes);
    cJSON_AddNumberToObject(json.get(), "latestUpdateTime", base.latestUpdateTime);
    cJSON* list = cJSON_AddArrayToObject(json.get(), "keyCodeList");
    for (const TY_IR_LIB_KEY_S& key : library.keys) {
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(list, item);
        cJSON_AddStringToObject(item, "key", key.key.c_str());
        cJSON_AddNumberToObject(item, "keyId", key.keyId);
        cJSON_AddStringToObject(item, "compressPulse", key.code.c_str());
        cJSON* names = cJSON_AddObjectToObject(item, "keyName");
        for (const auto& [lang, name] : key.names)
            cJSON_AddStringToObject(names, lang.c_str(), name.c_str());
        cJSON_AddNumberToObject(item, "sendNum", key.sendNum);
        cJSON_AddNumberToObject(item, "frequency", key.frequency);
        cJSON_AddNumberToObject(item, "weatherStudy", key.learned);
    }
    return json_text(json);
}
