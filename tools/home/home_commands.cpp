// The prompt's table: the topics of each peer, and the rows of the home itself.
#include <algorithm>
#include <sstream>

#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"
#include "tools/cloud/cloud_commands.h"
#include "tools/home/home.h"
#include "tools/phone/installer_commands.h"
#include "tools/phone/phone_commands.h"
#include "tools/radio/radio_commands.h"

namespace {

// Keeps `wait` to 86,400,000 ms at most, which fits the uint32_t that the sleep is given.
constexpr int DAY_S = 86400;
constexpr uint32_t PRESS_MS = 500, HAND_MS = 500;
constexpr uint32_t BUSY_POLL_MS = 100;
// The device's id is appended directly, so the text must end just where the id begins in the log,
// with its space.
constexpr char DEVICE_BOUND[] = "device bind success inform,the devid is ";  // in the gateway's log
constexpr char SITE_CONVERTED[] = "engineer sync success";

void do_power_cut(Home& home, const WORDS&, std::ostream& out) {
    if (home.form() == HOME_CLUSTER) command_mistake("there are several; try: power gw1 off");
    // Nobody pulls the plug at the very moment of his last command.
    tal_system_sleep(uint32_t(plat_peer_ms(HAND_MS)));
    if (!home.power_cut()) command_fail("the gateway does not come back; see its log");
    out << "the gateway is back\n";
}

void do_replace_gateway(Home& home, const WORDS&, std::ostream& out) {
    if (home.form() == HOME_CLUSTER) command_mistake("these gateways have no radio");
    // Checked before anything is touched, since the replacement begins by killing the gateway and
    // emptying its folders.
    command_needs_backup(home.cloud);
    if (!home.replace_gateway(command_lines(out))) command_fail("it has failed; see the log");
    // The id is read only now, so it is that of the new gateway.
    out << home.cloud.device_id() << " has taken the gateway's place\n";
}

void do_cloud_off(Home& home, const WORDS&, std::ostream& out) {
    home.cloud_off();
    out << "the cloud is off\n";
}

void do_cloud_on(Home& home, const WORDS&, std::ostream& out) {
    // Home::cloud_on gives one false for two failures. Whether the cloud runs afterwards tells
    // them apart: if it does, a gateway or another machine has not come back to it.
    if (!home.cloud_on())
        command_fail(home.cloud.is_on() ? "the gateway stays away" : "the cloud does not start");
    out << "the cloud is on\n";
}

void do_wait(const WORDS& args, std::ostream&) {
    tal_system_sleep(uint32_t(command_number(args[0], "SECONDS", 0, DAY_S) * 1000));
}

// Takes a machine's own name, or a word that the cloud can match to a device. The reference points
// into `home.machines` and holds until the next Home::open. The end of the function relies on
// command_mistake not returning.
Machine& machine_of(Home& home, const std::string& word) {
    const std::string id = cloud_find_device(home.cloud.home(), word);
    for (Machine& machine : home.machines)
        if (machine.place.name == word || (!id.empty() && home.device_id(machine) == id))
            return machine;
    command_mistake('"' + word + "\" has no cable and no plug of its own; see ./run --gateways");
}

void do_cable(Home& home, const WORDS& args, std::ostream& out) {
    Machine& machine = machine_of(home, args[0]);
    const bool on = command_on_or_off(args[1]);
    if (!machine.cable(on)) command_fail("the cable doesn't move");
    out << machine.place.name << (on ? " is on the network\n" : " is cut off\n");
}

void do_apart(Home& home, const WORDS& args, std::ostream& out) {
    // "on" means parted here, so `apart gw1 gw2 on` stops the two from hearing each other, whereas
    // "on" joins in `cable`.
    const bool on = command_on_or_off(args[2]);
    // Both names are resolved while the list is built, so a mistake in the second is reported
    // before the first machine is changed.
    for (const Machine* machine : {&machine_of(home, args[0]), &machine_of(home, args[1])})
        if (!set_machine_apart(machine->place, on)) command_fail("is its cable off?");
    out << (on ? "they don't hear each other\n" : "they hear each other\n");
}

void do_power(Home& home, const WORDS& args, std::ostream& out) {
    Machine& machine = machine_of(home, args[0]);
    const bool on = command_on_or_off(args[1]);
    if (!on) machine.program.kill();
    // Home::power_on is true at once for a program that already runs, so a repeated "on" does no
    // harm to it and just reports it as back.
    if (on && !home.power_on(machine)) command_fail("it does not come back; see its log");
    out << machine.place.name << (on ? " is back\n" : " is off\n");
}

// Gives the radio's `pair` the part that a phone's app would play: open the network, tell whether
// a device has arrived, and name it. The functions hold references, so the cloud and the gateway
// must outlive the topic made from them.
RADIO_APP_S app_of(StandInCloud& cloud, const Program& gateway) {
    const auto permit = [&cloud] {
        std::ostringstream unshown;  // `pair` looks at the radio, and says when that stays closed
        (void)command_run(cloud_commands(cloud), {"permit", "60"}, unshown, unshown);
    };
    // The cloud lists a device a moment before the gateway has its answer and data points.
    const auto lists = [&cloud, &gateway](const std::string& id) {
        // Both have to hold: the cloud's list alone comes too early, and the log alone would still
        // count a device that has since left the home.
        return cloud.home().devices.contains(id) && gateway.logged(DEVICE_BOUND + id);
    };
    return {permit, lists, [&cloud](const RADIO_DEVICE_STATE_S& device) {
                (void)cloud.rename(device.id, device.name);  // `pair` says when it isn't there
            }};
}

// A press takes as long as a hand would, so that in a pipe too the next line finds
// what it has set off.
TOPIC_S device_commands(Home& home) {
    TOPIC_S topic = radio_commands(home.radio, app_of(home.cloud, home.gateway));
    // The result is used without a check, so radio_commands must keep a row with exactly this
    // name.
    COMMAND_S& press = *std::ranges::find(topic.commands, "press", &COMMAND_S::name);
    // The old function is copied into the closure before the assignment replaces it; calling
    // `press.run` inside would call the closure itself. It doesn't hold `press`, which refers to
    // the local `topic`.
    press.run = [run = press.run](const WORDS& args, std::ostream& out) {
        run(args, out);
        tal_system_sleep(PRESS_MS);
    };
    return topic;
}

// The gateway is back in the cloud a moment before its devices obey.
void wait_for_zigbee_after(Home& home, COMMAND_S& row) {
    // Wraps the row in place and keeps its old function by value. The wait comes after that
    // function, because the command itself is what restarts the gateway's Zigbee side.
    row.run = [&home, run = row.run](const WORDS& args, std::ostream& out) {
        run(args, out);
        if (!home_wait_for_zigbee(home.gateway)) command_fail("the gateway's radio stays away");
    };
}

// These go to many. A pipe is faster than any person, and would send them while the frames
// of the start and the pairing still fill the radio; they would wait in the gateway then, for
// longer than the prompt waits to show what they do.
void wait_for_room_before(Home& home, COMMAND_S& row) {
    // Here the wait comes before the command, and it has no deadline of its own: the command goes
    // out once the radio is no longer busy.
    row.run = [&home, run = row.run](const WORDS& args, std::ostream& out) {
        while (home.radio.state().busy) tal_system_sleep(BUSY_POLL_MS);
        run(args, out);
    };
}

// The installer's topic has no radio of its own, so it is handed a `pair` that borrows the
// radio's.
TOPIC_S site_commands(Home& home) {
    const auto pair = [&home](const WORDS& args, const INSTALLER_PAIRING_S& tool,
                              std::ostream& out) {
        // Built for each call, because `tool` brings its own way to permit joining and to tell
        // whether a device is bound. No function for naming is given, unlike in `app_of`.
        const TOPIC_S radio = radio_commands(home.radio, {tool.permit, tool.is_bound});
        std::ranges::find(radio.commands, "pair", &COMMAND_S::name)->run(args, out);
    };
    return installer_commands({LAN_NAMESPACE, CLOUD_DIR, pair,
                               [&home] { return home.gateway.wait_log(SITE_CONVERTED); }});
}

// Rows are picked by their exact names, so one renamed in cloud_commands would lose its wait
// without any error. A cluster gets the rows unchanged, as it uses neither `home.gateway` nor
// `home.radio`.
TOPICS app_commands(Home& home) {
    TOPICS topics = cloud_commands(home.cloud);
    if (home.form() == HOME_CLUSTER) return topics;
    for (TOPIC_S& topic : topics)
        for (COMMAND_S& row : topic.commands)
            if (row.name == "replace" || row.name == "gateway recover")
                wait_for_zigbee_after(home, row);
            else if (row.name == "scene run" || row.name == "group set")
                wait_for_room_before(home, row);
    return topics;
}

void do_lamp_add(Home& home, const WORDS& args, std::ostream& out) {
    // Tested before the call, so a null from `add_lamp` can be reported as a matter of the
    // network.
    if (args[0] != "3.3" && args[0] != "3.4" && args[0] != "3.5")
        command_mistake("VERSION is 3.3, 3.4 or 3.5");
    const StandInWifiDevice* lamp = home.add_lamp(args[0]);
    if (!lamp) command_fail("the lamp finds no place on the network");
    out << lamp->device().id << " is at " << lamp->device().ip << '\n';
}

// The name goes through the cloud to an id, and the id picks the lamp, so a gateway or a Zigbee
// device is found by the cloud but refused here.
StandInWifiDevice& find_lamp(Home& home, const std::string& name) {
    const std::string id = home.cloud.device_id(name);
    const auto lamp =
        std::ranges::find(home.lamps, id, [](const auto& one) { return one.device().id; });
    if (lamp == home.lamps.end()) command_mistake('"' + name + "\" is no lamp; see lamps");
    return *lamp;
}

void do_lamp_press(Home& home, const WORDS& args, std::ostream&) {
    StandInWifiDevice& lamp = find_lamp(home, args[0]);
    // DP must be from 1 to 255. VALUE is handed on as JSON text, so true or 50 can stand as they
    // are, while a string needs its quotes.
    if (lamp.press(int(command_number(args[1], "DP", 1, UINT8_MAX)), args[2]) != 0)
        command_mistake("the lamp has no such DP, or VALUE is no JSON");
    tal_system_sleep(PRESS_MS);
}

void do_lamp_update(Home& home, const WORDS& args, std::ostream&) {
    // The version isn't tested here as in `lamp add`; `update_lamp` refuses it, and any failure is
    // told as a wrong version.
    if (home.update_lamp(find_lamp(home, args[0]), args[1]) != 0)
        command_mistake("VERSION is 3.3, 3.4 or 3.5");
}

void do_lamp_power(Home& home, const WORDS& args, std::ostream&) {
    StandInWifiDevice& lamp = find_lamp(home, args[0]);
    if (lamp.power(command_on_or_off(args[1])) != 0)
        command_fail("the lamp finds no place on the network");
}

void do_lamps(Home& home, const WORDS&, std::ostream& out) {
    // A copy that isn't const, because `devices[...]` adds an empty entry for a lamp that the
    // cloud doesn't list. That lamp gets an empty name in its row, and the cloud's own home is not
    // changed.
    CLOUD_HOME_S known = home.cloud.home();
    for (const StandInWifiDevice& lamp : home.lamps) {
        const WIFI_DEVICE_S device = lamp.device();
        out << device.id << "  " << known.devices[device.id].name << "  " << device.version << "  "
            << device.ip << "  1 = " << lamp.value(1) << "  2 = " << lamp.value(2)
            << (lamp.connections() > 0 ? "  connected\n" : "  alone\n");
    }
}

// Each row holds the name, the words it takes, its help, an example and the function. The
// functions index `args` by the words of the second column, so change both together: `lamp press`
// reads DP as args[1].
TOPIC_S lamp_commands(Home& home) {
    return {
        "lamps: those on Wi-Fi",
        {
            {"lamp add", "VERSION", "one of protocol 3.3, 3.4 or 3.5", "lamp add 3.4",
             command_on(home, do_lamp_add)},
            {"lamp press", "ID DP VALUE", "work it by hand", "lamp press lamp1 1 true",
             command_on(home, do_lamp_press)},
            {"lamp update", "ID VERSION", "give it firmware of that protocol",
             "lamp update lamp1 3.5", command_on(home, do_lamp_update)},
            {"lamp power", "ID off|on", "take its power, or give it back", "lamp power lamp1 off",
             command_on(home, do_lamp_power)},
            {"lamps", "", "their values, and whether a panel is connected", "lamps",
             command_on(home, do_lamps)},
        },
    };
}

// command_on binds the home to a function; `wait` needs no home and stands without it. `apart` is
// the only row here whose off|on comes third, which do_apart reads as args[2].
TOPIC_S own_commands(Home& home) {
    return {
        "home: power, cables and time",
        {
            {"powercut", "", "kill the gateway and wait until it is back", "powercut",
             command_on(home, do_power_cut)},
            {"gateway replace", "", "let it die, and a new one take its place by the backup",
             "gateway replace", command_on(home, do_replace_gateway)},
            {"power", "DEVICE off|on", "of the panel, or of one among several gateways",
             "power panel off", command_on(home, do_power)},
            {"cable", "DEVICE off|on", "cut it off from the others and the cloud",
             "cable panel off", command_on(home, do_cable)},
            {"apart", "DEVICE DEVICE on|off", "part two gateways from each other alone",
             "apart gw1 gw2 on", command_on(home, do_apart)},
            {"cloud off", "", "stop the cloud and its broker", "cloud off",
             command_on(home, do_cloud_off)},
            {"cloud on", "", "start them and wait for the gateway", "cloud on",
             command_on(home, do_cloud_on)},
            {"wait", "SECONDS", "let time pass", "wait 2", do_wait},
        },
    };
}

}  // namespace

// The form and the installer are looked at once, while the table is made, so `open` and
// `call_installer` must come before. The rows keep references to the home, which must outlive
// them.
TOPICS home_commands(Home& home) {
    TOPICS topics = app_commands(home);
    if (home.form() != HOME_CLUSTER) topics.push_back(device_commands(home));
    topics.push_back(
        phone_commands({"phone ", LAN_NAMESPACE, CLOUD_DIR, [&home] { return home.cloud.home(); },
                        [&home] { return home.cloud.is_on(); }}));
    if (home.form() == HOME_BRIDGED) topics.push_back(screen_commands(home));
    if (home.has_installer()) topics.push_back(site_commands(home));
    topics.push_back(lamp_commands(home));
    topics.push_back(own_commands(home));
    return topics;
}
