/*
 * Builds JSON texts in the cloud's format from short rows and feeds them to the real mirror, so
 * tests need no cloud. The storage, events, strategies and lanes start first, then a product goes
 * in, then devices of it, then their values, as each step looks up what the one before it stored.
 * Reports enter through the receiving code, while commands end in a send function defined here,
 * which hands them to a hook of the test. A failed set-up step aborts the process.
 */
#include "components/svc_ctrl_center/small_mirror.h"

#include <cstdlib>
#include <set>

#include "panel_svc/rori_base_event.h"
#include "runtime/json_find.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/dp_strategy.h"
#include "svc_ctrl_center/mirror/schemas.h"
#include "svc_ctrl_center/mirror/store.h"
#include "svc_ctrl_center/traffic/receive.h"
#include "svc_ctrl_center/traffic/send.h"
#include "tests/eventually.h"

namespace {

void must(int ret) {
    if (ret != 0) abort();
}

// It has the members of a function and of a status.
std::string item_of(const SMALL_DP_S& dp) {
    const std::string own = "dp" + std::to_string(dp.id);
    const JSON_PTR item(cJSON_CreateObject());
    // A row with a strategy has the standard type "Json" whatever its own type: colour_data_v2
    // gets standardType "Json" but dpType "String".
    const std::pair<const char*, std::string> members[] = {
        {"standardCode", dp.code}, {"standardType", dp.strategy.empty() ? dp.type : "Json"},
        {"mainDpCode", own},       {"dpCode", own},
        {"mainDpType", dp.type},   {"dpType", dp.type},
        {"valueRange", dp.range},  {"strategyCode", dp.strategy},
        {"strategyValue", ""},
    };
    for (const auto& [name, text] : members)
        cJSON_AddStringToObject(item.get(), name, text.c_str());
    cJSON_AddNumberToObject(cJSON_AddObjectToObject(item.get(), "relationDpIdMaps"), own.c_str(),
                            dp.id);
    return json_text(item);
}

std::string schema_of(const SMALL_DP_S& dp) {
    // A type outside these four and "Raw" makes at() throw.
    const std::map<std::string, std::string> types = {
        {"Boolean", "bool"}, {"Integer", "value"}, {"String", "string"}, {"Enum", "enum"}};
    // The mode's string stays open here, and both endings below begin with its closing quote.
    const std::string head = R"({"id":)" + std::to_string(dp.id) + R"(,"mode":")" + dp.mode;
    if (dp.type == "Raw") return head + R"(","type":"raw"})";
    // The range loses its opening brace, so its members go on inside "property" and its own
    // closing brace ends that object. It must therefore be an object with at least one member.
    return head + R"(","type":"obj","property":{"type":")" + types.at(dp.type) + "\"," +
           dp.range.substr(1) + "}";
}

}  // namespace

void mirror_start(const std::string& dir) {
    must(rcd_db_init(dir));
    must(rori_base_event_init());
    must(rori_strategy_code_convert_init());
    must(ctrl_lanes_init());
    must(rori_ctrl_storage_init());
}

void mirror_product(const std::string& pid, const std::string& category,
                    const std::vector<SMALL_DP_S>& dps, bool with_schema) {
    std::vector<std::string> functions, statuses, schema;
    std::set<int> ids;
    for (const SMALL_DP_S& dp : dps) {
        // An "rw" row lands in both lists, "ro" only in the statuses and "wr" only in the
        // functions.
        if (dp.mode != "ro") functions.push_back(item_of(dp));
        if (dp.mode != "wr") statuses.push_back(item_of(dp));
        // Only the first row of an id gives the schema, so that rows sharing a DP don't define it
        // twice.
        if (ids.insert(dp.id).second) schema.push_back(schema_of(dp));
    }
    const std::string item = R"({"productId":")" + pid + R"(","category":")" + category +
                             R"(","functionSchemaList":[)" + uni_join(functions, ',') +
                             R"(],"statusSchemaList":[)" + uni_join(statuses, ',') + "]}";
    must(rori_ctrl_prod_std_add(ctrl_parse(item).get()));
    if (with_schema)
        must(__parse_single_schema(pid, ctrl_parse("[" + uni_join(schema, ',') + "]").get()));
}

void mirror_lamp_product() {
    mirror_product("lamp", "dj",
                   {{1, "switch_led"},
                    {3, "bright_value_v2", "Integer"},
                    {5, "colour_data_v2", "String", "rw", "dj_v2_color_alg"},
                    {6, "scene_data_v2", "String", "rw", "dj_v2_scene_alg"},
                    {7, "music", "Raw"},
                    {8, "power", "Integer", "ro"},
                    {9, "blink", "Enum", "wr"}});
}

void mirror_device(const std::string& id, const std::string& pid) {
    ctrl_dev_put(id, pid, [&](RORI_DEV_DATA_S& dev) {
        dev.name = "Name of " + id;
        // The device is its own communication node, not one behind a gateway.
        dev.communicate = id;
        dev.show_stat = TY_CTRL_SHOW_SHOWN;
    });
}

void mirror_values(const std::string& id, const std::string& dps) {
    const JSON_PTR values = ctrl_parse(dps);
    must(rori_ctrl_dev_update(id, [&](RORI_DEV_DATA_S& dev) {
        for (const cJSON* item = values->child; item; item = item->next) {
            // The keys are DP ids as text, and each must be a DP that the device has, since the
            // result is used unchecked.
            TY_CTRL_DEV_DP_S& dp = *dev.find_dp(atoi(item->string));
            must(rori_ctrl_dp_value_set(dp.type, dp.value, item));
            dp.valid = true;
        }
    }));
}

void mirror_report(const std::string& id, const std::string& dps) {
    must(rori_ctrl_recv_cmd(
        {.type = CTRL_CHANNEL_CLOUD, .id = id, .cmd_js = ctrl_parse(R"({"dps":)" + dps + "}")}));
    wait_behind(ctrl_frame_post);
}

// Takes the place of the real sending. The hook must be set before a command is sent, because
// calling an empty std::function throws; what it returns becomes the result of the send.
int rori_ctrl_frame_send_async(std::string_view, std::string_view data, bool) {
    return mirror_on_send(json_text(json_find_object(ctrl_parse(data).get(), "dps")));
}
