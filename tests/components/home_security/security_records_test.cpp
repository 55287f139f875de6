// What outlasts a start.
#include "components/home_security/security_world.h"
#include "eventually.h"
#include "one_life.h"
#include "storage/rori_ws_db.h"
#include "test_clock.h"

using testing::AnyOfArray;
using testing::HasSubstr;

namespace {

// The mode, and the doors that are ignored. Joining asks so, also before the start.
std::string summary() {
    HOME_SECURITY_ALARM_INFO_S info;
    EXPECT_EQ(rori_iot_home_secruity_get_alarm_info(info), 0);
    std::string text = info.alarm_mode;
    // Asking for these two is enough: the rules in these tests name no door but door1 and door2.
    for (const std::string door : {"door1", "door2"})
        if (home_security_is_ignore_device(door)) text += ' ' + door;
    return text;
}

}  // namespace

TEST(SecurityPowerCut, LeavesAModeAndNoOtherModesIgnoredDevices) {
    const struct {
        const char *from, *to;
        // From "1" to "2" a cut may leave the old mode without its door or the new mode without
        // its door yet. "1 door2" and "2 door1" are not listed, so a list must never stand beside
        // a mode that it was not made for.
        TEXTS allowed;  // the last one at the end
    } cases[] = {
        {"0", "1", {"0", "1", "1 door1"}},
        {"1", "2", {"1 door1", "1", "2", "2 door2"}},
        {"1", "0", {"1 door1", "1", "0"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.from) + " to " + c.to);
        // The preparation sets the delays of both modes to 0. During a time to leave each door
        // counts as ignored, which would hide what the stored list really holds.
        cut_everywhere(
            open_store,
            [&] {
                (void)rori_iot_home_security_set("", "", R"({"1":0,"2":0})");
                set_mode(c.from);
            },
            [&] { set_mode(c.to); },
            [&](bool finished) {
                // A run that reached its end has just one right result, the last; a run that was
                // cut may show any state of the list.
                EXPECT_THAT(summary(), AnyOfArray(finished ? TEXTS{c.allowed.back()} : c.allowed));
            });
    }
}

