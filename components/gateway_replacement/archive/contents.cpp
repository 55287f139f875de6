#include "gateway_replacement/archive/contents.h"

#include <algorithm>
#include <ranges>
#include <vector>

#include "group_scene/group_scene_sto.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"

namespace {

using enum CONTENT_HOME_E;
using enum CONTENT_RULE_E;

// Each flag stands before its two files: read in this order, the file that it names
// is whole, however the owner saves meanwhile.
constexpr CONTENT_S DEVICE_TABLE[] = {
    {"dev_version_flag_file", storage, absence},
    {FILE_DEVICE_FLAG, storage, mirror, true},
    {FILE_DEVICES_0, storage, mirror},
    {FILE_DEVICES_1, storage, mirror},
};
constexpr CONTENT_S ZONES[] = {{FILE_ZONES, storage, mirror}};
constexpr CONTENT_S NETWORK[] = {
    {FILE_NETWORK_FLAG, backup, put, true},
    {FILE_NETWORK_1, backup},
    {FILE_NETWORK_0, backup},
};
constexpr CONTENT_S GP_SWITCHES[] = {{"zigbeeGpSwitches.txt", backup, mirror}};
constexpr CONTENT_S MARKERS[] = {
    {"engineer_dev_flag.ini", storage},
    {"normal_dev_flag.ini", storage},
    {"unsettled.txt", storage, mirror},
};
constexpr CONTENT_S RECORDS[] = {
    {.name = "sub_zg_devFile", .home = table, .source = "sub_zg_dev"},
    {.name = "zig_smb_set_fileFile", .home = table, .source = "zig_smb_set_file"},
};
constexpr CONTENT_S USER_DEVICES[] = {
    {.name = "zig_user_dev_file", .home = key, .source = "uz3-devices"},
};
constexpr CONTENT_S GROUPS[] = {
    {"grp_sce_flag_file", groups, mirror},
    {"grp_sce_save_file", groups, mirror},
    {"grp_sce_save_bak_file", groups, mirror},
};

// --- dumps

constexpr size_t KEY_MAX = 31;

struct DUMP_S {
    uint32_t rawdata_max = 0;
    std::vector<std::pair<std::string_view, std::string_view>> records = {};
};

std::optional<DUMP_S> parse_dump(std::string_view bytes) {
    ByteReader in(bytes);
    DUMP_S dump = {in.le32()};
    while (in.left() > 0) {
        ByteReader line(in.bytes(in.le32()));
        const std::string_view name = line.text(line.le32());
        const std::string_view value = line.text(line.le32());
        const bool is_key = !name.empty() && name.size() <= KEY_MAX && name.find('\0') == name.npos;
        if (!line.ok() || line.left() > 0 || !is_key) return std::nullopt;
        dump.records.emplace_back(name, value);
    }
    return in.ok() ? std::optional(dump) : std::nullopt;
}

// --- one row

std::string folder_of(const CONTENT_S& row) {
    if (row.home == groups) return group_scene_get_sto_path();
    const HOST_PATHS_S paths = rori_gw_host_path_get();
    return row.home == storage ? paths.storage_dir : paths.backup_dir;
}

int remove(const CONTENT_S& row) {
    const std::string folder = folder_of(row);
    return remove_file(folder + (folder.ends_with('/') ? "" : "/") + std::string(row.name));
}

int collect(const CONTENT_S& row, ARCHIVE& archive) {
    if (row.home != table && row.home != key)
        return rori_gw_flt_rpl_file_backup(row.name, folder_of(row), archive);
    std::string bytes;
    const int ret = row.home == table ? change_rcd_to_normal(row.source, bytes)
                                      : wd_common_read(row.source, bytes);
    if (ret == 0) archive.push_back({std::string(row.name), std::move(bytes)});
    return ret;
}

bool is_sound(const CONTENT_S& row, const ARCHIVE& archive) {
    const std::string* bytes = archive_find(archive, row.name);
    const std::string name(row.name);
    if (!bytes && row.required) {
        PR_ERR("path:%s not exist", name.c_str());
        return false;
    }
    if (!bytes || row.home != table || parse_dump(*bytes)) return true;
    PR_ERR("%s is damaged", name.c_str());
    return false;
}

int install(const CONTENT_S& row, const ARCHIVE& archive) {
    const std::string* bytes = archive_find(archive, row.name);
    if (!bytes) return row.rule == put ? 0 : remove(row);
    if (row.rule == absence) return 0;
    if (row.home == table) return change_normal_to_rcd(*bytes, row.source);
    if (row.home == key) return bytes->empty() ? 0 : wd_common_write(row.source, *bytes);
    return rori_gw_flt_rpl_file_restore(row.name, folder_of(row), archive);
}

int failed(const CONTENT_S& row, int ret) {
    PR_ERR("%s ret:%d", std::string(row.name).c_str(), ret);
    return ret;
}

}  // namespace

