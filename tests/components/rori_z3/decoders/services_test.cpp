// What lies among the decoders and decodes no frame: signs of life, the group file,
// and the sync to subscribers.
#include <pthread.h>

#include "components/rori_z3/decoders/decoder_world.h"
#include "group_scene/group_scene.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/command/status_query.h"
#include "rori_z3/frames/online.h"
#include "rori_z3/frames/subscriber_sync.h"
#include "rori_z3/groups/group_file.h"
#include "rori_z3/join/join.h"
#include "runtime/uni_codec.h"
#include "smart_frame/dp_report.h"
#include "storage/store_file.h"
#include "subdev/mirror/subdev_dp_subscribe.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

namespace {

using testing::ElementsAre;
using TEXT = std::string_view;

// Runs the online handling, the group file and the subscriber sync, and answers their outward
// calls with the functions at the end. Those functions read the three variables here and
// `decoder_world`, so a test sets its situation there first. What comes back is seen as noted
// calls, frames in `world_.sent`, or the text of the file. Work may be posted and timed, so the
// `Online` tests move the test clock, settle and only then read the calls.
bool stores_versions = true;
std::vector<uint16_t> local_groups;
constexpr uint16_t UNDELETABLE = 13;
std::vector<DP_SUBSCRIBER_S> subscribers;

class Online : public Decoders {
protected:
    // `number` must stay within 0 to 89, so that the two digits added to the 14 give an id of 16:
    // 0 gives a001000000000010.
    std::string add(int number, uint32_t uddd) {
        const std::string id = "a0010000000000" + std::to_string(10 + number);
        world_.devices[id] = {.id = id, .sw_ver = "1.0.5", .uddd = uddd};
        return id;
    }
    // Only the address is filled in, so a test names just the flags that matter to it. The id must
    // parse, as the result is used unchecked.
    TEXTS refresh(const std::string& id, TY_APS_FRAME_S frame = {}) {
        frame.eui64 = *z3_eui64_parse(id);
        rori_z3_dev_online_fresh_handle(frame, false);
        return after_ms(1);
    }
    // Gives just the calls of this span, since `calls` starts afresh each time. Without the
    // settling, a posted query could slip into the next span.
    TEXTS after_ms(int ms) {
        clock_pass(ms);
        settle();
        return calls();
    }
};

TEST_F(Online, AsksThoseThatNeedIt) {
    const std::string plain = add(0, 0x0200), light_link = add(1, ZLL);
    // An id that is not in the registry is not even noted as heard.
    EXPECT_THAT(refresh("a001000000000099"), ElementsAre());
    EXPECT_THAT(refresh(plain), ElementsAre("heard"));
    EXPECT_THAT(refresh(plain, {.routeRefresh = true}), ElementsAre("heard", "query " + plain));
    EXPECT_THAT(refresh(light_link), ElementsAre("heard"));
    // A light link device is asked without a route refresh, but not yet in the first millisecond.
    EXPECT_THAT(after_ms(1000), ElementsAre("query " + light_link));
}

TEST_F(Online, PacesTheQueriesAndAsksEachDeviceOnce) {
    TEXTS ids;
    for (int i = 0; i < 20; ++i) ids.push_back(add(i, 0x0200));
    for (int round = 0; round < 2; ++round)
        for (const std::string& id : ids) rori_z3_dev_heart_query_add(id);
    // It is erased while it waits, so the queue has to cope with an id that no longer exists.
    world_.devices.erase(ids[1]);

    EXPECT_THAT(after_ms(1), ElementsAre("query " + ids[0]));
    EXPECT_THAT(after_ms(2999), ElementsAre());
    // The queries come at 1 ms, then at 3001 ms, and from there 1000 ms apart, so that of
    // `ids[19]` comes at 20001 ms.
    for (const std::string& id : std::span(ids).subspan(2)) {
        EXPECT_THAT(after_ms(1), ElementsAre("query " + id));
        EXPECT_THAT(after_ms(999), ElementsAre());
    }
    // The second round has added nothing, yet a device that was asked can be queued again.
    EXPECT_THAT(after_ms(5000), ElementsAre());
    rori_z3_dev_heart_query_add(ids[0]);
    EXPECT_THAT(after_ms(1), ElementsAre("query " + ids[0]));
}

TEST_F(Online, ReadsTheNamesAgainOnlyForAVersionThatWasStored) {
    const TY_APS_FRAME_S with_version = {.cmdId = Z3_CMD_ID_VALUE, .sendMode = 0x46};
    const std::string id = add(0, 0x03000200), unversioned = add(1, 0x0200);
    refresh(unversioned, with_version);
    EXPECT_EQ(world_.devices[unversioned].sw_ver, "1.0.5");
    // The update still returns 0, so only the stored version can tell that nothing was kept.
    stores_versions = false;
    refresh(id, with_version);
    EXPECT_EQ(world_.sent.size(), 0U);

    stores_versions = true;
    refresh(id, with_version);
    // The second frame finds 1.0.6 already stored and must not cause another read.
    refresh(id, with_version);
    EXPECT_EQ(world_.devices[id].sw_ver, "1.0.6");
    ASSERT_EQ(world_.sent.size(), 1U);
    // Attribute ids, low byte first: 0x0004, 0x0000, 0x0001, 0x0005, 0x0007 and 0xFFFE.
    EXPECT_EQ(uni_hex_to_ascs(world_.sent[0].data), "04000000010005000700FEFF");
    EXPECT_EQ(world_.sent[0].dstEp, 0xFF);
    EXPECT_TRUE(world_.sent[0].noApsRetry);
}

// What has only found the network again still wants the "off" that it has missed.
TEST_F(Online, KnowsWhoWasPoweredOn) {
    const std::string plug = add(0, 0x0200), valve = add(1, 0x01000200);
    for (const std::string& id : {plug, valve}) {
        give_schema({{1, "bool"}}, id);
        // With `true` as the second argument a restart leaves `powered_ms` at 0, even for the
        // plug.
        rori_z3_dev_online_fresh_handle({.eui64 = *z3_eui64_parse(id), .restarted = true}, true);
        EXPECT_EQ(get_dev_cntl(id)->powered_ms, 0);
        refresh(id, {.restarted = true, .routeRefresh = true});
        EXPECT_EQ(get_dev_cntl(id)->powered_ms != 0, id == plug);
    }
}

class GroupFile : public Decoders {
protected:
    GroupFile() {
        const JSON_PTR config(cJSON_CreateObject());
        cJSON_AddStringToObject(config.get(), "storage_path", dir_.path().c_str());
        rori_set_config(config.get());
    }
    // Takes the frames out of `world_.sent`, so each call covers what came since the last. Cluster
    // 4 with command 3 is the removal of a group, whose id leads the payload.
    std::vector<int> broadcasts() {
        std::vector<int> groups;
        for (const TY_APS_FRAME_S& frame : std::exchange(world_.sent, {})) {
            EXPECT_TRUE(frame.clusterId == 4 && frame.cmdId == 3 && frame.dstEp == 0xFF);
            groups.push_back(ByteReader(frame.data).le16());
        }
        return groups;
    }

