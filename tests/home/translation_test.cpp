// A device that only its translation file knows, from its join to its removal.
#include "runtime/uni_codec.h"
#include "tests/home/home_fixture.h"
#include "tools/cloud/mister_file.h"
#include "tools/phone/stand_in_phone.h"

namespace {

using testing::ElementsAre;
using TEXTS = std::vector<std::string>;

constexpr char ASKS_PRODUCT[] = "rori.device.manufacturer.pid.get";
constexpr char ASKS_FILE[] = "rori.device.file.pk.get";

class Translation : public HomeTest {
protected:
    std::string id_of(const std::string& name) { return radio_.state(name).value().id; }

    // Passes over the cluster's other frames. The sequence number is given as 00.
    bool gets(const std::string& device, uint16_t cluster, std::string hex) {
        std::erase(hex, ' ');
        // Frames that don't match are taken and lost, so a test must ask for those of one cluster
        // in the order in which they are sent. The wait starts anew with each frame.
        while (std::optional<RADIO_FRAME_S> frame =
                   radio_.wait_frame(device, cluster, HOME_WAIT_MS)) {
            // The sequence number stands two bytes before the end of the header: at index 1 of the
            // three-byte header "10 00 00", and at index 3 of "14 cd ab 00 00", which also carries
            // a manufacturer code.
            frame->bytes.at(frame->header() - 2) = 0;
            if (frame->bytes == uni_ascs_to_hex(hex)) return true;
        }
        return false;
    }

    // Values are compared as JSON text, so a string needs its quotes and a number has none.
    bool cloud_has(const std::string& device, int dp, const std::string& value) {
        return eventually([&] { return cloud_.home().devices[id_of(device)].dps[dp] == value; });
    }

    // Takes the waiting requests away, so the next call counts just those that came since.
    int take_requests(const char* api) {
        int count = 0;
        while (cloud_.wait_request(api, 0)) ++count;
        return count;
    }

    static TEXTS stored_files() {
        TEXTS names;
        for (const auto& entry : std::filesystem::directory_iterator("/customer/nbx/trans_files"))
            names.push_back(entry.path().filename());
        return names;
    }

