// When a backup is made, and what it holds.
#include "gateway_replacement/archive/device_entries.h"
#include "gateway_replacement/archive/take_over.h"
#include "group_scene/group_scene.h"
#include "group_scene/group_scene_sto.h"
#include "runtime/uni_codec.h"
#include "subdev/subdev_api.h"
#include "svc_rori_cloud/fw_upgrade.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/files/table_files.h"
#include "tests/components/gateway_replacement/replacement_world.h"

namespace {

constexpr int64_t MINUTE = 60'000, WEEK = 7 * 24 * 60 * MINUTE;

class Backup : public Replacement {
protected:
    void SetUp() override { start(); }

    size_t puts_within(int64_t ms) {
        const size_t before = world()->puts.size();
        clock_pass(ms);
        settle_backup_lane();
        return world()->puts.size() - before;
    }

    bool next_is_after(int64_t ms) { return puts_within(ms - 1) == 0 && puts_within(1) == 1; }

    ARCHIVE last_upload() {
        BACKUP_S backup;
        EXPECT_EQ(backup_file_open(world()->puts.back(), KEY, backup), BACKUP_OPEN_E::opened);
        EXPECT_EQ(backup.app_ver, 1);
        return backup.archive;
    }
};

TEST_F(Backup, FollowsTheLastChangeAndThenComesWeekly) {
    ASSERT_EQ(subdev_core_create_node({.id = NEW_LAMP}), 0);
    EXPECT_EQ(puts_within(5 * MINUTE), 0U) << "no device is bound";
    add_device(LOCK, LOCK_UDDD);
    SUBDEV_ENCRYPT_KEY key;
    std::ranges::copy(uni_ascs_to_hex(LOCK_KEY), key.begin());
    ASSERT_EQ(subdev_sto_encrypt_write(LOCK, key), 0);
    EXPECT_EQ(puts_within(4 * MINUTE), 0U);
    add_device(LAMP);
    EXPECT_EQ(flt_rpl_stat().get(), E_FLT_RPL_STAT_BACKUP);

    const FILES before = files();
    ASSERT_TRUE(next_is_after(5 * MINUTE));
    EXPECT_EQ(files(), before);
    EXPECT_EQ(flt_rpl_stat().get(), E_FLT_RPL_STAT_NORMAL);
    FILES expected = before, uploaded;
    expected["dev_inf_extra"] = device_list_of({LAMP, LOCK});
    for (const auto& [name, bytes] : last_upload()) uploaded[name] = bytes;
    EXPECT_EQ(uploaded, expected);
    EXPECT_THAT(requests_to(SAVE),
                testing::ElementsAre(R"({"allocateId":"1","fileName":"gw_fr.tar.gz",)"
                                     R"("contentType":"application/txt","storageType":-1})"));

    world()->during_put = [] {
        EXPECT_FALSE(fault_replace_upgrade_allow({}));
        add_device(NEW_LAMP);
    };
    EXPECT_TRUE(next_is_after(WEEK));
    EXPECT_EQ(flt_rpl_stat().get(), E_FLT_RPL_STAT_BACKUP) << "it has missed a change";
    EXPECT_TRUE(next_is_after(5 * MINUTE));

    for (const char* delay : {"-1", "604801"})
        EXPECT_EQ(
            cloud_sends("fault_replace_backup", R"("data":{"delay":)" + std::string(delay) + '}'),
            -2);
    EXPECT_EQ(cloud_sends("fault_replace_backup", R"("data":{"delay":"soon"})"), 0);
    EXPECT_TRUE(next_is_after(30'000));
}

TEST_F(Backup, IsRepeatedAfterAFailureAndNeverSavedThen) {
    add_device(LAMP);
    world()->put_status = 403;
    for (const int minutes : {5, 5, 5, 5, 15, 15}) EXPECT_TRUE(next_is_after(minutes * MINUTE));
    world()->put_status = 200;
    for (const char* members :
         {R"("headers":{},"localKey":"too short")", R"("headers":[],"localKey":"0123456789abcdef")",
          R"("headers":{"A":"b\r\nC: d"},"localKey":"0123456789abcdef")"}) {
        world()->answers[PLACE] =
            R"({"url":"https://s","allocateId":"1",)" + std::string(members) + '}';
        EXPECT_EQ(puts_within(15 * MINUTE), 0U) << members;
    }
    EXPECT_TRUE(requests_to(SAVE).empty());
    EXPECT_EQ(flt_rpl_stat().get(), E_FLT_RPL_STAT_BACKUP);
    world()->answers.clear();
    EXPECT_TRUE(next_is_after(15 * MINUTE));
    EXPECT_EQ(requests_to(SAVE).size(), 1U);
}

TEST_F(Backup, WaitsForAnUpgradeAJobAndAHomeThatIsHalfRestored) {
    const std::function<void(bool)> obstacles[] = {
        [](bool on) { set_gw_ext_stat(on ? GW_EXT_UPGRADE : GW_EXT_NORMAL); },
        [](bool on) { (void)dev_rpl_stat().set(on ? DEV_RPL_STAT_WAIT_B : 0); },
        [](bool on) { (void)flt_last_stat().set(on); },
    };
    for (const auto& put_in_the_way : obstacles) {
        put_in_the_way(true);
        add_device(LAMP);
        EXPECT_EQ(puts_within(5 * MINUTE), 0U);
        put_in_the_way(false);
        EXPECT_TRUE(next_is_after(5 * MINUTE));
    }
}

TEST_F(Backup, DisturbsNoSaveAndIsWholeBesideThem) {
    add_device(LAMP);
    const TAL_ZG_NWK_DATA_S network = world()->network;
    const std::jthread saver([&](const std::stop_token& stop) {
        for (uint8_t n = 1; !stop.stop_requested(); n = n % 200 + 1) {
            EXPECT_EQ(rori_gw_host_device_table_save_cb(std::vector{table_entry(LAMP, n)}), 0);
            EXPECT_EQ(rori_gw_host_nwk_info_save_cb(network), 0);
            EXPECT_EQ((n % 2 ? group_add_store : group_scene_del_store)("1", false, LAMP), 0);
            EXPECT_EQ(group_scene_save_check(), 0);
        }
    });
    for (int runs = 0; runs < 20; ++runs) {
        ASSERT_TRUE(eventually([&] { return puts_within(WEEK) > 0; }));
        EXPECT_TRUE(archive_has_device_table(last_upload()));
        EXPECT_EQ(archive_network(last_upload()), network);
    }
}

}  // namespace
