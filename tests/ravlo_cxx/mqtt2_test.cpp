/*
 * Runs the MQTT client against a real broker, a scripted socket or a port where no listener is
 * expected, and checks what its callbacks tell. These run on threads of the library, so Client
 * gathers what they say under a mutex and the tests poll with eventually() before they compare. A
 * subscribed topic brings one true; a lost, failed or refused connection brings false, so the
 * number of states tells how far a client has got. Clients are given back through delLater(),
 * which a callback may call on its own client.
 */
#include "ravlo_cxx/mqtt2.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <memory>
#include <mutex>
#include <random>
#include <thread>

#include "ravlo_cxx/broker.h"
#include "ravlo_cxx/console.h"
#include "ravlo_cxx/queue_utils.h"

// The library forgets messages that still wait when a client is destroyed.
extern "C" const char* __lsan_default_suppressions();
// The leak sanitizer finds this function by its C name. `leak:` drops reports whose stack has the
// library's name in it.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libpaho-mqtt3as";
}

// Else each exit takes a second under the thread sanitizer.
extern "C" const char* __tsan_default_options();
extern "C" const char* __tsan_default_options() {
    return "atexit_sleep_ms=0";
}

using ravlo::Mqtt2;
using testing::ElementsAre;
using testing::HasSubstr;
using namespace std::chrono_literals;

namespace {

using CLIENT_PTR = std::shared_ptr<Mqtt2>;

constexpr unsigned KEEP_ALIVE_S = 60;  // no connection is lost on a busy machine

// A client and what it has told.
class Client final {
public:
    Client(const std::string& uri, const std::vector<std::string>& topics,
           const std::string& id = "")
        : told_(std::make_shared<TOLD_S>()) {
        // The callbacks may still run after this object is gone, because the client is only
        // removed later. They hold their own share of the log instead of `this`.
        const auto told = told_;
        client_ = CLIENT_PTR(Mqtt2::create(
                                 uri, topics, KEEP_ALIVE_S, id,
                                 [told](bool connected) {
                                     const std::lock_guard lock(told->mtx);
                                     told->states.push_back(connected);
                                 },
                                 [told](const std::string& topic, std::string_view payload) {
                                     const std::lock_guard lock(told->mtx);
                                     told->messages.push_back(topic + "=" + std::string(payload));
                                 }),
                             Mqtt2::delLater);
    }

    Mqtt2* operator->() const { return client_.get(); }

    std::vector<bool> states() const {
        const std::lock_guard lock(told_->mtx);
        return told_->states;
    }
    std::vector<std::string> messages() const {
        const std::lock_guard lock(told_->mtx);
        return told_->messages;
    }
    bool tells(size_t count) const {
        return eventually([&] { return states().size() >= count; });
    }

private:
    struct TOLD_S {
        std::mutex mtx;
        std::vector<bool> states;
        std::vector<std::string> messages;
    };
    std::shared_ptr<TOLD_S> told_;
    CLIENT_PTR client_;
};

// Makes a client that is removed by its own status callback.
void remove_itself(const std::string& uri) {
    // The callback may run before create() has returned, so it waits in get() for the pointer.
    // get_future() works once, which fits a callback that must not come again after the removal.
    const auto self = std::make_shared<std::promise<Mqtt2*>>();
    const auto removed = std::make_shared<std::atomic<bool>>(false);
    self->set_value(Mqtt2::create(uri, {"a", "b"}, KEEP_ALIVE_S, "", [self, removed](bool) {
        EXPECT_FALSE(removed->exchange(true));
        Mqtt2::delLater(self->get_future().get());
    }));
}

}  // namespace

TEST(Mqtt2, SubscribesInOrderAndExchangesMessages) {
    const Broker broker;
    const Client a(broker.uri(), {"z/1", "a/2", "m/3"}, "one");
    const Client b(broker.uri(), {"b"});
    const Client c(broker.uri(), {"c"});  // made in the same second, without an id either
    ASSERT_TRUE(a.tells(3) && b.tells(1) && c.tells(1));
    EXPECT_TRUE(a->isReady());
    EXPECT_THAT(broker.log(), testing::ContainsRegex("one 2 z/1\n.*one 2 a/2\n.*one 2 m/3\n"));
    EXPECT_THAT(broker.log(), testing::ContainsRegex("mqtt2_[0-9]{10} 2 b\n"));

    EXPECT_TRUE(b->publish("a/2", "abc"));
    const JSON_PTR json(cJSON_Parse("{ \"x\": [1, 2] }"));
    EXPECT_TRUE(c->publishJson("z/1", json.get()));
    EXPECT_FALSE(c->publishJson("z/1", nullptr));
    ASSERT_TRUE(eventually([&] { return a.messages().size() == 2; }));
    // publish() adds a zero byte, hence the lengths: 7 + 1 = 8 and 15 + 1 = 16. Without them the
    // constructor would stop at that byte. Two clients sent, so either message may come first.
    EXPECT_THAT(a.messages(),
                testing::UnorderedElementsAre(std::string("a/2=abc\0", 8),
                                              std::string("z/1={\"x\":[1,2]}\0", 16)));
    EXPECT_THAT(b.states(), ElementsAre(true));
    EXPECT_THAT(c.states(), ElementsAre(true));
}

