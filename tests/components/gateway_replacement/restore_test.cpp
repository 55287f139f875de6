// A restore through its three runs, a self recovery, and the radio's address.
#include "gateway_replacement/gateway/handlers.h"
#include "gateway_replacement/gateway/ncp_mac.h"
#include "rori_z3/needs/replacement.h"
#include "runtime/event_bus.h"
#include "runtime/uni_codec.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_api.h"
#include "svc_devos/rori_devos_reset.h"
#include "tal_zigbee_host_slabs/files/table_text.h"
#include "tests/components/gateway_replacement/replacement_world.h"
#include "tests/mutator.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Restore = Replacement;

// "message" is a string that holds JSON itself, hence the escaped quotes.
std::string refusal(int code) {
    return R"({"transferStatus":3,"message":"{\"success\":false,\"errorCode\":)" +
           std::to_string(code) + R"(}"})";
}

// `message` is raw JSON: a text brings its own quotes, and a bare 5 sends a number where a text is
// expected.
int notify(const std::string& message) {
    return cloud_sends("gwCfgRestore", R"("message":)" + message);
}

bool reports(size_t count) {
    // Failed requests count too, so with 17 failures the 18th is the first to arrive. Waiting for
    // the lane afterwards lets the work that follows the report finish.
    const bool have_come = pass_until([&] { return requests_to(INITED).size() >= count; });
    settle_backup_lane();
    return have_come;
}

TEST_F(Restore, BringsTheWholeHomeBack) {
    const FILES own = files();
    TAL_ZG_IAS_TABLE_S window = zone_entry(LAMP, 0);
    window.zone_status = 1;  // it was open when the backup was made
    const std::string zones = zone_table_text(std::vector{window});
    life([&] { stage_1(with(other_home(), "iaszone.txt", zones)); });
    FILES now = files();
    // The first run may add the downloaded file and nothing else; without it the folder must equal
    // the old one. The backup is put in place at the next start.
    EXPECT_EQ(now.erase("gw_fr_download"), 1U);
    EXPECT_EQ(now, own) << "the host is still running";

    life([&] {
        EXPECT_EQ(files()["devices1.txt"], *archive_find(other_home(), "devices1.txt"));
        // The backup had status 1 for this window, but the table is written with 0: the old
        // reading is not carried over.
        EXPECT_EQ(files()["iaszone.txt"], zone_table_text(std::vector{zone_entry(LAMP, 0)}));
        // Tables come from the backup already, yet the network is still the gateway's own. It
        // changes only after the second notice.
        EXPECT_EQ(files()["zigbeeNetInfo.txt"], own.at("zigbeeNetInfo.txt"));
        EXPECT_TRUE(fault_replace_is_restoring() && fault_replace_last_stat_set());
        world()->failures[INITED] = 17;
        ASSERT_TRUE(reports(18));
        // The lamp is listed in capitals and must still match. The third id is not in the backup,
        // and the next run counts two devices.
        stage_2({"A001000000000001", LOCK, "paired after the backup"});
        EXPECT_EQ(world()->network.pan_id, OTHER_PAN);
    });

    life([&] {
        EXPECT_EQ(rori_iot_get_subdev_num(), 2);
        const DEV_IF_PTR lock = rori_iot_get_dev_if(LOCK);
        ASSERT_TRUE(lock && lock->bind && !lock->sync);
        EXPECT_EQ(lock->uddd, LOCK_UDDD);
        EXPECT_THAT(lock->parts(), ElementsAre(SUBDEV_ATTR_S{9, "4.0.0", ""}));
        SUBDEV_ENCRYPT_KEY key = {};
        EXPECT_EQ(subdev_sto_encrypt_read(LOCK, key), 0);
        EXPECT_EQ(uni_hex_to_ascs(key), LOCK_KEY);
        EXPECT_THAT(members_of(5), ElementsAre(LAMP));
        std::string value;
        // Created with 256, the number that the dump in other_home() begins with, so that the
        // restored pair can be read.
        EXPECT_EQ(rcd_db_create("zig_smb_set_file", 256), 0);
        EXPECT_EQ(rcd_entry_kv_read("zig_smb_set_file", "key", value), 0);
        EXPECT_EQ(wd_common_read("uz3-devices", value), 0);
        EXPECT_EQ(wd_common_read("flt_rpl_key", value), OPRT_NOT_FOUND);
        EXPECT_FALSE(files().contains("gw_fr_download"));
    });  // and the power goes before the report

    life([&] {
        // The report is still owed after the lost run. Four tries fail and the fifth arrives.
        world()->failures[INITED] = 4;
        ASSERT_TRUE(reports(5));
        // Sixteen 1s are the address from the gateway's own network file, although the network is
        // now the one on OTHER_PAN: the radio keeps its address.
        EXPECT_EQ(requests_to(INITED).back(), R"({"transferStatus":2,"message":"{\"ncpMac\":)"
                                              R"(\"1111111111111111\",\"success\":true}"})");
        // Cleared once the report has got through. Only then does a backup of the restored home
        // follow, a second later.
        EXPECT_FALSE(fault_replace_last_stat_set());
        clock_pass(1000);
        settle_backup_lane();
        EXPECT_EQ(requests_to(SAVE).size(), 1U);
    });
}

