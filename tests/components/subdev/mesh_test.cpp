// Mesh and Matter: keys, devices that the cloud hands over, and groups at a scripted host.
#include <filesystem>
#include <set>

#include "components/subdev/subdev_world.h"
#include "runtime/bytes.h"
#include "runtime/event_bus.h"
#include "runtime/uni_codec.h"
#include "storage/rori_ws_db.h"
#include "storage/store_file.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_list.h"
#include "subdev/cloud/subdev_matter.h"
#include "subdev/heartbeat/hb_settings.h"
#include "subdev/mesh/group_manage.h"
#include "subdev/mesh/rori_gw_mesh_mgmt.h"
#include "subdev/mesh/subdev_sigmesh.h"
#include "subdev/needs.h"
#include "svc_rori_cloud/cloud_api.h"
#include "test_clock.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr char API_KEYS[] = "rori.device.sig.mesh.create";
constexpr char API_DETAILS[] = "rori.device.sub.detail.batch.get";
constexpr char API_MATTER[] = "thing.matter.info.detail.get";
constexpr char API_RELATION[] = "thing.device.relation.update.for.matter";
constexpr char API_GROUPS[] = "rori.device.sub.local.group.relation.get";
const std::string KEY = "00112233445566778899aabbccddeeff";

// A host with one device behind it, whose models hold three groups each.
struct {
    // What each send returns. Anything but 0 also means that the device never gets the message.
    int result = 0;
    int loses = 0;  // so many answers
    std::map<uint32_t, std::set<uint16_t>> groups;
} host;

// Plays the device: reads the message as it would arrive by radio, changes the held groups and
// reports back. Since host_takes calls it, the answer is there before the send has returned, and
// the gateway must be ready for that.
void device_answers(const MESH_HOST_REQ_S& request) {
    ByteReader in(request.params);
    if (request.opcode == 0xC9D007) {
        // In 810303C001 three bytes come before the group, which here is big-endian: C001.
        in.skip(3);
        return group_manage_status_recv(request.dst, in.be16(), MESH_VENDOR_MODEL,
                                        GROUP_MANAGE_CONFIRMED);
    }
    // All other messages are little-endian. In 080001C0D0070400 the element is 0008, the group
    // C001 and the model 000407D0.
    const uint16_t element = in.le16();
    // Tells 802B, which reads the list and carries no group, from 801B and 801C, which add and
    // remove one.
    const bool is_get = request.opcode > 0x8020;
    const uint16_t group = is_get ? 0 : in.le16();
    // A model takes two or four bytes, so whatever is left over is the model.
    const auto model = uint32_t(in.le(in.left()));
    // The shift binds tighter than the xor. Element 8 with model 0x407D0 gives key 0x8407D0.
    std::set<uint16_t>& held = host.groups[element << 20 ^ model];
    if (is_get)
        return group_manage_list_recv(element, model, std::vector(held.begin(), held.end()));

    const bool adds = request.opcode == 0x801B;
    // Adding a group that is already held works even when the model is full.
    const bool is_full = adds && held.size() == 3 && !held.contains(group);
    if (adds && !is_full) held.insert(group);
    // Removing a group that isn't held is confirmed as well.
    if (!adds) held.erase(group);
    group_manage_status_recv(element, group, model,
                             is_full ? GROUP_MANAGE_REFUSED : GROUP_MANAGE_CONFIRMED);
}

int host_takes(const char* path, const MESH_HOST_REQ_S& request) {
    const std::string opcode = uni_hex_to_ascs(ByteWriter().be(request.opcode, 3).view());
    note("host " + opcode + path + uni_hex_to_ascs(request.params));
    note("key " + uni_hex_to_ascs(request.dev_key));
    // The count goes down only when the host takes the message. With loses at 2, two messages stay
    // without an answer and the third gets one; below zero it changes nothing more.
    if (host.result == 0 && host.loses-- <= 0) device_answers(request);
    return host.result;
}

void add_node(const std::string& id, uint32_t category, uint32_t ext = 0) {
    add_device(id, "s1", [&](DEV_IF_S& dev) {
        dev.tp = DEV_TYPE_BT;
        dev.uddd = category;
        dev.uddd2 = ext;
        dev.sm_dev_key = KEY;
    });
}

