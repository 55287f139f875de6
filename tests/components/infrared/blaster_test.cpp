// The blasters' service on a hand-set clock, with the real stores. The test plays the
// cloud and the Zigbee side.
#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <map>
#include <mutex>

#include "eventually.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "gw_cntl/rori_iot_config.h"
#include "infrared/blaster/gw_svc_ir.h"
#include "infrared/blaster/ir_remotes.h"
#include "infrared/blaster/ir_storage.h"
#include "infrared/ir_control_dp.h"
#include "network_link/network_link.h"
#include "one_life.h"
#include "rori_z3/host_link.h"
#include "rori_z3/needs/block_transfer.h"
#include "rori_z3/network/start.h"
#include "rori_z3/network_state.h"
#include "runtime/bytes.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "svc_gw_base/needs.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/mqc_app.h"
#include "temp_dir.h"
#include "test_clock.h"
#include "zigbee_svc/devices/rori_z3_packet.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using TEXT = std::string_view;
using TEXTS = std::vector<std::string>;

// The only id that rori_iot_get_dev_if describes with uddd set. LAMP is known too, but without it,
// and serves to show that the service leaves other devices alone.
const std::string BLASTER = "00000000000000b1";
const std::string LAMP = "00000000000000a1";

// One file on its way to the blaster. The text is read when the sending begins, as the service
// removes its files later; end reports the result in the name of the transfer.
struct TRANSFER_S {
    int command = 0;
    std::string file;
    std::function<void(int result)> end;
};

// Never destroyed: the service's threads outlive the test.
struct WORLD_S {
    // Atomic because the test changes these while the service's threads read them, without taking
    // mtx.
    std::atomic<int> net = NET_CLOUD;
    std::atomic<bool> is_online = true;
    std::atomic<int> code_size = 3;
    // While one of the first two is set, the cloud's answer of that kind is held back; is_held
    // tells the test that a request has arrived there.
    std::atomic<bool> holds_topology = false, holds_keys = false, is_held = false;

    std::mutex mtx;  // guards everything below
    std::map<std::string, MQC_REQUEST_CB, std::less<>> requests;
    std::string topology;  // empty: that request fails
    TEXTS heads;           // for whom one was asked
    TEXTS frames, replies;
    // The index is the packet id, so entries stay in the list. transfers_taken marks how far
    // next_transfer has come.
    std::vector<TRANSFER_S> transfers;
    size_t transfers_taken = 0;
}& world = *new WORLD_S;

template <class T>
T take(T WORLD_S::*what) {
    // Emptied in the same step as it is read, so that the next check sees only what is new.
    const std::lock_guard lock(world.mtx);
    return std::exchange(world.*what, {});
}

// On the service's thread, after all that was posted.
template <class JOB>
auto in_service(JOB job) {
    // A packaged_task can't be copied, but a shared pointer to it can, so the posted job stays
    // copyable. get() waits for the service's thread; calling this from that thread, or while
    // holding world.mtx that a job needs, would block for ever.
    const auto task = std::make_shared<std::packaged_task<decltype(job())()>>(job);
    EXPECT_EQ(ir_service_post([task] { (*task)(); }), 0);
    return task->get_future().get();
}

int state_of(const std::string& id) {
    // 0 stands for a remote that doesn't exist. With an empty id the call serves only to wait
    // until the service has done all that was posted before.
    return in_service(
        [&] { return ir_remote_find(BLASTER, id) ? int(ir_remote_find(BLASTER, id)->state) : 0; });
}

bool comes_to(const std::string& id, int state) {
    return clock_pass_until([&] { return state_of(id) == state; }, 500);
}

void pass(int seconds) {
    // Second by second, and after each the service catches up, so work that one second starts is
    // posted before the next begins.
    for (int i = 0; i < seconds; i++) clock_pass(1000), state_of("");
}

int request(const std::string& name, const std::string& members,
            const std::string& dev_id = BLASTER) {
    // The handler is copied and the lock released before the call, because a reply made within it
    // takes the same mutex.
    std::unique_lock lock(world.mtx);
    const MQC_REQUEST_CB handler = world.requests.at(name);
    lock.unlock();
    const int ret = handler(
        JSON_PTR(cJSON_Parse((R"({"dev_id":")" + dev_id + "\"," + members + '}').c_str())).get());
    // Waits for what the handler has posted, so that the caller can check the results at once.
    state_of("");
    return ret;
}

