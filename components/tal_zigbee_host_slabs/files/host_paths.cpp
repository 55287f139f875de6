#include "tal_zigbee_host_slabs/files/host_paths.h"

#include <fcntl.h>

#include <cerrno>
#include <mutex>

#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "storage/store_file.h"

namespace {

using FIELD = std::string HOST_PATHS_S::*;
using P = HOST_PATHS_S;

struct PATH_S {
    FIELD field;
    FIELD folder;  // null: it is one
    const char* fallback;
    const char* label;  // null: not printed
};

constexpr PATH_S PATHS[] = {
    {&P::bin_dir, nullptr, "/rori/", "bin_dir"},
    {&P::storage_dir, nullptr, "./", "storage_dir"},
    {&P::tmp_dir, nullptr, "/tmp/", "tmp_dir"},
    {&P::backup_dir, nullptr, "/rori/", "backup_dir"},
    {&P::dev_flag, &P::storage_dir, "devflag.ini", "zigbee_dev_flag_ini_file"},
    {&P::devices, &P::storage_dir, "devices.txt", "zigbee_devices_table_file"},
    {&P::devices_back, &P::storage_dir, "devices1.txt", "zigbee_devices_table_back_file"},
    {&P::iaszone, &P::storage_dir, "iaszone.txt", "zigbee_iaszone_file"},
    {&P::unsettled, &P::storage_dir, "unsettled.txt", nullptr},
    {&P::net_info, &P::backup_dir, "zigbeeNetInfo.txt", "zigbee_zigbee_net_info_file"},
    {&P::net_info_bak, &P::backup_dir, "zigbeeNetInfo_bak.txt", "zigbee_zigbee_net_info_bak_file"},
    {&P::net_valid_flag, &P::backup_dir, "zigbee_net_valid_flag",
     "zigbee_zigbee_net_valid_flag_file"},
    {&P::gp_switches, &P::backup_dir, "zigbeeGpSwitches.txt", nullptr},
    {&P::recovery_info, &P::storage_dir, "zigbee_nwk_recovery_info.txt", nullptr},
};

struct STATE_S {
    STATE_S() {
        for (const PATH_S& path : PATHS) paths.*path.field = path.fallback;
    }
    std::mutex mtx;
    HOST_PATHS_S paths;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

void host_paths_set(const HOST_DIR_CFG_S& cfg) {
    HOST_PATHS_S paths;
    for (const auto& [field, folder, fallback, label] : PATHS) {
        if (folder) paths.*field = paths.*folder;
        // It fails only without a fallback.
        (void)rori_gw_host_set_storage_cfg_super(paths.*field, cfg.*field, fallback, !folder);
    }
    const std::lock_guard lock(state().mtx);
    state().paths = std::move(paths);
}

HOST_PATHS_S rori_gw_host_path_get() {
    const std::lock_guard lock(state().mtx);
    return state().paths;
}

void rori_gw_host_print_path() {
    const HOST_PATHS_S paths = rori_gw_host_path_get();
    for (const PATH_S& path : PATHS)
        if (path.label) PR_DEBUG("%s:%s", path.label, (paths.*path.field).c_str());
}

int host_file_read(const std::string& path, std::string& text) {
    const StoreFile file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file.is_open()) return errno == ENOENT ? OPRT_NOT_FOUND : OPRT_COM_ERROR;
    std::vector<uint8_t> bytes;
    if (read_file(file, bytes) != 0) return OPRT_COM_ERROR;
    text = text_of(bytes);
    return 0;
}
