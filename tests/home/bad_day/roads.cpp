// The roads by which people switch something, and where they see the result.
#include "lan/lan_frame_types.h"
#include "tests/home/bad_day/habits.h"
#include "tools/home/screen.h"

namespace {

constexpr int PHONE_PATIENCE_MS = 500;
constexpr char THE_DEVICE[] = "the device";

const char* text_of(bool on) {
    return on ? "true" : "false";
}

WISH_S other_way(DAY_S& day, const std::string& id) {
    return {{id}, !is_on_at_device(radio_of(day, id), id)};
}

void press(DAY_S& day, const std::string& id) {
    day.journal.add("press " + id);
    (void)day.home.radio.press(id);
    day.pressed.insert(id);
}

// Nothing here asks whether it has worked: in a trouble it often won't.

WISH_S by_hand(DAY_S& day) {
    std::vector<std::string> switches = day.large.switches;
    std::erase_if(switches, [&](const std::string& id) { return tells_nothing(day, id); });
    const WISH_S wish = other_way(day, day.one_of(switches));
    press(day, wish.devices[0]);
    return wish;
}

WISH_S by_cloud(DAY_S& day) {
    const WISH_S wish = other_way(day, day.one_of(day.large.switches));
    day.journal.add("set " + wish.devices[0] + " 1 " + text_of(wish.on));
    (void)day.home.cloud.set(wish.devices[0], 1, text_of(wish.on));
    return wish;
}

WISH_S by_phone(DAY_S& day) {
    const WISH_S wish = other_way(day, day.one_of(day.large.switches));
    StandInPhone& phone = day.phones[day.below(std::size(day.phones))];
    day.journal.add("phone set " + wish.devices[0] + " 1 " + text_of(wish.on));
    if (phone_is_connected(day, phone)) phone.set(wish.devices[0], 1, text_of(wish.on));
    return wish;
}

WISH_S by_group(DAY_S& day) {
    const auto& [gid, members] = day.one_of(day.large.groups);
    const WISH_S wish = {members, other_way(day, members[0]).on};
    day.journal.add("group set " + gid + " 1 " + text_of(wish.on));
    (void)day.home.cloud.group_set(gid, 1, text_of(wish.on));
    return wish;
}

WISH_S by_rule(DAY_S& day) {
    const WIRE_S& wire = day.one_of(day.large.wires);
    const WISH_S wish = {{wire.door, wire.light}, other_way(day, wire.door).on};
    press(day, wire.door);
    return wish;
}

WISH_S by_scene(DAY_S& day) {
    const auto& [scene, light] = day.one_of(day.large.scenes);
    const WISH_S wish = other_way(day, light);
    if (!wish.on) return press(day, light), wish;
    day.journal.add("rule run " + scene);
    (void)day.home.cloud.run_rule(scene);
    return wish;
}

// Its two sides take turns, the lower one first.
WISH_S by_rocker(DAY_S& day) {
    press(day, day.rocker);
    return {{day.rocker_light}, ++day.rocker_presses % 2 == 0};
}

// Also what hangs on the other gateway.
WISH_S at_the_panel(DAY_S& day) {
    const std::string& near = day.one_of(day.large.scenes).second;
    const WISH_S wish = other_way(day, day.below(2) ? near : day.far.light);
    day.journal.add("# the kitchen's panel sets " + wish.devices[0] + " to " + text_of(wish.on));
    (void)day.kitchen->machine.program.type("x mirror send " +
                                            day.home.cloud.screen_id(wish.devices[0]) +
                                            " switch_led " + text_of(wish.on));
    return wish;
}

WISH_S at_the_lamp(DAY_S& day) {
    StandInWifiDevice& lamp = *(day.below(2) ? day.lamp : day.old_lamp);
    const WISH_S wish = {{lamp.device().id}, lamp.value(1) != "true"};
    day.journal.add("lamp press " + wish.devices[0] + " 1 " + text_of(wish.on));
    (void)lamp.press(1, text_of(wish.on));
    return wish;
}

constexpr ROAD_S ROADS[] = {
    {"by hand", by_hand},
    {"from the cloud", by_cloud},
    {"from a phone", by_phone},
    {"by a group", by_group},
    {"by a rule", by_rule},
    {"by a scene", by_scene},
    {"by the switch without a battery", by_rocker},
    {"at the kitchen's panel", at_the_panel},
    {"at the Wi-Fi lamp", at_the_lamp},
};

// What the gateway tells it.
std::string phone_value(DAY_S& day, StandInPhone& phone, const std::string& id) {
    if (!phone_is_connected(day, phone)) return "no connection";
    const JSON_PTR answer = json_parse_whole(phone.query(id).text);
    return json_text(cJSON_GetObjectItem(cJSON_GetObjectItem(answer.get(), "dps"), "1"));
}

// Takes the switches out of a message, whether it is a list or tells of one.
void show(DAY_S& day, const cJSON* item) {
    if (const cJSON* on = cJSON_GetObjectItem(cJSON_GetObjectItem(item, "attrs"), "com_onoff"))
        day.screen[json_string(item, "id")] = json_text(on);
    for (const cJSON* part = item ? item->child : nullptr; part; part = part->next) show(day, part);
}

std::string screen_value(DAY_S& day, const std::string& id) {
    for (const std::string& message :
         screen_messages(day.panel->program.log(), day.home.screen_position))
        show(day, json_parse_whole(message).get());
    return day.screen[day.home.cloud.screen_id(id)];
}

// The first of the standard names that DP 1 can have there.
std::string kitchen_value(DAY_S& day, const std::string& id) {
    const std::string values =
        day.kitchen->ask("mirror values " + day.home.cloud.screen_id(id)).text;
    for (const std::string_view name : {"switch_led=", "switch_1=", "doorcontact_state="})
        if (const size_t at = values.find(name); at != values.npos)
            return values.substr(at + name.size(),
                                 values.find_first_of(" \n", at) - at - name.size());
    return "";
}

// Others have no entry there, or one for each gang or zone.
bool has_one_switch_on_screen(DAY_S& day, const std::string& id) {
    constexpr std::string_view KINDS[] = {"light", "plug", "bulb", "colour"};
    return std::ranges::count(KINDS, radio_of(day, id).state(id)->kind);
}

using VIEWS = std::vector<std::pair<std::string, std::function<std::string()>>>;

VIEWS views_of(DAY_S& day, const std::string& id) {
    const VIEWS::value_type screen = {"the screen", [&] { return screen_value(day, id); }};
    const VIEWS::value_type kitchen = {"the kitchen's panel",
                                       [&] { return kitchen_value(day, id); }};
    if (lamp_of(day, id)) return {screen, kitchen};  // only the panels hear it
    VIEWS views = {
        {THE_DEVICE, [&] { return text_of(is_on_at_device(radio_of(day, id), id)); }},
        {"the cloud", [&] { return day.home.cloud.home().devices[id].dps[1]; }},
    };
    if (id != day.far.light) {
        views.emplace_back("one phone", [&] { return phone_value(day, day.phones[0], id); });
        views.emplace_back("the other phone", [&] { return phone_value(day, day.phones[1], id); });
    }
    const bool has_screen = has_one_switch_on_screen(day, id);
    if (has_screen) views.push_back(screen);
    if (has_screen || radio_of(day, id).state(id)->kind == "door") views.push_back(kitchen);
    return views;
}

}  // namespace

