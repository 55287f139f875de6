/*
 * Tests the MQTT client on its own against the test cloud's broker, which can be stopped,
 * restarted, frozen or given another certificate. A client asks its login callback for the address
 * and the credentials, reports its state through a second callback and keeps its subscriptions
 * over a lost session. The fixture counts each state in states_, shared by the clients of a test,
 * so the numbers waited for are totals. Counters and locks used by callbacks are declared before
 * the client, so that they outlive it.
 */
#include "svc_rori_cloud/mqtt_client.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

#include "runtime/plat_clock.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "test_gateway.h"

namespace {

std::atomic<int64_t> skipped_ms = 0;

}  // namespace

// Replaces the platform's clock for the whole program. Adding to skipped_ms makes a session look
// older without waiting for it.
int64_t plat_now_ms() {
    using std::chrono::milliseconds;
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<milliseconds>(now).count() + skipped_ms;
}

namespace {

// Logs in as a gateway that belongs to no home yet: it may read its own topic.
class MqttClientTest : public TestGateway {
protected:
    void SetUp() override {
        TestGateway::SetUp();
        ASSERT_EQ(http_iot_dns_get_cloud_url(), 0);
    }
    // The password is the key derived for "mqtt", in hex. The broker's address is read anew at
    // each login, since it may have changed by then.
    static MQTT_LOGIN_CB login() {
        return [](MQTT_LOGIN_S& who) {
            who = {get_gw_cntl()->gw_ai.mqs_url, TEST_UUID, TEST_UUID,
                   cloud_hex(cloud_key(TEST_AUTH_KEY, "mqtt")), rori_tls_ca_file()};
            return true;
        };
    }
    MQTT_STATE_CB count() {
        return [this](MQTT_STATE_E state, int) { states_[static_cast<size_t>(state)].add(); };
    }
    Counter& seen(MQTT_STATE_E state) { return states_[static_cast<size_t>(state)]; }
    // The cloud offers a home to the gateway, which does not take it.
    void send() { EXPECT_EQ(cloud_.bind(TEST_UUID, 100), -1); }

    // The broker takes what nobody may read, too.
    const std::string out_ = "smart/device/out/x";
    const std::string in_ = std::string("d/ai/") + TEST_UUID;

