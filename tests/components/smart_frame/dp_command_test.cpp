/*
 * Sends JSON commands through the engine and checks what reaches the application, what is
 * published in return and which data points are marked for repetition. A test hands a message to
 * one of the roads, then drains the records that the simulated world keeps; delivered() turns them
 * into short text such as "1=1 2=5". Reading a record empties it, so a later check sees just what
 * came after the earlier one. The first fixture covers decoding, answers, copies, hooks, queries
 * and queueing. The second stops the clock and moves it by hand, to time repetitions and see what
 * ends them.
 */
#include "smart_frame/dp_command.h"

#include <gmock/gmock.h>

#include <future>

#include "components/smart_frame/engine_world.h"
#include "eventually.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/plat_clock.h"
#include "runtime/sw_timer.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_reliable.h"
#include "smart_frame/dp_report.h"
#include "test_clock.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The gateway and the lamp share this table, and tests refer to its entries by id. 8 is read-only,
// 7 is raw, and 9 to 11 are an enum with two numbers after it, which the blinds test needs. The
// limits matter too: 1001 lies just beyond those of 2, and 99 is too much for an element of 6.
constexpr char SCHEMA[] = R"([
    {"id":1,"mode":"rw","property":{"type":"bool"}},
    {"id":2,"mode":"rw","property":{"type":"value","min":0,"max":1000}},
    {"id":3,"mode":"rw","property":{"type":"string","maxlen":20}},
    {"id":4,"mode":"rw","property":{"type":"enum","range":["low","high"]}},
    {"id":5,"mode":"rw","property":{"type":"bitmap","maxlen":32}},
    {"id":6,"mode":"rw","property":{"type":"array","maxSize":3,
        "elementTypeSpec":{"type":"value","min":0,"max":50}}},
    {"id":7,"mode":"rw","type":"raw"},
    {"id":8,"mode":"ro","property":{"type":"bool"}},
    {"id":9,"mode":"rw","property":{"type":"enum","range":["open","stop","close"]}},
    {"id":10,"mode":"rw","property":{"type":"value","min":0,"max":100}},
    {"id":11,"mode":"rw","property":{"type":"value","min":0,"max":100}}])";

// Booleans print as 0 or 1 and enums as their index, so "high" in the range low, high gives "4=1".
// Whatever has no case of its own, such as an array, shows just its size: [1,2] becomes "6=8
// bytes".
std::string show(const OBJ_DP_S& dp) {
    const std::string id = std::to_string(dp.dpid) + "=";
    switch (dp.type) {
        case PROP_BOOL:
            return id + std::to_string(dp.value.dp_bool);
        case PROP_VALUE:
            return id + std::to_string(dp.value.dp_value);
        case PROP_ENUM:
            return id + std::to_string(dp.value.dp_enum);
        case PROP_BITMAP:
            return id + std::to_string(dp.value.dp_bitmap);
        case PROP_STR:
            return id + dp.value.dp_str;
        default:
            return id + std::to_string(dp.value.dp_str.size()) + " bytes";
    }
}

// All that reached the application since the last call.
std::string delivered() {
    // Raw commands come first in the text, whatever their order among the others, so a test can't
    // learn from it which of the two kinds arrived earlier. The exchange leaves empty lists
    // behind, hence a second call returns "". The lock is needed because commands are recorded on
    // another thread.
    std::string text;
    const auto add = [&](const std::string& part) { text += (text.empty() ? "" : " ") + part; };
    const std::lock_guard lock(world().mtx);
    for (const auto& raw : std::exchange(world().raw_commands, {}))
        add(std::to_string(raw.dpid) + "=" + std::to_string(raw.data.size()) + " raw");
    for (const auto& cmd : std::exchange(world().commands, {}))
        for (const auto& dp : cmd.dps) add(show(dp));
    return text;
}

// The ids follow one another without a separator: "12" means 1 and 2, "911" means 9 and 11. Read
// the expected texts with the schema at hand.
std::string repeated(const DEV_CNTL_S& dev) {
    std::string text;
    for (const auto& dp : dev.dps)
        if (dp.state == LAST_CMD_E::repeated) text += std::to_string(dp.dp_desc.id);
    return text;
}

class DpCommand : public ::testing::Test {
protected:
    // Afterwards the lamp has one known value, 7 for DP 2, and no report is left in the published
    // list. The tests build on both: a question for DP 1 gets no value while one for DP 2 gets 7,
    // and a command for 2=7 asks for nothing new.
    void SetUp() override {
        world_start(SCHEMA);
        lamp_ = world_add(LAMP, SCHEMA);
        const OBJ_DP_S known = {.dpid = 2, .type = PROP_VALUE, .value = {.dp_value = 7}};
        dev_report_dp_json_async(LAMP, {&known, 1});
        world_take(&WORLD_S::published);
    }

    std::shared_ptr<DEV_CNTL_S> lamp_;
};

