#include "rori_z3/command/device_commands.h"

#include <atomic>
#include <utility>

#include "rori_z3/basic_commands.h"
#include "rori_z3/clusters.h"
#include "rori_z3/command/window.h"
#include "rori_z3/encoders/zll_light.h"
#include "rori_z3/groups/frames.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/needs/replacement.h"
#include "rori_z3/needs/settings.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/bytes.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr int TRACE_NOT_SENT = -12813;
constexpr int TRACE_BAD_PROFILE = -12829;

constexpr uint8_t BASIC_CMD_FACTORY_RESET = 0x00;
constexpr uint8_t BASIC_CMD_PRIVATE_RESET = 0xF0;
constexpr uint16_t BASIC_ATTR_APP_VERSION = 0x0001;

std::atomic<uint32_t> reset_seq = 0;

// --- deleting: what can't be cleaned up doesn't keep the device

int delete_user_device(const std::string& id, uint32_t pause_ms) {
    PR_DEBUG("user device: %s del", id.c_str());
    if (const int ret = rori_z3_user_dev_del(id))
        PR_WARN("rori_z3_user_dev_del error, ret: %d", ret);
    return rori_z3_dev_leave_send({.id = id, .no_retry = true}, pause_ms);
}

int delete_device(const std::string& id, uint32_t pause_ms) {
    Z3_DELETE_S device = {.id = id, .no_retry = true};
    if (const DEV_IF_PTR dev = rori_iot_get_dev_if(id)) {
        (void)__gw_adapter_all_grp_del(id);
        const bool is_green_power = rori_z3_uddd_is_green_power(dev->uddd);
        device.profile_id = is_green_power ? Z3_PROFILE_GREEN_POWER : Z3_PROFILE_HA;
        device.no_retry = rori_z3_uddd_is_sleepy(dev->uddd);
        if (!is_green_power) rori_z3_dev_forget_keys(*dev);
    } else {
        PR_WARN("Don't found device dev_id:%s, in del process", uni_printable(id).c_str());
    }
    (void)rori_z3_lua_dev_del(id);
    (void)rori_z3_dev_info_sto_del(id);
    return rori_z3_dev_leave_send(device, pause_ms);
}

// --- resetting

// Until the device confirms, each of its frames brings the reset again.
void mark_as_reset(std::string_view dev_id) {
    bool before = false;
    (void)subdev_link_update(  // it may be gone by now
        dev_id, [&](SUBDEV_LINK_S& link) { before = std::exchange(link.reset_flag, true); });
    PR_DEBUG("reset_flag:%d", before);
}

int send_reset(const DEV_IF_S& dev, bool is_private) {
    const unsigned seq = ++reset_seq;
    const uint8_t kind = rori_z3_uddd_kind(dev.uddd);
    if (kind != Z3_KIND_HA) PR_ERR("Waring: don't susport ty profileid :0x%x.\n", kind);
    PR_FLOW(zb_flow::gateway_sp_typrofile, kind == Z3_KIND_HA ? 0 : TRACE_BAD_PROFILE,
            " [ devId:%s, seqNum:%u ]", dev.id.c_str(), seq);
    const std::optional<EUI64> eui64 = rori_z3_eui64_of(dev.id);
    if (kind != Z3_KIND_HA || !eui64) return OPRT_COM_ERROR;

    if (is_private) mark_as_reset(dev.id);
    TY_APS_FRAME_S frame =
        rori_z3_frame_to(*eui64, Z3_CLUSTER_BASIC, Z3_CMD_CLUSTER,
                         is_private ? BASIC_CMD_PRIVATE_RESET : BASIC_CMD_FACTORY_RESET);
    frame.seqNum = seq;
    const int ret = rori_z3_send_zcl(frame);
    PR_FLOW(zb_flow::gateway_send_reset_cmd, ret == 0 ? 0 : TRACE_NOT_SENT,
            " [ devId:%s, seqNum:%u]", dev.id.c_str(), seq);
    return ret;
}

// --- signs of life

void keep_alive(std::string_view dev_id) {
    PR_DEBUG("Gateway is permit join or grp ota is ongoing. dev_id:%s",
             std::string(dev_id).c_str());
    if (!rori_iot_ext_get_dev_cntl(dev_id)) {
        PR_ERR("OPRT_NOT_FOUND");
        return;
    }
    bool is_online = false;
    if (gw_subdev_is_online(dev_id, is_online) != 0 || !is_online) return;
    if (const int ret = rori_iot_fresh_dev_hb(dev_id)) PR_ERR("rori_iot_fresh_dev_hb err:%d", ret);
}