int add(const std::string& id) {
    return request("ir_control", R"("operate":1,"lang":"en","vir_dev":[{"id":")" + id +
                                     R"(","name":"My \"TV\""}])");
}
int erase(const std::string& id) {
    return request("ir_control", R"("operate":2,"vir_dev_id":[")" + id + "\"]");
}
int copy_keys(const std::string& id, const std::string& members) {
    return request("ir_code_copy", R"("vir_dev_id":")" + id + R"(","lang":"en",)" + members);
}

TRANSFER_S next_transfer() {
    TRANSFER_S found;
    EXPECT_TRUE(clock_pass_until(
        [&] {
            // Must come before the lock: the service may need world.mtx to finish its work. Each
            // transfer is handed out once, in the order of sending; after a time-out the result
            // has an empty end.
            state_of("");
            const std::lock_guard lock(world.mtx);
            if (world.transfers_taken == world.transfers.size()) return false;
            found = world.transfers[world.transfers_taken++];
            return true;
        },
        500));
    return found;
}

void install(const std::string& id) {
    // Takes the oldest transfer that nobody has taken, so no other may be pending when this is
    // called.
    ASSERT_EQ(add(id), 0);
    next_transfer().end(PACKET_DONE);
    ASSERT_EQ(state_of(id), IR_ON_BLASTER);
}

TEXTS press(const std::string& members, const std::string& dev_id = BLASTER) {
    const std::string text =
        R"({"ver":"3","devid":")" + dev_id + R"(","v_devid":"tv","delay":300,)" + members + '}';
    // Drops earlier frames, so that only those of this key press are returned.
    take(&WORLD_S::frames);
    rori_ir_control_dp_hook(201, JSON_PTR(cJSON_CreateString(text.c_str())).get());
    state_of("");
    return take(&WORLD_S::frames);
}

void boot(const TempDir& dir) {
    clock_stop();
    // The cache folder comes from the configuration, and the service must find that and the open
    // stores when it starts.
    put_file(dir / "config", R"({"cache_path":")" + dir.path() + "\"}");
    ASSERT_EQ(rori_load_config(dir / "config") | ws_db_init(dir.path()) | rcd_db_init(dir.path()),
              0);
    ASSERT_EQ(gw_svc_ir_init(), 0);
    state_of("");
    pass(1);
}

class Blaster : public testing::Test {
protected:
    void SetUp() override { boot(dir_); }
    TempDir dir_;
};

