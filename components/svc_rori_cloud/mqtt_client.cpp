#include "svc_rori_cloud/mqtt_client.h"

#include <MQTTAsync.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/crypto.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <utility>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_random.h"
#include "runtime/workq.h"
#include "svc_rori_cloud/mqtt_open.h"

namespace {

constexpr int CONNECT_TIMEOUT_S = 10;
// No fewer than publishes can be open: beyond it the library looks only once a
// second whether it may go on.
constexpr int MAX_INFLIGHT = 1'000;
constexpr int FLUSH_MS = 1'000;  // for open publishes before a session is closed

constexpr int OPEN_MAX = 1'000;
constexpr int WAITING_MAX = 1'000;  // received messages
constexpr int WAITING_BYTES_MAX = 4 << 20;
constexpr int MESSAGE_BYTES_MAX = 256 << 10;
// Room for those messages, and for each publish that ends, and to spare: the
// client's own jobs must never find the queue full.
constexpr uint16_t QUEUE_SIZE = 2'000;

constexpr int64_t DELAY_FIRST_MS = 1'000;
constexpr int64_t DELAY_MAX_MS = 60'000;
constexpr int64_t SHORT_SESSION_MS = 5'000;
// For the library to tell what came of a connect, subscribe or disconnect. It
// gives up by itself long before, but has been seen to forget whom to tell.
constexpr int64_t ANSWER_MS = 90'000;

constexpr int REFUSED_BAD_LOGIN = 4;  // codes of the broker's answer to a connect
constexpr int REFUSED_NOT_ALLOWED = 5;

// The library's threads go on while the process exits, so OpenSSL must not clean
// up behind their backs. Only the very first call of OpenSSL can say so.
[[maybe_unused]] const int openssl_stays = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

// Of the library's handle. The state cares only about the one in use.
enum class LINK_E {
    idle,
    connecting,
    subscribing,
    up,
    closing  // our own disconnect is on its way
};

struct SUBSCRIPTION_S {
    int qos;
    MQTT_MESSAGE_CB receiver;
};

bool topic_fits(std::string_view filter, std::string_view topic) {
    while (true) {
        const size_t f = std::min(filter.find('/'), filter.size());
        const size_t t = std::min(topic.find('/'), topic.size());
        const std::string_view level = filter.substr(0, f);
        if (level == "#") return true;
        if (level != "+" && level != topic.substr(0, t)) return false;
        if (f == filter.size() || t == topic.size())
            return (f == filter.size() && t == topic.size()) || filter.substr(f) == "/#";
        filter.remove_prefix(f + 1);
        topic.remove_prefix(t + 1);
    }
}

// --- the library doesn't show its socket, so it is found by the port of its peer

in_port_t& port_of(sockaddr_storage& address) {  // at the same place in both families
    return *reinterpret_cast<in_port_t*>(reinterpret_cast<char*>(&address) +
                                         offsetof(sockaddr_in, sin_port));
}

template <class Use>
void with_sockets_to(const std::string& url, Use use) {
    const int port = atoi(url.substr(url.rfind(':') + 1).c_str());
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd", error)) {
        const int fd = atoi(entry.path().filename().c_str());
        sockaddr_storage peer{};
        socklen_t size = sizeof peer;
        if (getpeername(fd, reinterpret_cast<sockaddr*>(&peer), &size) != 0) continue;
        const bool is_ip = peer.ss_family == AF_INET || peer.ss_family == AF_INET6;
        if (is_ip && ntohs(port_of(peer)) == port) use(fd);
    }
}

sockaddr_storage own_address(const std::string& url) {
    sockaddr_storage own{};
    with_sockets_to(url, [&](int fd) {
        socklen_t size = sizeof own;
        (void)getsockname(fd, reinterpret_cast<sockaddr*>(&own), &size);  // it has a peer
    });
    return own;
}

bool has_address(sockaddr_storage address) {
    const int fd = socket(address.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (fd < 0) return true;  // not known
    port_of(address) = 0;
    const bool refused = bind(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0;
    const bool is_gone = refused && errno == EADDRNOTAVAIL;
    ::close(fd);
    return !is_gone;
}

}  // namespace

// Small messages shall leave at once: a report that follows the acknowledgement
// of its command would wait 40 ms for the broker's answer to that.
void mqtt_send_at_once(const std::string& url) {
    with_sockets_to(url, [](int fd) {
        const int on = 1;
        (void)setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);  // works without
    });
}

