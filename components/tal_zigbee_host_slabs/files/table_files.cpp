#include "tal_zigbee_host_slabs/files/table_files.h"

#include <algorithm>
#include <cstdio>
#include <optional>

#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_file.h"
#include "runtime/uni_text.h"
#include "storage/store_file.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"
#include "tal_zigbee_host_slabs/files/table_text.h"
#include "tal_zigbee_host_slabs/host_config.h"

namespace {

using DEVICES = std::vector<TAL_ZG_DEVICE_TABLE_S>;

constexpr int FILE_OPEN_FAILED = -27;

// What the version file holds.
enum CONVERSION_E : uint32_t { NOT_BEGUN = 0, BACKED_UP = 1, CONVERTED = 2, FINISHED = 3 };

std::optional<uint32_t> read_number(const std::string& path) {
    std::string text;
    unsigned number = 0;
    if (host_file_read(path, text) != 0 || std::sscanf(text.c_str(), "%8x", &number) != 1)
        return std::nullopt;
    return number;
}

int write_number(const std::string& path, uint32_t number) {
    const std::string text = uni_format("%x", number);
    return replace_file(path, bytes_of(text)) == 0 ? 0 : HOST_FLAG_WRITE_FAILED;
}

bool holds(const std::string& path, const std::string& text) {
    std::string stored;
    return host_file_read(path, stored) == 0 && stored == text;
}

std::string table_file(uint32_t flag) {
    const HOST_PATHS_S paths = rori_gw_host_path_get();
    return flag & 1 ? paths.devices_back : paths.devices;
}

std::string backup_file(uint32_t flag) {
    return rori_gw_host_path_get().storage_dir + (flag & 1 ? "dev_bak2.txt" : "dev_bak1.txt");
}

std::string version_file() {
    return rori_gw_host_path_get().storage_dir + "dev_version_flag_file";
}

int set_conversion(uint32_t state) {
    return rori_gw_host_dev_version_flag_set(version_file(), state);
}

size_t flagged_clusters() {
    return read_number(version_file()) >= CONVERTED ? ZB_DEVICE_CLUSTERS : TABLE_OLD_CLUSTERS;
}

// The version file can be lost or wrong, so it only says which form to try first.
std::optional<DEVICES> parse_either_form(const std::string& text) {
    const size_t flagged = flagged_clusters();
    if (auto entries = device_table_parse(text, flagged)) return entries;
    return device_table_parse(text, ZB_DEVICE_CLUSTERS + TABLE_OLD_CLUSTERS - flagged);
}

std::optional<DEVICES> load_table(const std::string& path) {
    PR_DEBUG("read device table from file: %s.", path.c_str());
    std::string text;
    if (host_file_read(path, text) != 0) {
        PR_WARN("Failed to open device table %s ", path.c_str());
        return std::nullopt;
    }
    auto entries = parse_either_form(text);
    if (!entries) PR_ERR("device table %s is damaged", path.c_str());
    return entries;
}

int write_table(const std::string& path, const std::string& text, size_t count) {
    PR_DEBUG("save device table to file: %s. num %zu", path.c_str(), count);
    if (replace_file(path, bytes_of(text)) == 0) return 0;
    PR_ERR("fopen devices txt error");
    return FILE_OPEN_FAILED;
}

// --- the conversion

int copy_file(const std::string& from, const std::string& to) {
    std::string text;
    const int ret = host_file_read(from, text);
    if (ret == OPRT_NOT_FOUND) PR_DEBUG("size is zero,only new txt.");
    if (ret == 0 && text.empty()) {
        PR_DEBUG("size is zero,skip.");
        return 0;
    }
    if (ret == OPRT_COM_ERROR || replace_file(to, bytes_of(text)) != 0) {
        PR_ERR("File Open Fails:%s", (ret == OPRT_COM_ERROR ? from : to).c_str());
        return FILE_OPEN_FAILED;
    }
    PR_DEBUG("copy to bak file success.");
    return 0;
}

int back_up(uint32_t file) {
    return copy_file(table_file(file), backup_file(file));
}

int bring_back(uint32_t file) {
    if (!uni_fs_is_exist(backup_file(file))) return 0;
    return copy_file(backup_file(file), table_file(file));
}

// A damaged file stays as it is: it must not hold up the other one.
int convert(uint32_t file) {
    const std::string path = table_file(file);
    if (!uni_fs_is_exist(path)) {
        PR_DEBUG("%s not exist.skip", path.c_str());
        return 0;
    }
    const auto entries = load_table(path);
    return entries ? write_table(path, device_table_text(*entries), entries->size()) : 0;
}

int remove_backup(uint32_t file) {
    return remove_file(backup_file(file));
}

int for_both(int (*step)(uint32_t file)) {
    const int ret = step(0);
    return ret != 0 ? ret : step(1);
}

int run_conversion(uint32_t state) {
    if (state > FINISHED) {
        PR_ERR("version flag error:%u.", state);
        return -1;
    }
    if (state == BACKED_UP) {  // an earlier run was cut short
        if (!uni_fs_is_exist(backup_file(0)) && !uni_fs_is_exist(backup_file(1))) {
            PR_ERR("not exist bak device.txt.");
            return 1;
        }
        if (const int ret = for_both(bring_back); ret != 0) return ret;
    }
    constexpr int (*STEP_FROM[])(uint32_t) = {back_up, convert, remove_backup};
    for (; state < FINISHED; ++state) {
        if (state == CONVERTED) PR_DEBUG("delete bak files.");
        if (const int ret = for_both(STEP_FROM[state]); ret != 0) return ret;
        if (const int ret = set_conversion(state + 1); ret != 0) return ret;
    }
    return 0;
}

int check_form() {
    const auto state = read_number(version_file());
    PR_DEBUG("rt:%d,versionFlag:%u.", state.has_value(), state.value_or(0));
    if (state == FINISHED) return 0;
    if (!uni_fs_is_exist(table_file(0)) && !uni_fs_is_exist(table_file(1))) {
        PR_DEBUG("not exist device.txt.");
        return set_conversion(FINISHED);
    }
    if (!state) PR_DEBUG("not exist dev version flag.");
    if (!rori_gw_host_config_get().dev_txt_sta) {
        PR_DEBUG("devices_txt_state is false.");
        return set_conversion(FINISHED);
    }
    return run_conversion(state.value_or(NOT_BEGUN));
}

}  // namespace

