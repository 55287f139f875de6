// From a frame of the private protocol to the cloud.
#include "components/rori_z3/commands/command_world.h"
#include "components/smart_frame/engine_world.h"
#include "rori_z3/dp_record.h"
#include "rori_z3/frames/own_cluster.h"
#include "rori_z3/own_cluster/send.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/report/link_filter.h"
#include "runtime/uni_codec.h"
#include "subdev/subdev_core.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// Hands a frame of cluster EF00 straight to the receiver. `number` tells a repeated frame from a
// new one where the device counts its frames.
int receive(std::string_view records, uint8_t cmd_id = 2, const char* dev_id = DEV,
            std::optional<uint16_t> number = std::nullopt) {
    return rori_z3_com_pro_recv(frame_of(dev_id, 0xEF00, cmd_id, records), dev_id, number);
}

std::string times(int count, const std::string& text) {
    return count == 0 ? "" : text + times(count - 1, text);
}

using Reports = Commands;

TEST_F(Reports, AFrameCountsWholeOrNotAtAll) {
    // A record is the DP id, its type, two bytes of length and the value: DP 1, bool, 0001, true.
    const std::string good = "0101000101";
    const std::string shown = R"({"1":true})";
    const struct {
        const char* what;
        std::string records;
        // A malformed record or too many of them rejects the frame as a whole, even where a
        // complete raw DP stands in front. A DP that the engine refuses does not hold back its
        // neighbours. Up to three spare bytes, too few for a record's head, are ignored, and a
        // bool longer than one byte counts by its first.
        int ret;
        TEXTS out;
    } cases[] = {
        {"raw between objects",
         good + "08000001AA 0402000400000064 08000001BB",
         0,
         {R"({"8":"qg=="})", R"({"8":"uw=="})", shown, R"({"4":100})"}},
        {"a raw DP that the engine refuses", "09000001AA" + good, -6, {shown}},
        {"three bytes of padding", good + "000000", 0, {shown}},
        {"no record", "0000", 0, {}},
        {"long bool, short bitmap", "010100020107 070500020102", 0, {shown, R"({"7":258})"}},
        {"a text with a NUL", "05030003610062", 0, {R"({"5":"a"})"}},
        {"one that the engine refuses", "0604000109" + good, 0, {shown}},
        {"20", times(20, good), 0, {shown}},
        {"21", times(21, good), -1, {}},
        {"cut, behind a raw one", "08000001AA 0503000A616263", -2, {}},
        {"bool 2", good + "0201000102", -1, {}},
        {"empty bool", good + "02010000", -1, {}},
        {"empty enum", good + "06040000", -1, {}},
        {"value of 2 bytes", good + "040200020001", -1, {}},
        {"bitmap of 3 bytes", good + "07050003000001", -1, {}},
        {"type 8", good + "0208000101", -4, {}},
    };
    // With the filter off, the messages carry no mark such as "sync" and can be compared as plain
    // JSON.
    filterlink_set_timeouts(FILTERLINK_NEVER);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        add(DEV, MODULE);
        EXPECT_EQ(receive(c.records), c.ret);
        EXPECT_EQ(out(), c.out);
    }
    EXPECT_EQ(receive(good, 98), -1);
    EXPECT_EQ(receive(good, 2, OTHER), -1);
    EXPECT_EQ(out(), TEXTS{});
}

TEST_F(Reports, AnEventThatIsToldAgainIsOne) {
    add(DEV, MODULE, 0,
        R"([{"id":1,"mode":"ro","trigger":"direct","property":{"type":"enum","range":["press"]}},
            {"id":2,"mode":"rw","trigger":"direct","property":{"type":"bool"}},
            {"id":3,"mode":"ro","trigger":"direct",
             "property":{"type":"value","min":0,"max":99,"scale":0,"step":1}}])");
    filterlink_set_timeouts(FILTERLINK_NEVER);
    const std::string press = "0104000100", state = "0201000101", energy = "0302000400000005";
    const struct {
        const char* what;
        // Counted from the row before. The third press comes 500 ms after the reported one and is
        // still a repeat; the next comes after 900 ms and is new. A frame number overrides the
        // time: 8 is a new step just 50 ms after 7 was repeated.
        int64_t after_ms;
        std::string records;
        size_t reports;
        std::optional<uint16_t> number = {};
    } cases[] = {
        {"a press", 1000, press, 1},        {"again", 200, press, 0},
        {"and again", 300, press, 0},       {"the next press", 400, press, 1},
        {"a state", 0, state, 1},           {"the answer to a second command", 0, state, 1},
        {"an amount", 0, energy, 1},        {"as much again", 0, energy, 1},
        {"a knob's step", 0, press, 1, 7},  {"again", 100, press, 0, 7},
        {"the next step", 50, press, 1, 8},
    };
    for (const auto& c : cases) {
        clock_pass(c.after_ms);
        receive(c.records, 2, DEV, c.number);
        EXPECT_EQ(out().size(), c.reports) << c.what;
    }
}

