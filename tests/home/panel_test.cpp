// The wall panel's program beside a gateway.
#include <csignal>

#include "tests/home/both_programs.h"
#include "tests/home/home_fixture.h"
#include "tools/home/screen.h"

namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Runs the panel's program beside one or two gateways in a home with a cloud, and judges it by the
// prompt's answers, the cloud's messages, its own log and the files it leaves. The home is opened
// first, then the panel is added, then its program starts, and only after that is it bound or
// joined. The fixture's helpers reach the program through a pointer that is null until the panel
// has been added. The tests cover rules across gateways, survival of lost links, power cuts and
// crashes, the lists and messages of the screen, and faulty configurations.
constexpr int BY_SIGNAL = 128;
constexpr uint16_t ON_OFF = 0x0006;
constexpr size_t npos = std::string::npos;
constexpr char STARTED[] = "qzo kembr init over";

class Panel : public HomeTest {
protected:
    // The assignment is part of the condition: the panel is added only to a home that has opened,
    // and a null result makes the whole call false. Call this before kembr(), start_panel() or
    // config_file(), which dereference panel_ unchecked.
    bool open_with_panel() {
        return open(CLOCK_FAST, {}, HOME_BRIDGED) && (panel_ = home_.add_panel());
    }
    Program& kembr() { return panel_->program; }
    bool start_panel() { return kembr().start({program("fast_kembr")}); }
    std::string config_file() const { return panel_->path(PANEL_CONFIG); }

    // One that has just connected doesn't hear the first ones.
    bool answers() {
        // Each try sends the request anew, so one that was missed costs a single short wait. A
        // message 65 about something else fails only the try that reads it.
        return eventually([&] {
            return type(R"(send panel 64 '{"reqType":"gwNetStat"}')").status == 0 &&
                   json_text(cloud_.wait_message("panel", 65, 500)).find("gwNetStat") !=
                       std::string::npos;
        });
    }
    bool air(const std::string& state) {
        // With no waiting time this empties the queue. An answer left in it would let the next
        // answers() succeed without the panel having said anything since the link changed.
        while (cloud_.wait_message("panel", 65, 0)) {  // answers to earlier tries
        }
        return std::system(("ip link set air " + state).c_str()) == 0;
    }

    Machine* panel_ = nullptr;
};

TEST_F(Panel, SwitchesALightByARuleThatSpansGateways) {
    const BOTH_PROGRAMS_S programs = both_programs();
    ASSERT_TRUE(open(programs.clock_rate, {}, HOME_BRIDGED) && gateway_.start(programs.master) &&
                join());
    ASSERT_EQ(type("pair light").status, 0);
    Machine* second = home_.add_gateway("second");
    ASSERT_TRUE(second && (panel_ = home_.add_panel()));
    ASSERT_TRUE(second->program.start(programs.master) && kembr().start(programs.kembr));
    ASSERT_TRUE(home_.join(*second) && home_.join(*panel_));
    // The rule is added only once the panel leads and both gateways follow it, as the prompt lists
    // them.
    for (const char* role : {"panel  master\n", "gateway  member\n", "second  member\n"})
        ASSERT_TRUE(eventually([&] { return type("list").text.find(role) != npos; })) << role;
    const std::string source = home_.device_id(*second);
    // The condition is on the second gateway, while light1 was paired when only the first one was
    // running. The rule therefore needs both gateways.
    ASSERT_EQ(type("rule add hall when " + source + " 1 == true then light1 1 true").text, "200\n");

    // Until all have subscribed, the panel may miss a report.
    EXPECT_TRUE(eventually([&] {
        // Setting false before true gives every retry a fresh change to true; repeating true alone
        // might change nothing for the rule to react to.
        return type("phone set " + source + " 1 false").status == 0 &&
               type("phone set " + source + " 1 true").status == 0 &&
               radio_.wait_frame("a001", ON_OFF, 2000);
    }));
    EXPECT_TRUE(eventually([&] { return type("devices").text.find("joined, on") != npos; }));
    // The light's new state doesn't tell which program ran the rule; this line in the panel's own
    // log does.
    EXPECT_TRUE(kembr().logged("__lan_action_set_execute exec [0]"));
}

