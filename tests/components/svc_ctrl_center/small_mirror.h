// The real mirror, filled by hand: for tests and benchmarks of what stands on it.
//
// It replaces the roads of commands.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "runtime/json_ptr.h"

// A DP of a product, with its standard code. Rows with one id share the DP.
struct SMALL_DP_S {
    int id;
    std::string code;
    std::string type = "Boolean";  // of the device: "Integer", "String", "Enum", "Raw"
    std::string mode = "rw";
    std::string strategy = "";
    std::string range = R"({"min":10,"max":1000,"scale":1,"step":1,"range":["a","b"]})";
};

void mirror_start(const std::string& dir);

void mirror_product(const std::string& pid, const std::string& category,
                    const std::vector<SMALL_DP_S>& dps, bool with_schema = true);
// "lamp": 1 switch_led, 3 bright_value_v2, 5 colour_data_v2, 6 scene_data_v2, 7 the raw "music",
// 8 "power" that is only read, 9 "blink" that is only written.
void mirror_lamp_product();

// These two tell nobody, like the answer of a sync.
void mirror_device(const std::string& id, const std::string& pid);
void mirror_values(const std::string& id, const std::string& dps);

void mirror_report(const std::string& id, const std::string& dps);  // returns when it is told

// Gets the "dps" of each command.
inline std::function<int(const std::string& dps)> mirror_on_send;
