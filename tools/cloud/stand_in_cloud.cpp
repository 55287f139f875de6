#include "tools/cloud/stand_in_cloud.h"

#include <arpa/inet.h>
#include <openssl/crypto.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "runtime/bytes.h"
#include "runtime/uni_codec.h"
#include "storage/store_file.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_certificate.h"
#include "tools/cloud/cloud_schema.h"
#include "tools/cloud/cloud_state.h"

namespace fs = std::filesystem;

namespace {

constexpr char REGION[] = "AY";
constexpr char ENVIRONMENT[] = "pro";
constexpr int DIRECT_TOKEN = 46;
constexpr int DP_COMMAND = 5;
constexpr int REMOVE_DEVICE = 8;
constexpr int UPGRADE = 15;
constexpr int GATEWAY_REQUEST = 55;
constexpr int PERMIT_JOIN = 200;

constexpr int LAST_WORDS_MS = 2000;
constexpr int START_WAIT_MS = 10000;

// The MQTT library of a gateway in this process goes on while that exits, so
// OpenSSL must not clean up behind its back. Only the very first call of OpenSSL can
// say so, and cpp-httplib makes one while it is loaded: this comes before that.
void keep_openssl() {
    (void)OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
}
[[gnu::section(".preinit_array"), gnu::used]] void (*const before_libraries)() = keep_openssl;

std::string local_key_of(CLOUD_STATE_S& st, const std::string& gw) {
    const std::lock_guard lock(st.mtx);
    const CLOUD_GATEWAY_S* found = cloud_find_gateway(st.home, gw);
    return found && found->bound ? found->local_key : "";
}

struct TARGET_S {
    std::string device;
    std::string gw;    // the gateway it belongs to
    std::string name;  // as shown
};

TARGET_S find_target(CLOUD_STATE_S& st, std::string_view name) {
    const std::lock_guard lock(st.mtx);
    TARGET_S to;
    to.device = cloud_find_device(st.home, name);
    to.name = cloud_short_name(st.home, to.device);
    const auto it = st.home.devices.find(to.device);
    to.gw = it == st.home.devices.end() ? to.device : it->second.gw;
    return to;
}

std::string dp_lines(const CLOUD_DEVICE_S& device, const std::string& schema) {
    constexpr size_t VALUE_WIDTH = 20;
    std::map<int, std::string> kinds;
    for (const auto& [id, value] : device.dps) kinds[id] = "not in the schema";
    for (const auto& [id, dp] : cloud_schema_dps(schema))
        kinds[id] = dp.type + ": " + cloud_dp_takes(dp) + (dp.read_only ? ", only reports" : "");
    std::string text;
    for (const auto& [id, kind] : kinds) {
        std::string line = "    " + std::to_string(id);
        if (device.dps.contains(id)) line += " = " + device.dps.at(id);
        line.resize(std::max(line.size(), VALUE_WIDTH), ' ');
        text += line + "  " + kind + '\n';
    }
    return text;
}

// Its home, where that is a neighbour's, and its place in that home's last node report.
std::string cluster_marks(const CLOUD_HOME_S& home, const std::string& id) {
    const auto gw = std::ranges::find(home.gateways, id, &CLOUD_GATEWAY_S::dev_id);
    if (gw == home.gateways.end()) return "";
    const std::string where = gw->home.empty() ? "" : "  in home " + gw->home;
    const auto cluster = home.clusters.find(gw->home);
    if (cluster == home.clusters.end()) return where;
    if (cluster->second.master == id) return where + "  master";
    return std::ranges::count(cluster->second.members, id) > 0 ? where + "  member" : where;
}

// The same as cloud_find_named, to change it. No name is "gw".
CLOUD_GATEWAY_S* find_named(CLOUD_HOME_S& home, std::string_view name) {
    const CLOUD_GATEWAY_S* gw = cloud_find_named(home, name.empty() ? "gw" : name);
    return gw ? cloud_find_uuid(home, gw->uuid) : nullptr;
}

// A copy of the gateway, whose next activation must bring a new token.
std::optional<CLOUD_GATEWAY_S> give_token(CLOUD_STATE_S& st, std::string_view device) {
    const std::lock_guard lock(st.mtx);
    CLOUD_GATEWAY_S* gw = find_named(st.home, device);
    if (!gw) return std::nullopt;
    gw->token = cloud_random_text(8);
    return *gw;
}

}  // namespace

