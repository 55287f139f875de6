// The custom switch between a played radio and a played core.
#include "kembr/src/cloud/ty_src/demo_gw_zigbee/user_zigbee_custom.h"

#include <gmock/gmock.h>

#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/hooks/user_devices.h"
#include "runtime/uni_codec.h"
#include "smart_frame/dp_report.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/needs.h"
#include "tests/eventually.h"
#include "zigbee_svc/rori_zigbee_api.h"

namespace {

using testing::ElementsAre;
using CALLS = std::vector<std::string>;

std::mutex mtx;
CALLS calls;

int note(const std::string& call) {
    const std::lock_guard lock(mtx);
    calls.push_back(call);
    return 0;
}

// Empties the list as well, so that no case sees the calls of an earlier one.
CALLS take_calls() {
    const std::lock_guard lock(mtx);
    return std::exchange(calls, {});
}

TEST(CustomSwitch, ReportsOnlyASoundOnOffState) {
    // A msg is a row of records: an attribute id with its low byte first, a status in answers
    // (0x01) but not in reports (0x0A), then type and value. So {1, 0x40, 0x21, 9, 9, 0, 0, 0x10,
    // 0} is attribute 0x4001 with the two bytes 9 9, then attribute 0 with a boolean 0. A refused
    // record ends at its status: after {1, 0x40, 0x86} the next one begins at once.
    const struct {
        const char* what;
        uint8_t command;
        std::vector<uint8_t> msg;
        const char* report;
        const char* dev_id = "own";
        uint16_t cluster = 6;
        uint8_t cmd_type = 0;
    } cases[] = {
        {"report", 0x0A, {0, 0, 0x10, 1}, "own 3=1"},
        {"answer", 0x01, {0, 0, 0, 0x10, 0}, "own 3=0"},
        {"another attribute first", 0x0A, {1, 0x40, 0x21, 9, 9, 0, 0, 0x10, 0}, "own 3=0"},
        {"a refused one first", 0x01, {1, 0x40, 0x86, 0, 0, 0, 0x10, 1}, "own 3=1"},
        {"another attribute alone", 0x0A, {1, 0x40, 0x20, 1}, nullptr},
        {"failed", 0x01, {0, 0, 0x86, 0x10, 1}, nullptr},
        {"short", 0x0A, {0, 0, 0x10}, nullptr},
        {"empty", 0x01, {}, nullptr},
        {"default response", 0x0B, {0, 0, 0x10, 1}, nullptr},
        {"not bound", 0x0A, {0, 0, 0x10, 1}, nullptr, "unbound"},
        {"another's", 0x0A, {0, 0, 0x10, 1}, nullptr, "foreign"},
        {"another cluster", 0x0A, {0, 0, 0x10, 1}, nullptr, "own", 8},
        {"the cluster's command", 0x0A, {0, 0, 0x10, 1}, nullptr, "own", 6, 1},
    };
    for (const auto& c : cases) {
        // The source endpoint becomes the number of the data point, hence the 3 in "own 3=1".
        user_zigbee_custom_radio_cbs().user_dev_report_cb({.dev_id = c.dev_id,
                                                           .cluster_id = c.cluster,
                                                           .src_ep = 3,
                                                           .cmd_type = c.cmd_type,
                                                           .command = c.command,
                                                           .msg = c.msg});
        EXPECT_EQ(take_calls(), c.report ? CALLS{c.report} : CALLS{}) << c.what;
    }
}

TEST(CustomSwitch, IsAskedForItsStateAndSwitchedByGang) {
    const GW_USER_DEV_CBS_S core = user_zigbee_custom_gateway_cbs();
    // Binding asks for the state: one frame to endpoint 255, whose payload lists the attributes
    // 0x0000, 0x4001, 0x4002, 0x8001, 0x8002 and 0x5000, each with its low byte first.
    core.dev_bind_ifm("own", 0);
    // Two of these become frames: 2 goes to endpoint 2 as command 1, and 6 to endpoint 6 as
    // command 0. The 7 and the 1, which isn't a boolean, are dropped.
    const std::vector dps = {dp_make(7, PROP_BOOL, 1), dp_make(2, PROP_BOOL, 1),
                             dp_make(1, PROP_VALUE, 1), dp_make(6, PROP_BOOL, 0)};
    core.dev_obj_cmd({.cid = "own", .dps = dps});
    core.dev_obj_cmd({.cid = "foreign", .dps = dps});
    EXPECT_THAT(take_calls(),
                ElementsAre("own>255 0:0 000001400240018002800050", "own>2 1:1 ", "own>6 1:0 "));
}

TEST(CustomSwitch, IsBoundByItsModelUnderTheConfiguredProduct) {
    const TY_Z3_CUSTOM_DEV_CBS_S radio = user_zigbee_custom_radio_cbs();
    // No product is configured yet, so this join binds nothing.
    radio.user_dev_join_cb({.dev_id = "early", .model_id = "TS0001"});
    const JSON_PTR config(cJSON_Parse(R"({"rori":{"zigbee":{"custom_pid":"ownswitch"}}})"));
    ASSERT_EQ(rori_set_config(config.get()), 0);
    radio.user_dev_join_cb({.dev_id = "short", .model_id = "TS000"});
    // The model matches in spite of its small letters and the extra one at the end. The version
    // 0x9B is 10 01 1011 in bits, which gives 2.1.11.
    radio.user_dev_join_cb({.dev_id = "own", .model_id = "ts0001x", .app_ver = 0x9B});
    radio.user_dev_leave_cb("own");
    // Looks at the list without taking it, or the bind would be gone before both calls are
    // compared.
    ASSERT_TRUE(eventually([] {
        const std::lock_guard lock(mtx);
        return !calls.empty() && calls.back() == "unbind own";
    }));
    EXPECT_THAT(take_calls(), ElementsAre("bind own 10 256 ownswitch 2.1.11", "unbind own"));
}

}  // namespace

