// The radio of the gateway, and its Zigbee network.
#include "runtime/tal_os.h"
#include "tests/eventually.h"
#include "tests/home/bad_day/troubles.h"

namespace {

bool while_radio_has(DAY_S& day, const char* fault, const char* end, MEANWHILE meanwhile) {
    if (day.home.radio.fault(fault) != 0) return false;
    meanwhile();
    return day.home.radio.fault(end) == 0;
}

bool has_fault(DAY_S& day, const std::string& fault) {
    day.journal.add("fault " + fault);
    return day.home.radio.fault(fault) == 0;
}

// The gateway gives the network back each time. Each time its devices want higher numbers on
// its frames, and the new gateway has to know that from a backup of long ago.
bool network_is_lost_and_gateway_dies(DAY_S& day, MEANWHILE meanwhile) {
    constexpr char FORGET[] = R"({"forget":true})";
    if (day.home.cloud.backup() != 0) return false;
    for (int i = 0; i < 2; i++) {
        if (!has_fault(day, FORGET)) return false;
        meanwhile();
    }
    day.journal.add("gateway replace");
    if (!day.home.replace_gateway()) return false;
    meanwhile();
    return true;
}

bool months_pass_with_cuts(DAY_S& day, MEANWHILE meanwhile) {
    constexpr int NIGHTS = 3;
    for (int i = 0; i < NIGHTS; i++) {
        // What its frames of some months would do.
        if (!has_fault(day, R"({"count":18000000})")) return false;
        meanwhile();
        day.journal.add("powercut");
        if (!day.home.power_cut()) return false;
    }
    constexpr uint32_t LOOK_MS = 90'000;  // by then the gateway has looked at its radio
    tal_system_sleep(LOOK_MS);
    if (!has_fault(day, R"({"forget":true})")) return false;
    meanwhile();
    day.journal.add("powercut");
    return day.home.power_cut();
}

// A neighbour's network had the same number.
bool pan_id_changes(DAY_S& day, MEANWHILE meanwhile) {
    const uint16_t before = day.home.radio.state().network.pan_id;
    const auto change_to = [&](int pan_id) {
        return has_fault(day, R"({"pan":)" + std::to_string(pan_id) + '}');
    };
    if (!change_to(before ^ 1)) return false;
    meanwhile();
    if (!has_fault(day, R"({"forget":true})")) return false;
    meanwhile();
    return eventually([&] { return day.home.radio.state().up; }) && change_to(before);
}

constexpr TROUBLE_S TROUBLES[] = {
    {"the radio resets",
     [](DAY_S& day, MEANWHILE meanwhile) {
         return while_radio_has(day, R"({"reset":true})", R"({"reset":true})", meanwhile);
     }},
    {"the radio freezes",
     [](DAY_S& day, MEANWHILE meanwhile) {
         return while_radio_has(day, R"({"freeze":true})", R"({"freeze":false})", meanwhile);
     }},
    {"the serial line spoils bytes",
     [](DAY_S& day, MEANWHILE meanwhile) {
         return while_radio_has(day, R"({"spoil":100,"lose":300})", R"({"spoil":0,"lose":0})",
                                meanwhile);
     }},
    {"the radio loses its network twice, and the gateway dies", network_is_lost_and_gateway_dies},
    {"months pass with power cuts", months_pass_with_cuts},
    {"the network's number changes, and the radio loses it", pan_id_changes},
};

}  // namespace

std::span<const TROUBLE_S> radio_troubles() {
    return TROUBLES;
}
