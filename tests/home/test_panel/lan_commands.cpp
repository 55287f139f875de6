// The service of the LAN's devices.

#include "lan_device/rori_lan_dev.h"
#include "runtime/steps.h"
#include "tests/home/test_panel/panel.h"
#include "tests/home/test_panel/report_count.h"

namespace {

// Never destroyed: the service's threads outlive `main`.
ReportCount& reports = *new ReportCount;

// Counted before it is printed, so that a waiting `lan time` can wake without the printing in its
// result.
void on_report(const std::string& id, const std::string& json) {
    reports.add();
    panel_print("lan report " + id + ' ' + json);
}

void on_answer(const std::string& id, const std::string& json) {
    panel_print("lan answer " + id + ' ' + json);
}

void on_device(const std::string& id, bool online) {
    panel_print("lan device " + id + (online ? " online" : " offline"));
}

// Devices behind a gateway share the lines of direct ones, under GATEWAY/CID: "heard: lan device
// gw1/a online". Those that came online are printed before those that went.
void on_sub_devices(const std::string& gw, const LAN_ID_SET& online, const LAN_ID_SET& offline) {
    for (const std::string& cid : online) on_device(gw + '/' + cid, true);
    for (const std::string& cid : offline) on_device(gw + '/' + cid, false);
}

void on_data(const std::string& json) {
    panel_print("lan data " + json);
}

void do_list(const WORDS&, std::ostream& out) {
    std::vector<std::string> ids;
    panel_check(rori_lan_dev_list_get(ids));
    for (const std::string& id : ids) out << id << '\n';
}

void do_watch(const WORDS& args, std::ostream&) {
    panel_check(rori_lan_watch_dev_dp_set({args.begin(), args.end()}));
}

void do_query(const WORDS& args, std::ostream&) {
    // Without a CID an empty one is passed on, so one row serves both forms of the command.
    panel_check(rori_lan_dev_dp_query(args[0], args.size() > 1 ? args[1] : ""));
}

void do_send(const WORDS& args, std::ostream&) {
    panel_check(rori_lan_dev_dp_send(args[0], args[1]));
}

// Prints the microseconds to the next report.
void do_time(const WORDS& args, std::ostream& out) {
    // `do_send` runs inside `time_us`, after the count has been read, so a report that comes at
    // once isn't missed. A report of any device ends the wait, not just one from args[0]; after 10
    // seconds without one the row fails.
    out << reports.time_us([&] { do_send(args, out); });
}

void do_scene(const WORDS& args, std::ostream&) {
    panel_check(rori_lan_dev_scene_exe(args[0], args[1], args[2]));
}

void do_rule(const WORDS& args, std::ostream&) {
    panel_check(rori_lan_dev_rule_exe(args[0], args[1]));
}

void do_data(const WORDS& args, std::ostream&) {
    panel_check(rori_lan_com_data_send(args[0], args[1]));
}

void do_online(const WORDS& args, std::ostream& out) {
    constexpr const char* STATES[] = {"offline", "online", "unknown"};
    LAN_SUBDEV_STATE_E state;
    panel_check(rori_lan_subdev_online_query(args[0], args[1], state));
    // The query has filled `state`, and `panel_check` has let its result pass. The state picks the
    // name by its number, so STATES must keep this order: 0 offline, 1 online, 2 unknown.
    out << STATES[state];
}

// Only when asked, since it takes the place of the screens' broadcasts.
void do_take_data(const WORDS&, std::ostream&) {
    panel_check(rori_lan_reg_com_data_recv_cb(on_data));
}

}  // namespace

// The hook in main.cpp calls it once the service has started, and prints "services run" only after
// a result of 0, so a test that waits for that line finds these four callbacks in place. `on_data`
// isn't among them; `lan take` adds it.
int panel_lan_listen() {
    const STEP_S steps[] = {
        {"reports: ", [] { return rori_lan_reg_dp_report_cb(on_report); }},
        {"answers: ", [] { return rori_lan_reg_dp_query_rsp_cb(on_answer); }},
        {"devices: ", [] { return rori_lan_reg_dev_online_cb(on_device); }},
        {"sub-devices: ", [] { return rori_lan_reg_subdev_online_cb(on_sub_devices); }},
    };
    return run_steps(steps);
}

TOPIC_S panel_lan_commands() {
    return {
        "The LAN",
        {
            {"lan list", "", "the devices that can be reached", "lan list", do_list},
            {"lan watch", "ID...", "hear these devices' reports", "lan watch a b", do_watch},
            {"lan query", "ID [CID]", "ask for all values", "lan query a", do_query},
            {"lan send", "ID JSON", "give a command", R"(lan send a {"dps":{"1":true}})", do_send},
            {"lan time", "ID JSON", "the same, and wait for a report", "lan time a {}", do_time},
            {"lan scene", "ID GROUP SCENE", "run a group's scene", "lan scene a 7 1", do_scene},
            {"lan rule", "ID RULE", "run a rule's actions", "lan rule a night", do_rule},
            {"lan data", "ID JSON", "send common data", "lan data a {}", do_data},
            {"lan take", "", "print the common data that arrives", "lan take", do_take_data},
            {"lan online", "ID CID", "of a device behind a gateway", "lan online a b", do_online},
        },
    };
}
