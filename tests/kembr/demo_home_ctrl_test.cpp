// The demonstrations of home control, over a home that the test writes.
#include <gmock/gmock.h>

#include "kembr/src/cloud/ty_src/demo_home_ctrl/home_ctrl_demo_server.h"
#include "kembr/src/cloud/ty_src/demo_home_ctrl/rori_home_control_demo.h"
#include "kembr/src/cloud/ty_src/demo_home_ctrl/test_home_control_dev.h"
#include "runtime/tal_net.h"
#include "tests/eventually.h"
#include "tests/kembr/fake_home_control.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using TEXTS = std::vector<std::string>;

constexpr char CLOSED[] = "closed";

class DemoServer : public testing::Test {
protected:
    void SetUp() override {
        RORI_HOME_CTRL_DP_S level = dp("level", 7), mode = dp("mode", "a"), note = dp("note", "\"");
        level.prop.range = {1, 100, 2, 0};
        mode.prop.pp_enum = {"a", "b"};
        note.dp_type = PROP_STR;
        const RORI_HOME_CTRL_DP_S colour = {"colour",
                                            TY_CTRL_MODE_RO,
                                            RORI_HOME_CTRL_PROP_COLOUR,
                                            {},
                                            RORI_HOME_CTRL_COLOUR_S{1, 2, 3}};
        const RORI_HOME_CTRL_DP_S bits = {"bits", TY_CTRL_MODE_RO, PROP_BITMAP, {}, 1};
        home_.devices = {
            {"a", "dj", {dp("on", true), level, mode, note, colour, bits}, "p", {}, "Jo\"s"},
            {"b", "kg", {dp("on", false)}, "p", {}, "N", {{"x", "X"}, {"y", "Y"}}}};
        home_.rooms = {{7, "Hall", 0, {"a", "b"}}, {8, "", 0, {}}};
        home_.scenes = {{"s1", "Night", "/i.png"}};
        ASSERT_EQ(home_ctrl_demo_server_start(), 0);
        ASSERT_TRUE(connect());
    }
    bool connect() {
        return eventually([&] {
            tal_net_close(fd_);
            fd_ = tal_net_socket_create(false);
            return tal_net_connect(fd_, 0x7F000001, HOME_CTRL_DEMO_PORT) == 0;
        });
    }
    void send(const std::string& text) { tal_net_send(fd_, bytes_of(text)); }
    std::string next_line() {
        std::string line;
        for (uint8_t byte[1]; tal_net_recv_nd_size(fd_, byte, 1) == 1; line += char(*byte))
            if (*byte == '\n') return line;
        return CLOSED;
    }
    std::string ask(const std::string& request) {
        send(request + '\n');
        return next_line();
    }

    FAKE_HOME_S& home_ = fake_home();
    int fd_ = -1;
};

TEST_F(DemoServer, AnswersEachProtocol) {
    constexpr char REFUSED[] = R"({"protocol":6, "data":{"devDes":1, "retCode":-2}})";
    constexpr char DONE[] = R"({"protocol":6, "data":{"devDes":1, "retCode":0}})";
    const auto set = [](const std::string& rest) {
        return R"({"protocol":6,"devDes":1,"code":"c",)" + rest + '}';
    };
    const struct {
        std::string request;
        const char* answer;  // null: none, or the next case would find it
    } cases[] = {
        {R"({"protocol":1})",
         R"({"protocol":1, "data" :[{"id":"a", "name":"Jo\"s", "category":"dj", "icon_path":"", "online_stat":1},)"
         R"({"id":"b", "name":"N", "category":"kg", "icon_path":"", "online_stat":1}]})"},
        {"no JSON", nullptr},
        {R"({"protocol":7})", nullptr},
        {R"({"protocol":2,"devID":"none"})", nullptr},
        {R"({"protocol":2,"devID":"a"})", R"({"protocol":2, "data":{"devID":"a","devDes": 1}})"},
        {R"({"protocol":4,"devDes":1})",
         R"({"protocol":4, "data":[{"code":"on", "mode":0, "type":"bool", "value":1, "range":["true", "false"]},)"
         R"({"code":"level", "mode":0, "type":"value", "value":7, "min":1, "max":100, "scale":0, "step":2},)"
         R"({"code":"mode", "mode":0, "type":"enum", "value":"a", "range":["a", "b"]},)"
         R"({"code":"note", "mode":0, "type":"str", "value":"\"", "range":[]},)"
         R"({"code":"colour", "mode":2, "type":"light_color", "value":"h:1-s:2-v:3"}]})"},
        {R"({"protocol":5,"devDes":1,"code":"bits"})", nullptr},
        {R"({"protocol":5,"devDes":2,"code":"on"})", nullptr},
        {R"({"protocol":5,"devDes":1,"code":"mode"})",
         R"({"protocol":5, "data":{"devDes":1, "code":"mode", "value":"a"}})"},
        {set(R"("type":"bool","value":"false")"), DONE},
        {set(R"("type":"value","value":-3)"), DONE},
        {set(R"("type":"light_color","value":"h:116-s:924-v:85")"), DONE},
        {set(R"("type":"switch","value":"true")"), REFUSED},
        {set(R"("type":"bool","value":"on")"), REFUSED},
        {set(R"("type":"value","value":"3")"), REFUSED},
        {set(R"("type":"value","value":1e12)"), REFUSED},
        {set(R"("type":"light_color","value":"h:1-s:2")"), REFUSED},
        {set(R"("type":"bool")"), nullptr},
        {R"({"protocol":8})",
         R"({"protocol":8, "data":[{"id":"s1", "name":"TmlnaHQ=", "icon_path":"/i.png"}]})"},
        {R"({"protocol":9,"id":"s2"})", R"({"protocol":9, "data":{"id":"s2", "retCode":0}})"},
        {R"({"protocol":10})",
         R"({"protocol":10, "data":[{"id":7, "name":"Hall", "dev_list":["a","b"]},{"id":8, "name":"", "dev_list":[]}]})"},
        {R"({"protocol":11,"devDes":1})", R"({"protocol":11, "data":[]})"},
        {R"({"protocol":2,"devID":"b"})", R"({"protocol":2, "data":{"devID":"b","devDes": 2}})"},
        {R"({"protocol":11,"devDes":2})",
         R"({"protocol":11, "data":[{"code":"x", "name":"X"}, {"code":"y", "name":"Y"}]})"},
        {R"({"protocol":3,"devDes":2})", R"({"protocol":3, "data":{"devDes":2, "retCode":0}})"},
        {R"({"protocol":3,"devDes":2})", R"({"protocol":3, "data":{"devDes":2, "retCode":-2}})"},
    };
    for (const auto& c : cases) {
        send(c.request + '\n');
        if (!c.answer) continue;
        EXPECT_EQ(next_line(), c.answer);
    }
    const std::lock_guard lock(home_.mtx);
    EXPECT_THAT(home_.sets, ElementsAre("a c 0 0", "a c 1 -3", "a c 101 116/924/85"));
}

