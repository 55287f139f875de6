// The MQTT side of the stand-in cloud: takes what gateways publish, keeps the
// values that they report and hands messages on between gateways and panels.
#include <poll.h>

#include <algorithm>
#include <future>
#include <sstream>

#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_screens.h"
#include "tools/cloud/cloud_state.h"

namespace {

using namespace std::chrono_literals;

constexpr int DP_REPORT = 4;
constexpr auto RETRY_PAUSE = 20ms;
constexpr int64_t PUBLISH_MS = 5000;
constexpr size_t SHOWN_MAX = 200;

void keep_values(CLOUD_STATE_S& st, const std::string& gw, const std::string& device,
                 const cJSON* dps, int64_t time_s) {
    const std::lock_guard lock(st.mtx);
    CLOUD_DEVICE_S& kept = st.home.devices[device];
    kept.gw = gw;
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, dps) {
        kept.dps[atoi(dp->string)] = json_text(dp);
        cloud_keep_report(kept, dp, (time_s > 0 ? time_s : cloud_time(st)) * 1000);
    }
    st.unsaved = true;
    st.to_save.notify_one();
}

std::string device_of(const std::string& gw, const cJSON* data) {
    const std::string cid = json_string(data, "cid");
    return cid.empty() ? gw : cid;
}

void on_report(CLOUD_STATE_S& st, const std::string& gw, const cJSON* data, int64_t time_s) {
    const cJSON* dps = cJSON_GetObjectItem(data, "dps");
    const std::string device = device_of(gw, data);
    keep_values(st, gw, device, dps, time_s);
    std::string name;
    {
        const std::lock_guard lock(st.mtx);
        name = cloud_short_name(st.home, device);
    }
    const std::string line = cloud_tell(st, "report", name + ' ' + cloud_dps_text(dps));
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, dps)
        st.events.add({CLOUD_EVENT_E::REPORT, device, dp->string, json_text(dp), line});
}

struct OPENED_S {
    std::string name;
    JSON_PTR message;
    int protocol = 0;
};

// Opens a message to or from a gateway.
OPENED_S open_message(CLOUD_STATE_S& st, const std::string& gw, const std::string& payload) {
    OPENED_S out;
    std::string key;
    {
        const std::lock_guard lock(st.mtx);
        if (const auto* found = cloud_find_gateway(st.home, gw)) key = found->local_key;
        out.name = cloud_short_name(st.home, gw);
    }
    std::string text;
    if (rori_parse_protocol_data(PROTOCOL_CMD_CLOUD, "2.3", payload, key, text) != 0) return out;
    out.message.reset(cJSON_Parse(text.c_str()));
    const cJSON* protocol = cJSON_GetObjectItem(out.message.get(), "protocol");
    if (cJSON_IsNumber(protocol)) out.protocol = protocol->valueint;
    return out;
}

void let_families_hear(CLOUD_STATE_S& st, const std::string& gw, int protocol, const cJSON* data) {
    {
        const std::lock_guard lock(st.mtx);
        CLOUD_GATEWAY_S* from = cloud_find_gateway(st.home, gw);
        if (!from || !cloud_hear(st.home, *from, protocol, data)) return;
    }
    st.changed.notify_all();
    (void)cloud_save(st);  // told by itself
}

void on_device_message(CLOUD_STATE_S& st, const std::string& gw, const std::string& payload) {
    const OPENED_S opened = open_message(st, gw, payload);
    if (!opened.message) {
        cloud_tell(st, "refused", opened.name + ": a message that does not open");
        return;
    }
    const cJSON* data = cJSON_GetObjectItem(opened.message.get(), "data");
    let_families_hear(st, gw, opened.protocol, data);
    std::string line;
    const bool is_echo =
        cJSON_HasObjectItem(data, "mbid");  // of a group command: no device said it
    if (opened.protocol == DP_REPORT && !is_echo &&
        cJSON_IsObject(cJSON_GetObjectItem(data, "dps")))
        on_report(st, gw, data, json_int(opened.message.get(), "t"));
    else
        line = cloud_tell(st, "message",
                          opened.name + ' ' + std::to_string(opened.protocol) + ' ' +
                              json_text(data).substr(0, SHOWN_MAX));
    st.events.add({CLOUD_EVENT_E::MESSAGE, gw, std::to_string(opened.protocol),
                   json_text(opened.message.get()), line});
}

