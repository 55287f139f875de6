// A gateway joins a home and is removed from it, with the core's own cloud
// connection and a cloud that answers.
#include <gtest/gtest.h>

#include <atomic>

#include "components/storage/store_test.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "runtime/event_bus.h"
#include "smart_frame/dp_model.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_svc_devos.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/mqtt_direct.h"
#include "tests/eventually.h"
#include "tests/test_link.h"
#include "tools/cloud/stand_in_cloud.h"

namespace {

std::atomic<bool> running = false;
std::atomic<int> reset_type = -1;

void start_gateway(const std::string& folder, const std::string& cloud,
                   uint8_t stat = GW_STAT_FACTORY) {
    const std::string text =
        R"({"storage_path":")" + folder + R"(","rori":{"cloud":)" + cloud + "}}";
    const JSON_PTR config(cJSON_Parse(text.c_str()));
    ASSERT_EQ(rori_set_config(config.get()), 0);
    ASSERT_EQ(ws_db_init(folder), 0);
    test_link_set(true);
    ASSERT_EQ(mqc_app_init(), 0);
    ASSERT_EQ(rori_tls_init({}), 0);
    GW_BI identity;
    identity.uuid = "uuid1";
    identity.auth_key = "auth1";
    ASSERT_EQ(rori_iot_set_gw_prod_info(identity), 0);
    GW_WSM wsm;
    wsm.stat = stat;
    ASSERT_EQ(wd_gw_wsm_write(wsm), 0);
    GW_IOT_CBS_S cbs;
    cbs.reset_cb = [](int type) { reset_type = type; };
    set_gw_iot_cbs(cbs);
    (void)ty_subscribe_event("dev.run", "test", [](void*) {
        running = true;
        return 0;
    });
    DEVOS_INIT_PARAM_S firmware;
    firmware.product_key = "product1";
    firmware.sw_ver = "1.0.0";
    ASSERT_EQ(rori_svc_devos_init(firmware), 0);
}

TEST(DevOsAndCloud, JoinsAHomeAndIsRemoved) {
    const TempDir dir;
    StandInCloud cloud;
    ASSERT_EQ(cloud.start(dir / "cloud"), 0);
    ASSERT_EQ(cloud.add("uuid1", "auth1", "product1"), 0);
    ASSERT_EQ(cloud.schema("product1", R"([{"id":1,"mode":"rw","type":"obj",)"
                                       R"("property":{"type":"bool"}}])"),
              0);
    const std::string store = dir / "gateway/";
    std::filesystem::create_directory(store);
    start_gateway(store, cloud.config());

    rori_svc_mqtt_direct_reg_cb(
        [](std::string_view token) { (void)rori_devos_user_bind_token(token); });
    ASSERT_EQ(rori_svc_mqtt_direct_start(), 0);
    ASSERT_EQ(cloud.bind(), 0);
    ASSERT_TRUE(eventually([] { return running.load(); }));
    EXPECT_TRUE(cloud.wait_session());
    EXPECT_EQ(get_gw_dev_id(), cloud.device_id());
    ASSERT_TRUE(get_gw_dev_cntl());
    EXPECT_TRUE(get_gw_dev_cntl()->find(1));

    ASSERT_EQ(cloud.remove(), 0);
    (void)http_gw_dm_wifi_enable();  // any request tells the gateway
    EXPECT_TRUE(eventually([] { return reset_type == 1; }));
    GW_WSM wsm;
    EXPECT_EQ(wd_gw_wsm_read(wsm), 0);
    EXPECT_EQ(wsm.stat, GW_STAT_UNACTIVE);
    EXPECT_EQ(wsm.token, "");
}

// Else it would ask for ever, deaf to every phone.
TEST(DevOsAndCloud, GivesUpAHomeThatIsGoneWhenItsRecordsAreLost) {
    const TempDir dir;
    StandInCloud cloud;
    ASSERT_EQ(cloud.start(dir / "cloud"), 0);
    ASSERT_EQ(cloud.add("uuid1", "auth1", "product1"), 0);
    const std::string store = dir / "gateway/";
    std::filesystem::create_directory(store);
    start_gateway(store, cloud.config(), GW_STAT_ACTIVE);
    EXPECT_TRUE(eventually([] { return reset_type == 1; }));
    EXPECT_EQ(get_gw_active_stat(), GW_STAT_UNACTIVE);
}

}  // namespace
