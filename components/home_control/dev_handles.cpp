#include "home_control/dev_handles.h"

#include <algorithm>

#include "home_control/dev_cache.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

constexpr char MODULE[] = "rori_home_ctrl_dev";
constexpr size_t DEV_ID_MAX = 25;
constexpr int OPRT_NO_FREE_HANDLE = -24;

// Null for a device that is not in the home.
HOME_DEV_S* find_or_add(HOME_CACHE_S& cache, std::string_view dev_id) {
    if (const auto known = cache.devs.find(dev_id); known != cache.devs.end())
        return known->second.is_gone ? nullptr : &known->second;
    std::optional<HOME_VIEWS_S> views = home_ctrl_take_views(dev_id);
    if (!views) return nullptr;
    return &cache.devs.emplace(dev_id, HOME_DEV_S{std::move(*views)}).first->second;
}

std::shared_ptr<HOME_CB_SET_S> join_set(HOME_DEV_S& dev, RORI_HOME_CTRL_DEV_CBS_S& cbs) {
    auto set = std::ranges::find_if(
        dev.sets, [&](const auto& known) { return cbs.owner && known->cbs.owner == cbs.owner; });
    if (set == dev.sets.end())
        set = dev.sets.insert(dev.sets.begin(), std::make_shared<HOME_CB_SET_S>(std::move(cbs)));
    ++(*set)->handles;
    return *set;
}

int count_handles(const HOME_DEV_S& dev) {
    size_t count = 0;
    for (const auto& set : dev.sets) count += set->handles;
    return int(count);
}

}  // namespace

std::optional<HOME_VIEWS_S> home_ctrl_take_views(std::string_view dev_id) {
    std::optional<TY_CTRL_CENTER_DEV_S> standard = rori_ctrl_center_get_dev(dev_id);
    if (!standard) return std::nullopt;
    HOME_VIEWS_S views = {std::move(*standard), {}};
    if (auto custom = rori_ctrl_center_get_dev_custom(dev_id))
        views.custom = std::move(custom->dps);
    return views;
}

bool home_ctrl_is_inited() {
    const bool inited = home_cache().inited;
    if (!inited) PR_ERR("%s is not inited.", MODULE);
    return inited;
}

int home_ctrl_refuse_handle(RORI_HOME_CTRL_DEV_DES_S dev_des) {
    PR_ERR("%s", dev_des ? "__chk_user_handle_valid FAILED." : "dev_des is NULL.");
    return OPRT_INVALID_PARM;
}

int rori_home_ctrl_dev_init() {
    if (home_cache().inited.exchange(true))
        PR_NOTICE("%s is already inited.", MODULE);
    else
        PR_NOTICE("rori_home_ctrl_dev_init SUCCESSFULLY.");
    return OPRT_OK;
}

RORI_HOME_CTRL_DEV_DES_S rori_home_ctrl_dev_open(std::string_view dev_id,
                                                 RORI_HOME_CTRL_DEV_CBS_S cbs) {
    const std::string id = uni_printable(dev_id);
    if (dev_id.empty() || dev_id.size() > DEV_ID_MAX) {
        PR_ERR("dev_id len out of range: %zu(%u), id %s.", dev_id.size(), unsigned{DEV_ID_MAX},
               id.c_str());
        return {};
    }
    if (!home_ctrl_is_inited()) return {};

    HOME_CACHE_S& cache = home_cache();
    std::unique_lock lock(cache.mtx);
    const bool is_full = cache.handles.size() == RORI_HOME_CTRL_HANDLES_MAX;
    HOME_DEV_S* dev = is_full ? nullptr : find_or_add(cache, dev_id);
    if (!dev) {
        lock.unlock();
        if (is_full) PR_ERR("No available pos for creating device.");
        PR_ERR("rori_home_ctrl_dev_open FAILED: rt %d, dev_id %s.",
               is_full ? OPRT_NO_FREE_HANDLE : OPRT_NOT_FOUND, id.c_str());
        return {};
    }
    const RORI_HOME_CTRL_DEV_DES_S dev_des = {++cache.last_fd};
    cache.handles[dev_des] = {dev, join_set(*dev, cbs), dev->rebuilds};
    const int ref_cnt = count_handles(*dev);
    lock.unlock();
    PR_DEBUG("Dev added SUCCESSFULLY: dev_id %s, handle %p, ref_cnt %d.", id.c_str(),
             home_ctrl_shown(dev_des), ref_cnt);
    return dev_des;
}

int rori_home_ctrl_dev_close(RORI_HOME_CTRL_DEV_DES_S dev_des) {
    if (!home_ctrl_is_inited()) return OPRT_HOME_CTRL_NOT_INITED;
    HOME_CACHE_S& cache = home_cache();
    std::unique_lock lock(cache.mtx);
    // It keeps the callbacks until the lock is free: what they have captured may call in.
    const auto closed = cache.handles.extract(dev_des);
    if (!closed) {
        lock.unlock();
        return home_ctrl_refuse_handle(dev_des);
    }
    const HOME_HANDLE_S& handle = closed.mapped();
    if (--handle.set->handles == 0) std::erase(handle.dev->sets, handle.set);
    const std::string id = handle.dev->views.standard.dev_id;
    const int ref_cnt = count_handles(*handle.dev);
    if (ref_cnt == 0) cache.devs.erase(id);
    lock.unlock();
    PR_DEBUG("Dev deled SUCCESSFULLY: dev_id %s, handle %p, ref_cnt %d.", id.c_str(),
             home_ctrl_shown(dev_des), ref_cnt);
    return OPRT_OK;
}