void on_panel_message(CLOUD_STATE_S& st, const std::string& gw, const std::string& payload) {
    const OPENED_S opened = open_message(st, gw, payload);
    const std::string line =
        cloud_tell(st, "panel", "to " + opened.name + ' ' + std::to_string(opened.protocol));
    const cJSON* data = cJSON_GetObjectItem(opened.message.get(), "data");
    const cJSON* dps = cJSON_GetObjectItem(data, "dps");
    if (!cJSON_IsObject(dps)) return;
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, dps)
        st.events.add(
            {CLOUD_EVENT_E::COMMAND, device_of(gw, data), dp->string, json_text(dp), line});
}

struct ROAD_S {
    std::string_view from;
    std::string_view to;
    void (*look)(CLOUD_STATE_S& st, const std::string& gw, const std::string& payload);
};
constexpr ROAD_S ROADS[] = {
    {"smart/device/out/", CLOUD_FROM_DEVICE, on_device_message},
    {"smart/mb/out/", CLOUD_TO_DEVICE, on_panel_message},
};

// `client` lives until its last callback has ended; `st.mqtt` is empty by then.
void take_road(CLOUD_STATE_S& st, MqttClient& client, const ROAD_S& road,
               const MQTT_MESSAGE_S& message) {
    const std::string gw = message.topic.substr(road.from.size());
    // First: a panel that hears the copy must not fetch older values after it.
    road.look(st, gw, message.payload);
    // A lost copy for a panel is no harm: it asks again.
    (void)client.publish(std::string(road.to) + gw, message.payload, 1, PUBLISH_MS);
}

void on_log(CLOUD_STATE_S& st, const MQTT_MESSAGE_S& message) {
    cloud_tell(st, "log", message.topic + ' ' + std::to_string(message.payload.size()) + " bytes");
}

// Under the lock.
void set_online(CLOUD_STATE_S& st, std::string_view id, bool online) {
    const auto found = st.home.devices.find(id);
    if (found == st.home.devices.end() || found->second.gw != id) return;
    found->second.online = online;
    st.untold = true;
    st.to_tell.notify_one();
}

// The broker tells "TIME: Client ID ..." when a session ends, but not when a new one takes over.
void on_broker_notice(CLOUD_STATE_S& st, const MQTT_MESSAGE_S& message) {
    std::istringstream words(message.payload);
    std::string time, first, id;
    if (!(words >> time >> first >> id) || first != "Client") return;
    const std::lock_guard lock(st.mtx);
    set_online(st, id, false);
}

// The broker tells "TIME: CLIENT QOS TOPIC" for each subscription.
void on_subscription(CLOUD_STATE_S& st, const MQTT_MESSAGE_S& message) {
    const std::string topic = message.payload.substr(message.payload.rfind(' ') + 1);
    {
        const std::lock_guard lock(st.mtx);
        st.listens[topic]++;
        st.last_listen[topic] = ++st.listen_count;
        if (topic.starts_with(CLOUD_TO_DEVICE))
            set_online(st, topic.substr(topic.rfind('/') + 1), true);
    }
    st.changed.notify_all();
}

}  // namespace

// The MQTT library waits for its open connections with `poll`, a second at a
// time, and looks at new ones in between: a connect takes up to two seconds. Who
// runs gateways beside their cloud shall not wait that long, so this takes the
// place of `poll`. The library is known by a flag that means nothing there, so
// nobody else sets it.
extern "C" int short_poll(pollfd* fds, nfds_t count, int timeout_ms) __asm__("poll");
int short_poll(pollfd* fds, nfds_t count, int timeout_ms) {
    constexpr int SHORT_MS = 10;
    const bool is_library = count > 0 && (fds[0].events & POLLNVAL);
    if (is_library) timeout_ms = std::min(timeout_ms, SHORT_MS);
    const timespec timeout = {timeout_ms / 1000, timeout_ms % 1000 * 1'000'000L};
    return ppoll(fds, count, timeout_ms < 0 ? nullptr : &timeout, nullptr);
}

