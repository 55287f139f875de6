/*
 * Tests firmware upgrades from the cloud's offer to the last byte. An offer comes as a message of
 * protocol 15, or as the answer when the gateway asks for silent upgrades; the service checks it,
 * asks whether it is allowed and calls start(), which begins the download with the test's own
 * handlers. These collect the pieces and the result, and the gateway's extended state shows the
 * upgrade until the end has been told. The handlers run on other threads, so a test reads their
 * results after waiting for ended_.
 */
#include "svc_rori_cloud/fw_upgrade.h"

#include <fstream>

#include "svc_rori_cloud/cloud_cipher.h"
#include "test_gateway.h"
#include "tests/eventually.h"

namespace {

const std::string FIRMWARE(100'000, 'f');

class FwUpgrade : public TestGateway {
protected:
    void SetUp() override {
        TestGateway::SetUp();
        join();
        // Two callbacks start an upgrade and two permit it, one of each for the gateway and for a
        // sub-device. The gateway has no id here, so start() gets an empty one.
        ASSERT_EQ(rori_svc_upgrade_init(
                      {[this](const FW_UG_S& info) { return start("", info); },
                       [this](std::string_view id, const FW_UG_S& info) { return start(id, info); },
                       [this](const FW_UG_S&) { return allowed_.load(); },
                       [this](std::string_view, const FW_UG_S&) { return allowed_.load(); }}),
                  0);
        ASSERT_EQ(rori_svc_upgrade_active(), 0);
        std::ofstream(dir_ / "fw.bin", std::ios::binary) << FIRMWARE;
    }

    int start(std::string_view id, const FW_UG_S& info) {
        got_.clear();
        dev_id_ = id;
        const auto take = [this](const FW_UG_S&, uint32_t total, uint32_t offset,
                                 std::span<const uint8_t> data, uint32_t& remain) {
            EXPECT_EQ(total, FIRMWARE.size());
            // The offset has to count the bytes taken, not those offered. Otherwise the part left
            // over would be lost or stored twice.
            EXPECT_EQ(offset, got_.size());
            // Leaves 100 bytes of each large piece, which have to be offered again: of 4096 bytes
            // 3996 are taken, and the next piece starts 100 bytes before the end of this one.
            // Small pieces are taken whole, or the download would never finish.
            remain = data.size() > 1000 ? 100 : 0;
            got_.append(reinterpret_cast<const char*>(data.data()), data.size() - remain);
            stat_ = get_gw_ext_stat();
            return 0;
        };
        const auto notify = [this](const FW_UG_S&, int result) {
            EXPECT_EQ(get_gw_ext_stat(), stat_);  // until the new firmware is in place
            result_ = result;
            ended_.add();
        };
        return rori_svc_upgrade_start(id, info, take, notify, true, 4096);
    }

    // The request as the cloud sends it, for a sub-device or with a digest of `key`.
    std::string offer(const std::string& members, const std::string& key) {
        // The digest is made over the hash of the firmware with the given key, so another key
        // gives a well-formed offer that fails the check.
        const std::string digest = cloud_hex(cloud_file_digest(key, cloud_sha256(FIRMWARE)));
        return R"({"firmwareType":3,"version":"1.1.0","url":")" + cloud_.put_file("g", FIRMWARE) +
               R"(","size":)" + std::to_string(FIRMWARE.size()) + R"(,"hmac":")" + digest + "\"" +
               members + "}";
    }

    // The state goes back after the notify handler has returned, so a test that has just seen
    // ended_ may be too early and has to poll.
    static bool is_normal_again() {
        return eventually([] { return get_gw_ext_stat() == GW_EXT_NORMAL; });
    }

    std::atomic<int> allowed_ = 1;
    Counter ended_;
    // Written by one download at a time, read after its end.
    std::string got_;
    std::string dev_id_;
    int stat_ = 0;
    // Starts as 1, which is not the 0 of a success, so a test can see that no result has come.
    int result_ = 1;
};

TEST_F(FwUpgrade, TakesWhatTheCloudOffers) {
    ASSERT_EQ(cloud_.upgrade("gw", dir_ / "fw.bin", "1.1.0"), 0);
    ASSERT_TRUE(ended_.wait(1));
    EXPECT_EQ(result_, 0);
    EXPECT_EQ(stat_, GW_EXT_UPGRADE);
    EXPECT_TRUE(got_ == FIRMWARE);
    EXPECT_TRUE(is_normal_again());
    EXPECT_TRUE(cloud_.wait_message("gw", 16));

    const std::string key = get_gw_cntl()->gw_ai.key;
    // The "cid" makes it an offer for the sub-device "sub1": the other start callback is called,
    // and the state is that of a device upgrade.
    ASSERT_EQ(cloud_.send("gw", 15, offer(R"(,"cid":"sub1")", key)), 0);
    ASSERT_TRUE(ended_.wait(2));
    EXPECT_EQ(result_, 0);
    EXPECT_EQ(dev_id_, "sub1");
    EXPECT_EQ(stat_, GW_EXT_DEV_UPGRADE);
    EXPECT_TRUE(is_normal_again());

    // The digest of another key: nothing to install.
    ASSERT_EQ(cloud_.send("gw", 15, offer("", "another key")), 0);
    ASSERT_TRUE(ended_.wait(3));
    EXPECT_NE(result_, 0);
    EXPECT_TRUE(is_normal_again());
}

TEST_F(FwUpgrade, LeavesWhatIsRefused) {
    const std::string key = get_gw_cntl()->gw_ai.key;
    Counter seen;
    rori_svc_upgrade_reg_pre_cb([&](cJSON* message) {
        const cJSON* data = cJSON_GetObjectItem(message, "data");
        // 0 means that the message has been dealt with here, and the service leaves it alone. With
        // another result, such as -9, the service goes on with it.
        const int ret = cJSON_HasObjectItem(data, "gid") ? 0 : -9;
        seen.add();
        return ret;
    });
    ASSERT_EQ(cloud_.send("gw", 15, offer(R"(,"gid":1)", key)), 0);  // handled there
    // This one names no url, size or digest, so there is nothing to download.
    ASSERT_EQ(cloud_.send("gw", 15, R"({"firmwareType":0,"version":"1.1.0"})"), 0);
    // Permission takes exactly 1; 40 is a refusal, although it is not zero.
    allowed_ = 40;
    ASSERT_EQ(cloud_.send("gw", 15, offer("", key)), 0);
    ASSERT_TRUE(seen.wait(3));

    // "wq_system" takes them in order, so this one comes last.
    Counter queue_is_empty;
    // The callback has seen three messages, but the last may still be in work. Once this entry has
    // run, whatever was queued before it is finished, and the zero below is not merely too early.
    tal_workq_schedule(WORKQ_SYSTEM, [&] { queue_is_empty.add(); });
    ASSERT_TRUE(queue_is_empty.wait(1));
    EXPECT_EQ(ended_.count(), 0);
    EXPECT_EQ(result_, 1);
    EXPECT_EQ(get_gw_ext_stat(), GW_EXT_NORMAL);
    // The callback refers to `seen`, which ends with this test, so it has to be taken out first.
    rori_svc_upgrade_reg_pre_cb({});
}

TEST_F(FwUpgrade, ChecksForSilentUpgrades) {
    const std::string key = get_gw_cntl()->gw_ai.key;
    // `next` is what the service reports: error, done and the seconds to wait. A wait of 60 is
    // passed on as it is, while 99999 is cut to 21600, which is six hours. The case with a
    // download comes last because ended_ is not reset between the cases.
    const struct {
        const char* what;
        std::string answer;  // empty: the API fails
        std::string next;
        int downloads;
    } cases[] = {
        {"failure", "", "1 0 0", 0},
        {"none", "{}", "0 1 0", 0},
        {"later", offer(R"(,"waitSecond":60)", key), "0 0 60", 0},
        {"much later", offer(R"(,"waitSecond":99999)", key), "0 0 21600", 0},
        {"now", offer("", key), "0 1 0", 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ASSERT_EQ(cloud_.answer("rori.device.upgrade.silent.get", c.answer), 0);
        if (c.answer.empty()) cloud_.fail(1, "SERVER_BUSY");
        std::string next;
        Counter answered;
        ASSERT_EQ(rori_svc_upgrade_post_result({[](std::string& id) {
                                                    id = "sub1";
                                                    return 0;
                                                },
                                                [&](bool error, bool done, uint32_t seconds) {
                                                    next = std::to_string(error) + " " +
                                                           std::to_string(done) + " " +
                                                           std::to_string(seconds);
                                                    answered.add();
                                                }}),
                  0);
        ASSERT_TRUE(answered.wait(1));
        EXPECT_EQ(next, c.next);
        // Waiting for 0 downloads returns at once; the comparison after it is what would show one
        // too many.
        EXPECT_TRUE(ended_.wait(c.downloads));
        EXPECT_EQ(ended_.count(), c.downloads);
    }
    EXPECT_EQ(dev_id_, "sub1");
    EXPECT_TRUE(is_normal_again());
}

}  // namespace