StandInCloud::StandInCloud() : st_(std::make_unique<CLOUD_STATE_S>()) {}

StandInCloud::~StandInCloud() {
    stop();
}

int StandInCloud::start(const std::string& dir, const CLOUD_OPTIONS_S& options) {
    CLOUD_STATE_S& st = *st_;
    st.dir = fs::absolute(dir);
    st.options = options;
    in_addr address = {};
    if (inet_pton(AF_INET, options.listen.c_str(), &address) != 1) {
        cloud_tell(st, "error", options.listen + " is no IPv4 address");
        return -1;
    }
    st.host = options.listen == "127.0.0.1" ? "localhost" : options.listen;
    st.password = cloud_random_text(32);
    rori_tls_random_get({reinterpret_cast<uint8_t*>(&st.source), sizeof st.source});
    if (cloud_prepare(st) != 0) return -1;
    if (st.broker.start(st.dir, options.listen, st.mqtt_port) != 0) {
        cloud_tell(st, "error", "the broker does not start, see " + st.dir + "/broker.log");
        return -1;
    }
    cloud_mqtt_start(st);
    cloud_notices_start(st);
    st.saver = std::jthread([&st](const std::stop_token& stop) { cloud_keep_saving(st, stop); });
    // Only now may gateways log in: what they sent earlier would reach nobody.
    if (!cloud_mqtt_wait_up(st, START_WAIT_MS) || cloud_update_logins(st) != 0) return -1;
    return cloud_http_start(st);
}

void StandInCloud::stop() {
    CLOUD_STATE_S& st = *st_;
    const bool running = is_on();
    cloud_http_stop(st);
    st.herald = {};
    // What the broker has taken must still arrive: nobody sends it again.
    st.broker.stop();
    cloud_mqtt_wait_down(st, LAST_WORDS_MS);
    st.mqtt.reset();
    st.api_hold.release();
    st.mqtt_hold.release();
    st.saver = {};
    if (running) (void)cloud_save(st);  // told by itself
    const std::lock_guard lock(st.mtx);
    st.listens.clear();
    st.last_listen.clear();
}

bool StandInCloud::is_on() const {
    return st_->mqtt != nullptr;
}

int StandInCloud::save() {
    return cloud_save_news(*st_);
}

std::string StandInCloud::dir() const {
    return st_->dir;
}

CLOUD_HOME_S StandInCloud::home() const {
    const std::lock_guard lock(st_->mtx);
    return st_->home;
}

std::string StandInCloud::url() const {
    return "https://" + st_->host + ':' + std::to_string(st_->api_port);
}

std::string StandInCloud::mqtt_url() const {
    return st_->host + ':' + std::to_string(st_->mqtt_port);
}

std::string StandInCloud::ca_path() const {
    return st_->dir + "/ca.pem";
}

int64_t StandInCloud::now_s() const {
    return cloud_time(*st_);
}

std::string StandInCloud::config() const {
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "url", url().c_str());
    cJSON_AddStringToObject(json.get(), "ca", ca_path().c_str());
    cJSON_AddStringToObject(json.get(), "env", "pro");
    return json_text(json);
}

int StandInCloud::add(std::string_view uuid, std::string_view auth_key, std::string_view pid,
                      std::string_view home, bool panel) {
    if (!cloud_is_name(uuid) || auth_key.empty() || !cloud_is_name(pid)) return -2;
    CLOUD_STATE_S& st = *st_;
    {
        const std::lock_guard lock(st.mtx);
        CLOUD_GATEWAY_S gw;
        if (const auto* known = cloud_find_uuid(st.home, uuid)) gw = *known;
        gw.uuid = uuid;
        gw.auth_key = auth_key;
        gw.pid = pid;
        gw.home = home;
        gw.panel = panel;
        std::erase_if(st.home.gateways, [&](const auto& old) { return old.uuid == uuid; });
        st.home.gateways.push_back(gw);
    }
    const int ret = cloud_update_logins(st);
    return ret ? ret : cloud_save(st);
}