TEST_F(Panel, LivesBesideTheGatewayUntilItIsRemoved) {
    ASSERT_TRUE(open_with_panel() && start() && start_panel());
    ASSERT_EQ(type("bind panel").status, 0);
    ASSERT_EQ(type("bind").status, 0);
    const std::string id = cloud_.device_id("panel");
    // Kept because the panel is removed and bound again below. The search of the logs at the end
    // covers this key as well as the one in the later record.
    const std::string local_key = cloud_.local_key("panel");
    EXPECT_NE(cloud_.device_id("gw"), id);
    EXPECT_THAT(type("bind panel").text, HasSubstr(id + " is in the home"));
    EXPECT_TRUE(eventually([&] {
        const std::string list = type("list").text;
        return list.find("panel  master\n") != list.npos &&
               list.find("gateway  member\n") != list.npos;
    }));
    const std::string found = type("phone find").text;
    EXPECT_THAT(found, HasSubstr("gw at 10.0.0.2"));
    EXPECT_THAT(found, HasSubstr("panel at 10.0.0.4"));
    EXPECT_TRUE(answers());

    // The link comes back only after the panel has logged its loss; otherwise it could be up again
    // before the panel noticed anything.
    ASSERT_TRUE(air("down") && kembr().wait_log("wired stat: 0") && air("up"));
    EXPECT_TRUE(answers());

    ASSERT_EQ(type("power panel off").status, 0);
    // air("up") runs while the panel is off, for its emptying of the queue too: the answer that
    // counts must come after the power has returned.
    ASSERT_TRUE(air("up") && type("power panel on").status == 0);
    EXPECT_TRUE(answers());

    kembr().signal(SIGSEGV);
    // A program ended by a signal is reported as 128 plus the signal's number, here 128 + 11 =
    // 139.
    ASSERT_EQ(kembr().wait_end(), BY_SIGNAL + SIGSEGV);
    const fs::directory_iterator dump(panel_->path("/customer/qzo/rori_db_files/crash"));
    // An iterator equal to the end means an empty folder, and it must not be dereferenced below.
    ASSERT_NE(dump, fs::directory_iterator());
    EXPECT_THAT(file_text(dump->path()), HasSubstr("signal recv:11\n"));
    EXPECT_THAT(file_text("/vendor/rori.log"), HasSubstr("crash signo is 11\n"));
    ASSERT_TRUE(air("up") && home_.power_on(*panel_) && answers());

    ASSERT_EQ(cloud_.send("panel", 11, "{}"), 0);  // a phone removes it
    ASSERT_EQ(kembr().wait_end(), 0);
    EXPECT_TRUE(fs::is_empty(panel_->path("/customer/qzo")));
    ASSERT_EQ(cloud_.remove("panel"), 0);
    cloud_.forget_session("panel");
    ASSERT_TRUE(start_panel() && type("bind panel").status == 0);
    EXPECT_TRUE(air("up") && answers());
    EXPECT_TRUE(obeys(3));

    const CLOUD_HOME_S known = cloud_.home();
    const CLOUD_GATEWAY_S& record = *cloud_find_named(known, "panel");
    const std::string logs = kembr().log() + file_text(home_log_path("kembr-errors"));
    for (const std::string& key : {record.auth_key, record.sec_key, record.local_key, local_key})
        EXPECT_EQ(logs.find(key), logs.npos) << key;
}

