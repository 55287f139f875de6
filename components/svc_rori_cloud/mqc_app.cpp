#include "svc_rori_cloud/mqc_app.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "network_link/events.h"
#include "network_link/network_link.h"
#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/needs.h"

namespace {

constexpr const char* TOPIC_IN = "smart/device/in/";
constexpr const char* TOPIC_OUT = "smart/device/out/";
constexpr const char* TOPIC_OTHER_GATEWAY = "smart/mb/out/";

constexpr uint32_t PRO_DP_REPORT = 4;
constexpr uint32_t PRO_CMD = 5;
constexpr uint32_t PRO_UPGRADE_PROGRESS = 16;
constexpr uint32_t PRO_CMD_REQUEST = 22;
constexpr uint32_t PRO_CMD_REPORT = 23;
constexpr uint32_t PRO_NG_REQUEST = 55;
constexpr uint32_t PRO_EXT_REQUEST = 64;
constexpr uint32_t PRO_EXT_REPORT = 65;
constexpr std::array REQUEST_PROTOCOLS = {PRO_CMD_REQUEST, PRO_NG_REQUEST, PRO_EXT_REQUEST};

constexpr std::string_view LAN_VERSION = "3.5";
constexpr size_t HANDLER_MAX = 40;
constexpr int OPRT_REPLAYED = -5888;
constexpr int MESSAGE_AGE_MAX_S = 300;
constexpr uint32_t DEFAULT_TIMEOUT_S = 6;
constexpr int URL_AFTER_FAILURES = 5;
constexpr uint32_t HEALTH_THRESHOLD = 2;
constexpr uint32_t HEALTH_PERIOD_S = 60;

struct HANDLER_S {
    uint32_t protocol;
    MQC_PROTOCOL_CB run;
};

struct STATE_S {
    std::atomic<MqttClient*> client = nullptr;  // set once, never deleted
    const uint32_t source = uni_random_u32();   // of our serials in this process
    std::atomic<bool> in_health = false;        // the health item was added

    std::mutex mtx;  // guards everything below
    std::vector<HANDLER_S> handlers;
    std::map<std::pair<uint32_t, std::string>, MQC_REQUEST_CB> requests;
    std::function<int()> permit;
    GW_MQ_CTRL_KEY_CB find_key;
    std::string own_topic;
    std::set<std::string, std::less<>> other_topics;
    ReplayWindow window;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- receiving

int run_request(uint32_t protocol, cJSON* message) {
    cJSON* data = cJSON_GetObjectItem(message, "data");
    const std::string name = json_string(data, "reqType");
    MQC_REQUEST_CB run;
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        const auto it = st.requests.find({protocol, name});
        if (it != st.requests.end()) run = it->second;
    }
    if (run) return run(data);  // may take long, and may register others
    PR_WARN("undefined app mqtt protocol:%u, name:%s", protocol, uni_printable(name).c_str());
    return OPRT_NOT_FOUND;
}

void dispatch(cJSON* message) {
    const cJSON* number = cJSON_GetObjectItem(message, "protocol");
    if (!cJSON_IsNumber(number)) return;
    const auto protocol = static_cast<uint32_t>(number->valueint);
    std::vector<MQC_PROTOCOL_CB> handlers;
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        for (const HANDLER_S& handler : st.handlers)
            if (handler.protocol == protocol) handlers.push_back(handler.run);
    }
    if (std::ranges::find(REQUEST_PROTOCOLS, protocol) != REQUEST_PROTOCOLS.end())
        handlers.emplace_back([=](cJSON* all) { return run_request(protocol, all); });
    for (const MQC_PROTOCOL_CB& run : handlers) {
        const int ret = run(message);
        if (ret != OPRT_OK) PR_WARN("mq_pro:%u ret:%d", protocol, ret);
    }
}

// The window of serials is empty after a restart. Then only its sealed time tells
// a recorded command from a new one.
bool is_stale(const cJSON* message) {
    const cJSON* sent = cJSON_GetObjectItem(message, "t");
    return uni_time_check_time_sync() == 0 && cJSON_IsNumber(sent) &&
           sent->valuedouble + MESSAGE_AGE_MAX_S < uni_time_get_posix();
}

void receive(const MQTT_MESSAGE_S& message) {
    if (message.retained) return;  // a command of long ago
    if (get_gw_cntl()->ext_stat == GW_EXT_UPGRADE && !rori_devos_get_upgrade_cmd_allow()) {
        PR_WARN("gw at upgrade stat");
        return;
    }
    std::string json;
    if (const int ret = parse_data_with_cmd(PROTOCOL_CMD_CLOUD, message.payload, json); ret != 0) {
        PR_ERR("mqtt message refused:%d", ret);
        return;
    }
    const JSON_PTR root(cJSON_ParseWithLength(json.data(), json.size()));
    if (!root)
        PR_ERR("mqtt message is no json");
    else if (is_stale(root.get()))
        PR_ERR("mqtt message refused:%d, it is too old", OPRT_REPLAYED);
    else
        dispatch(root.get());
}

