// From the radio to cloud and phone: what each kind of device says arrives.
#include "tests/home/home_fixture.h"
#include "tools/phone/stand_in_phone.h"

namespace {

class ZigbeeDecoders : public HomeTest {
protected:
    void pair(std::initializer_list<const char*> kinds) {
        constexpr int WINDOW_S = 254;
        ASSERT_TRUE(open() && home_.configure(R"({"log_level":4})") && start() && join());
        ASSERT_TRUE(gateway_.wait_log("rori_zigbee_init_commplete_process finish"));
        for (int paired = 0; const char* kind : kinds) {
            ASSERT_EQ(cloud_.permit(WINDOW_S), 0);
            radio_.pair(kind);
            ASSERT_TRUE(gateway_.wait_log("device bind success inform", ++paired)) << kind;
        }
    }

    std::string id_of(const std::string& device) { return radio_.state(device)->id; }

    bool cloud_has(const std::string& device, int dp, const std::string& value) {
        return eventually([&] { return cloud_.home().devices[id_of(device)].dps[dp] == value; });
    }

    bool phone_hears(const std::string& device, int dp, bool value) {
        while (const JSON_PTR got = phone_.wait_report(id_of(device), dp, HOME_WAIT_MS))
            if (bool(cJSON_IsTrue(got.get())) == value) return true;
        return false;
    }

    StandInPhone phone_{LAN_NAMESPACE};
};

TEST_F(ZigbeeDecoders, PressesAndReadingsReachCloudAndPhone) {
    ASSERT_NO_FATAL_FAILURE(
        pair({"light", "switch", "door", "thermometer", "plug", "motion", "smoke"}));
    for (const char* zone : {"door1", "motion1", "smoke1"})
        ASSERT_TRUE(eventually([&] { return radio_.get(zone, {0x0500, 0}) == RADIO_BYTES{1}; }));
    const struct {
        const char *line, *device;
        int dp;
        const char* value;
    } steps[] = {
        {"press light1", "light1", 1, "true"},
        {"press switch1 2", "switch1", 2, "true"},
        {"press door1", "door1", 1, "true"},
        {"sense thermometer1 temperature -5.5", "thermometer1", 1, "-55"},
        {"sense thermometer1 battery 40", "thermometer1", 4, "40"},
        {"sense plug1 power 60", "plug1", 19, "600"},
        {"press motion1", "motion1", 1, R"("pir")"},
        {"press smoke1", "smoke1", 1, R"("alarm")"},
    };
    for (const auto& step : steps) {
        ASSERT_EQ(type(step.line).status, 0);
        EXPECT_TRUE(cloud_has(step.device, step.dp, step.value)) << step.line;
    }

    // The light comes back dark, and says nothing of it by itself.
    ASSERT_EQ(type("unplug light1").status, 0);
    ASSERT_EQ(radio_.set("light1", {0x0006, 0x0000}, RADIO_BYTES{0}), 0);
    ASSERT_EQ(type("replug light1").status, 0);
    EXPECT_TRUE(gateway_.wait_log("Dev " + id_of("light1") + " power on query status."));
    EXPECT_TRUE(cloud_has("light1", 1, "false"));

    const std::string key = cloud_.local_key();
    ASSERT_EQ(type("cloud off").status, 0);
    ASSERT_TRUE(eventually([&] { return phone_.connect(GATEWAY_IP, key) == 0; }));
    ASSERT_EQ(phone_.query(id_of("light1")).word, 0);  // the gateway counts it from now on
    for (const auto& step : std::span(steps).first(3)) {
        ASSERT_EQ(type(step.line).status, 0);
        EXPECT_TRUE(phone_hears(step.device, step.dp, &step == steps)) << step.line;
    }
}

TEST_F(ZigbeeDecoders, ACommandIsConfirmedByItsReport) {
    ASSERT_NO_FATAL_FAILURE(pair({"colour", "bulb", "curtain", "thermostat", "dimmer2", "valve"}));
    const struct {
        const char* device;
        int dp;
        const char* value;
    } steps[] = {
        {"colour1", 1, "true"},
        {"colour1", 3, "600"},
        {"colour1", 4, "750"},
        {"colour1", 5, R"("00b403e80190")"},
        {"bulb1", 1, "true"},
        {"bulb1", 2, R"("colour")"},
        {"bulb1", 3, "500"},
        {"bulb1", 4, "300"},
        {"bulb1", 5, R"("00b403e801f4")"},
        {"bulb1", 6, R"("05464601016803e801f400000000")"},
        {"curtain1", 5, "40"},
        {"curtain1", 1, R"("close")"},
        {"thermostat1", 1, "true"},
        {"thermostat1", 2, "23"},
        {"thermostat1", 4, R"("dry")"},
        {"thermostat1", 57, R"("high")"},
        {"dimmer21", 7, "true"},
        {"dimmer21", 8, "300"},
        {"valve1", 1, "true"},
    };
    for (const auto& step : steps) {
        const std::string id = id_of(step.device), dp = std::to_string(step.dp);
        SCOPED_TRACE(step.device + (' ' + dp));
        ASSERT_EQ(cloud_.set(id, step.dp, step.value), 0);
        ASSERT_TRUE(cloud_has(step.device, step.dp, step.value));
        // The engine's word that it repeats the command no more.
        EXPECT_TRUE(gateway_.wait_log("re_id:" + id + ", dpid:" + dp + ", rept_num:"));
    }
}

}  // namespace
