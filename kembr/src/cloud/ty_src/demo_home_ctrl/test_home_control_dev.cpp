#include "kembr/src/cloud/ty_src/demo_home_ctrl/test_home_control_dev.h"

#include <sstream>

#include "home_control/dev_dp.h"
#include "home_control/dp_print.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"

namespace {

using HANDLE = RORI_HOME_CTRL_DEV_DES_S;

enum VARIATION_E : unsigned {
    PLAIN = 0,
    ONLINE_NAME = 1 << 0,  // it hears of the online state and of DP names
    BRIEF = 1 << 1,
    BRIEF_FIRST = 1 << 2,
    WRITES_FIRST = 1 << 3,
    CUSTOM_NAMES = 1 << 4,  // it hears custom DPs, and lists the DP names
    BUTTONS = 1 << 5,       // it presses all of a scene switch
    LAST_WRITE = 1 << 6,    // whose failure is logged
};

// Codes are separated by blanks.
struct WRITE_S {
    const char* codes;
    TY_CTRL_PROP_TP type;
    RORI_HOME_CTRL_VALUE value = {};
};

WRITE_S on(const char* codes) {
    return {codes, PROP_BOOL, true};
}
WRITE_S off(const char* codes) {
    return {codes, PROP_BOOL, false};
}
WRITE_S number(const char* codes, int32_t value) {
    return {codes, PROP_VALUE, value};
}
WRITE_S choice(const char* codes, std::string value) {
    return {codes, PROP_ENUM, std::move(value)};
}
WRITE_S text(const char* codes, std::string value) {
    return {codes, PROP_STR, std::move(value)};
}

struct ROUTINE_S {
    unsigned variations = PLAIN;
    const char* reads = "";
    std::vector<WRITE_S> writes = {};
    const char* closed_as = "socket";  // in the log
};

// --- the rows

ROUTINE_S test_home_ctrl_light() {
    return {BRIEF_FIRST,
            "switch_led work_mode home_ctrl_light_bright home_ctrl_light_temp "
            "home_ctrl_light_colour home_ctrl_light_scene",
            {on("switch_led"),
             choice("work_mode", "colour"),
             {RORI_HOME_CTRL_LIGHT_BRIGHT, RORI_HOME_CTRL_PROP_INT_SCALE,
              RORI_HOME_CTRL_INT_SCALE_S{10, 1}},
             number(RORI_HOME_CTRL_LIGHT_TEMP, 10),
             {RORI_HOME_CTRL_LIGHT_COLOUR, RORI_HOME_CTRL_PROP_COLOUR,
              RORI_HOME_CTRL_COLOUR_S{116, 924, 85}},
             {RORI_HOME_CTRL_LIGHT_SCENE, RORI_HOME_CTRL_PROP_SCENE, RORI_HOME_CTRL_SCENE_S{}}},
            "light"};
}

ROUTINE_S test_home_ctrl_switch() {
    return {ONLINE_NAME | CUSTOM_NAMES | BRIEF,
            "switch_1 switch_2 switch_3 switch_4 switch_5 switch_6",
            {on("switch_1")}};
}

ROUTINE_S test_home_ctrl_socket() {
    return {PLAIN, RORI_HOME_CTRL_SOCKET_SWITCH, {on(RORI_HOME_CTRL_SOCKET_SWITCH)}};
}

ROUTINE_S test_home_ctrl_ac() {
    return {LAST_WRITE,
            "switch temp_current power_consumption",
            {on("switch"), number("temp_set", 20), choice("mode", "cold"),
             choice("fan_speed_enum", "auto"),
             on("mode_eco heat light lock switch_vertical swing_3d sleep health cleaning"),
             choice("gear_horizontal", "opposite"), number("power_consumption", 1)}};
}

ROUTINE_S test_home_ctrl_curtain() {
    return {PLAIN,
            "control percent_control percent_state work_state",
            {choice("control", "close"), choice("control", "stop"), number("percent_control", 66),
             choice("mode", "night"), choice("control_back_mode", "forward"), off("auto_power"),
             choice("countdown_set", "2h")},
            "curtain"};
}

ROUTINE_S test_home_ctrl_fresh_air() {
    return {WRITES_FIRST,
            "switch mode pm25 uv_light anion eco2 tvoc humidity_indoor temp_indoor uv_life "
            "filter_life fan_speed_enum filter_reset child_lock factory_reset countdown_set "
            "countdown_left fault hcho_sensor_value pm10 humidity_outdoor temp_outdoor air_quality "
            "air_volume loop_mode supply_fan_speed exhaust_fan_speed supply_temp exhaust_temp "
            "supply_air_vol exhaust_air_vol fresh_air_valve air_exhaust_fan primary_filter_life "
            "primary_filter_reset medium_filter_life medium_filter_reset high_filter_life "
            "high_filter_reset sterilize bypass_function heat pm25_set eco2_set temp_set "
            "humidity_set tvoc_set air_conditioning backlight purify_mode purification "
            "dehumidifier defrost pm10_set",
            {on("switch"), choice("mode", "auto"), number("air_volume", 500),
             choice("loop_mode", "auto"), choice("supply_fan_speed exhaust_fan_speed", "off"),
             on("fresh_air_valve air_exhaust_fan primary_filter_reset medium_filter_reset "
                "high_filter_reset sterilize bypass_function heat"),
             number("pm25_set eco2_set", 500), number("temp_set", 0), number("humidity_set", 50),
             number("tvoc_set", 500), on("air_conditioning"), number("backlight", 50),
             choice("purify_mode", "high"), on("purification dehumidifier defrost"),
             choice("countdown_set", "cancel"), on("factory_reset child_lock filter_reset"),
             choice("fan_speed_enum", "low"), on("anion uv_light"), number("pm10_set", 499)}};
}

ROUTINE_S test_home_ctrl_temp_ctrl() {
    return {WRITES_FIRST,
            "switch mode eco anion light sound factory_reset window_check sleep frost valve_check "
            "switch_vertical switch_horizontal fan_horizontal fan_vertical temp_set upper_temp "
            "lower_temp temp_set_f upper_temp_f lower_temp_f capacity_set temp_correction level "
            "work_days holiday_temp_set holiday_temp_set_f holiday_days_set holiday_set child_lock "
            "countdown sensor_choose backlight backlight_enum temp_unit_convert loop_mode "
            "fan_speed_enum work_state work_power temp_current window_state temp_current_f "
            "valve_state countdown_left battery_percentage humidity",
            {on("switch"),
             choice("mode", "cold"),
             on("eco anion light sound factory_reset window_check sleep frost valve_check "
                "switch_vertical switch_horizontal"),
             choice("fan_horizontal fan_vertical", "30"),
             number("temp_set", 22),
             number("upper_temp", 30),
             number("lower_temp", 10),
             number("temp_set_f", 68),
             number("upper_temp_f", 87),
             number("lower_temp_f", 51),
             choice("capacity_set", "2000W"),
             number("temp_correction", 0),
             choice("level", "low"),
             choice("work_days", "5_2"),
             number("holiday_temp_set", 20),
             number("holiday_temp_set_f", 68),
             number("holiday_days_set", 49),
             text("holiday_set", "holiday_set"),
             on("child_lock"),
             choice("countdown", "cancel"),
             choice("sensor_choose", "in"),
             number("backlight", 50),
             choice("backlight_enum", "closed"),
             choice("temp_unit_convert", "c"),
             choice("loop_mode", "auto"),
             choice("fan_speed_enum", "low")}};
}

ROUTINE_S test_home_ctrl_air_purifier() {
    return {WRITES_FIRST,
            "switch mode speed fan_speed_enum anion lock light uv wet filter_reset countdown_set "
            "filter pm25 temp humidity tvoc eco2 filter_days total_time total_pm countdown_left "
            "air_quality",
            {on("switch"), choice("mode", "auto"), choice("speed", "2"),
             choice("fan_speed_enum", "sleep"), on("anion"), off("lock light uv wet filter_reset"),
             choice("countdown_set", "1h")}};
}

ROUTINE_S test_home_ctrl_airer() {
    return {WRITES_FIRST,
            "switch control light disinfection wind_dry hot_dry disinfection_set hot_dry_set "
            "anion_set wind_dry_set anion position disinfect_left wind_left hot_left anion_left "
            "work_state",
            {off("switch"), choice("control", "down"), off("light disinfection wind_dry hot_dry"),
             choice("disinfection_set hot_dry_set anion_set wind_dry_set", "2h"), off("anion"),
             number("position", 60)}};
}

ROUTINE_S test_home_ctrl_sockets() {
    return {
        WRITES_FIRST,
        "switch switch_1 switch_2 switch_3 switch_4 switch_5 switch_6 "
        "countdown_1 countdown_2 countdown_3 countdown_4 countdown_5 countdown_6 "
        "switch_usb1 switch_usb2 switch_usb3 switch_usb4 switch_usb5 switch_usb6 "
        "countdown_usb1 countdown_usb2 countdown_usb3 countdown_usb4 countdown_usb5 "
        "countdown_usb6 child_lock relay_status light_mode switch_backlight cur_current "
        "cur_power cur_voltage",
        {off("switch switch_1 switch_2 switch_3 switch_4 switch_5 switch_6"),
         number("countdown_1 countdown_2 countdown_3 countdown_4 countdown_5 countdown_6", 43200),
         on("switch_usb1 switch_usb2 switch_usb3 switch_usb4 switch_usb5 switch_usb6"),
         number("countdown_usb1 countdown_usb2 countdown_usb3 countdown_usb4 countdown_usb5 "
                "countdown_usb6",
                43200),
         on("child_lock"), choice("relay_status", "power_on"), choice("light_mode", "none"),
         on("switch_backlight")}};
}

ROUTINE_S test_home_ctrl_sensor() {
    return {};
}

ROUTINE_S test_home_ctrl_gas_alarm_sensor() {
    return {PLAIN,
            "",
            {on("muffling"), choice("alarm_ringtone", "1"), number("alarm_time", 30),
             on("self_checking"), choice("alarm_volume", "low"), on("alarm_switch")}};
}

ROUTINE_S test_home_ctrl_sos_sensor() {
    return {PLAIN, "", {off("sos_state")}};
}

ROUTINE_S test_home_control_sofa() {
    return {ONLINE_NAME | BRIEF,
            "switch stop child_lock lie_low head_run whole_run mode",
            {on("switch stop child_lock lie_low"), number("head_run whole_run", 10),
             choice("mode", "reading")}};
}

ROUTINE_S test_home_ctrl_scene_switch() {
    return {ONLINE_NAME | BRIEF | BUTTONS};
}

ROUTINE_S test_home_ctrl_ir_fan() {
    return {ONLINE_NAME | BRIEF, "power mode swing", {{"power mode swing", TY_CTRL_PROP_NO_VALUE}}};
}

ROUTINE_S fanner() {
    return {ONLINE_NAME | BRIEF,
            "switch mode fan_speed_percent switch_vertical switch_horizontal fan_vertical "
            "fan_horizontal fan_direction anion humidifier oxygen fan_cool fan_beep light "
            "bright_value temp_value work_mode temp fan_speed countdown countdown_set",
            {on("switch"), choice("mode", "sleep"), number("fan_speed_percent", 80),
             on("switch_vertical switch_horizontal"), choice("fan_vertical fan_horizontal", "30"),
             choice("fan_direction", "forward"),
             on("anion humidifier oxygen fan_cool fan_beep child_lock light"),
             number("bright_value temp_value", 1), choice("work_mode", "white"), number("temp", 50),
             choice("countdown_set", "1h")}};
}

ROUTINE_S tv() {
    return {ONLINE_NAME | BRIEF,
            "back channel channel_change channel_name direction_control enter exit input mute "
            "sleep switch tv_home tv_menu switch video_control volume_set",
            {on("back"),
             number("channel", 10),
             text("channel_name", "test1"),
             choice("direction_control", "up"),
             on("enter"),
             {"exit", PROP_BOOL, 10},
             choice("input", "hdmi1"),
             on("mute sleep switch tv_home tv_menu"),
             choice("video_control", "play"),
             number("volume_set", 80)}};
}

constexpr struct {
    std::string_view category;
    ROUTINE_S (*routine)();
} CATEGORIES[] = {
    {"dj", test_home_ctrl_light},
    {"kg", test_home_ctrl_switch},
    {"cz", test_home_ctrl_socket},
    {"kt", test_home_ctrl_ac},
    {"cl", test_home_ctrl_curtain},
    {"xfj", test_home_ctrl_fresh_air},
    {"wk", test_home_ctrl_temp_ctrl},
    {"kj", test_home_ctrl_air_purifier},
    {"lyj", test_home_ctrl_airer},
    {"pc", test_home_ctrl_sockets},
    {"pir", test_home_ctrl_sensor},
    {"mcs", test_home_ctrl_sensor},
    {"sj", test_home_ctrl_sensor},
    {"wsdcg", test_home_ctrl_sensor},
    {"rqbj", test_home_ctrl_gas_alarm_sensor},
    {"sos", test_home_ctrl_sos_sensor},
    {"sf", test_home_control_sofa},
    {"cjkg", test_home_ctrl_scene_switch},
    {"ir_fan", test_home_ctrl_ir_fan},
};

// --- the routine

void log_rule(const RORI_HOME_CTRL_SCENE_SWITCH_ITEM_S& rule) {
    PR_DEBUG("scene_switch std_code:%s, rule_name:%s", uni_printable(rule.std_code).c_str(),
             uni_printable(rule.rule_name).c_str());
}

RORI_HOME_CTRL_DEV_CBS_S callbacks_for(unsigned variations) {
    RORI_HOME_CTRL_DEV_CBS_S cbs;
    cbs.report_cb = [](const RORI_HOME_CTRL_DP_S& dp) {
        PR_DEBUG("report");
        rori_home_ctrl_dev_print_dp(dp);
    };
    if (variations & ONLINE_NAME) {
        cbs.dev_online_cb = [](const TY_CTRL_ONLINE_EVENT_S& event) {
            PR_DEBUG("dev_id:%s, online_stat:%d", uni_printable(event.dev_id).c_str(),
                     event.online);
        };
        cbs.dp_name_update_cb = [](const TY_CTRL_DP_NAME_EVENT_S& event) {
            PR_DEBUG("dev_id:%s, dp_code:%s, dp_name:%s", uni_printable(event.dev_id).c_str(),
                     uni_printable(event.std_code).c_str(), uni_printable(event.name).c_str());
        };
    }
    if (variations & CUSTOM_NAMES)
        cbs.report_custom_cb = [](const RORI_HOME_CTRL_CUSTOM_DP_S& dp) {
            PR_DEBUG("custom_dp report");
            rori_home_ctrl_dev_print_custom_dp(dp);
        };
    if (variations & BUTTONS)
        cbs.rule_info_notify_cb = [](const RORI_HOME_CTRL_SCENE_SWITCH_INFO_S& info) {
            for (const auto& rule : info.items) log_rule(rule);
        };
    return cbs;
}

void log_brief(HANDLE handle) {
    RORI_HOME_CTRL_DEV_BRIEF_S brief;
    if (const int ret = rori_home_ctrl_get_dev_brief(handle, brief))
        PR_ERR("rori_home_ctrl_get_dev_brief err:%d", ret);
    else
        PR_DEBUG("dev_id:%s, dev_name:%s, category:%s, online:%d",
                 uni_printable(brief.dev_id).c_str(), uni_printable(brief.dev_name).c_str(),
                 uni_printable(brief.category).c_str(), brief.online);
}

bool log_dp_names(HANDLE handle) {
    std::vector<RORI_HOME_CTRL_DP_NAME_S> names;
    const int ret = rori_home_ctrl_get_dp_name_list(handle, names);
    if (ret != OPRT_OK) PR_ERR("rori_home_ctrl_get_dp_name_list err:%d", ret);
    for (const auto& dp : names)
        PR_DEBUG("dp std_code : %s --> dp_name : %s", uni_printable(dp.dp_code).c_str(),
                 uni_printable(dp.dp_name).c_str());
    return ret == OPRT_OK;
}

void read_all(HANDLE handle, const char* codes) {
    std::istringstream words(codes);
    for (std::string code; words >> code;)
        if (RORI_HOME_CTRL_DP_S dp; rori_home_ctrl_dev_get_dp_value(handle, code, dp) == OPRT_OK)
            rori_home_ctrl_dev_print_dp(dp);
}

// The last one's result. Most devices lack some of their category's DPs.
int write_all(HANDLE handle, std::span<const WRITE_S> writes) {
    int ret = OPRT_OK;
    for (const WRITE_S& write : writes) {
        std::istringstream words(write.codes);
        for (std::string code; words >> code;)
            ret = rori_home_ctrl_dev_set_dp_value(handle, code, write.type, write.value);
    }
    return ret;
}

// Home control logs what fails.
void press_buttons(HANDLE handle, std::span<const RORI_HOME_CTRL_DP_S> dps) {
    RORI_HOME_CTRL_SCENE_SWITCH_INFO_S info;
    (void)rori_home_ctrl_dev_get_scene_switch_info(handle, info);
    for (size_t i = 0; i < dps.size(); ++i) {
        const std::string& code = dps[i].dp_code;
        PR_DEBUG("dp_sets[%d] coed is:%s", int(i), uni_printable(code).c_str());
        if (code.find("scene_") != code.npos) {
            (void)rori_home_ctrl_dev_set_dp_value(handle, code, PROP_ENUM, std::string("scene"));
            for (const auto& rule : info.items)
                if (rule.std_code == code) log_rule(rule);
        } else if (code.find("switch_") != code.npos) {
            (void)rori_home_ctrl_dev_set_dp_value(handle, code, PROP_BOOL, false);
        }
    }
}

void try_device(HANDLE handle, const std::string& shown_id, const ROUTINE_S& routine) {
    const auto has = [&](VARIATION_E variation) { return (routine.variations & variation) != 0; };
    if (has(BRIEF_FIRST)) log_brief(handle);
    std::vector<RORI_HOME_CTRL_DP_S> dps;
    if (const int ret = rori_home_ctrl_dev_get_all_dp(handle, dps)) {
        PR_ERR("rori_home_ctrl_dev_get_all_dp err:%d", ret);
        return;
    }
    PR_DEBUG("dev_id:%s, support %d dps:", shown_id.c_str(), int(dps.size()));
    for (const RORI_HOME_CTRL_DP_S& dp : dps) rori_home_ctrl_dev_print_dp(dp);
    if (has(CUSTOM_NAMES) && !log_dp_names(handle)) return;
    if (has(BRIEF)) log_brief(handle);
    if (has(BUTTONS)) press_buttons(handle, dps);

    if (!has(WRITES_FIRST)) read_all(handle, routine.reads);
    const int ret = write_all(handle, routine.writes);
    if (has(WRITES_FIRST)) read_all(handle, routine.reads);
    if (ret != OPRT_OK && has(LAST_WRITE))
        PR_ERR("rori_home_ctrl_dev_set_dp_value err:%d, dev_id:%s", ret, shown_id.c_str());
}

void run(const std::string& dev_id, const ROUTINE_S& routine) {
    const std::string shown_id = uni_printable(dev_id);
    const HANDLE handle = rori_home_ctrl_dev_open(dev_id, callbacks_for(routine.variations));
    try_device(handle, shown_id, routine);
    if (const int ret = handle ? rori_home_ctrl_dev_close(handle) : OPRT_OK)
        PR_ERR("rori_home_ctrl_%s_close err:%d, dev_id:%s", routine.closed_as, ret,
               shown_id.c_str());
}

}  // namespace

void test_home_control_dev_list_run(std::span<const RORI_DEV_BRIEF_INFO_S> dev_list) {
    for (const RORI_DEV_BRIEF_INFO_S& dev : dev_list) {
        PR_DEBUG("name %s, id %s category %s", uni_printable(dev.name).c_str(),
                 uni_printable(dev.dev_id).c_str(), uni_printable(dev.category).c_str());
        PR_DEBUG("icon %s", dev.icon_path.c_str());
    }
    for (const RORI_DEV_BRIEF_INFO_S& dev : dev_list) test_home_control_dev_run(dev);
}

void test_home_control_dev_run(const RORI_DEV_BRIEF_INFO_S& dev) {
    if (!dev.online) return;
    PR_DEBUG("test device name:%s, category:%s, id:%s, online:%d", uni_printable(dev.name).c_str(),
             uni_printable(dev.category).c_str(), uni_printable(dev.dev_id).c_str(), dev.online);
    for (const auto& row : CATEGORIES)
        if (row.category == dev.category) run(dev.dev_id, row.routine());
}

void test_home_control_fanner(const std::string& dev_id) {
    run(dev_id, fanner());
}

void test_home_control_tv(const std::string& dev_id) {
    run(dev_id, tv());
}
