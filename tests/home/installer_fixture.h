// The fixture of the tests with a gateway in the installer's mode. No log may show a key.
#pragma once

#include "tests/home/home_fixture.h"
#include "tools/phone/stand_in_installer.h"

constexpr char SITE_FOLDER[] = "/customer/nbx/engineer/";
constexpr char SITE_PASSWORD[] = "wifi-password-of-the-site";
inline const PHONE_ANSWER_S TOOL_DONE = {0, ""};

class InstallerTest : public HomeTest {
protected:
    // As a gateway's system does, the home starts the program again when it ends.
    bool start_site(const std::string& name = "fast_master") {
        return home_.configure(R"({"log_level":5})") && home_.call_installer() &&
               gateway_.start({program(name)}, true) && home_.wait_for_gateway() && connect();
    }
    bool begin() { return does("installer begin") && connect(); }
    bool connect() { return tool_.connect(GATEWAY_IP, HOME_WAIT_MS) == 0; }

    bool does(const std::string& line) { return type(line).status == 0; }
    bool shows(const std::string& line, const std::string& text) {
        return eventually([&] { return type(line).text.find(text) != std::string::npos; });
    }
    std::string id_of(const char* device) const { return radio_.state(device)->id; }
    bool is_on(const char* device) const { return radio_.get(device, {6, 0}) == RADIO_BYTES{1}; }

    void TearDown() override {
        const std::string log = gateway_.log();
        for (const char* secret : {INSTALLER_KEY, INSTALLER_LOCAL_KEY, "5d1f0b3c9e2a7f64",
                                   SITE_PASSWORD, GATEWAY_AUTH_KEY})
            EXPECT_EQ(log.find(secret), log.npos) << secret;
        HomeTest::TearDown();
    }

    StandInInstaller tool_{LAN_NAMESPACE};
};
