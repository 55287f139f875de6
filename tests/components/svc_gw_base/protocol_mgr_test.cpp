#include "svc_gw_base/protocol_mgr.h"

#include <gmock/gmock.h>

#include <thread>

#include "components/smart_frame/engine_world.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "svc_gw_base/needs.h"
#include "svc_rori_cloud/fw_upgrade.h"

namespace {

using testing::ElementsAre;

constexpr char SCHEMA[] = R"([
    {"id":1,"mode":"rw","property":{"type":"bool"}},
    {"id":2,"mode":"rw","property":{"type":"value","min":0,"max":1000}},
    {"id":3,"mode":"rw","property":{"type":"string","maxlen":20}},
    {"id":4,"mode":"rw","property":{"type":"enum","range":["low","high"]}},
    {"id":5,"mode":"rw","property":{"type":"bitmap","maxlen":32}}])";

// The registered devices, and the alarm system.
std::map<std::string, uint8_t, std::less<>> devices = {
    {"zig", 3}, {"own", 10}, {"mesh", 1}, {"nobody's", 6}};
int alarm_ret = 0;
HOME_SECURITY_ALARM_INFO_S alarm_info;

// What managers, application and subscribers of events saw since the last look.
std::string seen;

void note(std::string text) {
    seen += (seen.empty() ? "" : " ") + std::move(text);
}

std::string take_seen() {
    return std::exchange(seen, {});
}

ZIGBEE_CBS_S manager(const std::string& name) {
    const auto say = [name](const char* what, std::string_view id) {
        note(name + "." + what + "(" + std::string(id) + ")");
    };
    ZIGBEE_CBS_S cbs;
    cbs.dev_add_permit = [name](uint8_t type, bool permit, uint32_t timeout_s) {
        note(name + ".permit(" + std::to_string(type) + "," + std::to_string(permit) + "," +
             std::to_string(timeout_s) + ")");
        return true;
    };
    cbs.dev_del = [say](std::string_view id, int) { say("del", id); };
    cbs.dev_reset = [say](std::string_view id, int) { say("reset", id); };
    cbs.dev_bind_ifm = [say](std::string_view id, int) { say("bind", id); };
    cbs.dev_obj_cmd = [say](const SF_OBJ_CMD_S& cmd) { say("obj", cmd.cid); };
    cbs.dev_raw_cmd = [say](const SF_RAW_CMD_S& cmd) { say("raw", cmd.cid); };
    cbs.dev_dp_query = [say](const SF_DP_QUERY_S& query) { say("query", query.cid); };
    cbs.dev_hb_query = [say](std::string_view id) { say("hb", id); };
    cbs.dev_upgrade = [say](std::string_view id, const FW_UG_S&) {
        say("upgrade", id);
        return 7;
    };
    cbs.dev_scene_op = [say](int, std::string_view id, std::string_view, std::string_view) {
        say("scene", id);
        return 8;
    };
    cbs.dev_mesh_moved = [say](std::string_view id) {
        say("mesh", id);
        return 9;
    };
    cbs.dev_online_stat = [say](std::string_view id, bool) { say("online", id); };
    return cbs;
}

void watch_events() {
    gw_event_subscribe(GW_EVT_SUB_OPT_STAT, "test", [](const GW_SUB_OPT_S& done) {
        note("opt(" + done.dev_id + "," + std::to_string(done.operation) + ")");
        return 0;
    });
    const auto watch = [](const GwEvent<GW_DEV_STAT_S>& event) {
        gw_event_subscribe(event, event.name, [name = event.name](const GW_DEV_STAT_S& stat) {
            note(std::string(name) + "(" + stat.dev_id + "," + std::to_string(stat.value) + ")");
            return 0;
        });
    };
    watch(GW_EVT_DEV_ONLINE);
    watch(GW_EVT_DEV_FAKE_OFF);
    gw_event_subscribe(GW_EVT_ADD_PERMIT_STAT, "test", [](const GW_PERMIT_STAT_S& stat) {
        note("stat(" + std::to_string(stat.dev_type) + "," + std::to_string(stat.permit) + "," +
             std::to_string(stat.timeout_s) + ")");
        return 0;
    });
}

