#include "svc_devos/runtime_report.h"

#include <gmock/gmock.h>

#include "components/svc_devos/devos_world.h"
#include "runtime/uni_time.h"

namespace {

TEST(RuntimeReport, TellsTheStateOfTheGateway) {
    const SUM_ZONE_S summer{.start = 1'709'000'000, .end = 1'710'000'000};
    uni_set_sum_zone_tbl({&summer, 1});
    ASSERT_EQ(uni_time_set(1'709'251'200, false), 0);
    ASSERT_EQ(gw_cntl_update([](GW_CNTL_S& gw) {
                  gw.gw_ai.time_z = "+01:00";
                  return 0;
              }),
              0);
    runtime_report();
    runtime_report();
    const auto notes = take_notes();
    ASSERT_EQ(notes.size(), 2u);
    for (const std::string& report : notes)
        EXPECT_THAT(report, testing::ContainsRegex(
                                R"(^runstat \{"time":17092512[0-9]{2},"sum-t":17092548[0-9]{2},)"
                                R"("mem":-1,"tz":"\+01:00","cpu":"[0-9]+:(100|[0-9]{1,2})%)"
                                R"((;[0-9]+:(100|[0-9]{1,2})%)*","rssi":0\}$)"));
}

}  // namespace
