// How a gateway joins the home and leaves it.
#include <utility>

#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_time.h"

namespace {

// Binds a gateway to the home in exchange for a token, hands it its keys and takes it out again.
// The token waits in the gateway's record; activation compares the request with it, spends it,
// makes new keys and enters the gateway among the home's devices. While the gateway stays bound, a
// repeated activation or a question for the data builds its answer from the stored record, without
// new keys. The table at the end ties the API names to the handlers.
CLOUD_ANSWER_S activation(const CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "devId", gw.dev_id.c_str());
    cJSON_AddStringToObject(json.get(), "secKey", gw.sec_key.c_str());
    cJSON_AddStringToObject(json.get(), "localKey", gw.local_key.c_str());
    cJSON_AddStringToObject(json.get(), "schemaId", cloud_schema_id(gw.pid).c_str());
    cJSON_AddStringToObject(json.get(), "schema", call.schema.c_str());
    cloud_add_time_zone(json.get(), call.now_s);
    cJSON_AddNumberToObject(json.get(), "capability", gw.capability);
    // The same answer serves the later question for the data, which must not carry this flag.
    if (gw.reset_factory && call.api == "rori.device.active")
        cJSON_AddTrueToObject(json.get(), "resetFactory");
    return cloud_result(json);
}

CLOUD_ANSWER_S on_active(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const std::string token = json_string(call.body, "token");
    if (token.empty()) return cloud_failure("TOKEN_INVALID");
    // Has to come before the check against gw.token, which was emptied when this token was spent.
    // The repeat gets the id and keys of the first time; new ones would part the two sides if the
    // first answer did arrive.
    if (gw.bound && token == gw.used_token) return activation(gw, call);  // the answer got lost
    if (token != gw.token) return cloud_failure("TOKEN_INVALID");
    // Leaves gw.token empty, so the token works once. An empty token in a request has been refused
    // above and can't match that.
    gw.used_token = std::exchange(gw.token, "");
    // An id that is still there is kept, while both keys are new at each activation.
    if (gw.dev_id.empty()) gw.dev_id = "gw" + cloud_random_text(18);
    gw.sec_key = cloud_random_text(16);
    gw.local_key = cloud_random_text(16);
    gw.bound = true;
    // Replaces the whole entry, so values and groups kept under this id are dropped. The gateway
    // is entered as its own gateway, and so is found by whatever looks up devices by "gw".
    home.devices[gw.dev_id] = {.gw = gw.dev_id,
                               .name = gw.panel ? "panel" : "gateway",
                               .pid = gw.pid,
                               .schema_id = cloud_schema_id(gw.pid)};
    return activation(gw, call);
}

CLOUD_ANSWER_S on_active_info(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    return gw.bound ? activation(gw, call) : cloud_failure("DEVICE_REMOVED");
}

CLOUD_ANSWER_S on_token(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    // Replaces a token that is still unspent. The spent one stays in used_token, so a lost answer
    // can still be repeated.
    gw.token = cloud_random_text(8);
    return {R"({"token":")" + gw.token + R"("})", ""};
}

CLOUD_ANSWER_S on_psk_key(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    return {R"({"pskKey":")" + cloud_hex(cloud_key(gw.auth_key, "psk")) + R"("})", ""};
}

CLOUD_ANSWER_S on_authorization(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "uuid", gw.uuid.c_str());
    cJSON_AddStringToObject(json.get(), "authKey", gw.auth_key.c_str());
    return cloud_result(json);
}

CLOUD_ANSWER_S on_reset(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    cloud_unbind(home, gw);
    return {"true", ""};
}

CLOUD_ANSWER_S on_qrcode(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    return {R"({"shortUrl":")" + call.url + "/b/" + gw.uuid + R"("})", ""};
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.active", on_active},
    {"rori.device.active.info.get", on_active_info},
    {"rori.device.token.create", on_token},
    {"rori.device.uuid.pskkey.get", on_psk_key},
    {"thing.device.authorization.get", on_authorization},
    {"rori.device.reset", on_reset},
    {"rori.device.qrcode.info.get", on_qrcode},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_ACTIVATION = {.apis = APIS};
