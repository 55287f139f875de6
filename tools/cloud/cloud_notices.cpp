// Tells wall panels what has changed in their home.
//
// A thread compares the home with what it was, whenever that is saved. Nothing is sent
// again: a panel that was away fetches all anew.
#include <algorithm>

#include "tools/cloud/cloud_screens.h"
#include "tools/cloud/cloud_state.h"

namespace {

constexpr int ONLINE_CHANGE = 1;
constexpr int DEVICE_CHANGE = 2;
constexpr int NAME_CHANGE = 34;
constexpr int ROOM_CHANGE = 38;
constexpr int SCENE_CHANGE = 401;
constexpr int SCREEN_NOTICE = 903;
constexpr int64_t PUBLISH_MS = 5000;

// One message waiting to be published. Herald fills it and tell() unpacks it by position, so the
// order of the fields matters. The topic and the key belong to the same gateway. Only to_panels()
// sets `members`.
struct NOTICE_S {
    std::string topic;
    std::string key;
    int protocol;
    std::string data;
    std::string members = {};
};

// What those of one home are told.
class Herald final {
public:
    // Keeps references only, so both homes, the name and the list must outlive it. tell() uses it
    // as a temporary within one expression.
    Herald(const CLOUD_HOME_S& before, const CLOUD_HOME_S& now, const std::string& home_name,
           std::vector<NOTICE_S>& notices)
        : before_(before), now_(now), name_(home_name), notices_(notices) {}

    // Rooms are told only in the home whose name is empty. A screen report goes to the one panel
    // whose id it carries, when its count differs or the id is new.
    void tell_all() {
        tell_devices();
        tell_scenes();
        if (name_.empty()) tell_rooms();
        for (const auto& [id, count] : now_.ability_reports)
            if (!before_.ability_reports.contains(id) || before_.ability_reports.at(id) != count)
                to_panels(SCREEN_NOTICE, "all", R"({"type":"screen","id":)" + json_quoted(id) + '}',
                          id);
    }

private:
    // Makes one notice per panel, as each has its own topic and key. Panels are looked up in
    // `now_`, so one that has moved hears of the home it is in now. An empty `only` means every
    // bound panel of this home.
    void to_panels(int protocol, const char* type, const std::string& data,
                   const std::string& only = "") {
        for (const CLOUD_GATEWAY_S& gw : now_.gateways)
            if (gw.panel && gw.bound && gw.home == name_ && (only.empty() || only == gw.dev_id))
                notices_.push_back({CLOUD_TO_DEVICE + gw.dev_id, gw.local_key, protocol, data,
                                    R"({"type":)" + json_quoted(type) + '}'});
    }

    // For "DEL" `shown` comes from the home as it was, since the device is no longer in the new
    // one.
    void device_change(const char* source, const CLOUD_SHOWN_S& shown) {
        to_panels(DEVICE_CHANGE, "dev",
                  R"({"source":)" + json_quoted(source) + R"(,"id":)" + json_quoted(shown.id) +
                      R"(,"pid":)" + json_quoted(shown.device->pid) + '}');
    }

    // As if the device had said it.
    void on_its_topic(int protocol, const CLOUD_SHOWN_S& shown, const std::string& members) {
        // One notice however many panels there are. For a sub-device the topic and key are its
        // gateway's, and only "devId" names the device itself.
        notices_.push_back({CLOUD_FROM_DEVICE + shown.gw->dev_id, shown.gw->local_key, protocol,
                            R"({"devId":)" + json_quoted(shown.id) + ',' + members + '}'});
    }

    void tell_changes(const CLOUD_SHOWN_S& old, const CLOUD_SHOWN_S& shown) {
        const CLOUD_DEVICE_S& was = *old.device;
        const CLOUD_DEVICE_S& is = *shown.device;
        // A device that joined again, moved to another gateway or has a new key counts as new, and
        // "ADD" stands in for all the finer changes below. A sub-device is not judged by the key,
        // which is its gateway's.
        if (was.joined != is.joined || was.gw != is.gw ||
            (!shown.is_sub() && old.gw->local_key != shown.gw->local_key))
            return device_change("ADD", shown);
        // From here on the changes are independent: a device both renamed and hidden gives two
        // notices.
        if (was.hidden != is.hidden) device_change(is.hidden ? "HIDE" : "RESTORE", shown);
        if (was.online != is.online && !shown.is_sub())
            on_its_topic(ONLINE_CHANGE, shown,
                         is.online ? R"("online":true)" : R"("online":false)");
        if (was.buttons != is.buttons)
            to_panels(SCREEN_NOTICE, "update",
                      R"({"type":"screen_linkage_rule_bind","body":{"devId":)" +
                          json_quoted(shown.id) + "}}");
        if (was.name != is.name)
            on_its_topic(NAME_CHANGE, shown, R"("customName":)" + json_quoted(is.name));
        for (const auto& [dp, name] : is.dp_names)
            if (!was.dp_names.contains(dp) || was.dp_names.at(dp) != name)
                on_its_topic(NAME_CHANGE, shown,
                             R"("eventType":"DP_NAME_UPDATE","dpId":)" + std::to_string(dp) +
                                 R"(,"name":)" + json_quoted(name));
    }

