// A gateway dies, a device breaks: the real program puts new ones in their places.
#include <csignal>

#include "runtime/uni_codec.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tests/home/home_fixture.h"

namespace {

using testing::HasSubstr;
using testing::Not;

constexpr RADIO_ATTR_S ON_OFF = {0x0006, 0x0000};
// The message is JSON inside a JSON string, so its quotes carry backslashes in the text that is
// searched.
constexpr char INSTALLED[] = R"("transferStatus":3,"message":"{\"success\":true}")";
constexpr char SAVED[] = "rori.device.oss.filepath.save";

// Devices are named in the order of pairing, and the helpers count on it: furnish makes a001 and
// a002 lamps and a003 the lock. Its state before the replacement is what expect_same_home compares
// with afterwards.
class Replacing : public HomeTest {
protected:
    // A failed ASSERT leaves only this function, so callers wrap it, like the other void helpers,
    // in ASSERT_NO_FATAL_FAILURE. The configuration has to be written before the program starts.
    void begin(std::string_view config = "{}") {
        ASSERT_TRUE(open() && home_.configure(R"({"log_level":4})") && home_.configure(config));
        ASSERT_TRUE(gateway_.start({program("fast_master")}, true) && join());
        ASSERT_TRUE(home_wait_for_zigbee(gateway_));
    }

    void type_all(std::initializer_list<const char*> lines) {
        for (const char* line : lines) {
            const TYPED_S typed = type(line);
            ASSERT_EQ(typed.status, 0) << line << '\n' << typed.text;
        }
    }

    // The backup comes last, after the lock has got its time and the group exists, so that it can
    // hold all of them.
    void furnish() {
        ASSERT_NO_FATAL_FAILURE(type_all({"pair light 2", "pair lock"}));
        ASSERT_TRUE(eventually([&] { return lock().time != 0; }));
        ASSERT_NO_FATAL_FAILURE(type_all({"group add 10010 a001 a002", "backup"}));
    }

    // Needs a paired lock, since the result of the lookup is used unchecked.
    RADIO_LOCK_S lock() { return radio_.state("a003")->lock; }

    // By way of the opposite, since it may be so already.
    bool switches(StandInRadio& radio, const std::string& lamp, bool on) {
        // For on, the lamp is first brought to off and then to on. A lamp that was on all along
        // would otherwise pass without obeying anything.
        return is_set(radio, lamp, !on) && is_set(radio, lamp, on);
    }

    // A gateway that has just started may miss the first commands.
    bool is_set(StandInRadio& radio, const std::string& lamp, bool on) {
        // Every try sends the command again and gives the report up to 500 ms. Both results are
        // dropped, because only the value in the lamp itself decides.
        return eventually([&] {
            (void)cloud_.set(lamp, 1, on ? "true" : "false");
            (void)cloud_.wait_report(lamp, 1, 500);
            return radio.get(lamp, ON_OFF) == RADIO_BYTES{on};
        });
    }

    // Leaves a001 on, which later steps use: a group command that puts it out is then visible, and
    // so is a rule that follows it.
    void expect_same_home(const RADIO_STATE_S& before) {
        EXPECT_TRUE(switches(radio_, "a001", true));
        const int openings = lock().openings;
        EXPECT_EQ(type("set a003 21 true").status, 0);
        EXPECT_GT(lock().openings, openings);

        const RADIO_STATE_S now = radio_.state();
        EXPECT_EQ(now.eui, before.eui);
        EXPECT_EQ(now.network.key, before.network.key);
        // Index 2 is a003, the third device paired.
        EXPECT_EQ(lock().key, before.devices[2].lock.key);
        // Runs over the earlier devices only, so one paired since then doesn't matter. A device
        // that joins again would normally get a new node ID.
        for (size_t i = 0; i < before.devices.size(); ++i)
            EXPECT_EQ(now.devices[i].node_id, before.devices[i].node_id) << "it has joined again";
    }