std::span<const ROAD_S> roads() {
    return ROADS;
}

bool phone_is_connected(DAY_S& day, StandInPhone& phone) {
    return phone.request(LAN_TYPE_HEARTBEAT, "{}", PHONE_PATIENCE_MS).word == 0 ||
           phone.connect(GATEWAY_IP, day.home.cloud.local_key(), PHONE_PATIENCE_MS) == 0;
}

SWITCHES switches_of(DAY_S& day) {
    SWITCHES switches;
    for (const StandInWifiDevice* lamp : {day.lamp, day.old_lamp})
        switches[lamp->device().id] = lamp->value(1) == "true";
    const auto add = [&](const std::vector<std::string>& ids) {
        for (const std::string& id : ids) switches[id] = is_on_at_device(radio_of(day, id), id);
    };
    add(day.large.switches);
    for (const WIRE_S& wire : day.large.wires) add({wire.door, wire.light});
    for (const auto& [gid, members] : day.large.groups) add(members);
    for (const auto& [scene, light] : day.large.scenes) add({light});
    add({day.far.light});
    return switches;
}

std::string dissent(DAY_S& day, const WISH_S& wish) {
    for (const std::string& id : wish.devices)
        for (const auto& [who, view] : views_of(day, id))
            if (const std::string value = view(); value != text_of(wish.on))
                return id + ": " + who + " has \"" + value + '"';
    return "";
}

size_t count_agreeing(DAY_S& day, const std::string& id, bool on) {
    const VIEWS views = views_of(day, id);
    return size_t(std::ranges::count_if(
        views, [on](const auto& view) { return view.second() == text_of(on); }));
}

std::string dissent_without_device(DAY_S& day, const std::string& id) {
    std::string first;
    for (const auto& [who, view] : views_of(day, id)) {
        const std::string value = who == THE_DEVICE ? "" : view();
        if (first.empty()) first = value;
        if (!value.empty() && value != first)
            return id + ": " + who + " has \"" + value + "\", others have \"" + first + '"';
    }
    return "";
}