TEST_F(Blaster, GetsARemotesFileAndThenItsKeysByTheirIds) {
    const std::string keys =
        R"("control":"send_ir","head":"H","key_num":2,"key1":{"key_id":5,"data_type":0,"data":"01@"},)"
        R"("key2":{"key":"mine","data_type":2,"data":"AQI="})";
    ASSERT_EQ(add("tv"), 0);
    // Key 5 comes from the cloud's first page and key 9 from the second. The code is "@@@" as
    // code_size is 3, and only key 9 has weatherStudy, which gives it type 1 with num and freq.
    const TRANSFER_S transfer = next_transfer();
    EXPECT_EQ(transfer.command, 6);
    EXPECT_EQ(
        transfer.file,
        R"({"vir_id":"tv","key_num":2,"lang":"en","header":"H","name":"My \"TV\"",)"
        R"("key1":{"key_name":"K5","keyids":5,"type":0,"key_code":"@@@"},)"
        R"("key2":{"key_name":"K9","keyids":9,"type":1,"num":1,"freq":38000,"key_code":"@@@"}})");
    // As long as the file isn't on the blaster, the codes themselves go out with command 2. After
    // PACKET_DONE command 1 needs just the remote's id and the ids or names of the keys.
    EXPECT_THAT(
        press(keys),
        ElementsAre(R"(2 {"key_num":2,"delay":300,"header":"H","key1":{"type":0,"key_code":"01@"},)"
                    R"("key2":{"type":1,"key_code":"AQI=","num":1,"freq":38000}})"));
    // A data_type that isn't known sends nothing at all.
    EXPECT_THAT(
        press(R"("control":"send_ir","head":"H","key_num":1,"key1":{"data_type":7,"data":""})"),
        IsEmpty());

    transfer.end(PACKET_DONE);
    EXPECT_THAT(press(keys),
                ElementsAre(R"(1 {"vir_id":"tv","key_num":2,"delay":300,)"
                            R"("key1":{"keyids":5,"type":0},"key2":{"keys":"mine","type":1}})"));
    const std::string reply = R"({"reqType":"ir_control","operate":1,"dev_id":")" + BLASTER +
                              R"(","result":[{"vir_dev_id":"tv","status":)";
    // One reply when the request is accepted and one when the remote is on the blaster, with the
    // state as the status.
    EXPECT_THAT(take(&WORLD_S::replies), ElementsAre(reply + "1}]}", reply + "6}]}"));
    // Once the blaster has the file, neither the stored keys nor the file are needed here, and
    // both must be gone.
    EXPECT_NE(ir_storage_exist("tv"), 0);
    EXPECT_TRUE(std::filesystem::is_empty(dir_ / "ir-files"));

    EXPECT_THAT(press(R"("control":"study")"), ElementsAre(R"(0 {"study":0})"));
    for (const std::string& other : {LAMP, std::string("zz"), std::string()})
        EXPECT_THAT(press(R"("control":"study")", other), IsEmpty());
    // A blaster that is removed takes its remotes with it.
    GW_SUB_OPT_S gone = {BLASTER, GW_SUB_DELETED};
    gw_event_publish(GW_EVT_SUB_OPT_STAT, gone);
    EXPECT_EQ(state_of("tv"), 0);
}

TEST_F(Blaster, TakesOnlySoundRequestsAndLeavesOtherDatabasesAlone) {
    // Refused in turn: an id with a path in it, one that is too long, a device that is no blaster,
    // eleven ids to delete at once, an unknown operate, and keyIds that are no list. None of them
    // may cause a reply.
    EXPECT_NE(add("../x"), 0);
    EXPECT_NE(add(std::string(26, 'x')), 0);
    EXPECT_NE(
        request("ir_control", R"("operate":1,"lang":"en","vir_dev":[{"id":"a","name":""}])", LAMP),
        0);
    EXPECT_NE(request("ir_control",
                      R"("operate":2,"vir_dev_id":["1","2","3","4","5","6","7","8","9","a","b"])"),
              0);
    EXPECT_NE(request("ir_control", R"("operate":3)"), 0);
    EXPECT_NE(copy_keys("tv", R"("keyIds":{})"), 0);
    EXPECT_THAT(take(&WORLD_S::replies), IsEmpty());

    // A remote can have the same id as another module's database. Installing it, which also
    // removes its own stored keys at the end, must leave that database readable.
    ASSERT_EQ(rcd_db_create("ctrl_dev", 4096) | rcd_entry_kv_write("ctrl_dev", "a", "b"), 0);
    install("ctrl_dev");
    std::string value;
    EXPECT_EQ(rcd_entry_kv_read("ctrl_dev", "a", value) | rcd_db_save_all(), 0);
}

TEST_F(Blaster, ListedKeysGoInAFileOfTheirOwn) {
    ASSERT_EQ(add("tv"), 0);
    const TRANSFER_S whole = next_transfer();
    // All three requests come while the whole file is still on its way, so they have to wait and
    // then go together. The file holds a and b once each; "name" and the key of 32 letters are
    // left out.
    ASSERT_EQ(copy_keys("tv", R"("keys":["x"],"operate":2)") |
                  copy_keys("tv", R"("keys":["a","name"])") |
                  copy_keys("tv", R"("keys":[")" + std::string(32, 'k') + R"(","b","a"])"),
              0);
    whole.end(PACKET_DONE);
    TRANSFER_S few = next_transfer();
    EXPECT_EQ(few.command, 7);
    // The name is K0 because the played cloud builds it from the key's number, and a key given as
    // text has the number 0.
    EXPECT_EQ(
        few.file,
        R"({"vir_id":"tv","key_num":2,"key1":{"key_name":"K0","keys":"a","type":0,"key_code":"@@@"},)"
        R"("key2":{"key_name":"K0","keys":"b","type":0,"key_code":"@@@"}})");
    few.end(PACKET_FAILED);
    EXPECT_EQ(state_of("tv"), IR_SEND_FAILED);
    // The whole file did arrive earlier, so the new try after the failure is again command 7 with
    // the listed keys and not command 6.
    ASSERT_EQ(add("tv"), 0);
    few = next_transfer();
    EXPECT_EQ(few.command, 7);
    few.end(PACKET_DONE);

    // With operate 2 the key goes out with an empty name and an empty code.
    ASSERT_EQ(copy_keys("tv", R"("keyIds":[4],"operate":2)"), 0);
    EXPECT_EQ(
        next_transfer().file,
        R"({"vir_id":"tv","key_num":1,"key1":{"key_name":"","keyids":4,"type":0,"key_code":""}})");
}

