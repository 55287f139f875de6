// One session with an MQTT broker: connects, comes back after a loss, renews
// its subscriptions and tells the end of every publish. Knows no gateway.
//
//   state        event                                       next
//   stopped      start                                       connecting
//   connecting   no login or connect failed                  waiting 1, 2, 4 .. 60 s
//   connecting   connected and subscribed                    up
//   up           lost, reconnect, its own address is gone    connecting
//   up           lost within 5 s                             waiting
//   waiting      time over, wake                             connecting
//   any          stop                                        stopped
//
// Every method may be called from any thread, also from a callback of this
// client, and none waits for the network. The broker's certificate and host
// name are always checked.
//
// The wait grows with each failure, up to a quarter longer at random, and begins
// at 1 s again after a session of at least 5 s: brokers that come back after an
// outage often go once more. A connect that `reconnect` or `wake` finds under way
// is repeated at once when it fails.
//
// Callbacks run one at a time on the client's queue `name`, except the ends of
// publishes: those run on `name`_ack, so that a callback may wait for them.
// Up to 1000 received messages and 4 MiB wait for their callback; more are lost,
// as is any message above 256 KiB.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

constexpr int OPRT_MQTT_OFFLINE = -5890;

struct MQTT_LOGIN_S {
    std::string url;  // host and port
    std::string client_id;
    std::string user;
    std::string password;
    std::string ca_file;
    int keep_alive_s = 20;  // a dead network is noticed after up to three times that
};

struct MQTT_MESSAGE_S {
    std::string topic;
    std::string payload;
    bool retained = false;
};

enum class MQTT_STATE_E {
    UP,       // connected, and the broker has confirmed the subscriptions
    DOWN,     // once after each UP: lost, stopped, or connecting anew
    FAILED,   // a connect failed
    REFUSED,  // the broker refused the login
    BAD_CERT  // the broker's certificate was refused
};

// Asked before each connect; false: none now, try again later.
using MQTT_LOGIN_CB = std::function<bool(MQTT_LOGIN_S& login)>;
// `failures` counts failed connects in a row, this one included.
using MQTT_STATE_CB = std::function<void(MQTT_STATE_E state, int failures)>;
using MQTT_MESSAGE_CB = std::function<void(const MQTT_MESSAGE_S& message)>;
using MQTT_DONE_CB = std::function<void(int result)>;

// Lets small messages leave at once on this process's connections to that broker.
// The client does it for itself.
void mqtt_send_at_once(const std::string& url);

class MqttClient final {
public:
    MqttClient(std::string name, MQTT_LOGIN_CB login, MQTT_STATE_CB state);
    // Stops without telling anybody; no callback runs once it has returned.
    // Not from a callback of this client.
    ~MqttClient();
    MqttClient(const MqttClient&) = delete;
    MqttClient& operator=(const MqttClient&) = delete;

    void start();
    void stop();
    void reconnect();  // drops the session and connects anew; nothing while stopped
    // The network is back, or has given another address: ends a wait between two attempts,
    // and a session from an address that is gone.
    void wake();
    bool is_up() const;
    // For a health check: no job was taken from the queue since the last call,
    // although some wait.
    bool is_blocked() const;

    // Kept until `unsubscribe`, whatever happens to the session. A topic that
    // is known gets the new receiver. Wildcards are allowed.
    void subscribe(std::string_view topic, int qos, MQTT_MESSAGE_CB receiver);
    void unsubscribe(std::string_view topic);

    // 0: `done` (may be empty) is called exactly once, with 0 or an error, at
    // the latest when the time is over. Else it is never called:
    // -5890 offline, -24 when 1000 publishes are open, or the library's code.
    int publish(std::string_view topic, std::string_view payload, int qos, int64_t timeout_ms,
                MQTT_DONE_CB done = {});

private:
    struct STATE_S;
    std::shared_ptr<STATE_S> st_;
};
