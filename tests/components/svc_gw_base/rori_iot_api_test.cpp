#include "svc_gw_base/rori_iot_api.h"

#include <gtest/gtest.h>

#include "gw_cntl/gw_cntl.h"
#include "svc_rori_cloud/fw_upgrade.h"

namespace {

constexpr int STARTED = 11;  // by the upgrade service
constexpr int HOOKED = 12;
bool take_over = false;

TEST(RoriIotApi, LetsTheInstallerModeTakeOverUpgrades) {
    const auto start = [] { return rori_iot_upgrade_dev_fw({}, {}, {}, true, 512); };
    const auto progress = [](uint8_t type) {
        return rori_iot_dev_upgd_progress_rept(50, "", type, 0);
    };
    EXPECT_EQ(start(), STARTED);
    const int offline = progress(50);
    EXPECT_LT(offline, -2);
    EXPECT_EQ(progress(51), -2);

    rori_iot_api_pre_handle_set(
        {.upgrade_start =
             [](std::string_view, const FW_UG_S&, GET_FILE_CB, UPGRADE_NOTIFY_CB, bool report,
                uint32_t max_block, bool& handled) {
                 EXPECT_TRUE(report);
                 EXPECT_EQ(max_block, 512u);
                 handled = handled && take_over;
                 return HOOKED;
             },
         .upgrade_progress =
             [](uint32_t, std::string_view, uint8_t, uint32_t, bool& handled) {
                 handled = handled && take_over;
                 return HOOKED;
             }});
    EXPECT_EQ(start(), STARTED);
    EXPECT_EQ(progress(3), offline);
    take_over = true;
    EXPECT_EQ(start(), HOOKED);
    EXPECT_EQ(progress(3), HOOKED);
    EXPECT_EQ(progress(51), -2);
}

TEST(RoriIotApi, GivesTheSchemaOfADataPointForAsLongAsItIsHeld) {
    constexpr char SCHEMA[] =
        R"([{"id":4,"mode":"rw","property":{"type":"enum","range":["low","high"]}}])";
    const auto load = [](const char* schema) {
        gw_cntl_update([schema](GW_CNTL_S& gw) {
            gw.is_init = true;
            gw.gw_wsm.stat = GW_STAT_ACTIVE;
            return gw_create_dev_cntl("gw1", schema, gw.dev_cntl);
        });
    };
    load(SCHEMA);
    const auto prop = rori_iot_get_dp_prop("", 4);
    ASSERT_TRUE(prop);
    load("[]");
    EXPECT_EQ(prop->names.at(1), "high");
    EXPECT_FALSE(rori_iot_get_dp_prop("", 4));
}

TEST(RoriIotApi, ComparesTexts) {
    EXPECT_EQ(rori_iot_str_equal(std::nullopt, std::nullopt), 1);
    EXPECT_EQ(rori_iot_str_equal(std::nullopt, ""), 0);
    EXPECT_EQ(rori_iot_str_equal("a", "a"), 1);
    EXPECT_EQ(rori_iot_str_equal("a", "ab"), 0);
}

}  // namespace

int rori_svc_upgrade_start(std::string_view, const FW_UG_S&, GET_FILE_CB, UPGRADE_NOTIFY_CB, bool,
                           uint32_t) {
    return STARTED;
}
