#include "scene_linkage/store/rule_storage.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>
#include <utility>
#include <vector>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/store/old_formats.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_core.h"

namespace {

constexpr std::string_view KEY_COUNT = "cnt";
constexpr std::string_view KEY_TIME = "last_time";
constexpr size_t META_VALUE_BYTES = 16;
constexpr uint32_t BYTES_PER_DEVICE = 16384;
constexpr uint32_t DEFAULT_DEVICES = 200;

struct TABLE_S {
    const char* name;
    LINKAGE_STO_META_S meta = {};
};

struct STATE_S {
    std::atomic<bool> inited = false;
    std::atomic<bool> migrate = false;
    std::mutex mtx;  // guards the tables, here and in the record store
    TABLE_S tables[LINKAGE_RULE_NUM] = {{"linkage_0"}, {"linkage_1"}};
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- one table

int rule_ids(const TABLE_S& table, std::vector<std::string>& ids) {
    const int ret = rcd_entry_keys_get(table.name, ids);
    std::erase_if(ids, [](const std::string& key) { return key == KEY_COUNT || key == KEY_TIME; });
    return ret;
}

bool has_key(const TABLE_S& table, std::string_view key) {
    bool exists = false;
    return rcd_entry_kv_is_exist(table.name, key, exists) == 0 && exists;
}

int read_number(const TABLE_S& table, std::string_view key, uint32_t& number) {
    std::string text;
    const int ret = rcd_entry_kv_read(table.name, key, text);
    number = uint32_t(std::strtoll(text.c_str(), nullptr, 10));
    return ret;
}

int write_number(const TABLE_S& table, std::string_view key, uint32_t number) {
    std::string text = std::to_string(int32_t(number));
    text.resize(META_VALUE_BYTES);
    return rcd_entry_kv_write(table.name, key, text);
}

int write_meta(const TABLE_S& table) {
    const int ret = write_number(table, KEY_COUNT, table.meta.cnt);
    return ret != 0 ? ret : write_number(table, KEY_TIME, table.meta.last_time);
}

int create(const TABLE_S& table) {
    const int limit = subdev_limit_get_max();
    const uint32_t devices = limit > 0 ? uint32_t(limit) : DEFAULT_DEVICES;
    const int ret = rcd_db_create(table.name, devices * BYTES_PER_DEVICE);
    if (ret != 0) PR_ERR("rcd_db_create fail: %d", ret);
    return ret;
}

int open_table(TABLE_S& table) {
    if (const int ret = create(table); ret != 0) return ret;
    std::vector<std::string> ids;
    if (const int ret = rule_ids(table, ids); ret != 0) return ret;
    LINKAGE_STO_META_S& meta = table.meta;
    meta.real_cnt = uint32_t(ids.size());
    const int count_ret = read_number(table, KEY_COUNT, meta.cnt);
    const int time_ret = read_number(table, KEY_TIME, meta.last_time);
    if (count_ret == 0 && time_ret == 0) {
        PR_DEBUG("get meta From db %u %u %d.", meta.cnt, meta.real_cnt, int(meta.last_time));
        return 0;
    }
    PR_DEBUG("get meta From db error %d %d ", count_ret, time_ret);
    meta.cnt = meta.real_cnt;
    meta.last_time = 0;
    const int ret = write_meta(table);
    if (ret != 0) PR_ERR("__sto_meta_info_update2db fail: %d", ret);
    return ret;
}

int empty_table(TABLE_S& table) {
    if (const int ret = create(table); ret != 0) return ret;  // only an open one is dropped
    table.meta = {};
    if (std::vector<std::string> ids; rule_ids(table, ids) == 0 && ids.empty()) {
        PR_DEBUG("no record now");
        return write_meta(table);
    }
    const int dropped = rcd_db_drop(table.name);
    const int opened = open_table(table);
    return dropped != 0 ? dropped : opened;
}

// --- the way to a table

template <class Work>
int with_any_table(int linkage_type, Work work) {
    if (!linkage_type_is_valid(linkage_type)) {
        PR_ERR("scene_linkage_storage_get_meta linkage_type:%d LINKAGE_RULE_NUM:%d", linkage_type,
               LINKAGE_RULE_NUM);
        return OPRT_INVALID_PARM;
    }
    const std::lock_guard lock(state().mtx);
    return work(state().tables[linkage_type]);
}

int refuse() {
    PR_ERR("sceme don't init. or param in invalid");
    return OPRT_INVALID_PARM;
}

template <class Work>
int with_table(int linkage_type, Work work) {
    return state().inited ? with_any_table(linkage_type, work) : refuse();
}

}  // namespace

int scene_linkage_storage_init() {
    STATE_S& st = state();
    PR_DEBUG("scene_linkage_storage_init");
    if (st.inited) {
        PR_DEBUG("already init");
        return 0;
    }
    for (const int type : {LINKAGE_OWN, LINKAGE_CLUSTER}) {
        const int ret = with_any_table(type, open_table);
        if (ret == 0) continue;
        PR_ERR("__sto_module_init fail:%d", ret);
        return ret;
    }
    st.inited = true;
    scene_linkage_old_data_clean(st.migrate);
    return 0;
}

int scene_linkage_storage_set_mode(int mode) {
    state().migrate = mode != 0;
    return 0;
}

int scene_linkage_storage_get_meta(int linkage_type, LINKAGE_STO_META_S& meta) {
    return with_table(linkage_type, [&](const TABLE_S& table) {
        meta = table.meta;
        return 0;
    });
}

int scene_linkage_storage_set_meta(int linkage_type, const LINKAGE_STO_META_S& meta, bool flush) {
    PR_DEBUG("type:%d set meta %u %u %u. flush:%d", linkage_type, meta.cnt, meta.real_cnt,
             meta.last_time, flush);
    return with_table(linkage_type, [&](TABLE_S& table) {
        table.meta = meta;
        return flush ? write_meta(table) : 0;
    });
}

bool scene_linkage_storage_id_fits(std::string_view rule_id) {
    return !rule_id.empty() && rule_id.size() <= RULE_ID_LEN && rule_id != KEY_COUNT &&
           rule_id != KEY_TIME;
}

int scene_linkage_storage_read_all(int linkage_type, const LINKAGE_STO_READ_CB& take) {
    PR_DEBUG("ruleID read All type:%d ", linkage_type);
    std::vector<std::string> ids;
    std::vector<std::string> texts;
    const int ret = with_table(linkage_type, [&](const TABLE_S& table) {
        const int listed = rule_ids(table, ids);
        for (const std::string& id : ids)
            (void)rcd_entry_kv_read(table.name, id, texts.emplace_back());  // else it stays empty
        return listed;
    });
    if (ret != 0) return ret;
    size_t count = 0;
    for (; count < ids.size(); ++count) {
        up_to_nul(texts[count]);
        if (take(ids[count], texts[count]) != 0) break;
    }
    PR_DEBUG("ruleID read All type:%d cnt:%d", linkage_type, int(count));
    return 0;
}

int scene_linkage_storage_write(int linkage_type, std::string_view rule_id, std::string_view json) {
    if (!scene_linkage_storage_id_fits(rule_id)) return refuse();
    bool exists = false;
    const int ret = with_table(linkage_type, [&](TABLE_S& table) {
        exists = has_key(table, rule_id);
        const int written = rcd_entry_kv_write(table.name, rule_id, with_nul(json));
        if (written != 0 || exists) return written;
        table.meta.cnt++;
        table.meta.real_cnt++;
        return 0;
    });
    PR_DEBUG("ruleID write type:%d id:%s len:%d exist:%d", linkage_type,
             uni_printable(rule_id).c_str(), int(json.size() + 1), exists);
    return ret;
}

int scene_linkage_storage_remove(int linkage_type, std::string_view rule_id) {
    bool exists = false;
    const int ret = with_table(linkage_type, [&](TABLE_S& table) {
        exists = scene_linkage_storage_id_fits(rule_id) && has_key(table, rule_id);
        if (!exists) return 0;
        if (const int deleted = rcd_entry_kv_delete(table.name, rule_id); deleted != 0)
            return deleted;
        for (uint32_t* count : {&table.meta.cnt, &table.meta.real_cnt}) *count -= *count > 0;
        return 0;
    });
    PR_DEBUG("ruleID remove type:%d id:%s exist:%d", linkage_type, uni_printable(rule_id).c_str(),
             exists);
    return ret;
}

int scene_linkage_storage_remove_all(int linkage_type) {
    const int ret = with_any_table(linkage_type, empty_table);
    PR_DEBUG("ruleID removeAll type:%d ret:%d", linkage_type, ret);
    return ret;
}

int scene_linkage_storage_save(int linkage_type) {
    int ret = with_any_table(linkage_type, write_meta);
    if (ret == 0) ret = rcd_db_save_all();
    if (ret == 0) return 0;
    PR_ERR("write flash err.%d", ret);
    return RULE_STORAGE_FAILED;
}
