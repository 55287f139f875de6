// An installer's site from its first start to its home.
#include "tests/home/air/air_home.h"
#include "tests/home/installer_fixture.h"
#include "tools/cloud/cloud_answers.h"

namespace {

using testing::HasSubstr;
using testing::Not;

constexpr char UPLOAD[] = "rori.device.construction.config.upload";

// The inherited TearDown also runs after each test here and searches the log of `gateway_` for the
// keys.
class Installer : public InstallerTest {
protected:
    // The program removes the folder in its own time, so this polls instead of looking once.
    bool site_is_gone() {
        return eventually([] { return !std::filesystem::exists(SITE_FOLDER); });
    }
    // Each round types the whole line again, so it suits only lines that may run twice, such as
    // setting a value, and not a pairing.
    bool switches(const std::string& line) {
        return eventually([&] { return does(line); });  // a radio that starts drops the first ones
    }
    // The report that `set` sees may be one of those after the start.
    bool cloud_darkens_light() {
        const std::string line = "set " + id_of("light1") + " 1 false";
        // A round looks at the light once after the command; if the light has not acted yet, the
        // next round sends the command again.
        return eventually([&] { return does(line) && !is_on("light1"); });
    }
};

TEST_F(Installer, SetsUpASiteThatComesAlongIntoItsHome) {
    ASSERT_TRUE(open() && start_site());
    EXPECT_THAT(type("installer begin").text, HasSubstr("on channel"));
    // The order of the pairings gives the addresses used below: door a001, light a002, mister
    // a003, plug a004.
    ASSERT_TRUE(does("installer pair door") && does("installer pair light"));
    ASSERT_TRUE(does("installer pair mister") && does("installer pair plug"));
    EXPECT_THAT(type("installer set a002 1 true").text, HasSubstr("report"));
    EXPECT_TRUE(switches("installer set a003 2 500"));
    ASSERT_TRUE(does("installer rule add hall when a001 1 == true then a002 1 true"));
    ASSERT_TRUE(does("installer remove a004"));
    // One id in `cids` is answered by one 0 in `rets`.
    EXPECT_THAT(type(R"(installer send 0xD0 {"action":0,"gid":"10010","cids":[")" +
                     id_of("light1") + R"("]})")
                    .text,
                HasSubstr(R"("rets":[0])"));
    put_file("/tmp/image", StandInRadio::device_image(0x77, 2000));
    EXPECT_THAT(type("installer upgrade a002 /tmp/image 1.3.7").text, HasSubstr(" 1.3.7"));

    // The light has to be dark before the power cut. Only then does the value true after the
    // door's press show that the rule `hall` outlived the cut.
    ASSERT_TRUE(does("press a002") && !is_on("light1") && does("powercut") && does("press a001"));
    EXPECT_TRUE(shows("installer get a002", "1 = true"));
    EXPECT_THAT(type("installer list").text, Not(HasSubstr("a004")));
    // Has to stand before the finish and the join, since from then on the gateway does talk to the
    // cloud.
    EXPECT_THAT(file_text(home_log_path("cloud")), Not(HasSubstr("request")));

    ASSERT_TRUE(does("installer finish") && join());
    ASSERT_TRUE(site_is_gone());
    // Door, light and mister are left after the removal of a004; the gateway itself is the fourth.
    EXPECT_EQ(cloud_.home().devices.size(), 4u);
    EXPECT_TRUE(shows("rules", "hall  200"));
    EXPECT_TRUE(switches("set a003 2 300") && cloud_darkens_light());
    // The press before the finish left the door at true. The first press here makes it false and
    // the second true again, which is what the rule `hall` waits for; the light was darkened just
    // before, so it must come on anew.
    ASSERT_TRUE(does("press a001") && does("press a001"));
    EXPECT_TRUE(eventually([&] { return is_on("light1"); }));
}

TEST_F(Installer, AnUploadThatFailsThreeTimesWaitsForTheNextStart) {
    ASSERT_TRUE(open() && start_site() && begin() && does("installer pair light"));
    ASSERT_TRUE(does("installer rule add on then a001 1 true") && does("installer finish"));
    // Set before the join, because the join sets off the upload; 100 is far more than the three
    // tries, so none of them gets through.
    cloud_.spoil(100, CLOUD_SPOIL_E::CUT, UPLOAD);
    ASSERT_TRUE(join() && gateway_.wait_log("try count more than necessary"));
    EXPECT_TRUE(gateway_.logged("gw_put_cloud_config ret", 3));
    // The folder still holds the site, and the next start needs it for its upload.
    EXPECT_TRUE(std::filesystem::exists(SITE_FOLDER));

    // The upload has to work again before the power cut, because the program tries it anew as it
    // starts.
    cloud_.spoil(0, CLOUD_SPOIL_E::CUT, UPLOAD);
    ASSERT_TRUE(home_.power_cut());
    EXPECT_TRUE(site_is_gone() && shows("rules", "on  200"));
}

