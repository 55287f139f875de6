// The Zigbee service over a device layer, a registry and a cloud that only take notes.
#include <gmock/gmock.h>

#include <future>

#include "eventually.h"
#include "gw_cntl/gw_event.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/groups/confirmed.h"
#include "rori_z3/groups/group_file.h"
#include "rori_z3/host_link.h"
#include "rori_z3/join/join.h"
#include "rori_z3/needs/start.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/network/start.h"
#include "rori_z3/radio/link_quality.h"
#include "rori_z3/radio/radio.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_api.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "tal_zigbee_host_slabs/rori_gw_host_init.h"
#include "test_clock.h"
#include "test_cloud.h"
#include "zigbee_svc/device_layer.h"
#include "zigbee_svc/locks/lock_timers.h"
#include "zigbee_svc/master_only/rori_z3_force_param_set.h"
#include "zigbee_svc/reliable/rori_reliable_trd_dev.h"
#include "zigbee_svc/rori_zigbee_api.h"
#include "zigbee_svc/zigbee_callbacks.h"
#include "zigbee_svc/zigbee_cloud.h"
#include "zigbee_svc/zigbee_mgr.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using TEXTS = std::vector<std::string>;

constexpr int RATE = 500;  // nothing here times out
constexpr uint32_t SLEEPY = 1 << 24;
const ANSWER_S NONE = {"", OPRT_COM_ERROR};

struct DEVICE_S {
    uint32_t uddd = 0;
    SUBDEV_LINK_S link{};
    SUBDEV_LINK_S answer{};  // what the host finds, when it is asked
    bool online = true;
};

struct WORLD_S {
    std::recursive_mutex mtx;
    TEXTS notes;
    std::map<std::string, DEVICE_S, std::less<>> devices;
    std::map<std::string, MQC_REQUEST_CB, std::less<>> handlers;
    std::map<std::string, std::string, std::less<>> stored;
    std::optional<ZB_HOST_CFG_S> host;
    std::function<void(const std::string&)> on_note;
    bool port_taken = false;
    bool host_answers = true;
    uint8_t channel = 11;
};

// Holds the lock for the length of an expression.
struct World {
    static WORLD_S& the() {
        static auto* world = new WORLD_S;
        return *world;
    }
    WORLD_S* operator->() const { return &the(); }
    std::lock_guard<std::recursive_mutex> lock{the().mtx};
};

int note(const auto&... words) {
    std::stringstream text;
    ((text << (text.tellp() > 0 ? " " : "") << words), ...);
    const World world;
    world->notes.push_back(text.str());
    if (world->on_note) world->on_note(text.str());
    return 0;
}

TEXTS take_notes() {
    return std::exchange(World()->notes, {});
}

bool noted(const std::string& text) {
    const World world;
    return std::ranges::count(world->notes, text) > 0;
}

TEXTS notes_up_to(const std::string& last) {
    EXPECT_TRUE(eventually([&] { return noted(last); })) << last;
    return take_notes();
}

std::string id(int n) {
    return zb_eui64_text({uint8_t(n)});
}

int request(const char* name, const std::string& json) {
    const MQC_REQUEST_CB handler = World()->handlers.at(name);
    return handler(JSON_PTR(cJSON_Parse(json.c_str())).get());
}

int init(const char* json = R"({"dev_name":"/dev/ttyS1"})") {
    return rori_zigbee_svc_init(JSON_PTR(cJSON_Parse(json)).get());
}

class ZigbeeSvc : public testing::Test {
protected:
    ZigbeeSvc() {
        clock_set_rate(RATE);
        test_cloud().connected = true;
        test_cloud().usual_answer = [](auto&&...) { return NONE; };
    }
};

// --- the start

TEST_F(ZigbeeSvc, ReadsItsConfiguration) {
    EXPECT_EQ(rori_zigbee_svc_init(nullptr), -2);
    EXPECT_EQ(init(R"({"dev_name":1})"), -2);
    EXPECT_EQ(init(R"({"dev_name":"/dev/serial/by-id/0123456789abcdef","cts":false,
                       "thread_mode":"0","dev_txt_sta":0})"),
              -5);
    ASSERT_TRUE(eventually([] { return World()->host.has_value(); }));
    const ZB_HOST_CFG_S cfg = *World()->host;
    EXPECT_EQ(cfg.dev_name, "/dev/serial/by-id/0123456789abc");
    EXPECT_TRUE(cfg.cts && cfg.thread_mode && !cfg.dev_txt_sta);
    EXPECT_EQ(init(), -1);

    rori_zigbee_reg_err_cb([](int error) { return note("error", error); });
    EXPECT_EQ(cfg.errno_cb(1), 0);
    EXPECT_THAT(take_notes(), ElementsAre("error 1"));
}

