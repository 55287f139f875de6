#include "gw_cntl/cloud_worker.h"

#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"

CLOUD_DELAY cloud_wait() {
    if (get_gw_nw_stat() == NET_CLOUD && get_gw_active_stat() == GW_STAT_ACTIVE) return {};
    return 1000;
}

CLOUD_PLACE_S cloud_place(std::string_view requester) {
    CLOUD_PLACE_S place;
    int ret = gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, requester, place.thread);
    if (ret == 0) ret = gw_thread_pool_temp_get(place.passes);
    if (ret != 0) PR_ERR("%.*s: %d", int(requester.size()), requester.data(), ret);
    return place;
}

CloudWorker::CloudWorker(CLOUD_PASS_CB wait, CLOUD_PASS_CB pass, const CLOUD_PLACE_S& place)
    : wait_(std::move(wait)),
      pass_(std::move(pass)),
      runs_(place.passes),
      timer_(place.thread, [this] { on_timer(); }) {}

CloudWorker::CloudWorker(CLOUD_PASS_CB wait, CLOUD_PASS_CB pass, const WORKQUEUE_HANDLE& queue)
    : wait_(std::move(wait)), pass_(std::move(pass)), timer_(queue, [this] { run(); }) {}

int CloudWorker::start(int64_t delay_ms) {
    timer_.within(delay_ms);
    return timer_.result();
}

bool CloudWorker::is_put_off() {
    const CLOUD_DELAY delay = wait_ ? wait_() : std::nullopt;
    if (delay) (void)start(*delay);  // logged there
    return delay.has_value();
}

void CloudWorker::on_timer() {
    if (is_put_off()) return;
    {
        const std::lock_guard lock(mtx_);
        if (std::exchange(queued_, true)) return;  // that pass will see the news too
    }
    const int ret = gw_thread_pool_temp_add(runs_, [this] { run(); });
    if (ret != 0) PR_ERR("start tm err:%d", ret);
}

// It may have waited long for its turn, so it asks again.
void CloudWorker::run() {
    {
        const std::lock_guard lock(mtx_);
        queued_ = false;
    }
    if (is_put_off()) return;
    if (const CLOUD_DELAY next = pass_()) (void)start(*next);  // logged there
}