// Members without a comment belong to the queue's thread. The library's threads
// and the callers hand it jobs.
struct MqttClient::STATE_S : std::enable_shared_from_this<STATE_S> {
    // What the library's callbacks get as context. Never freed, since a handle
    // isn't either: destroying a connected one would lose its open publishes.
    struct CONTEXT_S {
        std::weak_ptr<STATE_S> client;
        MQTTAsync handle;
    };

    std::string name;        // constant
    MQTT_LOGIN_CB login;     // constant
    MQTT_STATE_CB tell;      // constant
    WORKQUEUE_HANDLE queue;  // constant
    WORKQUEUE_HANDLE ack;    // constant
    DELAYED_WORK_HANDLE retry;

    std::atomic<bool> bad_cert = false;  // the present connect met one
    std::atomic<int> open = 0;           // publishes whose callback has not run
    std::atomic<int> waiting = 0;        // received messages in the queue
    std::atomic<int> waiting_bytes = 0;  // their payloads
    std::atomic<int> lost_messages = 0;  // that found it full, not told yet

    std::mutex mtx;               // guards the next two
    MQTTAsync session = nullptr;  // while the session is up
    std::map<std::string, SUBSCRIPTION_S, std::less<>> subscriptions;

    bool wanted = false;  // between start and stop
    bool drop = false;    // the present session has to go
    bool hurry = false;   // the network has changed during the present connect
    LINK_E link = LINK_E::idle;
    int64_t asked_ms = 0;                       // when `link` began to wait for the library
    CONTEXT_S* used = nullptr;                  // of the present login
    std::map<std::string, CONTEXT_S*> handles;  // by client id
    std::string url;                            // of the present login
    sockaddr_storage own{};                     // this end of the present session
    int failures = 0;                           // in a row
    int64_t delay_ms = DELAY_FIRST_MS;
    int64_t wait_until_ms = 0;
    int64_t up_since_ms = 0;

    using JOB = void (STATE_S::*)();

    // --- from other threads into the queue

    void post(std::function<void()> job) {
        if (tal_workqueue_schedule(queue, std::move(job)) != OPRT_OK)
            PR_ERR("%s: job lost", name.c_str());  // only when the client is going away
    }
    void post(JOB job) {
        post([self = shared_from_this(), job] { (self.get()->*job)(); });
    }
    // What a handle tells counts only while it is the one in use.
    template <class Job>
    static void post_from(void* from, Job job) {
        const auto* context = static_cast<CONTEXT_S*>(from);
        const auto self = context->client.lock();
        if (!self) return;
        self->post([self, context, job] {
            if (self->used == context) std::invoke(job, *self);
        });
    }

    // --- the library's callbacks. It holds its own lock while they run.