TEST_F(ZigbeeSvc, ATakenPortFailsTheStart) {
    World()->port_taken = true;
    EXPECT_EQ(init(), -1);
}

const TEXTS WHOLE_START = {"lock sync", "safe mode 0", "network", "locks", "layer", "reported"};

TEST_F(ZigbeeSvc, StartsOnceWhenTheHostComesFirst) {
    ASSERT_EQ(init(), -5);
    rori_zigbee_host_connect_post();
    ASSERT_TRUE(eventually([] { return noted("safe mode 0"); }));
    rori_zigbee_host_connect_post();
    note("sub.run");
    gw_event_publish(GW_EVT_SUB_RUN);
    TEXTS want = WHOLE_START;
    want.insert(want.begin() + 2, "sub.run");
    EXPECT_EQ(notes_up_to("reported"), want);
    EXPECT_EQ(init(), 0);
}

TEST_F(ZigbeeSvc, StartsOnceWhenTheRadioIsLate) {
    ASSERT_EQ(init(), -5);
    gw_event_publish(GW_EVT_SUB_RUN);
    clock_pass(600'000);
    EXPECT_THAT(take_notes(), IsEmpty());
    rori_zigbee_host_connect_post();
    EXPECT_EQ(notes_up_to("reported"), WHOLE_START);
}

// --- resets and devices

TEST_F(ZigbeeSvc, Resets) {
    const TEXTS all = {"delete " + id(1), "files", "send 17", "send 6"};
    TEXTS factory = all;
    factory.insert(factory.begin(), "forget network");  // before the plug is pulled
    const struct {
        uint32_t type;
        const char* reason;
        const char* mac;
        TEXTS notes;
        bool channel_stays;
    } cases[] = {
        {0, "12", "", factory, false},
        {1, "12", "", {}, false},
        {2, "12", "", {}, true},
        {3, "1", "", factory, false},
        {3, nullptr, "", factory, false},
        {3,
         "12",
         "00124b00000000aa",
         {"forget network", "mac 00124b00000000aa", "form", "send 6"},
         false},
        {3, "12", "none", {"forget network", "form", "send 6"}, false},
        {4, "12", "", factory, false},
    };
    zigbee_reset_subscribe();
    zigbee_callbacks_subscribe();
    World()->devices[id(1)] = {};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        cloud_answer("thing.device.transfer.gw.mac.get",
                     {std::string(R"({"mac":")") + c.mac + "\"}"});
        cloud_answer("thing.device.reset.reason.get",
                     c.reason ? ANSWER_S{std::string(R"({"reason":)") + c.reason + '}'} : NONE);
        wd_common_write("zig_channel_key", {"\x14\0\0\0", 4});
        take_notes();
        reset_tell(GW_RESET_TYPE_E(c.type));
        gw_event_publish(GW_EVT_RESET_STAT, c.type);
        EXPECT_EQ(take_notes(), c.notes);
        uint8_t channel = 0;
        EXPECT_EQ(rori_zigbee_read_app_channel(channel) == 0, c.channel_stays);
    }
    World()->devices.clear();
    wd_common_write("zig_channel_key", {"\x14\0\0\0", 4});
    gw_event_publish(GW_EVT_RESET_STAT, cases[7].type);
    EXPECT_THAT(take_notes(), Contains("form"));
}

TEST_F(ZigbeeSvc, DevicesAreSentAwayAlsoAfterAPowerCutInTheReset) {
    zigbee_reset_subscribe();
    for (const auto type : {GW_RESET_REMOTE_FACTORY, GW_RESET_LOCAL_UNACTIVE}) {
        reset_tell(type);
        zigbee_reset_resume();
    }
    zigbee_callbacks_subscribe();
    reset_tell(GW_RESET_LOCAL_FACTORY);
    gw_event_publish(GW_EVT_ACTIVE_STAT, GW_STATUS_ACTIVATED);
    std::string mark;
    EXPECT_NE(wd_common_read("z3-rst-owing", mark), 0) << "a later start would send others away";
    reset_tell(GW_RESET_LOCAL_FACTORY);
    take_notes();
    zigbee_reset_resume();
    EXPECT_THAT(take_notes(), ElementsAre("files", "send 17", "send 6"));
    zigbee_reset_resume();
    EXPECT_THAT(take_notes(), IsEmpty());
}

