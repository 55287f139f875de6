// The gateway's session with the cloud's broker: who handles which message, and
// the calls that publish.
//
//   iot_mqc_app_register_cb(5, [](cJSON* message) { return on_command(message); });
//   mqc_app_start();
//
// Handlers and "mqtt.con" run on the queue "mqc", one at a time: hand long work
// on. Publish callbacks run on "mqc_ack", so a handler may wait for its own.
//
// "mqtt.con" tells that the broker takes and delivers messages, "mqtt.disc"
// follows once each. get_mqc_conn_stat has changed before either.
//
// Call from any thread; no call waits for the network. Every publish gives
// -5890 while offline. A call that fails never calls its callback; one that
// returns 0 calls it exactly once, with 0 or an error.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"
#include "svc_rori_cloud/mqtt_client.h"

// --- the session

int mqc_app_init();   // once, before all others
int mqc_app_start();  // connects as soon as it can, and again after each loss
int mqc_app_quit();   // both: stays away until the next start
int mqc_app_disconnect();
int mqc_app_close();  // drops the session and connects again
int get_mqc_conn_stat();

// Asked before each connect, on the queue "mqc"; 0 refuses it.
void mqc_app_reg_permit_conn_cb(std::function<int()> permit);

// --- receiving

// Gets the whole message {"protocol","t","data"}. It may detach members; a
// handler that is registered later then misses them. A message that was here
// before reaches nobody, nor does one that is older than 5 minutes.
using MQC_PROTOCOL_CB = std::function<int(cJSON* message)>;
int iot_mqc_app_register_cb(uint32_t protocol, MQC_PROTOCOL_CB handler);  // -2: 40 are there
inline int rori_iot_clock_update_mqtt_register(MQC_PROTOCOL_CB handler) {
    return iot_mqc_app_register_cb(501, std::move(handler));
}

// Requests by name, in the protocols 22, 55 and 64. The handler gets the object
// that carries "reqType"; most requests have their arguments in its "data".
// -2 without name or handler; OPRT_MQC_KNOWN for a known name: the first handler
// stays.
constexpr int OPRT_MQC_KNOWN = -4;
using MQC_REQUEST_CB = std::function<int(cJSON* request)>;
int mqc_app_reg_cmd_proto(std::string_view req_type, MQC_REQUEST_CB handler);
int mqc_ng_reg_ext_proto(std::string_view req_type, MQC_REQUEST_CB handler);
int mqc_app_reg_ext_proto(std::string_view req_type, MQC_REQUEST_CB handler);

// --- publishing, on the gateway's own topic

using MQC_DONE_CB = MQTT_DONE_CB;  // (result)
int mqc_prot_data_rept(uint32_t protocol, std::string_view json, int qos, uint32_t timeout_s,
                       MQC_DONE_CB done = {});
int mqc_send_custom_mqtt_msg(uint32_t protocol, std::string_view json);
// The members of the JSON object `extra` follow "data".
int mqc_send_custom_mqtt_msg_ext(uint32_t protocol, std::string_view json, std::string_view extra);
int mqc_app_cmd_proto_report(std::string_view json, int qos = 1);  // protocol 23
int mqc_app_ext_proto_report(std::string_view json, int qos = 1);  // protocol 65

// Reports of data points, protocol 4, under a serial that they already have.
int mqc_dp_report_async(uint32_t serial, std::string_view json, uint32_t timeout_s,
                        MQC_DONE_CB done);
int mqc_obj_dp_query(uint32_t serial, std::string_view json);

// Protocol 16. An empty device id means the gateway itself.
int mqc_upgd_progress_rept(uint32_t percent, std::string_view dev_id, uint8_t firmware_type,
                           uint32_t remain_time_s);

// --- other topics, raw bytes

using MQC_TOPIC_CB = std::function<void(std::string_view topic, std::string_view payload)>;
// Kept over lost sessions. `skip`: topics that are subscribed keep their receiver.
int mqc_subscribe_multi_topics_ext(std::span<const std::string> topics, MQC_TOPIC_CB receiver,
                                   bool skip);
int mqc_unsubscribe_multi_topics_ext(std::span<const std::string> topics);
int mqc_custom_pub_async(std::string_view payload, std::string_view topic, int qos,
                         uint32_t timeout_s = 6, MQC_DONE_CB done = {});

// --- other gateways

constexpr int OPRT_MQ_CTRL_OFFLINE = -916;
// Looks up local key and protocol version of a gateway; 0 when it has both.
using GW_MQ_CTRL_KEY_CB =
    std::function<int(std::string_view gw_id, std::string& local_key, std::string& version)>;
int gw_mq_ctrl_init();
int gw_mq_ctrl_reg_key_cb(GW_MQ_CTRL_KEY_CB find_key);
int gw_mq_ctrl_send(std::string_view gw_id, std::string_view json);  // protocol 5
int gw_mq_ctrl_send_com_cmd(std::string_view gw_id, uint32_t protocol, std::string_view json);
// For a caller that knows them itself.
int gw_mq_ctrl_send_com_cmd(std::string_view gw_id, uint32_t protocol, std::string_view json,
                            std::string_view local_key, std::string_view version);

// --- envelopes with the gateway's own version and local key

// `cmd_type`: PROTOCOL_CMD_LAN or PROTOCOL_CMD_CLOUD of cloud_envelope.h. -1 for
// another version than the gateway's, -2 for a missing argument; from the cloud
// also -5888 for a message that was here before.
int pack_data_with_cmd(int cmd_type, std::string_view json, uint32_t protocol, uint32_t serial,
                       std::string& out);
int parse_data_with_cmd(int cmd_type, std::string_view payload, std::string& json);