TEST_F(Restore, AFailedFirstStageChangesNothing) {
    const auto serve = [](const std::string& name, std::optional<std::string> bytes) {
        // Captures copies, because the arguments are gone when the case runs.
        return [=] { world()->download = sealed(with(other_home(), name, bytes)); };
    };
    const auto source = [](const char* encryption) {
        return [=] {
            world()->answers[SOURCE] =
                R"({"url":"https://s","encryption":)" + std::string(encryption) + '}';
        };
    };
    // Each row spoils one thing in an otherwise good restore and names the code that the cloud
    // must see. The short key has 15 characters instead of 16; the wrong one has the right length
    // and fails only when the file is opened.
    const struct {
        const char* what;
        int code;
        std::function<void()> arrange;
    } cases[] = {
        {"no source", 5, [] { world()->failures[SOURCE] = 1; }},
        {"no key", 8, source(R"("0123456789abcdef")")},
        {"short key", 8, source(R"({"key":"0123456789abcde"})")},
        {"wrong key", 1, source(R"({"key":"0123456789abcdeX"})")},
        {"no file", 6, [] { world()->download = ""; }},
        {"too big", 6, [] { world()->download.resize(BACKUP_FILE_MAX + 16); }},
        {"no tar", 4, [] { world()->download[6] = BACKUP_TAR_PLAIN; }},
        {"no list", 4, serve("dev_inf_extra", std::nullopt)},
        {"list is no JSON", 4, serve("dev_inf_extra", "{")},
        {"entry cut", 4, serve("dev_inf_extra", R"({"devlist":[{"id":"a","tp":3,"uddd":1}]})")},
        {"no table flag", 4, serve("devflag.ini", std::nullopt)},
        {"flag names no table", 4, serve("devflag.ini", "0")},
        {"table cut", 4, serve("devices1.txt", "1a2b 1 100")},
        {"no network flag", 4, serve("zigbee_net_valid_flag", std::nullopt)},
        {"network cut", 4, serve("zigbeeNetInfo.txt", "Node ID:0\n")},
        {"dump cut", 4, serve("sub_zg_devFile", "12345")},
        {"radio too old", 2, [] { world()->version = "0.9.9"; }},
        {"radio silent", 1, [] { world()->version = ""; }},
    };
    const FILES own = files();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        life([&] {
            // The good file comes first, since some rows change it in place, by a byte or by its
            // size.
            world()->download = sealed(other_home());
            c.arrange();
            EXPECT_EQ(notify(R"("restoreNotify")"), 0);
            // A refused restore ends in a restart too, after its report.
            ASSERT_TRUE(wait_restart());
            EXPECT_THAT(requests_to(INITED), ElementsAre(refusal(c.code)));
            EXPECT_FALSE(fault_replace_is_restoring() || fault_replace_last_stat_set());
        });
        // The folder is shared by the rows, so each one starts from the untouched home only
        // because the one before left nothing, not even the download.
        EXPECT_EQ(files(), own);
    }
}