class ProtocolMgr : public ::testing::Test {
protected:
    void SetUp() override {
        gw_cntl_update([](GW_CNTL_S& gw) {
            gw.is_init = true;
            gw.gw_if.id = GATEWAY;
            gw.gw_wsm.stat = GW_STAT_ACTIVE;
            return 0;
        });
        protocol_mgr_fill_iot_cbs(core_);
        watch_events();
        ASSERT_EQ(rori_subdev_zigbee_type_reg(manager("zigbee")), 0);
        ASSERT_EQ(rori_subdev_user_dev_type_reg({}, 10), 0);
    }

    GW_IOT_CBS_S core_;
    const GW_SUBDEV_MGR_CBS_S subdev_ = protocol_mgr_subdev_cbs();
};

TEST_F(ProtocolMgr, HandsCommandsToTheirReceiver) {
    const auto application = [](const char* name) {
        return GW_DP_CBS_S{
            .obj_cmd_cb = [name](const SF_OBJ_CMD_S& cmd) { note(name + ("obj" + cmd.cid)); },
            .raw_cmd_cb = [name](const SF_RAW_CMD_S& cmd) { note(name + ("raw" + cmd.cid)); },
            .dp_query_cb = [name](const SF_DP_QUERY_S& ask) { note(name + ("query" + ask.cid)); }};
    };
    ASSERT_EQ(rori_gw_user_dp_reg(application("1")), 0);
    ASSERT_EQ(rori_gw_user_dp_reg({}), 0);
    ASSERT_EQ(rori_gw_user_dp_reg(application("2")), 0);

    constexpr char GATEWAY_ITSELF[] = "1obj 2obj 1raw 2raw 1query 2query";
    const struct {
        const char* cid;
        const char* seen;
    } cases[] = {
        {"", GATEWAY_ITSELF},
        {GATEWAY, GATEWAY_ITSELF},
        {"zig", "zigbee.obj(zig) zigbee.raw(zig) zigbee.query(zig)"},
        {"own", ""},  // its manager has no callbacks
        {"nobody's", ""},
        {"stranger", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.cid);
        SF_OBJ_CMD_S obj;
        SF_RAW_CMD_S raw;
        SF_DP_QUERY_S query;
        obj.cid = raw.cid = query.cid = c.cid;
        core_.obj_cmd_cb(obj);
        core_.raw_cmd_cb(raw);
        core_.dp_query_cb(query);
        EXPECT_EQ(take_seen(), c.seen);
    }
}

