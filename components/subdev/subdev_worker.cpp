#include "subdev/subdev_worker.h"

#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "runtime/job_thread.h"
#include "runtime/tal_log.h"

namespace {

struct BASE_S {
    JobThread thread{THREAD_POOL_TYPE_NORMAL, "subdev_mod"};
    GW_THRD_TEMP_HDL passes;
    int ret = 0;  // of the start; after a failure the handles refuse every call
};

int start(BASE_S& base) {
    int ret = base.thread.result();
    if (ret != 0) {
        PR_ERR("gw_thread_pool_get fail:%d", ret);
        return ret;
    }
    ret = gw_thread_pool_temp_get(base.passes);
    if (ret != 0) PR_ERR("gw_thread_pool_temp_get fail %d", ret);
    return ret;
}

// Never destroyed: threads may still use it while the process exits.
const BASE_S& base() {
    static const auto* made = [] {
        auto* st = new BASE_S;
        st->ret = start(*st);
        return st;
    }();
    return *made;
}

}  // namespace

int gw_subdev_base_init() {
    return base().ret;
}

GW_THRD_POOL_HDL subdev_base_get_thread() {
    return base().thread.handle();
}

int subdev_base_post(std::function<void()> work) {
    return base().thread.post(std::move(work));
}

int subdev_base_temp_add(std::function<void()> work) {
    return gw_thread_pool_temp_add(base().passes, std::move(work));
}

SUBDEV_DELAY subdev_wait_for_cloud() {
    if (get_gw_nw_stat() == NET_CLOUD && get_gw_active_stat() == GW_STAT_ACTIVE) return {};
    return 1000;
}

SubdevWorker::SubdevWorker(SUBDEV_PASS_CB wait, SUBDEV_PASS_CB pass, const SUBDEV_PLACE_S& place)
    : wait_(std::move(wait)),
      pass_(std::move(pass)),
      runs_(place.passes),
      timer_(place.thread, [this] { on_timer(); }) {}

SubdevWorker::SubdevWorker(SUBDEV_PASS_CB wait, SUBDEV_PASS_CB pass, Handle handle)
    : SubdevWorker(std::move(wait), std::move(pass), {base().thread.handle(), base().passes}) {
    if (handle == Handle::own) (void)gw_thread_pool_temp_get(runs_);  // else it shares
}

int SubdevWorker::start(int64_t delay_ms) {
    timer_.within(delay_ms);
    return timer_.result();
}

bool SubdevWorker::is_put_off() {
    const SUBDEV_DELAY delay = wait_ ? wait_() : std::nullopt;
    if (delay) (void)start(*delay);  // logged there
    return delay.has_value();
}

void SubdevWorker::on_timer() {
    if (is_put_off()) return;
    {
        const std::lock_guard lock(mtx_);
        if (std::exchange(queued_, true)) return;  // that pass will see the news too
    }
    const int ret = gw_thread_pool_temp_add(runs_, [this] { run(); });
    if (ret != 0) PR_ERR("start tm err:%d", ret);
}

// It may have waited long for its turn, so it asks again.
void SubdevWorker::run() {
    {
        const std::lock_guard lock(mtx_);
        queued_ = false;
    }
    if (is_put_off()) return;
    if (const SUBDEV_DELAY next = pass_()) (void)start(*next);  // logged there
}