uint32_t rori_gw_host_dev_flag_get() {
    return read_number(rori_gw_host_path_get().dev_flag).value_or(0);
}

std::string rori_gw_host_get_dev_file_name() {
    return table_file(rori_gw_host_dev_flag_get());
}

std::string rori_gw_host_get_dev_file0_name() {
    return table_file(0);
}

std::string rori_gw_host_get_dev_file1_name() {
    return table_file(1);
}

int rori_gw_host_device_table_save_cb(std::span<const TAL_ZG_DEVICE_TABLE_S> entries) {
    const std::string text = device_table_text(entries);
    const uint32_t flag = rori_gw_host_dev_flag_get();
    if (holds(table_file(flag), text)) return 0;
    // Or the next start would bring the backups of a failed conversion back over this save.
    if (read_number(version_file()) == BACKED_UP)
        if (const int ret = set_conversion(CONVERTED); ret != 0) return ret;

    const uint32_t flipped = flag ^ 1;
    const auto count = std::ranges::count_if(entries, &TAL_ZG_DEVICE_TABLE_S::in_use);
    if (const int ret = write_table(table_file(flipped), text, count); ret != 0) return ret;
    PR_DEBUG("devices part:%u,bit:%d,fileFlag is %u", flipped & 1, 0, flipped);
    const int ret = write_number(rori_gw_host_path_get().dev_flag, flipped);
    if (ret != 0) PR_ERR("write devflag.ini error:%d", ret);
    return ret;
}

// The older copy goes first: alone, it would be loaded.
int rori_gw_host_device_table_delete_cb() {
    const uint32_t flag = rori_gw_host_dev_flag_get();
    int ret = 0;
    for (const auto& path :
         {table_file(flag ^ 1), table_file(flag), rori_gw_host_path_get().dev_flag})
        ret = std::min(ret, remove_file(path));
    return ret;
}

DEVICES rori_gw_host_device_table_load_cb() {
    (void)rori_gw_host_device_table_load_pre();  // logged; either form can be read
    const uint32_t flag = rori_gw_host_dev_flag_get();
    auto entries = load_table(table_file(flag));
    if (!entries) entries = load_table(table_file(flag ^ 1)).value_or(DEVICES{});
    for (TAL_ZG_DEVICE_TABLE_S& entry : *entries) {
        entry.state = ZB_DEVICE_JOINED;
        entry.last_message_ms = uint32_t(plat_now_ms());
    }
    PR_DEBUG("read device table number %zu", entries->size());
    return std::move(*entries);
}

int rori_gw_host_device_table_load_pre() {
    const int ret = check_form();
    if (ret != 0) PR_ERR("ret:%d", ret);
    PR_DEBUG("max_cluster_id_num:%zu.", flagged_clusters());
    return ret;
}

int rori_gw_host_dev_version_flag_set(const std::string& path, uint32_t state) {
    PR_DEBUG("set version fileFlag is %u", state);
    return write_number(path, state);
}

int rori_gw_host_iaszone_table_save_cb(std::span<const TAL_ZG_IAS_TABLE_S> entries) {
    const std::string path = rori_gw_host_path_get().iaszone;
    const std::string text = zone_table_text(entries);
    if (holds(path, text)) return 0;
    PR_DEBUG("save ias tabel to file: %s", path.c_str());
    const int ret = replace_file(path, bytes_of(text));
    if (ret != 0) PR_ERR("zigbee_iaszone_txt_file:%s open fail", path.c_str());
    return ret;
}

int rori_gw_host_iaszone_table_clear_cb() {
    return replace_file(rori_gw_host_path_get().iaszone, {});
}

std::vector<TAL_ZG_IAS_TABLE_S> rori_gw_host_iaszone_table_load_cb() {
    const std::string path = rori_gw_host_path_get().iaszone;
    std::string text;
    if (host_file_read(path, text) != 0) {
        PR_WARN("fopen ias table file error %s", path.c_str());
        return {};
    }
    PR_DEBUG("read ias table file %s", path.c_str());
    auto entries = zone_table_parse(text);
    PR_DEBUG("read ias zone table number %zu", entries.size());
    return entries;
}