TEST(DpRecords, ComeBackAsWrittenAndNoCutOneIsTaken) {
    OBJ_DP_S array = dp_make(9, PROP_ARRAY, 0);
    array.value.dp_str = std::string("\0\1\0", 3);
    // The values are the awkward ones: the smallest integer, and an array with zero bytes, which
    // must come back by its length and not end at the first zero.
    const DP_OBJ_CMD_S cmd = {.dps = {number(2, INT32_MIN), dp_make_text(3, "ab"), array}};
    std::vector<uint8_t> whole;
    ASSERT_EQ(rori_z3_com_pro_build_dps({.obj = &cmd}, whole), 0);
    ASSERT_EQ(uni_hex_to_ascs(whole), "020200048000000003030002616209070003000100");

    std::string counts;
    Z3_DP_FRAME_S frame;
    for (auto end = whole.begin(); end++ != whole.end();) {
        const int ret = rori_z3_dp_frame_decode(std::vector(whole.begin(), end), frame);
        counts += ret == 0 ? std::to_string(frame.objects.size()) : "-";
    }
    // One character for each prefix of 1 to 21 bytes. The records end at bytes 8, 14 and 21. Up to
    // three bytes beyond a record are taken as padding, and from the fourth on there is a head
    // whose value is missing, so the prefix is refused.
    EXPECT_EQ(counts, "000----1111--2222---3");
    EXPECT_EQ(dp_number(frame.objects.at(0)), INT32_MIN);
    EXPECT_EQ(frame.objects.at(2).value.dp_str, array.value.dp_str);
}

TEST_F(Reports, ARawOneDoesNotWaitForTheBroker) {
    add(DEV, MODULE);
    world().on_publish = nullptr;  // and the clock stands, so a wait would never end
    const uint8_t byte = 0xAA;
    EXPECT_EQ(rori_z3_dev_report_raw_dp(DEV, 8, {&byte, 1}, 0), 0);
    EXPECT_EQ(world_take(&WORLD_S::published).size(), 1U);
}

TEST_F(Reports, WhatHasNoSchemaGoesToTheCache) {
    add(DEV, MODULE);
    const DPS dps = {on(1)};
    const uint8_t byte = 0xAA;
    // DP 99 (0x63) is not in the schema, but that is no failure of the frame.
    EXPECT_EQ(receive("6301000101"), 0);
    EXPECT_EQ(rori_z3_dev_report_obj_dp(OTHER, dps, CLOUD_QUERY_TYPE), -6);
    EXPECT_EQ(rori_z3_dev_report_raw_dp(OTHER, 8, {&byte, 1}), -6);
    // The variants without a hook return the same -6 and leave nothing in the cache, so five calls
    // make three entries.
    EXPECT_EQ(rori_z3_dev_report_obj_dp_nohook(OTHER, dps, NONE_QUERY_TYPE), -6);
    EXPECT_EQ(rori_z3_dev_report_raw_dp_nohook(OTHER, 8, {&byte, 1}, 3), -6);
    EXPECT_EQ(out(), (TEXTS{"cache stray 99 type1", "cache 1 type2", "cache raw 8"}));
}

class LinkFilter : public Commands {
protected:
    LinkFilter() { add(DEV, MODULE); }

    // The form in which a new value of DP 4 reaches the cloud.
    std::string form(uint8_t cmd_id = 2) {
        // Clears the query frames of ask(), so that the report is the first text. The value rises
        // with every call, so it is not dropped as unchanged.
        out();
        receive("04020004" + uni_hex_to_ascs(ByteWriter().be32(++value_).view()), cmd_id);
        const std::string message = out().at(0);
        return message.back() == '}' ? "plain" : message.substr(message.find(' ') + 1);
    }

    // True if the filter is on 1 ms before the given time and off at it. The clock is then `ms`
    // further on.
    static bool ends_after(int64_t ms) {
        clock_pass(ms - 1);
        const bool was_on = filterlink_is_enabled();
        clock_pass(1);
        return was_on && !filterlink_is_enabled();
    }

    static void ask() { EXPECT_EQ(rori_z3_com_pro_query(frame_of(DEV)), 0); }

    uint32_t value_ = 0;
};

