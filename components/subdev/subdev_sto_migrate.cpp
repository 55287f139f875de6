#include "subdev/subdev_sto_migrate.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "gw_cntl/dp_types.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "storage/gw_records.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_sto.h"

namespace {

constexpr std::string_view OLD_KEY_PREFIX = "ddi-";
constexpr std::string_view OLD_TABLE = "sub_dev_ddi";
constexpr size_t SCHEMA_ID_MAX = 16;

// Says that the types are recoded. The data version can't: it is stored later,
// and a second recode would turn 5 into 1 into 9.
constexpr std::string_view RECODED_KEY = "sub_dev_recoded";

std::string own_schema_id() {
    GW_DI di;
    if (wd_gw_desc_if_read(di) != 0 || di.s_id.empty())
        PR_DEBUG("schema id not found");
    else
        PR_DEBUG("gw schema id %s", di.s_id.c_str());
    return di.s_id;
}

// What the table holds already is newer.
bool put(std::string_view table, const std::string& key, std::string_view value) {
    if (bool exists = false; rcd_entry_kv_is_exist(table, key, exists) == 0) return true;
    const int ret = rcd_entry_kv_write(table, key, value);
    if (ret != 0) PR_ERR("rcd_entry_kv_write %s fail %d.", key.c_str(), ret);
    return ret == 0;
}

// --- from the key-value store

bool move_schema(const std::string& schema_id, std::set<std::string>& moved) {
    std::string schema;
    if (const int ret = wd_common_read(schema_id, schema); ret != 0) {
        PR_NOTICE("schema read  %s %d maybe not exist", schema_id.c_str(), ret);
        return ret == OPRT_NOT_FOUND || ret == KVS_DAMAGED;  // the cloud has it
    }
    PR_NOTICE("move schema %s", schema_id.c_str());
    moved.insert(schema_id);
    return put(SUBDEV_DB_SCHEMAS, schema_id, schema);
}

// True also for a record that will never be of use.
bool move_device(const std::string& text, std::set<std::string>& schemas) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) PR_ERR("ty_cJSON_Parse error,string:%s", OLD_KEY_PREFIX.data());
    const std::string id = json_string(root.get(), "id");
    const std::string schema_id = json_string(root.get(), "s_id");
    if (id.empty() || id.size() > DEV_ID_LEN || schema_id.empty() ||
        schema_id.size() > SCHEMA_ID_MAX) {
        PR_ERR("__get_dev_id_schema fail %d. omit", root ? OPRT_INVALID_PARM : OPRT_BAD_JSON);
        return true;
    }
    PR_NOTICE("move ddi %s", id.c_str());
    const bool has_schema = move_schema(schema_id, schemas);
    return put(SUBDEV_DB_DEVICES, id, text) && has_schema;
}

// The schemas go first: only the records tell which keys they have.
void delete_old_keys(const std::set<std::string>& schemas) {
    const std::string own = own_schema_id();
    for (const std::string& schema_id : schemas) {
        if (schema_id == own)
            PR_NOTICE("schema id is also gw. so keep in kv db.");
        else if (wd_common_delete(schema_id) != 0)
            return;
    }
    if (wd_common_fuzzy_delete(OLD_KEY_PREFIX) != 0) return;
    PR_NOTICE("need rebuild");
    (void)wd_common_rebuild();  // only gives room back
}

void migrate_keys() {
    std::set<std::string> schemas;
    bool whole = true;
    int index = 1;
    int ret = 0;
    while (ret == 0 || ret == KVS_DAMAGED) {
        std::string text;
        ret = wd_common_fuzzy_read(OLD_KEY_PREFIX, index, text);
        if (ret == 0) whole = move_device(text, schemas) && whole;
        if (ret == KVS_DAMAGED) ++index;
    }
    PR_DEBUG("ddi fuzzy read  %d. maybe not exist", ret);
    if (index > 1 && whole && ret == OPRT_NOT_FOUND && rcd_db_save_all() == 0)
        delete_old_keys(schemas);
}

// --- from the plain table

// -6: there is none.
int open_old_table(uint32_t table_bytes) {
    bool exists = false;
    if (const int ret = rcd_db_is_exist(OLD_TABLE, exists); ret != 0) return ret;
    if (!exists) {
        PR_DEBUG("old plain db not exist ");
        return OPRT_NOT_FOUND;
    }
    const int ret = rcd_db_create(OLD_TABLE, table_bytes);
    if (ret != 0) PR_ERR("rcd_db_create  fail %d.", ret);
    return ret;
}

