/*
 * Pairs a blaster with the kitchen panel, gives it a remote with a small library, and has the
 * panel set a temperature through it. The result is checked at both ends: in the last command that
 * reached the blaster, and in the setpoint that the cloud holds. The adding must have succeeded
 * first, because it fills in the ids that the check uses.
 */
#include "tests/home/bad_day/air_conditioner.h"

#include <gtest/gtest.h>

#include "tests/eventually.h"

namespace {

constexpr int SETPOINT_DP = 103, COLDEST = 20;
// Has keys for the temperatures 20 and 21 only, the two that the check below chooses between.
constexpr char LIBRARY[] = R"({"head":"020ED800000000000500140014003C00961130","keyCodeList":[)"
                           R"({"key":"power_on","keyId":1,"compressPulse":"01%$0003A0@^"},)"
                           R"({"key":"M0_T20_S0","keyId":2,"compressPulse":"01%$0003A0@^"},)"
                           R"({"key":"M0_T21_S0","keyId":3,"compressPulse":"01%$0003A0@^"}]})";

}  // namespace

bool add_air_conditioner(DAY_S& day) {
    day.blaster = pair_at(day.home, day.kitchen->machine, "blaster");
    if (day.blaster.empty()) return false;
    day.air_conditioner = day.home.cloud.add_remote(day.blaster, "air", LIBRARY);
    const auto has_codes = [&] {
        return !day.kitchen->machine.radio.state(day.blaster)->blaster.files.empty();
    };
    return !day.air_conditioner.empty() && eventually(has_codes);
}

void expect_air_conditioner_to_obey(DAY_S& day) {
    TestPanel& panel = *day.kitchen;
    const auto setpoint = [&] {
        return day.home.cloud.home().devices[day.air_conditioner].dps[SETPOINT_DP];
    };
    // Always differs from what the cloud has: 20 there makes it 21, while 21 or no value yet makes
    // it 20.
    const std::string wanted = std::to_string(COLDEST + (setpoint() == std::to_string(COLDEST)));
    day.journal.add("# the air conditioner is set to " + wanted);
    const std::string id = day.home.cloud.screen_id(day.air_conditioner);
    const TestPanel::ANSWER_S handle = panel.ask("handle open " + id);
    ASSERT_EQ(handle.status, 0);

    const auto has_signalled = [&] {
        const auto commands = panel.machine.radio.state(day.blaster)->blaster.commands;
        // Only the last command counts, since an earlier one may have carried the same
        // temperature.
        return !commands.empty() && commands.back().find("_T" + wanted + '_') != std::string::npos;
    };
    ASSERT_TRUE(eventually([&] {
        return panel.does("handle dps " + handle.text) &&
               panel.does("handle set " + handle.text + " temp_set " + wanted) &&
               soon(has_signalled);
    })) << "the blaster is dark";
    EXPECT_TRUE(eventually([&] { return setpoint() == wanted; })) << "the cloud has " << setpoint();
    (void)panel.does("handle close " + handle.text);
}
