#include "svc_rori_cloud/cloud_requests.h"

#include <cstdlib>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/needs.h"

namespace {

constexpr size_t TOKEN_MAX = 8;
constexpr uint32_t GATEWAY_ATTRIBUTES = 0x1047;  // what every gateway of this kind can do

JSON_PTR object() {
    return JSON_PTR(cJSON_CreateObject());
}

void add(const JSON_PTR& tree, const char* name, std::string_view text) {
    cJSON_AddStringToObject(tree.get(), name, std::string(text).c_str());
}

void add_if(const JSON_PTR& tree, const char* name, std::string_view text) {
    if (!text.empty()) add(tree, name, text);
}

// Members given as text, such as `"a":1,"b":2`.
void add_members(const JSON_PTR& tree, const std::string& members) {
    const JSON_PTR more(cJSON_Parse(("{" + members + "}").c_str()));
    if (!more) PR_ERR("json members refused");
    json_merge(tree.get(), more);
}

// A request about the gateway itself, signed as the activated gateway...
int post(const char* api, const JSON_PTR& body, JSON_PTR* result = nullptr,
         const char* version = "1.0") {
    const std::string text = json_text(body);
    return iot_httpc_common_post(api, version, {}, {}, text, {}, result);
}

// ... or with the identity that it has from the factory.
int post_uuid(const std::string& api, const JSON_PTR& body, JSON_PTR* result,
              const std::string& version = "1.0") {
    const std::string text = json_text(body);
    return iot_httpc_common_post(api, version, get_gw_cntl()->gw_bi.uuid, {}, text, {}, result);
}

// --- firmware modules

void add_module(cJSON* list, int channel, const std::string& version, const std::string& md5) {
    JSON_PTR item = object();
    cJSON_AddNumberToObject(item.get(), "otaChannel", channel);
    add(item, "softVer", version);
    add_if(item, "md5", md5);
    cJSON_AddItemToArray(list, item.release());
}

void add_attached(cJSON* list, const GW_DI& di) {
    for (size_t i = 0; i < di.attr_num && i < di.attach.size(); i++)
        add_module(list, di.attach[i].tp, di.attach[i].ver, di.attach[i].md5);
}

// --- activation

std::string active_options() {
    const JSON_PTR options = object();
    cJSON_AddBoolToObject(options.get(), "isFK", rori_devos_get_is_fk());
    cJSON_AddNumberToObject(options.get(), "otaChannel", 0);
    add(options, "sdkFullVer", get_gw_cntl()->gw_if.bv);
    add_if(options, "udf", get_active_udf());
    if (get_support_election()) cJSON_AddTrueToObject(options.get(), "supportElection");
    add_members(options, rori_devos_get_active_attr());
    if (std::string region; get_last_reset_region(region) == OPRT_OK) {
        cJSON_AddTrueToObject(options.get(), "resetFactory");
        add(options, "deployRegion", region);
    }
    return json_text(options);
}

JSON_PTR active_body() {
    const auto gw = get_gw_cntl();
    const GW_DI& di = gw->gw_if;
    const STRIDE_INFO_S keys = gw->is_stride
                                   ? rori_devos_stride_get_info().value_or(STRIDE_INFO_S{})
                                   : STRIDE_INFO_S{di.pk, di.firmk};
    JSON_PTR body = object();
    add(body, "token", gw->gw_wsm.token);
    add(body, "softVer", di.swv);
    add(body, "productKey", keys.product_key);
    add(body, "protocolVer", di.pv);
    add(body, "baselineVer", di.bv);
    add_if(body, "productKeyStr", keys.firmware_key);
    add_if(body, "devId", di.id);
    add_if(body, "hid", gw->gw_bi.bt_hid);
    if (di.attr_num > 0) {
        const JSON_PTR modules(cJSON_CreateArray());
        add_attached(modules.get(), di);
        add(body, "modules", json_text(modules));
    }
    add_members(body, get_active_ext_info());
    cJSON_AddNumberToObject(body.get(), "devAttribute", gw->dev_attribute | GATEWAY_ATTRIBUTES);
    add(body, "cadVer", di.cadv);
    add(body, "cdVer", di.cdv);
    add(body, "options", active_options());
    return body;
}

}  // namespace

int http_gw_active(JSON_PTR& result) {
    if (get_gw_cntl()->is_stride)
        if (const int ret = token_create(); ret != OPRT_OK) return ret;
    const auto api =
        rori_devos_get_active_api().value_or(DEVOS_ACTIVE_API_S{"rori.device.active", "4.4"});
    return post_uuid(api.name, active_body(), &result, api.version);
}

int http_gw_active_info_get(JSON_PTR& result) {
    return post_uuid("rori.device.active.info.get", nullptr, &result);
}