std::string StandInCloud::token(std::string_view device) {
    const auto gw = give_token(*st_, device);
    return gw ? REGION + gw->token + ENVIRONMENT : "";
}

std::string StandInCloud::local_key(std::string_view device) const {
    return local_key_of(*st_, find_target(*st_, device).gw);
}

int StandInCloud::bind(std::string_view device, int timeout_ms) {
    CLOUD_STATE_S& st = *st_;
    const auto found = give_token(st, device);
    if (!found) return -2;
    const CLOUD_GATEWAY_S& gw = *found;
    const std::string& token = gw.token;
    const std::string topic = "d/ai/" + gw.uuid;
    const std::string data = R"({"token":")" + token + R"(","region":")" + REGION + R"(","env":")" +
                             ENVIRONMENT + R"("})";
    const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout_ms);
    for (;;) {
        int listens = 0;
        {
            const std::lock_guard lock(st.mtx);
            listens = st.listens[topic];
        }
        const std::string payload =
            cloud_envelope(st, cloud_key(gw.auth_key, "direct"), DIRECT_TOKEN, data);
        if (const int ret = cloud_publish(st, topic, payload)) return ret;

        // Who begins to listen only now has missed it.
        std::unique_lock lock(st.mtx);
        bool joined = false;
        const bool again = st.changed.wait_until(lock, until, [&] {
            const auto* now = cloud_find_uuid(st.home, gw.uuid);
            joined = now && now->bound && now->token != token;
            return joined || st.listens[topic] != listens;
        });
        if (joined) return 0;
        if (!again) return -1;
    }
}

bool StandInCloud::wait_home(std::string_view device, int timeout_ms) {
    CLOUD_STATE_S& st = *st_;
    std::unique_lock lock(st.mtx);
    const CLOUD_GATEWAY_S* gw = find_named(st.home, device);
    if (!gw || !gw->bound) return false;
    const uint64_t& as_member = st.last_listen[CLOUD_TO_DEVICE + gw->dev_id];
    const uint64_t& as_stranger = st.last_listen["d/ai/" + gw->uuid];
    st.changed.wait_for(lock, std::chrono::milliseconds(timeout_ms),
                        [&] { return as_member != 0 || as_stranger != 0; });
    return as_member > as_stranger;
}

bool StandInCloud::wait_session(std::string_view device, int timeout_ms) {
    CLOUD_STATE_S& st = *st_;
    const std::string topic = CLOUD_TO_DEVICE + device_id(device);
    std::unique_lock lock(st.mtx);
    return st.changed.wait_for(lock, std::chrono::milliseconds(timeout_ms),
                               [&] { return st.listens[topic] > 0; });
}

bool StandInCloud::wait_call(std::string_view device, int timeout_ms) {
    CLOUD_STATE_S& st = *st_;
    std::unique_lock lock(st.mtx);
    const CLOUD_GATEWAY_S* gw = find_named(st.home, device);
    if (!gw) return false;
    const std::string as_member = CLOUD_TO_DEVICE + gw->dev_id, as_stranger = "d/ai/" + gw->uuid;
    return st.changed.wait_for(lock, std::chrono::milliseconds(timeout_ms), [&] {
        return st.listens[as_member] > 0 || st.last_listen[as_stranger] > st.last_listen[as_member];
    });
}

void StandInCloud::forget_session(std::string_view device) {
    const std::string topic = CLOUD_TO_DEVICE + device_id(device);
    const std::lock_guard lock(st_->mtx);
    st_->listens.erase(topic);
}

