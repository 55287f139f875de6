#include "gateway_replacement/archive/staged.h"

#include <array>
#include <atomic>

#include "gateway_replacement/archive/contents.h"
#include "gateway_replacement/archive/device_entries.h"
#include "gateway_replacement/archive/device_list.h"
#include "gateway_replacement/states.h"
#include "runtime/tal_file.h"
#include "storage/live_file.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"
#include "tal_zigbee_host_slabs/files/table_files.h"

namespace {

using enum STAGED_E;

constexpr char BACKUP_KEY[] = "flt_rpl_key";

// --- what each one brings

// The archive tells which window was open when it was made.
int install_zones(const BACKUP_S& kept) {
    if (const int ret = contents_install({CONTENTS_ZONES}, kept.archive); ret != 0) return ret;
    std::vector<TAL_ZG_IAS_TABLE_S> zones = rori_gw_host_iaszone_table_load_cb();
    for (TAL_ZG_IAS_TABLE_S& zone : zones) zone.zone_status = ZB_ZONE_NOT_HEARD;
    return zones.empty() ? 0 : rori_gw_host_iaszone_table_save_cb(zones);
}

int install_backup(const BACKUP_S& kept) {
    int ret = flt_last_stat().set(E_LAST_STAT_RECOVER);
    if (ret == 0) ret = rori_gw_flt_rpl_sdk_cfg_restore(kept.archive);
    if (ret == 0 && kept.app_ver == CONTENTS_APP_VER)
        ret = contents_install({CONTENTS_RECORDS}, kept.archive);
    if (ret == 0) ret = install_zones(kept);
    if (ret != 0) return ret;
    return contents_install({CONTENTS_DEVICE_TABLE, CONTENTS_MARKERS, CONTENTS_USER_DEVICES},
                            kept.archive);
}

int install_own_files(const BACKUP_S& kept) {
    PR_DEBUG("load backup file.");
    const int ret = contents_install({CONTENTS_DEVICE_TABLE}, kept.archive);
    return ret != 0 ? ret : install_zones(kept);
}

int merge_device(const BACKUP_S& kept) {
    const std::optional<ZG_RPL_DEV_INFO_S> dev = __read_file_new_dev_info(kept.archive);
    return dev ? __append_dev_table_file(*dev) : OPRT_INVALID_PARM;
}

// --- the start

enum class FATE_E { wait, drop, install, install_and_drop };

// A state that can't be read now decides nothing.
FATE_E by_state(StoredState& state, int wanted, FATE_E then, FATE_E otherwise) {
    const std::optional<int> stat = state.read();
    return !stat ? FATE_E::wait : *stat == wanted ? then : otherwise;
}

struct ROW_S {
    STAGED_E which;
    const char* name;
    FATE_E (*fate)();
    int (*install)(const BACKUP_S&);
};

constexpr ROW_S ROWS[] = {
    {backup, "gw_fr_download",
     [] {
         return by_state(flt_rpl_stat(), E_FLT_RPL_STAT_RESTORE_STAGE2, FATE_E::install,
                         FATE_E::drop);
     },
     install_backup},
    {other_network, "gw_fr.tar",
     [] { return by_state(dev_rpl_stat(), DEV_RPL_STAT_B_PRE, FATE_E::install, FATE_E::drop); },
     install_zones},
    {own_files, "backup.tar",
     [] {
         return by_state(dev_rpl_stat(), DEV_RPL_STAT_NORMAL, FATE_E::install_and_drop,
                         FATE_E::wait);
     },
     install_own_files},
    {new_device, "dev_fr.tar", [] { return FATE_E::install_and_drop; }, merge_device},
};

std::array<std::atomic<bool>, std::size(ROWS)> has_failed;

std::string path_of(STAGED_E which) {
    return rori_gw_host_path_get().backup_dir + ROWS[size_t(which)].name;
}

int settle(const ROW_S& row) {
    const FATE_E fate = row.fate();
    if (fate == FATE_E::wait) return 0;
    if (fate == FATE_E::drop) return staged_remove(row.which);

    BACKUP_S kept;
    int ret = staged_read(row.which, kept);
    if (ret == OPRT_NOT_FOUND && fate == FATE_E::install_and_drop) return 0;
    if (ret == 0) ret = row.install(kept);
    if (ret == 0) ret = rcd_db_save_all();
    return ret == 0 && fate == FATE_E::install_and_drop ? staged_remove(row.which) : ret;
}

}  // namespace

void staged_install() {
    for (const ROW_S& row : ROWS) {
        // A disk that has failed once may work again, and half an install serves nobody.
        int ret = settle(row);
        if (ret != 0) ret = settle(row);
        if (ret != 0) PR_ERR("%s is not installed: %d", row.name, ret);
        has_failed[size_t(row.which)] = ret != 0;
    }
}

bool staged_has_failed(STAGED_E which) {
    return has_failed[size_t(which)];
}

int staged_backup_keep(std::string_view file, std::string_view key) {
    const int ret = stored_text_write(BACKUP_KEY, key);
    return ret != 0 ? ret : replace_file(path_of(backup), bytes_of(file));
}

int staged_keep(STAGED_E which, const ARCHIVE& archive) {
    PR_DEBUG("tar_path:%s.", path_of(which).c_str());
    return replace_file(path_of(which), bytes_of(ty_tar_finalize(archive)));
}

int staged_read(STAGED_E which, BACKUP_S& kept) {
    if (!uni_fs_is_exist(path_of(which))) return OPRT_NOT_FOUND;
    std::string file;
    if (const int ret = rori_iot_read_file(path_of(which), file); ret != 0) return ret;

    if (which == backup) {
        std::string key;
        const bool opens = stored_text_read(BACKUP_KEY, key) == 0 &&
                           backup_file_open(file, key, kept) == BACKUP_OPEN_E::opened;
        return opens ? 0 : OPRT_COM_ERROR;
    }
    std::optional<ARCHIVE> archive = ty_tar_read(file);
    if (archive) kept = {std::move(*archive)};
    return archive ? 0 : OPRT_COM_ERROR;
}

int staged_remove(STAGED_E which) {
    const int ret = remove_file(path_of(which));
    return ret == 0 && which == backup ? wd_common_delete(BACKUP_KEY) : ret;
}
