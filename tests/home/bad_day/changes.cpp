#include "tests/home/bad_day/changes.h"

#include <sstream>

#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "tests/eventually.h"
#include "tests/home/bad_day/troubles.h"
#include "tools/cloud/cloud_commands.h"
#include "tools/home/screen.h"
#include "tools/radio/clusters.h"

namespace {

using namespace std::chrono_literals;

// The numbers of the scene, its DP and its percentage also stand as plain text in the journal
// lines and in furnish_changes, so a new value here has to be put there too.
constexpr char GROUP[] = "10900", SCENES[] = "7", SCENE[] = "1";
constexpr char ROOM[] = "Attic";
constexpr int PERMIT_S = 60;
constexpr int DIMMED = 500, OPEN_PERCENT = 80;
constexpr int SLIDES = 10;     // of a finger, until the brightness is right
// Real time on steady_clock, whereas the two below are handed to tal_system_sleep.
constexpr auto PATIENCE = 5s;  // until somebody tries again
// On the product's clock: a command is given up, and what a rule does is done, by then.
constexpr uint32_t GIVE_UP_MS = 25'000, RULE_MS = 15'000;

// Its words are those of `rule add`.
constexpr char HEATING[] = "heating then plug 1 true wait 40 plug 1 false";
// Begins with the same word as HEATING, which is the rule's id, so putting it changes that rule
// and adds no second one.
constexpr char LONGER_HEATING[] = "heating then plug 1 true wait 60 plug 1 false";
constexpr char WELCOME[] = "welcome when lamp 1 == true then door 21 true";
constexpr char EVENING[] = "evening when lamp 1 == true then plug 1 true";
// The threshold counts tenths of a degree: a sensed 26 is 260 and passes it, a sensed 20 is 200
// and doesn't.
constexpr char COOLING[] = "cooling when thermometer 1 > 250 then plug 1 false";

// The name is the key in `day.own`, the kind the key in `day.large.others`. put_rule swaps each
// word that is a name here for an id, so no rule may have such a name as its own id.
struct OWN_S {
    const char* name;  // as rules call it, too
    const char* kind;
};
constexpr OWN_S OWN[] = {{"lamp", "light"},
                         {"spot", "bulb"},
                         {"torch", "bulb"},
                         {"plug", "plug"},
                         {"door", "lock"},
                         {"blind", "curtain"},
                         {"thermometer", "thermometer"}};

// True means that home_says gave some value; what it says isn't looked at.
bool says(DAY_S& day, const std::string& line) {
    day.journal.add(line);
    return home_says(day.home, line).has_value();
}

// Throws std::out_of_range for a name that furnish_changes hasn't given out. The reference points
// into the map and holds until that entry is erased.
const std::string& id_of(DAY_S& day, const std::string& name) {
    return day.own.at(name);
}

bool is_on(DAY_S& day, const std::string& name) {
    return is_on_at_device(day.home.radio, id_of(day, name));
}

// The result is dropped on purpose, for in a trouble a command may fail. Whoever needs the effect
// checks the state afterwards.
void command(DAY_S& day, const std::string& name, int dp, const std::string& value) {
    day.journal.add("set " + id_of(day, name) + ' ' + std::to_string(dp) + ' ' + value);
    (void)day.home.cloud.set(id_of(day, name), dp, value);
}

void command_group(DAY_S& day, int dp, const std::string& value) {
    day.journal.add("group set " + std::string(GROUP) + ' ' + std::to_string(dp) + ' ' + value);
    (void)day.home.cloud.group_set(GROUP, dp, value);
}

void power(DAY_S& day, const std::string& name, bool on) {
    day.journal.add((on ? "replug " : "unplug ") + id_of(day, name));
    (void)day.home.radio.power(id_of(day, name), on);
}

// Does it again until it has come about; false: it never does.
bool comes_about(const std::function<void()>& act, const std::function<bool()>& has) {
    // Each try acts first and then polls every 20 ms for up to PATIENCE, so `act` runs even if
    // `has` holds already, and again after each vain try. An act that mustn't be repeated blindly
    // has to check for itself, as `pair` in come_home does.
    return eventually([&] {
        act();
        const auto until = std::chrono::steady_clock::now() + PATIENCE;
        while (!has()) {
            if (std::chrono::steady_clock::now() > until) return false;
            std::this_thread::sleep_for(20ms);
        }
        return true;
    });
}

// Both ways, so that nothing is as it should be by chance.
std::string obedience(DAY_S& day, const std::vector<std::string>& names,
                      const std::function<void(const std::string& value)>& act) {
    std::vector<std::string> ids;
    for (const std::string& name : names) ids.push_back(id_of(day, name));
    // Set anew by each check, so that after the last vain try it still tells who disagreed.
    std::string found;
    // Both values are read before the loop begins. If the first device is on, the list is {false,
    // true}: it is switched off, then on, and ends as it began. The other devices end with the
    // value of the first, and `names` mustn't be empty.
    for (const bool on : {!is_on(day, names[0]), is_on(day, names[0])})
        if (!comes_about([&] { act(on ? "true" : "false"); },
                         [&] {
                             return (found = dissent(day, {ids, on})).empty();
                         }))
            return found;
    return "";
}

// One command goes to the group, but each of its two lamps has to follow.
std::string group_obedience(DAY_S& day) {
    return obedience(day, {"spot", "torch"},
                     [&](const std::string& value) { command_group(day, 1, value); });
}

// --- pairing

// An armed home lets nobody in.
class Disarmed final {
public:
    explicit Disarmed(DAY_S& day) : day_(day) {
        // An answer without the word "disarmed" counts as armed. No answer counts as not armed,
        // and then the destructor leaves the alarm alone as well.
        const auto mode = home_says(day.home, "security");
        was_armed_ = mode && mode->find("disarmed") == mode->npos;
        if (was_armed_) says(day, "disarm");
    }
    // With the doors shut, for what is open is left out.
    ~Disarmed() {
        if (!was_armed_) return;
        const std::string& door = day_.alarm_door;
        // comes_about calls this again as long as anybody still has the old value. The check keeps
        // a repeat from pressing a door that is shut by now.
        const auto shut = [&] {
            if (!is_on_at_device(day_.home.radio, door)) return;
            day_.journal.add("press " + door);
            (void)day_.home.radio.press(door);
        };
        (void)comes_about(shut, [&] { return dissent(day_, {{door}, false}).empty(); });
        // Arms even if the door couldn't be shut, since a destructor has no way to report it.
        says(day_, "arm 0");
    }

private:
    DAY_S& day_;
    bool was_armed_;
};

// The network is opened before the device starts to look for one. With the cloud off, the first
// phone opens it; if that isn't connected either, the device looks all the same, and a later try
// has to succeed.
void look_for_network(DAY_S& day, const std::string& name) {
    day.journal.add("permit " + std::to_string(PERMIT_S));
    if (day.home.cloud.is_on())
        (void)day.home.cloud.permit(PERMIT_S);
    else if (phone_is_connected(day, day.phones[0]))
        (void)day.phones[0].permit(PERMIT_S);
    day.journal.add("rejoin " + id_of(day, name));
    (void)day.home.radio.rejoin(id_of(day, name));
}

void reset(DAY_S& day, const std::string& name) {
    day.journal.add("leave " + id_of(day, name));
    (void)day.home.radio.leave(id_of(day, name));
}

// Both sides must agree: the device has joined, and the cloud has an entry for it with a product.
bool is_at_home(DAY_S& day, const std::string& name) {
    const std::string& id = id_of(day, name);
    // A late report of one that was removed gives it an entry again, but no product.
    return day.home.radio.state(id)->joined && !day.home.cloud.home().devices[id].pid.empty();
}

// Somebody resets a device that is in no list, and pairs it until it is in one.
std::string come_home(DAY_S& day, const std::string& name) {
    // Lives until the function returns, so the alarm stays off during the test at the end too, and
    // is armed again on every way out.
    const Disarmed disarmed(day);
    const auto pair = [&] {
        if (is_at_home(day, name)) return;
        // It may be in the network and yet missing from the cloud's list. Then it has to leave
        // first, or it would have nothing to join.
        if (day.home.radio.state(id_of(day, name))->joined) reset(day, name);
        look_for_network(day, name);
    };
    if (!comes_about(pair, [&] { return is_at_home(day, name); }))
        return name + " can't be paired again";
    // Shuts the network now and doesn't leave it open for the rest of the PERMIT_S seconds.
    says(day, "permit 0");
    return obedience(day, {name}, [&](const std::string& value) { command(day, name, 1, value); });
}

// One attempt, without disarming. If the alarm or the trouble prevents it, is_paired_again pairs
// the lamp later.
void pair_again(DAY_S& day) {
    reset(day, "spot");
    look_for_network(day, "spot");
}

std::string is_paired_again(DAY_S& day) {
    if (const std::string found = come_home(day, "spot"); !found.empty()) return found;
    // A lamp that obeys its own commands may still have lost its group, so that is tried
    // separately.
    return group_obedience(day);
}

void remove_unplugged(DAY_S& day) {
    // The power goes first, so that the lamp can't hear of its removal and still believes it
    // belongs to the network.
    power(day, "lamp", false);
    day.journal.add("remove " + id_of(day, "lamp"));
    (void)day.home.cloud.remove_sub_device(id_of(day, "lamp"));
}

std::string is_removed(DAY_S& day) {
    // The begin function left it without power. It is first brought home, whatever became of that
    // removal, and then removed once more at rest, this time with a power cut.
    power(day, "lamp", true);
    if (const std::string found = come_home(day, "lamp"); !found.empty()) return found;

    remove_unplugged(day);
    // The home forgets it up to a second before that is on disk, where it may stand as joined.
    (void)soon([&] {
        return cloud_read_file("/customer/nbx/unsettled.txt")
                   .find("removed " + id_of(day, "lamp")) != std::string::npos;
    });
    // The cut falls between the removal and the lamp's return, so the gateway has to know of the
    // removal from what it stored.
    if (!says(day, "powercut")) return "the gateway doesn't come back";
    power(day, "lamp", true);
    if (!eventually([&] { return !day.home.radio.state(id_of(day, "lamp"))->joined; }))
        return "a lamp that was removed stays in the network";
    return come_home(day, "lamp");
}

// --- names and rooms

void rename(DAY_S& day) {
    const std::string name = "Lamp " + std::to_string(day.below(1000));
    day.journal.add("name " + id_of(day, "lamp") + " \"" + name + '"');
    (void)day.home.cloud.rename(id_of(day, "lamp"), name);
}

// A plain search through the whole file of one panel. ROOM must therefore be a word that occurs
// there for no other reason, or is_renamed would never see it vanish.
bool is_on_lists(DAY_S& day, const std::string& text) {
    return cloud_read_file(day.panel->path(SCREEN_LISTS[0])).find(text) != std::string::npos;
}

std::string is_renamed(DAY_S& day) {
    const std::string& id = id_of(day, "lamp");
    // The name comes from the cloud and not from rename, because the renaming may have failed in
    // the trouble. Whichever name the cloud has, the panel must show.
    const std::string name = day.home.cloud.home().devices[id].name;
    if (!eventually([&] { return is_on_lists(day, name); }))
        return "the panel doesn't know the name \"" + name + '"';

    constexpr int TRIES = 6;  // three of each panel
    day.journal.add("# no panel can fetch the rooms");
    // Spoiled before the room is made, so that the first fetches after the change fail and a panel
    // has to ask again by itself.
    day.home.cloud.spoil(TRIES, CLOUD_SPOIL_E::CUT, "rori.device.screen.room.device.all");
    day.journal.add("room " + std::string(ROOM) + ' ' + id);
    (void)day.home.cloud.room(ROOM, {id});
    if (!eventually([&] { return is_on_lists(day, ROOM); }))
        return "the panel never learns of a new room";
    (void)day.home.cloud.room(ROOM, {});
    // The empty list before this takes the lamp out of the room, which also puts the home back as
    // it was.
    return eventually([&] { return !is_on_lists(day, ROOM); }) ? "" : "the panel keeps a room";
}

// --- rules

void put_rule(DAY_S& day, const std::string& words) {
    // Turns names into ids word by word: in "welcome when lamp 1 == true then door 21 true" only
    // `lamp` and `door` are replaced.
    WORDS list;
    std::istringstream in(words);
    for (std::string word; in >> word;)
        list.push_back(day.own.contains(word) ? day.own[word] : word);
    day.journal.add("rule add " + uni_join(list, ' '));
    StandInCloud& cloud = day.home.cloud;
    (void)cloud.put_rule(command_rule(cloud.home(), cloud.dir(), list));
}

bool has_rule(DAY_S& day, const std::string& words) {
    // The id is the part before the first space, "heating" for HEATING. The takeover is asked for
    // with a wait of 0, as comes_about does the waiting and puts the rule again after each vain
    // try.
    const std::string id = words.substr(0, words.find(' '));
    const auto is_taken = [&] { return day.home.cloud.wait_takeover(id, 0) == CLOUD_RULE_TAKEN; };
    return comes_about([&] { put_rule(day, words); }, is_taken);
}

void run_rule(DAY_S& day, const std::string& id) {
    day.journal.add("rule run " + id);
    (void)day.home.cloud.run_rule(id);
}

void change_running_rule(DAY_S& day) {
    run_rule(day, "heating");
    // Long enough for the plug to go on, and shorter than the rule's wait of 40, so the change
    // meets a rule that still has its second half to do.
    tal_system_sleep(RULE_MS);
    put_rule(day, LONGER_HEATING);
}

std::string heating_ends(DAY_S& day) {
    if (!has_rule(day, HEATING)) return "the gateway doesn't take a rule";
    if (!comes_about([&] { run_rule(day, "heating"); }, [&] { return is_on(day, "plug"); }))
        return "a rule doesn't run";
    // Changed as soon as the plug is seen on, while the switching off still lies ahead. The plug
    // must go off nevertheless, whichever version of the rule sees to it.
    put_rule(day, LONGER_HEATING);
    if (!eventually([&] { return !is_on(day, "plug"); }))
        return "the plug stays on, since its rule was changed";
    return has_rule(day, HEATING) ? "" : "the gateway doesn't take a rule";
}

// Doesn't look whether the lamp is on; opens_no_door brings that about itself.
void make_rule_for_lamp(DAY_S& day) {
    put_rule(day, WELCOME);
}

std::string opens_no_door(DAY_S& day) {
    StandInRadio& radio = day.home.radio;
    const auto remove = [&] {
        day.journal.add("rule remove welcome");
        (void)day.home.cloud.remove_rule("welcome");
    };
    // Without this, a rule left from the trouble would open the door when the lamp is switched on
    // below.
    remove();
    if (!comes_about([&] { command(day, "lamp", 1, "true"); }, [&] { return is_on(day, "lamp"); }))
        return "the lamp stays off";
    tal_system_sleep(GIVE_UP_MS);  // until the lock has had what the trouble left over
    // Openings are counted, because a lock that was opened and has shut again would look untouched
    // by its state.
    const int openings = radio.state(id_of(day, "door"))->lock.openings;
    if (!has_rule(day, WELCOME)) return "the gateway doesn't take a rule";
    (void)radio.set(id_of(day, "lamp"), RADIO_ON, RADIO_BYTES{1});  // as it does now and then
    tal_system_sleep(GIVE_UP_MS);
    const bool has_opened = radio.state(id_of(day, "door"))->lock.openings != openings;
    // The rule goes before the verdict is returned, so that it opens no door in later rounds.
    remove();
    return has_opened ? "a new rule opens the door, for the lamp was on already" : "";
}

void let_plug_miss_rule(DAY_S& day) {
    const auto sense = [&](const char* degrees) {
        says(day, "sense " + id_of(day, "thermometer") + " temperature " + degrees);
    };
    // Takes the temperature below the threshold first, so that 26 crosses it anew and the rule has
    // a reason to run.
    sense("20");
    tal_system_sleep(RULE_MS);
    power(day, "plug", false);
    sense("26");
    // Twice the time after which a command is given up, 50 s, so the first attempt is over when
    // the plug gets its power back.
    tal_system_sleep(2 * GIVE_UP_MS);
    power(day, "plug", true);
    // The condition held already at 26, so this is news of the temperature but no new crossing.
    sense("40");
}

std::string follows_rule_later(DAY_S& day) {
    const auto turn_on = [&] { command(day, "plug", 1, "true"); };
    // The plug has to be on beforehand, or its being off at the end would prove nothing.
    if (!comes_about(turn_on, [&] { return is_on(day, "plug"); })) return "the plug stays off";
    let_plug_miss_rule(day);
    return eventually([&] { return !is_on(day, "plug"); })
               ? ""
               : "the plug never makes good what a rule wanted of it";
}

// --- groups and scenes

void take_out_and_in(DAY_S& day) {
    for (const bool in : {false, true}) {
        day.journal.add(std::string(in ? "group add " : "group remove ") + GROUP + ' ' +
                        id_of(day, "torch"));
        (void)day.home.cloud.group(GROUP, {id_of(day, "torch")}, in);
    }
}

bool is_member(DAY_S& day) {
    const std::string& id = id_of(day, "torch");
    // Of the lamp itself only some membership is asked; the cloud is asked for GROUP by its
    // number.
    return !day.home.radio.state(id)->groups.empty() &&
           day.home.cloud.home().devices[id].groups.contains(GROUP);
}

std::string is_in_again(DAY_S& day) {
    const auto add = [&] {
        if (!is_member(day)) (void)day.home.cloud.group(GROUP, {id_of(day, "torch")});
    };
    if (!comes_about(add, [&] { return is_member(day); })) return "a lamp can't join its group";
    return group_obedience(day);
}

// Its answers are lost, so it is told again. A lamp that had no power says so, and isn't.
void silence(DAY_S& day, const std::string& name, bool on) {
    // For a device "x" and `on` true this gives {"device":"x","silent":true}; the last piece
    // brings the closing brace.
    const std::string fault =
        R"({"device":")" + id_of(day, name) + R"(","silent":)" + (on ? "true}" : "false}");
    day.journal.add("fault " + fault);
    (void)day.home.radio.fault(fault);
}

// Torch is off alone and at rest when it falls silent, so its "on" is carried out but stays
// unconfirmed. The group is switched off 4 + 2 = 6 s after that command, well within the 25 s
// until it is given up. If the gateway then still repeated the "on", the lamp would light again.
void confirm_no_on_before_all_off(DAY_S& day) {
    command_group(day, 1, "true");
    command(day, "torch", 1, "false");
    tal_system_sleep(RULE_MS);
    silence(day, "torch", true);
    command(day, "torch", 1, "true");
    tal_system_sleep(4000);
    silence(day, "torch", false);
    tal_system_sleep(2000);
    command_group(day, 1, "false");
}

void slide(DAY_S& day) {
    command_group(day, 1, "true");
    tal_system_sleep(RULE_MS);
    // Sends 500 to 509 without a pause, and "off" right behind them. A brightness that arrives
    // late mustn't light the lamps again.
    for (int i = 0; i < SLIDES; i++) command_group(day, 3, std::to_string(DIMMED + i));
    command_group(day, 1, "false");
}

// The action is a template argument, so each instance is a plain function that fits into
// CHANGE_S::finish. It does at rest what was begun in the trouble.
template <void (*ACT)(DAY_S&)>
std::string all_go_off(DAY_S& day) {
    if (const std::string found = group_obedience(day); !found.empty()) return found;
    ACT(day);
    const auto are_off = [&] { return !is_on(day, "spot") && !is_on(day, "torch"); };
    if (!eventually(are_off)) return "the group was switched off, and a lamp is on";
    // Off once isn't enough: a command that is still being repeated could light a lamp until it is
    // given up, so they are looked at again after that time.
    tal_system_sleep(GIVE_UP_MS);
    return are_off() ? "" : "a lamp goes on again after its group was switched off";
}

void save_scene(DAY_S& day) {
    // The blind is made slow before the scene is saved, so that it is still on its way for a good
    // while after the saving.
    const std::string& id = id_of(day, "blind");
    (void)day.home.radio.fault(R"({"device":")" + id + R"(","step_ms":5000})");
    day.journal.add("scene save 7 1 " + id + " 2 80");
    (void)day.home.cloud.scene_save(SCENES, SCENE, {{id, 2, std::to_string(OPEN_PERCENT)}});
}

std::string scene_is_whole(DAY_S& day) {
    const std::string& id = id_of(day, "blind");
    const auto is_at = [&](int percent) {
        return day.home.cloud.home().devices[id].dps[2] == std::to_string(percent);
    };
    const auto move = [&](int percent) {
        return comes_about([&] { command(day, "blind", 2, std::to_string(percent)); },
                           [&] { return is_at(percent); });
    };
    // Saving is expected to move the blind to 80 by itself, which shows only if it starts from
    // somewhere else.
    if (!move(0)) return "the blind doesn't close";
    save_scene(day);
    if (!eventually([&] { return is_at(OPEN_PERCENT); })) return "a new scene moves no blind";
    tal_system_sleep(GIVE_UP_MS);
    // Closed again, for at 80 the check below would pass without the scene having done anything.
    // The sleep before it lets the commands of the saving run out.
    if (!move(0)) return "the blind doesn't close";
    const auto run = [&] {
        day.journal.add("scene run 7 1");
        (void)day.home.cloud.scene_run(SCENES, SCENE);
    };
    return comes_about(run, [&] { return is_at(OPEN_PERCENT); })
               ? ""
               : "the scene leaves the blind at " + day.home.cloud.home().devices[id].dps[2];
}

// --- two people

void disagree(DAY_S& day) {
    const std::string& id = id_of(day, "lamp");
    // Asked beforehand, so that trying the phone doesn't come between the commands, which are to
    // follow each other closely.
    const bool has_phone = phone_is_connected(day, day.phones[1]);
    command(day, "lamp", 1, "true");
    day.journal.add("phone set " + id + " 1 false");
    if (has_phone) day.phones[1].set(id, 1, "false");
    (void)day.home.radio.press(id);
}

std::string all_agree(DAY_S& day) {
    disagree(day);
    std::string found;
    const auto is_agreed = [&] {
        // Neither person has to win. The wish is whatever the lamp itself has, read anew at each
        // look, and the others must agree with that.
        return (found = dissent(day, {{id_of(day, "lamp")}, is_on(day, "lamp")})).empty();
    };
    return eventually(is_agreed) ? "" : "after two have switched it, " + found;
}

// --- without the cloud

void update_lamp(DAY_S& day) {
    day.journal.add("lamp update " + day.lamp->device().id + " 3.4");
    (void)day.home.update_lamp(*day.lamp, "3.4");
}

std::string is_updated(DAY_S& day) {
    bool is_found = false;
    // Puts the lamp back to 3.5 after update_lamp made it 3.4. The update must succeed, and then
    // the lamp must have exactly one connection, all while the cloud is off.
    const auto update = [&] {
        is_found = day.home.update_lamp(*day.lamp, "3.5") == 0 &&
                   eventually([&] { return day.lamp->connections() == 1; });
    };
    if (!while_cloud_is_off(day, update)) return "the cloud doesn't start";
    return is_found ? "" : "the panel has lost a lamp with new firmware";
}

void press_lamp(DAY_S& day) {
    const std::string& id = day.lamp->device().id;
    // Each call switches to the other value, so a repeated press changes what the panels are
    // expected to show as well.
    const std::string value = day.lamp->value(1) == "true" ? "false" : "true";
    day.journal.add("lamp press " + id + " 1 " + value);
    (void)day.lamp->press(1, value);
}

void flick_lamp(DAY_S& day) {
    const std::string& id = day.lamp->device().id;
    day.journal.add("lamp power " + id + " off");
    (void)day.lamp->power(false);
    // Pressed while it has no power, so the new value can be learned only after the lamp is back.
    press_lamp(day);
    day.journal.add("lamp power " + id + " on");
    (void)day.lamp->power(true);
}

std::string flicked_lamp_is_shown(DAY_S& day) {
    const std::string& id = day.lamp->device().id;
    const auto panels_right = [&] { return count_agreeing(day, id, day.lamp->value(1) == "true"); };
    bool was_shown = false, is_shown = false;
    const bool is_back = while_cloud_is_off(day, [&] {
        // Both panels must have the present value before the flick, or a wrong value afterwards
        // could be an older failure.
        was_shown = comes_about([&] { press_lamp(day); }, [&] { return panels_right() == 2; });
        flick_lamp(day);
        is_shown = eventually([&] { return panels_right() == 2; });
    });
    if (!is_back) return "the cloud doesn't start";
    if (!was_shown) return "a panel doesn't hear a Wi-Fi lamp while the cloud is away";
    return is_shown ? "" : "a Wi-Fi lamp was without power, and a panel shows it as before";
}

// After its start the gateway asks one device a second, and some have no power. Until it has
// asked a lamp, what that tells may be old news.
constexpr uint32_t ALL_ASKED_MS = (LARGE_HOME_DEVICES + 40) * 1000;

void press_first(DAY_S& day) {
    day.journal.add("press " + id_of(day, "lamp"));
    (void)day.home.radio.press(id_of(day, "lamp"));
}

std::string first_press_counts(DAY_S& day) {
    std::vector<std::string> bulbs;
    // The first lamp of each group will have no power, so the gateway meets devices that don't
    // answer while it asks them all. No group may be empty.
    for (const auto& [gid, members] : day.large.groups) bulbs.push_back(members[0]);
    if (!has_rule(day, EVENING)) return "the gateway doesn't take a rule";
    const auto turn_off = [&](const char* name) {
        return comes_about([&] { command(day, name, 1, "false"); },
                           [&] { return !is_on(day, name); });
    };
    // With both off, the press switches the lamp on, and the plug can go on only through the rule.
    if (!turn_off("lamp") || !turn_off("plug")) return "a lamp stays on";
    for (const std::string& bulb : bulbs) (void)day.home.radio.power(bulb, false);
    bool is_run = false;
    // If the power cut fails, the && skips all the rest and is_back is false. The cloud is off
    // meanwhile, so the gateway has to run the rule alone.
    const bool is_back = says(day, "powercut") && while_cloud_is_off(day, [&] {
                             tal_system_sleep(ALL_ASKED_MS);
                             // Pressed once and not through comes_about, since the first press is
                             // what is being tried and a second would switch the lamp off again.
                             press_first(day);
                             is_run = eventually([&] { return is_on(day, "plug"); });
                         });
    // Before the verdicts below, so that the bulbs get their power back however it went.
    for (const std::string& bulb : bulbs) (void)day.home.radio.power(bulb, true);
    (void)day.home.cloud.remove_rule("evening");
    if (!is_back) return "the gateway doesn't come back";
    return is_run ? "" : "the first press after a power cut runs no rule";
}

// Each row has the name, what is begun in a trouble, and what is checked at rest. A finish
// function can't rely on its begin function having worked.
constexpr CHANGE_S CHANGES[] = {
    {"a lamp is reset and paired again", pair_again, is_paired_again},
    {"a lamp is removed while it has no power", remove_unplugged, is_removed},
    {"a lamp and a room get names", rename, is_renamed},
    {"a rule is changed while it waits", change_running_rule, heating_ends},
    {"a rule is made whose condition holds", make_rule_for_lamp, opens_no_door},
    {"a plug misses what a rule wants", let_plug_miss_rule, follows_rule_later},
    {"a lamp leaves its group and returns", take_out_and_in, is_in_again},
    {"a lamp doesn't confirm \"on\" before all go off", confirm_no_on_before_all_off,
     all_go_off<confirm_no_on_before_all_off>},
    {"a finger slides over a group's brightness", slide, all_go_off<slide>},
    {"a scene is saved with a slow blind", save_scene, scene_is_whole},
    {"two people disagree", disagree, all_agree},
    {"a Wi-Fi lamp gets new firmware", update_lamp, is_updated},
    {"a Wi-Fi lamp is without power for a moment", flick_lamp, flicked_lamp_is_shown},
    {"a lamp is pressed first of all", press_first, first_press_counts},
};

}  // namespace

std::span<const CHANGE_S> changes() {
    return CHANGES;
}

bool furnish_changes(DAY_S& day) {
    std::map<std::string, size_t> taken;
    // `taken` counts per kind: spot gets bulb 0 and torch bulb 1. The large home must have enough
    // of each kind, and at() throws for a kind it lacks.
    for (const auto& [name, kind] : OWN) day.own[name] = day.large.others.at(kind)[taken[kind]++];
    // Stops at the first step that fails. `welcome` and `evening` aren't made here, for their
    // changes put and remove them themselves.
    return says(day, "group add " + std::string(GROUP) + ' ' + id_of(day, "spot") + ' ' +
                         id_of(day, "torch")) &&
           says(day, "scene save 7 1 " + id_of(day, "blind") + " 2 80") && has_rule(day, HEATING) &&
           has_rule(day, COOLING);
}