int StandInCloud::rename(std::string_view id, std::string_view name) {
    CLOUD_STATE_S& st = *st_;
    {
        const std::lock_guard lock(st.mtx);
        const auto found = st.home.devices.find(id);
        if (found == st.home.devices.end()) return -2;
        found->second.name = name;
        if (found->second.first_name.empty()) found->second.first_name = name;
    }
    return cloud_save(st);
}

int StandInCloud::add_password(std::string_view lock, int dp, std::span<const uint8_t> value) {
    const std::string id = device_id(lock);
    if (id.empty()) return -2;
    std::unique_lock guard(st_->mtx);
    st_->home.passwords.push_back({id, dp, uni_base64_encode(value)});
    guard.unlock();
    return cloud_save(*st_);
}

int StandInCloud::add_finger(std::string_view lock) {
    const std::string id = device_id(lock);
    if (id.empty()) return -2;
    std::unique_lock guard(st_->mtx);
    auto& fingers = st_->home.fingers;
    fingers.push_back({id, fingers.empty() ? 1 : fingers.back().number + 1});
    guard.unlock();
    return cloud_save(*st_);
}

int StandInCloud::remove(std::string_view device) {
    CLOUD_STATE_S& st = *st_;
    const TARGET_S to = find_target(st, device);
    {
        const std::lock_guard lock(st.mtx);
        if (CLOUD_GATEWAY_S* gw = cloud_find_gateway(st.home, to.device))
            cloud_unbind(st.home, *gw);
        else if (st.home.devices.erase(to.device) == 0)
            return -2;
    }
    const int ret = to.device == to.gw ? cloud_update_logins(st) : 0;
    return ret ? ret : cloud_save(st);
}

int StandInCloud::remove_sub_device(std::string_view device, std::string* line) {
    const TARGET_S to = find_target(*st_, device);
    if (to.device == to.gw) return -2;
    const int ret = remove(to.device);
    return ret ? ret
               : send(to.gw, REMOVE_DEVICE, R"({"cid":)" + json_quoted(to.device) + '}', "", line);
}

int StandInCloud::permit(int seconds, std::string* line) {
    st_->events.forget(CLOUD_EVENT_E::MESSAGE, device_id(), std::to_string(CLOUD_PERMIT_ANSWER));
    return send("gw", PERMIT_JOIN, R"({"type":0,"time":)" + std::to_string(seconds) + '}', "",
                line);
}

int StandInCloud::role(std::string_view gateway, bool on, std::string* line) {
    const std::string enable = on ? "true" : "false";
    return send(gateway, GATEWAY_REQUEST,
                R"({"reqType":"gw_lan_master","data":{"lan_master_enable":)" + enable + "}}", "",
                line);
}

int StandInCloud::reset_factory() {
    {
        const std::lock_guard lock(st_->mtx);
        CLOUD_GATEWAY_S* gw = find_named(st_->home, "gw");
        if (!gw) return -2;
        gw->reset_factory = true;
    }
    return cloud_save(*st_);
}

std::string StandInCloud::device_id(std::string_view device) const {
    return find_target(*st_, device).device;
}

int StandInCloud::schema(std::string_view pid, std::string_view text) {
    const JSON_PTR json(cJSON_ParseWithLength(text.data(), text.size()));
    if (!cloud_is_name(pid) || !cJSON_IsArray(json.get())) return -2;
    const std::string path = st_->dir + "/products/" + std::string(pid) + ".json";
    return replace_file(path, bytes_of(text));
}

int StandInCloud::timers(std::string_view list) {
    const JSON_PTR json(cJSON_ParseWithLength(list.data(), list.size()));
    if (!cJSON_IsArray(json.get())) return -2;
    CLOUD_STATE_S& st = *st_;
    {
        const std::lock_guard lock(st.mtx);
        st.home.timers = json_text(json);
        // A gateway compares this time, so two changes never share one.
        st.home.timers_changed = std::max<int64_t>(st.home.timers_changed + 1, time(nullptr));
    }
    const int ret = cloud_save(st);
    if (ret || local_key_of(st, device_id()).empty()) return ret;  // not bound: it will ask
    return send("gw", CLOUD_TIMERS_CHANGED, "{}");
}

