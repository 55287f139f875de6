#include "tools/home/home.h"
#include "tools/home/screen.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "runtime/tal_log.h"
#include "tools/phone/stand_in_installer.h"
#include "tools/radio/radio_commands.h"

namespace fs = std::filesystem;

namespace {

// A gateway tries again after a minute at the latest, and a little more by chance.
constexpr int RECONNECT_MS = 90'000;
constexpr size_t FIRST_MACHINE = 11;  // the last number of its address
constexpr std::chrono::milliseconds LOOK_PAUSE{50};
constexpr char GATEWAY_STARTED[] = "state change from";  // in its log
constexpr char RUN_BEGUN[] = "gw is enabled";
// The network is up a little earlier, but until then the gateway drops what devices say.
constexpr char ZIGBEE_STARTED[] = "rori_zigbee_init_commplete_process finish";
// The rules are loaded beside the start of Zigbee, and may be a moment later.
constexpr char RULE_WATCHES[] = "add to hashmap.";
constexpr int RULES_LOAD_MS = 5000;

// Members that `changes` doesn't name stay. Two objects are merged a level deeper; anything else
// replaces the old value whole, arrays too. {"a":{"x":null}} over {"a":{"x":1,"y":2}} leaves
// {"a":{"y":2}}.
void lay_over(cJSON* base, const cJSON* changes) {
    const cJSON* change = nullptr;
    cJSON_ArrayForEach(change, changes) {
        cJSON* old = cJSON_GetObjectItemCaseSensitive(base, change->string);
        if (cJSON_IsObject(old) && cJSON_IsObject(change)) {
            lay_over(old, change);
            continue;
        }
        // cJSON_AddItemToObject appends without looking for the same name, so the old member must
        // go first or there would be two.
        cJSON_DeleteItemFromObjectCaseSensitive(base, change->string);
        if (!cJSON_IsNull(change))
            cJSON_AddItemToObject(base, change->string, cJSON_Duplicate(change, true));
    }
}

std::string lock_salt_in(const std::string& config_file) {
    const JSON_PTR config = json_parse_whole(cloud_read_file(config_file));
    return json_string(cJSON_GetObjectItem(cJSON_GetObjectItem(config.get(), "rori"), "zigbee"),
                       "lock_salt");
}

bool wait_for(const std::function<bool()>& condition) {
    // The condition is asked before the deadline, so it gets a try even with no time left, and one
    // more after the last pause.
    for (const Deadline deadline(HOME_WAIT_MS); !condition();
         std::this_thread::sleep_for(LOOK_PAUSE))
        if (deadline.left_ms() == 0) return false;
    return true;
}

// True at once for a gateway that no phone has a key for.
bool wait_for_phone_service(const StandInCloud& cloud) {
    return !cloud.home().devices.contains(cloud.device_id()) || wait_for([&] {
        return StandInPhone(LAN_NAMESPACE).connect(GATEWAY_IP, cloud.local_key()) == 0;
    });
}

}  // namespace

std::function<void(std::string_view line)> home_log(const std::string& name) {
    // The file is opened anew for each line, so a log that `open` has removed is simply begun
    // again.
    return [path = home_log_path(name)](std::string_view line) {
        std::ofstream(path, std::ios::app) << std::string(line) + '\n';
    };
}

bool home_wait_for_zigbee(const Program& gateway) {
    return wait_for([&] {
        const std::string log = gateway.log();
        // The log may hold earlier runs, so the search starts at the last one's mark. Without that
        // mark rfind gives npos, find from there fails too, and the wait goes on.
        return log.find(ZIGBEE_STARTED, log.rfind(RUN_BEGUN)) != log.npos;
    });
}

bool Home::open(const CLOUD_OPTIONS_S& options, HOME_FORM_E form) {
    form_ = form;
    has_installer_ = false;
    if (!open_network()) return false;
    std::error_code error;
    for (const auto& log : fs::directory_iterator("/log", error)) fs::remove(log, error);
    fs::create_directories("/customer/nbx", error);
    // The peers use the runtime too, whose log would go to the terminal.
    (void)tal_log_create_manage_and_init(LOG_LEVEL_WARN, 1024, [](std::string_view text) {
        std::ofstream(home_log_path("peers"), std::ios::app) << text;
    });

    // Kept because `cloud_on` starts the cloud again with these options, and `set_cloud_clock`
    // changes them in between.
    cloud_options_ = options;
    if (form != HOME_ALONE) cloud_options_.listen = BRIDGE_IP;
    if (!options.tell) cloud_options_.tell = home_log("cloud");
    if (cloud.start(CLOUD_DIR, cloud_options_) != 0) return false;
    if (form != HOME_ALONE) start_known_lamps();
    return form == HOME_CLUSTER || (!cloud.enrol(GATEWAY_CONFIG).empty() && radio_on());
}

