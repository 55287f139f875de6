#include "rori_z3/join/heartbeat.h"

#include <algorithm>

#include "rori_z3/needs/settings.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "subdev/services/subdev_meta.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr uint32_t HEARTBEAT_QUERIES = 4;
constexpr uint16_t BASIC_ATTR_HEARTBEAT_TIME = 0xFFCF;

uint32_t heartbeat_timeout_s(std::string_view dev_id, uint32_t uddd) {
    constexpr uint32_t PLAIN_LOCK = rori_z3_uddd_make(Z3_KIND_HA, Z3_CAT_LOCK, 0);
    if (rori_z3_uddd_is_green_power(uddd)) return SUBDEV_HB_UNWATCHED;
    if (rori_z3_uddd_is_encrypt_lock(uddd) || rex_lock_is_encrypt_dev(uddd)) return 300;
    if ((uddd & 0x00FFFFFF) == PLAIN_LOCK) return 600;
    if (!rori_z3_uddd_is_sleepy(uddd)) return rori_z3_uddd_is_bridge_child(uddd) ? 60 : 210;
    uint32_t told_s = 0;
    return rori_z3_dev_info_sto_get(dev_id, told_s) == 0 ? told_s : 43'200;
}

int take_heartbeat_time(const std::string& dev_id, std::span<const uint8_t> value) {
    const auto told_s = uint32_t(ByteReader(value).le(std::min<size_t>(value.size(), 2)));
    PR_DEBUG("time:%d,time_len:%zu.", int(told_s), value.size());
    const DEV_IF_PTR dev = rori_iot_get_dev_if(dev_id);
    if (!dev) {
        PR_ERR("dev:%s not exist.", dev_id.c_str());
        return OPRT_COM_ERROR;
    }
    if (!rori_z3_uddd_is_sleepy(dev->uddd)) {
        PR_DEBUG("Not a low-power device and not rpt lpdev heatbeat time");
        return 0;
    }
    if (told_s == 0) {
        PR_DEBUG("device not support lpdev heatbeat time, because timelen is 0");
        return 0;
    }
    const uint32_t timeout_s = 3 * std::max<uint32_t>(told_s, 20);  // two may get lost
    (void)rori_z3_dev_info_sto_set(dev_id, timeout_s, true);        // logs by itself
    PR_DEBUG("di->bind:%d", dev->bind);
    if (!dev->bind) return 0;  // it is asked again after its bind
    PR_DEBUG("subdev already bind, rpt lpdev:%s heatbeat time", dev_id.c_str());
    const std::string meta = R"({\"subLowPowerHeartbeat\":)" + std::to_string(timeout_s) + "}";
    (void)gw_http_report_subdev_meta({&dev_id, 1}, meta);  // logs by itself
    return 0;
}

}  // namespace

int rori_z3_heartbeat_set(const DEV_IF_S& dev) {
    const uint32_t uddd = dev.uddd;
    const uint32_t timeout_s = heartbeat_timeout_s(dev.id, uddd);
    const bool is_low = rori_z3_uddd_is_sleepy(uddd) || rori_z3_uddd_is_green_power(uddd);
    const int ret = rori_iot_set_dev_hb_cfg(dev.id, timeout_s, HEARTBEAT_QUERIES, is_low);
    PR_DEBUG("hb_set %s , time = %d, is_low = %u, uddd:0x%08x , uddd2:0x%08x", dev.id.c_str(),
             int(timeout_s), is_low, unsigned(uddd), unsigned(dev.uddd2));
    if (ret != 0) PR_ERR("rori_iot_set_dev_hb_cfg %s err:%d", dev.id.c_str(), ret);
    return ret;
}

int rori_z3_lpdev_hb_time_handle(const Z3_HEARTBEAT_TIME_S& told) {
    return take_heartbeat_time(zb_eui64_text(told.eui64), told.value);
}

int rori_z3_lpdev_hb_time_handle(std::string_view dev_id, const TY_APS_FRAME_S& frame) {
    uint8_t value[2] = {};
    size_t length = 0;
    const int ret =
        rori_z3_GetAttributerVal(frame.data, BASIC_ATTR_HEARTBEAT_TIME, value, length, frame.cmdId);
    return ret != 0 ? OPRT_COM_ERROR : take_heartbeat_time(std::string(dev_id), {value, length});
}
