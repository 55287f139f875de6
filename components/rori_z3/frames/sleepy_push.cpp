#include "rori_z3/frames/sleepy_push.h"

#include <algorithm>
#include <string>
#include <vector>

#include "rori_z3/z3_work.h"
#include "runtime/tal_log.h"
#include "subdev/subdev_api.h"

namespace {

constexpr int64_t GATHER_MS = 1500;

void rori_z3_lp_push_timer_cb();

struct STATE_S {
    std::mutex mtx;  // guards awake
    std::vector<std::string> awake;
    Z3Timer timer{rori_z3_lp_push_timer_cb};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void rori_z3_lp_push_timer_cb() {
    std::unique_lock lock(state().mtx);
    const std::vector<std::string> awake = std::exchange(state().awake, {});
    lock.unlock();
    (void)z3_cloud_post([awake] {  // logged, and they wake again
        for (const std::string& id : awake) {
            const int ret = rori_iot_subdev_cache_dp_publish(id);
            PR_DEBUG("push dev:%s finish, ret:%d, del lp dev---", id.c_str(), ret);
        }
    });
}

}  // namespace

void rori_z3_lp_dev_add(std::string_view dev_id) {
    const std::string id(dev_id);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_new = std::ranges::count(st.awake, id) == 0;
    if (is_new) {
        st.awake.push_back(id);
        st.timer.start(GATHER_MS);
    }
    lock.unlock();
    if (is_new)
        PR_DEBUG("add lp dev+++, subdev_id:%s", id.c_str());
    else
        PR_DEBUG("dev_id:%s, wait push list already contains", id.c_str());
}
