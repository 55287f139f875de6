// Wi-Fi devices. To the cloud each is a gateway without sub-devices that never calls.
#include <algorithm>

#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_state.h"

namespace {

constexpr size_t KEY_SIZE = 16;

}  // namespace

std::string StandInCloud::add_wifi_device(std::string_view pid, std::string_view cad_version,
                                          std::string_view home) {
    if (!cloud_is_name(pid)) return "";
    const std::string id = "wf" + cloud_random_text(18);
    const CLOUD_GATEWAY_S device = {.uuid = id,
                                    .pid = std::string(pid),
                                    .home = std::string(home),
                                    .dev_id = id,
                                    .local_key = cloud_random_text(KEY_SIZE),
                                    .cad_version = std::string(cad_version),
                                    .wifi = true,
                                    .bound = true};
    std::unique_lock lock(st_->mtx);
    st_->home.gateways.push_back(device);
    const auto number = std::ranges::count(st_->home.gateways, true, &CLOUD_GATEWAY_S::wifi);
    st_->home.devices[id] = {.gw = id,
                             .name = "lamp" + std::to_string(number),
                             .pid = device.pid,
                             .schema_id = cloud_schema_id(device.pid)};
    lock.unlock();
    return cloud_save(*st_) == 0 ? id : "";
}

std::string StandInCloud::new_key(std::string_view device) {
    const std::string id = device_id(device);
    const std::string key = cloud_random_text(KEY_SIZE);
    std::unique_lock lock(st_->mtx);
    CLOUD_GATEWAY_S* found = cloud_find_gateway(st_->home, id);
    if (!found || !found->wifi) return "";
    found->local_key = key;
    lock.unlock();
    return cloud_save(*st_) == 0 ? key : "";
}
