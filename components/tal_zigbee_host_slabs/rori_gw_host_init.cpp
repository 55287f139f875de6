#include "tal_zigbee_host_slabs/rori_gw_host_init.h"

#include <algorithm>
#include <cstdio>

#include "runtime/plat_wait.h"
#include "runtime/steps.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "tal_zigbee_host_slabs/interview/rori_gw_host_device_join.h"
#include "tal_zigbee_host_slabs/loop/host_operate.h"
#include "tal_zigbee_host_slabs/loop/host_process.h"
#include "tal_zigbee_host_slabs/ncp/handlers.h"
#include "tal_zigbee_host_slabs/ncp/serial_link.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"

namespace {

constexpr size_t LOG_LINE_BYTES = 1024;
constexpr int64_t LATE_MS = 10'000;  // a radio that is there restarts in less

int start_own_log(const ZB_HOST_CFG_S& cfg) {
    const int ret =
        tal_log_create_manage_and_init(cfg.log_level, LOG_LINE_BYTES, rori_gw_host_log_output);
    if (ret == OPRT_OK) return tal_log_set_ms_format(true);
    std::printf("Error:tal_log_create_manage_and_init err:%d\n", ret);
    return ret;
}

HOST_DIR_CFG_S host_files(const ZB_HOST_CFG_S& cfg) {
    return {.bin_dir = cfg.bin_path,
            .storage_dir = cfg.storage_path,
            .tmp_dir = cfg.cache_path,
            .backup_dir = cfg.backup_path,
            .dev_flag = "devflag.ini",
            .devices = "devices.txt",
            .devices_back = "devices1.txt",
            .net_info = "zigbeeNetInfo.txt",
            .net_info_bak = "zigbeeNetInfo_bak.txt",
            .net_valid_flag = "zigbee_net_valid_flag",
            .iaszone = "iaszone.txt",
            .recovery_info = "zigbee_nwk_recovery_info.txt"};
}

TAL_ZG_HOST_STORAGE_CFG_S firmware_files(const ZB_HOST_CFG_S& cfg) {
    return {.bin_dir = cfg.bin_path,
            .storage_dir = cfg.storage_path,
            .tmp_dir = cfg.cache_path,
            .backup_dir = cfg.backup_path,
            .ota_dir_name = "ota-files",
            .ncp_image_name = "NcpUpgrade.ota",
            .dev_image_name = "ZigbeeDevUpgrade.ota"};
}

void log_command_line(const std::vector<std::string>& argv) {
    PR_DEBUG("===============HOST START PARAM START=================");
    for (size_t i = 0; i < argv.size(); ++i) PR_DEBUG("argv1[%d] = %s", int(i), argv[i].c_str());
    PR_DEBUG("===============HOST START PARAM END===================");
}

void sleep_until_due(int64_t max_wait_ms) {
    const HOST_WAIT_S own = rori_gw_host_process_wait();
    const int64_t until_ms = std::min({own.until_ms, zb_next_deadline(), dev_join_next_deadline()});
    const int64_t now_ms = plat_now_ms();
    int64_t wait_ms = std::max(until_ms, now_ms) - now_ms;
    if (max_wait_ms >= 0) wait_ms = std::min(wait_ms, max_wait_ms);
    if (wait_ms == 0) return;

    pollfd fds[] = {{ncpSerialWakeFd(), POLLIN, 0}, {own.fd, POLLIN, 0}};
    (void)plat_poll(fds,
                    until_ms == INT64_MAX ? max_wait_ms : wait_ms);  // a pass too many is no harm
}

}  // namespace

int rori_gw_host_main(const ZB_HOST_CFG_S& cfg) {
    if (const int ret = rori_gw_host_start(cfg)) return ret;
    for (;;) rori_gw_host_pass(-1);
}

int rori_gw_host_start(const ZB_HOST_CFG_S& cfg) {
    if (const int ret = rori_gw_host_config_save(cfg)) return ret;
    // A thread shares the gateway's log, whose level is not ours to set.
    if (const int ret = cfg.thread_mode ? OPRT_OK : start_own_log(cfg)) return ret;
    PR_NOTICE("zigbee host running %s mode.", cfg.thread_mode ? "thread" : "process");

    const std::vector<std::string> argv = rori_gw_host_command_line(cfg);
    log_command_line(argv);
    if (!cfg.safe_mode_key.empty() && host_safe_mode_key_set(cfg.safe_mode_key) != OPRT_OK)
        PR_ERR("\"safe_mode_key\" is not 32 hexadecimal digits: nobody can join in safe mode");

    const STEP_S steps[] = {
        {"rori_gw_host_process_init error: ", rori_gw_host_process_init},
        {"rori_gw_host_set_path error: ", [&] { return rori_gw_host_set_path(host_files(cfg)); }},
        {"tal_zigbee_host_storage_set error: ",
         [&] { return tal_zigbee_host_storage_set(0, firmware_files(cfg)); }},
        {"tal_zigbee_host_uart_set error: ",
         [&] {
             return tal_zigbee_host_uart_set(0, {cfg.dev_name, cfg.cts});
         }},
        {"tal_zigbee_host_main_init error: ", [&] { return tal_zigbee_host_main_init(0, argv); }},
    };
    return run_steps(steps);
}

void rori_gw_host_pass(int64_t max_wait_ms) {
    sleep_until_due(max_wait_ms);
    const int64_t from_ms = plat_now_ms();
    rori_gw_host_process_poll();         // an update of the radio takes minutes
    (void)tal_zigbee_host_main_loop(0);  // it gets over its failures by itself
    const bool was_held_up = plat_now_ms() - from_ms > plat_peer_ms(LATE_MS);
    if (was_held_up || !host_ncp_ready()) rori_gw_host_process_drop_frames();
}

std::vector<std::string> rori_gw_host_command_line(const ZB_HOST_CFG_S& cfg) {
    if (cfg.cts) return {"Silicon_host", "-p", cfg.dev_name};
    return {"Silicon_host", "-n", "1", "-p", cfg.dev_name};
}

void rori_gw_host_log_output(std::string_view text) {
    tkl_log_output(text);
}
