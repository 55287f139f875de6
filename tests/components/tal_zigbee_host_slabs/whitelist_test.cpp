#include <gmock/gmock.h>

#include <future>

#include "runtime/gw_thread_pool_temp.h"
#include "runtime/uni_time.h"
#include "subdev/subdev_core.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/join/rori_gw_host_whitelist.h"
#include "tal_zigbee_host_slabs/join/rori_whitelist_mgr.h"
#include "tests/test_clock.h"

namespace {

std::map<std::string, MQC_REQUEST_CB, std::less<>> handlers;
std::vector<std::string> published;
bool registry_full = false;

int request(const char* type, const char* json) {
    return handlers.at(type)(JSON_PTR(cJSON_Parse(json)).get());
}

}  // namespace

int mqc_app_reg_ext_proto(std::string_view req_type, MQC_REQUEST_CB handler) {
    handlers.emplace(req_type, handler);
    return 0;
}

int mqc_app_ext_proto_report(std::string_view json, int) {
    published.emplace_back(json);
    return 0;
}

int subdev_limit_over() {
    return registry_full;
}

TEST(Whitelist, HoldsTheCloudsDevicesForTheirTimeWhateverTheWallClockDoes) {
    clock_stop();
    ASSERT_EQ(gw_thread_pool_temp_init({}), 0);
    std::vector<std::string> told;
    std::promise<void> info_asked;
    ASSERT_EQ(rori_whitelist_mgr_init([&](const std::string& id,
                                          uint32_t s) { told.push_back(id + std::to_string(s)); },
                                      [&] { info_asked.set_value(); }),
              0);
    EXPECT_EQ(request("zigbee_join_whitelist", R"({"timeout":120,"cids":["a","b"]})"), 0);
    info_asked.get_future().wait();
    EXPECT_THAT(told, testing::ElementsAre("a120", "b120"));
    EXPECT_THAT(published, testing::IsEmpty());

    uni_time_set(2'000'000'000, true);
    clock_pass(120'000);
    EXPECT_TRUE(rori_whitelist_dev_check("a"));
    EXPECT_FALSE(rori_whitelist_dev_check("A"));
    whitelist_timeout_add("b", 5);
    clock_pass(1'000);
    EXPECT_FALSE(rori_whitelist_dev_check("a"));
    EXPECT_TRUE(rori_whitelist_dev_check("b"));
}

TEST(Whitelist, RefusesABadRequestWhole) {
    ASSERT_EQ(gw_thread_pool_temp_init({}), 0);
    const auto refused = [](const char* json, int result, int code) {
        SCOPED_TRACE(json);
        EXPECT_EQ(request("zigbee_join_whitelist", json), result);
        EXPECT_THAT(std::exchange(published, {}),
                    testing::ElementsAre(R"({"reqType":"zigbee_join_whitelist","errCode":)" +
                                         std::to_string(code) + '}'));
    };
    rori_whitelist_mgr_init(nullptr, nullptr);
    refused(R"({"timeout":1,"cids":["a"]})", -1, 0);

    rori_whitelist_mgr_init([](const std::string& id, uint32_t) { ADD_FAILURE() << id; }, nullptr);
    for (const char* json : {R"({"cids":["a"]})", R"({"timeout":"1","cids":["a"]})",
                             R"({"timeout":-1,"cids":["a"]})", R"({"timeout":1e10,"cids":["a"]})",
                             R"({"timeout":1,"cids":"a"})", R"({"timeout":1,"cids":["a",2]})"})
        refused(json, -8, 2);
    registry_full = true;
    refused("{}", -1, 1);
    EXPECT_FALSE(rori_whitelist_dev_check("a"));
}

TEST(Whitelist, TellsTheCloudTheNetworkButNotTheLog) {
    std::string log;
    tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 1024, [&](auto line) { log += line; });
    rori_whitelist_report_network_info({.panId = 0x1A2B,
                                        .extendedPanId = "1122334455667788",
                                        .nwk_key = {0xAB, 0xCD, 0xEF},
                                        .channel = 15});
    EXPECT_THAT(published,
                testing::ElementsAre(
                    R"({"reqType":"zigbee_network_info","info":{"zigChannel":15,"pan":"1a2b",)"
                    R"("expan":"1122334455667788",            )"
                    R"("nwkkey":"abcdef00000000000000000000000000"}})"));
    EXPECT_THAT(log, testing::HasSubstr(R"("nwkkey":"***")"));
}