TEST_F(Installer, AHomeThatIsTakenOutOfTheModeByHandIsAsItWas) {
    ASSERT_TRUE(open() && start() && join() && does("pair light"));
    // The file appears some time after the join, so the change into the installer's mode waits for
    // it.
    ASSERT_TRUE(
        eventually([] { return std::filesystem::exists("/customer/nbx/normal_dev_flag.ini"); }));
    ASSERT_TRUE(start_site() && begin() && does("press a001"));
    // The light belongs to the home and not to the site, so the installer's list leaves it out
    // although the radio still knows it.
    EXPECT_THAT(type("installer list").text, Not(HasSubstr("a001")));

    // The flag goes first and the power cut second, so that the program finds no flag when it
    // starts. No new join or pairing follows: the cloud must reach the light through what the home
    // had kept.
    std::filesystem::remove(INSTALLER_FLAG);
    ASSERT_TRUE(home_.power_cut());
    EXPECT_TRUE(cloud_darkens_light());
}

TEST_F(Installer, GivesTwoGatewaysTheKeysOfTheirCluster) {
    ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_CLUSTER));
    StandInInstaller tools[] = {StandInInstaller(LAN_NAMESPACE), StandInInstaller(LAN_NAMESPACE)};
    const std::string products =
        R"({"products":[{"pid":"homeinstaller001","schemaId":"own","schema":)" +
        json_quoted(CLOUD_DEFAULT_SCHEMA) + "}]}";
    for (StandInInstaller& tool : tools) {
        Machine* one = home_.add_gateway("gw" + std::to_string(home_.machines.size()));
        ASSERT_TRUE(one && home_.configure(R"({"log_level":5})", one->path(GATEWAY_CONFIG)));
        // An empty file is enough to choose the mode, but it must be there before the program
        // starts.
        put_file(one->path(INSTALLER_FLAG), "");
        ASSERT_TRUE(one->program.start({program("fast_master")}));
        ASSERT_TRUE(eventually([&] { return tool.connect(one->place.ip) == 0; }));
        ASSERT_EQ(tool.request(FRM_USER_BIND_REQ_ENGR, products).word, 0);
    }
    // Relies on `machines` holding just the two gateways of the loop, so that both[i] is the one
    // that tools[i] is connected to.
    Machine* const both[] = {&home_.machines.front(), &home_.machines.back()};
    // The gateway with the greater uuid is the master. If that is the second one, the comparison
    // gives 1, so tools[1] speaks to the master and both[0] is the member.
    const size_t master = both[1]->uuid > both[0]->uuid;
    const std::string member = both[1 - master]->uuid;
    // Each round takes one frame and drops it unless it is the node message that also names the
    // member; other frames may come first.
    ASSERT_TRUE(eventually([&] {
        const std::string text = tools[master].wait_frame(FRM_LAN_EXT_STREAM_ENGR, 100).text;
        return text.find("eng_lan_gw_node") != text.npos && text.find(member) != text.npos;
    }));
    // Sent to the master only: it reports the member as joined and hands over the key for it,
    // under the member's uuid.
    EXPECT_EQ(tools[master].request(FRM_LAN_EXT_STREAM_ENGR,
                                    R"({"reqType":"eng_lan_join","data":{"success":[")" + member +
                                        R"("],"keyMap":{")" + member +
                                        "\":" + json_quoted(INSTALLER_LOCAL_KEY) + "}}}"),
              TOOL_DONE);
    EXPECT_TRUE(both[master]->program.wait_log("sync " + member + ". OK"));
}

TEST_F(Installer, FindsAGatewayWithoutACableAtItsAccessPoint) {
    ASSERT_TRUE(open(CLOCK_FAST, {}, HOME_BRIDGED) && lay_air(home_) && home_.call_installer());
    // Started directly and not by start_site(), which would wait for the gateway and connect to
    // GATEWAY_IP; here the address comes from the search below.
    ASSERT_TRUE(gateway_.start({program("wifi_gateway"), "0", "0"}));
    EXPECT_EQ(json_string(tool_.find(HOME_WAIT_MS).get(), "ip"), "192.168.176.1");
    ASSERT_TRUE(does("installer begin"));
    EXPECT_TRUE(does(R"(installer send 0x0F {"ssid":"home","passwd":"secret12"})"));
    EXPECT_TRUE(does("installer set gw 2 7"));
}

}  // namespace