bool move_plain(const std::string& key) {
    PR_NOTICE("trans %s", key.c_str());
    std::string text;
    const int ret = rcd_entry_kv_read(OLD_TABLE, key, text);
    if (ret == 0) return put(SUBDEV_DB_DEVICES, key, text);
    PR_ERR("rcd_entry_kv_read %s fail %d.", key.c_str(), ret);
    return ret == OPRT_RCD_DAMAGED;
}

void migrate_table(uint32_t table_bytes) {
    std::vector<std::string> keys;
    if (open_old_table(table_bytes) != 0 || rcd_entry_keys_get(OLD_TABLE, keys) != 0) return;
    PR_NOTICE("plain subdev num is %u", unsigned(keys.size()));
    const bool whole = size_t(std::ranges::count_if(keys, move_plain)) == keys.size();
    if (whole && rcd_db_save_all() == 0) (void)rcd_db_drop(OLD_TABLE);  // else at the next start
}

// --- device types

bool recode(uint8_t& tp) {
    constexpr struct { uint8_t old_tp, tp; } TYPES[] = {{1, 9}, {2, 3}, {5, 1}};
    for (const auto& type : TYPES) {
        if (type.old_tp != tp) continue;
        tp = type.tp;
        return true;
    }
    return false;
}

int recode_record(DEV_IF_S dev) {
    if (!recode(dev.tp)) {
        PR_ERR("unknown old sub-dev type %d", dev.tp);
        return 0;
    }
    for (SUBDEV_ATTR_S& part : std::span(dev.attr).first(dev.attr_num)) {
        if (subdev_attr_is_lost(part) || recode(part.tp)) continue;
        PR_ERR("unknown old sub-dev attach type %d", part.tp);
        return 0;
    }
    const int ret = subdev_sto_if_write(dev);
    if (ret != 0) PR_ERR("subdev_sto_if_write %s %d", dev.id.c_str(), ret);
    return ret;
}

int recode_all() {
    int ret = 0;
    const int read =
        subdev_sto_if_read_all([&](const DEV_IF_S& dev) { return ret = recode_record(dev); });
    if (ret == 0) ret = read;
    if (ret == 0) ret = rcd_db_save_all();
    if (ret == 0) ret = wd_common_write(RECODED_KEY, "1");
    if (ret != 0 && rcd_file_recovery(SUBDEV_DB_DEVICES) != 0) PR_ERR("rcd_file_recovery error");
    return ret;
}

}  // namespace

void subdev_sto_migrate(uint32_t table_bytes) {
    migrate_keys();
    migrate_table(table_bytes);
}

int subdev_sto_drop_old(uint32_t table_bytes) {
    if (const int ret = wd_common_fuzzy_delete(OLD_KEY_PREFIX); ret != 0) return ret;
    const int ret = open_old_table(table_bytes);
    if (ret == OPRT_NOT_FOUND) return 0;
    return ret == 0 ? rcd_db_drop(OLD_TABLE) : ret;
}

int subdev_sto_gw_schema_restore() {
    const std::string schema_id = own_schema_id();
    if (schema_id.empty()) return 0;
    std::string schema;
    if (wd_gw_schema_read(schema_id, schema) == 0) {
        PR_DEBUG("schema value is ok");
        return 0;
    }
    if (subdev_sto_schema_read(schema_id, schema) != 0) {
        PR_NOTICE("schema value not found in rcd");
        return 0;
    }
    PR_NOTICE("gw schema value write to kv db");
    if (const int ret = wd_gw_schema_write(schema_id, schema); ret != 0) {
        PR_ERR("wd_gw_schema_write schema err %d", ret);
        return 0;
    }
    std::string version;
    if (subdev_sto_schema_ver_read(schema_id, version) != 0) return 0;
    if (const JSON_PTR record(cJSON_Parse(version.c_str())); cJSON_IsObject(record.get()))
        version = json_string(record.get(), "version");
    if (const int ret = version.empty() ? 0 : wd_gw_schema_write_ver(schema_id, version); ret != 0)
        PR_ERR("wd_gw_schema_write_ver err %d", ret);
    return 0;
}

int subdev_sto_old_type_upgrade() {
    GW_DI di;
    if (wd_gw_desc_if_read(di) != 0 || di.cadv.empty()) {
        PR_NOTICE("cad_ver not found");
        return 0;
    }
    if (di.cadv > "1.0.2") return 0;

    std::string mark;
    const int ret = wd_common_read(RECODED_KEY, mark);
    if (ret == OPRT_NOT_FOUND) return subdev_sto_if_safe_run(recode_all);
    // The power may have failed before the copy of the old table was removed.
    return ret == 0 || ret == KVS_DAMAGED ? rcd_file_backup_remove(SUBDEV_DB_DEVICES) : ret;
}
