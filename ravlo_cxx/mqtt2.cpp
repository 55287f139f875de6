#include "ravlo_cxx/mqtt2.h"

#include <MQTTAsync.h>
#include <openssl/crypto.h>

#include <algorithm>
#include <condition_variable>
#include <ctime>
#include <deque>
#include <mutex>
#include <thread>

#include "ravlo_cxx/console.h"
#include "runtime/json_ptr.h"

// The library runs its callbacks with its one global lock held. There only
// subscribe, disconnect, send and the free functions are safe to call; the rest
// is done by one worker thread. No lock of ours is ever held while the library
// is called.

namespace {

constexpr int QOS = 2;

// The library's threads go on while the process exits, so OpenSSL, which it uses
// for every client, must not clean up behind their backs. Only the very first call
// of OpenSSL can say so.
[[maybe_unused]] const int openssl_stays = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

enum STATE_E {
    OFFLINE = 0,
    CONNECTING = 1,
    SUBSCRIBING = 2,
    READY = 3,
};

struct WORKER_S {
    std::mutex mtx;  // guards `jobs`, and that a removed client gets none
    std::condition_variable wake;
    std::deque<std::function<void()>> jobs;
};

[[noreturn]] void work(WORKER_S& worker) {
    for (;;) {
        std::unique_lock lock(worker.mtx);
        worker.wake.wait(lock, [&] { return !worker.jobs.empty(); });
        const auto job = std::move(worker.jobs.front());
        worker.jobs.pop_front();
        lock.unlock();
        job();
    }
}

WORKER_S& worker() {
    static auto* started = [] {
        auto* made = new WORKER_S;
        std::thread([made] { work(*made); }).detach();
        return made;
    }();
    return *started;
}

// Two clients with one id would push each other out for ever.
std::string own_id() {
    static std::atomic<int64_t> last{0};
    int64_t before = last;
    int64_t id = 0;
    do id = std::max<int64_t>(time(nullptr), before + 1);
    while (!last.compare_exchange_weak(before, id));
    return "mqtt2_" + std::to_string(id);
}

}  // namespace

namespace ravlo {

// Context of each callback is the client.
struct Mqtt2::LIBRARY {
    static Mqtt2& self(void* context) { return *static_cast<Mqtt2*>(context); }

    static void onConnect(void* context, MQTTAsync_successData*) {
        KIT_GOOD("Successful connection");
        self(context).subscribe();
    }

    static void onConnectFailure(void* context, MQTTAsync_failureData* response) {
        KIT_FAIL("Connect failed, rc %d", response ? response->code : 0);
        self(context).fail();
    }

    static void onSubscribe(void* context, MQTTAsync_successData*) {
        Mqtt2& me = self(context);
        if (me.state < SUBSCRIBING) return;  // late, the client has given up
        KIT_GOOD("Subscribe succeeded");
        me.state = READY;
        me.report(true);
    }

    static void onSubscribeFailure(void* context, MQTTAsync_failureData* response) {
        Mqtt2& me = self(context);
        // While a client is destroyed its subscriptions fail, in a thread that
        // must not call the library again.
        if (me.state < SUBSCRIBING || me.deleting) return;
        KIT_FAIL("Subscribe failed, rc %d", response ? response->code : 0);
        me.give_up();
    }

    static void connlost(void* context, char* cause) {
        Mqtt2& me = self(context);
        if (me.state == OFFLINE) return;  // has given up; the broker only hung up first
        KIT_FAIL("Connection lost");
        if (cause) KIT_FAIL("     cause: %s", cause);
        KIT_GOOD("Reconnecting");
        me.state = CONNECTING;
        me.report(false);
        me.hand_over([&me] { me.connect(); });
    }

