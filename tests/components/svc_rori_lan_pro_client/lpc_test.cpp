// The client against lamps on the loopback. The clock stands still unless a test moves
// it, and the test carries the lamps' broadcasts itself.
#include <gmock/gmock.h>

#include <atomic>
#include <list>
#include <map>
#include <mutex>
#include <thread>

#include "gw_cntl/gw_cntl.h"
#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_frame_types.h"
#include "lan/lan_keys.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"
#include "svc_rori_lan_pro_client/lpc_commands.h"
#include "svc_rori_lan_pro_client/rori_lan_pro_client.h"
#include "tests/eventually.h"
#include "tests/test_clock.h"
#include "tools/wifi_device/stand_in_wifi_device.h"

namespace {

using testing::ElementsAre;
using TEXTS = std::vector<std::string>;
using EVENTS = std::vector<RORI_LAN_PRO_EVENT_E>;

constexpr char KEY[] = "0123456789abcdef";
constexpr char OWN_ID[] = "panel";
constexpr char ON[] = R"({"dps":{"1":true}})";
constexpr const char* VERSIONS[] = {"3.3", "3.4", "3.5"};

// Never destroyed: the client's thread outlives the test.
struct HEARD_S {
    // Callbacks fill these containers on other threads while the test reads them, so both sides
    // hold this lock for each access.
    std::mutex mtx;
    std::map<std::string, EVENTS> events;
    // The last test also files its asynchronous results in answers, under the name of the command
    // instead of a device id.
    std::map<std::string, TEXTS> reports, answers;
    std::string log;
}& heard = *new HEARD_S;

template <class T>
T of(std::map<std::string, T> HEARD_S::*what, const std::string& id) {
    const std::lock_guard lock(heard.mtx);
    return (heard.*what)[id];
}

// Looks at the latest event alone. It returns at once if that is already the wanted one, and an
// event that another soon follows can slip by between two looks, so wait for states that last.
bool comes_to(const std::string& id, RORI_LAN_PRO_EVENT_E event) {
    return eventually([&] {
        const EVENTS events = of(&HEARD_S::events, id);
        return !events.empty() && events.back() == event;
    });
}

TEXTS wait_for(std::map<std::string, TEXTS> HEARD_S::*what, const std::string& id, size_t count) {
    // The outcome is dropped on purpose: after a time-out the caller gets what has come so far,
    // and its own matcher then shows what is lacking.
    eventually([&] { return of(what, id).size() >= count; });
    return of(what, id);
}

int logged(const std::string& text) {
    const std::lock_guard lock(heard.mtx);
    int count = 0;
    // The search resumes one character after the last hit, so overlapping hits count too: "aa" is
    // found twice in "aaa".
    for (size_t at = 0; (at = heard.log.find(text, at)) != std::string::npos; at++) count++;
    return count;
}

void broadcast(const std::string& json) {
    std::string bytes;
    // A failed ASSERT here leaves this helper but not the test that called it.
    ASSERT_EQ(gw_ty_lan_frame_pack_v2({0, 19, json, true, lan_default_key(), "3.5"}, bytes), 0);
    // Handed straight to the receiver on the test's own thread, with no socket between. The
    // address is the one the broadcast seems to come from.
    __lpc_bcast_recv(tal_net_str2addr("127.0.0.99"), bytes);
}

void announce(const std::string& id) {
    // The id is quoted as JSON because one test uses an id that holds a quotation mark.
    broadcast(R"({"active":2,"version":"3.5","gwId":)" + json_quoted(id) + '}');
}

// Address and text are taken from the lamp at the time of the call, so the first call after move()
// tells the client the new address.
void announce(const StandInWifiDevice& lamp) {
    __lpc_bcast_recv(tal_net_str2addr(lamp.device().ip.c_str()), lamp.broadcast());
}

// Until the client is there, however late it sees that the lamp has left its old address.
bool follows(const StandInWifiDevice& lamp) {
    // The comma announces the lamp anew at each look, because one broadcast may come while the
    // client still holds the old connection and be passed over.
    return eventually([&] { return announce(lamp), lamp.connections() > 0; });
}

// Then the client's thread has made a whole pass that began after the call.
void settle() {
    // The wish alternates so that each wait needs a fresh event and cannot be met by the one
    // before. A pass already under way may serve the first change, but not all four. Ending on
    // false leaves JOIN as the latest event, ready for the next call.
    for (const bool wanted : {true, false, true, false}) {
        ASSERT_EQ(rori_lan_pro_need_connect_set(OWN_ID, wanted), 0);
        ASSERT_TRUE(comes_to(OWN_ID, wanted ? LPC_EVENT_CON : LPC_EVENT_JOIN));
    }
}

class LanClientTest : public testing::Test {
protected:
    void SetUp() override {
        // Stopped before the client starts, so that its delays and time-outs run on the test's
        // time from the beginning.
        clock_stop();
        tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 1024, [](std::string_view line) {
            const std::lock_guard lock(heard.mtx);
            heard.log += line;
        });
        // The comma expression stores the id and then returns 0 as the callback's result.
        gw_cntl_update([](GW_CNTL_S& gw) { return gw.gw_if.id = OWN_ID, 0; });
        rori_lan_pro_reg_dev_st_change_cb([](RORI_LAN_PRO_EVENT_E event, const std::string& id) {
            const std::lock_guard lock(heard.mtx);
            heard.events[id].push_back(event);
        });
        // Builds a callback tied to one of the two maps. It keeps a reference, which stays valid
        // for late calls because heard is never destroyed.
        const auto keep_in = [](std::map<std::string, TEXTS>& texts) {
            return [&texts](const std::string& id, const std::string& text) {
                const std::lock_guard lock(heard.mtx);
                texts[id].push_back(text);
            };
        };
        rori_lan_pro_reg_dev_dpup_cb(keep_in(heard.reports));
        rori_lan_pro_reg_dev_dp_query_cb(keep_in(heard.answers));
        ASSERT_EQ(rori_lan_pro_client_init(), 0);
        ASSERT_EQ(lpc_cmd_async_init(), 0);
        // settle() switches the wish for this id to and fro, so the client has to know it as a
        // device first. It also counts as one entry in the device list.
        announce(OWN_ID);
    }