    static void on_connected(void* context, MQTTAsync_successData* /*data*/) {
        if (static_cast<CONTEXT_S*>(context)->client.expired())
            (void)MQTTAsync_disconnect(static_cast<CONTEXT_S*>(context)->handle, nullptr);
        else
            post_from(context, &STATE_S::connected);
    }
    static void on_connect_failed(void* context, MQTTAsync_failureData* data) {
        const int code = data ? data->code : MQTTASYNC_FAILURE;
        post_from(context, [code](STATE_S& self) { self.connect_failed(code); });
    }
    static void on_subscribed(void* context, MQTTAsync_successData* /*data*/) {
        post_from(context, &STATE_S::subscribed);
    }
    static void on_subscribe_failed(void* context, MQTTAsync_failureData* /*data*/) {
        post_from(context, &STATE_S::subscribe_failed);
    }
    static void on_lost(void* context, char* /*cause*/) { post_from(context, &STATE_S::lost); }
    static void on_closed(void* context, MQTTAsync_successData* /*data*/) {
        post_from(context, &STATE_S::closed);
    }
    static void on_close_failed(void* context, MQTTAsync_failureData* /*data*/) {
        post_from(context, &STATE_S::closed);
    }
    static void on_published(void* mark, MQTTAsync_successData* /*data*/) {
        mqtt_open_end(mark, OPRT_OK);
    }
    static void on_publish_failed(void* mark, MQTTAsync_failureData* data) {
        const int code = data ? data->code : 0;
        mqtt_open_end(mark, code != 0 ? code : OPRT_COM_ERROR);
    }
    static int on_tls_error(const char* text, size_t size, void* context) {
        const auto self = static_cast<CONTEXT_S*>(context)->client.lock();
        if (self && std::string_view(text, size).find("certificate verify failed") !=
                        std::string_view::npos)
            self->bad_cert = true;
        return 1;
    }
    // What is too much gets lost. Kept by the library (the answer 0), a message
    // comes back only when another one arrives: from then on each would be late by
    // as many as were kept, and they would take room without end.
    static int on_message(void* context, char* topic, int topic_size, MQTTAsync_message* from) {
        const auto self = static_cast<CONTEXT_S*>(context)->client.lock();
        if (self && self->takes(from->payloadlen)) {
            const size_t size = topic_size > 0 ? static_cast<size_t>(topic_size) : strlen(topic);
            self->post(
                [self, message = MQTT_MESSAGE_S{std::string(topic, size),
                                                std::string(static_cast<const char*>(from->payload),
                                                            static_cast<size_t>(from->payloadlen)),
                                                from->retained != 0}] { self->receive(message); });
        }
        MQTTAsync_freeMessage(&from);
        MQTTAsync_free(topic);
        return 1;
    }

    // Counts a message as waiting, if there is room for it.
    bool takes(int size_bytes) {
        if (size_bytes > MESSAGE_BYTES_MAX) {
            PR_ERR("%s: a message of %d bytes is dropped", name.c_str(), size_bytes);
            return false;
        }
        if (waiting >= WAITING_MAX || waiting_bytes + size_bytes > WAITING_BYTES_MAX) {
            lost_messages++;
            return false;
        }
        waiting++;
        waiting_bytes += size_bytes;
        return true;
    }

    // --- the queue's thread

    // Brings the handle to where it is wanted. Called after every event.
    void step() {
        const bool is_connected = link == LINK_E::up || link == LINK_E::subscribing;
        if (is_connected && (!wanted || drop)) {
            close();
            return;
        }
        if (link == LINK_E::up) return;
        if (link != LINK_E::idle) {  // the library is at work and will tell
            const int64_t left_ms = asked_ms + plat_peer_ms(ANSWER_MS) - plat_now_ms();
            if (left_ms > 0) {
                step_after(left_ms);
                return;
            }
            abandon();
        }
        drop = false;
        if (!wanted) return;
        const int64_t left_ms = wait_until_ms - plat_now_ms();
        if (left_ms <= 0)
            connect();
        else
            step_after(left_ms);
    }

    void step_after(int64_t ms) {
        (void)tal_workqueue_start_delayed(retry, static_cast<uint64_t>(ms), TIMER_ONCE);
    }

    void ask(LINK_E what) {
        link = what;
        asked_ms = plat_now_ms();
        step_after(ANSWER_MS);
    }

    // The next connect gets a new handle.
    void abandon() {
        PR_ERR("%s: no answer from the mqtt library", name.c_str());
        (void)MQTTAsync_disconnect(used->handle, nullptr);
        std::erase_if(handles, [this](const auto& entry) { return entry.second == used; });
        used = nullptr;
        link = LINK_E::idle;
        mqtt_open_end_all(this, OPRT_MQTT_OFFLINE);
    }

    void wait_longer() {
        if (std::exchange(hurry, false)) {
            wait_until_ms = 0;
            return;
        }
        wait_until_ms =
            plat_now_ms() + delay_ms + uni_random_range(static_cast<uint32_t>(delay_ms / 4) + 1);
        delay_ms = std::min(delay_ms * 2, DELAY_MAX_MS);
    }

    void connect() {
        hurry = false;
        MQTT_LOGIN_S who;
        if (!login(who)) {
            wait_longer();
            step();
            return;
        }
        used = find_handle(who.client_id);
        bad_cert = false;
        ask(LINK_E::connecting);
        const int ret = used ? start_connect(who) : MQTTASYNC_FAILURE;
        if (ret != MQTTASYNC_SUCCESS) connect_failed(ret);
    }