TEST_F(Blaster, WaitsWhileItIsOffline) {
    world.is_online = false;
    ASSERT_TRUE(add("tv") == 0 && comes_to("tv", IR_DOWNLOADED));
    // Being offline is no failure: the keys stay ready for as long as it lasts. Only a transfer
    // that has already begun fails when the blaster goes away.
    pass(60);
    EXPECT_EQ(state_of("tv"), IR_DOWNLOADED);
    world.is_online = true;
    next_transfer();
    world.is_online = false;
    EXPECT_TRUE(comes_to("tv", IR_SEND_FAILED));
}

TEST_F(Blaster, FailingDownloadsTakeTurnsAndHoldUpNoOther) {
    ASSERT_EQ(add("bad1") | add("bad2"), 0);
    install("tv");
    // The two take turns, and neither kept "tv" from being installed in between.
    for (const char* id : {"bad1", "bad2", "bad1"}) {
        ASSERT_TRUE(comes_to(id, IR_DOWNLOADING)) << id;
        ASSERT_TRUE(comes_to(id, IR_DOWNLOAD_FAILED));
    }
    // Forgets the requests so far, so that the 7 s show that a failed download isn't asked for
    // again at once.
    take(&WORLD_S::heads);
    pass(7);
    EXPECT_THAT(take(&WORLD_S::heads), IsEmpty());
}

TEST_F(Blaster, ADatabaseGrowsUntilTheKeysFit) {
    // Each of the two keys now has a code of 100000 characters, so the database has to be made
    // larger before both can be stored.
    world.code_size = 100'000;
    install("tv");
    EXPECT_EQ(in_service([] { return ir_remotes().front().rcd_len; }), 320u);
}

TEST_F(Blaster, ADeleteEndsDownloadAndTransfer) {
    world.holds_keys = true;
    // Waits until the download of "a" is really inside the cloud's answer; a delete before that
    // would test nothing.
    ASSERT_TRUE(add("a") == 0 && clock_pass_until([] { return world.is_held.load(); }, 500));
    ASSERT_EQ(erase("a") | add("b"), 0);
    world.holds_keys = false;
    // The answer for "a" comes after its delete and must lead to no transfer, so the first file is
    // that of "b".
    EXPECT_THAT(next_transfer().file, HasSubstr(R"("vir_id":"b")"));
    // The delete cancels the transfer under way, which reports a failure. That failure belongs to
    // the old "b" and must not touch the one added right after it.
    ASSERT_EQ(erase("b") | add("b"), 0);
    EXPECT_THAT(take(&WORLD_S::frames), ElementsAre(R"(3 {"vir_id":"a"})", R"(3 {"vir_id":"b"})"));
    EXPECT_NE(ir_storage_exist("a"), 0);
    next_transfer().end(PACKET_DONE);
    EXPECT_EQ(state_of("b"), IR_ON_BLASTER);
}

