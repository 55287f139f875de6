// The start of a gateway, from the application's first call to "gw.base.run".
#include "rori_iot_sdk/rori_iot_sdk.h"

#include <gmock/gmock.h>

#include <thread>

#include "components/rori_iot_sdk/sdk_world.h"
#include "components/storage/store_test.h"
#include "runtime/event_bus.h"
#include "storage/rori_ws_db.h"

using testing::ElementsAreArray;
using testing::IsEmpty;

namespace {

using NOTES_S = std::vector<std::string>;

NOTES_S all(std::initializer_list<NOTES_S> parts) {
    NOTES_S out;
    for (const NOTES_S& part : parts) out.insert(out.end(), part.begin(), part.end());
    return out;
}

// The gateway's information goes to the cloud whenever a thread is free.
NOTES_S take_ordered_notes() {
    NOTES_S notes = take_notes();
    std::erase_if(notes, [](const std::string& note) { return note.starts_with("api "); });
    return notes;
}

const NOTES_S CORE = {"event db.init", "event early.init", "mqc_app_init", "log_seq_init",
                      "rori_tls_init"};
const NOTES_S GATEWAY_ROLE = {"rori_iot_gw_subdev_init",
                              "subdev_sto_gw_schema_restore",
                              "home_security_alarm_flag_migrate",
                              "subdev_base_reg_sf_cbs",
                              "gw_reli_http_report_init",
                              "gw_mq_ctrl_init",
                              "lan option 5",
                              "lan option 3",
                              "lan option 6",
                              "gw_subdev_reg_mgr_cbs"};
const NOTES_S LINKS = {"rori_svc_wired_init", "rori_wifi_link_init", "rori_bt_link_init",
                       "rori_iot_wifi_netcfg_init"};
const NOTES_S CLEARING = {"gw_subdev_sto_clear", "group_scene_data_clear",
                          "scene_linkage_rule_storage_clear_all", "home_security_clear_save_data"};
const NOTES_S INITIALISED = {"event dev.init",       "gw_meta_cap_report",  "gw_subdev_init",
                             "gw_engineer_init_pre", "log_seq_set_max_cnt", "cloud_operation_init"};
const NOTES_S SDK_START = {"rori_iot_gw_subdev_start",
                           "rori_gw_subdev_hb_cfg_start",
                           "rori_iot_reg_online_notify_cb",
                           "event u@sub.run",
                           "request gwNetStat",
                           "event u@stat.init",
                           "request qryLQI",
                           "started"};
const NOTES_S RUN = {"mqtt start",
                     "timers",
                     "upgrade",
                     "event dev.run",
                     "group_scene_serve_init",
                     "lan_dev_base_module_init",
                     "scene_linkage_init",
                     "lan_scene_linkage_init",
                     "home_security_init",
                     "gw_subdev_active"};
const NOTES_S CONNECTED = {
    "scene_linkage_update_from_server", "lan_scene_linkage_master_stat_cb 1", "gw_subdev_on_mq_con",
    "group_scene_query_delay_start",    "group_scene_relation_query_start",   "home_security_init"};
const NOTES_S LOST = {"lan_scene_linkage_master_stat_cb 0"};
const NOTES_S DONE = {"event gw.base.run"};

void go_home() {
    world.cloud = [](auto, auto) { return ANSWER_S{activation_answer("1")}; };
    bind("AYabcdefghprod");
    settle();
}

TEST(Sdk, StartsTheServicesInOrder) {
    const TempDir dir;
    one_life([&] {
        start_gateway(dir.path());
        EXPECT_THAT(take_ordered_notes(),
                    ElementsAreArray(all(
                        {CORE,
                         {"event prod.chg"},
                         GATEWAY_ROLE,
                         LINKS,
                         {"timers reset"},
                         CLEARING,
                         INITIALISED,
                         SDK_START,
                         {"event devos.stat.chg", "svc_netcfg_qrcode_start", "links opened 7"}})));
        go_home();
        EXPECT_THAT(
            take_ordered_notes(),
            ElementsAreArray(all({{"gw_subdev_sigmesh_sync", "event devos.stat.chg"}, RUN, DONE})));
        EXPECT_EQ(rori_iot_sdk_start(), 0);
        EXPECT_THAT(take_ordered_notes(), IsEmpty()) << "once is enough";
    });
    one_life([&] {
        start_gateway(dir.path());
        EXPECT_THAT(take_ordered_notes(),
                    ElementsAreArray(all({CORE,
                                          GATEWAY_ROLE,
                                          LINKS,
                                          INITIALISED,
                                          SDK_START,
                                          {"event devos.stat.chg", "links opened 1"},
                                          RUN,
                                          DONE})));
    });
}

void publish(const char* event) {
    std::thread([=] { (void)ty_publish_event(event, nullptr); }).join();
}

TEST(Sdk, SyncsWithTheCloudWhenItsServicesRun) {
    const TempDir dir;
    one_life([&] {
        start_gateway(dir.path());
        go_home();
        take_notes();
        publish("mqtt.con");
        EXPECT_THAT(take_ordered_notes(), ElementsAreArray(CONNECTED));
        publish("mqtt.disc");
        EXPECT_THAT(take_ordered_notes(), ElementsAreArray(LOST));
    });
    const auto end_of_start = [&](const std::function<void()>& on_mqtt_start) {
        world.on_mqtt_start = on_mqtt_start;
        start_gateway(dir.path());
        NOTES_S notes = take_ordered_notes();
        notes.erase(notes.begin(), std::ranges::find(notes, RUN.front()));
        return notes;
    };
    one_life([&] {  // connected before they run
        EXPECT_THAT(end_of_start([] { publish("mqtt.con"); }),
                    ElementsAreArray(all({RUN, CONNECTED, DONE})));
    });
    one_life([&] {
        EXPECT_THAT(end_of_start([] {
                        publish("mqtt.con");
                        publish("mqtt.disc");
                    }),
                    ElementsAreArray(all({RUN, DONE})));
    });
    one_life([&] {  // each word has its turn, and the last one is true
        sdk_world.during_sync = [] {
            publish("mqtt.disc");
            publish("mqtt.con");
            publish("mqtt.disc");
        };
        EXPECT_THAT(end_of_start([] { publish("mqtt.con"); }),
                    ElementsAreArray(all({RUN, CONNECTED, LOST, DONE})));
    });
}

TEST(Sdk, ForgetsTheHomeOfAnotherIdentity) {
    const TempDir dir;
    one_life([&] {
        start_gateway(dir.path());
        go_home();
    });
    const auto clearings = [&](const std::string& uuid) {
        start_gateway(dir.path(), uuid);
        return count_notes(CLEARING.front());
    };
    one_life([&] {
        EXPECT_EQ(clearings("uuid1"), 0);
        ASSERT_EQ(wd_common_delete("gw_bi"), 0);
    });
    one_life([&] { EXPECT_EQ(clearings("uuid1"), 0) << "a lost record is no other identity"; });
    one_life([&] { EXPECT_EQ(clearings("uuid2"), 1); });
    one_life([&] { EXPECT_EQ(clearings("uuid2"), 0); });
    one_life([&] {  // the power fails before anything is cleared
        ASSERT_EQ(ws_db_init(dir.path()), 0);
        GW_BI identity;
        identity.uuid = "uuid3";
        identity.auth_key = "auth1";
        ASSERT_EQ(rori_iot_set_gw_prod_info(identity), 0);
    });
    one_life([&] { EXPECT_EQ(clearings("uuid3"), 1); });
    one_life([&] {  // the power fails before a reset takes effect
        start_gateway(dir.path(), "uuid3");
        go_home();
        ASSERT_EQ(wd_common_write(GW_PROD_CHG_KEY, "1"), 0);
    });
    one_life([&] { EXPECT_EQ(clearings("uuid3"), 0); });
}

}  // namespace