    CONTEXT_S* find_handle(const std::string& client_id) {
        if (const auto it = handles.find(client_id); it != handles.end()) return it->second;
        MQTTAsync made = nullptr;
        // The address is given anew with each connect.
        if (MQTTAsync_create(&made, "ssl://localhost:8883", client_id.c_str(),
                             MQTTCLIENT_PERSISTENCE_NONE, nullptr) != MQTTASYNC_SUCCESS)
            return nullptr;
        auto* context = new CONTEXT_S{weak_from_this(), made};
        (void)MQTTAsync_setCallbacks(made, context, on_lost, on_message, nullptr);
        return handles[client_id] = context;
    }

    int start_connect(const MQTT_LOGIN_S& who) {
        // The library tells about the end of a session before it has cleaned up,
        // and would take the callbacks of a new connect for those of the old one.
        // This call waits until it is done.
        (void)MQTTAsync_isConnected(used->handle);

        url = "ssl://" + who.url;
        char* urls[] = {url.data()};
        MQTTAsync_SSLOptions tls = MQTTAsync_SSLOptions_initializer;
        tls.trustStore = who.ca_file.c_str();
        tls.disableDefaultTrustStore = 1;
        tls.enableServerCertAuth = 1;
        tls.verify = 1;  // else any host name is accepted
        tls.ssl_error_cb = on_tls_error;
        tls.ssl_error_context = used;

        MQTTAsync_connectOptions options = MQTTAsync_connectOptions_initializer;
        options.MQTTVersion = MQTTVERSION_3_1;
        options.cleansession = 1;
        options.keepAliveInterval = who.keep_alive_s;
        options.connectTimeout = CONNECT_TIMEOUT_S;
        options.maxInflight = MAX_INFLIGHT;
        options.serverURIcount = 1;
        options.serverURIs = urls;
        options.username = who.user.c_str();
        options.password = who.password.c_str();
        options.ssl = &tls;
        options.onSuccess = on_connected;
        options.onFailure = on_connect_failed;
        options.context = used;
        return MQTTAsync_connect(used->handle, &options);
    }

    // Ends a wait. An attempt under way may fail for what was before. A session from an
    // address that is gone is dead, which would be noticed only after a minute.
    void network_changed() {
        hurry = link == LINK_E::connecting || link == LINK_E::subscribing;
        if (link == LINK_E::up && !has_address(own)) {
            PR_NOTICE("%s: its address is gone", name.c_str());
            drop = true;
        }
        wait_until_ms = 0;
        step();
    }

    void connect_failed(int code) {
        if (link != LINK_E::connecting) return;
        failed(code);
    }

    void failed(int code) {
        link = LINK_E::idle;
        failures++;
        wait_longer();
        PR_WARN("%s: connect failed: %d, %d in a row", name.c_str(), code, failures);
        if (bad_cert)  // dates are checked against the system clock, which may be what is wrong
            PR_ERR("%s: certificate refused, system time %lld", name.c_str(),
                   static_cast<long long>(time(nullptr)));
        const bool refused = code == REFUSED_BAD_LOGIN || code == REFUSED_NOT_ALLOWED;
        tell(bad_cert  ? MQTT_STATE_E::BAD_CERT
             : refused ? MQTT_STATE_E::REFUSED
                       : MQTT_STATE_E::FAILED,
             failures);
        step();
    }

    void connected() {
        if (link != LINK_E::connecting) return;
        ask(LINK_E::subscribing);
        mqtt_send_at_once(url);
        own = own_address(url);
        std::vector<std::string> topics;
        std::vector<int> qos;
        {
            const std::lock_guard lock(mtx);
            for (const auto& [topic, subscription] : subscriptions) {
                topics.push_back(topic);
                qos.push_back(subscription.qos);
            }
        }
        if (topics.empty() || !wanted || drop)
            subscribed();
        else if (send_subscribe(topics, qos, true) != MQTTASYNC_SUCCESS)
            subscribe_failed();
    }