    std::array<Counter, 5> states_;
};

TEST_F(MqttClientTest, ChecksCertificateAndHostName) {
    // The order matters: in the first case the client does not know the broker's authority yet,
    // and the later ones ask the cloud for it. A certificate for another host counts as FAILED,
    // while an unknown authority or an end one hour ago counts as BAD_CERT.
    const struct {
        const char* what;
        CLOUD_CERT_S cert;
        bool asks_urls;  // and so learns the certificate
        MQTT_STATE_E state;
    } cases[] = {
        {"unknown authority", {}, false, MQTT_STATE_E::BAD_CERT},
        {"right", {}, true, MQTT_STATE_E::UP},
        {"foreign name", {"other.example", "127.0.0.9", 86400}, true, MQTT_STATE_E::FAILED},
        {"expired", {"localhost", "127.0.0.1", -3600}, true, MQTT_STATE_E::BAD_CERT},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ASSERT_EQ(cloud_.broker_certificate(c.cert), 0);
        if (c.asks_urls) {
            EXPECT_EQ(http_iot_dns_get_cloud_url(), 0);
        }
        const int ups = seen(MQTT_STATE_E::UP).count();
        const int before = seen(c.state).count();
        MqttClient client("test", login(), count());
        client.start();
        EXPECT_TRUE(seen(c.state).wait(before + 1));
        // One more UP for the case "right" and none for the others, so a refused certificate has
        // not led to a session in between.
        EXPECT_EQ(seen(MQTT_STATE_E::UP).count(), ups + (c.state == MQTT_STATE_E::UP));
    }
}

TEST_F(MqttClientTest, TellsTheEndOfEachPublishOnce) {
    Counter good;
    Counter bad;
    const auto done = [&](int result) { (result == 0 ? good : bad).add(); };
    MqttClient client("test", login(), count());
    // Refused by the return value alone. The callback stays silent, so a caller must not wait for
    // it after an error.
    EXPECT_EQ(client.publish(out_, "x", 1, 1000, [](int) { FAIL(); }), OPRT_MQTT_OFFLINE);
    client.start();
    ASSERT_TRUE(seen(MQTT_STATE_E::UP).wait(1));

    EXPECT_EQ(client.publish(out_, "x", 1, 5000, done), 0);
    EXPECT_EQ(client.publish(out_, "x", 0, 5000, done), 0);
    EXPECT_TRUE(good.wait(2));

    cloud_.broker_freeze(true);
    const int64_t since_ms = plat_now_ms();
    // The frozen broker acknowledges nothing, so both of these end by their own time limits of 300
    // and 100 ms. The later of them sets the lower bound checked below.
    EXPECT_EQ(client.publish(out_, "x", 1, 300, done), 0);
    EXPECT_EQ(client.publish(out_, "x", 1, 100, done), 0);
    EXPECT_TRUE(bad.wait(2));
    EXPECT_GE(plat_now_ms() - since_ms, 300);
    EXPECT_LT(plat_now_ms() - since_ms, 3000);

    // The limit of a minute is far beyond this test, so the restart has to end this publish. With
    // the two good and the two bad ones before, that makes five ends, none of them told twice.
    EXPECT_EQ(client.publish(out_, "x", 1, 60'000, done), 0);
    cloud_.broker_freeze(false);
    EXPECT_EQ(cloud_.broker_restart(), 0);
    EXPECT_TRUE(seen(MQTT_STATE_E::UP).wait(2));
    EXPECT_EQ(good.count() + bad.count(), 5) << "ended by the acknowledgement or by the loss";
}

// The library holds a lock of its own in its callbacks and wants it for each
// publish. A caller that publishes under a lock must not meet it there.
TEST_F(MqttClientTest, PublishesUnderTheCallersLock) {
    constexpr int THREADS = 8;
    constexpr int EACH = 100;
    std::mutex mtx;
    Counter ends;
    // Guarded by mtx while the threads run, and read after they have been joined.
    int refused = 0;
    MqttClient client("test", login(), count());
    client.start();
    ASSERT_TRUE(seen(MQTT_STATE_E::UP).wait(1));
    std::vector<std::thread> threads;
    for (int i = 0; i < THREADS; i++)
        threads.emplace_back([&] {
            for (int n = 0; n < EACH; n++) {
                const std::lock_guard lock(mtx);
                const int ret = client.publish(out_, "x", 1, 20'000, [&](int) {
                    // Takes the lock that the publishing thread may hold. Called from inside
                    // publish() on that thread, or while the library's lock is held, this would
                    // hang.
                    const std::lock_guard inner(mtx);
                    ends.add();
                });
                if (ret != 0) refused++;
            }
        });
    for (std::thread& thread : threads) thread.join();
    // A refused publish gets no callback, so it is taken off the 800. Otherwise a refusal would
    // show up as a long wait here.
    EXPECT_TRUE(ends.wait(THREADS * EACH - refused));
    EXPECT_EQ(refused, 0);
}

TEST_F(MqttClientTest, ComesBackWithItsSubscriptions) {
    Counter got;
    MqttClient client("test", login(), count());
    // Subscribed before the client has started: the topic is remembered and asked for once the
    // session is up.
    client.subscribe(in_, 1, [&](const MQTT_MESSAGE_S& message) {
        EXPECT_FALSE(message.retained);
        got.add();
    });
    client.start();
    ASSERT_TRUE(seen(MQTT_STATE_E::UP).wait(1));
    send();
    EXPECT_TRUE(got.wait(1));

    EXPECT_EQ(cloud_.broker_restart(), 0);
    ASSERT_TRUE(seen(MQTT_STATE_E::UP).wait(2));
    EXPECT_EQ(seen(MQTT_STATE_E::DOWN).count(), 1);
    // Compared with the count so far and not with a fixed 2, because QoS 1 allows a message to
    // come more than once.
    const int before = got.count();
    send();
    EXPECT_TRUE(got.wait(before + 1));

    client.unsubscribe(in_);
    // Makes a new session, in which an unsubscribed topic must not return with the others.
    client.reconnect();
    ASSERT_TRUE(seen(MQTT_STATE_E::UP).wait(3));
    const int after = got.count();
    send();
    EXPECT_FALSE(got.wait(after + 1, 300));
    client.stop();
    // The third end: after the restart, after reconnect() and now after stop().
    ASSERT_TRUE(seen(MQTT_STATE_E::DOWN).wait(3));
    EXPECT_FALSE(client.is_up());
}

TEST_F(MqttClientTest, ComesBackSoonAfterALossNowAndThen) {
    constexpr int FAILURES = 4;  // the next wait would be 16 s
    MqttClient client("test", login(), count());
    cloud_.broker_stop();
    client.start();
    for (int i = 1; i < FAILURES; i++) {
        ASSERT_TRUE(seen(MQTT_STATE_E::FAILED).wait(i));
        // Cuts the wait after a failure short, so that four failures are gathered without sitting
        // through the growing waits.
        client.wake();
    }
    ASSERT_TRUE(seen(MQTT_STATE_E::FAILED).wait(FAILURES));
    ASSERT_EQ(cloud_.broker_restart(), 0);
    client.wake();
    ASSERT_TRUE(seen(MQTT_STATE_E::UP).wait(1));

    ASSERT_EQ(cloud_.broker_restart(), 0);  // which ends the session at once
    ASSERT_TRUE(seen(MQTT_STATE_E::DOWN).wait(1));
    // The session ended as soon as it began, so the failures before it still count and the long
    // wait remains. Otherwise a broker that drops its clients at once would be called without a
    // pause.
    EXPECT_FALSE(seen(MQTT_STATE_E::UP).wait(2, 2500)) << "a short session shortens no wait";
    client.wake();
    ASSERT_TRUE(seen(MQTT_STATE_E::UP).wait(2));

    // Makes the session 5 s older, long enough to clear the earlier failures. The client then
    // comes back below without being woken.
    skipped_ms += 5'000;  // while it is up
    const int before = seen(MQTT_STATE_E::FAILED).count();
    cloud_.broker_stop();
    ASSERT_TRUE(seen(MQTT_STATE_E::FAILED).wait(before + 1));
    ASSERT_EQ(cloud_.broker_restart(), 0);
    EXPECT_TRUE(seen(MQTT_STATE_E::UP).wait(3));
}

// Nothing tells that the network is dead but the silence. Several clients, since
// each races with the library: that still cleans up when they connect again.
TEST_F(MqttClientTest, ComesBackFromADeadNetwork) {
    constexpr size_t CLIENTS = 12;
    // Has its full size from the start, since the callbacks below reach their client through
    // clients[i]. The places are filled in the loop, and no client starts before they all are.
    std::vector<std::unique_ptr<MqttClient>> clients(CLIENTS);
    for (size_t i = 0; i < CLIENTS; i++) {
        const std::string name = "test" + std::to_string(i);
        const auto impatient = [name](MQTT_LOGIN_S& who) {
            login()(who);
            who.client_id = name;
            // One second instead of the usual interval, so that the silence of the frozen broker
            // is soon taken for a loss.
            who.keep_alive_s = 1;
            return true;
        };
        const auto hurry = [&, i](MQTT_STATE_E state, int failures) {
            // Connects again right from the callback that tells the loss, when the library has had
            // the least time to clean up.
            if (state == MQTT_STATE_E::DOWN) clients[i]->wake();
            count()(state, failures);
        };
        clients[i] = std::make_unique<MqttClient>(name, impatient, hurry);
    }
    for (const auto& client : clients) client->start();
    ASSERT_TRUE(seen(MQTT_STATE_E::UP).wait(CLIENTS));
    cloud_.broker_freeze(true);
    EXPECT_TRUE(seen(MQTT_STATE_E::DOWN).wait(CLIENTS));
    cloud_.broker_freeze(false);
    // 12 from the beginning and 12 more after the loss.
    EXPECT_TRUE(seen(MQTT_STATE_E::UP).wait(2 * CLIENTS));
}

// Messages that come while a receiver is busy must not hold up all later ones.
TEST_F(MqttClientTest, DropsAHugeMessage) {
    const std::string out = std::string("smart/device/out/") + TEST_UUID;
    Counter huge, small;
    MqttClient client("test", login(), count());
    client.subscribe(std::string("smart/mb/in/") + TEST_UUID, 1, [&](const MQTT_MESSAGE_S& copy) {
        (copy.payload == "small" ? small : huge).add();
    });
    client.start();
    ASSERT_TRUE(seen(MQTT_STATE_E::UP).wait(1));
    // 257 KiB is just over 256 KiB, and a message of that size has to be dropped without ending
    // the session.
    ASSERT_EQ(client.publish(out, std::string(257 << 10, 'x'), 1, 10'000), 0);
    ASSERT_EQ(client.publish(out, "small", 1, 10'000), 0);
    // Sent after the huge one, so once it is here, the huge one would have been counted already.
    ASSERT_TRUE(small.wait(1));
    EXPECT_EQ(huge.count(), 0);
}

TEST_F(MqttClientTest, IsInTimeAgainAfterAFlood) {
    const std::string out = std::string("smart/device/out/") + TEST_UUID;
    const std::string in = std::string("smart/mb/in/") + TEST_UUID;  // where the cloud copies it
    constexpr int WAITING_MAX = 1000;
    Counter arrived, handled, last;

    // Sees what the broker delivers while the other client is held up. It needs an id of its own,
    // because a broker ends the older session when the same id logs in again.
    MqttClient watch(
        "watch",
        [](MQTT_LOGIN_S& who) {
            const bool can = login()(who);
            who.client_id = "watch";
            return can;
        },
        [](MQTT_STATE_E, int) {});
    watch.subscribe(in, 1, [&](const MQTT_MESSAGE_S&) { arrived.add(); });
    watch.start();
    std::mutex busy;
    MqttClient client("test", login(), count());
    client.subscribe(in, 1, [&](const MQTT_MESSAGE_S& message) {
        const std::lock_guard wait(busy);
        handled.add();
        if (message.payload == "last") last.add();
    });
    client.start();
    ASSERT_TRUE(seen(MQTT_STATE_E::UP).wait(1));
    const auto send = [&](const char* text) {
        // Tries again while publish() refuses, which also covers the time until `watch` is
        // connected, as nothing else waits for that.
        while (watch.publish(out, text, 1, 10'000) != 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    {
        // Keeps the receiver of `client` stuck in its first message while 2000 arrive at `watch`,
        // twice as many as are expected to be kept waiting.
        const std::lock_guard hold(busy);
        while (arrived.count() < 2 * WAITING_MAX) send("x");
    }
    // Once the lock is free, at least 1000 of the waiting messages have to be handled.
    ASSERT_TRUE(handled.wait(WAITING_MAX));
    // The cloud may still have enough to do to lose one, too.
    for (int tries = 0; tries < 5 && last.count() == 0; tries++) {
        // A message sent after the flood has to get through again, which shows that the full queue
        // has not blocked the client for good.
        send("last");
        (void)last.wait(1, 2'000);
    }
    EXPECT_GT(last.count(), 0);
}

}  // namespace
