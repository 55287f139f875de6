#include "tools/cloud/small_gateway.h"

#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "tools/cloud/cloud_home.h"

// Last, because it brings macros.
#include <httplib.h>
#undef REFUSED

namespace {

constexpr const char* VERSION = "2.3";
constexpr int64_t PUBLISH_MS = 5000;

struct PLACE_S {
    std::string host;
    int port;
};

// "https://localhost:8443/api" -> {"localhost", 8443}
PLACE_S place_of(std::string url) {
    url = url.substr(url.find("//") + 2);
    return {url.substr(0, url.find(':')), atoi(url.c_str() + url.find(':') + 1)};
}

httplib::Result post(const std::string& url, const std::string& ca, const std::string& target,
                     const std::string& body) {
    const PLACE_S place = place_of(url);
    httplib::SSLClient client(place.host, place.port);
    client.set_ca_cert_path(ca.c_str());
    return client.Post(target, body, "application/octet-stream");
}

JSON_PTR open_message(const std::string& payload, const std::string& key) {
    std::string text;
    if (rori_parse_protocol_data(PROTOCOL_CMD_CLOUD, VERSION, payload, key, text) != 0) return {};
    return JSON_PTR(cJSON_Parse(text.c_str()));
}

}  // namespace

SmallGateway::SmallGateway(const std::string& cloud, std::string uuid, std::string auth_key)
    : uuid_(std::move(uuid)), auth_key_(std::move(auth_key)) {
    const JSON_PTR json(cJSON_Parse(cloud.c_str()));
    url_ = json_string(json.get(), "url");
    ca_ = json_string(json.get(), "ca");
}

int SmallGateway::fetch_urls() {
    const std::string target =
        cloud_sign(auth_key_, "/url?env=pro&region=AY&ts=1709251200&uuid=" + uuid_);
    const auto res = post(url_, ca_, target, "");
    if (!res || res->status != 200) return -1;
    const JSON_PTR json(cJSON_Parse(res->body.c_str()));
    api_url_ = json_string(json.get(), "hs_url");
    mqtt_url_ = json_string(json.get(), "mqs_url");
    return api_url_.empty() || mqtt_url_.empty() ? -1 : 0;
}

API_ANSWER_S SmallGateway::request_as(const std::string& sender, const std::string& secret,
                                      const std::string& api, const std::string& body) {
    const std::string target =
        cloud_sign(secret, "/api?api=" + api + '&' + sender + "&version=1.0");
    const std::string key = cloud_key(secret, "body");
    const std::string sealed = cloud_seal(key, target, body);
    const auto res = post(api_url_, ca_, target, sealed);
    API_ANSWER_S out;
    if (!res) return out;
    out.status = res->status;
    std::string text;
    const std::string tag = sealed.substr(sealed.size() - CLOUD_TAG_SIZE);
    out.opens = cloud_open(key, tag, res->body, text) == 0;
    if (out.opens) out.json.reset(cJSON_Parse(text.c_str()));
    return out;
}

API_ANSWER_S SmallGateway::request(const std::string& api, const std::string& body) {
    const KEYS_S now = keys();
    if (now.dev_id.empty()) return request_as("uuid=" + uuid_, auth_key_, api, body);
    return request_as("device=" + now.dev_id, now.sec_key, api, body);
}

void SmallGateway::start_unbound() {
    const auto login = [this](MQTT_LOGIN_S& out) {
        out = {mqtt_url_, uuid_, uuid_, cloud_hex(cloud_key(auth_key_, "mqtt")), ca_};
        return true;
    };
    direct_ = std::make_unique<MqttClient>("direct", login, [](MQTT_STATE_E, int) {});
    direct_->subscribe("d/ai/" + uuid_, 1, [this](const auto& message) { on_token(message); });
    direct_->start();
}

void SmallGateway::on_token(const MQTT_MESSAGE_S& message) {
    const JSON_PTR json = open_message(message.payload, cloud_key(auth_key_, "direct"));
    const std::string token = json_string(cJSON_GetObjectItem(json.get(), "data"), "token");
    if (!token.empty() && keys().dev_id.empty() && activate(token)) start_session();
}

bool SmallGateway::activate(const std::string& token) {
    const API_ANSWER_S answer = request_as("uuid=" + uuid_, auth_key_, "rori.device.active",
                                           R"({"token":")" + token + R"("})");
    const cJSON* result = cJSON_GetObjectItem(answer.json.get(), "result");
    if (!result) return false;
    {
        const std::lock_guard lock(mtx_);
        keys_ = {json_string(result, "devId"), json_string(result, "secKey"),
                 json_string(result, "localKey")};
    }
    return true;
}

bool SmallGateway::activate_alone() {
    const API_ANSWER_S answer = request("rori.device.token.create");
    return activate(json_string(cJSON_GetObjectItem(answer.json.get(), "result"), "token"));
}

void SmallGateway::start_session() {
    const auto login = [this](MQTT_LOGIN_S& out) {
        const KEYS_S now = keys();
        out = {mqtt_url_, now.dev_id, now.dev_id, cloud_hex(cloud_key(now.sec_key, "mqtt")), ca_};
        return true;
    };
    const auto state = [this](MQTT_STATE_E to, int) {
        const std::lock_guard lock(mtx_);
        if (to == MQTT_STATE_E::REFUSED) refused_ = true;
    };
    auto session = std::make_unique<MqttClient>("session", login, state);
    session->subscribe("smart/device/in/" + dev_id(), 1,
                       [this](const auto& message) { on_command(message); });
    session->start();
    const std::lock_guard lock(mtx_);
    session_ = std::move(session);
}

void SmallGateway::on_command(const MQTT_MESSAGE_S& message) {
    const JSON_PTR json = open_message(message.payload, keys().local_key);
    const cJSON* protocol = cJSON_GetObjectItem(json.get(), "protocol");
    const cJSON* dps = cJSON_GetObjectItem(cJSON_GetObjectItem(json.get(), "data"), "dps");
    if (cJSON_IsNumber(protocol) && protocol->valueint == 5 && dps)
        report(R"({"dps":)" + json_text(dps) + '}');
}

int SmallGateway::publish(const std::string& topic, int protocol, const std::string& data) {
    const KEYS_S now = keys();
    std::string payload;
    rori_pack_protocol_data(PROTOCOL_CMD_CLOUD, VERSION, data, static_cast<uint32_t>(protocol),
                            ++serial_, 1, now.local_key, payload);
    return session_->publish(topic + now.dev_id, payload, 1, PUBLISH_MS);
}

int SmallGateway::report(const std::string& data) {
    return publish("smart/device/out/", 4, data);
}

int SmallGateway::command_as_panel(const std::string& data) {
    return publish("smart/mb/out/", 5, data);
}

bool SmallGateway::is_online() const {
    const std::lock_guard lock(mtx_);
    return session_ && session_->is_up();
}

bool SmallGateway::was_refused() const {
    const std::lock_guard lock(mtx_);
    return refused_;
}

std::string SmallGateway::dev_id() const {
    return keys().dev_id;
}

SmallGateway::KEYS_S SmallGateway::keys() const {
    const std::lock_guard lock(mtx_);
    return keys_;
}