TEST_F(ProtocolMgr, TellsManagerAndSubscribersWhatHappensToADevice) {
    const FW_UG_S firmware;
    const struct {
        const char* what;
        std::function<int()> act;
        int ret;
        const char* seen;
    } cases[] = {
        {"upgrade", [&] { return core_.dev_upgrade_cb("zig", firmware); }, 7,
         "zigbee.upgrade(zig)"},
        {"upgrade, no callback", [&] { return core_.dev_upgrade_cb("own", firmware); }, -4, ""},
        {"upgrade, no manager", [&] { return core_.dev_upgrade_cb("mesh", firmware); }, -2, ""},
        {"reset", [&] { return core_.dev_reset_cb("zig", 0), 0; }, 0,
         "zigbee.reset(zig) opt(zig,4)"},
        {"reset that keeps it", [&] { return core_.dev_reset_cb("zig", 1), 0; }, 0,
         "zigbee.reset(zig)"},
        {"reset, no manager", [&] { return core_.dev_reset_cb("stranger", 0), 0; }, 0, ""},
        {"delete", [&] { return subdev_.dev_del("zig", 0), 0; }, 0, "zigbee.del(zig) opt(zig,2)"},
        {"delete by sync", [&] { return subdev_.dev_del("own", 1), 0; }, 0, "opt(own,3)"},
        {"bound", [&] { return subdev_.dev_bind_ifm("zig", 0); }, 0, "zigbee.bind(zig) opt(zig,0)"},
        {"not bound", [&] { return subdev_.dev_bind_ifm("own", -1); }, 0, "opt(own,1)"},
        {"group, no callback", [&] { return subdev_.gw_dev_grp_cb(0, "zig", "1"); }, -4, ""},
        {"group, no manager", [&] { return subdev_.gw_dev_grp_cb(0, "mesh", "1"); }, -2, ""},
        {"scene", [&] { return subdev_.gw_dev_scene_cb(0, "zig", "1", "2"); }, 8,
         "zigbee.scene(zig)"},
        {"scene of all devices", [&] { return subdev_.gw_dev_scene_cb(2, "FFFF", "1", "2"); }, 8,
         "zigbee.scene(FFFF)"},
        {"mesh", [&] { return subdev_.dev_mesh_moved("zig"); }, 9, "zigbee.mesh(zig)"},
        {"wake up, no callback", [&] { return subdev_.dev_wakeup("zig", 10); }, 1, ""},
        {"wake up, no manager", [&] { return subdev_.dev_wakeup("mesh", 10); }, 0, ""},
        {"notice, no manager", [&] { return subdev_.cloud_notice("{}"); }, 0, ""},
        {"sign of life", [] { return protocol_mgr_hb_query("zig"), 0; }, 0, "zigbee.hb(zig)"},
        {"online", [] { return protocol_mgr_online("zig", true), 0; }, 0,
         "zigbee.online(zig) dev.online(zig,1)"},
        {"online, no manager", [] { return protocol_mgr_online("mesh", true), 0; }, 0, ""},
        {"fake offline", [] { return protocol_mgr_fake_off(2, "mesh"), 0; }, 0,
         "dev.fake.off(mesh,2)"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_EQ(c.act(), c.ret);
        EXPECT_EQ(take_seen(), c.seen);
    }
    EXPECT_FALSE(subdev_.topo_address) << "would end the fetching of topologies";
}

TEST_F(ProtocolMgr, SendsADeviceAwayThatTheCloudsListHadLostBefore) {
    subdev_.dev_del("zig", 1);
    devices.erase("zig");
    (void)take_seen();
    subdev_.dev_del("zig", 0);
    EXPECT_EQ(take_seen(), "zigbee.del(zig) opt(zig,2)");
    subdev_.dev_del("zig", 0);
    EXPECT_EQ(take_seen(), "");
}

TEST_F(ProtocolMgr, LetsNoDeviceJoinAnArmedHome) {
    const struct {
        const char* what;
        int ret;
        HOME_SECURITY_ALARM_INFO_S info;
        bool permit;
        bool allowed;
    } cases[] = {
        {"disarmed", 0, {"0", 0, 0}, true, true},
        {"never armed", 0, {"", 0, 0}, true, true},
        {"armed", 0, {"1", 0, 0}, true, false},
        {"alarm", 0, {"0", 1, 0}, true, false},
        {"flag", 0, {"0", 0, 1}, true, false},
        {"unknown", -1, {"0", 0, 0}, true, false},
        {"joining ends while armed", 0, {"1", 1, 1}, false, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        alarm_ret = c.ret;
        alarm_info = c.info;
        const std::string args = std::string("(0,") + (c.permit ? "1" : "0") + ",60)";
        EXPECT_EQ(subdev_.dev_add_permit(0, c.permit, 60), c.allowed);
        EXPECT_EQ(take_seen(), c.allowed ? "zigbee.permit" + args + " stat" + args : "");
    }
}

TEST_F(ProtocolMgr, LimitsAndReplacesRegistrations) {
    for (int i = 0; i < 5; ++i) EXPECT_EQ(rori_gw_user_dp_reg({}), 0);
    EXPECT_EQ(rori_gw_user_dp_reg({}), -22);
    EXPECT_EQ(rori_subdev_user_dev_type_reg({}, 9), -2);
    EXPECT_EQ(rori_subdev_user_dev_type_reg({}, 19), 0);
    EXPECT_EQ(rori_subdev_user_dev_type_reg({}, 20), -2);

    rori_subdev_zigbee_type_reg(manager("new"));
    protocol_mgr_hb_query("zig");
    EXPECT_EQ(take_seen(), "new.hb(zig)");
}

// A radio's service may register anew while commands arrive.
TEST_F(ProtocolMgr, ReplacesAManagerDuringCommands) {
    std::atomic<int> count = 0;
    const auto counting = [&] {
        ZIGBEE_CBS_S cbs;
        cbs.dev_obj_cmd = [&, kept = std::string(100, 'x')](const SF_OBJ_CMD_S&) {
            count += kept.size() == 100;
        };
        return cbs;
    };
    rori_subdev_zigbee_type_reg(counting());
    std::thread service([&] {
        for (int i = 0; i < 500; ++i) rori_subdev_zigbee_type_reg(counting());
    });
    SF_OBJ_CMD_S cmd;
    cmd.cid = "zig";
    for (int i = 0; i < 500; ++i) core_.obj_cmd_cb(cmd);
    service.join();
    EXPECT_EQ(count, 500);
}

TEST(LocalCommand, ReachesTheApplicationDirectlyOrThroughTheEngine) {
    world_start(SCHEMA);
    const auto zig = world_add("zig", SCHEMA);
    std::vector<std::string> got;
    const auto show = [&](const SF_OBJ_CMD_S& cmd) {
        std::string text = cmd.cid + ":";
        for (const auto& dp : cmd.dps) text += " " + std::to_string(dp.dpid);
        got.push_back(text);
    };
    rori_gw_user_dp_reg({.obj_cmd_cb = show, .raw_cmd_cb = {}, .dp_query_cb = {}});
    ZIGBEE_CBS_S zigbee;
    zigbee.dev_obj_cmd = show;
    rori_subdev_zigbee_type_reg(zigbee);
    gw_cntl_update([](GW_CNTL_S& gw) {
        protocol_mgr_fill_iot_cbs(gw.cbs);
        return 0;
    });

    SF_OBJ_CMD_S cmd;
    cmd.dps = {{.dpid = 1, .type = PROP_BOOL, .value = {.dp_bool = 1}},
               {.dpid = 2, .type = PROP_VALUE, .value = {.dp_value = 300}},
               {.dpid = 3, .type = PROP_STR, .value = {.dp_str = "a\"b"}},
               {.dpid = 4, .type = PROP_ENUM, .value = {.dp_enum = 1}},
               {.dpid = 5, .type = PROP_BITMAP, .value = {.dp_bitmap = 0x80000001}}};
    for (const char* cid : {"", "zig"}) {
        cmd.cid = cid;
        cmd.dps[3].value.dp_enum = 1;
        EXPECT_EQ(rori_iot_send_local_obj_cmd(cmd, 0), 0);
        EXPECT_EQ(rori_iot_send_local_obj_cmd(cmd, 1), 0);
        cmd.dps[3].value.dp_enum = 2;  // there are two names
        EXPECT_EQ(rori_iot_send_local_obj_cmd(cmd, 1), 0);
        world_settle();
        const std::string to = cid;
        EXPECT_THAT(std::exchange(got, {}),
                    ElementsAre(to + ": 1 2 3 4 5", to + ": 1 2 3 4 5", to + ": 1 2 3 5"));
    }
    zig->reliable_pending = false;  // answered: nothing is repeated while the process exits
}

}  // namespace

std::shared_ptr<const DEV_IF_S> rori_iot_get_dev_if(std::string_view dev_id) {
    const auto it = devices.find(dev_id);
    if (it == devices.end()) return nullptr;
    return std::make_shared<const DEV_IF_S>(DEV_IF_S{it->first, it->second});
}

int rori_iot_home_secruity_get_alarm_info(HOME_SECURITY_ALARM_INFO_S& info) {
    info = alarm_info;
    return alarm_ret;
}
