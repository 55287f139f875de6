/*
 * Looks up and replaces the product records in the shared table. A record is never edited: a
 * change builds a new one, and put() swaps it in under the mutex, so whoever holds the old pointer
 * keeps a whole record. The changing functions look up and put under separate locks, which works
 * only because changes come one after the other. When the configuration of a product changes or
 * goes, ctrl_devs_fit is called for its pid, with the mutex free.
 */
#include "svc_ctrl_center/mirror/products.h"

#include <algorithm>

#include "runtime/json_find.h"
#include "runtime/tal_log.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/manager.h"
#include "svc_ctrl_center/mirror/product_item.h"

namespace {

// Stops as soon as `max` indexes are found; a `max` of 0 gives none.
std::vector<size_t> indexes_where(const RORI_CTRL_PROD_STD_S& prod, size_t max, const auto& fits) {
    std::vector<size_t> indexes;
    for (size_t i = 0; i < prod.entries.size() && indexes.size() < max; ++i)
        if (fits(prod.entries[i])) indexes.push_back(i);
    return indexes;
}

// Logs the first difference it meets and skips the rest. The order of the entries doesn't count,
// so a mere reordering keeps the old record and its indexes. `switch_dp` is left out because a
// freshly parsed product has none, and comparing it would make each product with switches look
// changed.
bool differs(const RORI_CTRL_PROD_STD_S& before, const RORI_CTRL_PROD_STD_S& now) {
    const char* pid = now.pid.c_str();
    if (before.category != now.category)
        PR_DEBUG("pid:%s category changed. old:%s, new:%s", pid, before.category.c_str(),
                 now.category.c_str());
    else if (before.entries.size() != now.entries.size())
        PR_DEBUG("pid:%s dp_num changed. old:%zu, new:%zu", pid, before.entries.size(),
                 now.entries.size());
    else if (before.if_remap != now.if_remap)
        PR_DEBUG("pid:%s if_remap changed. old:%d, new:%d", pid, before.if_remap, now.if_remap);
    else if (!std::ranges::is_permutation(before.entries, now.entries))
        PR_DEBUG("pid:%s std_dp changed.", pid);
    else
        return false;
    return true;
}

// Only the start and the jobs change products, one after the other.
void put(RORI_CTRL_PROD_STD_S prod) {
    const auto record = std::make_shared<const RORI_CTRL_PROD_STD_S>(std::move(prod));
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    // The key is read from the record, as `prod` has been moved from.
    mgr.prods.put(record->pid, record);
}

int read_switches(const std::string& pid, const cJSON* info, std::vector<uint8_t>& switch_dp) {
    const cJSON* shortcut = json_find_object(info, "shortcut");
    // No shortcut means no switches: the list stays empty, and the caller then clears the one the
    // product had.
    if (!shortcut) return OPRT_OK;
    const cJSON* ids = json_find_array(shortcut, "switchDp");
    if (!ids) {
        PR_ERR("pid:%s switchDp err", pid.c_str());
        return OPRT_INVALID_PARM;
    }
    int index = 0;
    for (const cJSON* item = ids->child; item; item = item->next, ++index) {
        // One item that is no number rejects the whole list, while a zero or repeated id is just
        // skipped: [1, 1, 2] gives {1, 2}, but [1, "2"] fails and the product keeps its old
        // switches.
        if (!cJSON_IsNumber(item)) {
            PR_ERR("pid:%s swithDp index:%d i err", pid.c_str(), index);
            return OPRT_INVALID_PARM;
        }
        const uint8_t id = ctrl_dp_id(item);
        if (id == 0 || std::ranges::count(switch_dp, id)) continue;
        PR_TRACE("pid: %s switch_dp[%zu]: %d", pid.c_str(), switch_dp.size(), id);
        switch_dp.push_back(id);
    }
    return OPRT_OK;
}

}  // namespace

// Despite its name it takes the mutex itself, which is not recursive: calling it with `mutex` held
// would deadlock.
RORI_CTRL_PROD_PTR rori_ctrl_get_prod_unlock(std::string_view pid) {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    return mgr.prods.find(pid);
}

