#include "rori_z3/network/requests.h"

#include <time.h>

#include <algorithm>
#include <atomic>

#include "gw_cntl/dev_if.h"
#include "gw_cntl/dp_types.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/clusters.h"
#include "rori_z3/command/window.h"
#include "rori_z3/encoders/scene_panels.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "rori_z3/payload_log.h"
#include "rori_z3/z3_work.h"
#include "runtime/bytes.h"
#include "runtime/hex_text.h"
#include "runtime/json_find.h"
#include "runtime/number_text.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "subdev/services/gw_debug_log.h"
#include "subdev/services/subdev_meta.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr uint8_t BASIC_CMD_REBOOT = 0xE2;
constexpr size_t REBOOT_IDS_MAX = 8;
constexpr size_t USER_PAYLOAD_MAX = 128;

struct STATE_S {
    std::mutex mtx;  // guards ncp_ops
    NCP_OPS ncp_ops;
    std::atomic<bool> has_set_clock = false;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// False unless all of the text is a number that fits.
template <class NUMBER>
bool parse(std::string_view text, NUMBER& number, int base = 10) {
    if (base == 16 && (text.starts_with("0x") || text.starts_with("0X"))) text.remove_prefix(2);
    return number_take(text, number, base);
}

std::optional<TY_APS_FRAME_S> frame_of_user(const cJSON* root) {
    const std::optional<EUI64> eui64 = z3_eui64_parse(json_string(root, "mac"));
    const cJSON* type = cJSON_GetObjectItem(root, "privatetype");
    const char* payload = json_find_text(root, "payload");
    if (!eui64 || !cJSON_IsNumber(type) || !payload) return std::nullopt;

    TY_APS_FRAME_S frame =
        rori_z3_frame_to(*eui64, 0, type->valueint > 0 ? Z3_CMD_CLUSTER : Z3_CMD_GLOBAL, 0);
    frame.data.resize(std::min(std::string_view(payload).size() / 2, USER_PAYLOAD_MAX));
    const bool is_whole = parse(json_string(root, "desep"), frame.dstEp, 16) &&
                          parse(json_string(root, "cluster"), frame.clusterId, 16) &&
                          parse(json_string(root, "cmd"), frame.cmdId, 16) &&
                          rori_z3_hex_str_to_bin(payload, frame.data) == 0;
    return is_whole ? std::optional(frame) : std::nullopt;
}

void upload(const std::string& text) {
    if (const int ret = gw_debug_log_upload(text)) PR_ERR("gw_debug_log_upload err:%d", ret);
}

void set_system_clock_once(TIME_S posix) {
    if (state().has_set_clock.exchange(true)) return;
    const timespec now = {.tv_sec = time_t(posix), .tv_nsec = 0};
    if (rori_get_config().sync_systime && clock_settime(CLOCK_REALTIME, &now) != 0)
        PR_ERR("clock_settime errno:%d", errno);
    gw_subdev_time_sync_hook();
}

}  // namespace

int rori_z3_whitelist_add_cb(std::string_view dev_id, uint32_t timeout_s) {
    return rori_z3_MsgSendTo(
        host_msg(TO_HOST_E::whitelist, Z3_WHITELIST_S{timeout_s, std::string(dev_id)}));
}

int rori_z3_whitelist_done_cb() {
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::replacement_info));
}

int rori_z3_set_subdev_safemode(uint8_t mode) {
    PR_DEBUG("set subdev safemode:%d", mode);
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::safe_mode, mode));
}

int rori_z3_fault_replace_notify() {
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::fault_replace));
}

int rori_z3_subdev_reboot(std::span<const std::string> dev_ids) {
    if (dev_ids.empty() || dev_ids.size() > REBOOT_IDS_MAX) {
        PR_ERR("Invalid param num == %zu", dev_ids.size());
        return OPRT_INVALID_PARM;
    }
    TY_APS_FRAME_S frame = rori_z3_frame_to({}, Z3_CLUSTER_BASIC, Z3_CMD_CLUSTER, BASIC_CMD_REBOOT);
    frame.dstEp = Z3_ENDPOINT_ALL;
    frame.sendMode = Z3_SEND_BROADCAST;
    frame.noApsRetry = true;
    bool is_all = false;
    for (const std::string& id : dev_ids) {
        const std::optional<EUI64> eui64 = z3_eui64_parse(id);
        if (!eui64) {
            PR_ERR("Invalid param id == %s", uni_printable(id).c_str());
            return OPRT_INVALID_PARM;
        }
        is_all = is_all || *eui64 == ZB_EUI64_ANY;
        frame.data.insert(frame.data.end(), eui64->rbegin(), eui64->rend());  // as in the text
    }
    if (is_all) frame.data.assign(ZB_EUI64_ANY.begin(), ZB_EUI64_ANY.end());
    return rori_z3_send_zcl(frame);
}