    void expect_no_secrets() {
        std::string disk;
        for (const auto& entry : std::filesystem::recursive_directory_iterator("/customer"))
            if (entry.is_regular_file()) disk += file_text(entry.path());
        const std::string log = gateway_.log();
        // A key may leak in three shapes: as raw bytes, as plain hex text or as the cloud's hex
        // form of the bytes.
        const auto has = [](const std::string& text, std::span<const uint8_t> key) {
            return text.find(text_of(key)) != text.npos ||
                   text.find(uni_hex_to_ascs(key)) != text.npos ||
                   text.find(cloud_hex(text_of(key))) != text.npos;
        };
        EXPECT_FALSE(has(disk + log, lock().key));
        // The network key is sought in the log alone, while the lock's key must not be on the disk
        // either.
        EXPECT_FALSE(has(log, radio_.state().network.key));
        for (const auto& [name, place] : cloud_.home().uploads)
            for (const std::string& secret : {name, place.key})
                EXPECT_FALSE(has(disk + log, bytes_of(secret))) << secret;
    }
};

class ReplacingInEitherMode : public Replacing, public testing::WithParamInterface<const char*> {};

TEST_P(ReplacingInEitherMode, TheSameDevicesObeyANewGatewayAndANewLampTakesAnOldOnesPlace) {
    ASSERT_NO_FATAL_FAILURE(begin(GetParam()));
    EXPECT_EQ(type("gateway replace").status, COMMAND_MISTAKE) << "there is no backup yet";
    ASSERT_NO_FATAL_FAILURE(furnish());
    const RADIO_STATE_S before = radio_.state();

    const TYPED_S replaced = type("gateway replace");
    ASSERT_EQ(replaced.status, 0) << replaced.text;
    EXPECT_THAT(replaced.text, HasSubstr(INSTALLED));
    EXPECT_THAT(replaced.text, HasSubstr(R"("transferStatus":2,"message":"{\"ncpMac\":\"02)"));
    // Together these two ask for exactly two restarts: a second one is logged and a third is not.
    EXPECT_TRUE(gateway_.logged("reboot: the program ends", 2));
    EXPECT_FALSE(gateway_.logged("reboot: the program ends", 3));
    expect_same_home(before);
    EXPECT_TRUE(cloud_.wait_request(SAVED, HOME_WAIT_MS, "gw")) << "its own backup follows";

    // The new lamp becomes a004. It is switched on first, so that the group's "off" below shows on
    // it.
    ASSERT_NO_FATAL_FAILURE(type_all({"pair light", "set a004 1 true", "replace a002 a004"}));
    ASSERT_TRUE(eventually([&] { return !radio_.state().busy; }));
    // The group was made of a001 and a002. That a004 goes out as well proves that it has taken
    // over the membership of a002.
    EXPECT_EQ(type("group set 10010 1 false").status, 0);
    EXPECT_EQ(radio_.get("a001", ON_OFF), RADIO_BYTES{0});
    EXPECT_EQ(radio_.get("a004", ON_OFF), RADIO_BYTES{0});
    EXPECT_TRUE(eventually([&] { return !radio_.state("a002")->joined; }));
    expect_no_secrets();
}

// The name goes by the index: 0 is the first value, with thread_mode 1, and 1 is the second.
INSTANTIATE_TEST_SUITE_P(Host, ReplacingInEitherMode,
                         testing::Values(R"({"rori":{"zigbee":{"thread_mode":1}}})",
                                         R"({"rori":{"zigbee":{"thread_mode":0}}})"),
                         [](const auto& mode) { return mode.index ? "Process" : "Thread"; });

TEST_F(Replacing, SurvivesAPowerCutInEveryStageAndRecoversByItself) {
    ASSERT_NO_FATAL_FAILURE(begin());
    ASSERT_NO_FATAL_FAILURE(furnish());
    ASSERT_NO_FATAL_FAILURE(type_all({"rule add follow when a001 1 == true then a002 1 true",
                                      "set a001 1 false", "set a002 1 false"}));
    const RADIO_STATE_S before = radio_.state();

    // Where one comes too late for its stage, it hits the next.
    std::atomic<bool> is_over = false;
    // Watches the log while the main thread is held up in the replacement, and kills the program
    // once at each stage that it sees.
    std::jthread cuts([&] {
        for (const char* stage :
             {"start restore.", "reboot app to enter restore stage 2.", "start retore stage 2.",
              "dev_list_bind:[\"a001", "schema_id: ", "Second time Recovery.",
              "reboot to take effect restore procedure.", "Gw fault: gw flt really done"}) {
            const auto has_come = [&] {
                const std::string log = gateway_.log();
                // Searches from the first "start restore." on, so that the same words from
                // ordinary running don't count. Before that line exists the inner find gives npos,
                // and a search from there finds nothing.
                return log.find(stage, log.find("start restore.")) != log.npos;
            };
            while (!is_over && !has_come())
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
            if (!is_over) gateway_.signal(SIGKILL);
        }
    });
    const TYPED_S replaced = type("gateway replace");
    // Set before the join, since a stage that never gets logged would keep the thread waiting for
    // good. It also precedes the ASSERT, so a failure can't leave the thread behind.
    is_over = true;
    cuts.join();
    ASSERT_EQ(replaced.status, 0) << replaced.text;

    // With a002 off and the rule taken over, the steps below test the rule: expect_same_home
    // switches a001 off and on, and a002 has to follow.
    ASSERT_TRUE(switches(radio_, "a002", false));
    ASSERT_EQ(cloud_.wait_takeover("follow", HOME_WAIT_MS), CLOUD_RULE_TAKEN);
    expect_same_home(before);
    EXPECT_TRUE(eventually([&] { return radio_.get("a002", ON_OFF) == RADIO_BYTES{1}; }));

    // The device ID is now that of the new gateway, so this waits for its own backup, from which
    // the recovery is to work.
    ASSERT_TRUE(eventually([&] { return cloud_.home().archives.contains(cloud_.device_id()); }));
    const TYPED_S recovered = type("gateway recover");
    ASSERT_EQ(recovered.status, 0) << recovered.text;
    EXPECT_THAT(recovered.text, HasSubstr(R"("result":1,"resultReason":"success")"));
    EXPECT_TRUE(switches(radio_, "a001", false));
    expect_same_home(before);
}

TEST_F(Replacing, ARadioThatRefusesTheNetworkEndsItAsAFailure) {
    constexpr int FORM_NETWORK = 0x1E;
    ASSERT_NO_FATAL_FAILURE(begin());
    ASSERT_NO_FATAL_FAILURE(type_all({"pair light", "backup"}));
    // Taken now, because the ID may be another one after the replacement.
    const std::string dead = cloud_.device_id();

    std::string reports;
    // The refusal is renewed at each reported line. It thus starts only when the replacement is
    // under way, and its count of 99 leaves room for repeated tries.
    EXPECT_FALSE(home_.replace_gateway([&](const std::string& line) {
        reports += line;
        (void)radio_.fault(R"({"refuse":{"status":1,"count":99,"id":)" +
                           std::to_string(FORM_NETWORK) + "}}");
    }));
    EXPECT_THAT(reports, HasSubstr(R"(\"success\":false,\"errorCode\":4})"));
    EXPECT_TRUE(gateway_.logged("Gw fault is recover"));
    EXPECT_FALSE(std::filesystem::exists("/customer/nbx/zigbee_net_valid_flag"));
    // The dead gateway's backup must outlive the failure, or there would be nothing to try again
    // with.
    EXPECT_TRUE(cloud_.home().archives.contains(dead));
}

TEST_F(Replacing, ALampThatAnotherGatewayHasPreparedObeysItsOwn) {
    // A job ends after four minutes of silence, which a restart must not fill.
    ASSERT_TRUE(open(CLOCK_FAST / 4, {}, HOME_CLUSTER));
    Machine* a = home_.add_gateway("A");
    Machine* b = home_.add_gateway("B");
    ASSERT_TRUE(a && b);
    for (Machine* one : {a, b}) {
        ASSERT_TRUE(home_.add_radio(*one));
        ASSERT_TRUE(home_.configure(R"({"log_level":4})", one->path(GATEWAY_CONFIG)));
        ASSERT_TRUE(one->program.start({program("fast_master")}, true));
    }
    // A second loop, so that both programs are running before either gateway joins.
    for (Machine* one : {a, b}) {
        ASSERT_TRUE(home_.join(*one) && home_wait_for_zigbee(one->program));
        const std::string lamp = one->radio.pair("light");
        ASSERT_EQ(cloud_.send(one->place.name, 200, R"({"type":0,"time":10})"), 0);
        ASSERT_TRUE(one->program.wait_log("device bind success inform,the devid is " + lamp));
    }
    ASSERT_NO_FATAL_FAILURE(type_all({"group add 10010 a101"}));
    ASSERT_EQ(cloud_.backup("A"), 0);
    // While B still let devices in, the new lamp could join as an ordinary one and not by way of
    // the replacement.
    ASSERT_TRUE(eventually([&] { return !b->radio.state().open; }));
    const RADIO_STATE_S own = b->radio.state();

    const std::string lamp = b->radio.pair("light");
    ASSERT_EQ(cloud_.replace_by_way_of("a101", "B"), lamp);
    // Moves the prepared lamp into the reach of A, where it has to obey without being paired
    // again.
    ASSERT_EQ(b->radio.carry(lamp, a->radio), 0);

    EXPECT_TRUE(switches(a->radio, lamp, true));
    ASSERT_TRUE(eventually([&] { return !a->radio.state().busy; }));
    // The group was given a101 only, so the lamp goes out here only if it has taken that place. It
    // was left on just above.
    EXPECT_EQ(type("group set 10010 1 false").status, 0);
    EXPECT_EQ(a->radio.get(lamp, ON_OFF), RADIO_BYTES{0});
    // Preparing a lamp for A must leave B with its own address and its own lamp.
    EXPECT_TRUE(switches(b->radio, "a201", true));
    EXPECT_EQ(b->radio.state().eui, own.eui);
    // No archive may be left lying in the directory of either gateway.
    for (Machine* one : {a, b})
        for (const auto& entry : std::filesystem::directory_iterator(one->path("/customer/nbx")))
            EXPECT_THAT(entry.path().string(), Not(testing::EndsWith(".tar")));
}

}  // namespace
