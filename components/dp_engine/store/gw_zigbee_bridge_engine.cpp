#include "dp_engine/store/gw_zigbee_bridge_engine.h"

#include <algorithm>

#include "dp_engine/failure.h"
#include "dp_engine/store/device_file.h"
#include "rori_z3/needs/translation.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

namespace {

constexpr uint32_t KIND_BITS = 0x1FFFF, CLASS_BITS = 0x0F;
constexpr uint8_t GREEN_POWER_ENDPOINT = 242;
constexpr int32_t UNKNOWN = -1;

// By their class.
constexpr std::string_view LIGHT_MODELS[] = {"TS0501", "TS0502", "TS0503", "TS0504", "TS0505"};

constexpr int32_t light_code(int32_t light_class) {
    return 3056 + std::min(light_class, 4);
}

struct KIND_S {
    uint32_t kind;
    const char* with_gangs;  // its name, if it has any
    int32_t (*code)(int32_t n);
};
constexpr KIND_S KINDS[] = {
    {530, "dimmer switch", [](int32_t n) { return n == 0 ? 752 : 753; }},
    {1065, "socket", [](int32_t n) { return n == 0   ? UNKNOWN
                                            : n <= 8 ? 1055 + n
                                                     : 1065; }},
    {1795, "windwon cover switch", [](int32_t n) { return n == 0 ? UNKNOWN : 2032 + (n == 2); }},
    {2197, "scene selector", [](int32_t n) { return 2047 + n; }},
    {2821, nullptr, light_code},
    {2822, nullptr, light_code},
    {2823, nullptr, light_code},
};

const KIND_S* kind_of(uint32_t uddd) {
    const KIND_S* row = std::ranges::find(KINDS, uddd & KIND_BITS, &KIND_S::kind);
    return row == std::end(KINDS) ? nullptr : row;
}

// Set, not added: the host may describe a device again and again.
int set_gangs(const TY_Z3_DEV_IF_S& dev, uint32_t uddd, uint32_t& uddd2) {
    const KIND_S* kind = kind_of(uddd);
    if (!kind || !kind->with_gangs) return OPRT_COM_ERROR;
    uint32_t gangs = 0;
    for (size_t i = 0; i < dev.ucEndNum; ++i) gangs += dev.ucEnd[i] != GREEN_POWER_ENDPOINT;
    uddd2 = (uddd2 & ~CLASS_BITS) | std::min(gangs, CLASS_BITS);
    PR_DEBUG("dp_engine %s of %u gangs, uddd2:0x%08x", kind->with_gangs, gangs, uddd2);
    return 0;
}

}  // namespace

void gw_zigbee_bridge_light_type_get(const TY_Z3_DEV_IF_S& dev, uint32_t& uddd2) {
    for (uint32_t light_class = 0; light_class < std::size(LIGHT_MODELS); ++light_class)
        if (dev.modeId.starts_with(LIGHT_MODELS[light_class])) uddd2 |= light_class;
}

int gw_zigbee_bridge_set_uddd2_type(const TY_Z3_DEV_IF_S& dev, uint32_t uddd, uint32_t& uddd2) {
    return set_gangs(dev, uddd, uddd2);
}

int gw_zigbee_bridge_set_uddd2_type_join(const TY_Z3_DEV_IF_S& dev, uint32_t uddd,
                                         uint32_t& uddd2) {
    return set_gangs(dev, uddd, uddd2);
}

int gw_zigbee_bridge_bind_trans_file(std::string_view dev_id) {
    return gw_matter_engine_bind_trans_file(dev_id, PRO_TYPE_BRIDGE);
}

int gw_zigbee_bridge_cbs_init() {
    return gw_matter_engine_bridge_cbs_register(
        {DEV_TYPE_ZIGBEE, gw_zigbee_bridge_get_dev_type, gw_zigbee_bridge_set_dev_type});
}

int gw_zigbee_bridge_dev_type_get(const DEV_IF_S& dev, int32_t& code) {
    code = int32_t(dev.uddd & KIND_BITS);
    const KIND_S* kind = kind_of(dev.uddd);
    if (!kind) return 0;
    const int32_t exact = kind->code(int32_t(dev.uddd2 & CLASS_BITS));
    if (exact == UNKNOWN) {
        PR_DEBUG("dp_engine get zigbee device type fail. %s need get uddd2 type.",
                 kind->with_gangs);
        return OPRT_COM_ERROR;
    }
    code = exact;
    return 0;
}

int gw_zigbee_bridge_get_dev_type(std::string_view dev_id, int32_t& code) {
    const DEV_IF_PTR dev = gw_matter_engine_dev(dev_id);
    return dev ? gw_zigbee_bridge_dev_type_get(*dev, code) : OPRT_COM_ERROR;
}

int gw_zigbee_bridge_set_dev_type(std::string_view dev_id, int32_t code) {
    const DEV_IF_PTR dev = gw_matter_engine_dev(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    if (!rori_z3_uddd_is_ty_pro(dev->uddd)) return DP_ENG_FAIL("error: Non custom devices");
    const uint32_t uddd = (dev->uddd & ~KIND_BITS) | (uint32_t(code) & KIND_BITS);
    const int ret = gw_subdev_set_uddd(dev_id, uddd);
    PR_DEBUG("updata dev uddd frome cloud devid:%s, old_uddd: %08x, new_uddd:%08x, ret:%d",
             dev->id.c_str(), dev->uddd, uddd, ret);
    if (ret != 0) PR_ERR("gw_wd_dev_set_ty_br_dev_tp fail, %s", dev->id.c_str());
    return ret;
}
