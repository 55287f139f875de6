#include "infrared/blaster/ir_storage.h"

#include <algorithm>
#include <vector>

#include "infrared/library_record.h"
#include "runtime/tal_log.h"
#include "storage/rcd_db.h"

namespace {

constexpr size_t KEY_MAX_SIZE = 31;
constexpr std::string_view TEXT_KEYS[] = {"lang", "header", "name"};

// Empty, which the record store refuses with -2, for an id that is unfit.
std::string db_of(std::string_view vir_id) {
    if (ir_is_sound_id(vir_id)) return "vir_" + std::string(vir_id);
    PR_ERR("param is invalid.");
    return {};
}

bool is_fixed(std::string_view key) {
    return key == "key_num" || std::ranges::count(TEXT_KEYS, key) > 0;
}

}  // namespace

int ir_storage_exist(std::string_view vir_id) {
    bool exists = false;
    return rcd_db_is_exist(db_of(vir_id), exists) == OPRT_OK && exists ? OPRT_OK
                                                                       : OPRT_INVALID_PARM;
}

int ir_storage_open(std::string_view vir_id, uint32_t kib) {
    const std::string db = db_of(vir_id);
    if (const int ret = rcd_db_create(db, kib << 10)) return ret;
    uint32_t count = 0;
    if (const int ret = rcd_entry_num_get(db, count)) {
        PR_ERR("rcd_entry_num_get error, op_ret = %d", ret);
        return OPRT_COM_ERROR;
    }
    if (count > 0) return OPRT_OK;
    PR_WARN("rcd[%s] is not valid, drop it", db.c_str());
    (void)rcd_db_drop(db);  // it is of no use either way
    return OPRT_COM_ERROR;
}

int ir_storage_create(std::string_view vir_id, uint32_t kib) {
    const int ret = ir_storage_destroy(vir_id);
    return ret == OPRT_OK ? rcd_db_create(db_of(vir_id), kib << 10) : ret;
}

int ir_storage_destroy(std::string_view vir_id) {
    const std::string db = db_of(vir_id);
    if (db.empty()) return OPRT_INVALID_PARM;
    if (ir_storage_exist(vir_id) != OPRT_OK) {
        PR_DEBUG("no record now");
        return OPRT_OK;
    }
    const int ret = rcd_db_create(db, 1 << 20);  // only an open one can be dropped
    return ret == OPRT_OK ? rcd_db_drop(db) : ret;
}

int ir_storage_key_exist(std::string_view vir_id, std::string_view key) {
    bool exists = false;
    const int ret = rcd_entry_kv_is_exist(db_of(vir_id), key, exists);
    return ret == OPRT_OK && exists ? OPRT_OK : OPRT_INVALID_PARM;
}

int ir_storage_read(std::string_view vir_id, std::string_view key, std::string& value) {
    return rcd_entry_kv_read(db_of(vir_id), key, value);
}

int ir_storage_write(std::string_view vir_id, std::string_view key, std::string_view value) {
    return rcd_entry_kv_write(db_of(vir_id), key, value);
}

int ir_storage_delete(std::string_view vir_id, std::string_view key) {
    return rcd_entry_kv_delete(db_of(vir_id), key);
}

int ir_storage_read_all(std::string_view vir_id, const IR_STORAGE_VISIT_CB& visit) {
    std::vector<std::string> keys;
    if (const int ret = rcd_entry_keys_get(db_of(vir_id), keys)) return ret;
    for (const std::string& key : keys) {
        std::string value;
        if (const int ret = ir_storage_read(vir_id, key, value)) return ret;
        if (visit(key, value) != 0) break;
    }
    return OPRT_OK;
}

bool ir_storage_takes_key(std::string_view name) {
    return !name.empty() && name.size() <= KEY_MAX_SIZE && !is_fixed(name);
}

int ir_storage_code_file(std::string_view vir_id, std::string& text) {
    std::string texts, keys;
    int count = 0;
    const int ret =
        ir_storage_read_all(vir_id, [&](const std::string& key, const std::string& value) {
            if (!is_fixed(key))
                keys += ",\"key" + std::to_string(++count) + "\":" + value;
            else if (key != "key_num")
                texts += ',' + json_quoted(key) + ':' + json_quoted(value);
            return 0;
        });
    if (ret != OPRT_OK) return ret;
    text = R"({"vir_id":)" + json_quoted(vir_id) + R"(,"key_num":)" + std::to_string(count) +
           texts + keys + '}';
    return OPRT_OK;
}