TEST_F(DpCommand, DeliversAnswersAndRepeats) {
    // Each row is a message to the lamp and its three effects. A value of the wrong kind usually
    // costs just its own DP: with "2":"x" beside "1":true, 1=1 still arrives. An array element out
    // of range is stricter and stops the whole message, including its valid 1 and 7. Numbers
    // beyond the limits are passed on, and a number for a bool arrives as false. A command whose
    // values are all known already is delivered and answered as well; with one new value among
    // them there is no answer.
    const struct {
        const char* what;
        const char* members;
        const char* delivered;
        const char* answer;  // its "dps", when there is an answer
        const char* repeated;
    } cases[] = {
        {"all types", R"("dps":{"1":true,"2":5,"3":"hi","4":"high","5":6,"6":[1,2]})",
         "1=1 2=5 3=hi 4=1 5=6 6=8 bytes", "", "12345"},
        {"beyond the limits", R"("dps":{"2":5000})", "2=5000", "", "2"},
        {"bitmap with the highest bit", R"("dps":{"5":2147483649})", "5=2147483649", "", "5"},
        {"a number for a bool", R"("dps":{"1":1})", "1=0", "", "1"},
        {"read-only", R"("dps":{"8":true})", "8=1", "", ""},
        {"values of another kind", R"("dps":{"1":true,"2":"x","3":4,"4":"no","5":"x"})", "1=1", "",
         "1"},
        {"ids of no DP", R"("dps":{"257":true,"1x":true,"99":true,"":true,"1":true})", "1=1", "",
         "1"},
        {"a question", R"("dps":{"1":null,"2":null})", "", R"({"2":7})", ""},
        {"question and command", R"("dps":{"1":true,"2":null})", "1=1", R"({"2":7})", "1"},
        {"already so", R"("dps":{"2":7})", "2=7", R"({"2":7})", "2"},
        {"partly so", R"("dps":{"2":7,"1":true})", "2=7 1=1", "", "12"},
        {"raw", R"("dps":{"7":"AQIDBAU="})", "7=5 raw", "", ""},
        {"empty raw", R"("dps":{"7":""})", "7=0 raw", "", ""},
        {"damaged raw", R"("dps":{"7":"A?","1":true})", "1=1", "", "1"},
        {"scene", R"("ctype":3,"dps":{"2":7})", "2=7", R"({"2":7})", ""},
        {"unknown distribution", R"("ctype":7,"dps":{"1":true})", "1=1", "", "1"},
        {"negative distribution", R"("ctype":-1,"dps":{"1":true})", "1=1", "", "1"},
        {"group without its number", R"("ctype":2,"dps":{"1":true})", "", "", ""},
        {"list of DPs", R"("dps":[1,2])", "", "", ""},
        {"no DPs", R"("x":1)", "", "", ""},
        {"array that fails", R"("dps":{"1":true,"7":"AQ==","6":[99]})", "", "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // The lamp lives through all rows, so a mark left by the row before would show up in
        // repeated() and blur the result.
        for (auto& dp : lamp_->dps) dp.state = LAST_CMD_E::none;
        world_command(DP_CMD_MQ, std::string(R"({"devId":")") + LAMP + R"(",)" + c.members + "}");
        EXPECT_EQ(delivered(), c.delivered);
        EXPECT_EQ(repeated(*lamp_), c.repeated);
        // Stays empty for a row without an answer, so the comparison below also proves that
        // nothing was published.
        std::vector<std::string> answers;
        if (*c.answer)
            answers = {std::string(R"({"dps":)") + c.answer + R"(,"cid":")" + LAMP +
                       R"(","type":"query"})"};
        EXPECT_EQ(world_take(&WORLD_S::published), answers);
    }
}

