#include "subdev/mirror/mirror_sto.h"

#include <vector>

#include "runtime/tal_log.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr std::string_view DB = GW_DB_RCD_FILE_NAME_DP_SYNC_TRANSFER;
constexpr uint32_t DB_MAX_BYTES = 65536;

// After a failure the call that follows fails too.
std::string_view db() {
    (void)gw_dp_sync_transfer_db_sto_init();
    return DB;
}

}  // namespace

int gw_dp_sync_transfer_db_sto_init() {
    const int ret = rcd_db_create(DB, DB_MAX_BYTES);
    if (ret != 0) PR_ERR("rcd_db_create  fail %d.", ret);
    return ret;
}

int gw_dp_sync_transfer_db_write(const std::string& rule_id, std::string_view text) {
    const int ret = rcd_entry_kv_write(db(), rule_id, with_nul(text));
    if (ret == 0)
        PR_DEBUG("gw_dp_sync_transfer_db_write %s", rule_id.c_str());
    else
        PR_ERR("rcd_entry_kv_write %s fail %d.", rule_id.c_str(), ret);
    return ret;
}

int gw_dp_sync_transfer_db_read(const std::string& rule_id, std::string& text) {
    const int ret = rcd_entry_kv_read(db(), rule_id, text);
    if (ret != 0) {
        PR_ERR("rcd_entry_kv_read fails %s %d", rule_id.c_str(), ret);
        return ret;
    }
    up_to_nul(text);
    PR_DEBUG("gw_dp_sync_transfer_db_read %s", rule_id.c_str());
    return 0;
}

int gw_dp_sync_transfer_db_delete(const std::string& rule_id) {
    const int ret = rcd_entry_kv_delete(db(), rule_id);
    if (ret == 0)
        PR_DEBUG("gw_dp_sync_transfer_db_delete %s ", rule_id.c_str());
    else
        PR_ERR("rcd_entry_kv_delete fails %s %d", rule_id.c_str(), ret);
    return ret;
}

int gw_dp_sync_transfer_db_read_all(
    const std::function<void(const std::string& rule_id, const std::string& text)>& take) {
    std::vector<std::string> ids;
    if (const int ret = rcd_entry_keys_get(db(), ids); ret != 0) {
        PR_ERR("call %s return %d", "rcd_entry_keys_get", ret);
        return ret;
    }
    PR_DEBUG("rule num is %u", unsigned(ids.size()));
    for (const std::string& id : ids) {
        std::string text;
        if (gw_dp_sync_transfer_db_read(id, text) != 0)
            PR_ERR("get rule: %s failed, skip", id.c_str());
        take(id, text);
    }
    return 0;
}