TEST(Mqtt2, PublishesAtQos2NotRetained) {
    const Broker broker;
    const Client client(broker.uri(), {"other"});
    ASSERT_TRUE(client.tells(1));
    std::string got;
    std::thread reader([&] {
        popen_read("mosquitto_sub -p " + broker.port() + " -q 2 -t t -C 1 -W 60 -F '%q %r %x'",
                   got);
    });
    // A message that is not retained reaches present subscribers only, so the subscription must be
    // in the broker's log before publish().
    EXPECT_TRUE(eventually([&] { return broker.log().find(" 2 t\n") != std::string::npos; }));
    EXPECT_TRUE(client->publish("t", "abc"));
    reader.join();
    EXPECT_EQ(got, "2 0 61626300\n");
}

TEST(Mqtt2, ConnectsAgainAndTellsEachChangeOnce) {
    Broker broker;
    const Client client(broker.uri(), {"a", "b"}, "me");
    ASSERT_TRUE(client.tells(2));

    // The broker drops a client when another comes with its id. The other may be
    // dropped in its turn.
    (void)!system(("mosquitto_pub -i me -t x -m y -p " + broker.port()).c_str());
    // Two states from the first connection, one for the loss and two for the topics again: 2 + 1 +
    // 2 = 5.
    ASSERT_TRUE(client.tells(5));
    EXPECT_THAT(client.states(), ElementsAre(true, true, false, true, true));
    EXPECT_TRUE(client->isReady());

    broker.stop();
    ASSERT_TRUE(client.tells(7));
    std::this_thread::sleep_for(200ms);
    EXPECT_THAT(client.states(), ElementsAre(true, true, false, true, true, false, false));
    EXPECT_FALSE(client->isReady());
    EXPECT_FALSE(client->publish("a", "x"));

    ASSERT_TRUE(broker.start());
    const Client next(broker.uri(), {"a"}, "me");
    EXPECT_TRUE(next.tells(1));
    EXPECT_TRUE(next->isReady());
}

TEST(Mqtt2, RefusedSubscriptionEndsTheConnection) {
    const TempDir dir;
    put_file(dir / "acl", R"({
        "defaultACLAccess": {"publishClientSend": true, "publishClientReceive": true,
                             "subscribe": false, "unsubscribe": true},
        "roles": [{"rolename": "r", "acls":
            [{"acltype": "subscribePattern", "topic": "ok/#", "allow": true}]}],
        "groups": [{"groupname": "g", "roles": [{"rolename": "r"}]}],
        "anonymousGroup": "g"})");
    std::string plugin;
    popen_read("ls /usr/lib/*/mosquitto_dynamic_security.so", plugin);
    ASSERT_FALSE(plugin.empty());
    // popen_read() leaves the line feed of `ls` on `plugin`, which ends this line of the broker's
    // settings.
    const Broker broker("plugin " + plugin + "plugin_opt_config_file " + (dir / "acl") + "\n");

    const Client first(broker.uri(), {"no/1", "ok/2", "ok/3"});
    const Client last(broker.uri(), {"ok/1", "no/2"});
    const Client unsound(broker.uri(), {"ok/1", "\xff"});
    // The first refusal ends the work on the list: `first` tells no true for `ok/2`, while `last`
    // has one for `ok/1` before it. The byte 0xff is not UTF-8, which MQTT demands of topics, and
    // `unsound` fails without a true for `ok/1`.
    ASSERT_TRUE(first.tells(1) && last.tells(2) && unsound.tells(1));
    std::this_thread::sleep_for(200ms);
    EXPECT_THAT(first.states(), ElementsAre(false));
    EXPECT_THAT(last.states(), ElementsAre(true, false));
    EXPECT_THAT(unsound.states(), ElementsAre(false));
    for (const Client* client : {&first, &last, &unsound}) {
        EXPECT_FALSE((*client)->isReady());
        // publish() may still be taken for a moment after the state was told, so this polls.
        EXPECT_TRUE(eventually([&] { return !(*client)->publish("ok/1", "x"); }));
    }
}

