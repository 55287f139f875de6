// The road of a command and a report with a real broker in between.
#include "components/svc_rori_cloud/test_gateway.h"
#include "network_link/network_link.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/sf_init.h"
#include "tests/eventually.h"

namespace {

constexpr char SCHEMA[] = R"([{"id":1,"mode":"rw","property":{"type":"bool"}},
    {"id":2,"mode":"rw","property":{"type":"value","min":0,"max":99}}])";

class DpCloud : public TestGateway {
protected:
    // The command callback is set before join(), so it is in place when the first command can
    // arrive. The schema follows afterwards, under the id that gw_if holds by then.
    void SetUp() override {
        TestGateway::SetUp();
        ASSERT_EQ(rori_svc_netmgr_linkage_init_all(0), 0);
        ASSERT_EQ(sf_init(), 0);
        // An application that does each command and reports it.
        gw_cntl_update([](GW_CNTL_S& gw) {
            gw.cbs.obj_cmd_cb = [](const SF_OBJ_CMD_S& cmd) {
                EXPECT_EQ(dev_report_dp_json_async(cmd.cid, cmd.dps), 0);
            };
            return 0;
        });
        join();
        gw_cntl_update(
            [](GW_CNTL_S& gw) { return gw_create_dev_cntl(gw.gw_if.id, SCHEMA, gw.dev_cntl); });
    }

    // The empty id means the gateway itself. The state may change only after the cloud has seen
    // the report, hence the polling.
    static bool is_confirmed(uint8_t dpid) {
        const auto dp = get_dev_dp_cntl("", dpid);
        return eventually([&] { return dp->pv_stat == PV_CONFIRMED; });
    }
};

TEST_F(DpCloud, CommandsComeInAndValuesGoOut) {
    // Makes a round trip: the callback from SetUp() reports the commanded value at once, and the
    // cloud waits for that report.
    ASSERT_EQ(cloud_.set("gw", 1, "true"), 0);
    EXPECT_TRUE(cJSON_IsTrue(cloud_.wait_report("gw", 1).get()));
    EXPECT_TRUE(is_confirmed(1));

    cloud_.broker_stop();
    // Until the gateway has noticed the loss, a report could still find a channel, and
    // DP_NO_CHANNEL below wouldn't be certain.
    ASSERT_TRUE(disconnects_.wait(1));
    const OBJ_DP_S value = {.dpid = 2, .type = PROP_VALUE, .value = {.dp_value = 42}};
    EXPECT_EQ(dev_report_dp_json_async("", {&value, 1}), DP_NO_CHANNEL);
    ASSERT_EQ(cloud_.broker_restart(), 0);
    const JSON_PTR late = cloud_.wait_report("gw", 2);  // by the sync after the connect
    EXPECT_EQ(cJSON_GetNumberValue(late.get()), 42);
    EXPECT_TRUE(is_confirmed(2));
}

}  // namespace