int token_create() {
    const JSON_PTR body(cJSON_Parse(R"({"options":{"isStridePF":true}})"));
    JSON_PTR result;
    const int ret = post("rori.device.token.create", body, &result);
    if (ret != OPRT_OK) return ret;
    const std::string token = json_string(result.get(), "token");
    if (token.empty() || token.size() > TOKEN_MAX) return OPRT_COM_ERROR;
    PR_DEBUG("token_create: new token");  // whoever reads it could bind the gateway
    return gw_cntl_update(
        [&](GW_CNTL_S& gw) {
            gw.gw_wsm.token = token;
            return OPRT_OK;
        },
        GW_STORE_WSM);
}

int http_gw_reset(bool keep_network) {
    const JSON_PTR body = object();
    cJSON_AddBoolToObject(body.get(), "resetFactory", !keep_network);
    return post("rori.device.reset", body);
}

// The secret belongs to the client id and is not sent.
int http_device_authorization_get(std::string_view product_id, std::string_view client_id,
                                  std::string_view /*client_secret*/, JSON_PTR& result) {
    const JSON_PTR body = object();
    add(body, "productId", product_id);
    add_if(body, "clientId", client_id);
    return post("thing.device.authorization.get", body, &result);
}

int http_qrcode_info_get(std::string_view uuid, std::string_view app_id, JSON_PTR& result) {
    const JSON_PTR body = object();
    add(body, "uuid", uuid);
    add(body, "appId", app_id);
    cJSON_AddNumberToObject(body.get(), "type", 1);
    return iot_httpc_common_post("rori.device.qrcode.info.get", "1.1", uuid, {}, json_text(body),
                                 {}, &result);
}

int http_gw_versions_update() {
    const auto gw = get_gw_cntl();
    const JSON_PTR modules(cJSON_CreateArray());
    add_module(modules.get(), 0, gw->gw_if.swv, "");
    add_attached(modules.get(), gw->gw_if);
    const JSON_PTR body = object();
    add(body, "versions", json_text(modules));
    return post("rori.device.versions.update", body, nullptr, "4.1");
}

int http_online_debug_log_get() {
    std::string text;
    const int reason = tal_system_get_reset_reason(&text);
    const JSON_PTR body = object();
    add(body, "data", std::to_string(reason));
    add_if(body, "exp", text);
    return post("atop.online.debug.log", body);
}

int http_gw_dm_wifi_enable() {
    return post("rori.device.dm.wifi.enable", nullptr);
}

int http_meta_save(const cJSON* metas) {
    if (!metas) return OPRT_INVALID_PARM;
    return iot_httpc_common_post("rori.device.meta.save", "1.0", {}, {}, json_text(metas), {},
                                 nullptr);
}

int iot_httpc_construction_config_upload(std::string_view json) {
    return iot_httpc_common_post("rori.device.construction.config.upload", "1.0", {}, {}, json, {},
                                 nullptr);
}

int gw_pskkey_get(JSON_PTR& result) {
    return post_uuid("rori.device.uuid.pskkey.get", nullptr, &result);
}

int dynamic_cfg_get(uint32_t items, JSON_PTR& result) {
    constexpr struct {
        uint32_t bit;
        const char* name;
    } NAMES[] = {{DYNAMIC_CFG_TIMEZONE, "timezone"},
                 {DYNAMIC_CFG_RATE_RULE, "rateRule"},
                 {DYNAMIC_CFG_SENIOR_ABILITY, "seniorAbility"}};
    const JSON_PTR list(cJSON_CreateArray());
    for (const auto& item : NAMES)
        if (items & item.bit) cJSON_AddItemToArray(list.get(), cJSON_CreateString(item.name));
    const JSON_PTR body = object();
    add(body, "type", json_text(list));
    return post("rori.device.dynamic.config.get", body, &result);
}

int http_dynamic_cfg_ack(std::string_view timezone_id, std::string_view rate_rule_id,
                         std::string_view ability_id) {
    const JSON_PTR body = object();
    cJSON* ids = cJSON_AddArrayToObject(body.get(), "ackIds");
    for (const std::string_view id : {timezone_id, rate_rule_id, ability_id})
        if (!id.empty()) cJSON_AddItemToArray(ids, cJSON_CreateString(std::string(id).c_str()));
    if (cJSON_GetArraySize(ids) == 0) {
        PR_ERR("NO ackId");
        return OPRT_INVALID_PARM;
    }
    return post("rori.device.dynamic.config.ack", body);
}

int http_gw_timer_count_get(uint32_t last_fetch_time, JSON_PTR& result) {
    const JSON_PTR body = object();
    cJSON_AddNumberToObject(body.get(), "lastFetchTime", last_fetch_time);
    return post("rori.device.timer.count", body, &result);
}

int http_gw_timer_get(uint32_t offset, uint32_t limit, JSON_PTR& result) {
    const JSON_PTR body = object();
    cJSON_AddNumberToObject(body.get(), "offset", offset);
    cJSON_AddNumberToObject(body.get(), "limit", limit);
    return post("rori.device.timer.get", body, &result);
}
