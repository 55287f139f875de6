/*
 * Opens the joining window in its different kinds and follows, second by second, what the host is
 * told until it closes. run_until() moves the clock and keeps count of the seconds in now_s_, and
 * rori_z3_join_count_reset() plays a device that has joined. The normal window, the long one, the
 * install code and the window for one device each have rules for re-opening and for who may join.
 */
#include "rori_z3/command/window.h"

#include "components/rori_z3/layer_world.h"
#include "gw_cntl/gw_event.h"
#include "runtime/json_ptr.h"
#include "tests/test_clock.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// 18 bytes in hex: in a Zigbee install code of this length the last two are the checksum.
constexpr char CODE[] = "83fed3407a939723a5c639b26916d505c3b5";

class Window : public Layer {
protected:
    // The closing goes round by the event bus: without a subscriber that closes the window, only
    // the layer's own fallback would end it.
    void SetUp() override {
        start();
        // As the SDK does.
        gw_event_subscribe(GW_EVT_CTL_DEVADD, "test",
                           [](const uint32_t&) { return rori_z3_PermitJoin(0, false, 0); });
    }

    // Lets time pass, and gives what the host was told as "SECOND:VALUE".
    std::string run_until(int second) {
        // The second asked for is included, and now_s_ stays there for the next call. It must not
        // lie before now_s_, or the loop won't end. "2:60" sent at second 0 becomes "0:60".
        std::string told;
        for (settle();; pass_s(1), ++now_s_) {
            for (const std::string& message : sent())
                told += (told.empty() ? "" : " ") + std::to_string(now_s_) +
                        message.substr(message.find(':'));
            if (now_s_ == second) return told;
        }
    }

    static int install_code(const std::string& mac, const std::string& code, int time) {
        return rori_z3_install_code_engr_handle(R"({"data":{"mac":")" + mac +
                                                R"(","installCode":")" + code + R"(","time":)" +
                                                std::to_string(time) + "}}");
    }

    static int by_mac(const std::string& mac, int time) {
        const std::string json = R"({"mac":")" + mac + R"(","time":)" + std::to_string(time) + "}";
        // The temporary JSON_PTR keeps the tree alive until the handler has returned.
        return rori_z3_add_dev_with_mac_handle(JSON_PTR(cJSON_Parse(json.c_str())).get());
    }

    int now_s_ = 0;
};

TEST_F(Window, LastsAsLongAsItWasAskedFor) {
    const struct {
        const char* what;
        uint32_t seconds;
        std::vector<int> joins_at;
        const char* told;
    } cases[] = {
        {"a minute", 60, {}, "0:60 60:0"},
        {"not mistaken for the long one", 170, {}, "0:169 170:0"},
        {"the longest normal one", 254, {}, "0:254 254:0"},
        {"a late join gets its minute", 60, {50}, "0:60 110:0"},
        {"an early one is followed by re-openings", 90, {10}, "0:90 70:169 80:169 90:0"},
        {"the fifth re-opens at once", 60, {1, 2, 3, 4, 20}, "0:60 20:169 64:0"},
    };
    // The host is told 169 in place of 170, which is kept for the long window. A join guarantees
    // 60 s more: at 50 the end moves from 60 to 110. At 10 of 90 the end stays, but from 10 + 60 =
    // 70 on the radio is re-opened every 10 s. The fifth join re-opens at once and no longer moves
    // the end, which stays at 4 + 60 = 64.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        now_s_ = 0;
        ASSERT_EQ(rori_z3_PermitJoin(0, true, c.seconds), 0);
        std::string told = run_until(0);
        for (const int second : c.joins_at) {
            if (const std::string more = run_until(second); !more.empty()) told += ' ' + more;
            rori_z3_join_count_reset();
        }
        EXPECT_EQ(told + ' ' + run_until(270), c.told);
        EXPECT_FALSE(rori_z3_permit_is_open());
    }
}

TEST_F(Window, TheLongOneKeepsTheRadioOpenForAnHour) {
    ASSERT_EQ(rori_z3_PermitJoin(0, true, 255), 0);
    EXPECT_EQ(run_until(150), "0:170");
    rori_z3_join_count_reset();
    EXPECT_EQ(run_until(175), "160:170 170:170");
    // One leap instead of single seconds, so now_s_ is moved by hand: 175 + 3400 = 3575. The 10 s
    // beat goes on from there, and its first beat after 3600 closes the window.
    clock_pass(3'400'000);
    now_s_ += 3400;
    EXPECT_EQ(run_until(3620), "3575:170 3585:170 3595:170 3605:0");

    // A normal one takes its place whole.
    now_s_ = 0;
    ASSERT_EQ(rori_z3_PermitJoin(0, true, 1000), 0);
    ASSERT_EQ(rori_z3_PermitJoin(0, true, 30), 0);
    EXPECT_EQ(run_until(200), "0:170 0:30 30:0");
}

