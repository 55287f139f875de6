#include "subdev/subdev_sto.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "runtime/hex_text.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_sto_migrate.h"

namespace {

constexpr uint32_t BYTES_PER_DEVICE = 1024;
constexpr uint32_t SCHEMAS_BYTES = 1 << 20;  // 200 devices may be of as many makers
constexpr std::string_view KEY_PREFIX = "encrypt";
constexpr size_t KEY_NAME_MAX = 31;
constexpr std::string_view MESH_KEY = "gw_si";

constexpr struct {
    std::string_view name;
    RCD_DB_EXT_S ext;
    uint32_t least_bytes = 0;
} TABLES[] = {
    {SUBDEV_DB_DEVICES, {.enable_encrypt = true}},  // dropped first: records need their schemas
    {SUBDEV_DB_SCHEMAS, {}, SCHEMAS_BYTES},
    {SUBDEV_DB_SCHEMA_VERSIONS, {}},
};

struct STATE_S {
    std::mutex mtx;  // held while the tables are opened or dropped; taken before the stores' locks
    bool inited = false;
    uint32_t table_bytes = 0;  // the room of each, at least; it only grows
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- tables

int open_tables(STATE_S& st) {
    st.table_bytes = std::max(st.table_bytes, uint32_t(subdev_limit_get_max()) * BYTES_PER_DEVICE);
    for (const auto& table : TABLES) {
        const uint32_t bytes = std::max(st.table_bytes, table.least_bytes);
        const int ret = rcd_db_create_ext(table.name, bytes, table.ext);
        if (ret == 0) continue;
        PR_ERR("rcd_db_create  fail %d.", ret);
        return ret;
    }
    return 0;
}

int ready_for(std::string_view key) {
    if (!key.empty()) return subdev_sto_init();
    PR_ERR("input is null");
    return OPRT_INVALID_PARM;
}

int write_text(std::string_view table, std::string_view key, std::string_view text) {
    if (const int ret = ready_for(key); ret != 0) return ret;
    const int ret = rcd_entry_kv_write(table, key, with_nul(text));
    if (ret != 0)
        PR_ERR("rcd_entry_kv_write %.*s fail %d.", int(key.size()), key.data(), ret);
    else
        PR_DEBUG("rcd write %.*s success", int(key.size()), key.data());
    return ret;
}

int read_text(std::string_view table, std::string_view key, std::string& text) {
    if (const int ret = ready_for(key); ret != 0) return ret;
    const int ret = rcd_entry_kv_read(table, key, text);
    if (ret == 0) {
        up_to_nul(text);
        return 0;
    }
    PR_AT_LEVEL(ret == OPRT_NOT_FOUND ? LOG_LEVEL_DEBUG : LOG_LEVEL_ERR,
                "rcd_entry_kv_read fails %.*s %d", int(key.size()), key.data(), ret);
    return OPRT_SUBDEV_STO_FAILED;
}

int delete_text(std::string_view table, std::string_view key) {
    if (const int ret = ready_for(key); ret != 0) return ret;
    const int ret = rcd_entry_kv_delete(table, key);
    if (ret == 0) {
        PR_DEBUG("rcd delete %.*s  success", int(key.size()), key.data());
        return 0;
    }
    PR_AT_LEVEL(ret == OPRT_NOT_FOUND ? LOG_LEVEL_DEBUG : LOG_LEVEL_ERR,
                "rcd_entry_kv_delete fails %.*s %d", int(key.size()), key.data(), ret);
    return OPRT_SUBDEV_STO_FAILED;
}

// --- records

// Words are stored with a sign.
int32_t* with_sign(uint32_t& word) {
    return reinterpret_cast<int32_t*>(&word);
}

std::array<TY_DB_RW_S, 33> fields_of(DEV_IF_S& dev) {
    return {{
        {"id", &dev.id, 26},
        {"sw_ver", &dev.sw_ver, 11},
        {"s_id", &dev.s_id, 17},
        {"pk", &dev.pk, 17},
        {"fk", &dev.fk, 17},
        {"oem", &dev.oem},
        {"sm_dev_key", &dev.sm_dev_key, 33},
        {"sm_mac", &dev.sm_mac, 33},
        {"sigmesh_sync", &dev.sigmesh_sync},
        {"bc_addr", &dev.bc_addr},
        {"hb_tout", with_sign(dev.hb_tout)},
        {"act_time", with_sign(dev.act_time)},
        {"sm_sec_key", &dev.sm_sec_key, 33},
        {"v_id", &dev.v_id, 26},
        {"uuid", &dev.uuid, 26},
        {"tp", &dev.tp},
        {"sub_tp", &dev.sub_tp},
        {"abi", &dev.abi},
        {"bind", &dev.bind},
        {"sync", &dev.sync},
        {"uddd", with_sign(dev.uddd)},
        {"uddd2", with_sign(dev.uddd2)},
        {"attr_num", &dev.attr_num},
        {"mst_tp_0", &dev.attr[0].tp},
        {"mst_ver_0", &dev.attr[0].ver, 11},
        {"mst_tp_1", &dev.attr[1].tp},
        {"mst_ver_1", &dev.attr[1].ver, 11},
        {"mst_tp_2", &dev.attr[2].tp},
        {"mst_ver_2", &dev.attr[2].ver, 11},
        {"mst_tp_3", &dev.attr[3].tp},
        {"mst_ver_3", &dev.attr[3].ver, 11},
        {"ota_chn_tp", &dev.ota_chn_tp},
        {"dev_attr", with_sign(dev.dev_attr)},
    }};
}

bool read_record(const std::string& key, DEV_IF_S& dev) {
    std::string text;
    if (const int ret = rcd_entry_kv_read(SUBDEV_DB_DEVICES, key, text); ret != 0) {
        PR_ERR("rcd_entry_kv_read %s fail %d.", key.c_str(), ret);
        return false;
    }
    int ret = wd_utils_deserialize(text, fields_of(dev));
    if (ret == 0 && dev.id != key) ret = WD_BAD_MEMBER;  // nobody could ever delete it
    if (ret != 0) PR_ERR("__dev_st_2_json  fail %d.", ret);
    dev.attr_num = uint8_t(dev.parts().size());
    return ret == 0;
}

// --- keys

std::string key_name(std::string_view id) {
    return (std::string(KEY_PREFIX) + '-' + std::string(id)).substr(0, KEY_NAME_MAX);
}

std::array<TY_DB_RW_S, 3> fields_of(GW_SIGMESH_IF_S& mesh) {
    return {{
        {"net_key", &mesh.net_key, 33},
        {"app_key", &mesh.app_key, 33},
        {"node_id", &mesh.node_id},
    }};
}

}  // namespace

int subdev_sto_init() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (st.inited) return 0;
    if (const int ret = open_tables(st); ret != 0) return ret;
    subdev_sto_migrate(st.table_bytes);
    st.inited = true;
    return 0;
}