    // Matches devices by id. With a and b before, and b and c now, b is compared, c gives "ADD",
    // and a, left over in `gone`, gives "DEL".
    void tell_devices() {
        std::map<std::string, CLOUD_SHOWN_S> gone;
        for (const CLOUD_SHOWN_S& old : cloud_shown(before_, name_)) gone.emplace(old.id, old);
        for (const CLOUD_SHOWN_S& shown : cloud_shown(now_, name_)) {
            // extract() takes the match out of `gone`, which is what leaves only the deleted ones
            // for the last loop. The handle is empty, and so false, when the id is new.
            if (const auto old = gone.extract(shown.id))
                tell_changes(old.mapped(), shown);
            else
                device_change("ADD", shown);
        }
        for (const auto& [id, old] : gone) device_change("DEL", old);
    }

    // Same matching as tell_devices(), but one scene can give several notices, and their order
    // counts: a new scene that is hidden is first "ADD", then "HIDE".
    void tell_scenes() {
        const auto tell = [&](const char* type, const char* source, const std::string& id) {
            to_panels(SCENE_CHANGE, type,
                      R"({"id":)" + json_quoted(id) + R"(,"source":)" + json_quoted(source) + '}');
        };
        auto gone = cloud_scenes(before_, name_);
        for (const auto& [id, rule] : cloud_scenes(now_, name_)) {
            const auto old = gone.extract(id);
            if (!old) tell("add", "ADD", id);
            if (old && old.mapped()->modified != rule->modified) tell("update", "UPD", id);
            if (rule->hidden && !(old && old.mapped()->hidden)) tell("del", "HIDE", id);
            // Needs an older, hidden scene; a new visible one has already been told as "ADD".
            if (!rule->hidden && old && old.mapped()->hidden) tell("add", "RESTORE", id);
            pass_triggers_on(id, *rule);
        }
        for (const auto& [id, rule] : gone) tell("del", "DEL", id);
    }

    // This cloud runs no rule itself: the gateway that has it does.
    void pass_triggers_on(const std::string& id, const CLOUD_RULE_S& rule) {
        // Triggers are counted, not flagged, so none is lost when several fall between two
        // comparisons: 2 before and 5 now gives three notices. A scene without an entry counts as
        // 0.
        const auto count = [&](const CLOUD_HOME_S& home) {
            return home.triggers.contains(id) ? home.triggers.at(id) : 0;
        };
        const auto gw = std::ranges::find(now_.gateways, rule.gw, &CLOUD_GATEWAY_S::dev_id);
        for (int done = count(before_); done < count(now_); done++)
            notices_.push_back({CLOUD_TO_DEVICE + rule.gw, gw->local_key, CLOUD_RULE_RUN,
                                R"({"sceneId":)" + json_quoted(id) + '}'});
    }

    // Unlike the ids of devices and scenes, a room's id is a number, written here between quotes:
    // room 5 becomes "id":"5".
    void tell_rooms() {
        const auto tell = [&](const char* source, int id) {
            to_panels(
                ROOM_CHANGE, "room",
                R"({"source":)" + json_quoted(source) + R"(,"id":")" + std::to_string(id) + "\"}");
        };
        for (const auto& [id, room] : before_.rooms)
            if (!now_.rooms.contains(id)) tell("DEL", id);
        for (const auto& [id, room] : now_.rooms) {
            if (!before_.rooms.contains(id))
                tell("ADD", id);
            else if (before_.rooms.at(id) != room)
                tell("UPD", id);
        }
    }

    const CLOUD_HOME_S& before_;
    const CLOUD_HOME_S& now_;
    const std::string& name_;
    std::vector<NOTICE_S>& notices_;
};

// Works on two copies of the home, without the lock. The set names each home once, even with two
// panels in it; a home without a bound panel is skipped. All notices are gathered before the first
// is published, and go out in the order they were made.
void tell(CLOUD_STATE_S& st, const CLOUD_HOME_S& before, const CLOUD_HOME_S& now) {
    std::set<std::string> homes_with_panels;
    for (const CLOUD_GATEWAY_S& gw : now.gateways)
        if (gw.panel && gw.bound) homes_with_panels.insert(gw.home);
    std::vector<NOTICE_S> notices;
    for (const std::string& name : homes_with_panels) Herald(before, now, name, notices).tell_all();

    for (const auto& [topic, key, protocol, data, members] : notices) {
        cloud_tell(st, "notice", std::to_string(protocol) + ' ' + data);
        (void)st.mqtt->publish(topic, cloud_envelope(st, key, protocol, data, members), 1,
                               PUBLISH_MS);  // without the broker no panel listens
    }
}

// Runs as the thread's body. `before` is its own copy and moves on after each round, whether or
// not the publishing succeeded.
void keep_telling(CLOUD_STATE_S& st, CLOUD_HOME_S before, const std::stop_token& stop) {
    std::unique_lock lock(st.mtx);
    // The wait also returns true when a stop is requested while something is still untold, hence
    // the second check.
    while (st.to_tell.wait(lock, stop, [&] { return st.untold; }) && !stop.stop_requested()) {
        // Cleared under the lock and before the copy, so a change saved during tell() sets it
        // again and the next wait returns at once.
        st.untold = false;
        // Must come before the copy, so that what it does to the home is part of the comparison.
        cloud_screens_tidy(st.home);
        CLOUD_HOME_S now = st.home;
        // Publishing can take long, and others need the mutex meanwhile; tell() therefore gets the
        // copy.
        lock.unlock();
        tell(st, before, now);
        before = std::move(now);
        lock.lock();
    }
}

}  // namespace

// What is in the home now is the starting point and is not told. The thread refers to `st`, which
// also owns it: the jthread asks it to stop and joins it when destroyed.
void cloud_notices_start(CLOUD_STATE_S& st) {
    const std::lock_guard lock(st.mtx);
    st.herald = std::jthread(
        [&st, home = st.home](const std::stop_token& stop) { keep_telling(st, home, stop); });
}
