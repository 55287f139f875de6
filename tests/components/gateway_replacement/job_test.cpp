// The jobs that replace a device: on one gateway, on A, and on B.
#include "gateway_replacement/archive/device_entries.h"
#include "gateway_replacement/device/job_groups.h"
#include "group_scene/group_scene.h"
#include "rori_z3/needs/replacement.h"
#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"
#include "subdev/mesh/subdev_sigmesh.h"
#include "subdev/subdev_api.h"
#include "svc_devos/rori_devos_reset.h"
#include "tal_zigbee_host_slabs/files/table_files.h"
#include "tal_zigbee_host_slabs/files/table_text.h"
#include "tests/components/gateway_replacement/replacement_world.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// job_step() puts "d_" before the event, so SAME + "save_local_data" goes out as
// "d_zigbee_same_gateway_save_local_data".
const std::string SAME = "zigbee_same_gateway_", DIFF = "zigbee_diff_gateway_";
// Four minutes. The tests move the stopped clock by this much to make an unfinished job give up
// and undo what it did.
constexpr int64_t TIMEOUT_MS = 240'000;

int state() {
    return dev_rpl_stat().get();
}

// Of what was posted without a message, too.
void settle(int job_id = 7) {
    // An unknown event takes the same way as a real step, so once job_step() returns, what was
    // posted before it has ended. It brings a report of its own, which the next line drops so that
    // last_result() still finds the one before; that pop_back() needs the report to have come.
    job_step("nothing", job_id);
    world()->requests[STEP_DONE].pop_back();
}

// Goes over the event bus and not through job_step(), so nothing here waits for its effect. The
// callers run settle() before they look at the state.
void notice_of_mesh_job(int id) {
    TOPO_UPDATE_DATA_S notice = {
        "0008", R"({"type":"meshSubDevTransfer","jobId":)" + std::to_string(id) + '}'};
    (void)ty_publish_event(TOPO_UPDATE_NOTIFY, &notice);
}

class Job : public Replacement {
protected:
    // Brings B onto the other home's network in two runs. The first takes the backup and restarts
    // without a report; the second reports "0" after a second and restarts as well. What follows
    // needs a run of its own.
    void lend_network() {
        life([] {
            world()->download = sealed(other_home());
            job_step(DIFF + "save_gw_config");
            EXPECT_EQ(last_result(), "-");
            EXPECT_EQ(world()->restarts, 1);
        });
        life([] {
            clock_pass(1000);
            // The count begins at 0 in each run, so this 1 is a second restart and not the one
            // seen above.
            ASSERT_TRUE(eventually([] { return world()->restarts == 1; }));
            EXPECT_THAT(
                requests_to(STEP_DONE),
                ElementsAre(R"({"jobId":"7","event":"d_zigbee_diff_gateway_save_gw_config",)"
                            R"("eventResult":"0"})"));
            EXPECT_EQ(world()->network.pan_id, OTHER_PAN);
        });
    }

    void expect_own_home(const FILES& own) {
        // The device table is read under the name that the host uses now, not under a fixed one.
        // Of the network only the PAN is compared: a take-over raises the frame counter by
        // 0x1000000 and saves the file, so its text need not be the old one.
        life([&] {
            EXPECT_EQ(state(), DEV_RPL_STAT_NORMAL);
            EXPECT_EQ(world()->network.pan_id, OWN_PAN);
            FILES now = files();
            EXPECT_EQ(file_text(rori_gw_host_get_dev_file_name()), own.at("devices1.txt"));
            EXPECT_EQ(now["iaszone.txt"], own.at("iaszone.txt"));
            EXPECT_FALSE(now.contains("backup.tar") || now.contains("gw_fr.tar"));
        });
    }

    // The file that B would upload for one device: two endpoints of it, and a zone table that also
    // holds LOCK. LOCK is there as a stranger; A must take over the zone of the new device alone.
    std::string prepared_lamp(const std::string& id = NEW_LAMP) {
        ARCHIVE archive;
        EXPECT_EQ(
            __create_file_new_dev_info(
                {id, {table_entry(id), table_entry(id, 2)}, {}, LAMP_UDDD, 0, "1.0", false, "p"},
                archive),
            0);
        const std::string zones =
            zone_table_text(std::vector{zone_entry(LOCK, 1), zone_entry(id, 2)});
        return sealed(with(archive, "iaszone.txt", zones), std::nullopt);
    }
};