// --- the session

int with_client(void (MqttClient::*what)()) {
    MqttClient* client = state().client;
    if (!client) return OPRT_COM_ERROR;
    (client->*what)();
    return OPRT_OK;
}

// A refused login may mean that the cloud has removed the gateway. The answer
// to any request tells.
void ask_why_refused() {
    (void)tal_workq_schedule(WORKQ_SYSTEM, [] {  // else after the next refusal
        JSON_PTR result;
        (void)dynamic_cfg_get(DYNAMIC_CFG_TIMEZONE, result);
    });
}

void subscribe_own(MqttClient& client, const std::string& topic) {
    std::string before;
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        before = std::exchange(st.own_topic, topic);
    }
    if (before == topic) return;
    if (!before.empty()) client.unsubscribe(before);  // the gateway got another id
    client.subscribe(topic, 1, receive);
}

bool login(MQTT_LOGIN_S& who) {
    STATE_S& st = state();
    std::function<int()> permit;
    {
        const std::lock_guard lock(st.mtx);
        permit = st.permit;
    }
    if (permit && permit() == 0) return false;
    const auto gw = get_gw_cntl();
    if (gw->gw_if.id.empty() || gw->gw_ai.key.empty()) return false;
    if (gw->gw_ai.mqs_url.empty()) {
        cloud_urls_refresh();
        return false;
    }
    subscribe_own(*st.client, TOPIC_IN + gw->gw_if.id);
    who.url = gw->gw_ai.mqs_url;
    who.client_id = who.user = gw->gw_if.id;
    who.password = cloud_hex(cloud_key(gw->gw_ai.key, "mqtt"));
    who.ca_file = rori_tls_ca_file();
    return true;
}

void on_state(MQTT_STATE_E what, int failures) {
    switch (what) {
        case MQTT_STATE_E::UP:
            (void)EVENT_MQTT_CON.tell();  // subscribers log their own failures
            return;
        case MQTT_STATE_E::DOWN:
            (void)EVENT_MQTT_DISC.tell();
            return;
        case MQTT_STATE_E::BAD_CERT:
            cloud_urls_refresh();
            // The answer may bring the new certificate. Try that once without delay.
            if (failures == 1)
                (void)tal_workq_schedule(WORKQ_SYSTEM, [] { with_client(&MqttClient::wake); });
            return;
        case MQTT_STATE_E::REFUSED:
            ask_why_refused();
            break;
        case MQTT_STATE_E::FAILED:
            break;
    }
    if (failures % URL_AFTER_FAILURES == 0) cloud_urls_refresh();
}

void add_to_health(MqttClient& client) {
    if (state().in_health.exchange(true)) return;
    const int ret = rori_devos_health_add_node(
        HEALTH_THRESHOLD, HEALTH_PERIOD_S, [&client] { return client.is_blocked(); },
        [] {
            PR_ERR("notify: mqtt is blocked");
            (void)ty_publish_event("health.notify", const_cast<char*>("mqtt"));
        });
    if (ret < 0) state().in_health = false;  // the monitor has not started yet
}

// --- publishing

int publish(std::string_view topic, std::string_view payload, int qos, uint32_t timeout_s,
            MQC_DONE_CB done) {
    if (!get_mqc_conn_stat()) return OPRT_MQTT_OFFLINE;
    return state().client.load()->publish(topic, payload, qos, int64_t{timeout_s} * 1000,
                                          std::move(done));
}

int report(uint32_t protocol, uint32_t serial, std::string_view json, int qos, uint32_t timeout_s,
           MQC_DONE_CB done) {
    if (!get_mqc_conn_stat()) return OPRT_MQTT_OFFLINE;
    std::string payload;
    const int ret = pack_data_with_cmd(PROTOCOL_CMD_CLOUD, json, protocol, serial, payload);
    if (ret != OPRT_OK) return ret;
    return publish(TOPIC_OUT + get_gw_dev_id(), payload, qos, timeout_s, std::move(done));
}

int add_request(uint32_t protocol, std::string_view name, MQC_REQUEST_CB handler) {
    if (name.empty() || !handler) {
        PR_ERR("%s null", name.empty() ? "name" : "handler");
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const bool is_new =
        st.requests.try_emplace({protocol, std::string(name)}, std::move(handler)).second;
    return is_new ? OPRT_OK : OPRT_MQC_KNOWN;
}

}  // namespace