TEST_F(Restore, ARefusalLeavesTheRunningWorkAlone) {
    start();
    const struct {
        GW_EXT_STAT_E ext_stat;
        DEV_RPL_STAT_E job;
        const char* message;
        int code;
    } cases[] = {
        {GW_EXT_UPGRADE, DEV_RPL_STAT_NORMAL, R"("restoreNotify")", 3},
        {GW_EXT_DEV_UPGRADE, DEV_RPL_STAT_NORMAL, R"("initNotify")", 3},
        {GW_EXT_BACKUP, DEV_RPL_STAT_NORMAL, R"("restoreNotify")", 1},
        {GW_EXT_NORMAL, DEV_RPL_STAT_A, R"("restoreNotify")", 1},
        {GW_EXT_NORMAL, DEV_RPL_STAT_NORMAL, "5", 8},
    };
    // A backup is marked as running. No refusal below may reset this state, nor the one in
    // `ext_stat`.
    ASSERT_EQ(flt_rpl_stat().set(E_FLT_RPL_STAT_BACKUP), 0);
    for (const auto& c : cases) {
        set_gw_ext_stat(c.ext_stat);
        ASSERT_EQ(dev_rpl_stat().set(c.job), 0);
        EXPECT_NE(notify(c.message), 0);
        // Four of the five rows also ask for a self recovery, which must be refused on the same
        // grounds; the row with the malformed message is no such case. Hence the four equal
        // reports below.
        if (c.code != 8) cloud_sends("gateway_self_recovery", R"("id":12)");
        settle_backup_lane();
        EXPECT_EQ(requests_to(INITED).back(), refusal(c.code));
        EXPECT_EQ(get_gw_ext_stat(), c.ext_stat);
        EXPECT_EQ(flt_rpl_stat().get(), E_FLT_RPL_STAT_BACKUP);
    }
    EXPECT_EQ(requests_to(RECOVERED),
              TEXTS(4, R"({"id":12,"result":0,"resultReason":"Current status is not allowed"})"));
    EXPECT_EQ(world()->restarts, 0);
}

TEST_F(Restore, IgnoresARepeatedRequestAndEndsAtAWrongOne) {
    const auto with_lane_held = [](const std::function<void()>& requests) {
        std::promise<void> go;
        // Blocks the lane, so the notice sent next is accepted and queued but cannot start. The
        // requests then meet a restore that is surely unfinished. The future is shared so that the
        // work can be copied.
        fault_replace_inf().lane.post([held = go.get_future().share()] { held.wait(); });
        world()->download = sealed(other_home());
        EXPECT_EQ(notify(R"("restoreNotify")"), 0);
        requests();
        go.set_value();
        settle_backup_lane();
    };
    life([&] {
        // The second notice before the first stage is done is out of order: it gets -9 and ends
        // the restore with code 8.
        with_lane_held([] { EXPECT_EQ(notify(R"("initNotify")"), -9); });
        EXPECT_THAT(requests_to(INITED), ElementsAre(refusal(8)));
        EXPECT_EQ(flt_rpl_stat().get(), E_FLT_RPL_STAT_NORMAL);
        EXPECT_EQ(world()->restarts, 1);
    });
    life([&] {
        with_lane_held([] {
            // The same notice again is accepted but does not start a second download, as the
            // single request to SOURCE shows. A job in between is turned down with "1".
            EXPECT_EQ(notify(R"("restoreNotify")"), 0);
            job_step("zigbee_same_gateway_save_local_data");
        });
        EXPECT_EQ(requests_to(SOURCE).size(), 1U);
        EXPECT_TRUE(eventually([] { return last_result() == "1"; }));
    });
    life([&] {
        world()->listed = {LAMP};
        // The details never come, so the second stage cannot end while the requests below arrive.
        // Repeating its notice does no harm.
        world()->failures[DETAILS] = INT32_MAX;
        EXPECT_EQ(notify(R"("initNotify")"), 0);
        EXPECT_EQ(notify(R"("initNotify")"), 0);
        settle_backup_lane();
        clock_pass(1000);
        ASSERT_TRUE(eventually([] { return rori_iot_get_subdev_num() == 1; }));
        // A first-stage notice is wrong by now. The restore ends, and the device that had already
        // been added goes again.
        EXPECT_EQ(notify(R"("restoreNotify")"), -9);
        settle_backup_lane();
        EXPECT_EQ(requests_to(INITED).back(), refusal(8));
        EXPECT_EQ(rori_iot_get_subdev_num(), 0);
        EXPECT_TRUE(world()->restarts == 1 && !fault_replace_is_restoring());
    });
    life([&] {
        EXPECT_TRUE(fault_replace_last_stat_set()) << "the home is half there";
        reset_tell(GW_RESET_CLOUD_FACTORY);
        EXPECT_FALSE(fault_replace_last_stat_set());
    });
}