// The panel and a cluster's master send again through the cloud what the LAN may have lost.
TEST_F(DpCommand, OfTwoCopiesTheFirstCounts) {
    // Sends the same "on" with different extra members and tells whether it got through. Since it
    // drains the record, the calls below don't disturb one another, but their order counts: each
    // is judged by what came before.
    const auto gets = [](DP_CMD_TYPE_E road, const std::string& members) {
        world_command(road,
                      std::string(R"({"cid":")") + LAMP + R"(","dps":{"1":true})" + members + "}");
        return !delivered().empty();
    };
    // The second message repeats the first on another road and is dropped. The same text twice on
    // one road is two wishes, so the third passes. Later the cluster's copy of t 6 is dropped
    // after the cloud's, while an automation with the same t is no copy. Without a t nothing can
    // be matched, and both roads deliver.
    EXPECT_TRUE(gets(DP_CMD_LAN, R"(,"t":5)"));
    EXPECT_FALSE(gets(DP_CMD_MQ, R"(,"t":5)"));
    EXPECT_TRUE(gets(DP_CMD_LAN, R"(,"t":5)")) << "two wishes of one second";
    EXPECT_TRUE(gets(DP_CMD_MQ, R"(,"t":6)"));
    EXPECT_TRUE(gets(DP_CMD_MQ, R"(,"t":5,"ctype":2,"mbid":"9")")) << "another receiver";
    EXPECT_FALSE(gets(DP_CMD_CLUSTER, R"(,"t":6)"));
    EXPECT_TRUE(gets(DP_CMD_AUTOMATION, R"(,"t":6)"));
    for (const DP_CMD_TYPE_E road : {DP_CMD_LAN, DP_CMD_MQ}) EXPECT_TRUE(gets(road, ""));
    // Two minutes on, the message that first came over the LAN must still be remembered.
    clock_pass(120'000);
    world_settle();  // the engine's check
    world_settle();  // and what it repeats
    (void)delivered();
    EXPECT_FALSE(gets(DP_CMD_MQ, R"(,"t":5)")) << "the broker's line has hung for so long";
}

// A lock without power must not seem to open, only because it has opened before.
TEST_F(DpCommand, AnEventIsToldOnlyByItsDevice) {
    // Makes DP 2 of the lamp an event. From here on an equal value is no reason to skip or answer
    // a command: 7 is known, yet 2=7 counts as not current, is delivered, and the gateway
    // publishes nothing in the device's place.
    sf_event_dp_register_cb(
        [](std::string_view id, uint8_t dpid) { return id == LAMP && dpid == 2; });
    const std::string same = std::string(R"({"cid":")") + LAMP + R"(","dps":{"2":7}})";
    EXPECT_EQ(sf_dp_cmd_is_current(JSON_PTR(cJSON_Parse(same.c_str())).get()), 0);
    world_command(DP_CMD_LAN, same);
    EXPECT_EQ(delivered(), "2=7");
    EXPECT_THAT(world_take(&WORLD_S::published), IsEmpty());

    const OBJ_DP_S answer = {.dpid = 2, .type = PROP_VALUE, .value = {.dp_value = 7}};
    // The device itself reports the unchanged 7, and this has to be published, because for an
    // event the report is the news.
    dev_report_dp_json_async(LAMP, {&answer, 1});
    EXPECT_THAT(world_take(&WORLD_S::published),
                ElementsAre(std::string(R"({"dps":{"2":7},"cid":")") + LAMP + "\"}"));
}

// With 100 ids a set of 64 bits would be too small. None of them has a value yet, so the answer
// carries an empty "dps", but it must still be sent.
TEST_F(DpCommand, AnswersAQuestionForMoreThan64Values) {
    std::string schema = "[";
    std::string dps = "{";
    for (int id = 1; id <= 100; ++id) {
        const std::string comma = id > 1 ? "," : "";
        schema += comma + R"({"mode":"rw","property":{"type":"bool"},"id":)" + std::to_string(id);
        schema += '}';
        dps += comma + '"' + std::to_string(id) + R"(":null)";
    }
    world_add("many", schema + "]");
    world_command(DP_CMD_MQ, R"({"cid":"many","dps":)" + dps + "}}");
    EXPECT_EQ(delivered(), "");  // a question switches nothing off
    EXPECT_THAT(world_take(&WORLD_S::published),
                ElementsAre(R"({"dps":{},"cid":"many","type":"query"})"));
}

TEST_F(DpCommand, KnowsTheGatewayByAllItsNames) {
    // Upper case, an empty name, a number instead of a name and no name at all each lead to the
    // gateway, whose commands arrive with an empty cid.
    for (const char* name :
         {R"("devId":"GW01",)", R"("cid":"gw01",)", R"("devId":"",)", R"("devId":5,)", ""}) {
        SCOPED_TRACE(name);
        world_command(DP_CMD_LAN, "{" + std::string(name) + R"("dps":{"1":true}})");
        const std::lock_guard lock(world().mtx);
        // An assertion, not an expectation, since the next line reads element 0. Clearing the list
        // afterwards keeps the count at one for the next name.
        ASSERT_EQ(world().commands.size(), 1u);
        EXPECT_EQ(world().commands[0].cid, "");
        world().commands.clear();
    }
    // Commands for the gateway's own data points aren't marked for repetition, unlike the same
    // "on" for the lamp.
    EXPECT_EQ(repeated(*get_gw_dev_cntl()), "");
}

TEST_F(DpCommand, ANameForgesNoLogLine) {
    // Static, so that the output function needs no capture and the text outlives the test body for
    // as long as the function stays registered.
    static std::string log;
    tal_log_create_manage_and_init(LOG_LEVEL_ERR, 1024, tkl_log_output);
    tal_log_add_output_term("test", [](const auto& line) { log += line; });
    // The parser turns \n into a real line break within the id. The log must write it as \x0a, or
    // the rest of the id would start a line of its own.
    world_command(DP_CMD_LAN, R"({"dps":{"x\nforged":true}})");
    EXPECT_THAT(log, testing::HasSubstr(R"(x\x0aforged)"));
}

// The text may be the password of a lock.
TEST_F(DpCommand, TheLogHidesTexts) {
    static std::string log;
    tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, 1024, tkl_log_output);
    tal_log_add_output_term("test", [](const auto& line) { log += line; });
    // A group command is published again, so this one text passes through the log both on its way
    // in and on its way out. The reports below add the way from the device, once with a text
    // longer than the 20 characters the schema allows.
    world_command(DP_CMD_MQ, std::string(R"({"cid":")") + LAMP +
                                 R"(","ctype":2,"mbid":"12","dps":{"3":"open sesame"}})");
    for (const char* text : {"open sesame", "open sesame, if it is no trouble"}) {
        const OBJ_DP_S dp = {.dpid = 3, .type = PROP_STR, .value = {.dp_str = text}};
        dev_report_dp_json_async(LAMP, {&dp, 1});
    }
    world_ack(0);
    tal_log_del_output_term("test");
    // Finding the masked form first shows that the message was logged at all; otherwise an empty
    // log would satisfy the next check.
    EXPECT_THAT(log, testing::HasSubstr(R"("dps":{"3":"***"})"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("sesame")));
}

