#include "rori_z3/ids.h"

#include "runtime/number_text.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

namespace {

template <class NUMBER>
std::optional<NUMBER> decimal(std::string_view text, const char* what) {
    if (const auto number = number_of_text<NUMBER>(text)) return number;
    PR_ERR("invalid %s id:%s", what, uni_printable(text).c_str());
    return std::nullopt;
}

}  // namespace

DEV_IF_PTR rori_z3_dev_find(std::string_view dev_id) {
    DEV_IF_PTR dev = rori_iot_get_dev_if(dev_id);
    if (!dev) PR_ERR("do not found device dev_id:%s", uni_printable(dev_id).c_str());
    return dev;
}

std::optional<EUI64> rori_z3_eui64_of(std::string_view dev_id) {
    constexpr size_t DIGITS = 16;
    const std::optional<EUI64> eui64 =
        z3_eui64_parse(rori_z3_id_is_child(dev_id) ? dev_id.substr(0, DIGITS) : dev_id);
    if (!eui64) PR_ERR("invalid device id:%s", uni_printable(dev_id).c_str());
    return eui64;
}

std::optional<uint16_t> rori_z3_group_id_parse(std::string_view text) {
    return decimal<uint16_t>(text, "group");
}

std::optional<uint8_t> rori_z3_scene_id_parse(std::string_view text) {
    return decimal<uint8_t>(text, "scene");
}

std::optional<uint16_t> rori_z3_group_id_add(uint16_t base_id, int index) {
    if (index >= 0 && index <= UINT16_MAX - base_id) return uint16_t(base_id + index);
    PR_ERR("invalid group id:%d + %d", base_id, index);
    return std::nullopt;
}

uint16_t rori_z3_rand_grp_id(uint32_t button) {
    return uint16_t(uni_random_u32() << 8 | (button & 0xFF));
}
