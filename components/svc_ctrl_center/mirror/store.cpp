#include "svc_ctrl_center/mirror/store.h"

#include "panel_services/broadcast_proxy.h"
#include "runtime/log_call.h"
#include "runtime/tal_file.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/device_record.h"
#include "svc_ctrl_center/mirror/manager.h"

namespace {

constexpr const char* SETS[] = {
    TY_PROD_STD_FILE_NAME,
    TY_CTRL_PRODUCT_FILE_NAME,
    TY_CTRL_DEV_FILE_NAME,
    TY_CTRL_ROOM_FILE_NAME,
    TY_CTRL_SCHMEA_NAME,
    TY_CTRL_GROUP_FILE_NAME,
    TY_CTRL_ABILITY_REPORT_FILE_NAME,
};

int load_prod(std::string_view, const cJSON* item) {
    return rori_ctrl_prod_std_add(item);
}

int load_room(std::string_view, const cJSON* item) {
    TY_CTRL_ROOM_CHANGE_S change;
    return __rori_ctrl_parse_room(item, change);
}

template <auto take>
int load_json(std::string_view key, std::string_view text) {
    const JSON_PTR json = ctrl_parse(text);
    if (json) return take(key, json.get());
    PR_ERR("data: %s parse error", uni_printable(text).c_str());
    return OPRT_BAD_JSON;
}

int load_dev(std::string_view key, std::string_view text) {
    RORI_DEV_DATA_S dev;
    if (const int ret = ctrl_dev_from_json(std::string(text), dev)) {
        PR_ERR("__dev_st_2_json  fail %d.", ret);  // the text has its local key
        return ret;
    }
    if (dev.dev_if.id != key) return OPRT_BAD_JSON;
    if (!dev.icon_path.empty() && !uni_fs_is_exist(dev.icon_path)) dev.icon_path.clear();
    return __load_dev_cb(dev);
}

void load(const char* set, const CTRL_RECORD_CB& take) {
    std::vector<std::string> keys;
    LOG_CALL(rcd_entry_keys_get(set, keys));
    for (const std::string& key : keys) {
        std::string text;
        int ret = ctrl_store_read(set, key, text);
        if (ret == OPRT_OK) ret = take(key, text);
        if (ret != OPRT_OK)
            PR_ERR("rcd: %s load %s fail %d.", set, uni_printable(key).c_str(), ret);
    }
}

}  // namespace

int rori_ctrl_storage_init() {
    for (const char* set : SETS) {
        const int ret = rcd_db_create_ext(set, TY_CTRL_RCD_MAX_LEN,
                                          {.need_backup = true, .enable_encrypt = true});
        if (ret == OPRT_OK) continue;
        PR_ERR("call rcd_db_create_ext(%s, TY_CTRL_RCD_MAX_LEN, &ext) return %d", set, ret);
        return ret;
    }
    return OPRT_OK;
}

int ctrl_store_load(const CTRL_RECORD_CB& take_flag) {
    // Each kind builds on those before it.
    load(TY_CTRL_ABILITY_REPORT_FILE_NAME, take_flag);
    load(TY_PROD_STD_FILE_NAME, load_json<load_prod>);
    load(TY_CTRL_PRODUCT_FILE_NAME, load_json<rori_ctrl_prod_switch_dp_parse>);
    load(TY_CTRL_SCHMEA_NAME, load_json<__parse_single_schema>);
    load(TY_CTRL_DEV_FILE_NAME, load_dev);
    load(TY_CTRL_ROOM_FILE_NAME, load_json<load_room>);
    return OPRT_OK;
}

int ctrl_store_wipe() {
    PR_NOTICE("delete all db");
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard store_lock(mgr.store_mutex);
    std::unique_lock lock(mgr.mutex);
    const std::vector<std::string> ids = mgr.devs.keys();
    mgr.devs.clear();
    mgr.routes.clear();
    mgr.prods.clear();
    mgr.schemas.clear();
    mgr.rooms.clear();
    lock.unlock();

    for (const std::string& id : ids) LOG_CALL(rori_cc_bsct_del_dev(id));
    for (const char* set : SETS) LOG_CALL(rcd_db_drop(set));
    return rori_ctrl_storage_init();
}

int ctrl_store_write(const char* set, std::string_view key, std::string_view text) {
    const int ret = rcd_entry_kv_write(set, key, with_nul(text));
    if (ret == OPRT_OK)
        PR_TRACE("rcd: %s write %s success", set, uni_printable(key).c_str());
    else
        PR_ERR("rcd_entry_kv_write %s fail %d.", uni_printable(key).c_str(), ret);
    return ret;
}

int ctrl_store_write_json(const char* set, std::string_view key, const cJSON* json) {
    if (!json) return OPRT_INVALID_PARM;
    const bool formatted = std::string_view(set) != TY_CTRL_SCHMEA_NAME;
    const std::unique_ptr<char, decltype(&cJSON_free)> text(
        formatted ? cJSON_Print(json) : cJSON_PrintUnformatted(json), cJSON_free);
    return text ? ctrl_store_write(set, key, text.get()) : OPRT_COM_ERROR;
}

int ctrl_store_read(const char* set, std::string_view key, std::string& text) {
    if (const int ret = rcd_entry_kv_read(set, key, text)) {
        PR_ERR("rcd_entry_kv_read fails %s %d", uni_printable(key).c_str(), ret);
        return OPRT_CTRL_RCD_FAILED;
    }
    up_to_nul(text);
    return OPRT_OK;
}

int ctrl_store_delete(const char* set, std::string_view key) {
    const int ret = rcd_entry_kv_delete(set, key);
    if (ret != OPRT_OK && ret != OPRT_NOT_FOUND) {
        PR_ERR("rcd_entry_kv_delete fails %s %d", uni_printable(key).c_str(), ret);
        return OPRT_CTRL_RCD_FAILED;
    }
    PR_DEBUG("rcd: %s delete %s success", set, uni_printable(key).c_str());
    return OPRT_OK;
}

int rori_ctrl_dev_write(const RORI_DEV_DATA_S& dev) {
    std::string text;
    const int ret = __dev_data_2_json(dev, text);
    if (ret == OPRT_OK) return ctrl_store_write(TY_CTRL_DEV_FILE_NAME, dev.dev_if.id, text);
    PR_ERR("rcd_entry_kv_write %s error: %d", dev.dev_if.id.c_str(), ret);
    return ret;
}

int rori_ctrl_center_set_store_limit(uint32_t dev_limit, uint32_t prod_limit, uint32_t room_limit) {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    mgr.limit = {dev_limit, prod_limit, room_limit};
    return OPRT_OK;
}

TY_CTRL_STORE_LIMIT_S ctrl_store_limit() {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    return mgr.limit;
}
