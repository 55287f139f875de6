/*
 * Carries out the commands typed for the radio, and prints devices as one line each.
 * radio_commands ties every row to a function here; those that take a device look it up with
 * named, act on the StandInRadio and then print what show reads back from it. Pairing is the long
 * path: it asks the app to open the network, makes the devices, and waits for each to join and to
 * be taken by the gateway. The radio holds the state, nothing is kept here between commands, and
 * wrong input leaves through command_mistake.
 */
#include "tools/radio/radio_commands.h"

#include <algorithm>
#include <cmath>
#include <iomanip>
#include <sstream>
#include <utility>

#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"
#include "runtime/types.h"
#include "tools/radio/clusters.h"

namespace {

constexpr int PAIR_MAX = 250, PERMITS = 5;
constexpr int64_t OPEN_MS = 3000, TAKE_MS = 10000, LOOK_MS = 50;
constexpr RADIO_ATTR_S ZONE_ENROLLED = {RADIO_ZONE_STATUS.cluster, 0x0000},
                       ZONE_TYPE = {RADIO_ZONE_STATUS.cluster, 0x0001};
constexpr RADIO_ATTR_S SWITCHES[] = {RADIO_ON, {RADIO_DP_CLUSTER, 1}};

// The attribute holds the reading times per_unit. least and most are in the person's unit, and a
// negative least also tells show to read the number as signed.
struct QUANTITY_S {
    std::string_view name;
    RADIO_ATTR_S at;
    double per_unit;
    double least, most;
    const char* unit;
};
// Temperature ends at 327 because 327 * 100 = 32700 still fits a signed 16-bit attribute. Battery
// counts half percents, so 50 % is held as 100.
constexpr QUANTITY_S QUANTITIES[] = {
    {"temperature", {0x0402, 0x0000}, 100, -273, 327, " °C"},
    {"humidity", {0x0405, 0x0000}, 100, 0, 100, " % humidity"},
    {"power", {0x0B04, 0x050B}, 1, 0, 32767, " W"},
    {"battery", {0x0001, 0x0021}, 2, 0, 100, " % battery"},
};

// What commands set; shown for each endpoint.
struct SETTING_S {
    RADIO_ATTR_S at;
    double per_unit;
    const char* unit;
};
constexpr SETTING_S SETTINGS[] = {
    {{RADIO_LEVEL.cluster, 0xF000}, 10, " % bright"},
    {RADIO_POSITION, 1, " % closed"},
    {{0x0201, 0x0012}, 100, " °C wanted"},
};

// Looks before it checks the clock, so a condition that already holds succeeds even with no time
// left, and there is always at least one look.
bool comes_true(int64_t timeout_ms, const std::function<bool()>& ready) {
    const int64_t until_ms = plat_now_ms() + plat_peer_ms(timeout_ms);
    for (; !ready(); tal_system_sleep(LOOK_MS))
        if (plat_now_ms() >= until_ms) return false;
    return true;
}

RADIO_DEVICE_STATE_S named(const StandInRadio& radio, const std::string& word) {
    if (auto device = radio.state(word)) return *device;
    command_mistake('"' + word + "\" is not one device of the radio; devices shows them");
}

// The first test that fits wins, so an unplugged device is called that even if it also joined.
const char* standing(const RADIO_DEVICE_STATE_S& device) {
    if (!device.powered) return "unplugged";
    if (device.looking) return "looking";
    if (!device.joined) return "not joined";
    return device.heard ? "joined" : "cut off";
}

void show_zone(const StandInRadio& radio, const std::string& id, std::ostream& line) {
    // Zone type 0x0015, low byte first: a contact, for which the alarm bit means open.
    const RADIO_BYTES contact = {0x15, 0x00};
    const auto status = radio.get(id, RADIO_ZONE_STATUS);
    if (!status) return;
    const bool is_alarm = ByteReader(*status).u8() & 1;
    if (radio.get(id, ZONE_TYPE) == contact)
        line << (is_alarm ? ", open" : ", closed");
    else
        line << (is_alarm ? ", alarm" : ", quiet");
}

// Each part is left out when it has nothing to tell. A child that is not bound counts as new,
// whether on or off.
void show_role(const RADIO_DEVICE_STATE_S& device, std::ostream& line) {
    const RADIO_LOCK_S& lock = device.lock;
    if (!lock.key.empty())
        line << (lock.time ? ", has key and time" : ", has a key") << ", opened " << lock.openings
             << " times";
    if (!lock.reports.empty()) line << ", " << lock.reports.size() << " to report";
    if (!lock.fingers.empty()) line << ", knows " << lock.fingers.size() << " fingers";
    for (const RADIO_CHILD_S& child : device.children)
        line << ", child " << child.address << (!child.bound ? " new" : child.on ? " on" : " off");
}

// Goes by the time alone, and only for kinds whose name ends in lock; others lack nothing.
bool lacks_key_or_time(const RADIO_DEVICE_STATE_S& device) {
    return device.kind.ends_with("lock") && device.lock.time == 0;
}

void show(const StandInRadio& radio, const std::string& word, std::ostream& out) {
    const RADIO_DEVICE_STATE_S device = named(radio, word);
    // Built on a stream of its own, since std::left would stay set on the caller's.
    std::ostringstream line;
    line << device.id << "  " << std::left << std::setw(15) << device.name << standing(device);
    // at is a copy whose endpoint counts up until the device has no such attribute. With switches
    // on three endpoints in a row it prints three states and stops at the fourth; one after a gap
    // would not be shown.
    for (RADIO_ATTR_S at : SWITCHES)
        for (; const auto value = radio.get(device.id, at); at.endpoint++)
            line << (ByteReader(*value).u8() & 1 ? ", on" : ", off");
    show_zone(radio, device.id, line);
    for (const SETTING_S& setting : SETTINGS)
        for (RADIO_ATTR_S at = setting.at; const auto value = radio.get(device.id, at);
             at.endpoint++)
            line << ", " << double(ByteReader(*value).le_signed(value->size())) / setting.per_unit
                 << setting.unit;
    for (const QUANTITY_S& quantity : QUANTITIES) {
        const auto value = radio.get(device.id, quantity.at);
        if (!value) continue;
        ByteReader in(*value);
        // The bytes DA FD are 0xFDDA, which read as signed is -550 and shows as -5.5 °C; unsigned
        // it would be 649.86.
        const int64_t number = quantity.least < 0 ? in.le_signed(in.left()) : in.le(in.left());
        line << ", " << double(number) / quantity.per_unit << quantity.unit;
    }
    show_role(device, line);
    out << line.str() << '\n';
}

// A gateway that is still starting doesn't hear the first request.
bool open_network(const StandInRadio& radio, const RADIO_APP_S& app) {
    for (int i = 0; i < PERMITS; i++) {
        // Each request is watched for OPEN_MS before the next, five at most. The default permit
        // does nothing, so then this only waits for somebody else to open.
        app.permit();
        if (comes_true(OPEN_MS, [&] { return radio.state().open; })) return true;
    }
    return false;
}

void do_pair(StandInRadio& radio, const RADIO_APP_S& app, const WORDS& args, std::ostream& out) {
    if (!radio_kind(args[0])) command_mistake("no kind \"" + args[0] + "\"; kinds shows them");
    WORDS ids(args.size() > 1 ? size_t(command_number(args[1], "COUNT", 1, PAIR_MAX)) : 1);
    const bool open = open_network(radio, app);
    // The devices are made even if the network stayed closed: they keep looking, and the failure
    // below can name the first of them.
    for (std::string& id : ids)
        if ((id = radio.pair(args[0])).empty()) command_fail("the radio has room for no more");
    if (!open)
        command_fail("nobody opens the network; " + ids[0] +
                     " keeps looking for it. Is the alarm armed, or the gateway full?");

    const auto is_taken = [&](const std::string& id) {
        // An attribute that the device lacks is unequal to {0} as well, so the enrolment test
        // holds back only a zone that is still not enrolled.
        return app.lists(id) && radio.get(id, ZONE_ENROLLED) != RADIO_BYTES{0} &&
               radio.state(id)->is_set_up && !lacks_key_or_time(*radio.state(id));
    };
    // The first of many may be taken last, so each other one that is taken gives it more time.
    const auto gets_taken = [&](const std::string& id) {
        // Each round of TAKE_MS must raise the count of devices taken. Say the count is 2 after
        // the first round: 2 is above 0, so it goes on; still 2 after the second, and it gives up.
        for (ptrdiff_t taken = 0; !comes_true(TAKE_MS, [&] { return is_taken(id); });) {
            const ptrdiff_t before = std::exchange(taken, std::ranges::count_if(ids, is_taken));
            if (taken <= before) return false;
        }
        return true;
    };
    bool waiting = true;  // for the gateway, until it has let one device down
    for (const std::string& id : ids) {
        if (!radio.wait_joined(id)) command_fail(id + " is not let in, and keeps looking");
        // Once false this stays false and skips gets_taken, so the rest aren't each waited for in
        // turn; they must still join, and are named and shown.
        waiting = waiting && gets_taken(id);
        app.name(*radio.state(id));
        show(radio, id, out);
    }
    if (!waiting) out << "the gateway has not taken all of them into the home yet\n";
}

void do_kinds(const WORDS&, std::ostream& out) {
    for (const RADIO_DEVICE_S& row : radio_catalogue())
        out << std::left << std::setw(13) << row.kind << row.maker << ' ' << row.model
            << (row.sleepy ? ", on a battery\n" : "\n");
}

void do_devices(StandInRadio& radio, const WORDS&, std::ostream& out) {
    const RADIO_STATE_S state = radio.state();
    if (state.up)
        out << "the network is " << (state.open ? "open" : "closed") << ", on channel "
            << int(state.network.channel) << '\n';
    else
        out << (state.network.formed ? "the network is down\n" : "there is no network\n");
    for (const RADIO_DEVICE_STATE_S& device : state.devices) show(radio, device.id, out);
}

void do_press(StandInRadio& radio, const WORDS& args, std::ostream& out) {
    const RADIO_DEVICE_STATE_S device = named(radio, args[0]);
    const auto endpoint =
        uint8_t(args.size() > 1 ? command_number(args[1], "ENDPOINT", 1, 240) : 1);
    if (radio.press(device.id, endpoint) != 0)
        command_mistake(device.name + " has nothing to press on endpoint " +
                        std::to_string(endpoint));
    show(radio, device.id, out);
}

void do_sense(StandInRadio& radio, const WORDS& args, std::ostream& out) {
    const RADIO_DEVICE_STATE_S device = named(radio, args[0]);
    const auto* quantity = std::ranges::find(QUANTITIES, args[1], &QUANTITY_S::name);
    const auto old =
        quantity == std::end(QUANTITIES) ? std::nullopt : radio.get(device.id, quantity->at);
    if (!old) command_mistake(device.name + " senses no \"" + args[1] + '"');

    char* end = nullptr;
    const double value = strtod(args[2].c_str(), &end);
    // The range is tested in the negative so that nan, which strtod accepts, is refused; *end
    // refuses anything after the number.
    if (args[2].empty() || *end || !(value >= quantity->least && value <= quantity->most))
        command_mistake(args[1] + " takes " + std::to_string(int(quantity->least)) + " to " +
                        std::to_string(int(quantity->most)) + ", not \"" + args[2] + '"');
    ByteWriter bytes;
    // The cast keeps the two's complement, and the old size says how many low bytes to write: -5.5
    // becomes -550, in two bytes DA FD.
    bytes.le(uint64_t(std::llround(value * quantity->per_unit)), old->size());
    (void)radio.set(device.id, quantity->at, bytes.view());  // it is there, and has this size
    show(radio, device.id, out);
}

void do_fault(StandInRadio& radio, const WORDS& args, std::ostream&) {
    const int ret = radio.fault(args[0]);
    if (ret == OPRT_NOT_FOUND) command_mistake("\"device\" must name one device of the radio");
    if (ret)
        command_mistake(
            "a fault is an object of lose, spoil, nak, stall, key_status, drop, drop_answers, "
            "lose_child, keep_times, step_ms, own_code, again, answers_at_most (numbers), reset, "
            "freeze, forget, new_chip, silent, away, tell, twice, counts_anew, unbound, "
            "refuses_rest, answers_apart, moves, full, insists (true or false), refuse, device");
}

// A row whose one argument is a device, which is shown afterwards.
auto on_device(StandInRadio& radio, int (*act)(StandInRadio&, const std::string& id)) {
    return [&radio, act](const WORDS& args, std::ostream& out) {
        // The full id is kept, so act and show mean the same device.
        const std::string id = named(radio, args[0]).id;
        (void)act(radio, id);  // fails only for no such device
        show(radio, id, out);
    };
}

}  // namespace