DEV_IF_PTR rori_iot_get_dev_if(std::string_view id) {
    // "foreign" differs from "own" only in its uddd and "unbound" only in its bind flag, so each
    // case tests one condition. 0x100 is the 256 in the expected bind call.
    return std::make_shared<DEV_IF_S>(
        DEV_IF_S{.uddd = id == "foreign" ? 0x200u : 0x100u, .bind = id != "unbound"});
}
int rori_iot_fresh_dev_hb(std::string_view) {
    return 0;
}
int rori_iot_set_dev_hb_cfg(std::string_view, uint32_t, uint32_t, bool) {
    return 0;
}
int rori_iot_gw_bind_dev_ex(uint8_t tp, uint32_t uddd, uint32_t, std::string_view id,
                            std::string_view pk, std::string_view ver,
                            std::span<const SUBDEV_ATTR_S>, bool, std::string_view, int) {
    // Without the plus, tp would be printed as a character, and 10 is a line feed.
    return note((std::ostringstream()
                 << "bind " << id << ' ' << +tp << ' ' << uddd << ' ' << pk << ' ' << ver)
                    .str());
}
int rori_iot_gw_unbind_dev(std::string_view id) {
    return note("unbind " + std::string(id));
}
int dev_report_dp_json_async(std::string_view id, std::span<const OBJ_DP_S> dps) {
    return note(
        (std::ostringstream() << id << ' ' << +dps[0].dpid << '=' << dp_number(dps[0])).str());
}
int rori_zigbee_send_data(const TY_ZIGBEE_ZCL_FRAME_S& frame) {
    EXPECT_EQ(std::tuple(frame.profile_id, frame.cluster_id, frame.src_ep),
              std::tuple(0x104, 6, 1));
    return note((std::ostringstream()
                 << frame.dev_id << '>' << +frame.dst_ep << ' ' << +frame.cmd_type << ':'
                 << +frame.command << ' ' << uni_hex_to_ascs(frame.msg))
                    .str());
}