TEST_F(Job, StepsAgainstStatesAndIds) {
    start();
    // The rows run in this order within one process. Before each one the state is forced and the
    // restart count cleared; whatever else a row leaves behind is still there for the next. An
    // empty download makes save_gw_config end with "6".
    const struct {
        int state;
        std::string event;
        int job_id;
        const char* more;
        const char* result;
        int state_after;
        // Compared with a count, so true asks for exactly one restart and false for none.
        bool restarts = false;
    } cases[] = {
        {0, SAME + "save_local_data", 7, "", "0", 1},
        {1, SAME + "save_local_data", 6, "", "2", 1},
        {1, SAME + "save_jupiter_data", 7, "", "0", 1},
        {1, SAME + "unknown", 7, "", "3", 1},
        {1, SAME + "transfer_success", 7, "", "-", 0, true},
        {1, SAME + "transfer_fail", 7, "", "-", 0},
        {1, DIFF + "transfer_success", 7, "", "-", 0, true},
        {0, DIFF + "transfer_success", 7, "", "-", 0},
        {0, SAME + "save_local_data", 7, R"("newSubDevMac":"a003",)", "3", 0},
        {0, SAME + "save_local_data", 7, R"("message":{"action":2,"groupIds":"1"},)", "1", 1},
        {0, SAME + "save_local_data", 7, R"("message":{"action":0,"groupIds":1},)", "1", 1},
        {0, SAME + "save_local_data", 7, R"("message":{},)", "0", 1},
        {0, DIFF + "save_gw_config", 7, R"("existFaultSubDevGwId":1,)", "3", 0},
        {0, DIFF + "save_gw_config", 7, "", "6", 2},
        {2, DIFF + "save_gw_config", 7, "", "6", 2},
        {2, DIFF + "sub_device_bind", 7, "", "8", 2},
        {4, DIFF + "save_gw_config", 7, "", "8", 4},
        {4, SAME + "save_local_data", 7, "", "8", 4},
        {5, "mesh_diff_gateway_save_local_data", 7, "", "8", 5},
        {5, DIFF + "report_sub_device_config", 7, "", "8", 5},
        {4, DIFF + "report_sub_device_config", 7, "", "1", 5},
        {4, DIFF + "save_local_data", 7, "", "1", 4},
        {2, DIFF + "transfer_fail", 7, "", "-", 0},
        {0, "mesh_same_gateway_save_local_data", 7, "", "0", 6},
        {6, "mesh_diff_gateway_transfer_success", 7, "", "-", 0, true},
        {0, "mesh_diff_gateway_save_local_data", 7, "", "0", 7},
        {7, "mesh_diff_gateway_transfer_success", 7, "", "-", 0},
        {1, "mesh_diff_gateway_jupiter_data_update_success", 8, "", "0", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.event + " in " + std::to_string(c.state) + ' ' + c.more);
        ASSERT_EQ(dev_rpl_stat().set(c.state), 0);
        world()->restarts = 0;
        job_step(c.event, c.job_id, c.more);
        // Also empties the list of reports, so a row that expects "-" cannot see the report of the
        // row before.
        EXPECT_EQ(last_result(), c.result);
        EXPECT_EQ(state(), c.state_after);
        EXPECT_EQ(world()->restarts, c.restarts);
    }
    EXPECT_FALSE(files().contains("backup.tar"));

    // Without an event the message is refused with -8 and still reported, as job "0" with an empty
    // event and result "3". The notice of job 9 moves the state but adds no report, so that one is
    // alone in the list once settle() has dropped its own.
    EXPECT_EQ(cloud_sends("mesh_same_gateway", R"("jobId":"7")"), -8);
    notice_of_mesh_job(9);
    settle(9);
    EXPECT_THAT(requests_to(STEP_DONE),
                ElementsAre(R"({"jobId":"0","event":"","eventResult":"3"})"));
    EXPECT_EQ(state(), DEV_RPL_STAT_MESH_A);
}