TEST_F(LinkFilter, IsOnFromTheStartAndAfterARejoin) {
    // The clock is moved first to show that the 30 seconds count from the start of the filter and
    // not from zero.
    clock_pass(100'000);
    ASSERT_EQ(filterlink_disable_init(), 0);
    filterlink_extend(15'000);  // shortens nothing
    EXPECT_TRUE(ends_after(30'000));
    // A release shortens a window that is open, but opens none.
    filterlink_release(3000);
    EXPECT_FALSE(filterlink_is_enabled()) << "no device was asked";
    filterlink_extend(15'000);
    EXPECT_TRUE(ends_after(15'000));
    EXPECT_EQ(filterlink_set_timeouts(5), -1);
}

TEST_F(LinkFilter, IsHeldByTheQueriesAfterTheStart) {
    ASSERT_EQ(filterlink_disable_init(), 0);
    // Twenty queries 5 seconds apart last 100 seconds, far beyond the first 30, because each hold
    // renews the window. The release then leaves 3 seconds for the last answers.
    for (int query = 0; query < 20; ++query) {
        filterlink_hold();
        clock_pass(5000);
    }
    EXPECT_TRUE(filterlink_is_enabled());
    filterlink_release(3000);
    EXPECT_TRUE(ends_after(3000));
}

TEST_F(LinkFilter, EndsWhenTheQueriesPause) {
    ASSERT_EQ(filterlink_disable_init(), 0);
    filterlink_hold();
    EXPECT_TRUE(ends_after(30'000));
    filterlink_hold();  // they go on
    EXPECT_TRUE(filterlink_is_enabled());
}

TEST_F(LinkFilter, TheEndOfTheQueriesCutsNoRejoinShort) {
    ASSERT_EQ(filterlink_disable_init(), 0);
    filterlink_hold();
    filterlink_extend(15'000);
    // The release asks for 3 seconds, but the rejoin was promised 15, and the later end counts.
    filterlink_release(3000);
    EXPECT_TRUE(ends_after(15'000));
}

TEST_F(LinkFilter, SetToNeverIsNeverOn) {
    ASSERT_EQ(filterlink_set_timeouts(FILTERLINK_NEVER) + filterlink_disable_init(), 0);
    // Each of these would switch the filter on or make the next value a "sync" under other
    // settings.
    filterlink_hold();
    filterlink_extend(15'000);
    ask();
    EXPECT_EQ(form(), "plain");
}

TEST_F(LinkFilter, TakesTheFirstValueAfterAQueryForState) {
    ASSERT_EQ(filterlink_set_timeouts(FILTERLINK_FOREVER) + filterlink_disable_init(), 0);
    // Neither a release nor more than a day ends a filter that is set to last forever.
    filterlink_release(0);
    clock_pass(100'000'000);
    EXPECT_EQ(form(), "sync") << "no value was known";
    EXPECT_EQ(form(), "plain");

    ask();
    // An answer counts for less than 30 seconds after the query. Up to then the first value of a
    // DP is taken as its state ("sync"), and what follows as a change.
    clock_pass(29'999);
    EXPECT_EQ(form(), "sync");
    ask();
    EXPECT_EQ(form(), "plain") << "a second query keeps what was told";
    // The earlier query has run out by now, so this one starts afresh and DP 4 counts as untold
    // again.
    clock_pass(30'000);
    ask();
    EXPECT_EQ(form(), "sync");

    clock_pass(30'000);
    ask();
    clock_pass(30'000);
    EXPECT_EQ(form(), "plain") << "too late";

    ask();
    EXPECT_EQ(form(11), "sync");
    EXPECT_EQ(form(), "plain") << "it has told all";
}

TEST_F(LinkFilter, ASleeperTellsOnlyEventsAndAllAtOnce) {
    add(DEV, MODULE | UDDD_SLEEPY);
    // Command 11 from a sleeper gives one message for both DPs, where the frames in
    // AFrameCountsWholeOrNotAtAll give one for each. Without a query it is an event and carries no
    // mark.
    EXPECT_EQ(receive("0101000101 0201000100", 11), 0);
    EXPECT_EQ(out(), TEXTS{R"({"1":true,"2":false})"});

    ask();
    out();
    EXPECT_EQ(receive("0101000100", 11), 0);
    EXPECT_EQ(receive("0101000101", 2), 0);
    EXPECT_EQ(out(), (TEXTS{R"({"1":false} sync)", R"({"1":true})"})) << "first it has answered";
}

TEST_F(LinkFilter, ForcesAFirstValueOnlyWhileItIsOn) {
    const auto report = [](const char* id, int value, uint8_t type, bool first_dp) {
        return rori_z3_dev_report_obj_dp(id, DPS{number(4, value)}, type, first_dp);
    };
    add(OTHER, MODULE);
    ASSERT_EQ(filterlink_disable_init(), 0);
    report(DEV, 1, NONE_QUERY_TYPE, true);
    report(OTHER, 2, NONE_QUERY_TYPE, false);
    clock_pass(30'000);
    // The same flag for a first value forces nothing once the 30 seconds are over. Of the two
    // queries below for the unchanged 3, one brings a message.
    report(DEV, 3, NONE_QUERY_TYPE, true);
    report(DEV, 3, GATEWAY_QUERY_TYPE, false);
    report(DEV, 3, CLOUD_QUERY_TYPE, false);
    EXPECT_EQ(out(), (TEXTS{R"({"4":1} query)", R"({"4":2})", R"({"4":3})", R"({"4":3} query)"}));
}

TEST_F(LinkFilter, AHookMayAskAgain) {
    ask();
    // The hook sends a query in the middle of a report, so no lock that a query needs may be held
    // then. The value is still the answer to the first query.
    world_.on_report = ask;
    EXPECT_EQ(receive("0101000101"), 0);
    EXPECT_EQ(out(), (TEXTS{"EF00:03 ep1", "EF00:03 ep1", R"({"1":true} sync)"}));
}

TEST_F(Reports, ADeviceTellsItsNewAbilities) {
    constexpr uint32_t KEPT = 0x200 | UDDD_SLEEPY;
    const auto name = [](const std::string& digits) {
        return "00" + uni_hex_to_ascs(bytes_of("_TZ" + digits + "_homedps000000001"));
    };
    const struct {
        const char* what;
        uint32_t uddd;
        uint8_t cmd_id;
        std::string payload;
        int status;
        // By default the flags stay as they were, which holds for all rows with a status other
        // than 0. The initializer reads `uddd`, so that member has to be declared before it.
        uint32_t new_uddd = uddd;
        uint32_t new_uddd2 = UDDD2_FAST_JOINED | UDDD2_MCU_QUERY;
    } cases[] = {
        {"set and cleared", KEPT | UDDD_TY_PRO, 0, name("1288") + "0041", 0,
         KEPT | UDDD_STD_DP | UDDD_RELIABLE_VER_1,
         UDDD2_FAST_JOINED | UDDD2_BIG_DATA | UDDD2_ABILITY_15},
        {"another command", MODULE, 1, name("10"), 1},
        {"no such name", MODULE, 0, "004142", 2},
        {"another record", MODULE, 0, "01", 4},
        {"empty", MODULE, 0, "", 4},
        {"a lock without encryption", LOCK, 0, name("42"), 3},
        {"a lock without its queue", LOCK, 0, name("41"), 3},
        {"a lock with an MCU", LOCK, 0, name("C3"), 0, LOCK | UDDD_MCU_UPDATE, UDDD2_FAST_JOINED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        add(DEV, c.uddd, UDDD2_FAST_JOINED | UDDD2_MCU_QUERY);
        device_says(DEV, 0xFC03, c.cmd_id, c.payload);
        // Every frame is answered, also a rejected one, and the last digit is the status.
        EXPECT_EQ(out(), TEXTS{"FC03:00 ep1 010" + std::to_string(c.status)});
        EXPECT_EQ(rori_iot_get_dev_if(DEV)->uddd, c.new_uddd);
        EXPECT_EQ(rori_iot_get_dev_if(DEV)->uddd2, c.new_uddd2);
    }
}

TEST_F(Reports, NoPayloadOfALockIsLogged) {
    static std::mutex mtx;
    // The output stays registered when the test is over, so the string must outlive it. It is
    // allocated and not freed, and later log lines still find it.
    static auto& log = *new std::string;
    // The payloads are written at debug level; at a higher one the test would have nothing to
    // find.
    tal_log_set_level(LOG_LEVEL_DEBUG);
    tal_log_add_output_term("test", [](std::string_view line) {
        const std::lock_guard lock(mtx);
        log += line;
    });
    const auto log_of = [](uint32_t uddd) {
        add(DEV, uddd);
        const std::vector<uint8_t> secret = {0x5E, 0xC2, 0xE7};
        // The same three bytes take three ways: received in a record, sent as a raw DP and sent
        // directly.
        receive("080000035EC2E7");
        raw_command(8, secret);
        rori_z3_DevDataDown_Send(DEV, secret, 0xEF00, 0x20, Z3_CMD_CLUSTER);
        const std::lock_guard lock(mtx);
        return std::exchange(log, {});
    };
    // An ordinary module does show its payload. Without this check the log could be empty and the
    // search for the secret below would prove nothing.
    EXPECT_THAT(log_of(MODULE), HasSubstr("buffer(len:7): 080000035EC2E7"));
    for (const uint32_t uddd : {MODULE | UDDD_ENCRYPT, 0x900 | UDDD_TY_PRO})
        EXPECT_THAT(log_of(uddd), AllOf(HasSubstr("ComdataSend(len:3)"), Not(HasSubstr("5EC2E7"))));
}

}  // namespace
