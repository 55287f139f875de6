#include "tools/cloud/cloud_answers.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <span>
#include <utility>

#include "svc_rori_cloud/cloud_cipher.h"

const char* const CLOUD_DEFAULT_SCHEMA =
    R"([{"id":1,"mode":"rw","type":"obj","property":{"type":"bool"}},)"
    R"({"id":2,"mode":"rw","type":"obj","property":{"type":"value","min":0,"max":1000,"scale":0}}])";

namespace {

using ANSWER_FN = CLOUD_ANSWER_S (*)(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw,
                                     const CLOUD_CALL_S& call);

constexpr int DAY_S = 86400;
constexpr int HOUR_S = 3600;

CLOUD_ANSWER_S result(const JSON_PTR& json) {
    return {json_text(json), ""};
}
CLOUD_ANSWER_S failure(const char* error_code) {
    return {"", error_code};
}

tm local_time(time_t posix_s) {
    tm local = {};
    localtime_r(&posix_s, &local);
    return local;
}

// The offset without summer time, as "+01:00".
std::string standard_zone(time_t now) {
    const tm local = local_time(now);
    const long minutes = (local.tm_gmtoff - (local.tm_isdst > 0 ? HOUR_S : 0)) / 60;
    std::array<char, 32> text;
    snprintf(text.data(), text.size(), "%c%02ld:%02ld", minutes < 0 ? '-' : '+',
             std::abs(minutes) / 60, std::abs(minutes) % 60);
    return text.data();
}

bool is_summer(time_t posix_s) {
    return local_time(posix_s).tm_isdst > 0;
}

// The first hour after `from` at which summer time is (not) in force.
time_t next_change(time_t from, bool summer, time_t until) {
    while (from < until && is_summer(from) != summer) from += DAY_S;
    from -= DAY_S;
    while (from < until && is_summer(from) != summer) from += HOUR_S;
    return from;
}

// The summers from half a year ago to three years ahead, [[start,end],...].
JSON_PTR summer_times(time_t now) {
    JSON_PTR list(cJSON_CreateArray());
    const time_t until = now + 3 * 365 * DAY_S;
    time_t at = (now - 182 * DAY_S) / HOUR_S * HOUR_S;
    while (at < until) {
        const time_t start = next_change(at, true, until);
        if (start >= until) break;
        const time_t end = next_change(start + DAY_S, false, until);
        const std::array<double, 2> pair = {static_cast<double>(start), static_cast<double>(end)};
        cJSON_AddItemToArray(list.get(), cJSON_CreateDoubleArray(pair.data(), 2));
        at = end + DAY_S;
    }
    return list;
}

void add_time_zone(cJSON* object) {
    const time_t now = time(nullptr);
    cJSON_AddStringToObject(object, "stdTimeZone", standard_zone(now).c_str());
    cJSON_AddItemToObject(object, "dstIntervals", summer_times(now).release());
}

std::string schema_id(const CLOUD_GATEWAY_S& gw) {
    return gw.pid.substr(0, 16);
}

CLOUD_ANSWER_S activation(const CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "devId", gw.dev_id.c_str());
    cJSON_AddStringToObject(json.get(), "secKey", gw.sec_key.c_str());
    cJSON_AddStringToObject(json.get(), "localKey", gw.local_key.c_str());
    cJSON_AddStringToObject(json.get(), "schemaId", schema_id(gw).c_str());
    cJSON_AddStringToObject(json.get(), "schema", call.schema.c_str());
    add_time_zone(json.get());
    cJSON_AddNumberToObject(json.get(), "capability", 0);
    return result(json);
}

CLOUD_ANSWER_S on_active(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const std::string token = json_string(call.body, "token");
    if (token.empty()) return failure("TOKEN_INVALID");
    if (gw.bound && token == gw.used_token) return activation(gw, call);  // the answer got lost
    if (token != gw.token) return failure("TOKEN_INVALID");
    gw.used_token = std::exchange(gw.token, "");
    if (gw.dev_id.empty()) gw.dev_id = "gw" + cloud_random_text(18);
    gw.sec_key = cloud_random_text(16);
    gw.local_key = cloud_random_text(16);
    gw.bound = true;
    home.devices[gw.dev_id] = {gw.dev_id, schema_id(gw), {}};
    return activation(gw, call);
}

CLOUD_ANSWER_S on_active_info(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    return gw.bound ? activation(gw, call) : failure("DEVICE_REMOVED");
}

CLOUD_ANSWER_S on_token(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    gw.token = cloud_random_text(8);
    return {R"({"token":")" + gw.token + R"("})", ""};
}

CLOUD_ANSWER_S on_psk_key(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    return {R"({"pskKey":")" + cloud_hex(cloud_key(gw.auth_key, "psk")) + R"("})", ""};
}

CLOUD_ANSWER_S on_dynamic_config(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const std::string types = json_string(call.body, "type");
    const auto asked = [&](const char* item) {
        return types.find('"' + std::string(item) + '"') != std::string::npos;
    };
    const JSON_PTR json(cJSON_CreateObject());
    if (asked("timezone")) {
        cJSON* zone = cJSON_AddObjectToObject(json.get(), "timezone");
        add_time_zone(cJSON_AddObjectToObject(zone, "config"));
        cJSON_AddStringToObject(zone, "ackId", "1");
    }
    if (asked("rateRule")) json_add(json.get(), "rateRule", R"({"rules":[],"ackId":"2"})");
    if (asked("seniorAbility"))
        json_add(json.get(), "seniorAbility", R"({"ability":{},"ackId":"3"})");
    return result(json);
}

