// Air conditioners behind a blaster (category "kt").
//
// Such a device tells nothing, so its state is what was last sent. That is kept in its
// DPs 101 to 105, and shown as "switch", "mode", "temp_set", "fan_speed_enum" and, where
// it can swing, "switch_horizontal". Setting one sends the key that is nearest to the new
// state (air_keys.h); the mirror, the other panels and the cloud then hear that key's state.
// What the cloud has not heard is kept over syncs, and it is told again with each of them.
//
// What the mirror calls stands in svc_ctrl_center/needs.h. Call from any thread; none waits.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "infrared/air_keys.h"
#include "svc_ctrl_center/mirror/views.h"
#include "svc_ctrl_center/needs.h"

int rori_ctrl_ir_air_init();

std::optional<TY_CTRL_CENTER_DEV_S> rori_ctrl_ir_air_get_dev(std::string_view id);
int __get_pre_dp(std::string_view id, AIR_STATE_S& state);  // -1: no such device

// After a command from elsewhere, such as a scene's: tells what its keys have set. `dps` are
// those of the blaster. Of any other device it tells nothing.
void ctrl_ir_air_tell_sent(std::string_view id, std::string_view dps);

// One, or "power_on" and one. -2: an unknown code or value; -1: it has no state keys.
int rori_ctrl_ir_air_get_keys(std::string_view id, const TY_CTRL_STD_DP_S& dp,
                              std::vector<std::string>& keys);

// What can be set in a mode such as "cold"; also of an air conditioner that is no IR device.
struct TY_CTRL_AIR_RULE_S {
    uint8_t temp_min = 0;
    uint8_t temp_max = 0;
    bool temp_adjustable = false;
    bool speed_adjustable = false;
    bool wind_adjustable = false;
    bool operator==(const TY_CTRL_AIR_RULE_S&) const = default;
};
int rori_ctrl_ir_air_get_rule(std::string_view mode, std::string_view dev_id,
                              TY_CTRL_AIR_RULE_S& rule);  // or -2

std::string_view rori_ctrl_str_trim(std::string_view text);
