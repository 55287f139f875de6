#include "lan_cluster/node/cluster_loop.h"

#include <atomic>
#include <mutex>
#include <utility>

#include "lan_cluster/cluster_thread.h"
#include "runtime/plat_clock.h"

namespace {

constexpr int DROPPABLE_MAX = 400;  // of the 1000 places in the thread's queue

void on_tick();

struct STATE_S {
    std::atomic<CLUSTER_S*> cluster = nullptr;  // what it points to is of "lan_dev" alone
    std::atomic<int> droppable = 0;             // such events that wait
    LanDevTimer timer{on_tick};

    std::mutex mtx;  // guards the view
    std::shared_ptr<const CLUSTER_VIEW_S> view = std::make_shared<CLUSTER_VIEW_S>();
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void show(const CLUSTER_S& c) {
    auto view = std::make_shared<const CLUSTER_VIEW_S>(
        CLUSTER_VIEW_S{c.own, election_role_is_on(c), c.nodes, c.supervision.session_key,
                       supervision_session_ip(c), supervision_master_ips(c), c.election.confirm_ms,
                       c.profile.cap});
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.view.swap(view);
}

void step(const CLUSTER_EVENT& event) {
    STATE_S& st = state();
    const int64_t next_ms = cluster_step(*st.cluster, plat_now_ms(), event);
    cluster_show();
    st.timer.start(next_ms - plat_now_ms());  // there always is a tick
}

void on_tick() {
    step({});
}

}  // namespace

int cluster_loop_init() {
    return state().timer.result();
}

int cluster_loop_start(CLUSTER_S& cluster, bool role_on) {
    show(cluster);
    state().cluster = &cluster;
    return lan_dev_module_post([=] { step([=](CLUSTER_S& c) { cluster_start(c, role_on); }); });
}

void cluster_post(CLUSTER_EVENT event) {
    if (!state().cluster) return;
    (void)lan_dev_module_post([event = std::move(event)] { step(event); });  // logged
}

void cluster_post_or_drop(CLUSTER_EVENT event) {
    STATE_S& st = state();
    if (!st.cluster || st.droppable >= DROPPABLE_MAX) return;
    st.droppable++;
    const int ret = lan_dev_module_post([&st, event = std::move(event)] {
        st.droppable--;
        step(event);
    });
    if (ret != OPRT_OK) st.droppable--;
}

std::shared_ptr<const CLUSTER_VIEW_S> cluster_view() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.view;
}

void cluster_show() {
    show(*state().cluster);
}