TEST_F(Window, AFailedSendChangesNothingAndALostEventStillEndsIt) {
    world_.sends_fail = true;
    EXPECT_EQ(rori_z3_PermitJoin(0, true, 60), -1);
    EXPECT_FALSE(rori_z3_permit_is_open());
    world_.sends_fail = false;

    // Removes the subscriber of SetUp, so nobody answers the event at the window's end.
    ty_unsubscribe_event("u@ctl.dev-add", "u@test");
    ASSERT_EQ(rori_z3_PermitJoin(0, true, 5), 0);
    EXPECT_EQ(run_until(10), "0:5 5:0");
}

TEST_F(Window, AnInstallCodeNeverOpensForAll) {
    gw_event_subscribe(GW_EVT_ADD_PERMIT_STAT, "test", [](const GW_PERMIT_STAT_S& stat) {
        note("permit %d %d %d", int(stat.dev_type), int(stat.permit), int(stat.timeout_s));
        return 0;
    });
    EXPECT_EQ(install_code("a0010000000000", CODE, 60), -2);
    EXPECT_EQ(install_code("a00100000000000g", CODE, 60), -2);
    EXPECT_EQ(install_code(LAMP_ID, CODE + 1, 60), -2);
    EXPECT_EQ(install_code(LAMP_ID, std::string("x") + (CODE + 1), 60), -2);
    EXPECT_EQ(install_code(LAMP_ID, CODE, -1), -9);
    EXPECT_EQ(rori_z3_install_code_engr_handle("{}"), -8);
    EXPECT_THAT(sent(), IsEmpty());

    ASSERT_EQ(install_code(LAMP_ID, CODE, 120), 0);
    Z3_INSTALL_CODE_S join;
    ASSERT_TRUE(host_decode(messages().at(0).payload, join));
    EXPECT_EQ(join.eui64, eui(LAMP_ID));
    EXPECT_EQ(join.code[0], 0x83);
    EXPECT_EQ(join.code[17], 0xB5);
    EXPECT_EQ(join.window_s, 120U);
    // Five joins would re-open a normal window at once and lengthen it. Here neither happens, as
    // that would let in devices without the code.
    for (int i = 0; i < 5; ++i) rori_z3_join_count_reset();
    EXPECT_EQ(run_until(200), "120:0");

    ASSERT_EQ(install_code(LAMP_ID, CODE, 120), 0);
    ASSERT_EQ(install_code(LAMP_ID, CODE, 0), 0);
    EXPECT_FALSE(rori_z3_permit_is_open());
    // The first window's end by itself isn't announced; the closing with time 0 is.
    EXPECT_THAT(calls(), ElementsAre("permit 3 1 120", "permit 3 1 120", "permit 3 0 0"));
}

TEST_F(Window, ForOneDeviceSendsTheOthersAwayAtItsClose) {
    constexpr char OWN_ID[] = "a001000000000003";
    add(OWN_ID, LAMP_UDDD);
    EXPECT_EQ(by_mac("a001", 60), -9);
    ASSERT_EQ(by_mac("A001000000000001", 60), 0);
    EXPECT_TRUE(rori_z3_permit_admits(LAMP_ID));
    EXPECT_FALSE(rori_z3_permit_admits(OTHER_ID));
    EXPECT_FALSE(rori_z3_permit_admits(OTHER_ID));
    EXPECT_FALSE(rori_z3_permit_admits(OWN_ID));

    ASSERT_EQ(rori_z3_PermitJoin(0, false, 0), 0);
    settle();
    // OTHER_ID was turned away twice but is deleted once. OWN_ID was turned away too, but it is
    // one of our devices and stays.
    EXPECT_THAT(calls(), ElementsAre("delete a001000000000002"));
    EXPECT_TRUE(rori_z3_permit_admits(OTHER_ID));

    ASSERT_EQ(by_mac(LAMP_ID, 60), 0);
    ASSERT_EQ(rori_z3_PermitJoin(0, true, 60), 0);
    EXPECT_TRUE(rori_z3_permit_admits(OTHER_ID));
}

}  // namespace