constinit const CONTENTS CONTENTS_DEVICE_TABLE = DEVICE_TABLE;
constinit const CONTENTS CONTENTS_ZONES = ZONES;
constinit const CONTENTS CONTENTS_NETWORK = NETWORK;
constinit const CONTENTS CONTENTS_GP_SWITCHES = GP_SWITCHES;
constinit const CONTENTS CONTENTS_MARKERS = MARKERS;
constinit const CONTENTS CONTENTS_RECORDS = RECORDS;
constinit const CONTENTS CONTENTS_USER_DEVICES = USER_DEVICES;
constinit const CONTENTS CONTENTS_GROUPS = GROUPS;

int contents_collect(CONTENTS_LIST lists, ARCHIVE& archive) {
    for (const CONTENT_S& row : std::views::join(lists)) {
        const int ret = collect(row, archive);
        const bool is_absent = ret == OPRT_TAR_NO_FILE || ret == OPRT_NOT_FOUND;
        if (ret != 0 && !is_absent) return failed(row, ret);
    }
    return 0;
}

ARCHIVE contents_select(CONTENTS_LIST lists, const ARCHIVE& archive) {
    ARCHIVE selected;
    for (const CONTENT_S& row : std::views::join(lists))
        if (const std::string* bytes = archive_find(archive, row.name))
            selected.push_back({std::string(row.name), *bytes});
    return selected;
}

bool contents_check(CONTENTS_LIST lists, const ARCHIVE& archive) {
    return std::ranges::all_of(std::views::join(lists),
                               [&](const CONTENT_S& row) { return is_sound(row, archive); });
}

int contents_install(CONTENTS_LIST lists, const ARCHIVE& archive) {
    for (const CONTENT_S& row : std::views::join(lists))
        if (const int ret = install(row, archive); ret != 0) return failed(row, ret);
    return 0;
}

int change_rcd_to_normal(std::string_view table_name, std::string& dump) {
    const std::string name(table_name);
    uint32_t rawdata_max = 0;
    if (const int ret = rcd_db_rawdata_max_get(name, rawdata_max); ret != 0) return ret;
    std::vector<std::string> keys;
    if (const int ret = rcd_entry_keys_get(name, keys); ret != 0) {
        PR_ERR("gw_fault_replace get rcd num fail, %s %d.", name.c_str(), ret);
        return ret;
    }
    PR_DEBUG("gw_fault_replace get rcd_num %s %d.", name.c_str(), int(keys.size()));
    if (keys.empty()) return OPRT_NOT_FOUND;
    PR_DEBUG("Get rcd max_len: %s %d", name.c_str(), int(rawdata_max));

    ByteWriter out;
    out.le32(rawdata_max);
    for (const std::string& record : keys) {
        std::string value;
        const int ret = rcd_entry_kv_read(name, record, value);
        if (ret == OPRT_NOT_FOUND) continue;  // deleted meanwhile
        if (ret != 0) return ret;
        const auto key_size = uint32_t(record.size()), value_size = uint32_t(value.size());
        out.le32(key_size + value_size + 8).le32(key_size).text(record);
        out.le32(value_size).text(value);
    }
    dump = text_of(out.view());
    return 0;
}

int change_normal_to_rcd(std::string_view bytes, std::string_view table_name) {
    const std::optional<DUMP_S> dump = parse_dump(bytes);
    if (!dump) return OPRT_INVALID_PARM;
    const std::string name(table_name);
    if (const int ret = rcd_db_create(name, dump->rawdata_max); ret != 0) {
        PR_ERR("Create fault_replace restore rcd fail, %s %d.", name.c_str(), ret);
        return ret;
    }
    for (const auto& [record, value] : dump->records) {
        const std::string shown = uni_printable(record);
        if (const int ret = rcd_entry_kv_write(name, record, value); ret != 0) {
            PR_ERR("rcd reload write error, rcd_name:%s key:%s.", name.c_str(), shown.c_str());
            return ret;
        }
        PR_DEBUG("rcd reload write success, rcd_name:%s key:%s.", name.c_str(), shown.c_str());
    }
    return 0;
}
