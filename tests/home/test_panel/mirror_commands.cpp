// The mirror of the home: its lists, its events, and commands through it.
#include <algorithm>

#include "runtime/event_bus.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/api/lists.h"
#include "svc_ctrl_center/api/send.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/mirror/views.h"
#include "tests/home/test_panel/panel.h"
#include "tests/home/test_panel/report_count.h"

namespace {

// Never destroyed: the mirror's threads outlive `main`.
ReportCount& reports = *new ReportCount;

// An alternative other than a bool, an int32_t or a text is shown as "...".
std::string text_of(const TY_CTRL_DP_VALUE& value) {
    if (const auto* on = std::get_if<bool>(&value)) return *on ? "true" : "false";
    if (const auto* number = std::get_if<int32_t>(&value)) return std::to_string(*number);
    return std::holds_alternative<std::string>(value) ? std::get<std::string>(value) : "...";
}

// Makes one line of the whole event, such as "a switch_led=true level=7", and wakes a `mirror
// time` that waits.
std::string on_report(const TY_CTRL_DP_EVENT_S& event) {
    reports.add();
    std::string line = event.dev_id;
    for (const TY_CTRL_STD_DP_S& dp : event.dps)
        line += ' ' + dp.std_code + '=' + text_of(dp.value);
    return line;
}

// Prints the event's name and what `show` makes of its data.
template <class Data>
int listen(const char* name, std::function<std::string(const Data&)> show) {
    // The bus passes a bare pointer, so `Data` must be the very type that the event is published
    // with; nothing checks the cast. The lambda keeps the pointer `name`, not a copy of its text,
    // so the name must live as long as the subscription.
    return ty_subscribe_event(name, "test_panel", [name, show](void* data) {
        // The brackets matter: `name + ' '` would move the pointer by 32 characters, while ' ' and
        // a string make a string that `name` can be joined to.
        panel_print(name + (' ' + show(*static_cast<const Data*>(data))));
        return 0;
    });
}

void do_devices(const WORDS&, std::ostream& out) {
    std::vector<RORI_DEV_BRIEF_INFO_S> list;
    panel_check(rori_get_dev_brief_info_list(list));
    for (const RORI_DEV_BRIEF_INFO_S& dev : list)
        out << dev.dev_id << ' ' << dev.name << ' ' << dev.category
            << (dev.online ? " online\n" : " offline\n");
}

void do_rooms(const WORDS&, std::ostream& out) {
    std::vector<RORI_ROOM_INFO_S> list;
    panel_check(rori_get_room_list(list));
    // A line reads "kitchen 2: a b". The number comes from its own call and not from the length of
    // the list.
    for (const RORI_ROOM_INFO_S& room : list)
        out << room.room_name << ' ' << rori_get_room_dev_num(room.room_id) << ": "
            << uni_join(room.dev_ids, ' ') << '\n';
}

void do_values(const WORDS& args, std::ostream& out) {
    const std::optional<TY_CTRL_CENTER_DEV_S> dev = rori_ctrl_center_get_dev(args[0]);
    if (!dev) command_fail("no such device");
    // The name is added only if there is one, so a line is "level=7" or "level=7 Lamp".
    for (const TY_CTRL_CENTER_STD_DP_S& dp : dev->dps)
        out << dp.std_code << '=' << text_of(dp.value) << (dp.name.empty() ? "" : ' ' + dp.name)
            << '\n';
}

void do_send(const WORDS& args, std::ostream&) {
    // Taken for a switch at first. A word that is neither true nor false is then read as a whole
    // number in the range of int32_t, so 7 goes out as PROP_VALUE 7.
    TY_CTRL_STD_DP_S dp = {args[1], PROP_BOOL, args[2] == "true"};
    if (args[2] != "true" && args[2] != "false")
        dp = {args[1], PROP_VALUE, int32_t(command_number(args[2], "VALUE", INT32_MIN, INT32_MAX))};
    panel_check(rori_ctrl_center_send_dp_async(args[0], {&dp, 1}));
}

// Each value after the report of the one before. Prints the microseconds that the last has taken.
void do_time(const WORDS& args, std::ostream& out) {
    int64_t last_us = 0;
    // The values start at the third word. For "mirror time a level 7 8" it sends 7, waits for a
    // report, sends 8, waits again and prints the time of the 8. A value without a report within
    // 10 seconds fails the row.
    for (const std::string& value : std::span(args).subspan(2))
        last_us = reports.time_us([&] { do_send({args[0], args[1], value}, out); });
    out << last_us;
}

void do_hide(const WORDS& args, std::ostream&) {
    // The first list holds devices to show, the second those to hide; `do_restore` fills the other
    // one.
    panel_check(rori_set_dev_display({}, args));
}

void do_restore(const WORDS& args, std::ostream&) {
    panel_check(rori_set_dev_display(args, {}));
}

void do_sync(const WORDS&, std::ostream&) {
    panel_check(rori_ctrl_center_force_sync());
}

}  // namespace

int panel_mirror_listen() {
    const int rets[] = {
        listen<uint8_t>(TY_EVENT_CC_SYNC, [](uint8_t stage) { return std::to_string(stage); }),
        listen<TY_CTRL_DEV_CHANGE_S>(
            TY_EVENT_CC_DEV_CHANGE,
            [](auto& e) { return std::to_string(e.kind) + ' ' + e.dev_id; }),
        listen<TY_CTRL_DP_EVENT_S>(TY_EVENT_CC_DP, on_report),
        listen<TY_CTRL_SHORTCUT_EVENT_S>(TY_EVENT_DEV_SHORTCUT_REPORT,
                                         [](auto& e) { return e.dev_id + ' ' + text_of(e.state); }),
        listen<TY_CTRL_ONLINE_EVENT_S>(TY_EVENT_DEV_ONLINE_UPDATE,
                                       [](auto& e) { return e.dev_id + ' ' + text_of(e.online); }),
        listen<TY_CTRL_DEV_NAME_EVENT_S>(TY_EVENT_DEV_NAME_UPDATE,
                                         [](auto& e) { return e.dev_id + ' ' + e.name; }),
    };
    // The six subscriptions are all tried, even after one has failed, and the least result stands
    // for them: 0, 0 and -1 give -1, which goes back to the steps in main.cpp.
    return std::ranges::min(rets);
}

TOPIC_S panel_mirror_commands() {
    return {
        "The mirror of the home",
        {
            {"mirror devices", "", "those that are shown", "mirror devices", do_devices},
            {"mirror rooms", "", "with their number of members", "mirror rooms", do_rooms},
            {"mirror values", "ID", "its standard DPs", "mirror values a", do_values},
            {"mirror send", "ID CODE VALUE", "set a switch or a number",
             "mirror send a switch_led true", do_send},
            {"mirror time", "ID CODE VALUE...", "the same, and wait for each report",
             "mirror time a level 7", do_time},
            {"mirror hide", "ID...", "take them off the screen", "mirror hide a", do_hide},
            {"mirror restore", "ID...", "bring them back", "mirror restore a", do_restore},
            {"mirror sync", "", "fetch all anew", "mirror sync", do_sync},
        },
    };
}