    static int msgarrvd(void* context, char* topic_name, int length, MQTTAsync_message* message) {
        // A length is given only for a topic with a NUL in it.
        const std::string topic = length > 0 ? std::string(topic_name, length) : topic_name;
        KIT_GOOD("Message arrived");
        KIT_GOOD("     topic: %s", topic.c_str());
        const Mqtt2& me = self(context);
        if (me._mqttMessageArrived_cb && !me.deleting)
            me._mqttMessageArrived_cb(topic, {static_cast<const char*>(message->payload),
                                              static_cast<size_t>(message->payloadlen)});
        MQTTAsync_freeMessage(&message);
        MQTTAsync_free(topic_name);
        return true;
    }
};

Mqtt2* Mqtt2::create(const std::string& uri, const std::vector<std::string>& topics,
                     unsigned keepAlive_s, const std::string& clientId, STATUS_CB status,
                     MESSAGE_CB message) {
    auto* made =
        new Mqtt2(uri, topics, keepAlive_s, clientId, std::move(status), std::move(message));
    made->hand_over([made] { made->open(); });
    return made;
}

Mqtt2::Mqtt2(const std::string& uri_, const std::vector<std::string>& topics_,
             unsigned keepAlive_s_, const std::string& clientId_, STATUS_CB status,
             MESSAGE_CB message)
    : uri(uri_),
      topics(topics_),
      keepAlive_s(keepAlive_s_),
      clientId(clientId_.empty() ? own_id() : clientId_),
      _mqttStatusChanged_cb(std::move(status)),
      _mqttMessageArrived_cb(std::move(message)) {}

Mqtt2::~Mqtt2() {
    // Once this has returned, no callback can come.
    if (MQTTAsync handle = client) MQTTAsync_destroy(&handle);
    KIT_GOOD("断开MQTT成功");
    KIT_WARN("mqtt2 desconstructed!");
}

void Mqtt2::delLater(Mqtt2* client) {
    if (!client) {
        KIT_FAIL("不存在mqtt连接");
        return;
    }
    if (!client->hand_over([client] { delete client; }, true)) KIT_FAIL("不要重复删除!");
}

// Gives the worker a job, the last one for this client when it is to be removed.
bool Mqtt2::hand_over(std::function<void()> job, bool is_last) {
    WORKER_S& work = worker();
    {
        const std::lock_guard lock(work.mtx);
        if (deleting) return false;
        deleting = is_last;
        work.jobs.push_back(std::move(job));
    }
    work.wake.notify_one();
    return true;
}

void Mqtt2::open() {
    MQTTAsync handle = nullptr;
    int rc = MQTTAsync_create(&handle, uri.c_str(), clientId.c_str(), MQTTCLIENT_PERSISTENCE_NONE,
                              nullptr);
    if (rc != MQTTASYNC_SUCCESS) KIT_FAIL("Failed to create client, return code %d", rc);
    KIT_ASSERT(rc == MQTTASYNC_SUCCESS);

    rc = MQTTAsync_setCallbacks(handle, this, LIBRARY::connlost, LIBRARY::msgarrvd, nullptr);
    if (rc != MQTTASYNC_SUCCESS) KIT_FAIL("Failed to set callbacks, return code %d", rc);
    KIT_ASSERT(rc == MQTTASYNC_SUCCESS);
    client = handle;
    connect();
}

void Mqtt2::connect() {
    if (deleting) return;
    MQTTAsync_connectOptions options = MQTTAsync_connectOptions_initializer;
    options.keepAliveInterval = static_cast<int>(keepAlive_s);
    options.cleansession = true;
    // The default would add attempts of the library's own, without our callbacks.
    options.MQTTVersion = MQTTVERSION_3_1_1;
    options.onSuccess = LIBRARY::onConnect;
    options.onFailure = LIBRARY::onConnectFailure;
    options.context = this;

    // The library may still be busy with the lost connection. This waits for it,
    // else it takes the new connect for the one that has failed.
    (void)MQTTAsync_isConnected(client);
    state = CONNECTING;
    const int rc = MQTTAsync_connect(client, &options);
    if (rc == MQTTASYNC_SUCCESS) return;
    KIT_FAIL("Failed to start connect, return code %d", rc);
    fail();
}

void Mqtt2::subscribe() {
    state = SUBSCRIBING;
    for (const auto& topic : topics) {
        MQTTAsync_responseOptions options = MQTTAsync_responseOptions_initializer;
        options.onSuccess = LIBRARY::onSubscribe;
        options.onFailure = LIBRARY::onSubscribeFailure;
        options.context = this;
        const int rc = MQTTAsync_subscribe(client, topic.c_str(), QOS, &options);
        if (rc == MQTTASYNC_SUCCESS) continue;
        KIT_FAIL("Failed to start subscribe, return code %d", rc);
        give_up();
        return;
    }
}

// Leaves a broker that refuses a subscription.
void Mqtt2::give_up() {
    state = OFFLINE;  // first: what is still under way fails now, and is no news
    const MQTTAsync_disconnectOptions options = MQTTAsync_disconnectOptions_initializer;
    (void)MQTTAsync_disconnect(client, &options);  // may be gone already
    report(false);
}

void Mqtt2::fail() {
    state = OFFLINE;
    report(false);
}

void Mqtt2::report(bool connected) {
    if (_mqttStatusChanged_cb && !deleting) _mqttStatusChanged_cb(connected);
}

bool Mqtt2::publish(const std::string& topic, const std::string& text) {
    const MQTTAsync handle = client;
    const int size = static_cast<int>(text.size()) + 1;  // with the final NUL
    return handle && MQTTAsync_send(handle, topic.c_str(), size, text.c_str(), QOS, false,
                                    nullptr) == MQTTASYNC_SUCCESS;
}

bool Mqtt2::publishJson(const std::string& topic, const cJSON* json) {
    const std::string text = json_text(json);
    return !text.empty() && publish(topic, text);
}

bool Mqtt2::isReady() const {
    return state == READY;
}

}  // namespace ravlo