// Clears what an earlier `open` left behind, the prefix too. In a bridged home the gateway's own
// machine is not put into `machines`, so it takes no number there.
bool Home::open_network() {
    machines.clear();
    lamps.clear();
    lamp_addresses_ = 0;
    gateway.set_prefix({});
    if (form_ == HOME_ALONE) return lay_cable();
    if (form_ == HOME_CLUSTER) return lay_bridge();
    gateway.set_prefix(machine_command(GATEWAY_PLACE));
    return lay_bridge() && add_machine(GATEWAY_PLACE);
}

std::string Home::next_ip() const {
    // Counts a panel with its fixed address too: after "panel" alone the next machine gets
    // 10.0.0.12.
    return "10.0.0." + std::to_string(FIRST_MACHINE + machines.size());
}

Machine* Home::add(const MACHINE_S& place) {
    // std::list doesn't move its elements, so the pointer holds while others are added, until
    // `open` clears the list.
    return add_machine(place) ? &machines.emplace_back(place) : nullptr;
}

Machine* Home::add_gateway(const std::string& name, std::string_view home_name) {
    Machine* machine = add({name, next_ip()});
    if (!machine) return nullptr;
    std::error_code error;  // the gateway tells what is missing
    fs::create_directories(machine->path("/customer/nbx"), error);
    const std::string config = machine->path(GATEWAY_CONFIG);
    machine->uuid = cloud.enrol(config, home_name);
    // The null takes "zigbee" out of the configuration, so the gateway has no radio port until
    // `add_radio` writes one.
    const bool is_ready =
        !machine->uuid.empty() && configure(R"({"rori":{"zigbee":null}})", config);
    return is_ready ? machine : nullptr;
}

// The machine must be an element of `machines`, as it is found by its address, and must be
// enrolled, as its uuid is looked up in the cloud. Its place sets what has to differ between
// radios: the second machine has number 2, so port /dev/ttyS3, seed 3 and first number 201.
bool Home::add_radio(Machine& machine) {
    const auto place = std::ranges::find(machines, &machine, [](Machine& one) { return &one; });
    const auto number = uint32_t(1 + std::distance(machines.begin(), place));
    const std::string dir = std::string(RADIO_DIR) + '/' + machine.place.name;
    const std::string port = "/dev/ttyS" + std::to_string(1 + number);
    const CLOUD_GATEWAY_S known = *cloud_find_named(cloud.home(), machine.uuid);
    const std::string config = machine.path(known.panel ? PANEL_CONFIG : GATEWAY_CONFIG);
    return (known.panel || !cloud.enrol(config, known.home).empty()) &&
           configure(R"({"rori":{"zigbee":{"dev_name":")" + port + R"("}}})", config) &&
           machine.radio.start(dir, {.port = port,
                                     .seed = 1 + number,
                                     .join_gap_ms = RADIO_ROOM_JOIN_GAP_MS,
                                     .tell = home_log("radio-" + machine.place.name),
                                     .lock_salt = lock_salt_in(config),
                                     .first_number = 100 * number + 1}) == 0;
}

Machine* Home::add_panel() {
    Machine* machine =
        add({.name = "panel", .ip = PANEL_IP, .interface = "wlan0", .port = "air", .log = "kembr"});
    if (!machine) return nullptr;
    machine->program.set_error_log("kembr-errors");  // its standard output is for the screen
    std::error_code error;                           // an earlier home has made them
    fs::create_directories(machine->path(SCREEN_FOLDER), error);
    screen_position = 0;
    fs::create_directory("/vendor", error);
    fs::create_symlink(home_log_path("kembr"), "/vendor/rori.log", error);
    machine->uuid = cloud.enrol_panel(machine->path(PANEL_CONFIG));
    return machine->uuid.empty() ? nullptr : machine;
}

Machine* Home::add_panel(const std::string& name) {
    Machine* machine = add({.name = name, .ip = next_ip(), .interface = "wlan0"});
    if (machine) machine->uuid = cloud.enrol_panel(machine->path(PANEL_CONFIG));
    return machine && !machine->uuid.empty() ? machine : nullptr;
}

bool Home::join(const Machine& machine) {
    const bool is_member = cloud.home().devices.contains(device_id(machine));
    if (!is_member && cloud.bind(machine.uuid, HOME_WAIT_MS) != 0) return false;
    // Asked again, because a gateway bound just now had no device id before.
    const std::string id = device_id(machine);
    return cloud.rename(id, machine.place.name) == 0 && cloud.wait_session(id, HOME_WAIT_MS);
}

std::string Home::device_id(const Machine& machine) const {
    CLOUD_HOME_S known = cloud.home();
    const CLOUD_GATEWAY_S* gw = cloud_find_uuid(known, machine.uuid);
    return gw ? gw->dev_id : "";
}

bool Home::configure(std::string_view json, const std::string& file) {
    const JSON_PTR changes = json_parse_whole(json);
    if (!in_private_root() || !cJSON_IsObject(changes.get())) return false;
    // A missing file counts as an empty object, but one that doesn't parse ends the call and stays
    // as it is.
    const JSON_PTR config = json_parse_whole(fs::exists(file) ? cloud_read_file(file) : "{}");
    if (!config) return false;
    lay_over(config.get(), changes.get());
    // The flush makes a failed write show in the stream's state; the destructor would hide it.
    return bool(std::ofstream(file) << json_text(config) << std::flush);
}

