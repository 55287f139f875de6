// Client of a broker on the local network.
//
// It connects, subscribes its topics, and connects again when the connection
// is lost. A connect or a subscription that fails is final: the status
// callback says false, and the application makes a new client.
//
// Other threads may publish while the client is replaced, so keep it shared
// and copy the pointer before each use:
//   std::shared_ptr<Mqtt2> client(Mqtt2::create(...), Mqtt2::delLater);
//
// The callbacks run on other threads, one at a time, while all MQTT traffic of
// the process stands still, and may come before `create` returns. They may
// publish and remove the client; all else they hand to another thread. Above
// all they must not use a data store, whose callbacks publish.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/json_ptr.h"

namespace ravlo {

class Mqtt2 final {
public:
    // True for each confirmed subscription, false for each loss or failure.
    using STATUS_CB = std::function<void(bool connected)>;
    // A peer with this client ends its payload with a NUL; others may not.
    using MESSAGE_CB = std::function<void(const std::string& topic, std::string_view payload)>;

    // Returns at once. `uri` looks like tcp://192.168.1.2:1883. An empty id is
    // replaced by one of our own.
    static Mqtt2* create(const std::string& uri, const std::vector<std::string>& topics,
                         unsigned keepAlive_s, const std::string& clientId = "",
                         STATUS_CB status = nullptr, MESSAGE_CB message = nullptr);

    // Removes the client soon; it must not be used any more. No callback starts
    // from now on, but one may still be running.
    static void delLater(Mqtt2* client);

    // At QoS 2, with a NUL at the end. False: not connected, nothing is kept.
    bool publish(const std::string& topic, const std::string& text);
    bool publishJson(const std::string& topic, const cJSON* json);

    bool isReady() const;  // a subscription is confirmed

private:
    struct LIBRARY;  // what the MQTT library calls back

    Mqtt2(const std::string& uri, const std::vector<std::string>& topics, unsigned keepAlive_s,
          const std::string& clientId, STATUS_CB status, MESSAGE_CB message);
    ~Mqtt2();
    bool hand_over(std::function<void()> job, bool is_last = false);
    void open();
    void connect();
    void subscribe();
    void give_up();
    void fail();
    void report(bool connected);

    const std::string uri;
    const std::vector<std::string> topics;
    const unsigned keepAlive_s;
    const std::string clientId;
    const STATUS_CB _mqttStatusChanged_cb;
    const MESSAGE_CB _mqttMessageArrived_cb;

    std::atomic<void*> client{nullptr};  // the library's handle
    std::atomic<int> state{0};
    std::atomic<bool> deleting{false};
};

}  // namespace ravlo
