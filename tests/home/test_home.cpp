/*
 * Prepares gateways for the tests, from an empty file tree to programs that are joined and answer.
 * A home is opened first, then its program is started and joined, and only then can it obey.
 * Failures come back as false or as an empty list, so a test can check them with one ASSERT.
 */
#include "tests/home/test_home.h"

#include <algorithm>

#include "tests/eventually.h"

std::string program(const std::string& name) {
    return HOME_PROGRAMS "/" + name;
}

bool open_new_home(Home& home, const CLOUD_OPTIONS_S& options, HOME_FORM_E form) {
    const std::string identity = R"({"uuid":)" + json_quoted(GATEWAY_UUID) + R"(,"authkey":)" +
                                 json_quoted(GATEWAY_AUTH_KEY) + '}';
    // The root is emptied first, since the identity is written into it.
    return empty_private_root() && home.configure(identity) && home.open(options, form);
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

std::vector<Machine*> start_gateways(Home& home, int count, const std::string& path,
                                     std::string_view config) {
    std::vector<Machine*> gateways;
    for (int i = 1; i <= count; i++) {
        Machine* one = home.add_gateway("gw" + std::to_string(i));
        if (!one || !home.configure(config, one->path(GATEWAY_CONFIG)) ||
            !one->program.start({path}))
            return {};
        gateways.push_back(one);
    }
    // They join only after all have started. One failure gives an empty list, never a shorter one.
    if (!std::ranges::all_of(gateways, [&](Machine* one) { return home.join(*one); })) return {};
    // Highest device ID first, whatever the order of their names.
    std::ranges::sort(gateways, std::greater(), [&](Machine* one) { return home.device_id(*one); });
    return gateways;
}