TOPIC_S radio_commands(StandInRadio& radio, const RADIO_APP_S& app) {
    // The app is copied into the function, as the default one is a temporary that ends with the
    // call. The radio is only referred to, so it must outlive the topic.
    const auto pair = [&radio, app](const WORDS& args, std::ostream& out) {
        do_pair(radio, app, args, out);
    };
    return {
        "devices: the Zigbee ones, by name or the start of their id",
        {
            {"pair", "KIND [COUNT]", "open the network and let new devices join", "pair light",
             pair},
            {"kinds", "", "what can be paired", "kinds", do_kinds},
            {"devices", "", "the devices as they are, whatever the gateway knows", "devices",
             command_on(radio, do_devices)},
            {"press", "DEVICE [ENDPOINT]",
             "switch it by hand, open or close it, begin or end an alarm", "press light1",
             command_on(radio, do_press)},
            {"sense", "DEVICE WHAT VALUE", "let it measure temperature, humidity, power or battery",
             "sense thermometer1 temperature -5.5", command_on(radio, do_sense)},
            {"unplug", "DEVICE", "take its power away", "unplug light1",
             on_device(radio, [](auto& r, auto& id) { return r.power(id, false); })},
            {"replug", "DEVICE", "give it back", "replug light1",
             on_device(radio, [](auto& r, auto& id) { return r.power(id, true); })},
            {"leave", "DEVICE", "let it leave the network", "leave light1",
             on_device(radio, [](auto& r, auto& id) { return r.leave(id); })},
            {"rejoin", "DEVICE", "let it rejoin; after leave, look for an open network",
             "rejoin light1", on_device(radio, [](auto& r, auto& id) { return r.rejoin(id); })},
            {"fault", "JSON", "let something go wrong at the radio", R"(fault {"spoil":500})",
             command_on(radio, do_fault)},
        },
    };
}
