// The radio kit as a whole program: small_host.cpp on the radio's serial port.
#include "runtime/uni_codec.h"
#include "storage/store_file.h"
#include "tal_zigbee_host_slabs/files/host_storage.h"
#include "tests/home/home_fixture.h"

namespace {

using std::filesystem::exists;
using testing::HasSubstr;
using testing::Not;

constexpr char STARTED[] = "ncp start success.", NETWORK_UP[] = "network 90";

class RadioKit : public HomeTest {
protected:
    bool start_host() { return start("small_host") && gateway_.wait_log(STARTED); }
    bool order(const std::string& line) { return gateway_.type(line); }

    // Waits for the lamp's own report, so an order that gets lost fails here: cluster 0006,
    // command 0a, then attribute 0000, type 10 and the value, as in "0006 0a 00001001" for a lamp
    // that is now on.
    bool switches(const std::string& light, int times, const std::string& to) {
        return order("toggle " + light) &&
               gateway_.wait_log("heard " + light + " 0006 0a 000010" + to, times);
    }

    void live_a_life() {
        ASSERT_TRUE(start_host() && order("form") && gateway_.wait_log(NETWORK_UP));
        // A copy, to compare the key after the radio's reset and the host's restart.
        const RADIO_NETWORK_S formed = radio_.state().network;
        const std::string light = radio_.pair("light"), door = radio_.pair("door");
        ASSERT_TRUE(order("open") && gateway_.wait_log("joined " + light));
        EXPECT_TRUE(switches(light, 1, "01"));

        ASSERT_TRUE(gateway_.wait_log("joined " + door) && order("watch " + door));
        // The door is pressed only once its zone state, attribute 0 of cluster 0x0500, has become
        // 1 for enrolled.
        ASSERT_TRUE(eventually([&] { return radio_.get(door, {0x0500, 0}) == RADIO_BYTES{1}; }));
        radio_.press(door);
        EXPECT_TRUE(gateway_.wait_log("heard " + door + " 0500 00 01"));

        put_file(paths_.dev_image, StandInRadio::device_image(0x77, 2000));
        ASSERT_TRUE(order("offer " + light));
        EXPECT_TRUE(eventually([&] { return radio_.state(light)->version == 0x77; }));

        radio_.fault(R"({"reset":true})");
        ASSERT_TRUE(gateway_.wait_log(NETWORK_UP, 2));
        // Puts the lamp on whatever went before, so the next toggle must report 00 and the one
        // after the restart 01.
        radio_.set(light, {0x0006, 0}, RADIO_BYTES{1});
        EXPECT_TRUE(switches(light, 1, "00"));
        // No form order this time: the new process has to bring the network up by itself.
        ASSERT_TRUE(start_host() && gateway_.wait_log(NETWORK_UP));
        EXPECT_TRUE(switches(light, 1, "01"));
        EXPECT_EQ(radio_.state().network.key, formed.key);
    }