    void TearDown() override {
        // The key must not show up in the log, even at trace level. logged() takes the mutex
        // itself, so this has to come before the lock below, or the thread would wait for itself.
        EXPECT_EQ(logged(KEY), 0);
        const std::lock_guard lock(heard.mtx);
        if (HasFailure()) std::cerr << heard.log.substr(0, 20'000);
    }

    // The client knows it and its key.
    StandInWifiDevice& add(const std::string& id, const char* version) {
        const std::string ip = "127.0.0." + std::to_string(100 + lamps_.size());
        StandInWifiDevice& lamp = lamps_.emplace_back();
        EXPECT_EQ(lamp.start({.ip = ip, .id = id, .key = KEY, .version = version}), 0);
        announce(lamp);
        EXPECT_EQ(rori_lan_pro_dev_attr_set(id, {KEY, "1.0.5"}), 0);
        return lamp;
    }

    // Waits for both ends: first for the client's event, then for the lamp's own view of the
    // connection. It uses EXPECT because ASSERT cannot leave a function that returns a value.
    StandInWifiDevice& connect(const std::string& id, const char* version) {
        StandInWifiDevice& lamp = add(id, version);
        EXPECT_EQ(rori_lan_pro_need_connect_set(id, true), 0);
        EXPECT_TRUE(comes_to(id, LPC_EVENT_CON) && lamp.wait_connected());
        return lamp;
    }

    // Moves the clock in steps of 15 seconds at most and announces the fixture's lamps before
    // each, so that they are not forgotten for silence. pass(20'000) takes a step of 15,000 and
    // one of 5,000, and pass(0) does nothing. Lamps that a test made by itself are not announced.
    void pass(int64_t ms) {
        for (int64_t step = 0; ms > 0; ms -= step) {
            for (const auto& lamp : lamps_) announce(lamp);
            clock_pass(step = std::min<int64_t>(ms, 15'000));
            settle();
        }
    }

    // A list, because tests hold references to earlier lamps while more are added; a vector would
    // move them.
    std::list<StandInWifiDevice> lamps_;
};

TEST_F(LanClientTest, SwitchesAndAsksALampOfEachProtocol) {
    // The version string serves as the lamp's id as well, which keeps the records of the three
    // rounds apart.
    for (const std::string id : VERSIONS) {
        SCOPED_TRACE(id);
        StandInWifiDevice& lamp = connect(id, id.c_str());
        EXPECT_THAT(of(&HEARD_S::events, id),
                    ElementsAre(LPC_EVENT_JOIN, LPC_EVENT_DISCON, LPC_EVENT_CON));
        ASSERT_EQ(rori_lan_pro_dp_send(id, ON), 0);
        EXPECT_THAT(wait_for(&HEARD_S::reports, id, 1), ElementsAre(ON));
        EXPECT_EQ(lamp.wait_frame(LAN_TYPE_COMMAND).value().sequence, 100u);

        ASSERT_EQ(rori_lan_pro_dp_query(id, "a\"b"), 0);
        // The quotation mark in the queried id must arrive escaped, or the lamp would get broken
        // JSON.
        EXPECT_EQ(lamp.wait_frame(LAN_TYPE_QUERY_NEW).value().text, R"({"cid":"a\"b"})");
        // After this change the same call sends LAN_TYPE_QUERY, whose text names the lamp itself
        // and leaves out the id that was asked for.
        ASSERT_EQ(rori_lan_pro_cad_version_set(id, ""), 0);
        ASSERT_EQ(rori_lan_pro_dp_query(id, "ab"), 0);
        EXPECT_EQ(lamp.wait_frame(LAN_TYPE_QUERY).value().text,
                  R"({"devId":")" + id + R"(","gwId":")" + id + R"("})");
        const std::string values = R"({"dps":{"1":true,"2":100}})";
        // Both kinds of query bring the same answer, in which switch 1 is on because of the
        // command sent before.
        EXPECT_THAT(wait_for(&HEARD_S::answers, id, 2), ElementsAre(values, values));

        const std::string rule(80, 'r');
        ASSERT_EQ(rori_lan_pro_scene_exec(id, "g", "s"), 0);
        ASSERT_EQ(rori_lan_pro_rule_exec(id, rule), 0);
        EXPECT_EQ(lamp.wait_frame(LAN_TYPE_SCENE).value().text, R"({"sid":"s","gid":"g"})");
        EXPECT_EQ(lamp.wait_frame(LAN_TYPE_SCENE_BY_ID).value().text,
                  R"({"sceneId":")" + rule + R"("})");

        ASSERT_EQ(rori_lan_pro_localkey_set(id, KEY), 0);  // the same: no new connection
        pass(5000);
        EXPECT_TRUE(lamp.wait_frame(LAN_TYPE_HEARTBEAT));
        EXPECT_EQ(lamp.accepted(), 1);
        EXPECT_EQ(lamp.faults(), 0);
    }
    // An id that was never announced gives -6, while a known device without a usable connection
    // gives -14.
    EXPECT_EQ(rori_lan_pro_dp_send("nobody", ON), -6);
    EXPECT_EQ(rori_lan_pro_dp_send(OWN_ID, ON), -14);
}

TEST_F(LanClientTest, ReportsArriveWholeAndInOrderWhereverTheStreamIsSplit) {
    for (const std::string id : VERSIONS) {
        SCOPED_TRACE(id);
        StandInWifiDevice& lamp = connect(id, id.c_str());
        std::string spoilt = lamp.report_bytes(ON);
        // Sixteen bytes are overwritten in place, so the frame keeps its length. No report may
        // come of it, and the frames behind it must still be found.
        spoilt.replace(35, 16, 16, 'x');
        std::string stream = "noise" + spoilt + lamp.report_bytes(R"({"dps":{}},"more":{})");
        TEXTS sent;
        for (int i = 0; i < 40; i++) {
            // Each text is 40 characters longer than the last, from none up to 1,560, so the frame
            // borders fall at ever different places in the pieces.
            sent.push_back(R"({"dps":{"2":")" + std::string(size_t(i) * 40, 'v') + R"("}})");
            stream += lamp.report_bytes(sent.back());
        }
        // The pieces grow as 1, 2, 3, 5, 7, 10, 14, 19, 26, 35 and so on, which cuts the first
        // frames at many points. The position moves by the old size before the size grows.
        for (size_t at = 0, size = 1; at < stream.size(); at += size, size += size / 3 + 1) {
            lamp.send_raw(stream.substr(at, size));
            if (size < 30) settle();  // so that it is read by itself
        }
        // 40 reports are due for 3.3 and 41 for the others, where the odd envelope yields one of
        // its own.
        TEXTS reports = wait_for(&HEARD_S::reports, id, sent.size() + (id != "3.3"));
        if (id != "3.3") {  // there the second is a sound envelope with one more member
            EXPECT_EQ(reports.at(0), R"({"dps":{}})");
            reports.erase(reports.begin());
        }
        EXPECT_EQ(reports, sent);
        EXPECT_EQ(lamp.accepted(), 1);
    }
}

TEST_F(LanClientTest, TriesAgainAfterSixNineAndTwelveSecondsWhileAnotherChatters) {
    StandInWifiDevice& chatter = connect("chatter", "3.5");
    const struct {
        std::string id;
        const char* version;
        std::function<void(StandInWifiDevice&)> misbehave;
        // How far the clock must move before an attempt fails. It is 0 where the lamp's behaviour
        // ends the attempt by itself; the mute lamp has to run into a time-out.
        int64_t fails_after_ms = 0;
    } cases[] = {
        {"refuses", "3.3", [](auto& lamp) { lamp.refuse(); }},
        {"lies", "3.4", [](auto& lamp) { lamp.wrong_answer(); }},
        {"stranger", "3.5", [](auto& lamp) { lamp.set_key("fedcba9876543210"); }},
        {"mute", "3.5", [](auto& lamp) { lamp.mute(); }, 30'000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.id);
        StandInWifiDevice& lamp = add(c.id, c.version);
        c.misbehave(lamp);
        // The blank after the address keeps it from matching a longer address that begins with the
        // same digits.
        const auto attempts = [&] { return logged("connect IP:" + lamp.device().ip + ' '); };
        ASSERT_EQ(rori_lan_pro_need_connect_set(c.id, true), 0);
        int tries = 0;
        // The last value is no retry delay: after the fourth failure a whole minute must pass
        // without a fifth attempt, which the count of 4 below confirms.
        for (const int64_t delay_ms : {6'000, 9'000, 12'000, 60'000}) {
            settle();
            ASSERT_EQ(attempts(), ++tries);
            EXPECT_EQ(rori_lan_pro_dp_send(c.id, ON), -14);
            pass(c.fails_after_ms);
            // The delay runs from the end of the attempt, so the clock must not move before the
            // client has logged that end.
            ASSERT_TRUE(eventually([&] { return logged("id " + c.id + " exch finish") == tries; }));
            // Reports from the other lamp keep waking the client, which must neither hasten nor
            // put off the next attempt.
            for (int i = 0; i < 20; i++) chatter.press(2, std::to_string(i));
            // Pins the border to the millisecond: after 5,999 ms there is still one attempt, after
            // 6,000 ms there are two.
            pass(delay_ms - 1);
            ASSERT_EQ(attempts(), tries);
            pass(1);
        }
        EXPECT_EQ(attempts(), 4);
        EXPECT_THAT(of(&HEARD_S::events, c.id), ElementsAre(LPC_EVENT_JOIN, LPC_EVENT_DISCON));
    }
    EXPECT_EQ(chatter.accepted(), 1);
}

TEST_F(LanClientTest, ALampComesBackAfterEachLoss) {
    StandInWifiDevice& lamp = connect("lamp", "3.4");
    // Six seconds suffice after each of the five losses, so a good connection sets the delay back
    // to its first step. Otherwise the second loss would need nine.
    for (size_t loss = 1; loss <= 5; loss++) {
        ASSERT_EQ(rori_lan_pro_dp_send("lamp", ON), 0);
        ASSERT_EQ(wait_for(&HEARD_S::reports, "lamp", loss).size(), loss);
        lamp.hang_up();
        ASSERT_TRUE(comes_to("lamp", LPC_EVENT_DISCON));
        pass(6000);
        ASSERT_TRUE(comes_to("lamp", LPC_EVENT_CON));
    }
    ASSERT_EQ(lamp.move("127.0.0.200"), 0);
    ASSERT_TRUE(follows(lamp) && comes_to("lamp", LPC_EVENT_CON));

    lamp.set_key("fedcba9876543210");
    // A lamp whose key changes after it had connected falls back to JOIN, so both the new key and
    // the wish to connect are given again.
    ASSERT_TRUE(comes_to("lamp", LPC_EVENT_JOIN));
    ASSERT_EQ(rori_lan_pro_localkey_set("lamp", "fedcba9876543210"), 0);
    ASSERT_EQ(rori_lan_pro_need_connect_set("lamp", true), 0);
    ASSERT_TRUE(comes_to("lamp", LPC_EVENT_CON));

    // A panel that no longer leads stays away, wherever the lamp goes.
    ASSERT_EQ(rori_lan_pro_disconnect_all(), 0);
    ASSERT_TRUE(eventually([&] { return lamp.connections() == 0; }));
    ASSERT_EQ(lamp.move("127.0.0.201"), 0);
    pass(15'000);
    EXPECT_EQ(logged("connect IP:127.0.0.201"), 0);
    EXPECT_EQ(lamp.faults(), 0);
}

TEST_F(LanClientTest, ABroadcastPartsNobodyFromALampThatHasProvedItsKey) {
    StandInWifiDevice& lamp = connect("lamp", "3.5");
    StandInWifiDevice stranger;
    // It has the lamp's id but another key, so it could not complete an exchange with the client.
    ASSERT_EQ(stranger.start({.ip = "127.0.0.222", .id = "lamp", .key = "fedcba9876543210"}), 0);
    announce(stranger);
    ASSERT_EQ(rori_lan_pro_dp_send("lamp", ON), 0);
    EXPECT_TRUE(eventually([&] { return lamp.value(1) == "true"; }));
    EXPECT_EQ(stranger.accepted(), 0);

    // It moves without a word: the connection still stands, but nobody answers there.
    lamp.power(false);
    StandInWifiDevice moved;
    ASSERT_EQ(moved.start({.ip = "127.0.0.223", .id = "lamp", .key = KEY}), 0);
    // Five seconds of silence do not yet outweigh the standing connection, though the new address
    // has the right key. After ten more, 15 in all, the broadcast is followed.
    clock_pass(5000);
    announce(moved);
    settle();
    EXPECT_EQ(moved.accepted(), 0);
    clock_pass(10'000);
    announce(moved);
    EXPECT_TRUE(moved.wait_connected());
}

TEST_F(LanClientTest, SpeaksTheVersionThatALampHasNow) {
    // The client hears 3.3 first and 3.5 from the lamp itself afterwards; the later broadcast has
    // to win for the connection to succeed.
    broadcast(R"({"active":2,"version":"3.3","gwId":"lamp"})");
    StandInWifiDevice& lamp = connect("lamp", "3.5");
    ASSERT_EQ(lamp.update("3.4"), 0);
    EXPECT_TRUE(follows(lamp));
}

// A stranger broadcasts all the time, and lets each attempt wait.
TEST_F(LanClientTest, ALampGetsItsTurnInAFloodOfForgedBroadcasts) {
    StandInWifiDevice stranger;
    ASSERT_EQ(stranger.start({.ip = "127.0.0.222", .id = "lamp", .key = KEY}), 0);
    // With the right key but no answers, an attempt at this address hangs instead of failing
    // quickly.
    stranger.mute();
    StandInWifiDevice& lamp = add("lamp", "3.5");
    announce(stranger);
    ASSERT_EQ(rori_lan_pro_need_connect_set("lamp", true), 0);
    ASSERT_TRUE(eventually([&] { return stranger.accepted() == 1; }));
    announce(lamp);
    settle();
    // The clock has not moved since the attempt began, so the lamp's broadcast does not cut it
    // short.
    EXPECT_EQ(lamp.accepted(), 0);
    // Ten steps of 500 ms make five seconds, during which the forged address is the one heard
    // last.
    for (int i = 0; i < 10; i++) {
        clock_pass(500);
        announce(stranger);
    }
    announce(lamp);
    settle();
    // Comes after the client has made a pass with the lamp's broadcast, and must not take the turn
    // away again.
    announce(stranger);
    EXPECT_TRUE(lamp.wait_connected());
}

TEST_F(LanClientTest, ConnectsMoreThanEightAndEndsADeafOneAlone) {
    for (int i = 0; i < 10; i++) add(std::to_string(i), "3.5");
    for (int i = 0; i < 10; i++) rori_lan_pro_need_connect_set(std::to_string(i), true);
    for (int i = 0; i < 10; i++) ASSERT_TRUE(comes_to(std::to_string(i), LPC_EVENT_CON));

    // Up to 100,000 commands of about 3,000 bytes follow, and at trace level they would swell the
    // recorded log.
    tal_log_set_level(LOG_LEVEL_ERR);
    lamps_.front().stop_reading();
    const std::string big = R"({"dps":{"2":")" + std::string(3000, 'v') + R"("}})";
    int ret = 0;
    // Sends until the client refuses, since a lamp that does not read lets the unsent bytes pile
    // up. The upper bound ends the loop if no refusal comes.
    for (int i = 0; i < 100'000 && ret == 0; i++) ret = rori_lan_pro_dp_send("0", big);
    EXPECT_EQ(ret, -14);
    EXPECT_TRUE(comes_to("0", LPC_EVENT_DISCON));
    // The others must not suffer: the last lamp still gets its heartbeat over its first
    // connection.
    pass(5000);
    EXPECT_TRUE(lamps_.back().wait_frame(LAN_TYPE_HEARTBEAT));
    EXPECT_EQ(lamps_.back().accepted(), 1);
}

TEST_F(LanClientTest, CommandsFromManyThreadsStayWholeWhileLampsComeAndGo) {
    tal_log_set_level(LOG_LEVEL_ERR);
    const char* const keys[] = {"aaaaaaaaaaaaaaaa", "bbbbbbbbbbbbbbbb", "cccccccccccccccc"};
    for (size_t i = 0; i < 3; i++) {  // with keys of their own, another's frame does not open
        // add() has given both sides the common key, so the lamp and then the client get the new
        // one before a connection is wanted.
        add(VERSIONS[i], VERSIONS[i]).set_key(keys[i]);
        rori_lan_pro_localkey_set(VERSIONS[i], keys[i]);
        rori_lan_pro_need_connect_set(VERSIONS[i], true);
    }
    std::atomic<int> sent = 0;
    std::atomic<int> wanted = 0;  // so few that no outbox fills
    std::vector<std::jthread> senders;
    for (int i = 0; i < 3; i++)
        senders.emplace_back([&](std::stop_token stop) {
            for (size_t n = 0; !stop.stop_requested(); n++) {
                // Accepted commands alone are counted. Check and addition are separate steps, so
                // three threads that see the last free place together can overshoot wanted by two.
                if (sent < wanted) sent += rori_lan_pro_dp_send(VERSIONS[n % 3], ON) == 0;
                if (n % 30 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        });
    int address = 150;
    for (int round = 0; round < 6; round++) {
        for (auto& lamp : lamps_) {
            ASSERT_TRUE(lamp.wait_connected());
            // In odd rounds the lamp does not read, so commands are waiting when its connection
            // breaks.
            lamp.stop_reading(round % 2);
            wanted += 200;
            // Goes on when fewer than 150 commands are still to be sent, so the lamp can move
            // while the senders are at work.
            ASSERT_TRUE(eventually([&] { return sent > wanted - 150; }));
            if (round % 3 == 0) lamp.power(false);
            lamp.stop_reading(false);
            ASSERT_EQ(lamp.move("127.0.0." + std::to_string(address++)), 0);
            ASSERT_EQ(lamp.power(true), 0);
            ASSERT_TRUE(follows(lamp));
        }
    }
    // Destroying a jthread asks it to stop and joins it, so no command is sent during the last
    // checks.
    senders.clear();
    lamps_.front().refuse();
    lamps_.front().move("127.0.0.249");
    announce(lamps_.front());
    for (auto& lamp : lamps_) {
        const bool lives = &lamp != &lamps_.front();
        ASSERT_TRUE(!lives || lamp.wait_connected());
        settle();
        EXPECT_TRUE(comes_to(lamp.device().id, lives ? LPC_EVENT_CON : LPC_EVENT_DISCON));
        EXPECT_EQ(lamp.faults(), 0);
    }
}

TEST_F(LanClientTest, TakesOnlyFitBroadcastsAndForgetsSilentDevices) {
    ASSERT_EQ(rori_lan_pro_forbid_node("forbidden"), 0);
    const char* const unfit[] = {
        R"({"gwId":"a","active":0,"version":"3.5"})",
        R"({"gwId":"b","active":"2","version":"3.5"})",
        R"({"active":2,"version":"3.5"})",
        R"({"gwId":7,"active":2,"version":"3.5"})",
        R"({"gwId":"abcdefghijklmnopqrstuvwxyz","active":2,"version":"3.5"})",
        R"({"gwId":"c,d","active":2,"version":"3.5"})",
        R"({"gwId":"e\nf","active":2,"version":"3.5"})",
        R"({"gwId":"g","active":2})",
        R"({"gwId":"forbidden","active":2,"version":"3.5"})",
        R"({"gwId":"h","active":2,"version":"3.5")",
    };
    for (const char* json : unfit) broadcast(json);
    // Bytes that are no frame at all must be dropped as well.
    __lpc_bcast_recv(1, "no frame");
    const auto count = [] {
        std::vector<RORI_LAN_PRO_DEV_INFO_S> list;
        return rori_lan_pro_dev_list_get(list), list.size();
    };
    EXPECT_EQ(count(), 1u);

    announce("a\"quote");
    for (int i = 0; i < 600; i++) announce("forged" + std::to_string(i));
    // The list is full at 512: the panel, the quoted id and forged0 to forged509. Later ones are
    // turned away and do not push out older ones.
    EXPECT_EQ(count(), 512u);
    ASSERT_EQ(rori_lan_pro_forbid_node("forged0"), 0);
    EXPECT_TRUE(comes_to("forged0", LPC_EVENT_LEAVE));

    // No fixture lamp exists here, so this announces nobody. Twenty seconds of silence do not
    // remove a device, but 25 do.
    pass(20'000);
    EXPECT_EQ(count(), 511u);
    broadcast(R"({"gwId":"a\"quote","active":2})");  // a known one needs no version
    pass(5000);
    // The panel is left, and the device that spoke again after 20 seconds.
    EXPECT_EQ(count(), 2u);
    EXPECT_THAT(of(&HEARD_S::events, "forged1"), ElementsAre(LPC_EVENT_JOIN, LPC_EVENT_LEAVE));
    RORI_LAN_PRO_DEV_PV_S version;
    EXPECT_EQ(rori_lan_pro_dev_pv_get("a\"quote", version), 0);
    EXPECT_EQ(version.pv, "3.5");
}

TEST_F(LanClientTest, ALampThatOnlySendsFramesStaysAndOneWithoutPowerLeaves) {
    StandInWifiDevice& lamp = connect("lamp", "3.5");
    for (size_t i = 1; i <= 4; i++) {
        lamp.press(1, "true");
        ASSERT_EQ(wait_for(&HEARD_S::reports, "lamp", i).size(), i);
        settle();
        // clock_pass() and not pass(), which would announce the lamp. Four rounds make a minute in
        // which its frames are the sole sign of life; settling first lets the client read the
        // frame before time moves.
        clock_pass(15'000);
        settle();
    }
    EXPECT_EQ(of(&HEARD_S::events, "lamp").back(), LPC_EVENT_CON);
    lamp.power(false);
    settle();
    clock_pass(25'000);
    settle();
    EXPECT_TRUE(comes_to("lamp", LPC_EVENT_LEAVE));
}

TEST_F(LanClientTest, EachAsynchronousCommandGetsOneAnswerOrATimeOut) {
    StandInWifiDevice& lamp = connect("lamp", "3.5");
    const auto send = [](const char* name, uint32_t type) {
        // The callback runs later, so it captures the name pointer by value. It records the result
        // code followed by the data, such as 0 and then the JSON.
        return lpc_cmd_send_async({"lamp", type, "{}", [name](const LPC_CMD_RSP_S& response) {
                                       const std::lock_guard lock(heard.mtx);
                                       heard.answers[name].push_back(
                                           std::to_string(response.result) + response.data);
                                   }});
    };
    // All 200 may be under way together, and the exact comparison below fails if one answer is
    // lost or given twice.
    for (int i = 0; i < 200; i++) ASSERT_EQ(send("quick", LAN_TYPE_QUERY_NEW), 0);
    const TEXTS answered(200, R"(0{"dps":{"1":false,"2":100}})");
    EXPECT_EQ(wait_for(&HEARD_S::answers, "quick", 200), answered);

    lamp.mute();
    ASSERT_EQ(send("first", LAN_TYPE_EXTENSION), 0);
    // Checks at 0, 500, 1,000 and 1,500 ms that the first command is still open; it times out at
    // 2,000. The commands sent meanwhile must not put off its deadline.
    for (int i = 0; i < 4; i++) {
        EXPECT_THAT(of(&HEARD_S::answers, "first"), ElementsAre());
        ASSERT_EQ(send("steady", LAN_TYPE_EXTENSION), 0);
        pass(500);
    }
    EXPECT_THAT(of(&HEARD_S::answers, "first"), ElementsAre("1"));
    rori_lan_pro_need_connect_set("lamp", false);
    EXPECT_EQ(send("refused", LAN_TYPE_EXTENSION), -14);
    // The last steady command was sent at 1,500 ms and is due at 3,500. The clock now reaches
    // 5,000, so all four have timed out although the connection is no longer wanted.
    pass(3000);
    EXPECT_EQ(of(&HEARD_S::answers, "steady"), TEXTS(4, "1"));
    EXPECT_EQ(of(&HEARD_S::answers, "quick"), answered);
    // A command refused at the call reports through its return value, and its callback stays
    // silent.
    EXPECT_THAT(of(&HEARD_S::answers, "refused"), ElementsAre());
}

}  // namespace
