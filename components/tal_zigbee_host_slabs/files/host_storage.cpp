#include "tal_zigbee_host_slabs/files/host_storage.h"

#include <atomic>
#include <cstdio>
#include <optional>
#include <utility>

#include "runtime/bytes.h"
#include "runtime/tal_file.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "storage/store_file.h"
#include "svc_rori_cloud/cloud_log.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/host_cbs.h"

namespace {

constexpr char RESET_DB[] = "zigbee_net_ncp_rst", RESET_KEY[] = "rst_count";
constexpr uint32_t RESET_DB_MAX = 1024;
constexpr uint8_t RESET_LOG_ID = 3;
constexpr size_t HISTORY_MAX = 5119;

// No fallback is empty, so this can't fail.
std::string path_of(std::string start, std::string_view configured, std::string_view fallback,
                    bool folder) {
    (void)rori_host_set_storage_cfg_super(start, configured, fallback, folder);
    return start;
}

TAL_ZG_HOST_STORAGE_S paths_of(const TAL_ZG_HOST_STORAGE_CFG_S& cfg) {
    TAL_ZG_HOST_STORAGE_S paths;
    paths.bin_dir = path_of({}, cfg.bin_dir, "/rori/", true);
    paths.storage_dir = path_of({}, cfg.storage_dir, "./", true);
    paths.tmp_dir = path_of({}, cfg.tmp_dir, "/tmp/", true);
    paths.backup_dir = path_of({}, cfg.backup_dir, "/rori/", true);
    paths.ota_dir = path_of(paths.tmp_dir, cfg.ota_dir_name, "ota-files", true);
    paths.ncp_image = path_of(paths.ota_dir, cfg.ncp_image_name, "NcpUpgrade.ota", false);
    paths.dev_image = path_of(paths.ota_dir, cfg.dev_image_name, "ZigbeeDevUpgrade.ota", false);
    paths.backup_image = paths.backup_dir + "NcpUpgrade_backup.ota";
    paths.backup_marker = paths.backup_dir + "coo_upgrating";
    paths.package_image = paths.backup_dir + "NcpUpgrade_backup65.ota";
    paths.package_marker = paths.backup_dir + "coo_upgdate65";
    return paths;
}

using KEY_AND_SEQUENCE = std::pair<ZB_KEY, uint8_t>;

struct STATE_S {
    TAL_ZG_HOST_STORAGE_S paths = paths_of({});
    std::atomic<bool> reset_db_told = false;
    std::optional<KEY_AND_SEQUENCE> last_key;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int open_reset_db() {
    const int ret = rcd_db_create(RESET_DB, RESET_DB_MAX);
    if (ret != 0) {
        PR_ERR("ERR: rcd_db_create fail, ret:%d", ret);
    } else if (!state().reset_db_told.exchange(true)) {
        PR_DEBUG("create zigbee_net_ncp_rst rcd file success.");
    }
    return ret;
}

std::string history_entry(const ZB_KEY& key, uint8_t sequence) {
    UNI_TM_S now;
    (void)uni_local_time_get(now);  // 1970 until the time is known
    std::string digits;
    for (const uint8_t& byte : key) digits += ' ' + uni_hex_to_ascs({&byte, 1});
    return uni_format(
        "Time:%04d-%02d-%02d %02d:%02d:%02d\nNwk Key:%s\nNwk Key Seq:0x%02X\n"
        "---------------------------------------(0)\n",
        now.tm_year + 1900, now.tm_mon + 1, now.tm_mday, now.tm_hour, now.tm_min, now.tm_sec,
        digits.c_str(), sequence);
}

int append_to_history(const std::string& entry) {
    std::vector<uint8_t> history;
    StoreFile file;
    int ret = open_file(NWK_KEY_HISTORY_FILE, file);
    if (ret == 0) ret = read_file(file, history);
    if (ret == OPRT_NOT_FOUND)
        ret = uni_fs_mkdir_all(std::filesystem::path(NWK_KEY_HISTORY_FILE).parent_path());
    if (ret < 0) {
        PR_ERR("ERR: open file failed:%s", NWK_KEY_HISTORY_FILE);
        return ret;
    }
    if (history.size() > HISTORY_MAX) {
        PR_WARN("Warn: file(%s) size over max, will cover", NWK_KEY_HISTORY_FILE);
        history.clear();
    }
    return replace_file(NWK_KEY_HISTORY_FILE, ByteWriter().bytes(history).text(entry).view());
}

}  // namespace

int tal_zg_host_storage_set(const TAL_ZG_HOST_STORAGE_CFG_S& cfg) {
    state().paths = paths_of(cfg);
    return 0;
}

const TAL_ZG_HOST_STORAGE_S& tal_zg_host_storage_get() {
    return state().paths;
}

const std::string& tal_zg_host_bin_dir_get() {
    return state().paths.bin_dir;
}

void tal_zg_host_path_print() {
    const TAL_ZG_HOST_STORAGE_S& paths = state().paths;
    PR_DEBUG("============ zigbee host path print ============");
    PR_DEBUG("bin_dir: %s", paths.bin_dir.c_str());
    PR_DEBUG("storage_dir: %s", paths.storage_dir.c_str());
    PR_DEBUG("tmp_dir: %s", paths.tmp_dir.c_str());
    PR_DEBUG("backup_dir: %s", paths.backup_dir.c_str());
    PR_DEBUG("============ zigbee host storage file path print ============");
    PR_DEBUG("NcpUpgrade_backup_ota_file: %s", paths.backup_image.c_str());
    PR_DEBUG("NcpUpgrade_backup65_ota_file: %s", paths.package_image.c_str());
    PR_DEBUG("coo_upgrating_file: %s", paths.backup_marker.c_str());
    PR_DEBUG("coo_upgdate65_file: %s", paths.package_marker.c_str());
    PR_DEBUG("============ zigbee host tmp file path print ============");
    PR_DEBUG("zigbee_ota_dir: %s", paths.ota_dir.c_str());
    PR_DEBUG("zigbee_ncp_ug_file: %s", paths.ncp_image.c_str());
    PR_DEBUG("zigbee_dev_ug_file: %s", paths.dev_image.c_str());
    PR_DEBUG("============ zigbee host ota file part print ============");
    PR_DEBUG("ota_file_name_part1: %s", "zb_ncp_ota1");
    PR_DEBUG("ota_file_name_part2: %s", "zb_ncp_ota2");
    PR_DEBUG("ota_file_name_part3: %s", "zb_ncp_ota3");
}

int rori_get_config_value_str(std::string& path, std::string_view text, bool add_slash) {
    if (text.empty()) {
        PR_ERR("ERROR:rori_get_config_value_str pram is null.\n");
        return OPRT_COM_ERROR;
    }
    path += text;
    if (add_slash && !path.ends_with('/')) path += '/';
    return 0;
}

int rori_host_set_storage_cfg_super(std::string& path, std::string_view configured,
                                    std::string_view fallback, bool add_slash) {
    return rori_get_config_value_str(path, configured.empty() ? fallback : configured, add_slash);
}

int tal_zg_host_reboot() {
    zb_call(host_operate_cbs().reboot);
    return 0;
}

int tal_zg_host_errno(int zg_errno) {
    const auto& send = host_operate_cbs().send_errno;
    return send ? send(zg_errno) : OPRT_COM_ERROR;
}

int tal_zg_host_ncp_rst_count_set(int32_t count) {
    if (const int ret = open_reset_db()) return ret;
    const int ret =
        rcd_entry_kv_write(RESET_DB, RESET_KEY, text_of(ByteWriter().le32(uint32_t(count)).view()));
    if (ret != 0) {
        PR_ERR("ERR: rcd_entry_kv_write set ncp_rst_count fail, ret:%d", ret);
    } else {
        PR_DEBUG("Success set ncp_rst_count:%d", count);
    }
    // A host in a process of its own has no log sequences.
    (void)log_seq_add_str_flush("zigbee", RESET_LOG_ID, LOG_SEQ_TEXT,
                                "ncp_rst_count:" + std::to_string(count));
    return ret;
}

int tal_zg_host_ncp_rst_count_get(int32_t& count) {
    if (const int ret = open_reset_db()) return ret;
    std::string value;
    const int ret = rcd_entry_kv_read(RESET_DB, RESET_KEY, value);
    if (ret != 0 && ret != OPRT_NOT_FOUND) {
        PR_ERR("ERR: rcd_entry_kv_read fail, %d", ret);
        return ret;
    }
    count = int32_t(ByteReader(value).le32());
    PR_DEBUG("get ncp rst count: %d ", count);
    return 0;
}

int tal_zg_host_nwk_key_history_add(const ZB_KEY& key, uint8_t sequence) {
    if (host_network_is_given_up(key)) return 0;  // until the radio gets another network
    std::optional<KEY_AND_SEQUENCE>& last = state().last_key;
    if (!uni_fs_is_exist(NWK_KEY_HISTORY_FILE)) {
        PR_DEBUG("create file, start save nwk_key.");
    } else if (!last || *last == KEY_AND_SEQUENCE(key, sequence)) {
        PR_DEBUG("%s",
                 last ? "nwk_key keep the same." : "GW reboot, file exist, stop save nwk_key.");
        last = {key, sequence};
        return 0;
    } else {
        PR_DEBUG("start save nwk_key.");
    }
    if (append_to_history(history_entry(key, sequence)) != 0) {
        PR_ERR("nwk_key save failed");
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("nwk_key save succ");
    last = {key, sequence};
    return 0;
}