std::string StandInCloud::list() const {
    const CLOUD_HOME_S known = home();
    std::string text;
    for (const CLOUD_GATEWAY_S& gw : known.gateways)
        if (!gw.bound) text += gw.uuid + "  not bound\n";
    for (const auto& [id, device] : known.devices) {
        text += id + "  " + device.name + cluster_marks(known, id);
        if (id != device.gw) text += device.online ? "  online" : "  offline";
        if (!device.mcu_version.empty()) text += "  MCU " + device.mcu_version;
        text += '\n' + dp_lines(device, cloud_schema(dir(), device.pid));
    }
    return text;
}

int StandInCloud::send(std::string_view device, int protocol, std::string_view data,
                       std::string_view members, std::string* line) {
    CLOUD_STATE_S& st = *st_;
    const TARGET_S to = find_target(st, device);
    const std::string key = local_key_of(st, to.gw);
    const JSON_PTR json(cJSON_ParseWithLength(data.data(), data.size()));
    const JSON_PTR more(cJSON_ParseWithLength(members.data(), members.size()));
    if (key.empty() || !json || (!members.empty() && !cJSON_IsObject(more.get()))) return -2;

    const std::string payload = cloud_envelope(st, key, protocol, data, members);
    std::string shown = to.name + ' ';
    const cJSON* dps = cJSON_GetObjectItem(json.get(), "dps");
    if (protocol == DP_COMMAND && dps)
        shown += cloud_dps_text(dps);
    else
        shown += std::to_string(protocol) + ' ' + std::string(data);
    const std::string told = cloud_tell(st, "command", shown);
    if (line) *line = told;
    return cloud_publish(st, CLOUD_TO_DEVICE + to.gw, payload);
}

int StandInCloud::set(std::string_view device, int dp, std::string_view value, std::string* line) {
    const std::string id = device_id(device);
    const std::string name = std::to_string(dp);
    JSON_PTR item = json_parse_whole(value);
    if (!item) item.reset(cJSON_CreateString(std::string(value).c_str()));
    const JSON_PTR data(cJSON_CreateObject());
    cJSON_AddStringToObject(data.get(), "devId", id.c_str());
    cJSON* dps = cJSON_AddObjectToObject(data.get(), "dps");
    cJSON_AddItemToObject(dps, name.c_str(), item.release());
    st_->events.forget(CLOUD_EVENT_E::REPORT, id, name);
    return send(device, DP_COMMAND, json_text(data), "", line);
}

int StandInCloud::trans(const std::string& text) {
    const std::lock_guard lock(st_->mtx);  // answers read it
    return cloud_trans_put(st_->dir, text);
}

int StandInCloud::upgrade(std::string_view device, const std::string& path,
                          std::string_view version, const CLOUD_UPGRADE_S& how) {
    CLOUD_STATE_S& st = *st_;
    const TARGET_S to = find_target(st, device);
    std::string key;
    {
        const std::lock_guard lock(st.mtx);
        if (const auto* gw = cloud_find_gateway(st.home, to.gw)) key = gw->sec_key;
    }
    const std::string bytes = cloud_read_file(path);
    if (key.empty() || bytes.empty()) return -2;
    std::string served = bytes;
    if (how.spoilt) served[served.size() / 2] ^= 1;
    const std::string at = put_file(fs::path(path).filename().string(), served);
    if (at.empty()) return -2;

    const JSON_PTR info(cJSON_CreateObject());
    cJSON_AddNumberToObject(info.get(), "firmwareType", how.type);
    cJSON_AddStringToObject(info.get(), "version", std::string(version).c_str());
    cJSON_AddStringToObject(info.get(), "url", at.c_str());
    cJSON_AddNumberToObject(info.get(), "size", static_cast<double>(bytes.size()));
    const std::string digest = cloud_hex(cloud_file_digest(key, cloud_sha256(bytes)));
    cJSON_AddStringToObject(info.get(), "hmac", digest.c_str());
    if (to.device != to.gw) cJSON_AddStringToObject(info.get(), "cid", to.device.c_str());
    const std::string text = json_text(info);
    {
        const std::lock_guard lock(st.mtx);
        st.home.offers[to.device] = text;
    }
    return send(device, UPGRADE, text);
}