TEST(Mqtt2, StaysAwayWhenTheBrokerRefusesASubscriptionAndHangsUp) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(listen(listener, 5), 0);  // on a free port
    sockaddr_in at{};
    socklen_t size = sizeof(at);
    getsockname(listener, reinterpret_cast<sockaddr*>(&at), &size);
    std::atomic<int> connections{0};
    std::thread broker([&] {
        // Ends when accept() fails, which the shutdown() below brings about. Each connection is
        // closed right after the refusal.
        for (int fd = 0; (fd = accept(listener, nullptr, nullptr)) >= 0; close(fd)) {
            connections++;
            uint8_t packet[200];
            (void)!read(fd, packet, sizeof(packet));
            (void)!write(fd, "\x20\x02\0\0", 4);  // welcome
            (void)!read(fd, packet, sizeof(packet));
            // Bytes 2 and 3 carry the packet number of the subscription; the answer repeats it so
            // that the client can match the two.
            const uint8_t refusal[] = {0x90, 3, packet[2], packet[3], 0x80};
            (void)!write(fd, refusal, sizeof(refusal));
        }
    });
    {
        const Client client("tcp://127.0.0.1:" + std::to_string(ntohs(at.sin_port)), {"a"});
        EXPECT_TRUE(client.tells(1));
        std::this_thread::sleep_for(200ms);
        EXPECT_THAT(client.states(), ElementsAre(false));
        EXPECT_EQ(connections, 1);
    }
    shutdown(listener, SHUT_RDWR);
    broker.join();
    close(listener);
}

// Threads publish while clients are replaced at random moments and the broker
// comes and goes.
TEST(Mqtt2, NeitherHangsNorFallsWhileClientsAreReplaced) {
    Broker broker;
    std::mutex mtx;  // guards `shared`
    CLIENT_PTR shared;
    std::atomic<bool> stop{false};
    std::atomic<bool> sent{false};
    const auto publish = [&] {
        while (!stop) {
            // The copy keeps the client alive during publish(), which runs without the lock and so
            // does not hold up the replacement.
            std::unique_lock lock(mtx);
            const CLIENT_PTR client = shared;
            lock.unlock();
            if (client && client->publish("a", "x")) sent = true;
            std::this_thread::sleep_for(100us);
        }
    };
    std::thread publishers[] = {std::thread(publish), std::thread(publish)};

    std::minstd_rand random(1);
    for (int i = 0; i < 100; i++) {
        remove_itself(broker.uri());
        CLIENT_PTR client(Mqtt2::create(broker.uri(), {"a", "b"}, KEEP_ALIVE_S), Mqtt2::delLater);
        {
            const std::lock_guard lock(mtx);
            shared.swap(client);
        }
        // The old client is let go outside the lock. If a publisher still holds it, the last share
        // removes it from that thread.
        client.reset();
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 40'000));
        // Stops at 10, 35, 60 and 85 and starts at 15, 40, 65 and 90, so the broker runs when the
        // loop ends.
        if (i % 25 == 10) broker.stop();
        if (i % 25 == 15) {
            ASSERT_TRUE(broker.start());
        }
    }
    // Forgets earlier successes, because publishing has to work again after all the replacements.
    sent = false;
    {
        CLIENT_PTR last(Mqtt2::create(broker.uri(), {"a"}, KEEP_ALIVE_S), Mqtt2::delLater);
        const std::lock_guard lock(mtx);
        shared.swap(last);
    }
    EXPECT_TRUE(eventually([&] { return sent.load(); }));
    stop = true;
    for (auto& thread : publishers) thread.join();
}

TEST(Mqtt2, SecondRemovalOnlyWarns) {
    testing::internal::CaptureStdout();
    Mqtt2::delLater(nullptr);
    // The client lives until its callback has returned.
    std::promise<Mqtt2*> self;
    std::atomic<bool> removed{false};
    // No listener is expected on this port, so the failed connection brings the callback. It uses
    // locals by reference, hence the wait for `removed` below.
    self.set_value(Mqtt2::create("tcp://127.0.0.1:1", {"a"}, KEEP_ALIVE_S, "", [&](bool) {
        Mqtt2* client = self.get_future().get();
        Mqtt2::delLater(client);
        Mqtt2::delLater(client);
        removed = true;
    }));
    EXPECT_TRUE(eventually([&] { return removed.load(); }));
    const std::string lines = testing::internal::GetCapturedStdout();
    EXPECT_THAT(lines, HasSubstr("不存在mqtt连接"));
    EXPECT_THAT(lines, HasSubstr("不要重复删除!"));
}

TEST(Mqtt2, ProcessMayExitWhileClientsConnect) {
    const auto leave = [](int after_us) {
        // The clients are not removed, so the exit finds them still at work.
        for (int i = 0; i < 3; i++) Mqtt2::create("tcp://127.0.0.1:1", {"a"}, KEEP_ALIVE_S);
        usleep(after_us);
        ravlo::exit("enough", 7);
    };
    // The waits run from 0 to 39 * 50 = 1950 microseconds, so the exits meet different stages of
    // connecting.
    for (int i = 0; i < 40; i++) EXPECT_EXIT(leave(i * 50), testing::ExitedWithCode(7), "");
}
