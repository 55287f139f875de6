// Downloads of firmware. The test plays the service that fetches, and whoever installs.
#include "rori_z3/firmware/firmware_download.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <future>

#include "eventually.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/firmware/upgrade_file.h"
#include "rori_z3/needs/mcu.h"
#include "runtime/bytes.h"
#include "svc_rori_cloud/fw_upgrade.h"
#include "temp_dir.h"
#include "test_clock.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct {
    FW_UG_S fw;
    GET_FILE_CB take;
    UPGRADE_NOTIFY_CB done;
    int result = 0;
    bool fails_at_once = false;
} download;

std::vector<std::string> installed;
std::atomic<bool> transfer_lasts = false, transfer_began = false;

int install(const std::string& what) {
    installed.push_back(what);
    rori_z3_set_is_ug(transfer_lasts);
    transfer_began = true;
    return 0;
}

FW_UG_S image(uint8_t type, uint32_t size = 6) {
    return {type, "https://files/x", "2.0.0", size, ""};
}

int block(uint32_t offset, std::string_view data) {
    uint32_t remain = 0;
    return download.take(download.fw, download.fw.file_size, offset, bytes_of(data), remain);
}

void complete() {
    EXPECT_EQ(block(0, "abc"), 0);
    EXPECT_EQ(block(3, "def"), 0);
    download.done(download.fw, 0);
}

class FirmwareDownload : public testing::Test {
protected:
    void SetUp() override {
        clock_stop();
        const std::string config = R"({"cache_path":)" + json_quoted(cache_) + '}';
        ASSERT_EQ(rori_set_config(JSON_PTR(cJSON_Parse(config.c_str())).get()), 0);
    }

    std::vector<std::string> files() const {
        std::vector<std::string> found;
        for (const auto& file : std::filesystem::directory_iterator(cache_ + "/ota-files"))
            found.push_back(file.path().filename().string() + ' ' +
                            std::to_string(file.file_size()));
        std::ranges::sort(found);
        return found;
    }

    void expect_a_good_offer_to_work() {
        EXPECT_THAT(installed, IsEmpty());
        ASSERT_EQ(rori_z3_dev_ota_start("d1", image(3)), 0);
        complete();
        EXPECT_THAT(std::exchange(installed, {}), ElementsAre("device d1 6"));
        EXPECT_THAT(files(), ElementsAre("ZigbeeDevUpgrade.ota 6"));
        std::filesystem::remove(cache_ + "/ota-files/ZigbeeDevUpgrade.ota");
    }

    TempDir dir_;
    const std::string cache_ = dir_ / "a cache; with a name of more than 32 characters";
};

}  // namespace

int rori_svc_upgrade_start(std::string_view, const FW_UG_S& fw, GET_FILE_CB take,
                           UPGRADE_NOTIFY_CB done, bool, uint32_t) {
    download.fw = fw;
    download.take = take;
    download.done = done;
    if (std::exchange(download.fails_at_once, false)) done(fw, OPRT_COM_ERROR);
    return std::exchange(download.result, 0);
}
int rori_z3_get_coo_ver(std::string& version) {
    return version = "1.0.0", 0;
}
int rori_z3_coo_update_req(std::function<void(int)>) {
    return install("radio");
}
int rori_z3_dev_update_req(std::string_view dev_id, uint32_t size_bytes) {
    return install("device " + std::string(dev_id) + ' ' + std::to_string(size_bytes));
}
int rori_reliable_mcu_ug_start(std::string_view, const FW_UG_S&, const std::string& path) {
    return install("mcu " + path);
}

TEST_F(FirmwareDownload, OnlyACheckedImageGetsItsName) {
    ASSERT_EQ(rori_z3_gw_ota_start(image(3)), 0);
    complete();
    ASSERT_EQ(rori_z3_dev_ota_start("d1", image(9)), 0);
    ASSERT_EQ(block(0, "abc"), 0);
    ASSERT_EQ(block(3, "def"), 0);
    EXPECT_THAT(rori_z3_upgrade_get_ctx(), testing::FieldsAre(9, 50));
    EXPECT_THAT(files(), ElementsAre("NcpUpgrade.ota 6", "ZigbeeDevUpgrade.ota.part 6"));
    download.done(download.fw, 0);
    EXPECT_THAT(installed,
                ElementsAre("radio", "mcu " + cache_ + "/ota-files/ZigbeeDevUpgrade.ota"));
}

TEST_F(FirmwareDownload, NoFailureKeepsTheNextOfferOut) {
    const auto begin = [](uint32_t size = 6) {
        return rori_z3_dev_ota_start("d1", image(3, size));
    };
    const std::function<void()> failures[] = {
        [&] {  // a wrong digest
            ASSERT_EQ(begin(), 0);
            EXPECT_EQ(block(0, "abcdef"), 0);
            download.done(download.fw, OPRT_COM_ERROR);
        },
        [&] {  // a success with bytes missing
            ASSERT_EQ(begin(1048576), 0);
            EXPECT_EQ(block(0, "abc"), 0);
            EXPECT_EQ(block(4, "e"), UPGRADE_WRITE_FAILED);
            download.done(download.fw, 0);
        },
        [&] {
            ASSERT_EQ(rori_z3_gw_ota_start(image(3)), 0);
            EXPECT_EQ(block(0, "abcdefg"), UPGRADE_WRITE_FAILED);
            store_fault_set(1, STORE_FAULT_E::fail);
            EXPECT_EQ(block(0, "abcdef"), UPGRADE_WRITE_FAILED);
            download.done(download.fw, UPGRADE_WRITE_FAILED);
        },
        [&] {
            download.fails_at_once = true;
            EXPECT_EQ(begin(), 0);
        },
        [&] {
            download.result = -7;
            EXPECT_EQ(begin(), -7);
        },
        [&] {
            EXPECT_EQ(begin(1048577), OPRT_INVALID_PARM);
            EXPECT_EQ(rori_z3_dev_ota_start("d1", image(4)), OPRT_INVALID_PARM);
            EXPECT_EQ(rori_z3_gw_ota_start(image(9)), OPRT_NOT_SUPPORTED);
            EXPECT_EQ(rori_z3_gw_ota_start({3, "", "1.0.0", 6, ""}), OPRT_NOT_SUPPORTED);
        },
    };
    for (const auto& fail : failures) {
        SCOPED_TRACE(&fail - failures);
        fail();
        EXPECT_THAT(files(), IsEmpty());
        expect_a_good_offer_to_work();
    }
}

TEST_F(FirmwareDownload, OneUpdateRunsAtATime) {
    ASSERT_EQ(rori_z3_gw_ota_start(image(3)), 0);
    EXPECT_EQ(rori_z3_dev_ota_start("d1", image(3)), OPRT_COM_ERROR);
    download.done(download.fw, OPRT_COM_ERROR);

    transfer_lasts = true;
    ASSERT_EQ(rori_z3_dev_ota_start("d1", image(3)), 0);
    EXPECT_EQ(rori_z3_gw_ota_start(image(3)), OPRT_COM_ERROR);
    const auto transfer = std::async(std::launch::async, complete);
    ASSERT_TRUE(eventually([] { return transfer_began.load(); }));
    EXPECT_EQ(rori_z3_gw_ota_start(image(3)), OPRT_COM_ERROR);
    EXPECT_THAT(files(), ElementsAre("ZigbeeDevUpgrade.ota 6"));

    rori_z3_set_is_ug(0);
    EXPECT_TRUE(clock_pass_until([] { return rori_z3_gw_ota_start(image(3)) == 0; }, 1000));
}
