// A small gateway for the tests of the stand-in cloud: it knows the wire, not
// the core. Unbound, it waits for a token and activates itself. Bound, it
// answers each command with a report of the same values.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"
#include "svc_rori_cloud/mqtt_client.h"

struct API_ANSWER_S {
    int status = 0;      // HTTP; 0: no answer
    bool opens = false;  // the answer is whole and belongs to the request
    JSON_PTR json;
};

class SmallGateway final {
public:
    // `cloud` is the object "rori"."cloud" of a configuration file.
    SmallGateway(const std::string& cloud, std::string uuid, std::string auth_key);

    int fetch_urls();
    // Waits for the token of the home.
    void start_unbound();
    // Activates without a session, with a token that it asks for itself.
    bool activate_alone();
    // Signed with the device's key once it has one, else with the auth key.
    API_ANSWER_S request(const std::string& api, const std::string& body = "{}");
    API_ANSWER_S request_as(const std::string& sender, const std::string& secret,
                            const std::string& api, const std::string& body);
    int report(const std::string& data);
    // Like a panel that switches something at this gateway.
    int command_as_panel(const std::string& data);

    bool is_online() const;
    bool was_refused() const;
    std::string dev_id() const;
    std::string ca_path() const { return ca_; }

private:
    void on_token(const MQTT_MESSAGE_S& message);
    void on_command(const MQTT_MESSAGE_S& message);
    bool activate(const std::string& token);
    void start_session();
    int publish(const std::string& topic, int protocol, const std::string& data);

    struct KEYS_S {
        std::string dev_id, sec_key, local_key;
    };
    KEYS_S keys() const;

    std::string url_, ca_, uuid_, auth_key_;
    std::string api_url_, mqtt_url_;
    uint32_t serial_ = 0;

    mutable std::mutex mtx_;  // guards everything below
    KEYS_S keys_;
    bool refused_ = false;

    std::unique_ptr<MqttClient> session_;
    std::unique_ptr<MqttClient> direct_;  // the first to go
};