TEST_F(Panel, ShowsTheHomeOnItsScreen) {
    std::string told;
    // Text that has been read but not matched stays in told, so a message that arrives early isn't
    // lost. A match erases everything up to its end, so successive calls also check the order:
    // "is_binded":true counts only after "is_binded":false.
    const auto tells = [&](const std::string& part) {
        return eventually([&] {
            told += type("panel messages").text;
            const size_t found = told.find(part);
            if (found != told.npos) told.erase(0, found + part.size());
            return found != std::string::npos;
        });
    };
    const auto lists = [&](const testing::Matcher<std::string>& wanted) {
        return eventually([&] {
            std::string text = type("panel lists").text;
            // Without blanks and quotes, "room_id": -1 reads room_id:-1, so the patterns don't
            // depend on the layout. The cast matters because isspace is undefined for negative
            // values, which the bytes of UTF-8 text can be as char.
            std::erase_if(text, [](char c) { return std::isspace(uint8_t(c)) || c == '"'; });
            return wanted.Matches(text);
        });
    };
    ASSERT_TRUE(open_with_panel() && start() && start_panel() && join());
    ASSERT_TRUE(home_.wait_for_code(*panel_) && home_.join(*panel_));
    ASSERT_TRUE(tells(R"("qr_code4bind":"https://)") && tells(R"("is_binded":false)") &&
                tells(R"("is_binded":true)"));

    ASSERT_EQ(type("pair light").status, 0);
    const std::string id = cloud_.screen_id("a001");
    const std::string entry = R"("id":")" + id + "\",";
    ASSERT_TRUE(lists(HasSubstr("room_id:-1,room_nm:,devs:[{id:" + id + ",nm:light1,type:6")));
    ASSERT_EQ(type("set a001 1 true").status, 0);
    ASSERT_TRUE(tells(entry + R"("attrs":{"com_onoff":true})"));

    ASSERT_EQ(type("name a001 Desk").status, 0);
    ASSERT_TRUE(tells(entry + R"("nm":"Desk"})"));
    ASSERT_EQ(type("room Study a001").status + type("pair thermostat").status, 0);
    ASSERT_TRUE(lists(HasSubstr("nm:thermostat1,type:1")));
    ASSERT_EQ(type("set a002 2 21").status, 0);
    // The screen gets a hundred times the number that was set: 21 becomes 2100.
    ASSERT_TRUE(tells(R"("com_set_temp":2100)"));
    ASSERT_EQ(type("set a002 4 hot").status, 0);
    ASSERT_TRUE(tells(R"("com_mode":"hot")"));
    ASSERT_EQ(type("rule add night then a001 1 false").status, 0);
    ASSERT_TRUE(tells(R"({"cloud_rori_scene_list":[{"night":)"));
    ASSERT_EQ(type("remove a002").status, 0);
    // Used before and after the restart. The pattern ends at nm:Desk without a closing comma, so
    // it still matches when the light has become Desk2. The empty devs of room -1 shows that the
    // thermostat is gone.
    const auto final_home = AllOf(HasSubstr("room_nm:Study,devs:[{id:" + id + ",nm:Desk"),
                                  HasSubstr("room_id:-1,room_nm:,devs:[]"), HasSubstr("[{night:"));
    ASSERT_TRUE(lists(final_home));
    // The table is that of the panel's own network namespace. Ports are in hexadecimal, 1A0C being
    // 6668 and 1F90 being 8080, and a remote end of zeros marks a listening socket.
    const std::string sockets = file_text("/proc/" + std::to_string(kembr().pid()) + "/net/tcp");
    EXPECT_THAT(sockets,
                AllOf(HasSubstr(":1A0C 00000000:0000"), Not(HasSubstr(":1F90 00000000:0000"))))
        << "6668 for phones, and nothing on the demonstration's 8080";

    // Records reach the disk a moment later, in turn: behind two of them the removal is there.
    const std::string devices = panel_->path("/customer/qzo/rori_db_files/rcdDb/ctrl_dev.rdb");
    for (const char* name : {"Desk1", "Desk2"}) {
        const std::string before = file_text(devices);
        ASSERT_EQ(type(std::string("name a001 ") + name).status, 0);
        ASSERT_TRUE(eventually([&] { return file_text(devices) != before; }));
    }
    kembr().kill();
    home_.cloud_off();
    // With the cloud off and the list files deleted, neither can supply the lists after the
    // restart; the panel has to build them again from its records.
    for (const char* file : SCREEN_LISTS) fs::remove(panel_->path(file));
    ASSERT_TRUE(start_panel());
    EXPECT_TRUE(lists(final_home));
}

TEST_F(Panel, StartsOnlyWithWhatItNeeds) {
    // Each row is applied to the sound configuration on its own. Where starts is false, the
    // program must log the message, report the failure and abort; the other rows log a complaint
    // or a debug line and start all the same.
    const struct {
        const char* changes;  // to a sound configuration; null: no JSON at all
        const char* message;
        bool starts = false;
    } cases[] = {
        {nullptr, "file parse error"},
        {R"({"pid":null})", "cfg->product_id null"},
        {R"({"uuid":7})", "uuid is invalid"},
        {R"({"authkey":null})", "authkey is invalid"},
        {R"({"storage_path":null})", "cfg->storage_dir null"},
        {R"({"cache_path":[]})", "cfg->tmp_dir null"},
        {R"({"storage_path":"/proc/none/"})", "mkdir fail"},
        {R"({"rori":null})", "js_rori_cfg is invalid", true},
        {R"({"rori":{"center_ctrl":{"img_path":1}}})", "center_ctrl img_path is invalid", true},
        {R"({"log_level":7})", "wired stat: 1", true},  // a line of the debug level
        {R"({"storage_path":"/customer/a/b","log_level":"1"})", "wired stat: 1", true},
    };
    ASSERT_TRUE(open_with_panel());
    const std::string sound = file_text(config_file());
    for (const auto& c : cases) {
        SCOPED_TRACE(c.changes ? c.changes : "no JSON");
        // The file is written afresh for each case, so changes don't add up. Its first 20
        // characters alone are JSON that breaks off.
        put_file(config_file(), c.changes ? sound : sound.substr(0, 20));
        ASSERT_TRUE((!c.changes || home_.configure(c.changes, config_file())) && start_panel());
        EXPECT_TRUE(kembr().wait_log(c.message));
        EXPECT_TRUE(kembr().wait_log(c.starts ? STARTED : "kembr-sdk 启动失败!!"));
        if (c.starts) {
            EXPECT_TRUE(kembr().wait_log("reflash file [/customer/dwellbox/kvr_scene_list]"));
            continue;
        }
        EXPECT_EQ(kembr().wait_end(), BY_SIGNAL + SIGABRT);
    }
    // Only the last case stores here. Both folder levels had to be created, and the file name
    // joined to a path that was given without a closing slash.
    EXPECT_TRUE(fs::exists(panel_->path("/customer/a/b/rori_user.db")));
}

}  // namespace