TEST_F(ZigbeeSvc, AResetKeepsInStepWithASlowHost) {
    clock_stop();
    zigbee_callbacks_subscribe();
    for (int n = 1; n <= 60; ++n) World()->devices[id(n)] = {};
    World()->host_answers = false;
    take_notes();
    auto reset = std::async(std::launch::async, [] {
        const uint32_t type = 0;
        gw_event_publish(GW_EVT_RESET_STAT, type);
        note("returned");
    });
    EXPECT_EQ(notes_up_to("send 6").size(), 51U);
    rori_zigbee_host_connect_post();
    EXPECT_THAT(notes_up_to("send 6"), Contains("send 17"));
    clock_pass(9000);
    note("answer");
    rori_zigbee_host_connect_post();
    EXPECT_THAT(notes_up_to("returned"), ElementsAre("answer", "returned"));
}

TEST_F(ZigbeeSvc, SlotsChooseTheOperation) {
    const ZIGBEE_CBS_S cbs = zigbee_cbs();
    World()->devices = {
        {"plain", {}}, {"resettable", {1 << 22}}, {"bridge", {0x20000}}, {"child", {0x20080}}};
    cbs.dev_del("plain", 1);
    cbs.dev_reset("plain", 1);
    cbs.dev_reset("unknown", 0);
    cbs.dev_bind_ifm("plain", -1);
    cbs.dev_online_stat("child", true);
    EXPECT_EQ(cbs.dev_grp_op(2, "plain", "1"), -2);
    EXPECT_THAT(take_notes(), IsEmpty());

    cbs.dev_del("plain", 0);
    cbs.dev_reset("plain", 0);
    cbs.dev_reset("resettable", 1);
    cbs.dev_bind_ifm("plain", 0);
    cbs.dev_online_stat("bridge", true);
    cbs.dev_grp_op(0, "plain", "9999");
    cbs.dev_grp_op(0, "plain", "10000");
    cbs.dev_scene_op(2, "plain", "1", "2");
    EXPECT_THAT(take_notes(),
                ElementsAre("delete without a pause plain", "delete without a pause plain",
                            "reset resettable", "bound plain", "children bridge", "group 9999",
                            "index 10000", "scene FFFFFFFFFFFFFFFF"));
}

// --- the cloud's requests

TEST_F(ZigbeeSvc, SetsTheChannel) {
    const auto set = [](int channel, int code) {
        const std::string members = R"("tId":"t","channel":)" + std::to_string(channel);
        EXPECT_EQ(request("set_zig_channel", '{' + members + '}'), 0);
        return notes_up_to(R"({"reqType":"set_zig_channel",)" + members +
                           ",\"retCode\":" + std::to_string(code) + '}')
                   .size() -
               1;
    };
    ASSERT_EQ(__set_zigbee_channel_init(), 0);
    EXPECT_EQ(request("set_zig_channel", R"({"channel":15})"), -8);
    EXPECT_EQ(set(10, 3) + set(27, 3), 0U);
    EXPECT_EQ(set(26, 2), 1U);  // the host never gets there
    uint8_t stored = 0;
    EXPECT_NE(rori_zigbee_read_app_channel(stored), 0);

    World()->on_note = [](const std::string& text) {
        if (text == "channel 26") World()->channel = 26;
    };
    EXPECT_EQ(set(26, 0), 1U);
    EXPECT_EQ(rori_zigbee_read_app_channel(stored), 0);
    EXPECT_EQ(stored, 26);
    World()->devices[id(1)] = {};
    EXPECT_EQ(set(11, 1), 0U);

    wd_common_write("zig_channel_key", {"\x14\0\0\0\0", 5});
    EXPECT_EQ(rori_zigbee_read_app_channel(stored), -1);
}