int subdev_sto_resize() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.inited ? open_tables(st) : 0;
}

int subdev_sto_clear() {
    if (const int ret = subdev_sto_init(); ret != 0) return ret;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    int ret = subdev_sto_drop_old(st.table_bytes);
    for (const auto& table : TABLES)
        if (const int dropped = rcd_db_drop(table.name); dropped != 0) ret = dropped;
    const int opened = open_tables(st);
    st.inited = opened == 0;
    return ret != 0 ? ret : opened;
}

// --- records

int subdev_sto_if_text(const DEV_IF_S& dev, std::string& text) {
    DEV_IF_S copy = dev;  // the table of fields serves reading too
    const int ret = wd_utils_serialize(fields_of(copy), text);
    if (ret != 0) PR_ERR("__dev_st_2_json  fail %d.", ret);
    return ret;
}

int subdev_sto_if_write(const DEV_IF_S& dev) {
    std::string text;
    const int ret = subdev_sto_if_text(dev, text);
    return ret == 0 ? write_text(SUBDEV_DB_DEVICES, dev.id, text) : ret;
}

int subdev_sto_if_delete(std::string_view id) {
    if (const int ret = ready_for(id); ret != 0) return ret;
    const int ret = rcd_entry_kv_delete(SUBDEV_DB_DEVICES, id);
    if (ret != 0)
        PR_ERR("rcd_entry_kv_delete %.*s fails  %d", int(id.size()), id.data(), ret);
    else
        PR_DEBUG("ddi delete %.*s success", int(id.size()), id.data());
    return ret;
}

int subdev_sto_if_num() {
    uint32_t num = 0;
    int ret = subdev_sto_init();
    if (ret == 0) ret = rcd_entry_num_get(SUBDEV_DB_DEVICES, num);
    if (ret != 0) PR_ERR("rcd_entry_num_get  fail %d.", ret);
    return int(num);
}

int subdev_sto_if_read_all(const std::function<int(const DEV_IF_S&)>& take) {
    if (!take) return OPRT_INVALID_PARM;
    std::vector<std::string> keys;
    int ret = subdev_sto_init();
    if (ret == 0) ret = rcd_entry_keys_get(SUBDEV_DB_DEVICES, keys);
    if (ret != 0) {
        PR_ERR("rcd_entry_num_get  fail %d.", ret);
        return ret;
    }
    PR_DEBUG("num is %u", unsigned(keys.size()));
    for (size_t i = 0; i < keys.size() && ret == 0; ++i) {
        DEV_IF_S dev;
        if (!read_record(keys[i], dev)) continue;
        PR_DEBUG("Index:%d devId:%s", int(i), dev.id.c_str());
        ret = take(dev);
    }
    if (ret != 0) PR_ERR("read_all_cb  fail %d.", ret);
    return 0;
}

