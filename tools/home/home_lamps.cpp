// The Wi-Fi lamps of a home. They share one network namespace, and each has an
// address of its own there.
#include <filesystem>
#include <fstream>

#include "tools/home/home.h"

namespace {

constexpr size_t FIRST_LAMP = 100;  // the last number of its address
constexpr size_t LAMPS_MAX = 150;

std::string lamp_ip(size_t index) {
    return "10.0.0." + std::to_string(FIRST_LAMP + index);
}

const MACHINE_S PLACE = {.name = "lamps", .ip = lamp_ip(0)};

// A line "ID VERSION" for each.
std::string list_path() {
    return machine_root(PLACE) + "/list";
}

void save(const std::list<StandInWifiDevice>& lamps) {
    std::ofstream list(list_path());
    for (const StandInWifiDevice& lamp : lamps)
        list << lamp.device().id << ' ' << lamp.device().version << '\n';
}

}  // namespace

StandInWifiDevice* Home::add_lamp(const std::string& version, std::string_view home_name) {
    if (form_ == HOME_ALONE || lamps.size() >= LAMPS_MAX) return nullptr;
    const std::string id =
        cloud.add_wifi_device(LAMP_PID, version == "3.3" ? "" : CLOUD_CAD_VERSION, home_name);
    StandInWifiDevice* lamp = start_lamp(id, version);
    if (lamp) save(lamps);
    return lamp;
}

int Home::update_lamp(StandInWifiDevice& lamp, const std::string& version) {
    const int ret = lamp.update(version);
    if (ret == 0) save(lamps);
    return ret;
}

StandInWifiDevice* Home::start_lamp(const std::string& id, const std::string& version) {
    const WIFI_DEVICE_S device = {.netns = machine_namespace(PLACE),
                                  .ip = lamp_ip(lamp_addresses_),
                                  .id = id,
                                  .key = cloud.local_key(id),
                                  .version = version,
                                  .tell = home_log("lamps")};
    if (!(lamp_addresses_++ == 0 ? add_machine(PLACE) : add_address(PLACE, device.ip)))
        return nullptr;
    if (lamps.emplace_back().start(device) == 0) return &lamps.back();
    lamps.pop_back();
    return nullptr;
}

// One that the cloud has lost meanwhile stays off.
void Home::start_known_lamps() {
    std::ifstream list(list_path());
    for (std::string id, version; list >> id >> version;) start_lamp(id, version);
}