// Two lookups, one after the other, so a product erased in between gives null. `dev` keeps the pid
// alive for the second.
RORI_CTRL_PROD_PTR rori_ctrl_get_dev_prod(std::string_view dev_id) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(dev_id);
    return dev ? rori_ctrl_get_prod_unlock(dev->pid) : nullptr;
}

// In the order of the pids, since keys() walks the index and not the list.
std::vector<std::string> rori_ctrl_get_pids() {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    return mgr.prods.keys();
}

// The id is compared in full width: 257 finds nothing, rather than wrapping round to DP 1.
std::vector<size_t> rori_ctrl_get_std_idxs_by_dp_id_num(uint32_t dp_id,
                                                        const RORI_CTRL_PROD_STD_S& prod,
                                                        size_t max) {
    return indexes_where(prod, max, [&](const auto& entry) { return entry.dp_id == dp_id; });
}

std::vector<size_t> rori_ctrl_get_std_idxs_by_std_code(std::string_view std_code,
                                                       const RORI_CTRL_PROD_STD_S& prod,
                                                       size_t max) {
    return indexes_where(prod, max, [&](const auto& entry) { return entry.std_code == std_code; });
}

std::optional<size_t> rori_ctrl_get_std_idx_by_dp_code(std::string_view dp_code,
                                                       const RORI_CTRL_PROD_STD_S& prod) {
    const auto it = std::ranges::find(prod.entries, dp_code, &RORI_CTRL_STD_DP_CFG_S::dp_code);
    if (it == prod.entries.end()) return {};
    // The first entry with the code. An index is good only for the record it was found in, as a
    // later record may have other entries.
    return it - prod.entries.begin();
}

int rori_ctrl_prod_std_add(const cJSON* item, std::vector<TY_CTRL_PID_CHANGE_S>* changes) {
    RORI_CTRL_PROD_STD_S prod;
    if (const int ret = ctrl_prod_parse(item, prod)) return ret;
    // Copied because `prod` is moved away before the last use of the pid.
    const std::string pid = prod.pid;
    if (const RORI_CTRL_PROD_PTR before = rori_ctrl_get_prod_unlock(pid)) {
        // Nothing is put, `changes` stays as it is and the devices aren't fitted again.
        if (!differs(*before, prod)) {
            PR_DEBUG("pid: %s standard.config already exist", pid.c_str());
            return OPRT_OK;
        }
        PR_NOTICE("product standard pid: %s changed, replace", pid.c_str());
        if (changes) changes->push_back({pid, before->category != prod.category});
        // The item has no switch list, so without this line a replacement would lose the one that
        // rori_ctrl_prod_switch_dp_parse had set.
        prod.switch_dp = before->switch_dp;
    }
    PR_DEBUG("add pid: %s category: %s dp_num: %zu", pid.c_str(), prod.category.c_str(),
             prod.entries.size());
    put(std::move(prod));
    ctrl_devs_fit(pid);
    return OPRT_OK;
}

int rori_ctrl_prod_switch_dp_parse(std::string_view pid, const cJSON* info) {
    if (!cJSON_IsObject(info)) return OPRT_INVALID_PARM;
    const RORI_CTRL_PROD_PTR before = rori_ctrl_get_prod_unlock(pid);
    if (!before) return OPRT_NOT_FOUND;
    std::vector<uint8_t> switch_dp;
    if (const int ret = read_switches(before->pid, info, switch_dp)) return ret;
    if (switch_dp == before->switch_dp) return OPRT_OK;
    // Others may be reading the record, so a copy is changed and put in its place.
    RORI_CTRL_PROD_STD_S prod = *before;
    prod.switch_dp = std::move(switch_dp);
    put(std::move(prod));
    return OPRT_OK;
}

void ctrl_prod_erase(std::string_view pid) {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    std::unique_lock lock(mgr.mutex);
    // For an unknown pid nothing is deleted from the store either. `pid` is used again below, so
    // it must not point into a record that only the table keeps alive.
    if (!mgr.prods.take(pid)) return;
    // The store and the devices are dealt with after the lock is released; holding it would keep
    // all users of the table waiting.
    lock.unlock();
    (void)ctrl_store_delete(TY_PROD_STD_FILE_NAME, pid);  // both log
    (void)ctrl_store_delete(TY_CTRL_PRODUCT_FILE_NAME, pid);
    ctrl_devs_fit(pid);
}