TEST_F(Job, AReportHasFiveTries) {
    start();
    // With 4 failures the fifth try gets through; with 9 the fifth fails too and no sixth follows.
    // A failed request is recorded like a good one, so both rounds count 5.
    for (const int failures : {4, 9}) {
        world()->requests.clear();
        world()->failures[STEP_DONE] = failures;
        const int64_t begin_ms = plat_now_ms();
        job_step(SAME + "save_jupiter_data");
        EXPECT_EQ(requests_to(STEP_DONE).size(), 5U);
        // The clock moves only when somebody sleeps, so this is the sum of the pauses between the
        // tries. It is the same after a fifth failure: nobody waits after the last try.
        EXPECT_EQ(plat_now_ms() - begin_ms, 40'000);
    }
}

TEST_F(Job, MovesGroupsAndTakesBackWhatItHasAdded) {
    life([] {
        // The lamp is in group 3 before the job. Taking the job back must tell this membership
        // from the one in 10001 that the job adds.
        ASSERT_EQ(group_add_store("3", false, NEW_LAMP), 0);
        world()->failing_group = "4";
        job_step(SAME + "save_local_data", 7,
                 R"("message":{"action":0,"groupIds":"10001,3,4,5"},)");
        EXPECT_EQ(last_result(), "1");
        // Group 4 fails and ends the step, so 5 is not tried. What was added before the failure
        // stays for now; it is taken back after the timeout, here even in another run.
        EXPECT_THAT(world()->group_calls,
                    ElementsAre("add by index a003 10001", "add a003 3", "add a003 4"));
        EXPECT_THAT(members_of(10001), ElementsAre(NEW_LAMP));
    });
    life([] {
        clock_pass(TIMEOUT_MS);
        ASSERT_TRUE(eventually([] { return state() == DEV_RPL_STAT_NORMAL; }));
        EXPECT_THAT(members_of(10001), IsEmpty());
        EXPECT_THAT(members_of(3), ElementsAre(NEW_LAMP)) << "it was there before the job";

        job_step(SAME + "save_local_data", 8, R"("message":{"action":1,"groupIds":"10001,3"},)");
        // These two are the whole list of this run, so the removal from 10001 above went without a
        // call to the radio. The job asks for 10001 again although the lamp has already left it.
        EXPECT_THAT(world()->group_calls, ElementsAre("del by index a003 10001", "del a003 3"));
        EXPECT_THAT(members_of(3), IsEmpty());

        job_step(SAME + "save_local_data", 9, R"("message":{"action":0,"groupIds":"10001"},)");
        EXPECT_TRUE(job_groups_are_pending());
        // The groups of job 9 are still waiting for its end; a factory reset must drop them at
        // once.
        reset_tell(GW_RESET_LOCAL_FACTORY);
        EXPECT_FALSE(job_groups_are_pending()) << "the next home may have a group of that number";
    });
}

TEST_F(Job, AMergesTheNewDeviceIntoWhatItHasByThen) {
    // A begins without a zone table, so the one found at the end must have been made by the merge.
    std::filesystem::remove(dir_ / "iaszone.txt");
    life([&] {
        // The job names NEW_LAMP, but the file describes LAMP: refused with "4".
        world()->download = prepared_lamp(LAMP);
        job_step(DIFF + "sub_device_bind");
        EXPECT_EQ(last_result(), "4") << "another device";

        world()->download = prepared_lamp();
        job_step(DIFF + "sub_device_bind");
        // A failed transfer drops the file and leaves no membership, and the same job can then
        // bind again.
        job_step(DIFF + "transfer_fail");
        EXPECT_FALSE(files().contains("dev_fr.tar"));
        EXPECT_THAT(members_of(3), IsEmpty());

        // A step that the cloud repeats has the same result and must not spoil the first one's
        // work.
        for (int repeated = 0; repeated < 2; ++repeated) {
            job_step(DIFF + "sub_device_bind");
            settle();
            EXPECT_EQ(last_result(), "0");
        }
        // The table changes between the bind and the end of the job. LAMP has to survive, while
        // the stale entry of NEW_LAMP with endpoint 9 gives way to the prepared endpoints 1 and 2.
        const std::vector joined_meanwhile = {table_entry(NEW_LAMP, 9), table_entry(LAMP)};
        ASSERT_EQ(rori_gw_host_device_table_save_cb(joined_meanwhile), 0);
        job_step(DIFF + "transfer_success");
        EXPECT_THAT(world()->group_calls, IsEmpty()) << "B has told the device";
    });
    life([&] {
        EXPECT_EQ(file_text(rori_gw_host_get_dev_file_name()),
                  device_table_text(std::vector{table_entry(LAMP), table_entry(NEW_LAMP),
                                                table_entry(NEW_LAMP, 2)}));
        EXPECT_EQ(files()["iaszone.txt"], zone_table_text(std::vector{zone_entry(NEW_LAMP, 2)}));
        EXPECT_THAT(members_of(10001), ElementsAre(NEW_LAMP));
        EXPECT_FALSE(files().contains("dev_fr.tar"));
    });
}

TEST_F(Job, BPreparesADeviceAndGoesBack) {
    const FILES own = files();
    lend_network();
    life([&] {
        EXPECT_EQ(files()["iaszone.txt"], *archive_find(other_home(), "iaszone.txt"));
        // Forty minutes, ten times the timeout: in this state B waits on and keeps the lent
        // network. The notice of another job must not move it either.
        clock_pass(10 * TIMEOUT_MS);
        notice_of_mesh_job(9);
        settle();
        ASSERT_EQ(state(), DEV_RPL_STAT_WAIT_B);
        EXPECT_FALSE(dev_replace_is_idle());

        // Plays the pairing: the lamp gets into the host's table and into the registry, from which
        // the next step makes the file for A.
        ASSERT_EQ(rori_gw_host_device_table_save_cb(std::vector{table_entry(NEW_LAMP)}), 0);
        add_device(NEW_LAMP);
        job_step(DIFF + "report_sub_device_config");
        EXPECT_EQ(last_result(), "0");
        EXPECT_THAT(requests_to(PLACE),
                    ElementsAre(R"({"devId":"v3","fileName":"dev_fr.tar.gz",)"
                                R"("contentType":"application/txt","storageType":-1})"));
        // The 9 is there to be overwritten: finding 0 afterwards shows that opening the file has
        // set the version.
        BACKUP_S pushed = {{}, 9};
        ASSERT_EQ(backup_file_open(world()->puts.at(0), KEY, pushed), BACKUP_OPEN_E::opened);
        EXPECT_EQ(pushed.app_ver, 0);
        EXPECT_EQ(__read_file_new_dev_info(pushed.archive)->pid, "homelight0000001");

        job_step(DIFF + "save_local_data");
        settle();
        EXPECT_EQ(last_result(), "0");
        // One call for 10001 and one for 3. B tells the device its groups but keeps neither the
        // membership nor the device.
        EXPECT_EQ(world()->group_calls.size(), 2U);
        EXPECT_TRUE(members_of(3).empty() && !rori_iot_get_dev_if(NEW_LAMP));
    });
    life([&] {
        EXPECT_TRUE(dev_replace_is_new_dev(NEW_LAMP)) << "or it would be sent away";
        // The radio does not take the old network back at first. The step reports "1" and the
        // state stays B, so that the timeout can try again.
        world()->takes_over = false;
        job_step(DIFF + "transfer_success");
        EXPECT_EQ(last_result(), "1");
        EXPECT_EQ(state(), DEV_RPL_STAT_B);
        world()->takes_over = true;
        clock_pass(TIMEOUT_MS);
        EXPECT_TRUE(eventually([] { return world()->restarts == 1; }));
    });
    expect_own_home(own);
}

TEST_F(Job, BGoesBackForANewerJobAndAfterAnUnactivation) {
    const FILES own = files();
    lend_network();
    life([] {
        // Job 8 arrives while B still holds the network lent for job 7. It is refused with "1",
        // and B restarts to go home first.
        job_step(SAME + "save_local_data", 8);
        EXPECT_EQ(last_result(), "1");
        EXPECT_EQ(world()->restarts, 1);
    });
    expect_own_home(own);

    lend_network();
    // After this reset the way back must still be there: the next run goes home at its timeout.
    life([] { reset_tell(GW_RESET_REMOTE_UNACTIVE); });
    life([] {
        clock_pass(TIMEOUT_MS);
        EXPECT_TRUE(eventually([] { return world()->restarts == 1; }));
    });
    expect_own_home(own);
}

TEST_F(Job, BForgetsItAtAFactoryResetAndRefusesItWithoutAWayBack) {
    lend_network();
    life([&] {
        reset_tell(GW_RESET_LOCAL_FACTORY);
        EXPECT_TRUE(state() == DEV_RPL_STAT_NORMAL && !files().contains("backup.tar"));

        // An emptied flag means that B has no network to come back to. The run has no download
        // either, which alone would give "6"; the "1" shows that B's own network is looked at
        // first.
        put_file(dir_ / "zigbee_net_valid_flag", "");
        job_step(DIFF + "save_gw_config");
        EXPECT_EQ(last_result(), "1");
        EXPECT_EQ(state(), DEV_RPL_STAT_NORMAL);
    });
}

}  // namespace