int subdev_sto_if_safe_run(const std::function<int()>& rewrite) {
    if (!rewrite) return OPRT_INVALID_PARM;
    if (const int ret = subdev_sto_init(); ret != 0) return ret;
    if (rcd_file_backup_check(SUBDEV_DB_DEVICES) == 0) {
        PR_WARN("Last set sub dev ddi error, set again");
        if (rcd_file_recovery(SUBDEV_DB_DEVICES) != 0) {
            PR_ERR("rcd_file_recovery error");
            return OPRT_COM_ERROR;
        }
    } else if (rcd_file_backup(SUBDEV_DB_DEVICES) != 0) {
        PR_ERR("rcd_file_backup error");
        return OPRT_COM_ERROR;
    }
    const int ret = rewrite();
    if (rcd_file_backup_remove(SUBDEV_DB_DEVICES) == 0) return ret;
    PR_ERR("rcd_file_backup_remove error");
    return OPRT_COM_ERROR;
}

// --- schemas

int subdev_sto_schema_write(std::string_view schema_id, std::string_view schema) {
    return write_text(SUBDEV_DB_SCHEMAS, schema_id, schema);
}

int subdev_sto_schema_read(std::string_view schema_id, std::string& schema) {
    return read_text(SUBDEV_DB_SCHEMAS, schema_id, schema);
}

int subdev_sto_schema_delete(std::string_view schema_id) {
    (void)subdev_sto_schema_ver_delete(schema_id);  // a bind stores none
    return delete_text(SUBDEV_DB_SCHEMAS, schema_id);
}

int subdev_sto_schema_ver_write(std::string_view schema_id, std::string_view record) {
    return write_text(SUBDEV_DB_SCHEMA_VERSIONS, schema_id, record);
}

int subdev_sto_schema_ver_read(std::string_view schema_id, std::string& record) {
    return read_text(SUBDEV_DB_SCHEMA_VERSIONS, schema_id, record);
}

int subdev_sto_schema_ver_delete(std::string_view schema_id) {
    return delete_text(SUBDEV_DB_SCHEMA_VERSIONS, schema_id);
}

// --- keys

int subdev_sto_encrypt_write(std::string_view id, const SUBDEV_ENCRYPT_KEY& key) {
    if (id.empty()) return OPRT_INVALID_PARM;
    const int ret = wd_common_write(key_name(id), R"({"key":")" + uni_hex_to_ascs(key) + R"("})");
    if (ret != 0) PR_ERR("wd_common_write err:%d", ret);
    return ret;
}

int subdev_sto_encrypt_read(std::string_view id, SUBDEV_ENCRYPT_KEY& key) {
    if (id.empty()) return OPRT_INVALID_PARM;
    std::string text;
    if (const int ret = wd_common_read(key_name(id), text); ret != 0) return ret;
    PR_DEBUG("encrypt read:%.*s", int(id.size()), id.data());

    const JSON_PTR root(cJSON_Parse(text.c_str()));
    const std::string hex = json_string(root.get(), "key");
    if (hex.size() != 2 * key.size() || !is_hex_text(hex)) {
        PR_ERR("json parse fails %.*s", int(id.size()), id.data());
        return OPRT_BAD_JSON;
    }
    std::ranges::copy(uni_ascs_to_hex(hex), key.begin());
    return 0;
}

int subdev_sto_encrypt_delete(std::string_view id) {
    if (id.empty()) return OPRT_INVALID_PARM;
    if (const int ret = wd_common_delete(key_name(id)); ret != 0) {
        PR_ERR("wd_common_delete fails %.*s %d", int(id.size()), id.data(), ret);
        return OPRT_SUBDEV_STO_FAILED;
    }
    PR_DEBUG("dev:%.*s delete success", int(id.size()), id.data());
    return 0;
}

int subdev_sto_encrypt_delete_all() {
    const int ret = wd_common_fuzzy_delete(KEY_PREFIX);
    if (ret != 0)
        PR_ERR("scene fuzzy delete fails %d", ret);
    else
        PR_DEBUG("scene fuzzy delete success");
    return ret;
}

int wd_gw_sigmesh_if_write(const GW_SIGMESH_IF_S& mesh) {
    GW_SIGMESH_IF_S copy = mesh;
    const int ret = wd_fields_write(MESH_KEY, fields_of(copy));
    if (ret != 0)
        PR_ERR("gw_si write fail:%d", ret);
    else
        PR_DEBUG("gw_si write success");
    return ret;
}

int subdev_sto_sigmesh_read(GW_SIGMESH_IF_S& mesh) {
    GW_SIGMESH_IF_S read;
    const int ret = wd_fields_read(MESH_KEY, fields_of(read));
    PR_DEBUG("gw_si read finish:%d", ret);
    if (ret == 0) mesh = std::move(read);
    return ret;
}