int mqc_app_init() {
    STATE_S& st = state();
    if (st.client) return OPRT_OK;
    st.client = new MqttClient("mqc", login, on_state);
    int ret = EVENT_LINK_SWITCH.listen("mqc", mqc_app_close);
    for (const auto& event : {EVENT_LINK_UP, EVENT_LAN_LINKAGE})
        if (ret == OPRT_OK)
            ret = event.listen("mqc", [] { return with_client(&MqttClient::wake); });
    return ret;
}

int mqc_app_start() {
    const int ret = with_client(&MqttClient::start);
    if (ret == OPRT_OK) add_to_health(*state().client);
    return ret;
}

int mqc_app_quit() {
    return with_client(&MqttClient::stop);
}

int mqc_app_disconnect() {
    return with_client(&MqttClient::stop);
}

int mqc_app_close() {
    return with_client(&MqttClient::reconnect);
}

int get_mqc_conn_stat() {
    const MqttClient* client = state().client;
    return client && client->is_up() && rori_svc_netmgr_linkage_is_up(NETMGR_LINK_ACTIVE) ? 1 : 0;
}

void mqc_app_reg_permit_conn_cb(std::function<int()> permit) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.permit = std::move(permit);
}

int iot_mqc_app_register_cb(uint32_t protocol, MQC_PROTOCOL_CB handler) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const size_t count = st.handlers.size();
    if (count < HANDLER_MAX) st.handlers.push_back({protocol, std::move(handler)});
    lock.unlock();
    if (count < HANDLER_MAX) {
        PR_DEBUG("mq_pro:%u cnt:%zu", protocol, count + 1);
        return OPRT_OK;
    }
    PR_ERR("handler cnt exceed:%zu", HANDLER_MAX);
    return OPRT_INVALID_PARM;
}

int mqc_app_reg_cmd_proto(std::string_view req_type, MQC_REQUEST_CB handler) {
    return add_request(PRO_CMD_REQUEST, req_type, std::move(handler));
}

int mqc_ng_reg_ext_proto(std::string_view req_type, MQC_REQUEST_CB handler) {
    return add_request(PRO_NG_REQUEST, req_type, std::move(handler));
}

int mqc_app_reg_ext_proto(std::string_view req_type, MQC_REQUEST_CB handler) {
    return add_request(PRO_EXT_REQUEST, req_type, std::move(handler));
}

int mqc_prot_data_rept(uint32_t protocol, std::string_view json, int qos, uint32_t timeout_s,
                       MQC_DONE_CB done) {
    return report(protocol, sf_get_serial_no(), json, qos, timeout_s, std::move(done));
}

int mqc_send_custom_mqtt_msg(uint32_t protocol, std::string_view json) {
    return mqc_prot_data_rept(protocol, json, 1, DEFAULT_TIMEOUT_S);
}

int mqc_send_custom_mqtt_msg_ext(uint32_t protocol, std::string_view json, std::string_view extra) {
    const auto gw = get_gw_cntl();
    std::string payload;
    const int ret = rori_pack_special_protocol_data(PROTOCOL_CMD_CLOUD, gw->gw_if.pv, json, extra,
                                                    protocol, sf_get_serial_no(), state().source,
                                                    gw->gw_ai.lckey, payload);
    if (ret != OPRT_OK) return ret;
    return publish(TOPIC_OUT + gw->gw_if.id, payload, 1, DEFAULT_TIMEOUT_S, {});
}

int mqc_app_cmd_proto_report(std::string_view json, int qos) {
    return mqc_prot_data_rept(PRO_CMD_REPORT, json, qos, DEFAULT_TIMEOUT_S);
}

int mqc_app_ext_proto_report(std::string_view json, int qos) {
    return mqc_prot_data_rept(PRO_EXT_REPORT, json, qos, DEFAULT_TIMEOUT_S);
}

int mqc_dp_report_async(uint32_t serial, std::string_view json, uint32_t timeout_s,
                        MQC_DONE_CB done) {
    return report(PRO_DP_REPORT, serial, json, 1, timeout_s, std::move(done));
}

int mqc_obj_dp_query(uint32_t serial, std::string_view json) {
    return report(PRO_DP_REPORT, serial, json, 1, DEFAULT_TIMEOUT_S, {});
}

int mqc_upgd_progress_rept(uint32_t percent, std::string_view dev_id, uint8_t firmware_type,
                           uint32_t remain_time_s) {
    const JSON_PTR body(cJSON_CreateObject());
    cJSON_AddNumberToObject(body.get(), "progress", percent);
    cJSON_AddNumberToObject(body.get(), "firmwareType", firmware_type);
    cJSON_AddNumberToObject(body.get(), "remainTime", remain_time_s);
    if (!dev_id.empty()) cJSON_AddStringToObject(body.get(), "cid", std::string(dev_id).c_str());
    return mqc_send_custom_mqtt_msg(PRO_UPGRADE_PROGRESS, json_text(body));
}

