#include "storage/gw_kv_db.h"

#include <atomic>

#include "runtime/tal_log.h"
#include "storage/rcd_db.h"

namespace {

constexpr uint32_t RAWDATA_MAX = 128 * 1024;

std::atomic<bool> opened{false};

// A database that is open already stays as it is, so this may run at any time.
int open_both() {
    int ret = rcd_db_create(GW_KV_DB_COMMON, RAWDATA_MAX);
    if (ret == 0)
        ret = rcd_db_create_ext(GW_KV_DB_SEC, RAWDATA_MAX,
                                {.need_backup = true, .enable_encrypt = true});
    if (ret != 0) PR_ERR("rcd_db_create  fail %d.", ret);
    return ret;
}

}  // namespace

int gw_kv_db_init() {
    if (opened) return 0;
    const int ret = open_both();
    if (ret == 0) opened = true;
    return ret;
}

int gw_kv_db_reset() {
    int ret = gw_kv_db_init();  // only an open database can be dropped
    if (ret != 0) return ret;
    const int common = rcd_db_drop(GW_KV_DB_COMMON);
    const int sec = rcd_db_drop(GW_KV_DB_SEC);
    ret = open_both();
    opened = ret == 0;
    return common != 0 ? common : sec != 0 ? sec : ret;
}

int gw_kv_db_write(std::string_view db, std::string_view key, std::string_view value) {
    if (key.empty() || value.empty()) {
        PR_ERR("param is invalid");
        return OPRT_INVALID_PARM;
    }
    (void)gw_kv_db_init();  // logged there; the write then fails
    const int ret = rcd_entry_kv_write(db, key, value);
    if (ret != 0)
        PR_ERR("rcd_entry_kv_write %.*s fail %d.", int(key.size()), key.data(), ret);
    else
        PR_DEBUG("gw_kv_db_write %.*s len %zu", int(key.size()), key.data(), value.size());
    return ret;
}

int gw_kv_db_read(std::string_view db, std::string_view key, std::string& value) {
    if (key.empty()) {
        PR_ERR("param is invalid");
        return OPRT_INVALID_PARM;
    }
    (void)gw_kv_db_init();
    const int ret = rcd_entry_kv_read(db, key, value);
    if (ret != 0)
        PR_DEBUG("rcd_entry_kv_read fails %.*s %d", int(key.size()), key.data(), ret);
    else
        PR_DEBUG("gw_kv_db_read %.*s", int(key.size()), key.data());
    return ret;
}

int gw_kv_db_delete(std::string_view db, std::string_view key) {
    if (key.empty()) {
        PR_ERR("input is null");
        return OPRT_INVALID_PARM;
    }
    (void)gw_kv_db_init();
    const int ret = rcd_entry_kv_delete(db, key);
    if (ret != 0)
        PR_AT_LEVEL(ret == OPRT_NOT_FOUND ? LOG_LEVEL_DEBUG : LOG_LEVEL_ERR,
                    "rcd_entry_kv_delete fails %.*s %d", int(key.size()), key.data(), ret);
    else
        PR_DEBUG("gw_kv_db_delete %.*s ", int(key.size()), key.data());
    return ret;
}

int gw_kv_db_common_write(std::string_view key, std::string_view value) {
    return gw_kv_db_write(GW_KV_DB_COMMON, key, value);
}

int gw_kv_db_common_read(std::string_view key, std::string& value) {
    return gw_kv_db_read(GW_KV_DB_COMMON, key, value);
}

int gw_kv_db_common_delete(std::string_view key) {
    return gw_kv_db_delete(GW_KV_DB_COMMON, key);
}

int gw_kv_db_sec_write(std::string_view key, std::string_view value) {
    return gw_kv_db_write(GW_KV_DB_SEC, key, value);
}

int gw_kv_db_sec_read(std::string_view key, std::string& value) {
    return gw_kv_db_read(GW_KV_DB_SEC, key, value);
}

int gw_kv_db_sec_delete(std::string_view key) {
    return gw_kv_db_delete(GW_KV_DB_SEC, key);
}