int rori_engineer_composite_sce_set(std::string_view dev_id,
                                    std::span<const Z3_PANEL_SCENE_S> scenes, uint8_t dpid) {
    PR_DEBUG("rori_engineer_composite_sce_set");
    const std::optional<EUI64> eui64 = z3_eui64_parse(dev_id);
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    if (!dev || !eui64) return OPRT_COM_ERROR;
    for (const Z3_PANEL_SCENE_S& scene : scenes) {
        uint32_t grp_id = 0;
        uint32_t sce_id = 0;
        const bool has_numbers = parse(scene.grp_id, grp_id) && parse(scene.sce_id, sce_id);
        ByteWriter value;
        value.be32(scene.button).be32(grp_id).be32(sce_id).padded_text(scene.sce_name, 5);
        const DP_RAW_CMD_S raw = {.cid = dev->id, .dpid = dpid, .mb_id = {}, .data = value.take()};
        TY_APS_FRAME_S frame = {.eui64 = *eui64, .profileId = Z3_PROFILE_HA, .srcEp = 1};
        if (has_numbers && DevDataDown_ScenePanel(dev->uddd, {.raw = &raw}, frame) == 0) continue;
        PR_ERR("rori_engineer_composite_sce_set error");
        return OPRT_COM_ERROR;
    }
    return 0;
}

void gw_user_cmd_send(std::string_view json) {
    PR_DEBUG("cmd_len:%zu", json.size());
    const JSON_PTR root(cJSON_ParseWithLength(json.data(), json.size()));
    const std::optional<TY_APS_FRAME_S> frame = frame_of_user(root.get());
    if (!frame) {
        PR_ERR("user command is incomplete");
        return;
    }
    PR_DEBUG("mac:%s privatetype:%d desep:%x cluster:%x cmd:%x payload_len:%zu payload:%s",
             zb_eui64_text(frame->eui64).c_str(), frame->cmdType == Z3_CMD_CLUSTER, frame->dstEp,
             frame->clusterId, frame->cmdId, frame->data.size(),
             uni_hex_to_ascs(frame->data).c_str());
    rori_z3_print_msg(*frame, "gw_user_cmd_send");
    (void)rori_z3_send_zcl(*frame);  // logs by itself
}

int rori_z3_z3netinfo_provider(const cJSON*) {
    return rori_z3_msg_send_unpaced(host_msg(TO_HOST_E::debug_network_info));
}

int rori_z3_wifi_rssi_provider(const cJSON*) {
    int8_t rssi = 0;
    if (rori_devos_get_rssi(rssi) != 0) return OPRT_COM_ERROR;
    return z3_cloud_post([rssi] { upload("rssi:" + std::to_string(rssi) + "dBm"); });
}

void rori_z3_net_params_upload(const TAL_ZG_NWK_INFO_S& net) {
    const std::string head =
        uni_format("zigChannel:%d,panId:0x%04x,expanId:%.16s,nwkkey:", net.channel, net.panId,
                   net.extendedPanId.c_str());
    PR_DEBUG("rpt netWorkKey:%s***", head.c_str());
    upload(head + lower_hex(net.nwk_key));
}

int rori_z3_reg_ncp_ops(NCP_OPS ops) {
    const std::lock_guard lock(state().mtx);
    std::swap(state().ncp_ops, ops);
    return 0;
}

void rori_host_system_operate_handle(const Z3_OPERATE_S& request) {
    std::unique_lock lock(state().mtx);
    const NCP_OPS ops = state().ncp_ops;
    lock.unlock();
    switch (request.operation) {
        case Z3_OPERATE_REBOOT:
            PR_DEBUG("##### reboot gateway app now ######");
            (void)gw_event_publish(GW_EVT_CTL_REBOOT);  // the application's to do
            break;
        case Z3_OPERATE_NCP_RESET:
            PR_DEBUG("##### ncp hard reset ######");
            if (ops.ncp_hard_reset) ops.ncp_hard_reset();
            break;
        case Z3_OPERATE_BOOTLOADER:
            PR_DEBUG("##### ncp enter bootloader ######");
            if (ops.ncp_enter_bootloader) ops.ncp_enter_bootloader(request.argument);
            break;
        default:
            PR_ERR("Unknow host system operate %d", request.operation);
    }
}

int rori_z3_time_sync_handle(bool may_log) {
    constexpr uint32_t YEAR_2000_S = 946'684'800;
    constexpr uint32_t DEVICES_ZONE_S = 28'800;  // they take their "UTC" to lie in UTC+8
    const bool has_zone = uni_time_check_time_zone_sync() == 0;
    if (!has_zone || uni_time_check_time_sync() != 0) {
        if (may_log)
            PR_DEBUG("%s", has_zone ? "Time is not synchronized" : "Time zone is not synchronized");
        return OPRT_COM_ERROR;
    }
    const int32_t zone_s = uni_get_time_zone_seconds();
    if (UNI_TM_S now; uni_local_time_get(now) != 0 || now.tm_year + 1900 <= 2017)
        return rori_z3_MsgSendTo(host_msg(TO_HOST_E::time_zone, zone_s));

    const TIME_S posix = uni_time_get_posix();
    const TIME_S with_summer = uni_time_get_sum_posix();
    set_system_clock_once(posix);
    PR_DEBUG("Update z3 time.");
    PR_DEBUG("get posix sum time: %u", unsigned(with_summer));
    PR_DEBUG("get posix time zone: %d", int(zone_s));
    PR_DEBUG("get posix time: %u", unsigned(posix));
    const uint32_t local = with_summer - YEAR_2000_S + uint32_t(zone_s);
    const Z3_TIME_S time = {local - DEVICES_ZONE_S, local, posix, zone_s};
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::time, time));
}