    int send_subscribe(const std::vector<std::string>& topics, std::vector<int>& qos, bool tells) {
        std::vector<char*> names;
        for (const std::string& topic : topics) names.push_back(const_cast<char*>(topic.c_str()));
        MQTTAsync_responseOptions response = MQTTAsync_responseOptions_initializer;
        if (tells) {
            response.onSuccess = on_subscribed;
            response.onFailure = on_subscribe_failed;
            response.context = used;
        }
        return MQTTAsync_subscribeMany(used->handle, static_cast<int>(names.size()), names.data(),
                                       qos.data(), &response);
    }

    void subscribed() {
        if (link != LINK_E::subscribing) return;
        if (!wanted || drop) {
            step();
            return;
        }
        link = LINK_E::up;
        failures = 0;
        up_since_ms = plat_now_ms();
        {
            const std::lock_guard lock(mtx);
            session = used->handle;
        }
        tell(MQTT_STATE_E::UP, 0);
        step();
    }

    void subscribe_failed() {
        if (link != LINK_E::subscribing) return;
        drop = true;
        failures++;
        wait_longer();
        tell(MQTT_STATE_E::FAILED, failures);
        step();
    }

    void lost() {
        if (link == LINK_E::subscribing) {
            failed(MQTTASYNC_DISCONNECTED);
            return;
        }
        if (link != LINK_E::up && link != LINK_E::closing) return;  // of a session before
        const bool was_up = link == LINK_E::up;
        link = LINK_E::idle;
        mqtt_open_end_all(this, OPRT_MQTT_OFFLINE);
        if (was_up) end_session();
        step();
    }

    void close() {
        const bool was_up = link == LINK_E::up;
        ask(LINK_E::closing);
        MQTTAsync_disconnectOptions options = MQTTAsync_disconnectOptions_initializer;
        options.timeout = FLUSH_MS;
        options.onSuccess = on_closed;
        options.onFailure = on_close_failed;
        options.context = used;
        const int ret = MQTTAsync_disconnect(used->handle, &options);
        if (was_up) end_session();
        if (ret != MQTTASYNC_SUCCESS) closed();  // it was lost meanwhile
    }

    void closed() {
        if (link != LINK_E::closing) return;
        link = LINK_E::idle;
        mqtt_open_end_all(this, OPRT_MQTT_OFFLINE);
        step();
    }

    void end_session() {
        {
            const std::lock_guard lock(mtx);
            session = nullptr;
        }
        const bool was_short = plat_now_ms() - up_since_ms < SHORT_SESSION_MS;
        if (!was_short) delay_ms = DELAY_FIRST_MS;
        // Two devices with one identity would throw each other out without pause.
        wait_until_ms = 0;
        if (!drop && wanted && was_short) wait_longer();
        tell(MQTT_STATE_E::DOWN, 0);
    }

    void receive(const MQTT_MESSAGE_S& message) {
        waiting--;
        waiting_bytes -= static_cast<int>(message.payload.size());
        if (const int count = lost_messages.exchange(0))
            PR_ERR("%s: too many messages, %d lost", name.c_str(), count);
        MQTT_MESSAGE_CB receiver;
        {
            const std::lock_guard lock(mtx);
            auto it = subscriptions.find(message.topic);
            if (it == subscriptions.end())
                it = std::ranges::find_if(subscriptions, [&](const auto& entry) {
                    return topic_fits(entry.first, message.topic);
                });
            if (it != subscriptions.end()) receiver = it->second.receiver;
        }
        if (receiver) receiver(message);
    }
};

MqttClient::MqttClient(std::string name, MQTT_LOGIN_CB login, MQTT_STATE_CB state)
    : st_(std::make_shared<STATE_S>()) {
    STATE_S& st = *st_;
    st.name = std::move(name);
    st.login = std::move(login);
    st.tell = std::move(state);
    const std::weak_ptr<STATE_S> weak = st_;
    if (tal_workqueue_create(QUEUE_SIZE, {8192, 3, st.name, true}, st.queue) != OPRT_OK ||
        tal_workqueue_create(QUEUE_SIZE, {8192, 3, st.name + "_ack", true}, st.ack) != OPRT_OK ||
        tal_workqueue_init_delayed(
            st.queue,
            [weak] {
                if (const auto self = weak.lock()) self->step();
            },
            st.retry) != OPRT_OK)
        throw std::bad_alloc();
}

