#include "svc_rori_cloud/mqtt_direct.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "network_link/events.h"
#include "runtime/callback.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/mqtt_client.h"

namespace {

constexpr const char* TOPIC = "d/ai/";
constexpr std::string_view VERSION = "2.3";
constexpr int PRO_ACTIVATION = 46;
constexpr size_t CALLBACK_MAX = 3;
constexpr size_t REGION_SIZE = 2;
constexpr size_t TOKEN_SIZE = 8;
constexpr size_t ENV_MAX = 4;
constexpr int URL_AFTER_FAILURES = 5;

struct STATE_S {
    std::mutex mtx;  // guards everything below; the client's calls only post
    std::vector<MQTT_DIRECT_CB> callbacks;
    uint32_t starts = 0;           // so far
    uint32_t present = 0;          // number of the start that counts; 0: stopped
    MqttClient* client = nullptr;  // since the first start
    std::string topic;
    ReplayWindow window;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void receive(const MQTT_MESSAGE_S& message) {
    if (message.retained) return;  // a token of long ago
    const std::string key = cloud_key(get_gw_cntl()->gw_bi.auth_key, "direct");
    std::string json;
    PROTOCOL_HEAD_S head;
    const int ret =
        rori_parse_protocol_data(PROTOCOL_CMD_CLOUD, VERSION, message.payload, key, json, &head);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_new = ret == OPRT_OK && st.window.accept(head.source, head.serial);
    const std::vector<MQTT_DIRECT_CB> callbacks = st.callbacks;
    lock.unlock();
    if (!is_new) {
        PR_ERR("direct message refused:%d", ret);
        return;
    }
    const JSON_PTR root(cJSON_ParseWithLength(json.data(), json.size()));
    if (json_number(root.get(), "protocol") != PRO_ACTIVATION) return;
    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    const std::string region = json_string(data, "region");
    const std::string token = json_string(data, "token");
    const std::string env = json_string(data, "env");
    if (region.size() != REGION_SIZE || token.size() != TOKEN_SIZE || env.size() > ENV_MAX) {
        PR_ERR("activation text refused");
        return;
    }
    for (const MQTT_DIRECT_CB& tell : callbacks) tell(region + token + env);
}

bool login(MQTT_LOGIN_S& who) {
    const auto gw = get_gw_cntl();
    if (gw->gw_bi.uuid.empty() || gw->gw_ai.mqs_url.empty()) return false;
    who.url = gw->gw_ai.mqs_url;
    who.client_id = who.user = gw->gw_bi.uuid;
    who.password = cloud_hex(cloud_key(gw->gw_bi.auth_key, "mqtt"));
    who.ca_file = rori_tls_ca_file();
    return true;
}

void on_state(MQTT_STATE_E what, int failures) {
    const bool is_gone = what == MQTT_STATE_E::DOWN || what == MQTT_STATE_E::REFUSED;
    if (what == MQTT_STATE_E::UP) (void)ty_publish_event("mqtt.dir.con");
    if (is_gone) (void)ty_publish_event("mqtt.dir.disc");
    const bool is_stuck = failures > 0 && failures % URL_AFTER_FAILURES == 0;
    if (what == MQTT_STATE_E::BAD_CERT || is_stuck) cloud_urls_refresh();
}

MqttClient& client() {
    static auto* made = new MqttClient("mqc_direct", login, on_state);
    return *made;
}

// These events do nothing to a stopped client. Subscribing again does nothing either.
void follow_network() {
    (void)EVENT_LINK_SWITCH.listen("mqc_direct", [] {  // can't fail, as the next
        client().reconnect();
        return OPRT_OK;
    });
    const auto wake = [] {
        client().wake();
        return OPRT_OK;
    };
    for (const auto& event : {EVENT_LINK_UP, EVENT_LAN_LINKAGE})
        (void)event.listen("mqc_direct", wake);
}

// With the lock held.
void connect(STATE_S& st) {
    const std::string topic = TOPIC + get_gw_cntl()->gw_bi.uuid;
    if (topic != st.topic) {
        if (!st.topic.empty()) st.client->unsubscribe(st.topic);
        st.client->subscribe(topic, 1, receive);
        st.topic = topic;
    }
    st.client->start();
}

}  // namespace

int rori_svc_mqtt_direct_reg_cb(MQTT_DIRECT_CB on_activation) {
    if (!on_activation) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const bool is_known = std::ranges::any_of(
        st.callbacks, [&](const auto& known) { return same_callback(known, on_activation); });
    if (is_known) return OPRT_OK;
    if (st.callbacks.size() == CALLBACK_MAX) return OPRT_QUEUE_FULL;
    st.callbacks.push_back(std::move(on_activation));
    return OPRT_OK;
}

int rori_svc_mqtt_direct_start() {
    STATE_S& st = state();
    uint32_t mine = 0;
    {
        const std::lock_guard lock(st.mtx);
        if (st.present) return OPRT_OK;
        st.present = mine = ++st.starts;
    }
    const int ret = http_iot_dns_get_cloud_url();
    MqttClient& made = client();
    follow_network();
    const std::lock_guard lock(st.mtx);
    st.client = &made;
    if (st.present != mine) return ret;  // stopped meanwhile, perhaps started anew
    if (ret == OPRT_OK)
        connect(st);
    else
        st.present = 0;
    return ret;
}

void rori_svc_mqtt_direct_stop() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (st.present && st.client) st.client->stop();
    st.present = 0;
}

int rori_svc_mqtt_direct_is_connected() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.client && st.client->is_up() ? 1 : 0;
}