// The door by which one leaves was open at the command, and is shut by the end of the time.
TEST(SecurityPowerCut, BeginsTheTimeToLeaveAnew) {
    // The folder outlives each life, so the next one starts from what the one before had stored.
    const TempDir dir;
    one_life([&] {
        open_store(dir.path());
        world.rules = [](auto, TEXTS& dev_ids) { return dev_ids = {"door1", "door2"}, 0; };
        ASSERT_EQ(set_mode("1"), 0);
    });
    one_life([&] {
        open_store(dir.path());
        // door1 is shut by now, so the rules name door2 alone. The summary still shows both until
        // the time is over; then the list keeps what was open at both ends: door1 and door2 at the
        // command, door2 now, which leaves door2.
        world.rules = [](auto, TEXTS& dev_ids) { return dev_ids = {"door2"}, 0; };
        EXPECT_EQ(summary(), "1 door1 door2") << "nothing raises an alarm yet";
        // The 60 s count from this start, not from the command in the life before, so at 59 s
        // nothing may have changed yet.
        clock_pass(59'000);
        EXPECT_EQ(summary(), "1 door1 door2");
        EXPECT_TRUE(clock_pass_until([] { return summary() == "1 door2"; }, 500));
        // Once this record is gone, the next life has no time to leave to begin again and shows "1
        // door2" at once.
        EXPECT_TRUE(eventually([] { return stored("secu_arming").empty(); }));
    });
    one_life([&] {
        open_store(dir.path());
        EXPECT_EQ(summary(), "1 door2");
    });
}

TEST(SecurityRecords, TellWhichEventsWereBeforeTheMode) {
    const TempDir dir;
    const char alarm[] = R"({"type":"ENTER_ALARM","tid":"t","sid":"c17000000000001","info":[]})";
    one_life([&] {
        open_store(dir.path());
        // A sid holds a letter, ten digits of seconds and four of a serial number. The mode is
        // newer if it came more than 30 s after the event: against 1700000000 an event at
        // 1699999969 is 31 s older and one at 1699999970 only 30 s. If one of the clocks isn't
        // set, or the asking device set the mode itself, the answer is no.
        const struct {
            const char* what;
            SECURITY_MODE_CMD_S given;
            TIME_S event_time;
            bool is_newer;
        } cases[] = {
            {"an old event", {"1", "u", "", "c17000000000001"}, 1699999969, true},
            {"clocks differ", {"1", "u", "", "c17000000000002"}, 1699999970, false},
            {"by another gateway", {"0", "", "", "d17000000000003"}, 1699999969, true},
            {"whose clock isn't set", {"0", "", "", "d00001000000004"}, 1699999969, false},
            {"nor is the lock's", {"1", "u", "", "c17000000000005"}, 100000, false},
            {"by the lock's own rule", {"0", "lock"}, 1699999969, false},
            {"by another's", {"1", "door"}, 1699999969, true},
            {"before an alarm", {"1", "u", "", "c16999999990006"}, 1699999969, false},
        };
        for (const auto& c : cases) {
            ASSERT_EQ(home_security_mode_set(c.given), 0);
            // The alarm's sid says 1700000000. In the last case the mode's says 1699999999, 30 s
            // after the event, and the answer stays no, so an alarm must not replace the time of
            // the mode.
            ASSERT_EQ(command(alarm), 0);
            EXPECT_EQ(home_security_mode_is_newer("lock", c.event_time), c.is_newer) << c.what;
        }
    });
    one_life([&] {
        open_store(dir.path());
        // The time of the last mode, 1699999999, has to come back from the store: 31 s before it
        // is old, 30 s is not.
        EXPECT_TRUE(home_security_mode_is_newer("lock", 1699999968));
        EXPECT_FALSE(home_security_mode_is_newer("lock", 1699999969));
    });
}

TEST(SecurityRecords, KeepTheirFormAndAnOddCommandsMode) {
    const TempDir dir;
    // Each of the 31 characters needs a backslash in JSON, so the stored mode takes twice its
    // length.
    const std::string odd = '"' + std::string(30, '\\');
    one_life([&] {
        open_store(dir.path());
        ASSERT_EQ(home_security_mode_set({.mode = "1", .sid = "c17000000000001"}), 0);
        // Compared as text, so the spacing and the order of the members count as well.
        EXPECT_STREQ(stored("home_secu").c_str(),
                     R"({"secu_mode":"1","en_def_time":60,"secu_sid_str":"c17000000000001" })");
        EXPECT_EQ(stored("ignore_list"), with_nul(R"(["door1"])"));
        ASSERT_EQ(home_security_mode_set({.mode = odd, .sid = std::string(40, 'c')}), 0);
    });
    one_life([&] {
        open_store(dir.path());
        EXPECT_EQ(home_security_get_mode(), odd);
    });
}

TEST(SecurityRecords, AreReadAgainAndWrittenAgainAfterAFailure) {
    const TempDir dir;
    one_life([&] {
        open_store(dir.path());
        // The failure of the store must not reach the caller: the mode holds in memory while
        // nothing is stored, and the writing is tried again as the clock goes on.
        store_fault_set(1, STORE_FAULT_E::fail);
        ASSERT_EQ(set_mode("1"), 0);
        EXPECT_EQ(home_security_get_mode() + stored("home_secu"), "1");
        EXPECT_TRUE(clock_pass_until([] { return !stored("ignore_list").empty(); }, 500));
    });
    one_life([&] {
        // Asked too early, the module answers with the mode of a first start. It must not keep
        // that answer, or the stored mode "1" would be hidden after the store opens.
        EXPECT_EQ(summary(), "0") << "the store is not open";
        open_store(dir.path());
        EXPECT_EQ(summary(), "1 door1 door2") << "the time to leave";
    });
}

TEST(SecurityRecords, AClearLeavesAllAsAfterAFirstStart) {
    const TempDir dir;
    const auto expect_fresh = [] {
        EXPECT_EQ(summary(), "0");
        EXPECT_EQ(home_security_get_alarm_status(), 0);
        ASSERT_EQ(set_mode("1"), 0);
        // The 5 that is set just below would appear here in the next round if the clearing left
        // it, in place of the usual 60.
        EXPECT_THAT(take_notes("702").back(), HasSubstr(R"("countdown":60)"));
        ASSERT_EQ(rori_iot_home_security_set("2", "", R"({"1":5})"), 0);
        ASSERT_EQ(home_secruity_set_alarm_status(1, SECURITY_FROM_CLOUD), 0);
        ASSERT_EQ(home_security_clear_save_data(), 0);
    };
    // The second call within a life finds what a clearing leaves in memory, the second life what
    // it leaves in the store.
    for (int life = 0; life < 2; ++life) {
        one_life([&] {
            open_store(dir.path());
            expect_fresh();
            expect_fresh();
        });
    }
}

TEST_F(Security, TheOldAlarmFlagMovesOnce) {
    // -6 is for an old record that doesn't exist, -8 for one that can't be parsed.
    EXPECT_EQ(home_security_alarm_flag_migrate(), -6);
    ASSERT_EQ(wd_common_write("gw_bi", "{"), 0);
    EXPECT_EQ(home_security_alarm_flag_migrate(), -8);
    ASSERT_EQ(wd_common_write("gw_bi", R"({"uuid":"u"})"), 0);
    // An old record without the flag reads as 0, and that answer must not settle the matter: the
    // flag written next is still taken over.
    EXPECT_EQ(home_security_get_alarm_flag(), 0);

    ASSERT_EQ(wd_common_write("gw_bi", R"({"alarm_flag":12})"), 0);
    EXPECT_EQ(home_security_get_alarm_flag(), 1);
    // The number is kept as text, filled up with NULs to 16 bytes, although the getter tells only
    // 0 or 1.
    EXPECT_EQ(stored("gw_alarm_flag"), "12" + std::string(14, '\0'));
    // From now on the module's own record decides, so a change of the old one has no effect.
    ASSERT_EQ(wd_common_write("gw_bi", R"({"alarm_flag":0})"), 0);
    EXPECT_EQ(home_security_get_alarm_flag(), 1);
}
