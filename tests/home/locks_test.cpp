// Locks, an MCU and a bridge in a home with the real gateway.
#include <fstream>
#include <numeric>

#include "runtime/uni_codec.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tests/home/home_fixture.h"

namespace {

using testing::HasSubstr;

class ZigbeeServices : public HomeTest {
protected:
    void begin() {
        ASSERT_TRUE(open() && home_.configure(R"({"log_level":4})") && start() && join());
        ASSERT_TRUE(gateway_.wait_log("rori_zigbee_init_commplete_process finish"));
    }

    void pair(const std::string& kind, const char* uddd) {
        ASSERT_EQ(type("pair " + kind).status, 0);
        const std::string id = id_of(kind + '1');
        ASSERT_TRUE(gateway_.wait_log("hb_set " + id));
        ASSERT_EQ(cloud_.rename(id, kind + '1'), 0);
        EXPECT_TRUE(gateway_.logged(uddd));
        if (kind.ends_with("lock")) {
            ASSERT_TRUE(eventually([&] { return lock(id).time != 0; }));
        }
    }

    std::string id_of(const std::string& device) { return radio_.state(device)->id; }
    RADIO_LOCK_S lock(const std::string& device) { return radio_.state(device)->lock; }

    int times_logged(const char* text) {
        int times = 0;
        while (gateway_.logged(text, times + 1)) ++times;
        return times;
    }

    bool cloud_has(const std::string& id, int dp, const std::string& value) {
        return eventually([&] { return cloud_.home().devices[id].dps[dp] == value; });
    }