TEST_F(ZigbeeSvc, RebootsOnlyTheDevicesThatAreNamed) {
    const auto reboot = [](int num, const std::string& macs) {
        return request("subdev_reboot", R"({"data":{"zigbee":{"num":)" + std::to_string(num) +
                                            ",\"mac\":" + macs + "}}}");
    };
    const std::string two = "[\"" + id(1) + "\",\"" + id(2) + "\"]";
    zigbee_subdev_reboot_init();
    EXPECT_EQ(request("subdev_reboot", R"({"data":{"ble":{}}})"), 0);
    EXPECT_EQ(reboot(9, two), -1);
    EXPECT_EQ(reboot(-1, two), -8);
    for (const char* bad : {"[\"\"]", "[7]", "[\"FFFF\"]", "7"})
        EXPECT_EQ(reboot(1, bad), -8) << bad;
    EXPECT_EQ(reboot(1, two), 0);
    EXPECT_EQ(reboot(5, two), 0);
    EXPECT_THAT(notes_up_to("reboot 2"), ElementsAre("reboot 1", "reboot 2"));
}

TEST_F(ZigbeeSvc, ForcesNothingOfTheNetworkWithABadKey) {
    zigbee_param_set_init();
    for (const std::string key : {"\"short\"", "7", "\"000102030405060708090a0b0c0d0e0f\""})
        EXPECT_EQ(
            request("zigbee_param_set", R"({"data":{"channel_force":15,"networkFC_force":4294963200,
                                                  "networkSeq_force":3,"networkKey_force":)" +
                                            key + "}}"),
            0);
    EXPECT_THAT(notes_up_to("apply"),
                ElementsAre("key", "counter 4294963200", "sequence 3", "apply"));
}

// --- link quality

class ZigbeeLqi : public ZigbeeSvc {
protected:
    ZigbeeLqi() { rori_z3_lqi_init(); }

    static int query(const std::string& json) {
        const JSON_PTR root(cJSON_Parse(json.c_str()));
        return rori_z3_lqi_query_handle(root.get());
    }
    static void query_all(const std::string& seq, int nodes) {
        ASSERT_EQ(query(R"({"z3_lqi":[],"z3_lqi_all":1,"seq":")" + seq + "\"}"), 0);
        Z3_NODE_LIST_S list{uint8_t((nodes + 99) / 100), 0, uint8_t(nodes)};
        for (int n = 1; n <= nodes; ++n) {
            list.nodes.push_back({uint8_t(n)});
            if (n % 100 != 0 && n != nodes) continue;
            EXPECT_EQ(rori_z3_lqi_route_pkg_recv(list), 0);
            list = {list.packages, uint8_t(list.index + 1), list.total};
        }
    }
    static std::string upload(int n, int lqi, const std::string& seq) {
        return R"({"z3_lqi":[{"nodeid":")" + id(n) + "\",\"lqi\":" + std::to_string(lqi) +
               "}],\"seq\":\"" + seq + R"(","reqType":"qryLQI"})";
    }
    static TEXTS notes_at_the_end() {
        EXPECT_TRUE(eventually([] { return rori_z3_lqi_all_status_get() == Z3_LQI_IDLE; }));
        return take_notes();
    }
};

TEST_F(ZigbeeLqi, RefusesWhatDoesNotAddUp) {
    EXPECT_EQ(query(R"({"z3_lqi_all":0,"seq":"a"})"), -2);
    EXPECT_EQ(query(R"({"z3_lqi_all":1})"), -8);
    EXPECT_EQ(query(R"({"z3_lqi":[{"id":"a"},{"id":1}]})"), -9);
    EXPECT_EQ(rori_z3_lqi_route_pkg_recv({1, 0, 1, {{1}}}), -3);
    ASSERT_EQ(query(R"({"z3_lqi_all":1,"seq":"a"})"), 0);
    EXPECT_EQ(rori_z3_lqi_route_pkg_recv({2, 2, 2, {{1}}}), -2);
    EXPECT_EQ(rori_z3_lqi_route_pkg_recv({2, 1, 2, {{1}}}), -3);
    EXPECT_EQ(rori_z3_lqi_route_pkg_recv({1, 0, 2, {{1}}}), -1);
}