JSON_PTR StandInCloud::wait_request(std::string_view api, int timeout_ms,
                                    std::string_view gateway) {
    const std::string id = device_id(gateway);
    if (id.empty() && !gateway.empty()) return nullptr;
    const auto event = st_->events.take(CLOUD_EVENT_E::REQUEST, id, std::string(api), timeout_ms);
    return JSON_PTR(event ? cJSON_Parse(event->json.c_str()) : nullptr);
}

JSON_PTR StandInCloud::wait_report(std::string_view device, int dp, int timeout_ms,
                                   std::string* line) {
    const auto event =
        st_->events.take(CLOUD_EVENT_E::REPORT, device_id(device), std::to_string(dp), timeout_ms);
    if (event && line) *line = event->line;
    return JSON_PTR(event ? cJSON_Parse(event->json.c_str()) : nullptr);
}

JSON_PTR StandInCloud::wait_message(std::string_view device, int protocol, int timeout_ms) {
    const auto event = st_->events.take(CLOUD_EVENT_E::MESSAGE, device_id(device),
                                        std::to_string(protocol), timeout_ms);
    return JSON_PTR(event ? cJSON_Parse(event->json.c_str()) : nullptr);
}

void StandInCloud::fail(int count, int status) {
    const std::lock_guard lock(st_->mtx);
    st_->faults.fails = count;
    st_->faults.status = status;
    st_->faults.error_code.clear();
}

void StandInCloud::fail(int count, std::string_view error_code) {
    const std::lock_guard lock(st_->mtx);
    st_->faults.fails = count;
    st_->faults.status = 0;
    st_->faults.error_code = error_code;
}

void StandInCloud::spoil(int count, CLOUD_SPOIL_E how, std::string_view api) {
    const std::lock_guard lock(st_->mtx);
    st_->faults.spoils = count;
    st_->faults.spoil = how;
    st_->faults.spoil_api = api;
}

void StandInCloud::delay(int ms) {
    const std::lock_guard lock(st_->mtx);
    st_->faults.delay_ms = ms;
}

int StandInCloud::answer(std::string_view api, std::string_view result) {
    const JSON_PTR json(cJSON_ParseWithLength(result.data(), result.size()));
    if (!result.empty() && !json) return -2;
    const std::lock_guard lock(st_->mtx);
    if (result.empty())
        st_->faults.answers.erase(std::string(api));
    else
        st_->faults.answers[std::string(api)] = result;
    return 0;
}

std::string StandInCloud::put_file(std::string_view name, std::string_view bytes,
                                   CLOUD_FILE_S fault) {
    if (!cloud_is_name(name)) return {};
    std::ofstream(st_->dir + "/files/" + std::string(name), std::ios::binary) << bytes;
    const std::lock_guard lock(st_->mtx);
    st_->faults.files[std::string(name)] = fault;
    return url() + "/files/" + std::string(name);
}

std::string StandInCloud::get_file(std::string_view name) const {
    return cloud_is_name(name) ? cloud_read_file(st_->dir + "/files/" + std::string(name)) : "";
}

int StandInCloud::broker_restart() {
    return st_->broker.restart();
}

void StandInCloud::broker_stop() {
    st_->broker.halt();
}

void StandInCloud::broker_freeze(bool frozen) {
    st_->broker.freeze(frozen);
}

int StandInCloud::broker_certificate(const CLOUD_CERT_S& cert) {
    if (cloud_make_certificate(st_->dir, "broker", cert) != 0) return -1;
    return st_->broker.restart();
}

int StandInCloud::api_certificate(const CLOUD_CERT_S& cert) {
    return cloud_make_certificate(st_->dir, "api", cert);
}