    // In the gateway's log and in its stores, as bytes, digits and base64.
    void expect_unseen(const std::vector<RADIO_BYTES>& secrets) {
        std::string seen = gateway_.log();
        for (const auto& entry : std::filesystem::recursive_directory_iterator("/customer"))
            if (entry.is_regular_file()) seen += file_text(entry.path());
        for (const RADIO_BYTES& secret : secrets) {
            ASSERT_GE(secret.size(), 6U);
            const std::string bytes(text_of(secret));
            const auto in_base64 = std::span(secret).first(secret.size() / 3 * 3);
            for (const std::string& form :
                 {bytes, uni_hex_to_ascs(secret), cloud_hex(bytes), uni_base64_encode(in_base64)})
                EXPECT_EQ(seen.find(form), seen.npos) << uni_hex_to_ascs(secret);
        }
    }
};

TEST_F(ZigbeeServices, ALockIsOpenedTellsWhoCameAndGetsPasswords) {
    ASSERT_NO_FATAL_FAILURE(begin());
    ASSERT_NO_FATAL_FAILURE(pair("lock", "0x0fd00900"));
    const std::string id = id_of("lock1");
    EXPECT_NEAR(double(lock(id).time), double(cloud_.now_s()), 3600);
    EXPECT_TRUE(eventually([&] { return lock(id).has_cloud; }));

    EXPECT_EQ(type("set lock1 21 true").status, 0);
    EXPECT_EQ(lock(id).openings, 1);
    ASSERT_EQ(type("press lock1").status, 0);
    EXPECT_TRUE(cloud_has(id, 1, "1"));
    ASSERT_TRUE(eventually([&] { return lock(id).reports.empty(); }));
    ASSERT_EQ(type("press lock1 2").status, 0);
    EXPECT_TRUE(eventually([&] { return lock(id).remote_passwords == 1; }));

    // The lock repeats its report while the cloud is away, and nobody hears the repeats.
    const RADIO_BYTES password = {'7', '3', '9', '1', '4', '6'};
    ASSERT_EQ(type("password lock1 24 373339313436").status, 0);
    ASSERT_EQ(type("cloud off").status, 0);
    ASSERT_TRUE(eventually([&] { return !lock(id).has_cloud; }));
    const int arrivals = times_logged("p_buffer(len:15)"), tries = times_logged("record not found");
    ASSERT_EQ(type("press lock1").status, 0);
    ASSERT_TRUE(gateway_.wait_log("p_buffer(len:15)", arrivals + 3));
    EXPECT_EQ(times_logged("record not found"), tries + 1);
    EXPECT_EQ(lock(id).reports.size(), 1U);
    ASSERT_EQ(type("cloud on").status, 0);
    EXPECT_TRUE(cloud_has(id, 1, "2"));
    EXPECT_TRUE(eventually([&] { return lock(id).reports.empty(); }));
    EXPECT_TRUE(eventually([&] { return cloud_.home().passwords.empty(); }));
    EXPECT_EQ(radio_.get(id, {RADIO_DP_CLUSTER, 24}), password);

    const RADIO_BYTES key = lock(id).key;
    ASSERT_EQ(type("powercut").status, 0);
    ASSERT_TRUE(gateway_.wait_log("rori_zigbee_init_commplete_process finish"));
    ASSERT_EQ(cloud_.set(id, 21, "true"), 0);
    EXPECT_TRUE(eventually([&] { return lock(id).openings >= 2; }));
    EXPECT_EQ(lock(id).key, key);
    expect_unseen({key, {key.begin() + 8, key.end()}, lock(id).dynamic_key, password});
}

TEST_F(ZigbeeServices, TheCloudKeysALockAndSendsFingerprints) {
    ASSERT_NO_FATAL_FAILURE(begin());
    ASSERT_NO_FATAL_FAILURE(pair("authlock", "0x8f500900"));
    EXPECT_EQ(type("set authlock1 21 true").status, 0);
    EXPECT_GE(lock("authlock1").openings, 1);

    // A finger that is given by a command brings the next look at the list forward.
    ASSERT_NO_FATAL_FAILURE(pair("fingerlock", "0x0f500903"));
    ASSERT_EQ(type("finger fingerlock1").status, 0);
    const std::string task =
        uni_base64_encode(uni_ascs_to_hex("0007"
                                          "6553F100"
                                          "7553F100"));
    ASSERT_EQ(cloud_.set("fingerlock1", 44, json_quoted(task)), 0);
    ASSERT_TRUE(eventually([&] { return lock("fingerlock1").fingers.size() == 1; }));
    ASSERT_TRUE(eventually([&] { return lock("fingerlock1").fingers.size() == 2; }));
    EXPECT_THAT(lock("fingerlock1").fingers, testing::ElementsAre(7, 1));
    EXPECT_TRUE(cloud_.home().fingers.empty());

    const RADIO_BYTES file = radio_.state("fingerlock1")->file;
    ASSERT_EQ(file.size(), 200U);
    expect_unseen(
        {lock("authlock1").key, lock("fingerlock1").key, {file.begin(), file.begin() + 24}});
}

TEST_F(ZigbeeServices, AnMcuTakesLongValuesAndFirmware) {
    ASSERT_NO_FATAL_FAILURE(begin());
    ASSERT_NO_FATAL_FAILURE(pair("mcu", "0x0ad00200"));
    const std::string id = id_of("mcu1");
    const auto shows = [&](const char* version) {
        return eventually([&] { return cloud_.list().find(version) != std::string::npos; });
    };
    EXPECT_TRUE(shows("MCU 1.0.2"));

    RADIO_BYTES bytes(300);
    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    ASSERT_EQ(cloud_.set(id, 6, json_quoted(uni_base64_encode(bytes))), 0);
    EXPECT_TRUE(cloud_has(id, 6, json_quoted(uni_base64_encode(bytes))));
    EXPECT_EQ(radio_.get(id, {RADIO_DP_CLUSTER, 6}), bytes);

    ASSERT_EQ(cloud_.send("gw", 31, R"({"cid":[")" + id + R"("],"dpId":[2,2]})"), 0);
    std::optional<RADIO_FRAME_S> query;
    while ((query = radio_.wait_frame(id, RADIO_DP_CLUSTER)) && query->command() != 8) {
    }
    ASSERT_TRUE(query);
    EXPECT_EQ(query->payload(), (RADIO_BYTES{0, 0, 2}));

    std::ofstream("/tmp/image") << text_of(bytes);
    ASSERT_EQ(type("upgrade mcu1 /tmp/image 1.1.0 9").status, 0);
    EXPECT_TRUE(shows("MCU 1.1.0"));
    EXPECT_EQ(radio_.state(id)->file, bytes);
}

TEST_F(ZigbeeServices, ABridgeBringsItsChildrenAndTakesThemAlong) {
    ASSERT_NO_FATAL_FAILURE(begin());
    ASSERT_NO_FATAL_FAILURE(pair("bridge", "120600"));
    const auto child = [&](int n) { return id_of("bridge1") + "-v-000" + std::to_string(n); };
    const auto is_gone = [&](int n) {
        return eventually([&] { return !cloud_.home().devices.contains(child(n)); });
    };
    for (int n = 1; n <= 3; ++n) {
        ASSERT_EQ(type("press bridge1 " + std::to_string(n)).status, 0);
        ASSERT_TRUE(cloud_has(child(n), 1, "false"));
    }
    EXPECT_EQ(type("set " + child(2) + " 1 true").status, 0);
    EXPECT_THAT(type("devices").text, HasSubstr("child 1 off, child 2 on, child 3 off"));

    ASSERT_EQ(type("remove " + child(1)).status, 0);
    EXPECT_TRUE(eventually([&] { return radio_.state("bridge1")->children.size() == 2; }));
    ASSERT_EQ(type(R"(fault {"device":"bridge1","lose_child":2})").status, 0);
    EXPECT_TRUE(is_gone(2));
    ASSERT_EQ(type("remove bridge1").status, 0);
    EXPECT_TRUE(is_gone(3));
}

}  // namespace