TEST_F(ZigbeeLqi, UploadsEachOfAListWithItsRoute) {
    World()->devices = {{id(1), {.answer = {.lqi = 11, .parent_id = id(2)}}},
                        {id(2), {.answer = {.lqi = 12, .parent_id = id(1)}}},  // a circle
                        {id(3), {.uddd = SLEEPY, .link = {.lqi = 13}}},
                        {id(4), {.answer = {.lqi = 14}, .online = false}},
                        {id(5), {.link = {.lqi = 15}}}};  // mute
    clock_stop();
    std::string list;
    for (const int n : {4, 5, 1, 2, 3}) list += R"(,{"id":")" + id(n) + "\"}";
    ASSERT_EQ(query("{\"z3_lqi\":[" + list.substr(1) + "]}"), 0);
    EXPECT_THAT(notes_up_to("route " + id(3)), Not(Contains("route " + id(4))));
    TEXTS uploads;
    ASSERT_TRUE(clock_pass_until(
        [&] {
            for (const std::string& record : take_notes()) {
                if (record.starts_with("0 "))
                    uploads.emplace_back();  // the time
                else
                    uploads.back() += record + ';';
            }
            return uploads.size() == 3 && uploads.back().ends_with("z3_gw;");
        },
        100));
    EXPECT_THAT(uploads,
                testing::UnorderedElementsAre("1 " + id(1) + ";2 11;3 " + id(2) + ";4 12;5 z3_gw;",
                                              "1 " + id(2) + ";2 12;3 " + id(1) + ";4 11;5 z3_gw;",
                                              "1 " + id(3) + ";2 13;3 z3_gw;"));
}

TEST_F(ZigbeeLqi, PublishesAllAndAsksTheMuteAlone) {
    for (int n = 1; n < 250; ++n)
        World()->devices[id(n)] = {.link = {.lqi = 1}, .answer = {.lqi = uint8_t(n)}};
    World()->devices[id(7)].answer = {};
    World()->devices[id(8)].online = false;
    query_all("a", 250);
    TEXTS want = {"node list", "route"};
    for (int n = 1; n < 250; ++n)
        if (n != 7 && n != 8) want.push_back(upload(n, n, "a"));
    want.insert(want.end(), 5, "route " + id(7));
    EXPECT_EQ(notes_at_the_end(), want);
}

TEST_F(ZigbeeLqi, ASecondQueryEndsTheFirst) {
    for (int n = 1; n <= 100; ++n) World()->devices[id(n)] = {.answer = {.lqi = 9}};
    World()->on_note = [](const std::string& text) {
        if (text == upload(2, 9, "a")) query_all("b", 1);
    };
    query_all("a", 100);
    EXPECT_THAT(notes_up_to(upload(1, 9, "b")),
                ElementsAre("node list", "route", upload(1, 9, "a"), upload(2, 9, "a"), "node list",
                            "route", upload(1, 9, "b")));
    EXPECT_THAT(notes_at_the_end(), IsEmpty());
}

int remember(std::string_view name, MQC_REQUEST_CB handler) {
    return World()->handlers.emplace(name, std::move(handler)), 0;
}

}  // namespace

// --- the host

int host_channel_open(uint16_t) {
    return World()->port_taken ? -1 : 99;
}

int rori_gw_host_main(const ZB_HOST_CFG_S& cfg) {
    World()->host = cfg;
    for (;;) pause();
}

// --- the device layer

int rori_z3_init() {
    return 0;
}
int rori_z3_network_init() {
    return note("network");
}
int rori_encrypt_init() {
    return note("locks");
}
int rori_z3_dev_layer_start() {
    return note("layer");
}
void rori_z3_encrypt_sync_timer_restart(uint32_t) {
    note("lock sync");
}
int rori_z3_set_subdev_safemode(uint8_t mode) {
    return note("safe mode", +mode);
}
int rori_z3_MsgSendTo(const TY_Z3_MSG_S& msg) {
    return note("send", msg.type);
}
int rori_z3_msg_send_unpaced(const TY_Z3_MSG_S& msg) {
    if (World()->host_answers) rori_zigbee_host_connect_post();
    return note("send", msg.type);
}
int rori_z3_dev_del(std::string_view dev_id, uint32_t) {
    return note(Z3NoPause::is_held() ? "delete without a pause" : "delete", dev_id);
}
int rori_z3_dev_reset(const DEV_IF_S& dev, int) {
    return note("reset", dev.id);
}
int rori_z3_dev_bind_inform(std::string_view dev_id) {
    return note("bound", dev_id);
}
int rori_z3_reset_files_clear() {
    return note("files");
}
int rori_z3_set_ncp_mac(std::string_view mac) {
    return note("mac", mac);
}
int rori_z3_network_forget() {
    return note("forget network");
}
int rori_z3_net_create_random() {
    return note("form");
}
int rori_z3_set_channel_limited(uint8_t channel) {
    return note("channel", +channel);
}
int rori_z3_get_channel(uint8_t& channel) {
    return channel = World()->channel, 0;
}
int rori_z3_subdev_reboot(std::span<const std::string> ids) {
    return note("reboot", ids.size());
}
int gw_adapter_grp_add(std::string_view, std::string_view group) {
    return note("group", group);
}
int gw_adapter_grp_add_by_index(std::string_view, std::string_view group) {
    return note("index", group);
}
int rori_z3_scene_del_all(std::string_view dev_id, std::string_view, std::string_view) {
    return note("scene", dev_id);
}
int rori_z3_GetZ3RouteTableNodesEui64Info() {
    return note("node list");
}
int rori_z3_GetZ3RouteTable(std::string_view dev_id, uint16_t mode) {
    const World world;
    for (auto& [name, device] : world->devices)
        if ((mode == Z3_ROUTE_ALL || name == dev_id) && device.answer.lqi != 0)
            device.link = device.answer;
    return mode == Z3_ROUTE_ALL ? note("route") : note("route", dev_id);
}

