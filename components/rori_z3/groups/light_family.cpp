#include "rori_z3/groups/light_family.h"

#include <algorithm>

#include "group_scene/group_scene.h"
#include "rori_z3/ids.h"
#include "runtime/log_call.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

// Empty: no device, or one of no family.
std::string_view family_of(std::string_view dev_id) {
    const DEV_IF_PTR dev = rori_iot_get_dev_if(dev_id);
    if (!dev) return {};
    const uint8_t kind = rori_z3_uddd_kind(dev->uddd);
    if (kind == Z3_KIND_ZLL) return LIGHT_FLAG_ZLL;
    if (kind != Z3_KIND_HA || rori_z3_uddd_category(dev->uddd) != Z3_CAT_DIMMABLE_LIGHT) return {};
    const uint8_t subtype = rori_z3_uddd_subtype(dev->uddd);
    if (subtype == 5) return LIGHT_FLAG_A;
    return subtype == 6 || subtype == 7 ? LIGHT_FLAG_B : std::string_view();
}

bool has(const std::vector<std::string>& flags, std::string_view flag) {
    return std::ranges::count(flags, flag) != 0;
}

}  // namespace

int rori_z3_grp_family_cb_reg() {
    static const int ret = zigbee_dev_grp_add_reg_cb(rori_z3_grp_family_flag_add);
    return ret;
}

void rori_z3_grp_family_flag_add(std::string_view grp_id, std::string_view dev_id) {
    std::string_view flag = family_of(dev_id);
    const std::optional<uint16_t> group = rori_z3_group_id_parse(grp_id);
    if (flag.empty() || !group) return;
    const std::vector<std::string> flags = rori_iot_group_get_dev_list(*group);
    if (flag == LIGHT_FLAG_A && has(flags, LIGHT_FLAG_B)) flag = LIGHT_FLAG_B_THEN_A;
    if (flag == LIGHT_FLAG_B && has(flags, LIGHT_FLAG_A)) flag = LIGHT_FLAG_A_THEN_B;
    LOG_CALL(rori_iot_group_dev_add(*group, flag));
}

std::optional<int> rori_z3_grp_family_index(std::string_view dev_id, uint16_t base_id) {
    const std::string_view family = family_of(dev_id);
    if (family.empty()) return std::nullopt;
    if (family == LIGHT_FLAG_ZLL) return LIGHT_INDEX_ZLL;
    std::vector<std::string> flags = rori_iot_group_get_dev_list(base_id);
    std::erase(flags, LIGHT_FLAG_ZLL);
    if (flags.empty() || has(flags, family)) return std::nullopt;
    return LIGHT_INDEX_SECOND;
}
