// No command reaches a Zigbee device but the one to leave, and no report the engine.
#include <atomic>

#include "rori_z3/clusters.h"
#include "rori_z3/command/data_down.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/command/endpoints.h"
#include "rori_z3/command/status_query.h"
#include "rori_z3/groups/confirmed.h"
#include "rori_z3/host_link.h"
#include "rori_z3/private/descriptor_update.h"
#include "rori_z3/private/receive.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/report/link_filter.h"

namespace {

using TEXT = std::string_view;

std::atomic<int> is_started = 0;

}  // namespace

int rori_z3_set_started(int started) {
    return is_started = started;
}
int rori_z3_is_started() {
    return is_started;
}
int rori_z3_dev_report_obj_dp(TEXT, std::span<const OBJ_DP_S>, uint8_t, bool) {
    return OPRT_NOT_SUPPORTED;
}

int filterlink_disable_init() {
    return 0;
}
void filterlink_hold() {}
void filterlink_release(int64_t) {}
void filterlink_extend(int64_t) {}
int rori_z3_dev_dp_refresh_add(const EUI64&) {
    return 0;
}

int rori_z3_com_pro_recv(const TY_APS_FRAME_S&, TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int rori_z3_typ5_uddd_update(const TY_APS_FRAME_S&, TEXT, uint32_t, uint32_t) {
    return OPRT_NOT_SUPPORTED;
}

int rori_z3_dev_data_down(TEXT, const Z3_CMD_S&) {
    return OPRT_NOT_SUPPORTED;
}
int rori_z3_set_ep_by_dp(uint8_t, TY_APS_FRAME_S&) {
    return OPRT_COM_ERROR;
}
int rori_z3_get_ep_by_grp_indx(uint32_t, uint16_t, uint8_t&) {
    return OPRT_COM_ERROR;
}
int __get_grp_indexs(uint8_t, const TY_APS_FRAME_S&, std::vector<int>&) {
    return OPRT_COM_ERROR;
}

int rori_z3_dev_del(TEXT dev_id, uint32_t pause_ms) {
    const Z3_DELETE_S device = {.id = std::string(dev_id), .profile_id = Z3_PROFILE_HA};
    TY_Z3_MSG_S msg = host_msg(TO_HOST_E::delete_device, device);
    msg.delay = pause_ms;
    return rori_z3_MsgSendTo(msg);
}
int rori_z3_dev_reset(const DEV_IF_S&, int) {
    return OPRT_NOT_SUPPORTED;
}
void rori_z3_dev_hb_query(TEXT) {}
int rori_z3_dev_wakeup(TEXT) {
    return OPRT_NOT_SUPPORTED;
}

int rori_Z3_GetDevStatusPro_process(TEXT, uint32_t) {
    return 0;
}
int rori_z3_power_val_read(TEXT, uint32_t) {
    return 0;
}
int rori_z3_basic_ffcf_read(TEXT, uint32_t) {
    return 0;
}
int rori_z3_version_broadcast_read() {
    return 0;
}
int rori_z3_sub_report_ctr(TEXT, bool) {
    return 0;
}
int __set_dev_config(const DEV_IF_S&) {
    return 0;
}

int rori_z3_sce_init() {
    return 0;
}
int gw_adapter_grp_add(TEXT, TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int gw_adapter_grp_del(TEXT, TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int gw_adapter_grp_add_by_index(TEXT, TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int gw_adapter_grp_del_by_index(TEXT, TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int gw_adapter_sce_add(TEXT, TEXT, TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int gw_adapter_sce_del(TEXT, TEXT, TEXT) {
    return OPRT_NOT_SUPPORTED;
}
int rori_z3_scene_del_all(TEXT, TEXT, TEXT) {
    return OPRT_NOT_SUPPORTED;
}