int mqc_subscribe_multi_topics_ext(std::span<const std::string> topics, MQC_TOPIC_CB receiver,
                                   bool skip) {
    STATE_S& st = state();
    MqttClient* client = st.client;
    if (!client || !receiver || topics.empty()) return OPRT_INVALID_PARM;
    for (const std::string& topic : topics) {
        {
            const std::lock_guard lock(st.mtx);
            const bool is_new = st.other_topics.insert(topic).second;
            if (!is_new && skip) continue;
        }
        client->subscribe(topic, 1, [receiver](const MQTT_MESSAGE_S& message) {
            receiver(message.topic, message.payload);
        });
    }
    return OPRT_OK;
}

int mqc_unsubscribe_multi_topics_ext(std::span<const std::string> topics) {
    STATE_S& st = state();
    MqttClient* client = st.client;
    if (!client || topics.empty()) return OPRT_INVALID_PARM;
    for (const std::string& topic : topics) {
        {
            const std::lock_guard lock(st.mtx);
            st.other_topics.erase(topic);
        }
        client->unsubscribe(topic);
    }
    return OPRT_OK;
}

int mqc_custom_pub_async(std::string_view payload, std::string_view topic, int qos,
                         uint32_t timeout_s, MQC_DONE_CB done) {
    if (topic.empty()) return OPRT_INVALID_PARM;
    return publish(topic, payload, qos, timeout_s, std::move(done));
}

int gw_mq_ctrl_init() {
    return OPRT_OK;
}

int gw_mq_ctrl_reg_key_cb(GW_MQ_CTRL_KEY_CB find_key) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.find_key = std::move(find_key);
    return OPRT_OK;
}

int gw_mq_ctrl_send(std::string_view gw_id, std::string_view json) {
    return gw_mq_ctrl_send_com_cmd(gw_id, PRO_CMD, json);
}

int gw_mq_ctrl_send_com_cmd(std::string_view gw_id, uint32_t protocol, std::string_view json) {
    if (gw_id.empty() || json.empty()) return OPRT_INVALID_PARM;
    if (!get_mqc_conn_stat()) return OPRT_MQ_CTRL_OFFLINE;
    STATE_S& st = state();
    GW_MQ_CTRL_KEY_CB find_key;
    {
        const std::lock_guard lock(st.mtx);
        find_key = st.find_key;
    }
    std::string key;
    std::string version;
    if (!find_key) return OPRT_NOT_FOUND;
    if (const int ret = find_key(gw_id, key, version); ret != OPRT_OK) return ret;
    return gw_mq_ctrl_send_com_cmd(gw_id, protocol, json, key, version);
}

int gw_mq_ctrl_send_com_cmd(std::string_view gw_id, uint32_t protocol, std::string_view json,
                            std::string_view local_key, std::string_view version) {
    std::string payload;
    const int ret = rori_pack_protocol_data(PROTOCOL_CMD_CLOUD, version, json, protocol,
                                            sf_get_serial_no(), state().source, local_key, payload);
    if (ret != OPRT_OK) return ret;
    return publish(TOPIC_OTHER_GATEWAY + std::string(gw_id), payload, 1, DEFAULT_TIMEOUT_S, {});
}

int pack_data_with_cmd(int cmd_type, std::string_view json, uint32_t protocol, uint32_t serial,
                       std::string& out) {
    const auto gw = get_gw_cntl();
    const bool is_lan = cmd_type == PROTOCOL_CMD_LAN;
    if (is_lan && gw->gw_if.lpv != LAN_VERSION) return OPRT_COM_ERROR;
    return rori_pack_protocol_data(cmd_type, is_lan ? gw->gw_if.lpv : gw->gw_if.pv, json, protocol,
                                   serial, state().source, gw->gw_ai.lckey, out);
}

int parse_data_with_cmd(int cmd_type, std::string_view payload, std::string& json) {
    const auto gw = get_gw_cntl();
    if (cmd_type == PROTOCOL_CMD_LAN) {
        if (gw->gw_if.lpv == LAN_VERSION)
            return rori_parse_protocol_data(gw->gw_if.lpv, payload, {}, json);
        PR_ERR("Data From LAN But No Match Parse %s", gw->gw_if.lpv.c_str());
        return OPRT_COM_ERROR;
    }
    PROTOCOL_HEAD_S head;
    std::string text;
    const int ret =
        rori_parse_protocol_data(cmd_type, gw->gw_if.pv, payload, gw->gw_ai.lckey, text, &head);
    if (ret != OPRT_OK) return ret;
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (!st.window.accept(head.source, head.serial)) return OPRT_REPLAYED;
    }
    json = std::move(text);
    return OPRT_OK;
}
