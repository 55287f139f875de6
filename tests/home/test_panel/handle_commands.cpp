// Home control: handles of devices, and the log of sensors.
//
// Values are typed and shown as true, 50, 116/924/85 for a colour, scene:3, or as a text.
#include <cstdio>

#include "home_control/dev_dp.h"
#include "svc_ctrl_center/api/sensor_log.h"
#include "tests/home/test_panel/panel.h"

namespace {

// Tries the alternatives one by one; a value that holds none of these five is shown as "?".
std::string shown(const RORI_HOME_CTRL_VALUE& value) {
    if (const auto* on = std::get_if<bool>(&value)) return *on ? "true" : "false";
    if (const auto* number = std::get_if<int32_t>(&value)) return std::to_string(*number);
    if (const auto* text = std::get_if<std::string>(&value)) return *text;
    if (const auto* scene = std::get_if<RORI_HOME_CTRL_SCENE_S>(&value))
        return "scene:" + std::to_string(scene->id);
    if (const auto* c = std::get_if<RORI_HOME_CTRL_COLOUR_S>(&value))
        return std::to_string(c->h) + '/' + std::to_string(c->s) + '/' + std::to_string(c->v);
    return "?";
}

// The order decides the type. The words true and false come first, then scene:3, and the rest is
// scanned for numbers: 116/924/85 gives three and is a colour, 50 gives one, which lands in `c.h`
// and goes out as the value 50. A word such as steady gives none and is sent as an enum's text,
// and so is 12/5, whose two numbers fit neither form.
std::pair<TY_CTRL_PROP_TP, RORI_HOME_CTRL_VALUE> typed(const std::string& word) {
    if (word == "true" || word == "false") return {PROP_BOOL, word == "true"};
    if (RORI_HOME_CTRL_SCENE_S scene; std::sscanf(word.c_str(), "scene:%d", &scene.id) == 1)
        return {RORI_HOME_CTRL_PROP_SCENE, scene};
    RORI_HOME_CTRL_COLOUR_S c;
    const int numbers = std::sscanf(word.c_str(), "%d/%d/%d", &c.h, &c.s, &c.v);
    if (numbers == 3) return {RORI_HOME_CTRL_PROP_COLOUR, c};
    if (numbers == 1) return {PROP_VALUE, c.h};
    return {PROP_ENUM, word};
}

// Rows take the number that `handle open` has printed. It must lie between 1 and INT64_MAX.
RORI_HOME_CTRL_DEV_DES_S handle_of(const std::string& word) {
    return {uint64_t(command_number(word, "HANDLE", 1, INT64_MAX))};
}

void do_open(const WORDS& args, std::ostream& out) {
    // The callbacks may run long after this row has ended, so the ID is copied here, and `print`
    // into each of them; a reference to `args` could outlive the words. A change of a DP then
    // reads "heard: handle a switch_led=true".
    const auto print = [id = args[0]](const std::string& what) {
        panel_print("handle " + id + ' ' + what);
    };
    const auto handle = rori_home_ctrl_dev_open(
        args[0],
        {.report_cb = [=](const auto& dp) { print(dp.dp_code + '=' + shown(dp.value)); },
         .dev_online_cb = [=](const auto& dev) { print(dev.online ? "online" : "offline"); },
         .dps_update_cb = [=] { print("has other DPs"); }});
    if (!handle) command_fail("none");
    out << handle.fd;
}

void do_close(const WORDS& args, std::ostream&) {
    panel_check(rori_home_ctrl_dev_close(handle_of(args[0])));
}

void do_dps(const WORDS& args, std::ostream& out) {
    std::vector<RORI_HOME_CTRL_DP_S> dps;
    panel_check(rori_home_ctrl_dev_get_all_dp(handle_of(args[0]), dps));
    for (const RORI_HOME_CTRL_DP_S& dp : dps) out << dp.dp_code << ' ';
}

void do_get(const WORDS& args, std::ostream& out) {
    RORI_HOME_CTRL_DP_S dp;
    panel_check(rori_home_ctrl_dev_get_dp_value(handle_of(args[0]), args[1], dp));
    out << shown(dp.value);
}

void do_set(const WORDS& args, std::ostream&) {
    // Both halves go on together, since the call wants the type beside the value.
    const auto [type, value] = typed(args[2]);
    panel_check(rori_home_ctrl_dev_set_dp_value(handle_of(args[0]), args[1], type, value));
}

void do_press(const WORDS& args, std::ostream&) {
    // The type says that a press carries no value, so the value itself is left at its default.
    panel_check(
        rori_home_ctrl_dev_set_dp_value(handle_of(args[0]), args[1], TY_CTRL_PROP_NO_VALUE, {}));
}

void do_log(const WORDS& args, std::ostream& out) {
    std::vector<RORI_CTRL_DP_LOG_S> log;
    panel_check(rori_ctrl_get_dp_log(args[0], args[1], log));
    // Logged values have a type of their own and are converted first, so that `shown` prints them
    // just as it does those of a handle.
    for (const RORI_CTRL_DP_LOG_S& one : log)
        out << shown(rori_home_ctrl_value_of(one.value)) << '\n';
}

}  // namespace

TOPIC_S panel_handle_commands() {
    return {
        "Home control",
        {
            {"handle open", "ID", "prints the handle", "handle open a", do_open},
            {"handle close", "HANDLE", "hear no more of it", "handle close 1", do_close},
            {"handle dps", "HANDLE", "the codes of all its DPs", "handle dps 1", do_dps},
            {"handle get", "HANDLE CODE", "read a DP", "handle get 1 switch_led", do_get},
            {"handle set", "HANDLE CODE VALUE", "set one", "handle set 1 switch_led true", do_set},
            {"handle press", "HANDLE KEY", "of a remote", "handle press 1 power", do_press},
            {"sensor log", "ID CODE", "its last values, newest first", "sensor log a pir", do_log},
        },
    };
}
