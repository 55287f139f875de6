// The prompt's commands, against the program `master`.
#include "tests/home/home_fixture.h"

namespace {

using testing::HasSubstr;
using Prompt = HomeTest;

// Types commands at the prompt as a user would and compares the status and the text that come
// back: 0 for a command that was carried out, 2 with a reason for one that was refused. The tests
// with a running gateway open the home, start the program and join it before they type. The last
// two need no gateway program: one looks at the configured radio port, the other swaps the
// commands' handlers for recorders.
constexpr char SCHEMA[] = R"([
    {"id":1,"mode":"rw","property":{"type":"bool"}},
    {"id":2,"mode":"rw","property":{"type":"value","min":-5,"max":1000}},
    {"id":3,"mode":"rw","property":{"type":"enum","range":["low","1"]}},
    {"id":4,"mode":"rw","property":{"type":"string","maxlen":8}},
    {"id":5,"mode":"rw","property":{"type":"bitmap","maxlen":3}},
    {"id":6,"mode":"rw","type":"raw"},
    {"id":7,"mode":"ro","property":{"type":"bool"}}])";

TEST_F(Prompt, SendsWhatTheSchemaAllowsAndSaysWhatIsWrongWithTheRest) {
    ASSERT_TRUE(open());
    ASSERT_EQ(cloud_.schema("homegateway00001", SCHEMA), 0);
    ASSERT_TRUE(start() && join());
    // The rows share one gateway, so their order counts: list still shows 1 = true because the
    // refused rows changed nothing. The limits follow from the schema: a bitmap of maxlen 3 ends
    // at 2^3 - 1 = 7, so 8 is refused, and 123456789 has nine bytes where eight fit. The send row
    // passes "on" to a bool, as send, unlike set, doesn't hold it against the schema.
    const struct {
        const char* line;
        int status;
        const char* says;
    } cases[] = {
        {"set gw 1 true", 0, "report   gw 1 = true"},
        {"set gateway 2 -5", 0, "report   gw 2 = -5"},
        {"set gw 3 1", 0, R"(report   gw 3 = "1")"},
        {"set gw 4 '12 ab'", 0, R"(report   gw 4 = "12 ab")"},
        {"set gw 5 7", 0, "report   gw 5 = 7"},
        {"set gw 6 AQID", 0, R"(report   gw 6 = "AQID")"},
        {"set gw 1 on", 2, "takes true or false"},
        {"set gw 1 1", 2, "takes true or false"},
        {"set gw 2 12abc", 2, "takes -5 to 1000"},
        {"set gw 2 1001", 2, "takes -5 to 1000"},
        {"set gw 3 high", 2, "takes one of low, 1"},
        {"set gw 4 123456789", 2, "up to 8 bytes"},
        {"set gw 5 8", 2, "takes 0 to 7"},
        {"set gw 6 !", 2, "base64"},
        {"set gw 7 true", 2, "only reports"},
        {"set gw x 1", 2, "has no DP \"x\", only 1, 2, 3"},
        {"remove gw", 2, "it leaves by: send gw 11 {}"},
        {"set lamp 1 true", 2, "\"lamp\" is not one device"},
        {"list", 0, "\n    1 = true "},
        {"list", 0, "enum: one of low, 1\n"},
        {R"(send gw 5 {"dps": {"1": "on"}})", 0, R"(command  gw 1 = "on")"},
        {"upgrade gw nosuchfile 2.0.0", 2, "nosuchfile is no file"},
        {R"(script {"fial":1})", 2, "has no \"fial\""},
        {R"(script {"answer":[1]})", 2, "\"answer\" takes"},
        {"upgrade gw README.md 2.0.0", 0, "offered"},
        {R"(script {"fail":3})", 0, ""},
    };
    for (const auto& c : cases) {
        const TYPED_S typed = type(c.line);
        EXPECT_EQ(typed.status, c.status) << c.line;
        EXPECT_THAT(typed.text, HasSubstr(c.says)) << c.line;
    }
}

TEST_F(Prompt, CutsThePowerWithAndWithoutTheCloud) {
    ASSERT_TRUE(open() && start() && join());
    const pid_t first = gateway_.pid();
    ASSERT_EQ(type("powercut").status, 0);
    EXPECT_NE(gateway_.pid(), first);
    // Typed once, without eventually(): powercut may return only when the gateway can hear
    // commands again.
    EXPECT_EQ(type("set gw 2 1").status, 0) << "the first command is heard";

    ASSERT_EQ(type("cloud off").status, 0);
    EXPECT_EQ(type("set gw 2 2").text, "the cloud is off\n");
    // The last value reported is still 1, so the refused 2 left no trace.
    EXPECT_THAT(type("list").text, HasSubstr("2 = 1"));
    // This cut happens with the cloud off, so the command has to finish without the gateway
    // reaching it.
    ASSERT_EQ(type("powercut").status, 0);
    ASSERT_EQ(type("cloud on").status, 0);
    EXPECT_EQ(type("set gw 2 3").status, 0) << "the first command is heard";
}

TEST_F(Prompt, BindsAGatewayThatHasLeftByTheNameThatItHad) {
    ASSERT_TRUE(open() && start() && join());
    ASSERT_EQ(type("name gw Cellar").status, 0);
    ASSERT_EQ(type("send Cellar 11 {}").status, 0);
    ASSERT_TRUE(gateway_.wait_end() && gateway_.restart());
    EXPECT_TRUE(eventually([&] {  // the cloud hears a moment later that it has left
        return type("bind Cellar").text.find("joined the home") != std::string::npos;
    }));
    EXPECT_EQ(type("set Cellar 2 1").status, 0);
}

TEST_F(Prompt, HasARadioAtTheConfiguredPort) {
    ASSERT_TRUE(open());
    const JSON_PTR config = json_parse_whole(file_text(GATEWAY_CONFIG));
    // cJSON returns a pointer into the parsed tree, so config must outlive zigbee.
    const cJSON* zigbee = cJSON_GetObjectItem(cJSON_GetObjectItem(config.get(), "rori"), "zigbee");
    EXPECT_TRUE(std::filesystem::is_character_file(json_string(zigbee, "dev_name")));
    EXPECT_THAT(json_string(zigbee, "safe_mode_key"), testing::MatchesRegex("[0-9A-F]{32}"));

    radio_.pair("door");
    ASSERT_TRUE(home_.radio_on());
    // No gateway program runs in this test, so the door has nothing to join and stays looking.
    EXPECT_THAT(type("devices").text, HasSubstr("door1          looking, closed"));
}

TEST_F(Prompt, EachExampleReachesItsOwnRow) {
    TOPICS topics = home_commands(home_);
    const COMMAND_S* reached = nullptr;
    for (TOPIC_S& topic : topics)
        for (COMMAND_S& row : topic.commands)
            row.run = [&reached, own = &row](const WORDS&, std::ostream&) { reached = own; };
    for (const TOPIC_S& topic : topics) {
        for (const COMMAND_S& row : topic.commands) {
            EXPECT_EQ(command_run_line(topics, row.example, std::cout, std::cerr), 0);
            // An example that reaches no handler fails too: reached then still points to the row
            // before, or to nothing.
            EXPECT_EQ(reached, &row) << row.example;
        }
    }
}

}  // namespace
