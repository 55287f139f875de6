// The power fails at every change of the disk: the old home or the new one, never a mix.
#include "gateway_replacement/archive/device_entries.h"
#include "rori_z3/needs/replacement.h"
#include "storage/rcd_db.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/files/table_files.h"
#include "tal_zigbee_host_slabs/files/table_text.h"
#include "tests/components/gateway_replacement/replacement_world.h"

namespace {

namespace fs = std::filesystem;

class PowerCut : public Replacement {
protected:
    // Each round begins with the disk as it is now. It is left as a whole run leaves it.
    void at_every_change(const std::function<void()>& run, const std::function<void()>& check,
                         int stride = 1) {
        const TempDir saved;
        fs::copy(dir_.path(), saved.path(), fs::copy_options::recursive);
        const auto put_back = [&] {
            fs::remove_all(dir_.path());
            fs::copy(saved.path(), dir_.path(), fs::copy_options::recursive);
        };
        int nth = 1;
        for (bool whole = false; !whole && !HasFailure(); nth += stride) {
            SCOPED_TRACE(nth);
            put_back();
            whole = one_life([&] {
                store_fault_set(nth, STORE_FAULT_E::exit);
                start();
                run();
            });
            life(check);
        }
        EXPECT_GT(nth, 10);
        put_back();
        life(run);
    }

    bool has_tables_of(const FILES& home) {
        return file_text(rori_gw_host_get_dev_file_name()) == home.at("devices1.txt") &&
               files()["iaszone.txt"] == home.at("iaszone.txt");
    }

    static FILES other() {
        FILES home;
        for (const auto& [name, bytes] : other_home()) home[name] = bytes;
        return home;
    }

    const FILES own_ = files();
};

TEST_F(PowerCut, InTheFirstStage) {
    life([] {});
    at_every_change([&] { stage_1(); },
                    [&] {
                        const bool goes_on = fault_replace_is_restoring();
                        EXPECT_EQ(fault_replace_last_stat_set(), goes_on);
                        EXPECT_TRUE(goes_on ? has_tables_of(other()) : files() == own_);
                    });
}

TEST_F(PowerCut, WhileABackupIsInstalled) {
    life([&] { stage_1(); });
    at_every_change([] {},
                    [&] {
                        EXPECT_TRUE(has_tables_of(other()) && fault_replace_last_stat_set());
                        EXPECT_EQ(members_of(5), TEXTS{LAMP});
                        std::string value;
                        EXPECT_EQ(rcd_entry_kv_read("zig_smb_set_file", "key", value), 0);
                    });
}

// Replacing one file is five changes; this stride meets each of them somewhere.
TEST_F(PowerCut, InTheSecondStage) {
    life([&] { stage_1(); });
    at_every_change([&] { stage_2(); },
                    [&] {
                        if (fault_replace_is_restoring()) stage_2();
                        EXPECT_EQ(flt_rpl_stat().get(), E_FLT_RPL_STAT_DONE);
                        EXPECT_TRUE(has_tables_of(other()));
                        EXPECT_EQ(members_of(5), TEXTS{LAMP});
                        EXPECT_EQ(world()->network.pan_id, OTHER_PAN);
                        EXPECT_GT(world()->network.network_fc, 0x1000000U);
                        SUBDEV_ENCRYPT_KEY key;
                        EXPECT_EQ(subdev_sto_encrypt_read(LOCK, key), 0);
                        EXPECT_EQ(subdev_core_nodes(SUBDEV_BOUND).size(), 2U);
                    },
                    7);
}

TEST_F(PowerCut, OnTheWayToAnotherNetworkAndBack) {
    // Whatever was cut, a failure's message brings B home, with its next start.
    const auto comes_home = [&] {
        if (dev_rpl_stat().get() == DEV_RPL_STAT_NORMAL) {
            EXPECT_TRUE(has_tables_of(own_));
        } else {
            job_step("zigbee_diff_gateway_transfer_fail");
            EXPECT_EQ(dev_rpl_stat().get(), DEV_RPL_STAT_NORMAL);
            EXPECT_TRUE(has_tables_of(own_) || files().contains("backup.tar"));
        }
        EXPECT_EQ(world()->network.pan_id, OWN_PAN);
    };
    const auto lend = [] {
        world()->download = sealed(other_home());
        job_step("zigbee_diff_gateway_save_gw_config");
    };
    const auto take_over = [] {
        clock_pass(1000);
        EXPECT_TRUE(eventually([] { return world()->restarts > 0; }));
    };
    const auto go_back = [] { job_step("zigbee_diff_gateway_transfer_success"); };

    life([] {});
    for (const auto& run : std::vector<std::function<void()>>{lend, take_over, go_back, [] {}})
        at_every_change(run, comes_home);
}

TEST_F(PowerCut, WhileANewDeviceIsMerged) {
    life([&] {
        ARCHIVE archive;
        ASSERT_EQ(__create_file_new_dev_info({LAMP, {table_entry(LAMP)}, {}, 1, 0, "1", false, "p"},
                                             archive),
                  0);
        put_file(dir_ / "dev_fr.tar", ty_tar_finalize(archive));
    });
    at_every_change([] {},
                    [&] {
                        EXPECT_EQ(rori_gw_host_device_table_load_cb().size(), 2U);
                        EXPECT_FALSE(files().contains("dev_fr.tar"));
                    });
}

}  // namespace