// --- its services

void rori_reliable_trd_father_online_update(std::string_view dev_id, bool) {
    note("children", dev_id);
}
int rori_z3_force_channel_set(int, int) {
    return note("force channel");
}
int rori_z3_force_nwk_key_set(std::string_view key) {
    return key.size() == 32 ? note("key") : -1;
}
int rori_z3_force_nwk_fc_set(uint32_t counter) {
    return note("counter", counter);
}
int rori_z3_force_nwk_seq_set(int sequence) {
    return note("sequence", sequence);
}
int rori_z3_force_nwk_param_apply() {
    return note("apply");
}

// --- the registry

DEV_IF_PTR rori_iot_get_dev_if(std::string_view dev_id) {
    const World world;
    const auto it = world->devices.find(dev_id);
    if (it == world->devices.end()) return nullptr;
    return std::make_shared<DEV_IF_S>(DEV_IF_S{.id = it->first, .uddd = it->second.uddd});
}
DEV_IF_PTR subdev_core_dev_if_iter(SUBDEV_ITER_S& iter) {
    iter.left.emplace_back();
    return rori_iot_get_dev_if(id(int(iter.left.size())));
}
int gw_subdev_get_num(uint32_t& bound, uint32_t& not_bound) {
    return bound = 0, not_bound = uint32_t(World()->devices.size()), 0;
}
int rori_iot_get_dev_online_status(std::string_view dev_id, bool& online) {
    return rori_iot_get_dev_if(dev_id)     ? online = World()->devices.find(dev_id)->second.online,
                                         0 : -1;
}
int subdev_link_update(std::string_view dev_id, const std::function<void(SUBDEV_LINK_S&)>& change) {
    return rori_iot_get_dev_if(dev_id) ? change(World()->devices.find(dev_id)->second.link), 0 : -6;
}
int subdev_link_get(std::string_view dev_id, SUBDEV_LINK_S& out) {
    return subdev_link_update(dev_id, [&](SUBDEV_LINK_S& link) { out = link; });
}

// --- the store

int wd_common_write(std::string_view key, std::string_view value) {
    return World()->stored[std::string(key)] = value, 0;
}
int wd_common_read(std::string_view key, std::string& value) {
    const World world;
    const auto it = world->stored.find(key);
    return it == world->stored.end() ? OPRT_NOT_FOUND : (value = it->second, 0);
}
int wd_common_delete(std::string_view key) {
    return World()->stored.erase(std::string(key)), 0;
}

// --- the cloud

int rori_iot_gw_cap_report() {
    return note("reported");
}
int mqc_app_reg_ext_proto(std::string_view name, MQC_REQUEST_CB handler) {
    return remember(name, handler);
}
int mqc_ng_reg_ext_proto(std::string_view name, MQC_REQUEST_CB handler) {
    return remember(name, handler);
}
int mqc_app_ext_proto_report(std::string_view json, int) {
    return note(json);
}
int log_seq_add_str(std::string_view, uint8_t record, uint8_t, std::string_view value) {
    return note(+record, value);
}
int log_seq_add_str_flush(std::string_view, uint8_t record, uint8_t, std::string_view value) {
    return note(+record, value);
}