void cloud_mqtt_start(CLOUD_STATE_S& st) {
    const auto login = [&st](MQTT_LOGIN_S& out) {
        // Whoever lets the broker freeze for long still hears all that comes when it goes on: it
        // acknowledges that, so nobody sends it again.
        constexpr int KEEP_ALIVE_S = 3600;
        out = {st.host + ':' + std::to_string(st.mqtt_port),
               "cloud",
               "cloud",
               st.password,
               st.dir + "/broker-cert.pem",
               KEEP_ALIVE_S};
        return true;
    };
    const auto state = [&st](MQTT_STATE_E to, int) {
        // Logins may have changed while this broker was reading them.
        if (to == MQTT_STATE_E::UP) st.broker.reload();
        st.changed.notify_all();
    };
    st.mqtt = std::make_unique<MqttClient>("cloud", login, state);
    MqttClient& client = *st.mqtt;
    for (const ROAD_S& road : ROADS)
        client.subscribe(
            std::string(road.from) + '+', 1,
            [&st, &client, &road](const auto& message) { take_road(st, client, road, message); });
    st.mqtt->subscribe("$SYS/broker/log/M/subscribe", 0,
                       [&st](const auto& message) { on_subscription(st, message); });
    st.mqtt->subscribe("$SYS/broker/log/N", 0,
                       [&st](const auto& message) { on_broker_notice(st, message); });
    st.mqtt->subscribe("log/#", 0, [&st](const auto& message) { on_log(st, message); });
    st.mqtt->start();
}

void cloud_mqtt_wait_down(const CLOUD_STATE_S& st, int timeout_ms) {
    const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout_ms);
    while (st.mqtt && st.mqtt->is_up() && std::chrono::steady_clock::now() < until)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

bool cloud_mqtt_wait_up(CLOUD_STATE_S& st, int timeout_ms) {
    if (!st.mqtt) return false;
    const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout_ms);
    while (!st.mqtt->is_up()) {
        if (std::chrono::steady_clock::now() > until) return false;
        st.mqtt->wake();  // the broker may be back before the next attempt is due
        std::unique_lock lock(st.mtx);
        st.changed.wait_for(lock, RETRY_PAUSE);
    }
    return true;
}

int cloud_publish(CLOUD_STATE_S& st, const std::string& topic, const std::string& payload) {
    const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(PUBLISH_MS);
    int ret = OPRT_MQTT_OFFLINE;
    // A session that has just been lost fails it; the next one can still do it.
    while (ret != 0 && std::chrono::steady_clock::now() < until) {
        if (!cloud_mqtt_wait_up(st, PUBLISH_MS)) return OPRT_MQTT_OFFLINE;
        const auto result = std::make_shared<std::promise<int>>();
        ret = st.mqtt->publish(topic, payload, 1, PUBLISH_MS,
                               [result](int code) { result->set_value(code); });
        if (ret == 0) ret = result->get_future().get();
        if (ret != 0) std::this_thread::sleep_for(RETRY_PAUSE);
    }
    return ret;
}

uint32_t cloud_next_serial(CLOUD_STATE_S& st) {
    const std::lock_guard lock(st.mtx);
    st.home.serial = std::max(st.home.serial + 1, static_cast<uint32_t>(time(nullptr)));
    return st.home.serial;
}

std::string cloud_envelope(CLOUD_STATE_S& st, const std::string& key, int protocol,
                           std::string_view data, std::string_view members) {
    const std::string head = protocol_head({"2.3", cloud_next_serial(st), st.source});
    const std::string text = protocol_text(uint32_t(protocol), cloud_time(st), data, members);
    return head + cloud_seal(key, head, text);
}
