/*
 * Sends one group command several times, encoded for each light family present and addressed to
 * that family's group id. A caller asks rori_z3_light_families_of() whether the command needs this
 * and passes the flags it gets to rori_z3_light_family_send(). There the flags become an ordered
 * list of parts, and send_part() picks the encoder for each.
 */
#include "rori_z3/encoders/light_families.h"

#include <algorithm>

#include "group_scene/group_scene.h"
#include "rori_z3/encoders/lights.h"
#include "rori_z3/encoders/zll_light.h"
#include "rori_z3/groups/light_family.h"
#include "rori_z3/ids.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr uint32_t UDDD_ZLL = rori_z3_uddd_make(Z3_KIND_ZLL, Z3_ZLL_EXTENDED_COLOUR, 0x80);

struct PART_S {
    uint32_t uddd;
    int index;  // added to the group's id
};

bool has(std::span<const std::string> flags, std::string_view flag) {
    return std::ranges::count(flags, flag) > 0;
}

std::vector<PART_S> families_a_and_b(uint32_t uddd, std::span<const std::string> flags) {
    const unsigned set = has(flags, LIGHT_FLAG_A) | has(flags, LIGHT_FLAG_A_THEN_B) << 1 |
                         has(flags, LIGHT_FLAG_B) << 2 | has(flags, LIGHT_FLAG_B_THEN_A) << 3;
    // One bit for each flag, from A at bit 0 to B_THEN_A at bit 3. A second family counts only
    // together with its first: A and A_THEN_B give 0b0011. Any other mix, such as A with B
    // (0b0101), is logged and goes out once, by the caller's `uddd`.
    switch (set) {
        case 0b0001:
            return {{UDDD_LIGHT_FAMILY_A, 0}};
        case 0b0011:
            return {{UDDD_LIGHT_FAMILY_A, 0}, {UDDD_LIGHT_FAMILY_B, LIGHT_INDEX_SECOND}};
        case 0b0100:
            return {{UDDD_LIGHT_FAMILY_B, 0}};
        case 0b1100:
            return {{UDDD_LIGHT_FAMILY_B, 0}, {UDDD_LIGHT_FAMILY_A, LIGHT_INDEX_SECOND}};
    }
    PR_ERR("send_flag err type: %x", set);
    return {{uddd, 0}};
}

// The frame is taken by value, so each index is added to the group's original id and not to that
// of the part before.
int send_part(const PART_S& part, const Z3_CMD_S& cmd, TY_APS_FRAME_S frame) {
    const std::optional<uint16_t> group_id = rori_z3_group_id_add(frame.groupId, part.index);
    if (!group_id) return OPRT_INVALID_PARM;
    frame.groupId = *group_id;
    return rori_z3_uddd_kind(part.uddd) == Z3_KIND_ZLL
               ? rori_z3_ctrl_data_down(part.uddd, cmd, frame)
               : DevDataDown_HaColorLight(part.uddd, cmd, frame);
}

}  // namespace

std::vector<std::string> rori_z3_light_families_of(const Z3_CMD_S& cmd,
                                                   const TY_APS_FRAME_S& frame) {
    const auto differs = [](const OBJ_DP_S& dp) { return dp.dpid >= 3 && dp.dpid <= 5; };
    // A raw command has no DPs to look at and is never split; `obj` must be tested before it is
    // read.
    if (frame.sendMode != Z3_SEND_GROUP || !cmd.obj || std::ranges::none_of(cmd.obj->dps, differs))
        return {};
    std::vector<std::string> flags = rori_iot_group_get_dev_list(frame.groupId);
    // A single flag means a single family, which needs no split.
    if (flags.size() == 1) flags.clear();
    return flags;
}

int rori_z3_light_family_send(uint32_t uddd, const Z3_CMD_S& cmd, const TY_APS_FRAME_S& frame,
                              std::span<const std::string> flags) {
    if (flags.empty()) {
        PR_ERR("flag_list is invaild.");
        return OPRT_INVALID_PARM;
    }
    std::vector<PART_S> parts = families_a_and_b(uddd, flags);
    if (has(flags, LIGHT_FLAG_ZLL)) parts.push_back({UDDD_ZLL, LIGHT_INDEX_ZLL});
    // The list holds at least one part here, so this only shortens it, to the part with the
    // group's own id.
    if (frame.groupId <= Z3_PLAIN_GROUP_MAX) parts.resize(1);

    int failure = 0;
    for (const PART_S& part : parts) {
        const int ret = send_part(part, cmd, frame);
        // Later parts are still sent after a failure; the first code is the one returned.
        if (failure == 0) failure = ret;
    }
    return failure;
}