    const TAL_ZG_HOST_STORAGE_S& paths_ = tal_zg_host_storage_get();
};

TEST_F(RadioKit, RunsANetworkOverResetsOfEitherSide) {
    ASSERT_TRUE(open());
    live_a_life();
}

TEST_F(RadioKit, DoesSoOnABadLine) {
    ASSERT_TRUE(open());
    ASSERT_EQ(radio_.fault(R"({"spoil":500})"), 0);
    live_a_life();
    EXPECT_THAT(gateway_.log(), HasSubstr("status:0x"));
}

TEST_F(RadioKit, FinishesAnUpdateThatIsKilledHalfway) {
    ASSERT_TRUE(open() && start_host());
    put_file(paths_.ncp_image, StandInRadio::firmware(0x1100, 100 * 128));
    radio_.fault(R"({"stall":50})");
    ASSERT_TRUE(order("flash") && eventually([&] { return radio_.state().blocks >= 50; }));
    gateway_.kill();
    EXPECT_EQ(radio_.state().firmware, 0);
    std::filesystem::remove(paths_.ncp_image);  // as a power cut empties /tmp

    // The downloaded image is gone, so the restart can finish only from what the update has put
    // aside.
    ASSERT_TRUE(start_host());
    EXPECT_EQ(radio_.state().firmware, 0x1100);
    EXPECT_FALSE(exists(paths_.backup_marker) || exists(paths_.backup_image));
}

TEST_F(RadioKit, SurvivesAPowerCutAtEachFileChangeOfAnUpdate) {
    ASSERT_TRUE(open(10 * CLOCK_FAST) && start_host());  // the line keeps its real time
    for (int change = 1;; ++change) {
        SCOPED_TRACE(change);
        // A version of its own for each round, 0x1101 and then 0x1102, so an earlier round's
        // success can't pass for this one's.
        const uint16_t before = radio_.state().firmware, wanted = uint16_t(0x1100 + change);
        put_file(paths_.ncp_image, StandInRadio::firmware(wanted, 300));
        ASSERT_TRUE(order("flash " + std::to_string(change)));
        ASSERT_TRUE(
            eventually([&] { return !gateway_.pid() || gateway_.logged("flash gives 0"); }));
        // Still running means that the update has fewer file changes than this number, so each of
        // them has had its cut. The lower bound catches a fault that never fires.
        if (gateway_.pid()) {
            EXPECT_GT(change, 10);
            break;
        }
        EXPECT_EQ(gateway_.wait_end(), STORE_FAULT_EXIT);
        // Read before the restart, which clears the marker. Once the marker is there the update
        // must be finished; without it, and with the firmware untouched, the old version must
        // stay.
        const bool begun = exists(paths_.backup_marker) || radio_.state().firmware != before;
        ASSERT_TRUE(start_host());
        EXPECT_EQ(radio_.state().firmware, begun ? wanted : before);
        EXPECT_FALSE(exists(paths_.backup_marker));
    }
}

TEST_F(RadioKit, WritesEachNewNetworkKeyIntoTheHistoryAndNoLog) {
    const auto entries = [] {
        const std::string history = file_text(NWK_KEY_HISTORY_FILE);
        return std::ranges::count(history, '(');
    };
    const auto new_network = [&](int nth) {
        return order("leave") && order("form") && gateway_.wait_log(NETWORK_UP, nth);
    };
    const auto note_key = [&](int nth) {
        return order("key") && gateway_.wait_log("key gives 0", nth);
    };

    ASSERT_TRUE(open() && start_host() && new_network(1) && note_key(1));
    // The second network's key is noted twice, yet three notes leave two entries.
    ASSERT_TRUE(new_network(2) && note_key(2) && note_key(3));
    EXPECT_EQ(entries(), 2);
    const RADIO_KEY key = radio_.state().network.key;
    // The history puts spaces between the bytes, so 12, 34 and 56 are sought as "12 34 56".
    const std::string head = uni_hex_to_ascs({&key[0], 1}) + ' ' + uni_hex_to_ascs({&key[1], 1}) +
                             ' ' + uni_hex_to_ascs({&key[2], 1});
    EXPECT_THAT(file_text(NWK_KEY_HISTORY_FILE), HasSubstr("\nNwk Key: " + head));
    EXPECT_THAT(gateway_.log(), Not(HasSubstr(head)));
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(NWK_KEY_HISTORY_FILE).permissions(), perms(0600));

    // Fills the history. Noting the known key again adds nothing to it, while a new key starts the
    // file afresh and leaves its own entry alone.
    put_file(NWK_KEY_HISTORY_FILE, std::string(5120, '('));
    ASSERT_TRUE(start_host() && gateway_.wait_log(NETWORK_UP) && note_key(1));
    EXPECT_EQ(entries(), 5120);
    ASSERT_TRUE(new_network(2) && note_key(2));
    EXPECT_EQ(entries(), 1);
}

}  // namespace