// The heartbeat must be running again afterwards.
int act(int action, const std::string& node, const std::string& group) {
    auto result = std::async(std::launch::async, rori_gw_mesh_grp_action, action, node, group);
    EXPECT_TRUE(clock_pass_until(
        [&] { return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready; },
        500));
    const TEXTS pauses = take_notes("pause");
    // A refused call may never pause the heartbeat, but one that does must start it again, once
    // and last.
    if (!pauses.empty()) {
        EXPECT_THAT(pauses, ElementsAre("pause 1", "pause 0"));
    }
    return result.get();
}

TEXTS sent() {
    TEXTS lines = take_notes("host ");
    // Cuts the zeros that pad an opcode to three bytes: "host 00801B 08..." becomes "801B 08...".
    // The search starts behind the five characters of "host ".
    for (std::string& line : lines) line.erase(0, line.find_first_not_of('0', 5));
    return lines;
}

// The capability that lets the gateway ask for mesh keys is bit 15. The other bits are cleared
// with it, and the 0 after the comma is the callback's result.
void grant_mesh(bool granted = true) {
    (void)gw_cntl_update([&](GW_CNTL_S& gw) { return gw.gw_ai.cloud_cap = granted << 15, 0; });
}

std::string keys(const std::string& net_key = KEY, const std::string& node = "7f01") {
    return R"({"netKey":")" + net_key + R"(","appKey":")" + KEY + R"(","nodeId":")" + node + "\"}";
}

// The members are put in just before the closing brace, so they have to be empty or begin with a
// comma.
std::string entry(const std::string& id, const std::string& members) {
    return R"({"cid":")" + id + R"(","nodeId":"n1","schemaId":"s9","pid":"p9","devId":"v9")" +
           members + '}';
}

// The answers must be in place before message 33 arrives, because adding a device makes the
// gateway ask for its details and schema.
void adopt(const std::string& id, const std::string& members, bool matter = false) {
    cloud_answer("rori.device.schema.get", {json_quoted(ONE_DP)});
    cloud_answer(matter ? API_MATTER : API_DETAILS, {'[' + entry(id, members) + ']'});
    deliver(33, std::string(R"({"type":"add",)") + (matter ? R"("auto":2,)" : "") +
                    R"("data":{"bizExt":"e","nodeIds":[")" + id + R"("]}})");
    pass(1500, 500);
}

}  // namespace

// These definitions take the place of the mesh host. The word in the path shows in the notes which
// way a message went.
int rori_ble_mid_req_2004(const MESH_HOST_REQ_S& request) {
    return host_takes(" vendor ", request);
}
int rori_ble_mid_req_2005(const MESH_HOST_REQ_S& request) {
    return host_takes(" ", request);
}
int rori_ble_mid_req_2008(uint8_t first, uint8_t second) {
    return note("host set " + std::to_string(first) + std::to_string(second)), 0;
}
int rori_gw_subdev_hb_stop(bool pause) {
    return note("pause " + std::to_string(pause)), 0;
}

// --- groups

