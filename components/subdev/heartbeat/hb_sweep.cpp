#include "subdev/heartbeat/hb_sweep.h"

#include <algorithm>

#include "gw_cntl/gw_cntl.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_random.h"
#include "subdev/heartbeat/hb_state.h"
#include "subdev/subdev_base.h"

namespace {

constexpr uint32_t HELD_STEP_MS = 3000;
constexpr uint32_t FIRST_SWEEP_AFTER_MS = 30'000;
constexpr int64_t IDLE_MS = 5000;
constexpr int64_t PACE_VALID_MS = 5000;
constexpr uint32_t SWEEP_MS = 10'000;
constexpr uint32_t PACE_MIN_MS = 1000;
constexpr uint32_t OFFLINE_QUERIES_AT_ONCE = 3;

// The pause after the n-th question to an offline device.
int64_t back_off_ms(uint32_t count) {
    constexpr struct {
        uint32_t up_to, pause_s, spread_min;
    } STAGES[] = {{5, 60, 1}, {8, 180, 1}, {14, 1800, 10}, {UINT32_MAX, 3600, 10}};
    const auto& stage = *std::ranges::find_if(STAGES, [&](auto& s) { return count <= s.up_to; });
    return (stage.pause_s + 60 * uni_random_range(stage.spread_min) + uni_random_range(30)) *
           int64_t{1000};
}

bool may_ask_offline(SUBDEV_HB_S& hb, int64_t now_ms) {
    if (hb.offline_query_cnt < OFFLINE_QUERIES_AT_ONCE) {
        ++hb.offline_query_cnt;
        return true;
    }
    if (hb.next_query_time && *hb.next_query_time >= now_ms) return false;
    hb.next_query_time = now_ms + back_off_ms(++hb.offline_query_cnt);
    return true;
}

bool has_timed_out(const SUBDEV_HB_S& hb, int64_t now_ms) {
    return !hb.hb_time || now_ms - *hb.hb_time >= int64_t{hb.hb_timeout} * 1000;
}

// --- the thread

// Commands come first: while they go out, a question waits, up to a second.
void ask(const SUBDEV_HB_QUERY_CB& query, const std::string& id, uint32_t min_interval_ms) {
    for (int i = 0; i < 5 && plat_now_ms() - get_gw_last_cmd_ms() < min_interval_ms; ++i)
        tal_system_sleep(200);
    query(id);
    set_gw_last_cmd_ms(plat_now_ms());
}

void run() {
    while (!gw_subdev_is_inited()) tal_system_sleep(HELD_STEP_MS);
    PR_NOTICE("start hb process...");
    hb_first_states();
    tal_system_sleep(FIRST_SWEEP_AFTER_MS);

    HB_STATE_S& st = hb_state();
    std::unique_lock lock(st.mtx);
    st.started = true;
    const SUBDEV_HB_QUERY_CB query = st.query;
    const uint32_t min_interval_ms = st.min_interval_ms;
    lock.unlock();
    if (!query) {
        PR_ERR("hb_send_cb null");
        return;
    }

    PR_NOTICE("start heartbeat qeury process...");
    for (HbSweep sweep;;) {
        const HB_STEP_S step = sweep.step(plat_now_ms());
        if (!step.ask.empty()) ask(query, step.ask, min_interval_ms);
        tal_system_sleep(uint32_t(step.wait_ms));
    }
}

}  // namespace

int hb_sweep_start() {
    return tal_thread_start({4096, 3, "heartbeat"}, run);
}

HB_STEP_S HbSweep::step(int64_t now_ms) {
    if (is_held()) return {{}, HELD_STEP_MS};
    update_pace(now_ms);
    collect_exhausted(now_ms);
    for (;;) {
        if (!iter_.begun) {
            begin_ms_ = now_ms;
            met_due_ = false;
        }
        const SUBDEV_NODE_PTR node = subdev_core_bind_node_iter(iter_);
        if (!node && !met_due_) return {{}, IDLE_MS};
        if (!node) continue;
        if (const auto step = visit(*node, now_ms)) return *step;
    }
}

bool HbSweep::is_held() {
    std::unique_lock lock(hb_state().mtx);
    const bool paused = hb_state().paused;
    lock.unlock();
    if (!paused && get_gw_active_stat() >= GW_STAT_ACTIVE) return false;
    if (held_steps_++ % 10 == 0) PR_DEBUG("heart query stop");
    return true;
}

// Low-power devices time out here, on the way.
void HbSweep::update_pace(int64_t now_ms) {
    if (paced_ms_ && now_ms - *paced_ms_ < PACE_VALID_MS) return;
    paced_ms_ = now_ms;

    const auto nodes = subdev_core_nodes(SUBDEV_BOUND);
    uint32_t num = 0;
    bool news = false;
    std::unique_lock lock(hb_state().mtx);
    for (const SUBDEV_NODE_PTR& node : nodes) {
        SUBDEV_HB_S& hb = node->hb;
        if (hb.hb_timeout == SUBDEV_HB_UNWATCHED) continue;
        if (!hb.low_power)
            ++num;
        else if (hb.online && has_timed_out(hb, now_ms))
            news |= hb_change(hb, false);
    }
    const uint32_t min_ms = hb_state().min_interval_ms;
    lock.unlock();

    if (news) hb_collect_soon();
    pace_ms_ = std::max({SWEEP_MS / (num + 1), PACE_MIN_MS, min_ms});
    if (num != logged_num_)
        PR_NOTICE("Heartbeat: interval:%u, min_interval:%u, num:%u.", pace_ms_, min_ms, num);
    logged_num_ = num;
}

void HbSweep::collect_exhausted(int64_t now_ms) {
    if (exhausted_ == 0 || now_ms - exhausted_ms_ <= HB_GRACE_MS) return;
    hb_collect_soon();
    --exhausted_;
    exhausted_ms_ = now_ms;
}

// None: the device is not one to ask, and costs no time.
std::optional<HB_STEP_S> HbSweep::visit(SUBDEV_NODE_S& node, int64_t now_ms) {
    std::unique_lock lock(hb_state().mtx);
    SUBDEV_HB_S& hb = node.hb;
    if (hb.hb_timeout == SUBDEV_HB_UNWATCHED || hb.low_power) return std::nullopt;
    if (hb.hb_time && *hb.hb_time >= begin_ms_) return HB_STEP_S{{}, pace_ms_};

    met_due_ = true;
    ++hb.query_cnt;
    const bool is_last = hb.online && hb.query_cnt >= hb.query_max;
    if (is_last && exhausted_++ == 0) exhausted_ms_ = now_ms;
    if (is_last && !hb.query_exhaust_time) hb.query_exhaust_time = now_ms;
    if (!hb.online && !may_ask_offline(hb, now_ms)) return HB_STEP_S{{}, pace_ms_};

    const bool is_logged = is_last || !hb.online;
    lock.unlock();
    if (is_logged) PR_DEBUG("Heartbeat query dev:%s.", node.id.c_str());
    return HB_STEP_S{node.id, pace_ms_};
}
