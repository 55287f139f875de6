#include "tools/home/home.h"

#include <filesystem>
#include <fstream>

#include "runtime/tal_log.h"
#include "tools/radio/radio_commands.h"

namespace fs = std::filesystem;

namespace {

// A gateway tries again after a minute at the latest, and a little more by chance.
constexpr int RECONNECT_MS = 90'000;
constexpr char GATEWAY_STARTED[] = "state change from";  // in its log

void lay_over(cJSON* base, const cJSON* changes) {
    const cJSON* change = nullptr;
    cJSON_ArrayForEach(change, changes) {
        cJSON* old = cJSON_GetObjectItemCaseSensitive(base, change->string);
        if (cJSON_IsObject(old) && cJSON_IsObject(change)) {
            lay_over(old, change);
            continue;
        }
        cJSON_DeleteItemFromObjectCaseSensitive(base, change->string);
        if (!cJSON_IsNull(change))
            cJSON_AddItemToObject(base, change->string, cJSON_Duplicate(change, true));
    }
}

}  // namespace

std::function<void(std::string_view line)> home_log(const std::string& name) {
    return [path = home_log_path(name)](std::string_view line) {
        std::ofstream(path, std::ios::app) << std::string(line) + '\n';
    };
}

bool Home::open(const CLOUD_OPTIONS_S& options) {
    if (!lay_cable()) return false;
    std::error_code error;
    for (const auto& log : fs::directory_iterator("/log", error)) fs::remove(log, error);
    fs::create_directories("/customer/nbx", error);
    // The peers use the runtime too, whose log would go to the terminal.
    (void)tal_log_create_manage_and_init(LOG_LEVEL_WARN, 1024, [](std::string_view text) {
        std::ofstream(home_log_path("peers"), std::ios::app) << text;
    });

    if (!radio_on()) return false;
    cloud_options_ = options;
    if (!options.tell) cloud_options_.tell = home_log("cloud");
    return cloud.start(CLOUD_DIR, cloud_options_) == 0 && !cloud.enrol(GATEWAY_CONFIG).empty();
}

bool Home::configure(std::string_view json) {
    const JSON_PTR changes = json_parse_whole(json);
    if (!in_private_root() || !cJSON_IsObject(changes.get())) return false;
    const JSON_PTR config =
        json_parse_whole(fs::exists(GATEWAY_CONFIG) ? cloud_read_file(GATEWAY_CONFIG) : "{}");
    if (!config) return false;
    lay_over(config.get(), changes.get());
    return bool(std::ofstream(GATEWAY_CONFIG) << json_text(config) << std::flush);
}

bool Home::power_cut() {
    gateway.kill();
    cloud.forget_session();
    return gateway.restart() && gateway.wait_log(GATEWAY_STARTED) && wait_for_cloud_session();
}

bool Home::cloud_on() {
    if (cloud.is_on()) return true;
    return cloud.start(CLOUD_DIR, cloud_options_) == 0 && wait_for_cloud_session();
}

bool Home::radio_on() {
    const RADIO_OPTIONS_S options = {
        .port = RADIO_PORT, .join_gap_ms = RADIO_ROOM_JOIN_GAP_MS, .tell = home_log("radio")};
    return radio.start(RADIO_DIR, options) == 0;
}

// True at once where there can be none.
bool Home::wait_for_cloud_session() {
    const bool is_member = cloud.home().devices.contains(cloud.device_id());
    return !cloud.is_on() || !gateway.pid() || !is_member || cloud.wait_session("gw", RECONNECT_MS);
}
