#include "tools/cloud/cloud_products.h"

namespace {

constexpr char BOOL[] = R"({"type":"bool"})";
constexpr char PERCENT[] = R"({"type":"value","min":0,"max":100,"scale":0})";
constexpr char PER_MILLE[] = R"({"type":"value","min":0,"max":1000,"scale":0})";
constexpr char TEXT[] = R"({"type":"string","maxlen":255})";
constexpr char LIGHT_MODE[] = R"({"type":"enum","range":["white","colour","scene","music"]})";
constexpr char CURTAIN_CONTROL[] = R"({"type":"enum","range":["open","stop","close"]})";
constexpr char COUNT[] = R"({"type":"value","min":0,"max":1000000,"scale":0})";
constexpr const char* RAW = nullptr;

struct DP_S {
    std::string_view pid;
    int id;
    const char* code;
    const char* mode;
    const char* property;
};
constexpr DP_S DPS[] = {
    {"homelight0000001", 1, "switch", "rw", BOOL},

    {"homeswitch000001", 1, "switch_1", "rw", BOOL},
    {"homeswitch000001", 2, "switch_2", "rw", BOOL},

    {"homeplug00000001", 1, "switch", "rw", BOOL},
    {"homeplug00000001", 9, "countdown", "rw", R"({"type":"value","min":0,"max":43200,"scale":0})"},
    {"homeplug00000001", 17, "kWh", "ro", R"({"type":"value","min":0,"max":2000000000,"scale":3})"},
    {"homeplug00000001", 18, "mA", "ro", R"({"type":"value","min":0,"max":65535,"scale":0})"},
    {"homeplug00000001", 19, "W", "ro", R"({"type":"value","min":0,"max":327670,"scale":1})"},
    {"homeplug00000001", 20, "V", "ro", R"({"type":"value","min":0,"max":5000,"scale":1})"},

    {"homedoor00000001", 1, "open", "ro", BOOL},
    {"homedoor00000001", 2, "battery", "ro", PERCENT},
    {"homedoor00000001", 4, "tamper", "ro", BOOL},

    {"hometemp00000001", 1, "temperature", "ro",
     R"({"type":"value","min":-400,"max":1250,"scale":1})"},
    {"hometemp00000001", 2, "humidity", "ro", R"({"type":"value","min":0,"max":1000,"scale":1})"},
    {"hometemp00000001", 4, "battery", "ro", PERCENT},

    // What a gateway calls any maker's colour lamp.
    {"oe0cpnjg", 1, "switch", "rw", BOOL},
    {"oe0cpnjg", 2, "mode", "rw", LIGHT_MODE},
    {"oe0cpnjg", 3, "brightness", "rw", PER_MILLE},
    {"oe0cpnjg", 4, "temperature", "rw", PER_MILLE},
    {"oe0cpnjg", 5, "colour", "rw", TEXT},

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
    {"homeheat00000001", 4, "mode", "rw", R"({"type":"enum","range":["cool","heat","dry","fan"]})"},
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
};

std::string entry(const DP_S& dp) {
    const std::string type =
        dp.property ? std::string(R"("obj","property":)") + dp.property : R"("raw")";
    return R"({"id":)" + std::to_string(dp.id) + R"(,"code":")" + dp.code + R"(","mode":")" +
           dp.mode + R"(","type":)" + type + '}';
}

}  // namespace

std::string cloud_product_schema(std::string_view pid) {
    std::string schema;
    for (const DP_S& dp : DPS)
        if (dp.pid == pid) schema += (schema.empty() ? '[' : ',') + entry(dp);
    return schema.empty() ? schema : schema + ']';
}
