#include "tal_zigbee_host_slabs/loop/host_operate.h"

#include "runtime/tal_os.h"
#include "tal_zigbee_host_slabs/files/gp_file.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/files/table_files.h"
#include "tal_zigbee_host_slabs/files/unsettled_file.h"
#include "tal_zigbee_host_slabs/files/zone_writer.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "tal_zigbee_host_slabs/loop/host_state.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"

namespace {

constexpr uint32_t HARD_RESET_MS = 1000;

void ask_gateway(uint8_t operation, uint8_t argument = 0) {
    const Z3_OPERATE_S request{operation, argument};
    (void)rori_msg_send_now(host_msg(FROM_HOST_E::operate, request));  // logged
}

void rori_gw_host_reboot_cb() {
    PR_NOTICE("Host reboot request.");
    ask_gateway(Z3_OPERATE_REBOOT);
}

void rori_gw_host_ncp_hard_reset_cb() {
    PR_NOTICE("Hard reset zigbee NCP request.");
    ask_gateway(Z3_OPERATE_NCP_RESET);
    tal_system_sleep(HARD_RESET_MS);
}

void rori_gw_host_enter_bootloader_cb(bool enter) {
    PR_NOTICE("Enter bootloader request %s enter.", enter ? "" : "not");
    ask_gateway(Z3_OPERATE_BOOTLOADER, enter);
}

void rori_gw_host_ncp_reset_init_flag_cb(uint8_t flag) {
    PR_DEBUG("set g_z3Globals.ncp_resetandinit_flag to %d ", flag);
    host_state().ncp_reset = flag != 0;
}

int rori_gw_host_errno_cb(int zg_errno) {
    PR_ERR("Host send zg_errno:%d", zg_errno);
    const auto& handler = rori_gw_host_config_get().errno_cb;
    return handler ? handler(zg_errno) : -1;
}

}  // namespace

int rori_gw_host_operate_init() {
    const RORI_HOST_OPERATE_CBS_S cbs{
        .reboot = rori_gw_host_reboot_cb,
        .ncp_hard_reset = rori_gw_host_ncp_hard_reset_cb,
        .enter_bootloader = rori_gw_host_enter_bootloader_cb,
        .ncp_reset_init_flag = rori_gw_host_ncp_reset_init_flag_cb,
        .send_errno = rori_gw_host_errno_cb,
        .nwk_info_save = rori_gw_host_nwk_info_save_cb,
        .nwk_info_restore = rori_gw_host_nwk_info_restore_cb,
        .nwk_info_free = rori_gw_host_nwk_info_free_cb,
        .nwk_recovery_info_store = rori_gw_host_nwk_recovery_info_store_cb,
        .nwk_recovery_info_print = rori_gw_host_nwk_recovery_info_print_cb,
        .nwk_key_history_print = rori_gw_host_nwk_key_history_print_cb,
        .device_table_save = rori_gw_host_device_table_save_cb,
        .device_table_delete = rori_gw_host_device_table_delete_cb,
        .device_table_load = rori_gw_host_device_table_load_cb,
        .iaszone_table_save = zone_writer_save,
        .iaszone_table_clear = zone_writer_clear,
        .iaszone_table_load = zone_writer_load,
        .gp_switches_save = gp_file_write,
        .gp_switches_load = gp_file_read,
        .unsettled_save = unsettled_file_write,
        .unsettled_load = unsettled_file_read,
    };
    return tal_zigbee_host_host_operate_cbs_reg(0, cbs);
}

int rori_gw_host_set_path(const HOST_DIR_CFG_S& cfg) {
    host_paths_set(cfg);
    rori_gw_host_print_path();
    PR_DEBUG("device table file flag is %u", rori_gw_host_dev_flag_get());
    const int ret = rori_gw_host_operate_init();
    if (ret != 0) PR_ERR("rori_gw_host_set_path error: %d", ret);
    return ret;
}