TEST_F(DpCommand, EchoesAGroupCommand) {
    const std::string text =
        std::string(R"({"cid":")") + LAMP + R"(","ctype":2,"mbid":"12","dps":{"1":true,"2":7}})";
    world_command(DP_CMD_MQ, text);
    // The group's message goes back word for word, even though 2=7 was known before, and no answer
    // of the "query" type is added.
    EXPECT_THAT(world_take(&WORLD_S::published), ElementsAre(text));
    const std::lock_guard lock(world().mtx);
    ASSERT_EQ(world().commands.size(), 1u);
    EXPECT_EQ(world().commands[0].mb_id, "12");
    EXPECT_EQ(world().commands[0].dtt_tp, DTT_SCT_MNC);
}

TEST_F(DpCommand, LetsHooksTakeDataPoints) {
    std::string seen;
    // The hook reads valuestring, which is null for anything but a text. So it must be asked for
    // 201 alone and not for the booleans 1 and 8; the expected "201a8" below confirms this.
    ASSERT_EQ(sf_special_dp_register_cb([&](uint8_t dpid, const cJSON* value) {
                  seen += std::to_string(dpid) + value->valuestring;
                  return dpid == 201 ? DP_SPECIAL_DONE : 0;
              }),
              0);
    ASSERT_EQ(sf_trans_type_register_cb(
                  DTT_SCT_SCENE, [&](uint8_t dpid, const cJSON*) { seen += std::to_string(dpid); }),
              0);
    EXPECT_EQ(sf_trans_type_register_cb(4, {}), OPRT_NOT_SUPPORTED);
    // Returning true takes the DP away. It happens before the scene's hook is asked, as 1 appears
    // neither in seen nor among the delivered values.
    SF_DP_REPT_CBS_S filter;
    filter.dp_recv_filter_cb = [](uint16_t dpid, DP_CMD_TYPE_E, std::string_view) {
        return dpid == 1;
    };
    ASSERT_EQ(sf_regist_dp_rept_cb(filter), 0);

    // Three data points, three fates: 201 ends in the special hook, 1 in the filter, and 8 passes
    // the scene's hook, which merely looks on, and is delivered. The timer gets its result under
    // its id, here 0.
    world_command(DP_CMD_TIMER, R"({"id":"t9","ctype":3,"dps":{"201":"a","1":true,"8":true}})");
    EXPECT_EQ(delivered(), "8=1");
    EXPECT_EQ(seen, "201a8");
    EXPECT_THAT(world_take(&WORLD_S::timer_log), ElementsAre("t9-0"));
}

TEST_F(DpCommand, QueriesTheNamedDevices) {
    // Writes each query as its type, the device and the ids asked for: "1a:1:2 " is type 1 for
    // device a with 1 and 2.
    const auto query = [](const char* text) {
        const JSON_PTR message(cJSON_Parse(text));
        mqc_dp_query_cb(message.get());
        std::string asked;
        const std::lock_guard lock(world().mtx);
        for (const auto& q : std::exchange(world().queries, {})) {
            asked += std::to_string(q.cmd_tp) + q.cid;
            for (const uint8_t id : q.dpid) asked += ":" + std::to_string(id);
            asked += ' ';
        }
        return asked;
    };
    // Entries of the wrong kind are skipped one by one: 5 is no device name, "x" no id, and 300
    // doesn't fit into eight bits. Without a cid the gateway itself is asked, with "daemon" as
    // type 8. Without ids nobody is asked.
    EXPECT_EQ(query(R"({"data":{"cid":["a",5,"b"],"dpId":[1,"x",300,2]}})"), "1a:1:2 1b:1:2 ");
    EXPECT_EQ(query(R"({"data":{"dpId":[3],"daemon":1}})"), "8gw01:3 ");
    EXPECT_EQ(query(R"({"data":{"cid":["a"]}})"), "");
}

TEST_F(DpCommand, RefusesCloudMessagesWithoutDataPoints) {
    for (const char* text : {"{}", R"({"data":{}})", R"({"data":{"dps":[1]}})"}) {
        const JSON_PTR message(cJSON_Parse(text));
        EXPECT_EQ(mqc_dp_cmd_cb(message.get()), OPRT_COM_ERROR) << text;
    }
    const JSON_PTR message(cJSON_Parse(R"({"data":{"dps":{"1":true}}})"));
    EXPECT_EQ(mqc_dp_cmd_cb(message.get()), 0);
    // A return of 0 says that the command was accepted, not that it was carried out; it is
    // delivered from a queue, so the test has to wait.
    world_settle();
    EXPECT_EQ(delivered(), "1=1");
}

// --- repetition

class DpReliable : public DpCommand {
protected:
    // Runs before SetUp, so the engine already starts on the stopped clock, and time moves through
    // clock_pass alone.
    DpReliable() { clock_stop(); }

    // Drains the first delivery, so that watch() afterwards finds repetitions and nothing else.
    void command(const std::string& members) {
        world_command(DP_CMD_MQ, std::string(R"({"cid":")") + LAMP + R"(",)" + members + "}");
        EXPECT_NE(delivered(), "");
    }

    // The times in ms after the command at which the device gets it again.
    std::vector<int> watch(int ms) {
        // Time is counted from this call, not from the command. If a first watch took 5000 ms, a
        // repetition due at 12200 shows up as 7200 in the next. Steps of 200 ms also round the
        // times up to the next multiple of 200.
        std::vector<int> times;
        for (int t = 200; t <= ms; t += 200) {
            clock_pass(200);
            world_settle();  // the engine's check
            world_settle();  // and what it repeats
            if (!delivered().empty()) times.push_back(t);
        }
        return times;
    }

    void report(bool on) {
        const OBJ_DP_S dp = {.dpid = 1, .type = PROP_BOOL, .value = {.dp_bool = on}};
        dev_report_dp_json_async(LAMP, {&dp, 1});
    }
    void report_number(int number) {
        const OBJ_DP_S dp = {.dpid = 2, .type = PROP_VALUE, .value = {.dp_value = number}};
        dev_report_dp_json_async(LAMP, {&dp, 1});
    }

    static bool is_current(const std::string& dps) {
        const std::string text = R"({"cid":")" + std::string(LAMP) + R"(","dps":)" + dps + "}";
        return sf_dp_cmd_is_current(JSON_PTR(cJSON_Parse(text.c_str())).get());
    }
};

TEST_F(DpReliable, RepeatsFiveTimesThenGivesUp) {
    constexpr int64_t WRAP_MS = int64_t{1} << 32;  // of a 32-bit clock, on the way
    // Leaves the clock 1500 ms before a multiple of 2^32, so a 32-bit count would wrap between the
    // repetitions at 1000 and 2000. A comparison that doesn't survive this would break the list of
    // times.
    clock_pass(WRAP_MS - (plat_now_ms() + 1500) % WRAP_MS);
    // A DP that has been reported once gets all five repetitions; one that never was gets two, as
    // the next test shows.
    report(false);
    command(R"("dps":{"1":true})");
    EXPECT_THAT(watch(100'000), ElementsAre(1000, 2000, 12200, 22400, 32600));
    EXPECT_EQ(world().queries.size(), 1U) << "it may tell nothing unasked";
    EXPECT_FALSE(lamp_->reliable_pending);
    EXPECT_FALSE(dp_reliable_is_taken(*lamp_->find(1)));
}

// As "all on" is: half a minute later it would undo what was done since.
TEST_F(DpReliable, RepeatsOnlyForAMomentWhatTheDeviceNeverReports) {
    command(R"("dps":{"1":true})");
    // Even while the command is being repeated it isn't taken as fulfilled, since nothing will
    // ever confirm it. After a report it would be, see StopsWhenTheDeviceReportsTheValue.
    EXPECT_FALSE(is_current(R"({"1":true})"));
    EXPECT_THAT(watch(100'000), ElementsAre(1000, 2000));

    command(R"("dps":{"1":true})");
    EXPECT_THAT(watch(1000), ElementsAre(1000));
    // A further command, for another DP, ends the repetition still due at 2000.
    command(R"("dps":{"2":7})");
    EXPECT_THAT(watch(20'000), IsEmpty());
}

// Somebody has switched it on at the wall, and it comes up.
TEST_F(DpReliable, LeavesADeviceAloneThatWasJustPoweredOn) {
    report(true);
    command(R"("dps":{"1":false})");
    EXPECT_THAT(watch(5000), ElementsAre(1000, 2000));
    dp_reliable_restarted(LAMP);  // it may have missed what is this new
    // 5000 + 7200 is 12200, the usual third time, so a restart soon after the command changes
    // nothing. The second restart comes 15 seconds after it and cancels the repetitions that would
    // follow at 22400 and 32600.
    EXPECT_THAT(watch(10'000), ElementsAre(7200));
    dp_reliable_restarted(LAMP);
    EXPECT_THAT(watch(20'000), IsEmpty());
    EXPECT_TRUE(dp_reliable_is_taken(*lamp_->find(1)));
}

// Half an hour later a lamp is switched on at the wall; of what a rule wanted of it, an "on" may
// still be made good.
TEST_F(DpReliable, GettingPowerEndsWhatALampHasMissedButNotAnOn) {
    for (const bool on : {false, true}) {
        report(!on);
        command(on ? R"("dps":{"1":true})" : R"("dps":{"1":false})");
        // The fifth and last repetition comes at 32600, so after 40 seconds the command has been
        // given up and counts as missed. The restart then clears a missed "off" and keeps a missed
        // "on".
        watch(40'000);
        dp_reliable_restarted(LAMP);
        EXPECT_EQ(lamp_->find(1)->state == LAST_CMD_E::missed, on);
        report(!on);
        EXPECT_THAT(watch(40'000), IsEmpty());
    }
}

// A heater would stay on for good. Nobody has heard this one since the gateway's start.
TEST_F(DpReliable, AnApplianceThatIsStillOnGoesOffLate) {
    // The comma matters: the report goes first, and the watch that follows supplies the result.
    const auto tells_on = [&](int ms) { return report(true), watch(ms); };
    world().appliance = APPLIANCE_E::plug;
    command(R"("dps":{"1":false})");
    EXPECT_THAT(watch(60'000), ElementsAre(1000, 2000));
    // A late "off" starts a fresh series: at the first check, a second later, then three times
    // 10.2 seconds apart, the same gaps as after a command.
    const auto goes_out_again = ElementsAre(200, 1200, 11'400, 21'600, 31'800);
    EXPECT_THAT(tells_on(40'000), goes_out_again);
    clock_pass(3'600'000);
    // An hour later a second series is allowed, but ten minutes after that a third isn't. The
    // report of "off" below then ends the wish, so the next "on" counts as made by hand.
    EXPECT_THAT(tells_on(40'000), goes_out_again);
    clock_pass(600'000);
    EXPECT_THAT(tells_on(1000), IsEmpty()) << "it seems unable to";
    report(false);
    watch(1000);
    EXPECT_THAT(tells_on(40'000), IsEmpty()) << "by hand";

    command(R"("dps":{"1":false})");
    EXPECT_THAT(watch(6000), ElementsAre(1000, 2000));
    dp_reliable_restarted(LAMP);
    // Added to the 6000 ms already watched, these are 12200, 22400 and 32600: the restart of a
    // plug leaves the plan as it was.
    EXPECT_THAT(watch(40'000), ElementsAre(6200, 16'400, 26'600)) << "after a blackout";
    dp_reliable_restarted(LAMP);
    // An "on" right after the restart isn't enough to switch the plug off, because power may just
    // have returned. Word from it once those ten seconds are over settles the matter, and the
    // "off" goes out at the next check.
    EXPECT_THAT(tells_on(10'000), IsEmpty()) << "it may yet say that it had no power";
    dp_reliable_heard(LAMP);
    EXPECT_THAT(watch(1000), ElementsAre(200)) << "it has told enough";
}

TEST_F(DpReliable, AnApplianceGetsNoOffLateThatIsOutdated) {
    using enum APPLIANCE_E;
    // The parsed object lives to the end of the whole statement, so its first member stays valid
    // during the call.
    const auto group_says = [](const char* dps) {
        dp_reliable_told(LAMP, JSON_PTR(cJSON_Parse(dps))->child);
    };
    // A restart alone leaves open whether the device lost power or just contact; the second call,
    // 1.5 seconds later, settles it. Compare the rows: after five seconds "back in reach" still
    // gets the late "off", while "no power since" doesn't. Within the first seconds even a loss of
    // power doesn't count against it.
    const auto gets_power = [] {
        dp_reliable_restarted(LAMP);
        clock_pass(1500);
        dp_reliable_powered(LAMP);
    };
    const struct {
        const char* what;
        APPLIANCE_E appliance;
        std::function<void()> then;
        bool is_late;
        bool tells = true;  // else it only sends something
    } cases[] = {
        {"a heater", plug, [] {}, true},
        {"a lamp", none, [] {}, false},
        {"a siren", siren, [] {}, true, false},
        {"it tells nothing unasked", plug, [] {}, true, false},
        {"it was starting", plug, gets_power, true},
        {"no power since", plug, [&] { clock_pass(5000), gets_power(); }, false},
        {"back in reach", plug, [] { clock_pass(5000), dp_reliable_restarted(LAMP); }, true},
        {"a day later", plug, [] { clock_pass(86'400'000); }, false},
        {"by hand", plug, [&] { report(false), report(true); }, false},
        {"on again as it returns", plug,
         [&] {
             // If the gateway asks, the answer "off" shows that the wish came true meanwhile. The
             // "on" after it is therefore new and must stand.
             clock_pass(10'000);
             dp_reliable_restarted(LAMP);
             dp_reliable_heard(LAMP);
             if (!world().queries.empty()) report(false);  // it was switched off by hand
             report(true);
         },
         false},
        {"a newer command", plug, [&] { command(R"("dps":{"1":true})"), report(true); }, false},
        {"perhaps all on", plug, [&] { command(R"("dps":{"4":"high"})"); }, false},
        {"its group is on", plug, [&] { group_says(R"({"1":true})"); }, false},
        {"its group is off", plug, [&] { group_says(R"({"1":false})"); }, true},
        {"it was off", plug, [&] { report(false), group_says(R"({"1":false})"); }, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        world().appliance = c.appliance;
        report(true);
        // Being out of reach makes the "off" a missed one. The second of watching gives the
        // engine's check the chance to notice before the device returns.
        world().online = false;
        command(R"("dps":{"1":false})");
        watch(1000);
        world().online = true;
        c.then();
        watch(60'000);
        // Counts just the question that hearing the device raises now. A device that tells nothing
        // unasked reports its "on" only if there was one, so the late "off" in those rows depends
        // on the gateway asking.
        world().queries.clear();
        dp_reliable_heard(LAMP);
        if (c.tells || !world().queries.empty()) report(true);
        EXPECT_EQ(!watch(1000).empty(), c.is_late);
    }
}

// What it is asked for needn't be in its answer, which is heard as well.
TEST_F(DpReliable, APlugIsAskedOnceAMinuteWhetherItHasMissedAnOff) {
    world().appliance = APPLIANCE_E::plug;
    world().online = false;
    command(R"("dps":{"1":false})");
    watch(60'000);
    // 120 signs of life, one a second, lead to two questions. A restart allows one out of turn,
    // hence two more in the following minute.
    for (int s = 0; s < 120; ++s) dp_reliable_heard(LAMP), clock_pass(1000);
    EXPECT_EQ(world().queries.size(), 2U);
    dp_reliable_restarted(LAMP);
    for (int s = 0; s < 60; ++s) dp_reliable_heard(LAMP), clock_pass(1000);
    EXPECT_EQ(world().queries.size(), 4U) << "it may have been too early for an answer";
}

TEST_F(DpReliable, WakesOnlyForACommand) {
    // The engine may have timers of its own, so the difference is what counts: one more once a
    // command waits for its confirmation.
    const int others = tal_sw_timer_get_num();
    command(R"("dps":{"1":true})");
    EXPECT_EQ(tal_sw_timer_get_num(), others + 1);
}

TEST_F(DpReliable, StopsWhenTheDeviceReportsTheValue) {
    report(false);
    command(R"("dps":{"1":true})");
    EXPECT_THAT(watch(1000), ElementsAre(1000));
    // The device still reports "off", but the pending command decides: what it wants counts as
    // current, and the present state doesn't.
    EXPECT_TRUE(is_current(R"({"1":true})"));    // about to come
    EXPECT_FALSE(is_current(R"({"1":false})"));  // about to go
    report(true);
    EXPECT_THAT(watch(20'000), IsEmpty());
    EXPECT_TRUE(is_current(R"({"1":true})"));
}

// Before the engine has looked at the command again.
TEST_F(DpReliable, DoesNotUndoWhatSomebodySwitchesByHand) {
    report(false);
    command(R"("dps":{"1":true})");
    // No check of the engine runs between these steps, so the reports themselves must end the
    // command on arrival. "On" after 50 ms fulfils it, and "off" at 150 ms is somebody's hand. The
    // repetition sent below, as if already queued, must then be dropped too.
    clock_pass(50);
    report(true);
    clock_pass(100);
    report(false);
    EXPECT_FALSE(is_current(R"({"1":true})"));
    world_command(DP_CMD_RELIABLE, R"({"cid":"a4c1380000000001","dps":{"1":true}})");
    EXPECT_EQ(delivered(), "");
    EXPECT_THAT(watch(20'000), IsEmpty());

    // Late answers to two older commands, on and off, say nothing about this one.
    command(R"("dps":{"1":true})");
    // Both reports come within 10 ms, too soon to be answers to this command, so the repetition at
    // 1000 still takes place.
    clock_pass(10);
    report(true);
    report(false);
    EXPECT_THAT(watch(1000), ElementsAre(1000));
}

TEST_F(DpReliable, TakesAnyNewNumberForAnAnswerToANumber) {
    command(R"("dps":{"2":50})");
    clock_pass(10);
    // Starting from 7, another 7 proves nothing, but 49 is a change and so passes for the answer
    // to 50. When 50 is wanted again, 49 is accepted though it is no change, for that is what the
    // device made of 50 before. Once 7 was reported in between, a further 7 is no answer again.
    report_number(7);  // as before
    EXPECT_THAT(watch(1000), ElementsAre(1000));
    report_number(49);  // as near as it can
    EXPECT_THAT(watch(20'000), IsEmpty());

    command(R"("dps":{"2":50})");
    report_number(49);  // the same again
    EXPECT_THAT(watch(20'000), IsEmpty());

    report_number(7);  // by hand
    command(R"("dps":{"2":50})");
    report_number(7);
    EXPECT_THAT(watch(1000), ElementsAre(1000));
}

TEST_F(DpReliable, LetsANewerCommandWin) {
    report(false);
    command(R"("dps":{"1":true})");
    // The group's command isn't repeated itself, but it withdraws the "on" that waits for the same
    // DP.
    command(R"("ctype":2,"mbid":"12","dps":{"1":false})");
    EXPECT_THAT(watch(20'000), IsEmpty());
    // A repetition that was queued before the newer command came.
    world_command(DP_CMD_RELIABLE, R"({"cid":"a4c1380000000001","dps":{"1":true}})");
    EXPECT_EQ(delivered(), "");

    report(true);
    command(R"("ctype":2,"mbid":"12","dps":{"1":false})");
    EXPECT_FALSE(is_current(R"({"1":true})")) << "it is about to go off";
}

TEST_F(DpReliable, ABlindsPercentageAndItsOpenAreOneWish) {
    const OBJ_DP_S known[] = {dp_make(9, PROP_ENUM, 0), dp_make(10, PROP_VALUE, 0),
                              dp_make(11, PROP_VALUE, 0)};
    dev_report_dp_json_async(LAMP, known);
    // Both numbers wait for their confirmation. "Stop" replaces the wish for 10 and leaves 11
    // alone, giving "911"; a new percentage in turn replaces 9. So the enum and the first number
    // exclude each other, while the second number is independent.
    command(R"("dps":{"10":80,"11":5})");
    command(R"("dps":{"9":"stop"})");
    EXPECT_EQ(repeated(*lamp_), "911");
    command(R"("dps":{"10":80})");
    EXPECT_EQ(repeated(*lamp_), "1011");
}

TEST_F(DpReliable, KnowsWhatWasMissedUntilSomebodySwitchesIt) {
    // Returns the part of a command that the device has missed, as the text of its "dps", or "" if
    // there is none.
    const auto missed = [](const std::string& dps) {
        const std::string text = R"({"cid":")" + std::string(LAMP) + R"(","dps":)" + dps + "}";
        const JSON_PTR left = dp_reliable_missed(JSON_PTR(cJSON_Parse(text.c_str())).get());
        return left ? json_text(cJSON_GetObjectItem(left.get(), "dps")) : "";
    };
    // Three ways to settle a missed "on" for good: a change by hand, a newer command to the group,
    // and an explicit call for the DP. Each round of the loop starts with a new miss.
    const std::function<void()> switches[] = {
        [&] { report(true), report(false); },
        [&] { command(R"("ctype":2,"mbid":"12","dps":{"1":false})"); },
        [&] { dp_reliable_supersede(LAMP, DP_SET(2)); },
    };
    report(false);
    for (const auto& switch_it : switches) {
        command(R"("dps":{"1":true})");
        EXPECT_EQ(missed(R"({"1":true})"), "") << "it is repeated";
        watch(40'000);
        report(false);
        // 2=7 is left out because it was never missed, and "off" isn't returned because the missed
        // wish was "on".
        EXPECT_EQ(missed(R"({"1":true,"2":7})"), R"({"1":true})");
        EXPECT_EQ(missed(R"({"1":false})"), "");
        EXPECT_FALSE(is_current(R"({"1":false})")) << "such a command must end that";
        // While the device is out of reach nothing is offered, but the miss isn't forgotten: the
        // switch that follows still has something to end.
        world().online = false;
        EXPECT_EQ(missed(R"({"1":true})"), "");
        world().online = true;
        switch_it();
        EXPECT_EQ(missed(R"({"1":true})"), "");
    }
}

TEST_F(DpReliable, ForgetsCommandsOfADeviceThatGoesOffline) {
    command(R"("dps":{"1":true})");
    world().online = false;
    EXPECT_THAT(watch(5000), IsEmpty());
    world().online = true;
    command(R"("dps":{"2":9})");
    // The new command is repeated alone. If the old one had merely paused, repeated() would give
    // "12".
    EXPECT_THAT(watch(1000), ElementsAre(1000));
    EXPECT_EQ(repeated(*lamp_), "2");
}

// Whoever drags a slider waits for its end.
TEST_F(DpCommand, OfSettingsThatWaitForTheRadioOnlyTheNewestGoesOut) {
    std::promise<void> radio;
    // Blocks the queue's thread until the promise is kept, so everything sent below piles up and
    // can be compared. The wait refers to a local variable, so set_value has to come before the
    // test ends.
    sf_subdev_cmd_schedule([&] { radio.get_future().wait(); });
    // The caller closes the braces of "dps" itself and can thus add members after it, such as a
    // ctype; the last brace is added here.
    const auto send = [](const std::string& members, DP_CMD_TYPE_E road = DP_CMD_LAN) {
        const std::string text = R"({"cid":")" + std::string(LAMP) + R"(","dps":{)" + members;
        EXPECT_EQ(send_gw_dev_cmd(road, JSON_PTR(cJSON_Parse((text + '}').c_str()))), 0);
    };
    send(R"("3":"00b403e803e8"})");
    send(R"("2":1})");
    send(R"("2":2},"ctype":2,"mbid":"9")");
    // None of these may be replaced, so both rounds arrive complete: a switch, a text that is a
    // step and not a state, a number out of range, a DP that may count portions, two DPs at once,
    // an automation and a scene.
    for (int i = 0; i < 2; ++i) {
        send(R"("1":true})");
        send(R"("3":"channel_down"})");
        send(R"("2":1001})");  // such as a question for the rest of a countdown
        send(R"("10":1})");    // a portion of food
        send(R"("2":3,"4":"low"})");
        send(R"("2":4})", DP_CMD_AUTOMATION);
        send(R"("2":5},"ctype":3)");
    }
    // Gives way to the 7 below, as 1 did before. Of the equal texts for DP 3 one remains, and the
    // 7 that comes on two roads with the same t is delivered once.
    send(R"("2":6})");
    for (int i = 0; i < 2; ++i) send(R"("3":"00b503e803e8"})");
    for (const DP_CMD_TYPE_E road : {DP_CMD_LAN, DP_CMD_MQ}) send(R"("2":7},"t":1)", road);
    radio.set_value();
    world_settle();
    EXPECT_EQ(delivered(),
              "2=2 1=1 3=channel_down 2=1001 10=1 2=3 4=0 2=4 2=5 "
              "1=1 3=channel_down 2=1001 10=1 2=3 4=0 2=4 2=5 3=00b503e803e8 2=7");
}

TEST_F(DpCommand, OfTwoLampsThatAreDimmedTogetherNoneStandsStill) {
    world_add("b", SCHEMA);
    int value = 0;  // only the queue's thread moves the fingers
    // Each call moves both fingers to the same new value, so a waiting command of either lamp has
    // a newer one to take its place.
    const auto drag = [&value] {
        ++value;
        for (const std::string id : {LAMP, "b"})
            send_gw_dev_cmd(DP_CMD_LAN,
                            JSON_PTR(cJSON_Parse((R"({"cid":")" + id + R"(","dps":{"2":)" +
                                                  std::to_string(value) + "}}")
                                                     .c_str())));
    };
    std::string moved;
    (void)gw_cntl_update([&](GW_CNTL_S& gw) {
        // Trace by value: a gets 1, and the drag to 2 replaces b's waiting 1. Then b gets 2, a 3,
        // b 4, a 5 and finally b 5, which gives "ababab". A newer value has to take the place of
        // the older one in the queue; moved to the end each time, b would be overtaken by a again
        // and again.
        gw.cbs.obj_cmd_cb = [&](const SF_OBJ_CMD_S& cmd) {
            moved += cmd.cid == LAMP ? 'a' : 'b';
            if (value < 5) drag();  // both fingers move while the radio sends
        };
        return 0;
    });
    // Started on the queue's thread, which also runs the callback, so value needs no lock.
    sf_subdev_cmd_schedule(drag);
    for (int i = 0; i < 10; ++i) world_settle();  // each waits for one more move at least
    EXPECT_EQ(moved, "ababab");
}

TEST_F(DpCommand, ABusyRadioHoldsUpNoCommandToTheGateway) {
    std::promise<void> radio;
    sf_subdev_cmd_schedule([&] { radio.get_future().wait(); });
    const std::string to_lamp = R"({"cid":")" + std::string(LAMP) + R"(","dps":{"2":5}})";
    send_gw_dev_cmd(DP_CMD_MQ, JSON_PTR(cJSON_Parse(to_lamp.c_str())));
    send_gw_dev_cmd(DP_CMD_MQ, JSON_PTR(cJSON_Parse(R"({"dps":{"1":true}})")));

    std::string first;
    // Polls, because the radio is still held. The text is kept in first, since delivered() empties
    // the record and a second call would find nothing.
    EXPECT_TRUE(eventually([&] { return !(first = delivered()).empty(); }));
    EXPECT_EQ(first, "1=1");
    // The lamp's command was sent first but arrives only now, so it waited for the radio and was
    // not lost.
    radio.set_value();
    world_settle();
    EXPECT_EQ(delivered(), "2=5");
}

}  // namespace