CLOUD_ANSWER_S on_timer_count(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    const JSON_PTR timers(cJSON_Parse(home.timers.c_str()));
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddNumberToObject(json.get(), "lastFetchTime", static_cast<double>(home.timers_changed));
    cJSON_AddNumberToObject(json.get(), "count", cJSON_GetArraySize(timers.get()));
    return result(json);
}

CLOUD_ANSWER_S on_timers(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const double offset = json_number(call.body, "offset");
    const double limit = json_number(call.body, "limit");
    const JSON_PTR timers(cJSON_Parse(home.timers.c_str()));
    const JSON_PTR json(cJSON_CreateObject());
    cJSON* page = cJSON_AddArrayToObject(json.get(), "timers");
    int at = 0;
    const cJSON* timer = nullptr;
    cJSON_ArrayForEach(timer, timers.get()) {
        if (at >= offset && at < offset + limit)
            cJSON_AddItemToArray(page, cJSON_Duplicate(timer, true));
        at++;
    }
    return result(json);
}

CLOUD_ANSWER_S on_shadow(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const std::string asked = json_string(call.body, "nodeIds");
    const JSON_PTR json(cJSON_CreateArray());
    for (const auto& [id, device] : home.devices) {
        if (device.gw != gw.dev_id) continue;
        if (!asked.empty() && (',' + asked + ',').find(',' + id + ',') == std::string::npos)
            continue;
        cJSON* node = cJSON_CreateObject();
        cJSON_AddItemToArray(json.get(), node);
        cJSON_AddStringToObject(node, "nodeId", id.c_str());
        cJSON* properties = cJSON_AddArrayToObject(node, "property");
        for (const auto& [dp, value] : device.dps) {
            cJSON* property = cJSON_CreateObject();
            cJSON_AddItemToArray(properties, property);
            cJSON_AddNumberToObject(property, "dpId", dp);
            json_add(property, "value", value);
        }
    }
    return result(json);
}

CLOUD_ANSWER_S on_schema(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "schemaId", schema_id(gw).c_str());
    const std::string version = cloud_hex(cloud_sha256(call.schema)).substr(0, 8);
    cJSON_AddStringToObject(json.get(), "version", version.c_str());
    cJSON_AddStringToObject(json.get(), "schema", call.schema.c_str());
    return result(json);
}

CLOUD_ANSWER_S on_upload_path(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const JSON_PTR json(cJSON_CreateObject());
    const std::string name = CLOUD_UPLOAD_PREFIX + cloud_random_text(16);
    cJSON_AddStringToObject(json.get(), "url", (call.url + "/files/" + name).c_str());
    cJSON_AddObjectToObject(json.get(), "headers");
    cJSON_AddStringToObject(json.get(), "allocateId", "1");
    cJSON_AddStringToObject(json.get(), "localKey", cloud_random_text(16).c_str());
    return result(json);
}

CLOUD_ANSWER_S on_authorization(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "uuid", gw.uuid.c_str());
    cJSON_AddStringToObject(json.get(), "authKey", gw.auth_key.c_str());
    return result(json);
}

CLOUD_ANSWER_S on_reset(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    cloud_unbind(home, gw);
    return {"true", ""};
}

CLOUD_ANSWER_S on_meta(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const cJSON* meta = nullptr;
    cJSON_ArrayForEach(meta, cJSON_GetObjectItem(call.body, "metas"))
        home.metas[meta->string] = json_text(meta);
    return {"true", ""};
}

CLOUD_ANSWER_S on_qrcode(CLOUD_HOME_S&, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    return {R"({"shortUrl":")" + call.url + "/b/" + gw.uuid + R"("})", ""};
}

CLOUD_ANSWER_S on_notice(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return {"true", ""};
}

struct API_S {
    std::string_view name;
    ANSWER_FN answer;
};

constexpr API_S ANSWERS[] = {
    {"rori.device.active", on_active},
    {"rori.device.active.info.get", on_active_info},
    {"rori.device.token.create", on_token},
    {"rori.device.uuid.pskkey.get", on_psk_key},
    {"rori.device.dynamic.config.get", on_dynamic_config},
    {"rori.device.dynamic.config.ack", on_notice},
    {"rori.device.timer.count", on_timer_count},
    {"rori.device.timer.get", on_timers},
    {"thing.shadow.properties.get", on_shadow},
    {"rori.device.schema.newest.get", on_schema},
    {"rori.device.schema.version.update", on_notice},
    {"rori.device.oss.upload.filepath.get", on_upload_path},
    {"rori.device.oss.filepath.save", on_notice},
    {"thing.device.authorization.get", on_authorization},
    {"rori.device.reset", on_reset},
    {"rori.device.dm.wifi.enable", on_notice},
    {"rori.device.versions.update", on_notice},
    {"atop.online.debug.log", on_notice},
    {"rori.device.meta.save", on_meta},
    {"rori.device.properties.report", on_notice},
    {"rori.device.construction.config.upload", on_notice},
    {"rori.device.qrcode.info.get", on_qrcode},
};

}  // namespace

bool cloud_answer(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call,
                  CLOUD_ANSWER_S& answer) {
    const auto* row = std::ranges::find(ANSWERS, call.api, &API_S::name);
    if (row == std::end(ANSWERS)) return false;
    answer = row->answer(home, gw, call);
    return true;
}

std::string cloud_random_text(size_t size) {
    constexpr std::string_view LETTERS = "abcdefghijklmnopqrstuvwxyz234567";
    std::string text(size, '\0');
    rori_tls_random_get(std::span(reinterpret_cast<uint8_t*>(text.data()), size));
    for (char& c : text) c = LETTERS[static_cast<uint8_t>(c) % LETTERS.size()];
    return text;
}
