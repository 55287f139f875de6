#include "subdev/mirror/rule_store.h"

#include <vector>

#include "runtime/tal_log.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"

namespace {

// After a failure the call that follows fails too.
std::string_view opened(const RULE_STORE_S& store) {
    (void)store.open();
    return store.name;
}

}  // namespace

int RULE_STORE_S::open() const {
    const int ret = rcd_db_create(name, max_bytes);
    if (ret != 0) PR_ERR("rcd_db_create  fail %d.", ret);
    return ret;
}

int RULE_STORE_S::write(const std::string& rule_id, std::string_view text) const {
    const int ret = rcd_entry_kv_write(opened(*this), rule_id, with_nul(text));
    if (ret == 0)
        PR_DEBUG("%s_write %s", log, rule_id.c_str());
    else
        PR_ERR("rcd_entry_kv_write %s fail %d.", rule_id.c_str(), ret);
    return ret;
}

int RULE_STORE_S::read(const std::string& rule_id, std::string& text) const {
    const int ret = rcd_entry_kv_read(opened(*this), rule_id, text);
    if (ret != 0) {
        PR_ERR("rcd_entry_kv_read fails %s %d", rule_id.c_str(), ret);
        return ret;
    }
    up_to_nul(text);
    PR_DEBUG("%s_read %s", log, rule_id.c_str());
    return 0;
}

int RULE_STORE_S::remove(const std::string& rule_id) const {
    const int ret = rcd_entry_kv_delete(opened(*this), rule_id);
    if (ret == 0)
        PR_DEBUG("%s_delete %s ", log, rule_id.c_str());
    else
        PR_ERR("rcd_entry_kv_delete fails %s %d", rule_id.c_str(), ret);
    return ret;
}

int RULE_STORE_S::read_all(const TAKE_CB& take) const {
    std::vector<std::string> ids;
    if (const int ret = rcd_entry_keys_get(opened(*this), ids); ret != 0) {
        PR_ERR("call %s return %d", "rcd_entry_keys_get", ret);
        return ret;
    }
    PR_DEBUG("rule num is %u", unsigned(ids.size()));
    for (const std::string& id : ids) {
        std::string text;
        if (read(id, text) != 0) PR_ERR("get rule: %s failed, skip", id.c_str());
        if (const int ret = take(id, text)) return ret;
    }
    return 0;
}
