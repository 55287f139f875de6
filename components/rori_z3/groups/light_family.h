// Groups whose lights don't speak the same commands.
//
// A group keeps a flag for each family that has joined it. The first of the
// families A and B listens to the group's own id, the other also to the next one;
// Light Link lamps also listen to the id + 9. Call from any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

constexpr std::string_view LIGHT_FLAG_A = "LGT_TYA";
constexpr std::string_view LIGHT_FLAG_B = "LGT_TYB";
constexpr std::string_view LIGHT_FLAG_A_THEN_B = "LGT_TYA-LGT_TYB";
constexpr std::string_view LIGHT_FLAG_B_THEN_A = "LGT_TYB-LGT_TYA";
constexpr std::string_view LIGHT_FLAG_ZLL = "LGT_LL";

constexpr int LIGHT_INDEX_SECOND = 1;
constexpr int LIGHT_INDEX_ZLL = 9;

// Has the next one called for each new member of a group; once is enough.
int rori_z3_grp_family_cb_reg();
void rori_z3_grp_family_flag_add(std::string_view grp_id, std::string_view dev_id);

// The index of the further group that this device has to join, if any.
std::optional<int> rori_z3_grp_family_index(std::string_view dev_id, uint16_t base_id);
