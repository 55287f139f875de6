/*
 * Keeps items in one list of caches, ordered by opening and guarded by one mutex. A change of
 * state opens a cache or splices it out of the list, to be delivered or freed; adding appends to
 * an open one. A timer drops the front cache once it is too old. The limits of a type are 0 until
 * it is registered, so none of its caches opens before that, and without a successful init neither
 * opening nor adding has an effect.
 */
#include "subdev/services/subdev_data_cache.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <list>
#include <mutex>
#include <string>
#include <vector>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "subdev/subdev_worker.h"

namespace {

constexpr uint32_t ITEM_PAUSE_MS = 100;
constexpr int64_t EXPIRY_CHECK_MS = 5000;

struct ITEM_S {
    std::vector<uint8_t> key;
    std::any data;
    int64_t added_ms;
};

struct CACHE_S {
    uint8_t type;
    std::string dev_id;
    // The age counts from here; adding items doesn't renew it.
    int64_t opened_ms;
    std::vector<ITEM_S> items = {};
};
using CACHES = std::list<CACHE_S>;

struct TYPE_S {
    SUBDEV_CACHE_PARAM_S param;
    SUBDEV_CACHE_CB deliver;
};

// Declared ahead, because STATE_S gives it to its timer while the body needs STATE_S.
void expire_oldest();

struct STATE_S {
    STATE_S() { ret = gw_thread_pool_temp_get(deliveries); }

    GW_THRD_TEMP_HDL deliveries;
    int ret;  // of getting that handle
    SubdevTimer expiry{expire_oldest};
    std::atomic<bool> inited = false;

    std::mutex mtx;  // guards everything below
    std::array<TYPE_S, SUBDEV_CACHE_TYPE_MAX + 1> types;
    CACHES caches;  // oldest first
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// The caller holds the mutex for as long as it uses the iterator.
CACHES::iterator find(STATE_S& st, uint8_t type, std::string_view dev_id) {
    return std::ranges::find_if(st.caches, [&](const CACHE_S& cache) {
        return cache.type == type && cache.dev_id == dev_id;
    });
}

void expire_oldest() {
    STATE_S& st = state();
    // Asked for anew ahead of the early return, so that checks go on after an empty list.
    st.expiry.within(EXPIRY_CHECK_MS);
    CACHES expired;  // freed after the lock
    const std::lock_guard lock(st.mtx);
    if (st.caches.empty()) return;
    const CACHE_S& oldest = st.caches.front();
    // At most one cache goes per run, the front one. With a timeout of 60 s it is due 60000 ms
    // after its opening.
    if (plat_now_ms() - oldest.opened_ms >= int64_t{st.types[oldest.type].param.timeout_s} * 1000)
        expired.splice(expired.end(), st.caches, st.caches.begin());
}

// The task owns the cache, which has left the list by now, so the device can open a new one
// meanwhile. The copied handler stays the same even if the type is registered again.
void deliver_later(CACHE_S cache, const SUBDEV_CACHE_CB& deliver) {
    const int ret =
        gw_thread_pool_temp_add(state().deliveries, [cache = std::move(cache), deliver] {
            for (const ITEM_S& item : cache.items) {
                deliver(cache.dev_id, item.key, item.data, item.added_ms);
                // Also follows the last item, so ten items occupy the thread for at least a
                // second.
                tal_system_sleep(ITEM_PAUSE_MS);
            }
        });
    if (ret != 0) PR_ERR("ret:%d", ret);
}

}  // namespace

int gw_subdev_data_cache_init() {
    STATE_S& st = state();
    if (st.inited) return 0;
    // The handle is fetched once, with the state, so a failure to get it comes back on later calls
    // too.
    const int ret = st.ret == 0 ? st.expiry.result() : st.ret;
    if (ret == 0) st.expiry.within(EXPIRY_CHECK_MS);
    st.inited = ret == 0;
    return ret;
}

void gw_subdev_data_cache_reg_cb(uint8_t type, const SUBDEV_CACHE_PARAM_S& param,
                                 SUBDEV_CACHE_CB deliver) {
    if (type > SUBDEV_CACHE_TYPE_MAX || !deliver) return;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.types[type].param = param;
    // The former handler moves into the parameter, which outlives the lock guard, so it is
    // destroyed with the mutex free.
    st.types[type].deliver.swap(deliver);
}

int gw_subdev_data_cache_set_stat(uint8_t type, std::string_view dev_id, SUBDEV_CACHE_STAT_E stat) {
    STATE_S& st = state();
    if (!st.inited || dev_id.empty() || type > SUBDEV_CACHE_TYPE_MAX || stat > SUBDEV_CACHE_DROP)
        return 0;

    CACHES taken;
    std::unique_lock lock(st.mtx);
    // Copied under the lock, as the handler is needed after the unlock.
    const TYPE_S kind = st.types[type];
    const auto cache = find(st, type, dev_id);
    const bool is_open = cache != st.caches.end();
    // Opening a cache that is open changes nothing: its items and its age stay.
    if (stat == SUBDEV_CACHE_OPEN && !is_open && st.caches.size() < kind.param.max_devices)
        st.caches.push_back({type, std::string(dev_id), plat_now_ms()});
    if (stat != SUBDEV_CACHE_OPEN && is_open) taken.splice(taken.end(), st.caches, cache);
    const size_t open_num = st.caches.size();
    lock.unlock();

    PR_DEBUG("dev id %.*s cache info set stat %d, node num=%d", int(dev_id.size()), dev_id.data(),
             stat, int(open_num));
    if (stat == SUBDEV_CACHE_DELIVER && is_open)
        deliver_later(std::move(taken.front()), kind.deliver);
    return 0;
}

int gw_subdev_data_cache_add(uint8_t type, std::string_view dev_id, std::span<const uint8_t> key,
                             std::any data) {
    if (dev_id.empty() || type > SUBDEV_CACHE_TYPE_MAX || !data.has_value())
        return OPRT_INVALID_PARM;
    STATE_S& st = state();
    if (!st.inited) {
        PR_ERR("no init");
        return OPRT_COM_ERROR;
    }
    std::unique_lock lock(st.mtx);
    const auto cache = find(st, type, dev_id);
    // The first test keeps the end iterator from being dereferenced. With max_items 3, the fourth
    // item is refused.
    const bool has_room =
        cache != st.caches.end() && cache->items.size() < st.types[type].param.max_items;
    if (has_room)
        cache->items.push_back({{key.begin(), key.end()}, std::move(data), plat_now_ms()});
    const size_t item_num = has_room ? cache->items.size() : 0;
    lock.unlock();

    const int ret = has_room ? 0 : OPRT_COM_ERROR;
    const std::string id(dev_id);
    if (has_room) PR_DEBUG("dev node %s dp cache item add, item num=%d", id.c_str(), int(item_num));
    PR_DEBUG("dev id %s cache item add ret =%d", id.c_str(), ret);
    return ret;
}