    // Must stay declared before `path_`, which is built from it.
    TempDir dir_;
    const std::string path_ = dir_ / "grpIds.txt";
};

TEST_F(GroupFile, ShrinksByMembershipsAndGoesAtAReset) {
    bool found = true;
    EXPECT_EQ(rori_z3_grp_file_find("aa", 10, found), 0);
    EXPECT_FALSE(found);
    EXPECT_EQ(rori_z3_grp_file_del_dev("aa", 10), 0);
    EXPECT_FALSE(std::filesystem::exists(path_));

    // `aa_100` begins like `aa_10` and must survive its removal. The entry after the line break is
    // not found, and is gone after the first rewrite.
    put_file(path_, "aa_10,aa_100,bb_10,\ncc_10,");
    EXPECT_TRUE(rori_z3_grp_file_find("aa", 10, found) == 0 && found);
    EXPECT_TRUE(rori_z3_grp_file_find("cc", 10, found) == 0 && !found);
    EXPECT_EQ(rori_z3_grp_file_del_dev("aa", 10), 0);
    EXPECT_EQ(file_text(path_), "aa_100,bb_10,");
    EXPECT_EQ(__gw_grpid_delete_by_devid("", false), -2);
    EXPECT_EQ(__gw_grpid_delete_by_devid("aa", false), 0);
    EXPECT_EQ(file_text(path_), "bb_10,");
    EXPECT_THAT(broadcasts(), ElementsAre());

    EXPECT_EQ(rori_z3_reset_files_clear(), 0);
    EXPECT_FALSE(std::filesystem::exists(path_));
}

TEST_F(GroupFile, EndsTheGroupsOfARemoteAndNoOthers) {
    // 99999 does not fit the 16 bits of a group id and is not broadcast. 7 stands in both lists
    // but is sent once.
    put_file(path_, "aa_1001,bb_1001,aa_7,aa_99999,aa_1002,");
    local_groups = {7, 20000, 65530, UNDELETABLE};
    EXPECT_EQ(__gw_grpid_delete_by_devid("aa", true), 0);
    EXPECT_EQ(file_text(path_), "bb_1001,");
    EXPECT_THAT(broadcasts(),
                ElementsAre(1001, 1002, 7, 20000, 20001, 20009, 65530, 65531, UNDELETABLE));
}

TEST_F(GroupFile, IsOldOrNewWhateverStepFails) {
    int failures = 0;
    // Fails the first store operation, then the second and so on, until a run needs fewer
    // operations than `step` and the fault no longer strikes.
    for (int step = 1;; ++step) {
        put_file(path_, "aa_10,bb_10,");
        store_fault_set(step, STORE_FAULT_E::fail);
        const int ret = __gw_grpid_delete_by_devid("aa", true);
        EXPECT_EQ(file_text(path_), ret == 0 ? "bb_10," : "aa_10,bb_10,") << step;
        // A failed run must send nothing, or members would leave groups that the file still lists.
        EXPECT_EQ(broadcasts().size(), ret == 0 ? 1U : 0U);
        failures += ret == -1;
        if (store_fault_count() < step) break;
    }
    // Guards against a loop that ends at once without having met a fault.
    EXPECT_GE(failures, 3);
}

using Subscribers = Decoders;

TEST_F(Subscribers, GetWhatTheyDoNotHaveYet) {
    world_.devices[DEVICE].uddd = STD | 0x0203;
    give_schema({{1, "bool"}, {2, "bool"}, {3, "bool"}, {4, "value"}, {5, "raw"}});
    const OBJ_DP_S known[] = {dp_make(1, PROP_BOOL, 0), dp_make(2, PROP_BOOL, 1)};
    ASSERT_EQ(dev_report_dp_json_async(DEVICE, known), 0);
    // DP 1 is already off, 4 and 5 are no bools and 6 is not in the schema. That leaves 3, which
    // has no value yet, and 2, which is on, in the order of this list.
    for (uint8_t dpid = 6; dpid >= 1; --dpid) subscribers.push_back({DEVICE, dpid});

    const OBJ_DP_S reported[] = {dp_make(8, PROP_BOOL, 1), dp_make(9, PROP_BOOL, 0)};
    rori_z3_dp_sync_to_subscriber("a001000000000002", reported);
    std::vector<int> switched_off;
    for (const TY_APS_FRAME_S& frame : world_.sent)
        switched_off.push_back(frame.cmdId == 0 ? frame.dstEp : -1);
    EXPECT_THAT(switched_off, ElementsAre(3, 2));

    // The DP ids differ, so only type and value can count.
    EXPECT_TRUE(rori_z3_dp_value_equal(dp_make_text(1, "a"), dp_make_text(2, "a")));
    EXPECT_FALSE(rori_z3_dp_value_equal(dp_make_text(1, "a"), dp_make_text(2, "b")));
}

}  // namespace

