#include "subdev/subdev_worker.h"

#include <utility>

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

CLOUD_PLACE_S place_of(SubdevWorker::Handle handle) {
    CLOUD_PLACE_S place = {base().thread.handle(), base().passes};
    if (handle == SubdevWorker::Handle::own)
        (void)gw_thread_pool_temp_get(place.passes);  // else it shares
    return place;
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

SubdevWorker::SubdevWorker(CLOUD_PASS_CB wait, CLOUD_PASS_CB pass, Handle handle)
    : CloudWorker(std::move(wait), std::move(pass), place_of(handle)) {}
