#include "subdev/mirror/subdev_sto_dp_subscribe.h"

#include "runtime/tal_log.h"
#include "storage/rcd_db.h"

namespace {

constexpr RULE_STORE_S STORE = {GW_DB_RCD_FILE_NAME_DP_SUBSCRIBE, 16384, "gw_dp_subscscribe_db"};

int refuse(const char* why) {
    PR_ERR("%s", why);
    return OPRT_INVALID_PARM;
}

}  // namespace

int gw_dp_subscscribe_db_sto_init() {
    return STORE.open();
}

int gw_dp_subscscribe_db_write(const std::string& rule_id, std::string_view text) {
    if (rule_id.empty() || text.empty()) return refuse("param is invalid");
    return STORE.write(rule_id, text);
}

int gw_dp_subscscribe_db_read(const std::string& rule_id, std::string& text) {
    return rule_id.empty() ? refuse("input is null") : STORE.read(rule_id, text);
}

int gw_dp_subscscribe_db_delete(const std::string& rule_id) {
    return rule_id.empty() ? refuse("input is null") : STORE.remove(rule_id);
}

int gw_dp_subscscribe_db_drop() {
    uint32_t max_bytes = 0;
    const bool is_open = rcd_db_rawdata_max_get(STORE.name, max_bytes) == 0;
    return is_open ? rcd_db_drop(STORE.name) : 0;
}

int gw_dp_subscscribe_db_traverse(const RULE_STORE_S::TAKE_CB& trave_all_cb) {
    if (!trave_all_cb) return refuse("trave_all_cb is null!");
    int index = 0;
    return STORE.read_all([&](const std::string& rule_id, const std::string& text) {
        PR_DEBUG("Index:%d rule id:%s", index++, rule_id.c_str());
        PR_DEBUG("rule info:%s", text.c_str());
        return text.empty() ? 0 : trave_all_cb(rule_id, text);
    });
}