// True for an id that is registered, despite the name.
bool rori_z3_dev_del_unknown(TEXT id, bool, bool) {
    return decoder_world.devices.contains(id);
}

int rori_iot_fresh_dev_hb(TEXT) {
    note("heard");
    return 0;
}

// Also checks that the query runs on the worker thread and not on that of the caller.
int rori_Z3_GetDevStatusPro_process(TEXT id, uint32_t) {
    char thread[16] = "";
    pthread_getname_np(pthread_self(), thread, sizeof thread);
    EXPECT_STREQ(thread, "z3_work");
    note("query " + std::string(id));
    return 0;
}

// During a restore it stores nothing, and gives 0.
int rori_iot_gw_subdev_update_versions_ex(TEXT id, TEXT version, std::span<const SUBDEV_ATTR_S>,
                                          bool, int) {
    if (stores_versions) decoder_world.devices.find(id)->second.sw_ver = version;
    return 0;
}

// Past the end it still returns 0 and leaves `group_id` alone, so the caller has to notice the end
// by the id.
int rori_iot_get_group_scene_by_dev(uint16_t& group_id, uint16_t&, size_t index, TEXT) {
    if (index < local_groups.size()) group_id = local_groups[index];
    return 0;
}

int rori_iot_group_del(uint16_t group_id) {
    return group_id != UNDELETABLE && std::erase(local_groups, group_id) ? 0 : -1;
}

// Only DP 9 has subscribers, so the report of DP 8 must send nothing.
int gw_subdev_dp_subscribe_get(TEXT, uint8_t dpid, std::vector<DP_SUBSCRIBER_S>& list) {
    if (dpid == 9) list = subscribers;
    return 0;
}

std::shared_ptr<DP_CNTL_S> rori_iot_ext_get_dp_cntl(TEXT id, uint8_t dpid) {
    return get_dev_dp_cntl(id, dpid);
}