MqttClient::~MqttClient() {
    STATE_S& st = *st_;
    (void)tal_workqueue_release_delayed(st.retry);
    (void)tal_workqueue_release(st.queue);  // from here on its data is ours
    (void)tal_workqueue_release(st.ack);
    if (st.used) (void)MQTTAsync_disconnect(st.used->handle, nullptr);
    mqtt_open_end_all(&st, OPRT_MQTT_OFFLINE);
}

void MqttClient::start() {
    st_->post([st = st_] {
        if (st->wanted) return;
        st->wanted = true;
        st->wait_until_ms = 0;
        st->delay_ms = DELAY_FIRST_MS;
        st->step();
    });
}

void MqttClient::stop() {
    st_->post([st = st_] {
        st->wanted = false;
        (void)tal_workqueue_stop_delayed(st->retry);
        st->step();
    });
}

void MqttClient::reconnect() {
    st_->post([st = st_] {
        st->drop = st->link != LINK_E::idle;
        st->network_changed();
    });
}

void MqttClient::wake() {
    st_->post([st = st_] { st->network_changed(); });
}

bool MqttClient::is_up() const {
    const std::lock_guard lock(st_->mtx);
    return st_->session != nullptr;
}

bool MqttClient::is_blocked() const {
    return tal_workqueue_check_blocked(st_->queue);
}

void MqttClient::subscribe(std::string_view topic, int qos, MQTT_MESSAGE_CB receiver) {
    {
        const std::lock_guard lock(st_->mtx);
        st_->subscriptions.insert_or_assign(std::string(topic),
                                            SUBSCRIPTION_S{qos, std::move(receiver)});
    }
    st_->post([st = st_, name = std::string(topic), qos] {
        if (st->link != LINK_E::up && st->link != LINK_E::subscribing) return;
        std::vector<int> levels = {qos};
        (void)st->send_subscribe({name}, levels, false);  // when it is lost, all are sent again
    });
}

void MqttClient::unsubscribe(std::string_view topic) {
    {
        const std::lock_guard lock(st_->mtx);
        const auto it = st_->subscriptions.find(topic);
        if (it == st_->subscriptions.end()) return;
        st_->subscriptions.erase(it);
    }
    st_->post([st = st_, name = std::string(topic)] {
        if (st->link != LINK_E::up && st->link != LINK_E::subscribing) return;
        MQTTAsync_responseOptions response = MQTTAsync_responseOptions_initializer;
        (void)MQTTAsync_unsubscribe(st->used->handle, name.c_str(), &response);  // has no receiver
    });
}

int MqttClient::publish(std::string_view topic, std::string_view payload, int qos,
                        int64_t timeout_ms, MQTT_DONE_CB done) {
    const std::shared_ptr<STATE_S> st = st_;
    MQTTAsync session = nullptr;
    {
        const std::lock_guard lock(st->mtx);
        session = st->session;
    }
    if (!session) return OPRT_MQTT_OFFLINE;
    if (st->open.fetch_add(1) >= OPEN_MAX) {
        st->open--;
        return OPRT_QUEUE_FULL;
    }
    const auto finish = [weak = std::weak_ptr(st), done = std::move(done)](int result) {
        const auto self = weak.lock();
        if (!self) return;
        const int ret = tal_workqueue_schedule(self->ack, [self, done, result] {
            self->open--;
            if (done) done(result);
        });
        if (ret != OPRT_OK) self->open--;  // only when the client is going away
    };
    void* mark = mqtt_open_add(st.get(), timeout_ms, finish);

    MQTTAsync_responseOptions response = MQTTAsync_responseOptions_initializer;
    response.onSuccess = STATE_S::on_published;
    response.onFailure = STATE_S::on_publish_failed;
    response.context = mark;
    const int ret =
        MQTTAsync_send(session, std::string(topic).c_str(), static_cast<int>(payload.size()),
                       payload.data(), qos, 0, &response);
    // A publish that has ended meanwhile, with its session, tells its callback.
    if (ret == MQTTASYNC_SUCCESS || !mqtt_open_forget(mark)) return OPRT_OK;
    st->open--;
    return ret == MQTTASYNC_DISCONNECTED ? OPRT_MQTT_OFFLINE : ret;
}
