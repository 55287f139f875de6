/*
 * Answers what a product can do and how a wall panel shows it, by turning two constant tables into
 * JSON text. DPS has a row for each data point and yields the schema; SCREENS has a row for each
 * product and yields the panel's description. They are joined by the product id alone, and a check
 * at compile time makes sure that a product in the first is also in the second. Nothing is changed
 * at run time, so the functions can be called in any order.
 */
#include "tools/cloud/cloud_products.h"

#include <algorithm>

namespace {

// These texts are pasted into the schema without escaping, so each must be valid JSON by itself.
constexpr char BOOL[] = R"({"type":"bool"})";
constexpr char PERCENT[] = R"({"type":"value","min":0,"max":100,"scale":0})";
// 105: not read yet.
constexpr char BATTERY[] = R"({"type":"value","min":0,"max":105,"scale":0})";
constexpr char COUNTDOWN[] = R"({"type":"value","min":0,"max":43200,"scale":0})";
constexpr char PER_MILLE[] = R"({"type":"value","min":0,"max":1000,"scale":0})";
constexpr char TEXT[] = R"({"type":"string","maxlen":255})";
constexpr char LIGHT_MODE[] = R"({"type":"enum","range":["white","colour","scene","music"]})";
constexpr char CURTAIN_CONTROL[] = R"({"type":"enum","range":["open","stop","close"]})";
// With a single value, a second press looks just like the first; entry() marks such data points
// for that reason. It knows PUSH and PRESS by their address, so a row must use the constant: the
// same text written out in the row would not be marked.
constexpr char PUSH[] = R"({"type":"enum","range":["press"]})";
constexpr char PRESS[] = R"({"type":"enum","range":["single_click","double_click","long_press"]})";
constexpr char COUNT[] = R"({"type":"value","min":0,"max":1000000,"scale":0})";
// Null stands for "no property": entry() then writes the type "raw" instead of "obj".
constexpr const char* RAW = nullptr;

// One data point of one product. Rows are filled by position, and `code` and `mode` go into the
// JSON as they are, so they must need no escaping.
struct DP_S {
    std::string_view pid;
    int id;
    // The name in the schema only. Panels get the name from SCREENS, which may differ: data point
    // 1 of homelight0000001 is "switch" here and "switch_led" there.
    const char* code;
    const char* mode;
    const char* property;
};
// The schema lists data points in the order of these rows. A product's rows need not stand
// together, as the whole table is searched. A new product needs a row in SCREENS too, or the build
// fails.
constexpr DP_S DPS[] = {
    {"homepanel0000001", 1, "switch", "rw", BOOL},
    {"homepanel0000001", 2, "value", "rw", PER_MILLE},
    {"homepanel0000001", 185, "picture", "ro", RAW},
    {"homepanel0000001", 202, "ir_study_code", "rw", RAW},
    {"homepanel0000001", 207, "clock", "rw", BOOL},

    {"homelight0000001", 1, "switch", "rw", BOOL},
    {"homelight0000001", 7, "countdown", "rw", COUNTDOWN},

    {"homeswitch000001", 1, "switch_1", "rw", BOOL},
    {"homeswitch000001", 2, "switch_2", "rw", BOOL},
    {"homeswitch000001", 7, "countdown_1", "rw", COUNTDOWN},
    {"homeswitch000001", 8, "countdown_2", "rw", COUNTDOWN},

    {"homeplug00000001", 1, "switch", "rw", BOOL},
    {"homeplug00000001", 9, "countdown", "rw", COUNTDOWN},
    {"homeplug00000001", 17, "kWh", "ro", R"({"type":"value","min":0,"max":2000000000,"scale":3})"},
    {"homeplug00000001", 18, "mA", "ro", R"({"type":"value","min":0,"max":65535,"scale":0})"},
    {"homeplug00000001", 19, "W", "ro", R"({"type":"value","min":0,"max":327670,"scale":1})"},
    {"homeplug00000001", 20, "V", "ro", R"({"type":"value","min":0,"max":5000,"scale":1})"},

    {"homedoor00000001", 1, "open", "ro", BOOL},
    {"homedoor00000001", 2, "battery", "ro", BATTERY},
    {"homedoor00000001", 4, "tamper", "ro", BOOL},

    {"homemotion000001", 1, "motion", "ro", R"({"type":"enum","range":["pir","none"]})"},
    {"homemotion000001", 4, "battery", "ro", BATTERY},
    {"homemotion000001", 5, "tamper", "ro", BOOL},

    {"homesmoke0000001", 1, "smoke", "ro", R"({"type":"enum","range":["alarm","normal"]})"},
    {"homesmoke0000001", 4, "tamper", "ro", BOOL},
    {"homesmoke0000001", 15, "battery", "ro", BATTERY},

    {"homevalve0000001", 1, "switch", "rw", BOOL},
    {"homevalve0000001", 7, "battery", "ro", BATTERY},

    {"homegarage000001", 1, "switch", "rw", BOOL},
    {"homegarage000001", 3, "contact", "ro", BOOL},

    {"homedimm20000001", 1, "switch_1", "rw", BOOL},
    {"homedimm20000001", 2, "brightness_1", "rw", PER_MILLE},
    {"homedimm20000001", 7, "switch_2", "rw", BOOL},
    {"homedimm20000001", 8, "brightness_2", "rw", PER_MILLE},

    {"homebutton000001", 1, "button_1", "ro", PRESS},
    {"homebutton000001", 2, "button_2", "ro", PRESS},
    {"homebutton000001", 10, "battery", "ro", BATTERY},

    {"homescenes000001", 1, "button_1", "ro", PRESS},
    {"homescenes000001", 2, "button_2", "ro", PRESS},

    {"homekeypad000001", 29, "emergency", "ro", R"({"type":"enum","range":["sos"]})"},

    {"homefob000000001", 1, "button", "ro", PRESS},

    {"hometemp00000001", 1, "temperature", "ro",
     R"({"type":"value","min":-400,"max":1250,"scale":1})"},
    {"hometemp00000001", 2, "humidity", "ro", R"({"type":"value","min":0,"max":1000,"scale":1})"},
    {"hometemp00000001", 4, "battery", "ro", BATTERY},

    {"rocker01", 32, "off", "ro", PUSH},
    {"rocker01", 33, "on", "ro", PUSH},

    // What a gateway calls any maker's colour lamp.
    {"oe0cpnjg", 1, "switch", "rw", BOOL},
    {"oe0cpnjg", 2, "mode", "rw", LIGHT_MODE},
    {"oe0cpnjg", 3, "brightness", "rw", PER_MILLE},
    {"oe0cpnjg", 4, "temperature", "rw", PER_MILLE},
    {"oe0cpnjg", 5, "colour", "rw", TEXT},

    // ... and any maker's relay.
    {"dkkymuf0", 1, "switch", "rw", BOOL},

    {"homesiren0000001", 13, "alarm", "rw", BOOL},
    {"homesiren0000001", 20, "tamper", "ro", BOOL},

    {"homedps000000001", 1, "switch", "rw", BOOL},
    {"homedps000000001", 2, "value", "rw", R"({"type":"value","min":-1000,"max":1000,"scale":0})"},
    {"homedps000000001", 3, "text", "rw", TEXT},
    {"homedps000000001", 4, "speed", "rw", R"({"type":"enum","range":["low","middle","high"]})"},
    {"homedps000000001", 5, "flags", "rw", R"({"type":"bitmap","maxlen":8})"},
    {"homedps000000001", 6, "bytes", "rw", RAW},

    {"homebulb00000001", 1, "switch", "rw", BOOL},
    {"homebulb00000001", 2, "mode", "rw", LIGHT_MODE},
    {"homebulb00000001", 3, "brightness", "rw", PER_MILLE},
    {"homebulb00000001", 4, "temperature", "rw", PER_MILLE},
    {"homebulb00000001", 5, "colour", "rw", TEXT},
    {"homebulb00000001", 6, "scene", "rw", TEXT},
    {"homebulb00000001", 7, "countdown", "rw", COUNTDOWN},

    {"homeblind0000001", 1, "control_1", "rw", CURTAIN_CONTROL},
    {"homeblind0000001", 2, "percent_1", "rw", PERCENT},
    {"homeblind0000001", 4, "control_2", "rw", CURTAIN_CONTROL},
    {"homeblind0000001", 5, "percent_2", "rw", PERCENT},

    {"homemist00000001", 1, "switch", "rw", BOOL},
    {"homemist00000001", 2, "level", "rw", PER_MILLE},
    {"homemist00000001", 3, "mode", "rw", R"({"type":"enum","range":["steady","pulse"]})"},
    {"homemist00000001", 4, "humidity", "ro", PERCENT},

    {"homeheat00000001", 1, "switch", "rw", BOOL},
    {"homeheat00000001", 2, "setpoint", "rw", R"({"type":"value","min":5,"max":35,"scale":0})"},
    {"homeheat00000001", 4, "mode", "rw", R"({"type":"enum","range":["cold","hot","dry","wind"]})"},
    {"homeheat00000001", 57, "fan", "rw",
     R"({"type":"enum","range":["low","middle","high","auto"]})"},

    {"homelock00000001", 1, "key_uses", "ro", COUNT},
    {"homelock00000001", 21, "open", "rw", BOOL},
    {"homelock00000001", 24, "password", "rw", RAW},

    {"homeauth00000001", 1, "key_uses", "ro", COUNT},
    {"homeauth00000001", 21, "open", "rw", BOOL},
    {"homeauth00000001", 24, "password", "rw", RAW},

    {"homefinger000001", 1, "key_uses", "ro", COUNT},
    {"homefinger000001", 44, "finger", "rw", RAW},

    {"homemcu000000001", 1, "switch", "rw", BOOL},
    {"homemcu000000001", 2, "value", "rw", COUNT},
    {"homemcu000000001", 6, "bytes", "rw", RAW},

    {"homebridge000001", 1, "ready", "ro", BOOL},
    {"homechild0000001", 1, "switch", "rw", BOOL},

    {"homeblaster00001", 201, "control", "wr", R"({"type":"string","maxlen":3072})"},
    {"homeblaster00001", 202, "learned", "ro", RAW},
    {"homeremote000001", 201, "control", "wr", R"({"type":"string","maxlen":3072})"},
    {"homeair000000001", 101, "switch", "rw", BOOL},
    {"homeair000000001", 102, "mode", "rw", R"({"type":"enum","range":["0","1","2","3","4"]})"},
    {"homeair000000001", 103, "setpoint", "rw", R"({"type":"value","min":16,"max":30,"scale":0})"},
    {"homeair000000001", 104, "fan", "rw", R"({"type":"enum","range":["0","1","2","3"]})"},
    {"homeair000000001", 105, "swing", "rw", BOOL},
};

// What each is to a wall panel; without a category, nothing.
struct SCREEN_S {
    // The only field without a default. A row with nothing else satisfies the check below, yet
    // gives the panels nothing to show.
    std::string_view pid;
    const char* category = nullptr;
    // Members of a JSON object without the braces, from data point id to the panel's name for it.
    // It must not be null in a row with a category, because it is appended to a string; "" gives
    // an empty object.
    const char* codes = nullptr;
    // Data point ids separated by commas: "1,2" becomes "switchDp":[1,2]. Null leaves that member
    // out.
    const char* switches = nullptr;
    // Written in the same way as `codes`, but always present in the answer, as an empty object by
    // default.
    const char* strategies = "";
};
// Where a row has two raw strings with no comma between them, the compiler joins them into one
// field; the comma at the end of the first belongs to the JSON. homelamp00000001 has a row here
// but none in DPS, so it has a screen and an empty schema.
constexpr SCREEN_S SCREENS[] = {
    {"homepanel0000001", "dgnzk", ""},
    {"homelight0000001", "dj", R"("1":"switch_led")", "1"},
    {"homelamp00000001", "dj", R"("1":"switch_led","2":"bright_value")", "1"},
    {"homeswitch000001", "kg", R"("1":"switch_1","2":"switch_2")", "1,2"},
    {"homeplug00000001", "cz",
     R"("1":"switch_1","9":"countdown_1","17":"add_ele","18":"cur_current","19":"cur_power",)"
     R"("20":"cur_voltage")",
     "1"},
    {"homedoor00000001", "mcs",
     R"("1":"doorcontact_state","2":"battery_percentage","4":"temper_alarm")"},
    {"homemotion000001", "pir", R"("1":"pir","4":"battery_percentage","5":"temper_alarm")"},
    {"homesmoke0000001", "ywbj",
     R"("1":"smoke_sensor_status","4":"temper_alarm","15":"battery_percentage")"},
    {"homedimm20000001", "tgkg",
     R"("1":"switch_led_1","2":"bright_value_1","7":"switch_led_2","8":"bright_value_2")", "1,7"},
    {"hometemp00000001", "wsdcg",
     R"("1":"va_temperature","2":"va_humidity","4":"battery_percentage")"},
    {"oe0cpnjg", "dj",
     R"("1":"switch_led","2":"work_mode","3":"bright_value_v2","4":"temp_value_v2",)"
     R"("5":"colour_data_v2")",
     "1", R"("5":"dj_v2_color_alg")"},
    {"homebulb00000001", "dj",
     R"("1":"switch_led","2":"work_mode","3":"bright_value_v2","4":"temp_value_v2",)"
     R"("5":"colour_data_v2","6":"scene_data_v2")",
     "1", R"("5":"dj_v2_color_alg","6":"dj_v2_scene_alg")"},
    {"dkkymuf0", "kg", R"("1":"switch_1")", "1"},
    {"homesiren0000001", "sgbj", R"("13":"alarm_switch","20":"temper_alarm")"},
    {"homedps000000001", "kg",
     R"("1":"switch_1","2":"value","3":"text","4":"speed","5":"flags","6":"bytes")", "1"},
    {"homeblind0000001", "cl",
     R"("1":"control","2":"percent_control","4":"control_2","5":"percent_control_2")"},
    {"homemist00000001", "jsq", R"("1":"switch","2":"level","3":"mode","4":"humidity_current")",
     "1"},
    {"homeheat00000001", "wk", R"("1":"switch","2":"temp_set","4":"mode","57":"level")", "1"},
    {"homelock00000001", "ms", R"("1":"key_uses","21":"open")"},
    {"homeauth00000001", "ms", R"("1":"key_uses","21":"open")"},
    {"homefinger000001", "ms", R"("1":"key_uses")"},
    {"homemcu000000001", "kg", R"("1":"switch_1","2":"value","6":"bytes")", "1"},
    {"homeblaster00001", "wnykq", ""},
    {"homebridge000001", "other", R"("1":"ready")"},
    {"homechild0000001", "kg", R"("1":"switch_1")", "1"},
    {"homevalve0000001"},
    {"homegarage000001"},
    {"homebutton000001"},
    {"homescenes000001"},
    {"homekeypad000001"},
    {"homefob000000001"},
    {"rocker01"},
    {"homeremote000001"},
    {"homeair000000001"},
};

// Exactly one: with none the panels would miss the product, and with two the lookup would stop at
// the first that has a category.
constexpr bool has_screen(const DP_S& dp) {
    return std::ranges::count(SCREENS, dp.pid, &SCREEN_S::pid) == 1;
}
// Works in one direction only: it starts from the data points, so a product that stands in SCREENS
// alone is not looked at.
static_assert(std::ranges::all_of(DPS, has_screen),
              "a product has no row in SCREENS, so no panel would list it, or it has two");

// Data point 1 of homelight0000001 becomes
// {"id":1,"code":"switch","mode":"rw","type":"obj","property":{"type":"bool"}}.
std::string entry(const DP_S& dp) {
    // Holds the value of "type" and, for "obj", the whole "property" member after it, so that both
    // cases fit the same place in the text below.
    const std::string type =
        dp.property ? std::string(R"("obj","property":)") + dp.property : R"("raw")";
    // Each press counts, also when it is the same as the one before.
    const bool is_press = dp.property == PUSH || dp.property == PRESS;
    // Both endings bring the closing brace, so a member added later has to go before them.
    return R"({"id":)" + std::to_string(dp.id) + R"(,"code":")" + dp.code + R"(","mode":")" +
           dp.mode + R"(","type":)" + type + (is_press ? R"(,"trigger":"direct"})" : "}");
}

}  // namespace

