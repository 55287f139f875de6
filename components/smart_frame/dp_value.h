// The value of one DP between its forms: JSON of a command, value record, model
// and JSON of a report. The only place that knows the property types apart.
//
// Pure functions. Those that touch a DP's `prop` or `set_prop` are called with
// the device's mutex held.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "smart_frame/dp_model.h"

constexpr int DP_ENUM_RANGE = -3588;

// A member name of "dps" as a DP id: decimal, 1 to 255. Anything else gives 0.
uint8_t dp_id_parse(std::string_view name);

// Whether the JSON value is of the DP's kind: true or false, a number, a text,
// an object, an array. Only such a value can equal the current one.
bool dp_json_fits(DP_PROP_TP_E type, const cJSON* json);

// A command's value. A bool is 1 for `true` and 0 for all else. Limits are not
// checked. -2: not a value for this DP, which the command then leaves out. A
// struct or an array fails with the codec's code, which ends the command.
int dp_value_from_json(const DP_SCHEMA_S& dp, const cJSON* json, OBJ_DP_S& out);

// Whether a device may report this value. -2: against the schema.
int dp_value_check(const DP_SCHEMA_S& dp, const OBJ_DP_S& value);

bool dp_value_equal(const DP_PROP_S& prop, const OBJ_DP_S& value);
bool dp_value_equal(const DP_PROP_S& a, const DP_PROP_S& b);
void dp_value_store(const OBJ_DP_S& value, DP_PROP_S& prop);
// Sets `dpid`, `type` and `value` of the record.
void dp_value_load(const DP_CNTL_S& dp, const DP_PROP_S& prop, OBJ_DP_S& out);

// Append a member of "dps", such as "17":120, without comma. Reports print a
// bitmap as a signed number, syncs and answers to queries as an unsigned one.
// On a failure nothing is appended: -3588 for an enum index without a name, -1
// for a struct or an array that the codec refuses.
enum DP_PRINT_E { DP_PRINT_REPORT, DP_PRINT_SYNC };
int dp_print_member(const DP_SCHEMA_S& dp, const OBJ_DP_S& value, DP_PRINT_E form,
                    std::string& out);
int dp_print_member(const DP_SCHEMA_S& dp, const DP_PROP_S& prop, DP_PRINT_E form,
                    std::string& out);