TEST_F(Subdev, EachMeshCategoryGetsItsMessages) {
    // Adds element 0008 to group C001 for the vendor model. Most categories get this before their
    // other models.
    const std::string vendor = "801B 080001C0D0070400";
    const struct {
        uint32_t category, ext;
        int action;
        TEXTS sent;
    } cases[] = {
        {0x1310, 0, 0, {vendor, "801B 080001C00010", "801B 080001C00713"}},
        {0x1210, 0, 0, {vendor, "801B 080001C00010", "801B 080001C00013", "801B 080001C00613"}},
        {0x1510, 0x0002, 0, {vendor}},
        {0x2210, 0, 0, {vendor, "801B 080001C00010", "801B 090002C00010"}},
        {0x2210, 0x0002, 0, {vendor, "801B 090002C00010"}},
        {0x2210, 0x0002, 1, {"801C 080001C0D0070400"}},
        {0x0130, 0, 0, {"C9D007 vendor 810303C001"}},
        {0x0130, 0, 1, {"C9D007 vendor 810302C001", "801C 080001C0D0070400"}},
        {0x0128, 0, 0, {"set 70", vendor, "set 41"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.category);
        add_node("0008", c.category, c.ext);
        EXPECT_EQ(act(c.action, "0008", "c001"), 0);
        EXPECT_EQ(sent(), c.sent);
        ASSERT_EQ(gw_subdev_unbind("0008"), 0);  // and what was added is forgotten
    }
    // Converting there and back brings the key into the notation in which it was noted.
    EXPECT_THAT(take_notes("key"), testing::Each("key " + uni_hex_to_ascs(uni_ascs_to_hex(KEY))));

    add_node("0008", 0x2F10);
    EXPECT_EQ(act(0, "9", "c001"), 0);
    EXPECT_EQ(sent().size(), 10U) << "an element finds its node, of whose models ten fit";
    // All ten are known to be in the group by now, so nothing is sent again.
    EXPECT_EQ(act(0, "9", "c001"), 0);
    EXPECT_THAT(sent(), IsEmpty());
    // No known node has this element, so only the vendor message goes out.
    EXPECT_EQ(act(0, "0100", "c001"), 0);
    EXPECT_THAT(sent(), ElementsAre("C9D007 vendor 810303C001"));
    // Nothing at all, five digits, and a prefix: an address is one to four plain hex digits.
    for (const char* bad : {"", "00008", "0x8"}) EXPECT_EQ(act(0, bad, "c001"), OPRT_INVALID_PARM);
}

TEST_F(Subdev, AMeshActionEndsWhenHostOrDeviceFail) {
    add_node("0008", 0x1318);
    host.result = MESH_HOST_NOT_READY;
    for (const int action : {0, 1}) {
        EXPECT_EQ(act(action, "0008", "c001"), MESH_HOST_NOT_READY);
        // What "set 70" changes must be put back by "set 41" even though the message in between
        // has failed.
        EXPECT_THAT(sent(), ElementsAre("set 70", testing::_, "set 41"));
    }
    host.result = 0;
    host.loses = 2;
    EXPECT_EQ(act(0, "0008", "c001"), MESH_GRP_NO_ANSWER);
    // Each message goes between its two settings, which makes three notes. Both attempts at the
    // first model are lost, and the action gives up without trying the others.
    EXPECT_EQ(sent().size(), 2 * 3U);
    host.loses = 1;
    EXPECT_EQ(act(0, "0008", "c001"), 0);
    // The first model needs two attempts and the other two need one each: four messages with three
    // notes apiece.
    EXPECT_EQ(sent().size(), 4 * 3U);
}

TEST_F(Subdev, AFullMeshDeviceLosesOnlyWhatTheCloudDoesNotKnow) {
    add_node("0008", 0x0120);
    for (const char* group : {"c001", "c002", "c003"}) ASSERT_EQ(act(0, "0008", group), 0);
    // References into a std::map stay valid when entries are added, so this one shows the device's
    // groups up to the end.
    const std::set<uint16_t>& held = host.groups.begin()->second;
    // A failed request, an empty answer, and a list with one bad id. None of them may be read as
    // "the cloud knows no groups", which would cost the device all of its own.
    for (const ANSWER_S& unusable :
         {ANSWER_S{"", OPRT_COM_ERROR}, {""}, {R"({"localIds":["c001","x","c003"]})"}}) {
        cloud_answer(API_GROUPS, unusable);
        EXPECT_EQ(act(0, "0008", "c004"), MESH_GRP_REFUSED);
        EXPECT_THAT(held, ElementsAre(0xC001, 0xC002, 0xC003));
    }
    EXPECT_THAT(take_requests(API_GROUPS), testing::Each(R"({"nodeId":"0008"})"));
    // After the refusal the device was asked which groups it really holds.
    EXPECT_THAT(sent(), testing::Contains("802B 0800D0070400"));

    cloud_answer(API_GROUPS, {R"({"localIds":["c002","c004"]})"});
    EXPECT_EQ(act(0, "0008", "c004"), 0);
    // c001 and c003 are unknown to the cloud and make room; c002 stays and c004 gets in.
    EXPECT_THAT(held, ElementsAre(0xC002, 0xC004));
}

// --- keys

TEST_F(Subdev, MeshKeysAreCheckedStoredAndForgotten) {
    const struct {
        bool granted;
        ANSWER_S answer;
        size_t requests;
    } failures[] = {
        {false, {keys()}, 0},
        {true, {"", OPRT_API_FAILED}, 1},
        {true, {"", OPRT_API_WRONG}, 1},
        {true, {keys("0011")}, 20},
        {true, {keys(KEY, "17f01")}, 20},
    };
    GW_SIGMESH_IF_S got;
    for (const auto& c : failures) {
        grant_mesh(c.granted);
        cloud_answer(API_KEYS, c.answer);
        ASSERT_EQ(gw_subdev_sigmesh_sync(), 0);
        // 5000 s in 25 steps, enough time for all 20 requests.
        pass(25 * 200'000, 200'000);
        EXPECT_EQ(take_requests(API_KEYS).size(), c.requests) << c.answer.result;
        EXPECT_EQ(subdev_sigmesh_get_key(got), OPRT_COM_ERROR);
    }

    cloud_answer(API_KEYS, {keys()});
    // Not a counted fault, which another store's backup could use up.
    const std::filesystem::path in_the_way = wd_common_get_path() + "rori_user.db_bak_new";
    ASSERT_TRUE(create_directory(in_the_way));
    ASSERT_EQ(gw_subdev_sigmesh_sync(), 0);
    pass(100);
    // Keys that could not be stored must not be given out either, or they would be lost with a
    // restart.
    EXPECT_EQ(subdev_sigmesh_get_key(got), OPRT_COM_ERROR);
    remove(in_the_way);
    // The sync tries again by itself, now that the way is free.
    pass(5000, 5000);
    ASSERT_EQ(subdev_sigmesh_get_key(got), 0);
    EXPECT_THAT(got, testing::FieldsAre(KEY, KEY, 0x7F01));

    // Comes before the clearing, since a gateway with the grant could fetch the keys again.
    grant_mesh(false);
    ASSERT_EQ(gw_subdev_sto_clear(), 0);
    EXPECT_EQ(subdev_sigmesh_get_key(got), OPRT_COM_ERROR);
    // Once cleared, reading still succeeds and gives empty keys, so the return value alone doesn't
    // tell whether there are any.
    ASSERT_EQ(subdev_sto_sigmesh_read(got), 0);
    EXPECT_EQ(got.net_key, "");
}

// --- devices

TEST_F(Subdev, ABluetoothDeviceIsFilledInByItsAbility) {
    (void)ty_subscribe_event(TOPO_UPDATE_NOTIFY, "test", [](void* data) {
        const auto& update = *static_cast<TOPO_UPDATE_DATA_S*>(data);
        return note("update " + update.dev_id + ' ' + update.biz_ext), 0;
    });
    go_online();
    // Ends in the middle of a member, so each case goes on with its ability number. Every case
    // gets all the fields, and the comparison shows which of them it must ignore.
    const std::string all =
        R"(,"deviceKey":"k","meshCategory":"1310","meshCategoryExt":"2","mac":"m1","secKey":"sk",)"
        R"("bluetoothCapability":"1f","kind":"k1","flag":"f1","pv":"2.0","ability":)";
    const struct {
        std::string members;
        std::function<void(DEV_IF_S&)> differs;
    } cases[] = {
        {"", [](DEV_IF_S& dev) { dev.sm_dev_key = ""; }},
        {all + "33792", [](DEV_IF_S& dev) { dev.abi = 0x8400, dev.uddd = 0x1310, dev.uddd2 = 2; }},
        {all + "1024",
         [](DEV_IF_S& dev) {
             dev.abi = 0x400, dev.sub_tp = 1, dev.sm_mac = "m1", dev.sm_sec_key = "sk";
             dev.uddd2 = 0x1F;
         }},
        {all + "2097152",
         [](DEV_IF_S& dev) {
             dev.abi = 0x200000, dev.sub_tp = 2,
             dev.ble = {.kind = "k1", .flag = "f1", .pv = "2.0"};
         }},
        {all + R"(0,"beaconNodeId":"a1")",
         [](DEV_IF_S& dev) { dev.sub_tp = 3, dev.bc_addr = 0xA1; }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.members);
        adopt("d1", c.members);
        // What the cases have in common. sm_mac is the node id unless the ability calls for the
        // MAC.
        DEV_IF_S wanted = {.id = "d1",
                           .tp = DEV_TYPE_BT,
                           .s_id = "s9",
                           .pk = "p9",
                           .v_id = "v9",
                           .bind = true,
                           .sm_dev_key = "k",
                           .sm_mac = "n1"};
        c.differs(wanted);
        EXPECT_EQ(*rori_iot_get_dev_if("d1"), wanted);
        SUBDEV_HB_S hb;
        ASSERT_EQ(subdev_hb_ol_get_hb_data("d1", hb), 0);
        // Subtype 1 starts offline until it has been heard; the others count as online at once.
        EXPECT_EQ(hb.online, wanted.sub_tp != 1);
        EXPECT_THAT(take_notes("update"), ElementsAre("update d1 e"));
        // The next case uses the same id and must start without the old record.
        ASSERT_EQ(gw_subdev_unbind("d1"), 0);
    }
}

TEST_F(Subdev, TheCloudsListBringsAndTakesMeshDevices) {
    grant_mesh();
    add_node("00a8", 0x1310);
    add_node("00b0", 0x1310);
    // 00A8 is bound in lower case and must still be recognised; as an entry with mesh set it goes.
    // 00b0 stays, 00c0 and 00d0 are not taken up, and 00e0 and 00f0 are new.
    cloud_answer(API_LIST, {R"([{"node":"00A8","type":1,"mesh":true},{"node":"00b0","type":1},)"
                            R"({"node":"00c0","type":1,"mesh":true},{"node":"00d0","type":3},)"
                            R"({"node":"00e0","type":1},{"node":"00f0","type":1}])"});
    cloud_answer("rori.device.schema.get", {json_quoted(ONE_DP)});
    cloud_answer(API_DETAILS, {'[' + entry("00e0", "") + ']'});
    // With 00b0 staying there is room for one more device. The details also cover only 00e0, so
    // 00f0 is reported as failed.
    ASSERT_EQ(subdev_limit_set_max(2), 1);
    go_online();
    pass(2000, 500);
    EXPECT_THAT(ids_of(SUBDEV_BOUND), ElementsAre("00b0", "00e0"));
    EXPECT_THAT(take_requests("rori.device.sub.add.result"),
                ElementsAre(R"({"failNodes":["00f0"]})"));
}

TEST_F(Subdev, OnlyAMatterDeviceThatIsNeverConfirmedGoes) {
    (void)ty_subscribe_event(MATTER_RELABIND_EVENT, "test", [](void* data) {
        const auto& [id, node, bind_type, reset] = *static_cast<MATTER_RELABIND_S*>(data);
        // Two values in one number: 21 means bind type 2 with a reset, 30 bind type 3 without one.
        return note("matter " + id + ' ' + node + ' ' + std::to_string(bind_type * 10 + reset)), 0;
    });
    (void)ty_subscribe_event(MATTER_TPUNBIND_EVENT, "test", [](void* data) {
        return note("matter gone " + static_cast<MATTER_TPUNBIND_S*>(data)->dev_id), 0;
    });
    go_online();
    // The answer names "good" twice and "lamp", which was never asked about. Neither may do any
    // harm, and "bad" is missing in every answer.
    cloud_answer(API_RELATION, {R"({"success":["lamp","good","good"]})"});
    // 32768 is 0x8000, the mesh bit, so no Matter event comes for this one.
    adopt("lamp", R"(,"ability":32768)");
    adopt("plain", R"(,"attribute":1,"otaChannel":51)");
    adopt("good", R"(,"resetAttribute":1,"otaChannel":12)", true);
    adopt("bad", "", true);
    pass(30'000, 1000);

    const std::string bad = R"({"nodeId":"bad","bindType":2})";
    // Both wait for confirmation at first. Then "good" drops out, and "bad" is asked for twice
    // more before it is removed.
    EXPECT_THAT(take_requests(API_RELATION),
                ElementsAre(R"({"nodes":[)" + bad + R"(,{"nodeId":"good","bindType":2}]})",
                            R"({"nodes":[)" + bad + "]}", R"({"nodes":[)" + bad + "]}"));
    EXPECT_THAT(ids_of(SUBDEV_BOUND), ElementsAre("good", "lamp", "plain"));
    EXPECT_EQ(rori_iot_get_dev_if("good")->tp, 12);
    EXPECT_EQ(rori_iot_get_dev_if("plain")->tp, DEV_TYPE_MATTER);
    // Only now, with the cloud's order to delete it, is "good" announced as gone; "bad" went
    // without that event.
    deliver(33, R"({"type":"del","data":{"nodeIds":["good"]}})");
    EXPECT_THAT(take_notes("matter"),
                ElementsAre("matter plain n1 30", "matter good n1 21", "matter gone good"));

    // Here the list is an object with "nodes", not a bare array as above. Both forms are read, and
    // an empty one takes away the devices that are left.
    cloud_answer(API_LIST, {R"({"nodes":[]})"});
    gw_subdev_sync_dev_list(100);
    pass(100);
    EXPECT_THAT(ids_of(SUBDEV_BOUND), IsEmpty()) << "none counts as still moving";
}
