// What wall panels ask of products: their standard DPs, their switches and their schemas.
//
// "products/PID.screen.json" says what a product is to a screen:
//
//   {"category":"dj","codes":{"1":"switch_led"},"switchDp":[1],"strategies":{"5":"CODE"}}
//
// Types, ranges and modes come from its schema. A DP with a strategy is of the type "Json".
#include <set>

#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_products.h"
#include "tools/cloud/cloud_screens.h"

namespace {

constexpr std::pair<std::string_view, const char*> TYPES[] = {
    {"bool", "Boolean"}, {"value", "Integer"}, {"string", "String"},
    {"enum", "Enum"},    {"bitmap", "Bitmap"},
};

// The two lists differ in the names of two members, and in the DPs that they leave out.
constexpr struct LIST_S {
    const char* name;
    const char* dp_code;
    const char* dp_type;
    std::string_view not_mode;
} LISTS[] = {
    {"functionSchemaList", "mainDpCode", "mainDpType", "ro"},
    {"statusSchemaList", "dpCode", "dpType", "wr"},
};

const char* type_of(const cJSON* property) {
    for (const auto& [own, standard] : TYPES)
        if (own == json_string(property, "type")) return standard;
    return "Raw";
}

std::string range_of(const cJSON* property) {
    const JSON_PTR range(property ? cJSON_Duplicate(property, true) : cJSON_CreateObject());
    cJSON_DeleteItemFromObject(range.get(), "type");
    if (cJSON_HasObjectItem(range.get(), "min") && !cJSON_HasObjectItem(range.get(), "step"))
        cJSON_AddNumberToObject(range.get(), "step", 1);
    return json_text(range);
}

// Null for a DP without a standard code.
cJSON* list_item(const LIST_S& list, const cJSON* dp, const cJSON* screen) {
    const std::string id = std::to_string(json_int(dp, "id"));
    const std::string code = json_string(cJSON_GetObjectItem(screen, "codes"), id.c_str());
    const std::string strategy = json_string(cJSON_GetObjectItem(screen, "strategies"), id.c_str());
    if (code.empty() || json_string(dp, "mode") == list.not_mode) return nullptr;
    const cJSON* property = cJSON_GetObjectItem(dp, "property");
    cJSON* item = cJSON_CreateObject();
    cJSON_AddStringToObject(item, "standardCode", code.c_str());
    cJSON_AddStringToObject(item, "standardType", strategy.empty() ? type_of(property) : "Json");
    cJSON_AddStringToObject(item, list.dp_code, code.c_str());
    cJSON_AddStringToObject(item, list.dp_type, type_of(property));
    cJSON_AddStringToObject(item, "valueRange",
                            strategy.empty() ? range_of(property).c_str() : "{}");
    cJSON_AddStringToObject(item, "strategyCode", strategy.c_str());
    cJSON_AddStringToObject(item, "strategyValue", "");
    json_add(cJSON_AddObjectToObject(item, "relationDpIdMaps"), code.c_str(), id);
    return item;
}

CLOUD_ANSWER_S configurations(const std::string& dir, const auto& pids) {
    const JSON_PTR products(cJSON_CreateArray());
    for (const std::string& pid : pids) {
        const JSON_PTR screen = cloud_screen_file(dir, pid);
        const JSON_PTR schema = json_parse_whole(cloud_schema(dir, pid));
        const std::string category = json_string(screen.get(), "category");
        cJSON* product = cJSON_CreateObject();
        cJSON_AddItemToArray(products.get(), product);
        cJSON_AddStringToObject(product, "productId", pid.c_str());
        cJSON_AddStringToObject(product, "category", category.empty() ? "other" : category.c_str());
        for (const LIST_S& list : LISTS) {
            cJSON* items = cJSON_AddArrayToObject(product, list.name);
            const cJSON* dp = nullptr;
            cJSON_ArrayForEach(dp, schema)
                cJSON_AddItemToArray(items, list_item(list, dp, screen.get()));
        }
    }
    return cloud_result(products);
}

std::vector<std::string> asked(const CLOUD_CALL_S& call, const char* member) {
    return json_strings(cJSON_GetObjectItem(call.body, member));
}

CLOUD_ANSWER_S on_all(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& asker, const CLOUD_CALL_S& call) {
    std::set<std::string> pids;
    for (const CLOUD_SHOWN_S& shown : cloud_shown(home, asker.home)) pids.insert(shown.device->pid);
    return configurations(call.dir, pids);
}

CLOUD_ANSWER_S on_some(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    return configurations(call.dir, asked(call, "productIds"));
}

CLOUD_ANSWER_S on_schemas(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const JSON_PTR schemas(cJSON_CreateObject());
    for (const std::string& pid : asked(call, "productIds"))
        json_add(schemas.get(), pid.c_str(), cloud_schema(call.dir, pid));
    return cloud_result(schemas);
}

CLOUD_ANSWER_S on_info(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const JSON_PTR infos(cJSON_CreateObject());
    for (const std::string& pid : asked(call, "pids")) {
        cJSON* info = cJSON_AddObjectToObject(infos.get(), pid.c_str());
        const JSON_PTR screen = cloud_screen_file(call.dir, pid);
        if (const cJSON* switches = cJSON_GetObjectItem(screen.get(), "switchDp"))
            json_add(cJSON_AddObjectToObject(info, "shortcut"), "switchDp", json_text(switches));
    }
    return cloud_result(infos);
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.screen.standard.config.all", on_all},
    {"rori.device.screen.prod.standard.config.list", on_some},
    {"rori.device.screen.product.schema.config", on_schemas},
    {"rori.device.linux.product.get", on_info},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_SCREEN_PRODUCTS = {.apis = APIS};

JSON_PTR cloud_screen_file(const std::string& dir, const std::string& pid) {
    std::string text =
        cloud_is_name(pid) ? cloud_read_file(dir + "/products/" + pid + ".screen.json") : "";
    if (text.empty()) text = cloud_product_screen(pid);
    return json_parse_whole(text);
}