// The set folds the rows of a product into one id: the five of homepanel0000001 give one entry.
// Products that stand only in SCREENS are not included.
std::set<std::string> cloud_built_in_products() {
    std::set<std::string> pids;
    for (const DP_S& dp : DPS) pids.emplace(dp.pid);
    return pids;
}

std::string cloud_product_schema(std::string_view pid) {
    std::string schema;
    // The first match opens the array and later ones add a comma, so no separate count is needed.
    for (const DP_S& dp : DPS)
        if (dp.pid == pid) schema += (schema.empty() ? '[' : ',') + entry(dp);
    // Without a match the closing bracket is left off too, so an unknown product gives "" and not
    // an empty array.
    return schema.empty() ? schema : schema + ']';
}

// homelight0000001 gives
// {"category":"dj","codes":{"1":"switch_led"},"strategies":{},"switchDp":[1]}.
std::string cloud_product_screen(std::string_view pid) {
    for (const SCREEN_S& row : SCREENS) {
        if (row.pid != pid || !row.category) continue;
        // Brings its own leading comma, so leaving it out leaves no stray one behind.
        const std::string switches =
            row.switches ? std::string(R"(,"switchDp":[)") + row.switches + ']' : "";
        // Starts with a std::string because two plain literals or pointers cannot be joined with a
        // plus.
        return std::string(R"({"category":")") + row.category + R"(","codes":{)" + row.codes +
               R"(},"strategies":{)" + row.strategies + '}' + switches + '}';
    }
    // Reached for an unknown product as well as for one whose row has no category; the caller
    // cannot tell them apart.
    return "";
}