TEST_F(Blaster, TheCloudsListSparesWhatHasChangedSinceItWasAsked) {
    for (const char* id : {"kept", "lost", "deleted"}) install(id);
    const auto cloud_lists = [](const std::string& ids) {
        const std::lock_guard lock(world.mtx);
        world.topology = R"([{"mac":"00000000000000B1","virtualSubDevIds":)" + ids + "}]";
    };
    // The ids are a number instead of a list. Such an answer must not be read as an empty list, or
    // each remote would be deleted.
    cloud_lists("7");
    ASSERT_EQ(gw_svc_ir_active(), 0);
    pass(20);
    EXPECT_EQ(state_of("lost"), IR_ON_BLASTER);

    // The question is asked first and its answer held back, so that the add and the delete below
    // fall in between.
    world.holds_topology = true;
    ASSERT_TRUE(gw_svc_ir_active() == 0 &&
                clock_pass_until([] { return world.is_held.load(); }, 500));
    // The list lacks "new" and still has "deleted", yet both local changes win. "lost" was there
    // before the question and is absent now, so it goes; "found" is fetched, and the id with a
    // path is refused.
    cloud_lists(R"(["kept","deleted","found","../x"])");
    ASSERT_EQ(add("new") | erase("deleted"), 0);
    world.holds_topology = false;
    ASSERT_TRUE(comes_to("lost", 0));
    EXPECT_EQ(state_of("kept"), IR_ON_BLASTER);
    EXPECT_EQ(state_of("deleted") + state_of("../x"), 0);
    EXPECT_TRUE(state_of("new") && state_of("found"));
    EXPECT_THAT(take(&WORLD_S::frames), testing::Contains(R"(3 {"vir_id":"lost"})"));
}

TEST(BlasterStore, EachStateOutlastsAPowerCutAsFarAsItIsTrue) {
    const TempDir dir;
    one_life([&] {
        boot(dir);
        for (const char* id : {"done", "few"}) install(id);
        ASSERT_EQ(add("failed"), 0);
        next_transfer().end(PACKET_FAILED);
        ASSERT_EQ(add("sending"), 0);
        // Its end isn't called, so this transfer stays open, and the remotes requested next get no
        // further than IR_DOWNLOADED.
        next_transfer();
        ASSERT_EQ(copy_keys("few", R"("keyIds":[5])") | add("stored") | add("lost"), 0);
        for (const char* id : {"few", "stored", "lost"}) ASSERT_TRUE(comes_to(id, IR_DOWNLOADED));
        // The record still says downloaded but the keys are gone, so after the start the download
        // has to begin again.
        ASSERT_EQ(ir_storage_destroy("lost"), 0);
        world.holds_keys = true;
        ASSERT_TRUE(add("fetching") == 0 && comes_to("fetching", IR_DOWNLOADING) &&
                    add("done") == 0);
    });
    one_life([&] {
        // Offline before the boot, so that the states can be read as they were restored, before
        // any download changes them.
        world.net = NET_CLOUD - 1;
        boot(dir);
        // "stored" keeps its 3 because its keys are really there, while "few", "lost" and
        // "fetching" fall back to 1. "done" stays at 6 although it was added again just before the
        // end.
        const std::pair<const char*, int> states[] = {{"done", 6},    {"few", 1},    {"failed", 7},
                                                      {"sending", 5}, {"stored", 3}, {"lost", 1},
                                                      {"fetching", 1}};
        for (const auto& [id, state] : states) EXPECT_EQ(state_of(id), state) << id;
        world.net = NET_CLOUD;
        // Each of these transfers is a whole file, command 6 with both keys, and none carries just
        // a list of keys.
        for (int i = 0; i < 5; i++) {
            const TRANSFER_S transfer = next_transfer();
            EXPECT_EQ(transfer.command, 6);
            EXPECT_THAT(transfer.file, HasSubstr(R"("key_num":2,"lang")"));
            transfer.end(PACKET_DONE);
        }
    });
}

void hold_while(const std::atomic<bool>& holds) {
    // The flag is passed by reference, so the wait sees the test clear it. The caller must not
    // hold world.mtx here, since the test goes on making requests meanwhile.
    if (!holds) return;
    world.is_held = true;
    eventually([&] { return !holds; });
}

