#include "tests/home/test_home.h"

#include "tests/eventually.h"

std::string program(const std::string& name) {
    return HOME_PROGRAMS "/" + name;
}

bool open_new_home(Home& home, const CLOUD_OPTIONS_S& options) {
    const std::string identity = std::string(R"({"uuid":")") + GATEWAY_UUID + R"(","authkey":")" +
                                 GATEWAY_AUTH_KEY + R"("})";
    return empty_private_root() && home.configure(identity) && home.open(options);
}

bool join_home(Home& home) {
    return home.cloud.bind("", HOME_WAIT_MS) == 0 && home.cloud.wait_session("gw", HOME_WAIT_MS);
}

bool gateway_obeys(Home& home, int value) {
    // One that has just started doesn't hear the first ones.
    return eventually([&] {
        return home.cloud.set("gw", 2, std::to_string(value)) == 0 &&
               cJSON_GetNumberValue(home.cloud.wait_report("gw", 2, 500).get()) == value;
    });
}