void ask_for_life(const DEV_IF_S& dev, uint8_t endpoint) {
    constexpr uint32_t MODEL_BITS = 0x000FFFFF;
    constexpr uint32_t ZLL_LAMP = rori_z3_uddd_make(Z3_KIND_ZLL, Z3_ZLL_EXTENDED_COLOUR, 0);
    constexpr uint32_t LIGHT_ON_0X40 = rori_z3_uddd_make(Z3_KIND_HA, Z3_CAT_DIMMABLE_LIGHT, 0x10);
    const std::optional<EUI64> eui64 = rori_z3_eui64_of(dev.id);
    if (!eui64) return;
    const TY_APS_FRAME_S to = {.eui64 = *eui64, .profileId = Z3_PROFILE_HA};
    const uint32_t model = dev.uddd & MODEL_BITS;
    if (model == ZLL_LAMP) return rori_z3_light_state_read(to);
    if (model == LIGHT_ON_0X40) endpoint = 0x40;
    (void)rori_z3_read_attrs(Z3_CLUSTER_BASIC, endpoint, {BASIC_ATTR_APP_VERSION}, to);  // logs
}

}  // namespace

int rori_z3_dev_del(std::string_view dev_id, uint32_t pause_ms) {
    const std::string id(dev_id);
    const std::string shown = uni_printable(id);
    PR_FLOW(zb_flow::gateway_rev_del_cmd, 0, " [ devId:%s ]", shown.c_str());
    if (fault_replace_last_stat_set()) {
        PR_WARN("WARING: The gw is in fault replace recover, don't remove dev:%s.", shown.c_str());
        return 0;
    }
    if (const auto& hook = rori_reliable_trd_get_ops().del) hook(id);
    if (rori_z3_user_dev_find(id)) return delete_user_device(id, pause_ms);
    if (dev_replace_is_new_dev(id)) {
        PR_DEBUG("%s in device replace status.", shown.c_str());
        return 0;
    }
    const bool is_child = rori_z3_id_is_child(id);
    const int ret = is_child ? rori_reliable_trd_dev_del_match(id) : delete_device(id, pause_ms);
    PR_FLOW(zb_flow::gateway_send_add_cmd, is_child || ret == 0 ? ret : TRACE_NOT_SENT,
            " [ devId:%s ]", shown.c_str());
    return ret;
}

int rori_z3_dev_leave_send(const Z3_DELETE_S& device, uint32_t pause_ms) {
    TY_Z3_MSG_S msg = host_msg(TO_HOST_E::delete_device, device);
    msg.delay = pause_ms;
    return rori_z3_MsgSendTo(msg);
}

void rori_z3_dev_forget_keys(const DEV_IF_S& dev) {
    if (rori_z3_uddd_is_encrypt(dev.uddd)) {
        if (const int ret = gw_encrypt_dev_del(rori_encrypt_get_ctx(), dev.id))
            PR_ERR("gw_encrypt_dev_del err:%d", ret);
    } else if (rex_lock_is_encrypt_dev(dev.uddd)) {
        if (const int ret = rex_gw_encrypt_del_dev(rex_encrypt_get_ctx(), dev.id))
            PR_ERR("rex_gw_encrypt_del_dev err:%d", ret);
    }
}

int rori_z3_dev_reset(const DEV_IF_S& dev, int reset_type) {
    const int sent = send_reset(dev, reset_type != 0);
    // The registry drops it in any case, so it must not stay in the network.
    const int deleted = reset_type == 0 ? rori_z3_dev_del(dev.id) : 0;
    return sent != 0 ? OPRT_COM_ERROR : deleted;
}

void rori_z3_dev_hb_query(std::string_view dev_id) {
    if (rori_z3_permit_is_open()) return keep_alive(dev_id);
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    if (!dev) return;
    uint8_t endpoint = 1;
    (void)rori_z3_lua_get_hb_ep(dev_id, endpoint);  // without a script it stays
    if (dev->tp != DEV_TYPE_ZIGBEE) return;
    if (rori_z3_uddd_is_bridge_child(dev->uddd))
        (void)rori_reliable_trd_father_check(dev_id);  // the heartbeat asks again
    else
        ask_for_life(*dev, endpoint);
}
