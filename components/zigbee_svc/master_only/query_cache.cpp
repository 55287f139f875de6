#include "zigbee_svc/master_only/query_cache.h"

#include <deque>
#include <mutex>

#include "rori_z3/z3_work.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "zigbee_svc/devices/zigbee_data_query.h"

namespace {

void zigbee_query_async_timer_cb();

struct STATE_S {
    Z3Timer timer{zigbee_query_async_timer_cb};
    std::mutex mtx;  // guards everything below
    std::optional<ZIGBEE_QUERY_ASYNC_CFG_S> cfg;
    std::deque<DP_QUERY_S> queries;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void zigbee_query_async_timer_cb() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.queries.empty()) return;
    const auto count = int(st.queries.size());
    const DP_QUERY_S query = std::move(st.queries.front());
    st.queries.pop_front();
    if (!st.queries.empty()) st.timer.start(st.cfg->period_ms);
    lock.unlock();

    const int ret = zigbee_dev_dp_query_direct(query);
    PR_DEBUG("zigbee dp query async dev:%s ret:%d.current cache num:%d",
             uni_printable(query.cid).c_str(), ret, count);
    if (count == 1) PR_DEBUG("dp engine query async process is finish");
}

}  // namespace

void zigbee_query_async_init(const ZIGBEE_QUERY_ASYNC_CFG_S& cfg) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_first = !st.cfg;
    if (is_first) st.cfg = cfg;
    lock.unlock();
    PR_DEBUG("%s",
             is_first ? "zigbee query async init finish" : "zigbee_query_async_init repet init !");
}

int zigbee_dp_query_cache(const DP_QUERY_S& query) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_ready = st.cfg.has_value();
    const bool has_room = is_ready && st.queries.size() < st.cfg->max_queries;
    if (has_room) st.queries.push_back(query);
    if (has_room && !st.timer.is_running()) st.timer.start(st.cfg->period_ms);
    const auto count = int(st.queries.size());
    lock.unlock();

    if (!is_ready)
        PR_ERR("zigbee dp query cache not init");
    else if (!has_room)
        PR_ERR("dp query cache buffer is full. num:%d.", count);
    else
        PR_DEBUG("zigbee dev dp query async cache add dev:%s , current cache num:%d",
                 uni_printable(query.cid).c_str(), count);
    return has_room ? 0 : OPRT_COM_ERROR;
}
