#include "storage/rcd_db.h"

#include "runtime/tal_log.h"
#include "storage/rcd_store.h"

namespace {

// Never destroyed: threads may still use it while the process exits.
RcdStore& store() {
    static auto* st = new RcdStore;
    return *st;
}

int check_key(std::string_view key) {
    if (!key.empty() && key.size() <= RCD_KEY_LEN_MAX && key.find('\0') == key.npos) return 0;
    if (key.empty())
        PR_ERR("[ty_rcd] err:key can't be null.");
    else
        PR_ERR("[ty_rcd] err:key length out of limit:%zu.", RCD_KEY_LEN_MAX);
    return OPRT_INVALID_PARM;
}

}  // namespace

int rcd_db_init(std::string_view path) {
    return store().init(path);
}

int rcd_db_create(std::string_view name, uint32_t rawdata_max) {
    return store().create(name, rawdata_max, {});
}

int rcd_db_create_ext(std::string_view name, uint32_t rawdata_max, const RCD_DB_EXT_S& ext) {
    return store().create(name, rawdata_max, ext);
}

int rcd_db_drop(std::string_view name) {
    return store().drop(name);
}

int rcd_db_names_get(std::vector<std::string>& names) {
    return store().names(names);
}

int rcd_db_is_exist(std::string_view name, bool& exists) {
    return store().is_exist(name, exists);
}

int rcd_db_rawdata_max_get(std::string_view name, uint32_t& rawdata_max) {
    const int ret =
        store().with(name, [&](RcdTable& table) { return table.rawdata_max_get(rawdata_max); });
    return ret == 0 ? 0 : OPRT_NOT_FOUND;
}

int rcd_db_save_all() {
    return store().save_all();
}

int rcd_entry_kv_is_exist(std::string_view name, std::string_view key, bool& exists) {
    return store().with(name, [&](RcdTable& table) { return table.exists(key, exists); });
}

int rcd_entry_kv_read(std::string_view name, std::string_view key, std::string& value) {
    if (const int ret = check_key(key); ret != 0) return ret;
    return store().with(name, [&](RcdTable& table) { return table.read(key, value); });
}

int rcd_entry_kv_write(std::string_view name, std::string_view key, std::string_view value) {
    if (const int ret = check_key(key); ret != 0) return ret;
    if (value.empty()) {
        PR_ERR("[ty_rcd] err:data_len is 0.");
        return OPRT_INVALID_PARM;
    }
    return store().with(name, [&](RcdTable& table) { return table.write(key, value); });
}

int rcd_entry_kv_delete(std::string_view name, std::string_view key) {
    if (const int ret = check_key(key); ret != 0) return ret;
    return store().with(name, [&](RcdTable& table) { return table.remove(key); });
}

int rcd_entry_num_get(std::string_view name, uint32_t& num) {
    return store().with(name, [&](RcdTable& table) { return table.num(num); });
}

int rcd_entry_keys_get(std::string_view name, std::vector<std::string>& keys) {
    return store().with(name, [&](RcdTable& table) { return table.keys(keys); });
}

int rcd_entry_lseek(std::string_view name, int offset, RCD_WHENCE_E whence) {
    return store().with(name, [&](RcdTable& table) { return table.seek(offset, whence); });
}

int rcd_entry_read(std::string_view name, std::string& value) {
    return store().with(name, [&](RcdTable& table) { return table.read_cursor(nullptr, value); });
}

int rcd_entry_read_next(std::string_view name, std::string& value) {
    return store().with(name, [&](RcdTable& table) { return table.read_next(nullptr, value); });
}

int rcd_entry_read_with_key(std::string_view name, std::string& key, std::string& value) {
    return store().with(name, [&](RcdTable& table) { return table.read_cursor(&key, value); });
}

int rcd_entry_read_next_with_key(std::string_view name, std::string& key, std::string& value) {
    return store().with(name, [&](RcdTable& table) { return table.read_next(&key, value); });
}

int rcd_file_backup(std::string_view name) {
    return store().with(name, [](RcdTable& table) { return table.copy_make(); });
}

int rcd_file_recovery(std::string_view name) {
    return store().with(name, [](RcdTable& table) { return table.copy_restore(); });
}

int rcd_file_backup_remove(std::string_view name) {
    return store().copy_remove(name);
}

int rcd_file_backup_check(std::string_view name) {
    return store().copy_check(name);
}
