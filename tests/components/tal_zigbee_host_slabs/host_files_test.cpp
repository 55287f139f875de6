/*
 * Runs the host's save, load and remove callbacks on a temporary directory and compares the files
 * they leave with literal text. Most tests then spoil, cut or delete one of those files and load
 * again, to see which copy is used instead. The fixture gives storage and backups the same
 * directory, so one place shows everything that was written. at_each_fault() repeats a save or a
 * conversion with a disturbance at one disk change after another and lets the caller judge what
 * can still be read. The last test depends on the fsync() at the end, which waits for a mutex that
 * the test holds.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <mutex>

#include "../storage/store_test.h"
#include "host_bytes.h"
#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/files/gp_file.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/files/table_files.h"
#include "tal_zigbee_host_slabs/files/unsettled_file.h"
#include "tal_zigbee_host_slabs/files/zone_writer.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "temp_dir.h"
#include "tests/one_life.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// The values sit at the edges of the format: a negative power, a counter with all bits set, and
// keys whose unnamed bytes are zero. Only the second counter, 0x12345, is network_fc.
const TAL_ZG_NWK_DATA_S NETWORK{0,         0x1A62,     -3,        15,      LAMP, LAMP,
                                {0xAB, 1}, 0xFFFFFFFF, {0xCD, 2}, 0x12345, 7};
// LAMP serves as both ids but is printed in two orders: the extended PAN id from its last byte to
// its first, the EUI64 in the order of the array. Keys are upper-case bytes set apart by blanks.
const std::string NETWORK_TEXT =
    "Node ID:0\nPan ID:0x1A62\nRadio Channel:15\nRadio Power:-3\n"
    "Extended Pan Id: 1122334455667788\nEUI64: 8877665544332211\n"
    "Global Key: AB 01 00 00 00 00 00 00 00 00 00 00 00 00 00 00\nGlobal FC:0xFFFFFFFF\n"
    "Network Key: CD 02 00 00 00 00 00 00 00 00 00 00 00 00 00 00\nNetwork FC:0x00012345\n"
    "Network Sequence Number:0x07\n";

// Writes the file that a saved table of such lamps must give. An entry has 3 words, 8 bytes of
// address, the clusters and the client start; clusters beyond the three real ones are ffff. With
// 20 clusters that makes 32 words, with 11 it makes 23.
std::string table_text(size_t entries, size_t clusters) {
    std::string entry = "1a2b 1 100 88 77 66 55 44 33 22 11 0 6 19 ", text;
    for (size_t i = 3; i < clusters; ++i) entry += "ffff ";
    for (size_t i = 0; i < entries; ++i) text += entry + "2 ";
    return text + "\r\nffffffff\r\n";
}

std::vector<TAL_ZG_DEVICE_TABLE_S> table(size_t entries) {
    TAL_ZG_DEVICE_TABLE_S lamp{
        .endpoint = 1, .device_id = 0x100, .node_id = 0x1A2B, .eui64 = LAMP, .client_start = 2};
    // The slots that are not set here keep their default, which comes out as ffff in the file.
    lamp.clusters[0] = 0, lamp.clusters[1] = 6, lamp.clusters[2] = 0x19;
    // A count can't turn into an entry, so the braces choose the vector's constructor for count
    // and value: this gives that many equal lamps, not a list of two elements.
    return {entries, lamp};
}

// The number of entries, if each is that lamp.
size_t loaded() {
    const auto entries = rori_gw_host_device_table_load_cb();
    const auto lamp = table(1)[0];
    // EXPECT and not ASSERT, because a fatal assertion of GoogleTest may only stand in a function
    // that returns void.
    for (const auto& entry : entries) {
        EXPECT_EQ(entry.eui64, LAMP);
        EXPECT_EQ(entry.clusters, lamp.clusters);
        EXPECT_EQ(entry.client_start, 2);
        // The file has no word for the state, so loading must set it.
        EXPECT_EQ(entry.state, ZB_DEVICE_JOINED);
    }
    return entries.size();
}

class HostFiles : public testing::Test {
protected:
    // Both paths lead to the same directory, the second one spelled with a dot at its end.
    HostFiles() { host_paths_set({.storage_dir = dir.path(), .backup_dir = dir / "."}); }

    void clear() {
        for (const auto& file : std::filesystem::directory_iterator(dir.path()))
            std::filesystem::remove(file);
    }
    bool has(const char* name) { return std::filesystem::exists(dir / name); }

    // Both with a power cut and with a failed call at each change of the disk.
    void at_each_fault(const std::function<void()>& prepare, const std::function<int()>& work,
                       const std::function<void(bool done)>& check) {
        // Each run starts from an empty directory and the same preparation, so that what one fault
        // leaves can't help the next run.
        const auto fresh = [&] { clear(), prepare(); };
        cut_everywhere(fresh, work, check);
        // How many changes the work makes is only known by running it, so each run renews the
        // bound. A failed run may have stopped early and therefore adds one: if 3 changes were
        // counted when the third failed, the bound becomes 4 and a run with nth = 4 follows.
        for (int nth = 1, changes = 1; nth <= changes; ++nth) {
            SCOPED_TRACE(nth);
            fresh();
            store_fault_set(nth, STORE_FAULT_E::fail);
            const int ret = work();
            changes = store_fault_count() + (ret != 0);
            // Place 0 hits no call. The fault must be off before the check, since loading may
            // write to the disk too.
            store_fault_set(0, STORE_FAULT_E::fail);
            check(ret == 0);
        }
    }

    TempDir dir;
};

TEST_F(HostFiles, TheNetworkAlternatesBetweenItsCopies) {
    TAL_ZG_NWK_DATA_S got, later = NETWORK;
    EXPECT_EQ(host_network_file_read(got), -1);
    ASSERT_EQ(rori_gw_host_nwk_info_save_cb(NETWORK), 0);
    EXPECT_EQ(file_text(dir / "zigbeeNetInfo.txt"), NETWORK_TEXT);
    EXPECT_EQ(file_text(dir / "zigbee_net_valid_flag"), "\1");
    struct stat info {};
    stat((dir / "zigbeeNetInfo.txt").c_str(), &info);
    // The file holds both keys in plain text, so nobody but its owner may read it.
    EXPECT_EQ(info.st_mode & 0777, 0600U);

    later.network_fc++;
    ASSERT_EQ(rori_gw_host_nwk_info_save_cb(later), 0);
    EXPECT_TRUE(has("zigbeeNetInfo_bak.txt"));
    ASSERT_EQ(host_network_file_read(got), 0);
    EXPECT_EQ(got, later);

    // A flag that names neither copy makes the read turn to zigbeeNetInfo.txt, which still holds
    // the first save.
    put_file(dir / "zigbee_net_valid_flag", "\xFF");
    ASSERT_EQ(host_network_file_read(got), 0);
    EXPECT_EQ(got, NETWORK);
    // Every shorter beginning is refused, even the one that lacks just the last line end. The
    // backup copy is whole all this time, but without a valid flag it isn't used in its place.
    for (size_t size = 0; size < NETWORK_TEXT.size(); ++size) {
        put_file(dir / "zigbeeNetInfo.txt", NETWORK_TEXT.substr(0, size));
        EXPECT_EQ(host_network_file_read(got), -1) << size;
    }
}

TEST_F(HostFiles, AHostInAnotherProcessDoesNotBringARemovedNetworkBack) {
    ASSERT_EQ(rori_gw_host_nwk_info_save_cb(NETWORK), 0);
    const auto saves = [](const TAL_ZG_NWK_DATA_S& network) {
        // _exit() ends the child without running destructors, so the child can't remove the
        // directory that the test still needs. The comparison turns the result into 0 or 1, as an
        // exit status keeps only 8 bits.
        return in_child([&] { _exit(rori_gw_host_nwk_info_save_cb(network) != 0); }) == 0;
    };
    ASSERT_EQ(host_network_file_remove(), 0);
    EXPECT_FALSE(saves(NETWORK));
    EXPECT_FALSE(has("zigbee_net_valid_flag") || has("zigbeeNetInfo.txt"));
    // Something must stay behind to recognise the network by, but not its key in readable form.
    EXPECT_THAT(file_text(dir / "zigbee_net_given_up"), Not(HasSubstr("CD02")));

    TAL_ZG_NWK_DATA_S got, other = NETWORK;
    // One changed byte of the key makes it another network, which the removal doesn't stop.
    other.network_key[0]++;
    EXPECT_TRUE(saves(other));

    // Installing lifts the removal: after it the very network that was refused above can be saved
    // again.
    ASSERT_EQ(host_network_file_install(NETWORK), 0);
    ASSERT_EQ(host_network_file_read(got), 0);
    EXPECT_EQ(got, NETWORK);
    EXPECT_TRUE(saves(NETWORK));
}

TEST_F(HostFiles, ForcedValuesAreAbsentAtFirstAndCountOnce) {
    ASSERT_EQ(rori_gw_host_nwk_info_save_cb(NETWORK), 0);
    const auto restored = [] {
        TAL_ZG_NWK_DATA_S got;
        EXPECT_EQ(rori_gw_host_nwk_info_restore_cb(got), 0);
        rori_gw_host_nwk_info_free_cb();
        return got;
    };
    EXPECT_EQ(restored(), NETWORK);
    // Zero is a proper value to force for the counter and the sequence number, so it can't stand
    // for "not forced". The assignments inside the calls keep the expected network in step.
    TAL_ZG_NWK_DATA_S forced = NETWORK;
    zigbee_host_nwkkey_force_set(forced.network_key = {9});
    zigbee_host_nwk_fc_force_set(forced.network_fc = 0);
    zigbee_host_nwkKeySeq_force_set(forced.network_key_seq = 0);
    EXPECT_EQ(restored(), forced);
    // The first restore used the forced values up, so this one gives what the file holds.
    EXPECT_EQ(restored(), NETWORK);
}

TEST_F(HostFiles, TheRecoveryLogIsLimitedAndPrintedWithoutKeys) {
    const std::string path = dir / "zigbee_nwk_recovery_info.txt";
    // At 5119 bytes the log is still appended to. That makes it longer, and the next store begins
    // it anew, which is why it then starts with "Time:".
    put_file(path, std::string(5119, '\n'));
    ASSERT_EQ(rori_gw_host_nwk_recovery_info_store_cb(NETWORK, {}), 0);
    EXPECT_GT(file_text(path).size(), 5119U);
    ASSERT_EQ(rori_gw_host_nwk_recovery_info_store_cb(NETWORK, {}), 0);
    EXPECT_THAT(file_text(path), testing::StartsWith("Time:"));
    // The second argument gives the old values, left of the arrow; here it is empty, hence the
    // zeros.
    EXPECT_THAT(file_text(path),
                HasSubstr("Radio Power:0 ---> -3\nExtended Pan Id: 0000000000000000 ---> 1122"));
    EXPECT_THAT(file_text(path), HasSubstr("00 00 \nGlobal Key new: AB 01"));

    // Static, so that the callback can reach it without a capture and it outlives the test, should
    // the logger still write.
    static std::string log;
    tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 256,
                                   [](std::string_view line) { log += line; });
    ASSERT_EQ(rori_gw_host_nwk_recovery_info_print_cb(), 0);
    EXPECT_THAT(log, HasSubstr("Network FC:0x00000000 ---> 0x00012345"));
    EXPECT_THAT(log, Not(testing::AnyOf(HasSubstr("AB 01"), HasSubstr("CD 02"))));
}

TEST_F(HostFiles, TheDeviceTableAlternatesAndFallsBack) {
    EXPECT_EQ(loaded(), 0U);
    EXPECT_EQ(file_text(dir / "dev_version_flag_file"), "3");
    auto with_a_gap = table(2);
    // An empty entry is left out of the file, so two entries with one gap are saved as a single
    // lamp.
    with_a_gap[0] = {};
    ASSERT_EQ(rori_gw_host_device_table_save_cb(with_a_gap), 0);
    EXPECT_EQ(rori_gw_host_get_dev_file_name(), dir / "devices1.txt");
    EXPECT_EQ(file_text(dir / "devices1.txt"), table_text(1, 20));

    // Saving the table that is already stored must not touch the disk at all; setting place 0
    // starts the count again.
    store_fault_set(0, STORE_FAULT_E::fail);
    ASSERT_EQ(rori_gw_host_device_table_save_cb(table(1)), 0);
    EXPECT_EQ(store_fault_count(), 0);

    ASSERT_EQ(rori_gw_host_device_table_save_cb(table(1000)), 0);
    EXPECT_EQ(loaded(), 1000U);
    // An entry is 129 characters long, so 200 of them end inside the second one. The 1 in front
    // turns the node id 1a2b into 11a2b, which doesn't fit 16 bits. Either way the older file with
    // its one lamp is loaded.
    for (const std::string& damage : {table_text(3, 20).substr(0, 200), "1" + table_text(3, 20)}) {
        put_file(dir / "devices.txt", damage);
        EXPECT_EQ(loaded(), 1U);
    }
    std::filesystem::remove(dir / "devices.txt");
    EXPECT_EQ(loaded(), 1U);
    EXPECT_EQ(rori_gw_host_device_table_delete_cb(), 0);
    EXPECT_EQ(loaded(), 0U);
}

// 32 entries of the old form have as many words as 23 of the new.
TEST_F(HostFiles, EitherFormLoadsWhateverTheVersionFileSays) {
    // Both sizes give 736 words (32 entries of 23, 23 entries of 32), so the number of words can't
    // tell the forms apart. Only the first row is rewritten: no version file, conversion switched
    // on and 11 clusters. An existing version file, whether 1 or 5, stops the rewriting, yet both
    // forms load.
    const struct {
        const char* version;
        bool convert;
        size_t entries, clusters, stored_clusters;
        const char* after;
    } cases[] = {
        {"", true, 32, 11, 20, "3"},  {"", true, 23, 20, 20, "3"},  {"", false, 32, 11, 11, "3"},
        {"3", true, 32, 11, 11, "3"}, {"2", true, 23, 20, 20, "3"}, {"1", true, 32, 11, 11, "1"},
        {"5", true, 32, 11, 11, "5"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        clear();
        rori_gw_host_config_save({.dev_txt_sta = c.convert});
        if (*c.version) put_file(dir / "dev_version_flag_file", c.version);
        put_file(dir / "devices.txt", table_text(c.entries, c.clusters));
        EXPECT_EQ(loaded(), c.entries);
        EXPECT_EQ(file_text(dir / "devices.txt"), table_text(c.entries, c.stored_clusters));
        EXPECT_EQ(file_text(dir / "dev_version_flag_file"), c.after);
        EXPECT_FALSE(has("dev_bak1.txt") || has("dev_bak2.txt"));
    }
}

TEST_F(HostFiles, BackupsOfAConversionComeBackUnlessATableWasSavedSince) {
    for (const bool saved : {false, true}) {
        clear();
        put_file(dir / "dev_version_flag_file", "1");
        // This table breaks off in its first entry, so loading has to look at the backups. A table
        // saved afterwards is newer than they are and wins.
        put_file(dir / "devices.txt", "1a2b 1 1");
        for (const char* name : {"dev_bak1.txt", "dev_bak2.txt"})
            put_file(dir / name, table_text(2, 11));
        if (saved) rori_gw_host_device_table_save_cb(table(3));
        EXPECT_EQ(loaded(), saved ? 3U : 2U);
    }
}

TEST_F(HostFiles, AFaultLeavesTheOldOrTheNew) {
    TAL_ZG_NWK_DATA_S later = NETWORK;
    later.pan_id++;
    // Two saves first, so that both copies exist and the disturbed one replaces an older copy.
    at_each_fault([] { rori_gw_host_nwk_info_save_cb({}), rori_gw_host_nwk_info_save_cb(NETWORK); },
                  [&] { return rori_gw_host_nwk_info_save_cb(later); },
                  [&](bool done) {
                      TAL_ZG_NWK_DATA_S got;
                      EXPECT_EQ(host_network_file_read(got), 0);
                      // After a success only the new network will do. After a failure either is
                      // right, as the fault may have come when the new copy already counted.
                      EXPECT_TRUE(got == later || (!done && got == NETWORK));
                  });
    at_each_fault(
        [] {
            // Loading first writes the version file, so that its creation isn't among the changes
            // that are disturbed.
            loaded(), rori_gw_host_device_table_save_cb(table(1)),
                rori_gw_host_device_table_save_cb(table(2));
        },
        [] { return rori_gw_host_device_table_save_cb(table(3)); },
        [](bool done) { EXPECT_THAT(loaded(), testing::AnyOf(3U, done ? 3U : 2U)); });
    at_each_fault(
        [&] {
            put_file(dir / "devices.txt", table_text(2, 11)),
                put_file(dir / "devices1.txt", table_text(1, 11));
        },
        rori_gw_host_device_table_load_pre,
        [&](bool) {
            // Whatever the disturbed conversion left, the next load must finish it, for the older
            // file as well as for the current one.
            EXPECT_EQ(loaded(), 2U);
            EXPECT_EQ(file_text(dir / "devices1.txt"), table_text(1, 20));
            EXPECT_EQ(file_text(dir / "dev_version_flag_file"), "3");
        });
}

TEST_F(HostFiles, Zones) {
    const TAL_ZG_IAS_TABLE_S door{LAMP, 0, 0x15, 0x21, 1, 2, 4};
    // The empty slot in front is not written. In the file the last field comes first and the
    // second one, 0, is missing.
    ASSERT_EQ(rori_gw_host_iaszone_table_save_cb(std::vector<TAL_ZG_IAS_TABLE_S>{{}, door}), 0);
    const std::string entry = "4 21 1 2 15 88 77 66 55 44 33 22 11 ";
    EXPECT_EQ(file_text(dir / "iaszone.txt"), entry + "ff");
    EXPECT_THAT(rori_gw_host_iaszone_table_load_cb(), testing::ElementsAre(door));
    // The second entry is cut and the closing ff is gone, but the whole entry before them still
    // counts.
    put_file(dir / "iaszone.txt", entry + "5 21 1");
    EXPECT_THAT(rori_gw_host_iaszone_table_load_cb(), testing::ElementsAre(door));
    ASSERT_EQ(rori_gw_host_iaszone_table_clear_cb(), 0);
    EXPECT_THAT(rori_gw_host_iaszone_table_load_cb(), testing::IsEmpty());
}

TEST_F(HostFiles, GreenPowerSwitches) {
    const std::vector<GP_SWITCH_S> switches = {{{0x68, 0}, 0x12AB}, {{7}, UINT32_MAX}};
    ASSERT_EQ(gp_file_write(switches), 0);
    EXPECT_EQ(file_text(dir / "zigbeeGpSwitches.txt"), "6800 000012AB\n07 FFFFFFFF\n");
    EXPECT_EQ(gp_file_read(), switches);
    // Too short a number, digits that aren't hexadecimal and a missing number each cost only their
    // own line.
    put_file(dir / "zigbeeGpSwitches.txt", "6800 12\nxx 000012AB\n6800 000012AB\n07");
    EXPECT_THAT(gp_file_read(), testing::ElementsAre(switches[0]));
    ASSERT_EQ(host_network_file_remove(), 0);
    EXPECT_FALSE(std::filesystem::exists(dir / "zigbeeGpSwitches.txt")) << "it holds keys";
}

TEST_F(HostFiles, UnsettledDevices) {
    const std::vector<UNSETTLED_S> devices = {{LAMP, true}, {{1}, false}};
    ASSERT_EQ(unsettled_file_write(devices), 0);
    EXPECT_EQ(file_text(dir / "unsettled.txt"),
              "removed 1122334455667788\njoined 0000000000000001\n");
    EXPECT_EQ(unsettled_file_read(), devices);
    // A short id and an unknown word are skipped, while the last line is good although no line end
    // follows it.
    put_file(dir / "unsettled.txt", "joined 12\nleft 0000000000000001\nremoved 1122334455667788");
    EXPECT_THAT(unsettled_file_read(), testing::ElementsAre(devices[0]));
    ASSERT_EQ(unsettled_file_write({}), 0);
    // An empty list is kept as no file at all.
    EXPECT_FALSE(std::filesystem::exists(dir / "unsettled.txt"));
}

std::mutex disk;  // held: it is busy

TEST_F(HostFiles, ASlowDiskHoldsUpNobodyWhoSavesZones) {
    std::unique_lock busy(disk);
    // If a save synced in the caller's own thread, the test would hang here, since that thread
    // holds the mutex.
    for (const uint8_t status : {1, 2, 3})
        zone_writer_save(std::vector{TAL_ZG_IAS_TABLE_S{LAMP, 0, 0x15, status, 1, 2, 4}});
    busy.unlock();
    // The lock is given back first, because loading may have to wait for the writer. Of the three
    // saves the last must win.
    EXPECT_EQ(zone_writer_load().at(0).zone_status, 3);
}

}  // namespace

// A process that is ended loses no cached page, so syncing would only cost time here.
extern "C" int fsync(int) {
    // Being part of the test program, this takes the place of the C library's fsync() for the code
    // linked in.
    const std::lock_guard turn(disk);
    return 0;
}
