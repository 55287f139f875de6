// What only `master` keeps or lets the cloud force.
#include "rori_z3/needs/settings.h"
#include "components/zigbee_svc/services/service_world.h"
#include "gw_cntl/gw_event.h"
#include "runtime/json_ptr.h"
#include "storage/rcd_db.h"
#include "zigbee_svc/master_only/rori_z3_force_param_set.h"
#include "zigbee_svc/master_only/rori_zigbee_smb_set.h"

namespace {

using Settings = Services;

std::string record(const char* table, const char* key) {
    std::string value;
    rcd_entry_kv_read(table, key, value);
    return hex({reinterpret_cast<const uint8_t*>(value.data()), value.size()});
}

TEST_F(Settings, EverySleepersTimeOutIsKeptAndApplied) {
    ASSERT_EQ(rcd_db_create("zig_ifo_sto_file", 44 * 200), 0);
    ASSERT_EQ(rcd_entry_kv_write("zig_ifo_sto_file", OTHER, "of an earlier run"), 0);
    EXPECT_EQ(rori_z3_dev_info_sto_del(OTHER), 0);

    for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(rori_z3_dev_info_sto_set(DEV, 60, true), 0);
    EXPECT_THAT(calls(), ElementsAre("heartbeat 60"));
    EXPECT_THAT(record("zig_ifo_sto_file", DEV),
                testing::MatchesRegex("0100000061303031.{64}3C000000"));
    uint32_t timeout_s = 0;
    EXPECT_EQ(rori_z3_dev_info_sto_get(DEV, timeout_s), 0);
    EXPECT_EQ(timeout_s, 60U);
    EXPECT_EQ(rori_z3_dev_info_sto_get(OTHER, timeout_s), -6);
}

TEST_F(Settings, ATimeOutCountsAlsoWithoutRoomForIt) {
    for (int n = 0; n < 200; ++n)
        ASSERT_EQ(rori_z3_dev_info_sto_set(std::to_string(n), 60, true), 0);
    EXPECT_EQ(rori_z3_dev_info_sto_set("0", 90, true), 0);  // as many as may be bound
    ASSERT_EQ(rori_z3_dev_info_sto_set("200", 60, true), 0);
    calls();
    EXPECT_NE(rori_z3_dev_info_sto_set(DEV, 90, true), 0);
    EXPECT_THAT(calls(), ElementsAre("heartbeat 90"));
}

TEST_F(Settings, TheSceneIntervalIsSetByTheCloudAndToldToIt) {
    const struct {
        const char* request;
        int ret;
        const char* answer;
    } cases[] = {
        {R"({"currentValue":150})", 0, R"(150,"errcode":0})"},
        {R"({"currentValue":75})", -2, R"(150,"errcode":1})"},
        {R"({"currentValue":"50"})", -9, R"(150,"errcode":1})"},
        {"", -2, R"(150,"errcode":1})"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(rori_zigbee_smb_interval_handler(JSON_PTR(cJSON_Parse(c.request)).get()), c.ret);
        EXPECT_THAT(calls(), ElementsAre(R"({"reqType":"ruleExecuteTimeInterval","currentValue":)" +
                                         std::string(c.answer)));
    }
    EXPECT_EQ(record("zig_smb_set_file", "zig_smb_param"), "96000000");

    rori_zigbee_smb_sce_interval_change(-1);  // as after a start, which is offline
    world().cloud_up = 0;
    EXPECT_EQ(rori_zigbee_smb_interval_report(), -607);
    EXPECT_EQ(rori_zigbee_smb_get_sce_interval(), 150);
    world().cloud_up = 1;
    for (const uint32_t connected : {1, 1}) {
        gw_event_publish(GW_EVT_NET_STAT, connected);
        settle();
    }
    EXPECT_THAT(requests(),
                ElementsAre(R"(setting.report{"ruleIntervalTimeInfo":"{\"availableValues\":)"
                            R"([-1,50,100,150,200],\"currentValue\":150}"})"));
    EXPECT_EQ(rori_zigbee_smb_set_del(), 0);
    EXPECT_EQ(rori_zigbee_smb_get_sce_interval(), -1);
    EXPECT_EQ(record("zig_smb_set_file", "zig_smb_param"), "");
}

TEST_F(Settings, OnlyAPowerThatIsTakenIsKept) {
    EXPECT_EQ(rori_z3_force_tx_power_set(5), -1);
    ASSERT_EQ(rcd_db_create("zb_force_param", 1024) +
                  rcd_entry_kv_write("zb_force_param", "zb_tx_power", "\xF6"),
              0);
    ASSERT_EQ(rori_z3_force_param_init(), 0);
    for (const int refused : {21, -71, 256 + 5}) EXPECT_EQ(rori_z3_force_tx_power_set(refused), -1);
    EXPECT_EQ(rori_z3_force_tx_power_get(), -10);
    EXPECT_EQ(record("zb_force_param", "zb_tx_power"), "F6");

    EXPECT_EQ(rori_z3_force_tx_power_set(0), 0);
    settle();
    EXPECT_EQ(messages(), hexes({"300B 00"}));
    EXPECT_EQ(record("zb_force_param", "zb_tx_power"), "00");
}

TEST_F(Settings, ForcedParametersAreCheckedAndSent) {
    const std::string key = "000102030405060708090A0B0C0D0E0F";
    for (const std::string& unsound : {key.substr(2), key + '0', 'x' + key.substr(1)})
        EXPECT_EQ(rori_z3_force_nwk_key_set(unsound), -1);
    EXPECT_EQ(rori_z3_force_cca_set(256), -1);
    EXPECT_EQ(rori_z3_force_nwk_seq_set(256), -1);
    for (const auto& [channel, flash] : {std::pair(27, 0), {15, 1}, {0, 0}, {256 + 15, 0}})
        EXPECT_EQ(rori_z3_force_channel_set(channel, flash), -1);
    EXPECT_THAT(messages(), IsEmpty());

    EXPECT_EQ(rori_z3_force_cca_set(3) + rori_z3_force_nwk_key_set(key), 0);
    EXPECT_EQ(rori_z3_force_nwk_fc_set(0x01020304), 0);
    EXPECT_EQ(rori_z3_force_nwk_seq_set(7), 0);
    EXPECT_EQ(rori_z3_force_nwk_param_apply(), 0);
    EXPECT_THAT(messages(),
                testing::UnorderedElementsAreArray(
                    hexes({"2012 03", "2020" + key, "2021 04030201", "2022 07000000", "202F"})));

    EXPECT_EQ(rori_z3_force_channel_set(26, 0), -1);
    EXPECT_THAT(messages(), testing::Contains("00221A").Times(3));
    world_.on_send = [&](const TY_Z3_MSG_S&) { world_.channel = 26; };
    EXPECT_EQ(rori_z3_force_channel_set(26, 0), 0);
}

}  // namespace