bool Home::power_cut() {
    // Both are asked before the kill: they tell what the gateway had, and so what to wait for
    // afterwards.
    const bool had_zigbee = radio.state().up && gateway.logged(ZIGBEE_STARTED);
    const bool had_rules = gateway.logged(RULE_WATCHES);
    gateway.kill();
    radio.power_cut();
    // The old session has to go before the restart, or the wait below could take it for the new
    // run's.
    cloud.forget_session();
    if (!gateway.restart() || !wait_for_gateway(had_zigbee)) return false;
    if (had_rules) (void)gateway.wait_log(RULE_WATCHES, 1, RULES_LOAD_MS);  // they may be deleted
    return true;
}

bool Home::wait_for_gateway(bool with_zigbee) {
    const auto has_zigbee = [&] { return !with_zigbee || gateway.wait_log(ZIGBEE_STARTED); };
    // The flag is a file and outlasts a restart, so each wait looks for it. Without it the log
    // mark comes first, then the cloud's session or, with the cloud off, a phone's connection.
    if (fs::exists(INSTALLER_FLAG))
        return wait_for([] { return StandInInstaller(LAN_NAMESPACE).connect(GATEWAY_IP) == 0; }) &&
               has_zigbee();
    if (!gateway.wait_log(GATEWAY_STARTED)) return false;
    return (cloud.is_on() ? wait_for_cloud_session() : wait_for_phone_service(cloud)) &&
           has_zigbee();
}

// Call it after `open`, which clears `has_installer_`, and before `home_commands`, which reads it.
// Opening the flag for writing is enough to create it.
bool Home::call_installer(bool in_mode) {
    has_installer_ = true;
    std::error_code error;  // an earlier home has made it
    fs::create_symlink(home_log_path("master"), "/tmp/rori.log", error);
    return in_private_root() && (!in_mode || std::ofstream(INSTALLER_FLAG));
}

bool Home::power_on(Machine& machine) {
    if (machine.program.pid()) return true;
    cloud.forget_session(device_id(machine));
    return machine.program.restart() && machine.program.wait_log(GATEWAY_STARTED) &&
           wait_for_cloud_session(machine);
}

bool Home::cloud_on() {
    if (cloud.is_on()) return true;
    // The waits follow one another, and the first machine that stays away ends them with false.
    return cloud.start(CLOUD_DIR, cloud_options_) == 0 && wait_for_cloud_session() &&
           std::ranges::all_of(machines,
                               [&](const auto& one) { return wait_for_cloud_session(one); });
}

// The rest of the configuration stays: the locks have its salts.
bool Home::replace_gateway(const CLOUD_TELL_CB& tell) {
    const std::string dead = cloud.device_id();
    gateway.kill();
    std::error_code error;  // a leftover shows in the gateway's start
    // The installer's flag lies in /customer and goes too. /appconfigs is not among these folders,
    // as its file is only edited below.
    for (const char* folder : {"/customer", "/rori"})
        for (const auto& entry : fs::directory_iterator(folder, error))
            fs::remove_all(entry, error);
    fs::create_directories("/customer/nbx", error);

    // The old identity has to be out before `enrol` gives a new one. Each step runs only if the
    // one before succeeded, and the restart comes last, so the program meets the new configuration
    // and chip.
    if (!configure(R"({"uuid":null,"authkey":null})") || cloud.enrol(GATEWAY_CONFIG).empty() ||
        radio.fault(R"({"new_chip":true})") != 0 || !gateway.restart())
        return false;
    return cloud.bind("gw", HOME_WAIT_MS) == 0 && cloud.restore(dead, "gw", tell) == 0 &&
           home_wait_for_zigbee(gateway);
}

bool Home::radio_on() {
    // `called` looks the name up at the time of the call, so devices bound after the start are
    // found too. It holds `this`, so the Home must stay in place while the radio runs.
    const RADIO_OPTIONS_S options = {
        .port = RADIO_PORT,
        .join_gap_ms = RADIO_ROOM_JOIN_GAP_MS,
        .tell = home_log("radio"),
        .lock_salt = lock_salt_in(GATEWAY_CONFIG),
        .called = [this](std::string_view name) { return cloud_find_device(cloud.home(), name); }};
    return radio.start(RADIO_DIR, options) == 0;
}

// True at once where there can be none.
bool Home::wait_for_cloud_session() {
    const bool is_member = cloud.home().devices.contains(cloud.device_id());
    return !cloud.is_on() || !gateway.pid() || !is_member || cloud.wait_call("gw", RECONNECT_MS);
}

// A pulled cable counts like a stopped program: no session can come, so `cloud_on` doesn't fail
// over a machine that was cut off on purpose.
bool Home::wait_for_cloud_session(const Machine& machine) {
    const std::string id = device_id(machine);
    return !cloud.is_on() || !machine.program.pid() || !machine.has_cable() ||
           !cloud.home().devices.contains(id) || cloud.wait_call(id, RECONNECT_MS);
}
