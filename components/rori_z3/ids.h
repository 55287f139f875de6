// The texts that name Zigbee devices, groups and scenes. Each function logs the
// text that it refuses. Call from any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "platform/zigbee/zigbee_types.h"

DEV_IF_PTR rori_z3_dev_find(std::string_view dev_id);

// A device behind a bridge has the bridge's id and more, and frames to it go there.
constexpr bool rori_z3_id_is_child(std::string_view dev_id) {
    return dev_id.size() >= 20;
}
std::optional<EUI64> rori_z3_eui64_of(std::string_view dev_id);

// Decimal digits only, of a number that fits.
std::optional<uint16_t> rori_z3_group_id_parse(std::string_view text);
std::optional<uint8_t> rori_z3_scene_id_parse(std::string_view text);

// A higher group owns the nine ids behind it; behind one up to here lie other groups.
constexpr uint16_t Z3_PLAIN_GROUP_MAX = 9999;

// The group of an endpoint. None: there are not so many groups.
std::optional<uint16_t> rori_z3_group_id_add(uint16_t base_id, int index);

// For a panel's button: its low byte is the button's.
uint16_t rori_z3_rand_grp_id(uint32_t button);