TEST_F(DemoServer, CollectsLinesAndKeepsHandlesToTheirConnection) {
    send("{\"protocol\":2,\"devID\":\"a\"}\n{\"protocol\":2,");
    EXPECT_THAT(next_line(), testing::HasSubstr(R"("a","devDes": 1)"));
    EXPECT_THAT(ask(R"("devID":"b"})"), testing::HasSubstr(R"("b","devDes": 2)"));
    home_.report("a", dp("on", false));
    home_.report("b", dp("on", true));
    EXPECT_EQ(
        next_line(),
        R"({"protocol":101, "data":{"devDes": 1,"code":"on", "mode":0, "type":"bool", "value":0, "range":["true", "false"]}})");
    EXPECT_THAT(next_line(), testing::HasSubstr(R"("devDes": 2,)"));

    std::string longest = R"({"protocol":8})";
    longest.resize(4096, ' ');
    EXPECT_NE(ask(longest), CLOSED);
    EXPECT_EQ(ask(longest + ' '), CLOSED);
    EXPECT_THAT(home_.open_ids(), IsEmpty());

    const RORI_HOME_CTRL_DEV_DES_S others = rori_home_ctrl_dev_open("a");
    ASSERT_TRUE(connect());
    EXPECT_THAT(ask(R"({"protocol":3,"devDes":)" + std::to_string(others.fd) + '}'),
                testing::HasSubstr(":-2}"));
    EXPECT_THAT(home_.open_ids(), ElementsAre("a"));
}

TEST_F(DemoServer, ClosesAClientThatTakesNothing) {
    ASSERT_NE(ask(R"({"protocol":2,"devID":"a"})"), CLOSED);
    EXPECT_TRUE(eventually([&] {
        home_.report("a", dp("mode", std::string(100'000, 'x')));
        return home_.open_ids().empty();
    }));
}

TEST(DemoRoutines, WriteWhatTheirCategorySays) {
    const struct {
        const char* category;
        size_t count;
        const char* last = nullptr;
    } cases[] = {
        {"dj", 6, "home_ctrl_light_scene 102 -"},
        {"kg", 1, "switch_1 0 1"},
        {"cz", 1, "home_ctrl_socket_switch 0 1"},
        {"kt", 15, "power_consumption 1 1"},
        {"cl", 7, "countdown_set 3 2h"},
        {"xfj", 33, "pm10_set 1 499"},
        {"wk", 37, "fan_speed_enum 3 low"},
        {"kj", 11, "countdown_set 3 1h"},
        {"lyj", 12, "position 1 60"},
        {"pc", 29, "switch_backlight 0 1"},
        {"rqbj", 6, "alarm_switch 0 1"},
        {"sos", 1, "sos_state 0 0"},
        {"sf", 7, "mode 3 reading"},
        {"ir_fan", 3, "swing 50 -"},
        {"cjkg", 2, "switch_scene_2 3 scene"},
        {"pir", 0},
        {"fs", 0},
    };
    FAKE_HOME_S& home = fake_home();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.category);
        home.devices = {{"d",
                         c.category,
                         {dp("switch_1", true), dp("switch_scene_2", "x"), dp("mode", "x")},
                         "p",
                         {},
                         "N",
                         {{"switch_1", "One"}}}};
        rori_home_control_sync_cb(TY_CTRL_INFO_DEVICES);
        const TEXTS sets = std::exchange(home.sets, {});
        ASSERT_EQ(sets.size(), c.count);
        EXPECT_TRUE(!c.last || sets.back() == "d " + std::string(c.last)) << sets.back();
        EXPECT_THAT(home.open_ids(), IsEmpty());
    }

    home.devices[0].category = "dj";
    rori_home_control_sync_cb(TY_CTRL_INFO_ALL);
    home.devices[0].online = false;
    rori_home_control_sync_cb(TY_CTRL_INFO_ROOMS);
    EXPECT_THAT(home.sets, IsEmpty());
    test_home_control_fanner("d");
    test_home_control_tv("d");
    EXPECT_EQ(home.sets.size(), 20u + 14u);
}

}  // namespace