    // The engine comes up by itself, and so does the radio.
    bool is_up() {
        return gateway_.wait_log("rori_zigbee_init_commplete_process finish") &&
               gateway_.wait_log("do_engine set init status 1");
    }
};

TEST_F(Translation, DrivesAnUnknownDeviceByAFileFromTheCloud) {
    ASSERT_TRUE(open() && home_.configure(R"({"log_level":4})") && start() && join() && is_up());
    ASSERT_EQ(type("pair mister").status, 0);
    ASSERT_TRUE(cloud_has("mister1", 1, "false") && cloud_has("mister1", 2, "1000") &&
                cloud_has("mister1", 3, R"("steady")") && cloud_has("mister1", 4, "45"));
    EXPECT_EQ(cloud_.home().devices[id_of("mister1")].pid, MISTER_PRODUCT);
    EXPECT_THAT(stored_files(), ElementsAre("homemist00000001_homemist00000001_1.0.0.Z"));
    for (const uint16_t cluster : {0x0006, 0x0008, 0x0405})
        ASSERT_TRUE(gets("mister1", cluster, "10 00 00 00 00")) << cluster;
    for (const char* frame :
         {"14 cd ab 00 00 00 40", "10 00 02 10 00 21 05 00", "10 00 06 00 00 00 20 00 00 58 02 01",
          "14 cd ab 00 06 00 00 40 30 00 00 58 02"})
        ASSERT_TRUE(gets("mister1", 0x0008, frame)) << frame;

    ASSERT_EQ(cloud_.set(id_of("mister1"), 1, "true"), 0);
    ASSERT_TRUE(gets("mister1", 0x0006, "11 00 01") && cloud_has("mister1", 1, "true"));
    // A DP of 1000 is the device's level 254, so 500 becomes 127, which is 7f; the 1000 further
    // down becomes fe.
    ASSERT_EQ(cloud_.set(id_of("mister1"), 2, "500"), 0);
    ASSERT_TRUE(gets("mister1", 0x0008, "11 00 00 7f 00 00") && cloud_has("mister1", 2, "500"));
    // In this version of the file pulse is 131, hex 83; the changed file below makes it 132, hex
    // 84.
    ASSERT_EQ(cloud_.set(id_of("mister1"), 3, "pulse"), 0);
    ASSERT_TRUE(gets("mister1", 0x0008, "14 cd ab 00 02 00 40 30 83") &&
                cloud_has("mister1", 3, R"("pulse")"));
    // Asking for DP 3 alone makes the gateway read two attributes in one frame, 0x4000 and 0xfefd,
    // low byte first.
    ASSERT_EQ(cloud_.send("gw", 31, R"({"dpId":[3],"cid":[")" + id_of("mister1") + R"("]})"), 0);
    ASSERT_TRUE(gets("mister1", 0x0008, "14 cd ab 00 00 00 40 fd fe"));
    // Now the device itself changes: the press turns DP 1 back to false, and 45.6 reaches the
    // cloud rounded, as 46.
    ASSERT_EQ(type("press mister1").status + type("sense mister1 humidity 45.6").status, 0);
    ASSERT_TRUE(cloud_has("mister1", 1, "false") && cloud_has("mister1", 4, "46"));

    // Both counts also empty the queue, so the 0 after the second device shows that it was driven
    // by the stored file. That 0 is taken once mister2 has reported, since an earlier one would
    // prove nothing.
    EXPECT_EQ(take_requests(ASKS_PRODUCT), 1);
    EXPECT_EQ(take_requests(ASKS_FILE), 1);
    ASSERT_EQ(type("pair mister").status, 0);
    ASSERT_TRUE(eventually([&] { return radio_.state("mister2")->is_set_up; }));
    ASSERT_TRUE(cloud_has("mister2", 4, "45"));
    EXPECT_EQ(take_requests(ASKS_PRODUCT) + take_requests(ASKS_FILE), 0);

    // With no cloud and after a restart, the file can come only from what the gateway has stored,
    // and commands only through the LAN.
    home_.cloud_off();
    ASSERT_TRUE(home_.power_cut() && is_up());
    StandInPhone phone(LAN_NAMESPACE);
    ASSERT_TRUE(eventually([&] { return phone.connect(GATEWAY_IP, cloud_.local_key()) == 0; }));
    ASSERT_EQ(phone.set(id_of("mister1"), 2, "1000").word, 0);
    ASSERT_TRUE(gets("mister1", 0x0008, "11 00 00 fe 00 00"));
    EXPECT_TRUE(
        eventually([&] { return json_text(phone.wait_report(id_of("mister1"), 2)) == "1000"; }));

    std::string next = MISTER_FILE;
    next.replace(next.find("1.0.0"), 5, "1.0.1");
    // The loop ends because ":132" holds no ":131".
    for (size_t at; (at = next.find(":131")) != next.npos;) next.replace(at, 4, ":132");
    put_file("/tmp/mister.json", next);
    ASSERT_TRUE(home_.cloud_on());
    ASSERT_EQ(type("trans /tmp/mister.json").status, 0);
    ASSERT_TRUE(home_.power_cut() && is_up());
    EXPECT_TRUE(gets("mister1", 0x0405, "10 00 00 00 00 fe fe"));  // the gateway asks for its state
    ASSERT_TRUE(eventually(
        [] { return stored_files() == TEXTS{"homemist00000001_homemist00000001_1.0.1.Z"}; }));
    // The 84 in place of 83 shows that the new file drives a device that joined under the old one.
    ASSERT_EQ(cloud_.set(id_of("mister2"), 3, "pulse"), 0);
    ASSERT_TRUE(gets("mister2", 0x0008, "14 cd ab 00 02 00 40 30 84"));

    // A device that a start misses in the cloud's list is only forgotten, and its file stays.
    ASSERT_TRUE(gateway_.wait_log("dev_list_bind:"));
    // Both devices share the file, so the store is looked at after the second removal.
    ASSERT_EQ(type("remove mister1").status + type("remove mister2").status, 0);
    EXPECT_TRUE(eventually([] { return stored_files().empty(); }));
    for (const std::string kind : {"colour", "light"}) {
        ASSERT_EQ(type("pair " + kind).status, 0);
        ASSERT_TRUE(cloud_has(kind + '1', 1, "false"));
        ASSERT_EQ(cloud_.set(id_of(kind + '1'), 1, "true"), 0);
        EXPECT_TRUE(cloud_has(kind + '1', 1, "true"));
    }
    EXPECT_EQ(json_string(cloud_.wait_request(ASKS_PRODUCT).get(), "key"), "Home Lights_RGBW1");
    // The file went with its last device, so the product is asked for again.
    ASSERT_EQ(type("pair mister").status, 0);
    EXPECT_EQ(json_string(cloud_.wait_request(ASKS_PRODUCT).get(), "key"), "Home Works_MIST1");
}

}  // namespace