TEST_F(Restore, LosesADeviceOnlyToAnswersThatOmitIt) {
    TEXTS ids;
    // Eleven ids of 16 characters, ending in 10 to 20. Their last digits spread over all five
    // schemas of details_of().
    for (int n = 10; n < 21; ++n) ids.push_back("a0000000000000" + std::to_string(n));
    const auto fail = [](const char* api, int times) {
        return [=] { world()->failures[api] = times; };
    };
    // Eleven devices take two requests for details. Failures come on top: 17 + 2 = 19, and five
    // failed schemas cost five more rounds, 5 + 2 = 7. The 18th failure in a row gives up with
    // state 5 and no devices. An id missing from a good answer costs one more request, and then
    // the other ten are kept.
    const struct {
        const char* what;
        std::function<void()> arrange;
        int state, devices;
        size_t details;
    } cases[] = {
        {"two passes", [] {}, 4, 11, 2},
        {"17 failures", fail(DETAILS, 17), 4, 11, 19},
        {"18 failures", fail(DETAILS, 18), 5, 0, 18},
        {"no schema for a while", fail(SCHEMA, 5), 4, 11, 7},
        {"no list for a while", fail(LIST, 17), 4, 11, 2},
        {"no nodes", [] { world()->answers[LIST] = "{}"; }, 5, 0, 0},
        {"one omitted", [&] { world()->omitted = ids[10]; }, 4, 10, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        life([&] { stage_1(with(other_home(), "dev_inf_extra", device_list_of(ids))); });
        life([&] {
            c.arrange();
            stage_2(ids);
            EXPECT_EQ(flt_rpl_stat().get(), c.state);
            EXPECT_EQ(rori_iot_get_subdev_num(), c.devices);
            EXPECT_EQ(requests_to(DETAILS).size(), c.details);
            // The next row uses the same folder. Devices and state are cleared, and the store is
            // saved by hand because no restart will do it.
            for (const std::string& id : ids) (void)subdev_core_del_node(id);
            EXPECT_EQ(fault_replace_stat_clear(), 0);
            EXPECT_EQ(rcd_db_save_all(), 0);
        });
    }
}

TEST_F(Restore, BindsAMeshDeviceByWhatTheCloudKnows) {
    life([&] { stage_1(); });
    life([&] {
        (void)gw_cntl_update([](GW_CNTL_S& gw) { return gw.gw_ai.cloud_cap = 1 << 15, 0; });
        // A bare list is accepted in place of an object with "nodes". The device is not in the
        // backup, so what it is bound with comes from the details.
        world()->answers[LIST] = R"([{"node":"0008","type":1}])";
        world()->answers[DETAILS] =
            R"([{"cid":"0008","schemaId":"s","ability":1024,"mac":"aabb","bluetoothCapability":"1f"}])";
        stage_2();
        const DEV_IF_PTR dev = rori_iot_get_dev_if("0008");
        ASSERT_TRUE(dev && dev->bind && !dev->sigmesh_sync);
        // "1f" is read as hexadecimal: 0x1f, which is 31.
        EXPECT_EQ(std::tie(dev->sub_tp, dev->sm_mac, dev->uddd2),
                  std::tuple(SUBDEV_BT_BLE, "aabb", 0x1fU));
    });
}

TEST_F(Restore, AFailedTakeOverIsReportedAndNoBackupFollows) {
    life([&] { stage_1(); });
    life([&] {
        world()->takes_over = false;
        stage_2();
    });
    // Neither network file is left after the failed take-over, so the next start cannot mistake
    // the network for a valid one.
    EXPECT_FALSE(files().contains("zigbee_net_valid_flag") ||
                 files().contains("zigbeeNetInfo.txt"));
    life([&] {
        ASSERT_TRUE(reports(1));
        EXPECT_THAT(requests_to(INITED)[0], HasSubstr(R"(\"success\":false,\"errorCode\":4})"));
        // With the flag back, a missing network is no longer a plain reason for the silence: an
        // hour passes and still no upload is asked for.
        put_file(dir_ / "zigbee_net_valid_flag", "\1");
        clock_pass(3'600'000);
        settle_backup_lane();
        EXPECT_TRUE(requests_to(PLACE).empty() && fault_replace_last_stat_set());
    });
}

TEST_F(Restore, ASelfRecoveryEndsWithItsOwnReport) {
    const auto recover = [&] {
        life([] {
            world()->download = sealed(other_home());
            cloud_sends("gateway_self_recovery",
                        R"("id":12,"url":"https://s","encryption":{"key":"0123456789abcdef"})");
            // The message brings the address and the key itself, so the cloud is not asked for a
            // source.
            EXPECT_TRUE(wait_restart() && requests_to(SOURCE).empty());
        });
    };
    // The failure comes first and leaves its mark set, so the second round also shows that a new
    // recovery can start from there and clear it.
    for (const bool takes_over : {false, true}) {
        recover();
        life([&] {
            world()->takes_over = takes_over;
            world()->listed = {LAMP};
            // Nobody sends a second notice here: the run goes on by itself, reports and restarts.
            ASSERT_TRUE(wait_restart());
            EXPECT_THAT(
                requests_to(RECOVERED),
                ElementsAre(
                    takes_over ? R"({"id":12,"result":1,"resultReason":"success"})"
                               : R"({"id":12,"result":0,"resultReason":"Local restore failed."})"));
            EXPECT_TRUE(requests_to(INITED).empty() && !fault_replace_is_restoring());
            EXPECT_EQ(fault_replace_last_stat_set(), !takes_over);
        });
    }
    recover();
    life([&] {
        ASSERT_TRUE(wait_restart());
        // The backup has 0x1000, and the radio's take-over adds 0x1000000. The other 0x9000000
        // must come from the restore; one more take-over would give 0xB001000.
        EXPECT_EQ(world()->network.network_fc, 0xA001000U) << "far ahead, but once";
    });
}

TEST_F(Restore, GivesTheRadioAnotherAddress) {
    start();
    // Nobody has yet told the gateway how to read or set the address, so the request is refused.
    EXPECT_EQ(cloud_sends("gateway_replace_mac", R"("id":1)"), -1);
    std::string mac = "00000000000000ab";
    fault_replace_reg_zigbee_cb([&] { return mac; },
                                [&](std::string_view wanted) {
                                    // This radio obeys for one address only. A request for ...EF
                                    // changes nothing, and the gateway has to find that out by
                                    // reading the address again.
                                    if (wanted.ends_with("CD")) mac = "00000000000000cd";
                                });
    EXPECT_EQ(cloud_sends("gateway_replace_mac", R"("id":"1")"), -2);
    // The restarts add up over the rows. A bad address and the present one in capitals cause none;
    // the failed attempt and the successful one cause one each.
    const struct {
        const char* message;
        const char* report;
        int restarts;
    } cases[] = {
        {"00000000000000xy", R"(0,"beforeReplaceMac":null,"resultReason":"Input parm is invalid.")",
         0},
        {"00000000000000AB", R"(0,"beforeReplaceMac":null,"resultReason":"Replace MAC is same.")",
         0},
        {"00000000000000EF", R"(0,"beforeReplaceMac":null,"resultReason":"Replace failed.")", 1},
        {"00000000000000CD", R"(1,"beforeReplaceMac":"00000000000000ab","resultReason":"success")",
         2},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(
            cloud_sends("gateway_replace_mac", R"("id":1,"message":)" + json_quoted(c.message)), 0);
        settle_backup_lane();
        EXPECT_EQ(requests_to("rori.device.transfer.replace.mac.result.report").back(),
                  R"({"id":1,"result":)" + std::string(c.report) + '}');
        EXPECT_EQ(world()->restarts, c.restarts);
    }
}

TEST_F(Restore, AsksEveryHandlerAndTakesFive) {
    start();
    std::atomic<int> asked = 0;
    const auto refuse = [&](const BACKUP_S&, int& code) { return ++asked, code = 42, -1; };
    // Four fit beside what start() has registered, and the next one gets -1.
    for (const int ret : {0, 0, 0, 0, -1})
        EXPECT_EQ(rori_gw_fault_replace_handler_reg({.gw_flt_rpl_restore_notify_cb = refuse}), ret);
    stage_1();
    // The first refusal does not stop the round: the four are asked, and the cloud gets one report
    // with their code.
    EXPECT_EQ(asked, 4);
    EXPECT_THAT(requests_to(INITED), ElementsAre(refusal(42)));
}

TEST_F(Restore, SurvivesSpoiltInput) {
    const FILES own = files();
    const auto is_installed = [&](Mutator& mutate) {
        // Each round starts from the gateway's first folder, whatever the round before has left.
        for (const auto& entry : std::filesystem::directory_iterator(dir_.path()))
            std::filesystem::remove_all(entry);
        for (const auto& [name, bytes] : own) put_file(dir_ / name, bytes);
        ARCHIVE archive = other_home();
        std::string& bytes = archive[mutate.below(archive.size())].bytes;
        bytes = mutate.json(bytes);

        life([&] { stage_1(archive); });
        // The download is there only if the first stage accepted the spoilt file. If it did not,
        // the home must be untouched; if it did, the two runs that follow must get as far as a
        // report.
        if (!files().contains("gw_fr_download")) {
            EXPECT_EQ(files(), own);
            return false;
        }
        life([&] { stage_2(); });
        life([] { EXPECT_TRUE(reports(1)); });
        return true;
    };
    fuzz(is_installed, 3);
}

}  // namespace