std::string codes_of(const cJSON* body) {
    // The entries repeat the kind of key that was asked for, an id or a name.
    const bool by_name = !cJSON_HasObjectItem(body, "keyIds");
    std::string list;
    const cJSON* key = nullptr;
    cJSON_ArrayForEach(key, cJSON_GetObjectItem(body, by_name ? "keys" : "keyIds"))
        list += (by_name ? R"({"key":)" : R"({"keyId":)") + json_text(key) + R"(,"keyName":"K)" +
                std::to_string(key->valueint) + R"(","weatherStudy":)" +
                (key->valueint == 9 ? "true" : "false") + R"(,"compressPulse":")" +
                std::string(size_t(world.code_size), '@') + "\"},";
    // The 7 takes the place after the last comma and is no object, so the service has to pass over
    // an entry that it can't use.
    return '[' + list + "7]";
}

std::string answer_to(TEXT api, const cJSON* body) {
    const std::string id = json_string(body, "devId");
    if (api.ends_with("topo.rel")) hold_while(world.holds_topology);
    if (api.ends_with("code.data.with.learn")) return hold_while(world.holds_keys), codes_of(body);
    if (api.ends_with("list.with.learn"))  // the second page leads nowhere
        return R"({"total":2,"haveNext":true,"nextStartId":6,"keyIds":[)" +
               std::string(json_int(body, "startId") ? "9" : "5") + "]}";
    // Locked only after the holding is over. The topology is read here and not earlier, so a list
    // that the test sets during the wait is the one that is returned.
    const std::lock_guard lock(world.mtx);
    if (api.ends_with("topo.rel")) return world.topology;
    // What is left is the question for a header. An id that begins with "bad" gets a number where
    // a text is expected, which makes its download fail.
    world.heads.push_back(id);
    return id.starts_with("bad") ? "7" : R"("H")";
}

}  // namespace

int rori_iot_httpc_gw_common_post(TEXT api, TEXT, TEXT json, TEXT, JSON_PTR* result) {
    // An empty answer doesn't parse, so the result stays null and the request fails; that is how
    // an empty topology becomes a failure.
    result->reset(cJSON_Parse(
        answer_to(api, JSON_PTR(cJSON_Parse(std::string(json).c_str())).get()).c_str()));
    return *result ? 0 : -1;
}

int get_gw_nw_stat() {
    return world.net;
}

int mqc_app_reg_ext_proto(TEXT name, MQC_REQUEST_CB handler) {
    const std::lock_guard lock(world.mtx);
    return world.requests[std::string(name)] = handler, 0;
}

int mqc_app_ext_proto_report(TEXT json, int) {
    const std::lock_guard lock(world.mtx);
    return world.replies.emplace_back(json), 0;
}

DEV_IF_PTR rori_iot_get_dev_if(TEXT id) {
    if (id != BLASTER && id != LAMP) return nullptr;
    const auto dev = std::make_shared<DEV_IF_S>();
    dev->bind = true;
    dev->uddd = id == BLASTER;
    return dev;
}

int subdev_hb_ol_get_online(TEXT, bool& online) {
    return online = world.is_online, 0;
}

bool rori_z3_host_is_connected() {
    return true;
}

int rori_z3_send_zcl(const TY_APS_FRAME_S& frame) {
    const std::lock_guard lock(world.mtx);
    // Kept as the command number, a space and the payload, the form that the tests compare.
    return world.frames.push_back(std::to_string(frame.cmdId) + ' ' +
                                  std::string(text_of(frame.data))),
           0;
}

int rori_svc_packet_send(const TY_APS_FRAME_S& to, const PACKET_SRC_S& source, uint16_t* packet_id,
                         PACKET_PROGRESS_CB progress) {
    // Held through the call of progress below as well, so progress must not lead back on this
    // thread into a function that locks world.mtx.
    const std::lock_guard lock(world.mtx);
    const uint16_t id = *packet_id = uint16_t(world.transfers.size());
    // The file is read now, while it exists. The id is copied into end, so a result given later
    // still names its own transfer.
    world.transfers.push_back(
        {to.cmdId, file_text(source.path), [=](int result) { progress(BLASTER, id, result); }});
    return progress(BLASTER, id, 50);
}

int rori_svc_packet_cancel(TEXT, uint16_t packet_id) {
    const std::lock_guard lock(world.mtx);
    // A cancel reports PACKET_FAILED at once, within the caller's own call and with world.mtx
    // held.
    return world.transfers.at(packet_id).end(PACKET_FAILED), 0;
}
