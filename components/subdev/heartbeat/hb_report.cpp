// The road of a change of the online state, all on "subdev_mod":
//
//   changed -> collected: event, callback, low-power set -> sent -> the cloud has it
//
// A report carries each device's latest state, not its history. One is in flight
// at a time; collecting goes on meanwhile.
#include <algorithm>
#include <set>
#include <sstream>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "storage/gw_kv_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/heartbeat/hb_state.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_events.h"
#include "subdev/subdev_worker.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t PRO_ONLINE = 25;
constexpr uint32_t REPORT_TIMEOUT_S = 10;
constexpr int64_t GATHER_MS = 300;
constexpr int64_t STEP_MS = 1000;
constexpr int64_t NO_CLOUD_MS = 10'000;
constexpr int64_t STORE_MS = 20'000;
constexpr char LOW_POWER_KEY[] = "lp_off_dev";

void collect();
void report();
void store_low_power();

struct TIMERS_S {
    SubdevTimer collect{::collect};
    SubdevTimer report{::report};
    SubdevTimer store{store_low_power};
};

// Never destroyed: threads may still use it while the process exits. A timer
// that can't start logs that itself, and the next change tries again.
TIMERS_S& timers() {
    static auto* st = new TIMERS_S;
    return *st;
}

// --- offline low-power devices: nobody asks them, so a restart must remember

// Whether the set has changed.
bool update_low_power(SUBDEV_HB_S& hb) {
    const bool member = !hb.online && (hb.low_power || hb.lp_offline);
    return std::exchange(hb.lp_offline, member) != member;
}

void store_low_power() {
    std::vector<std::string> ids;
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND)) {
        if (node->is_gone()) continue;
        const std::lock_guard lock(hb_state().mtx);
        if (node->hb.lp_offline) ids.push_back(node->id);
    }
    if (ids.empty()) {
        PR_DEBUG("no offline lp dev");
        (void)gw_kv_db_common_delete(LOW_POWER_KEY);  // there may be none
        return;
    }
    const std::string text = uni_join(ids, ',');
    PR_DEBUG("__offline_dev_sto: %s", text.c_str());
    if (gw_kv_db_common_write(LOW_POWER_KEY, with_nul(text)) != 0) hb_low_power_store_soon();
}

std::set<std::string> load_low_power() {
    std::string text;
    if (gw_kv_db_common_read(LOW_POWER_KEY, text) != 0) {
        PR_DEBUG("gw_kv_db_read %s, maybe not exist", LOW_POWER_KEY);
        return {};
    }
    up_to_nul(text);
    PR_DEBUG("__offline_dev_load: %s", text.c_str());
    std::set<std::string> ids;
    std::istringstream parts(text);
    for (std::string id; std::getline(parts, id, ',');) ids.insert(id);
    return ids;
}

// --- collecting

void tell(const SUBDEV_ONLINE_CB& notify, const SUBDEV_ONLINE_S& news) {
    if (!news.online.empty())
        PR_DEBUG("online num %d dev %s ", int(news.online.size()),
                 uni_join(news.online, ' ').c_str());
    if (!news.offline.empty())
        PR_DEBUG("offline num %d dev %s ", int(news.offline.size()),
                 uni_join(news.offline, ' ').c_str());
    for (const std::string& id : news.online) notify(id, true);
    for (const std::string& id : news.offline) notify(id, false);
}

void collect() {
    const auto nodes = subdev_core_nodes(SUBDEV_BOUND);
    const int64_t now_ms = plat_now_ms();
    SUBDEV_ONLINE_S news;
    bool store = false;

    HB_STATE_S& st = hb_state();
    std::unique_lock lock(st.mtx);
    for (const SUBDEV_NODE_PTR& node : nodes) {
        SUBDEV_HB_S& hb = node->hb;
        hb_give_up(hb, now_ms);
        if (hb.rept_stat != SUBDEV_REPT_CHANGED) continue;
        hb.rept_stat = SUBDEV_REPT_COLLECTED;
        (hb.online ? news.online : news.offline).push_back(node->id);
        store |= update_low_power(hb);
    }
    const SUBDEV_ONLINE_CB notify = st.notify;
    lock.unlock();

    if (store) hb_low_power_store_soon();
    timers().report.within(STEP_MS);
    if (news.online.empty() && news.offline.empty()) return;
    (void)ty_publish_event(SUBDEV_EVT_ONLINE, &news);  // subscribers log their own failures
    if (notify) tell(notify, news);
}

// --- the cloud

void on_answer(uint32_t seq, int result) {
    PR_DEBUG("mq sync cloud seq:%u ret:%d ", seq, result);
    const auto nodes = subdev_core_nodes(SUBDEV_BOUND);
    std::unique_lock lock(hb_state().mtx);
    hb_state().busy = false;
    for (const SUBDEV_NODE_PTR& node : nodes)
        if (result == 0 && node->hb.rept_stat == SUBDEV_REPT_SENT && node->hb.rept_seq == seq)
            node->hb.rept_stat = SUBDEV_REPT_DONE;
    lock.unlock();
    (result == 0 ? timers().collect : timers().report).within(STEP_MS);
}

struct REPORT_S {
    uint32_t seq = 0;
    SUBDEV_ONLINE_S ids;
};

// None: nothing waits, or another report is in flight, whose answer goes on.
std::optional<REPORT_S> begin_report() {
    const auto nodes = subdev_core_nodes(SUBDEV_BOUND);
    const int64_t now_ms = plat_now_ms();
    HB_STATE_S& st = hb_state();
    const std::lock_guard lock(st.mtx);
    if (st.busy) return std::nullopt;

    REPORT_S made = {++st.rept_seq, {}};
    for (const SUBDEV_NODE_PTR& node : nodes) {
        SUBDEV_HB_S& hb = node->hb;
        if (hb.rept_stat != SUBDEV_REPT_COLLECTED && hb.rept_stat != SUBDEV_REPT_SENT) continue;
        if (!hb.online) {
            hb.next_query_time = now_ms + int64_t{10'000} * uni_random_range(10);
            hb.offline_query_cnt = 0;
        }
        hb.rept_stat = SUBDEV_REPT_SENT;
        hb.rept_seq = made.seq;
        st.busy = true;
        auto& list = hb.online ? made.ids.online : made.ids.offline;
        list.push_back(node->id);
        if (list.size() == HB_REPORT_MAX) break;
    }
    return st.busy ? std::optional(std::move(made)) : std::nullopt;
}

// Some setters change a state without starting anything.
void look_for_more() {
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND)) {
        std::unique_lock lock(hb_state().mtx);
        if (node->hb.rept_stat != SUBDEV_REPT_CHANGED) continue;
        lock.unlock();
        PR_DEBUG("dev %s need report in the next round ", node->id.c_str());
        timers().collect.within(STEP_MS);
        return;
    }
}

void report() {
    std::unique_lock lock(hb_state().mtx);
    const SUBDEV_HB_ENGR_CBS_S engr = hb_state().engr;
    lock.unlock();
    if (engr.check && !engr.check()) return;
    if (const int net = get_gw_nw_stat(); !engr.check && net < NET_CLOUD) {
        PR_DEBUG("NetWork Unavailable:%d", net);
        timers().report.within(NO_CLOUD_MS);
        return;
    }
    const auto made = begin_report();
    if (!made) return look_for_more();

    const uint32_t seq = made->seq;
    const std::string text = json_text(hb_lists_json(made->ids));
    PR_DEBUG("%s", text.c_str());
    if (engr.sink) {
        engr.sink(text);
        return on_answer(seq, 0);
    }
    PR_DEBUG("mq sync cloud seq:%u", seq);
    const int ret = mqc_prot_data_rept(PRO_ONLINE, text, 1, REPORT_TIMEOUT_S,
                                       [seq](int result) { on_answer(seq, result); });
    if (ret == 0) return;
    PR_ERR("mqc_prot_data_rept_seq err:%d", ret);
    on_answer(seq, ret);
}

}  // namespace

JSON_PTR hb_lists_json(const SUBDEV_ONLINE_S& ids) {
    JSON_PTR lists(cJSON_CreateObject());
    cJSON_AddItemToObject(lists.get(), "online", json_array_of(ids.online).release());
    cJSON_AddItemToObject(lists.get(), "offline", json_array_of(ids.offline).release());
    return lists;
}

void hb_collect_soon() {
    timers().collect.within(GATHER_MS);
}

void hb_low_power_store_soon() {
    timers().store.within(STORE_MS);
}

void hb_first_states() {
    std::set<std::string> stored = load_low_power();
    bool news = false;
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND)) {
        const DEV_IF_PTR dev = node->dev_if();
        const auto is_bt = [&](uint8_t kind) {
            return dev->tp == DEV_TYPE_BT && dev->sub_tp == kind;
        };
        const std::lock_guard lock(hb_state().mtx);
        SUBDEV_HB_S& hb = node->hb;
        hb.lp_offline = stored.erase(node->id) > 0;
        hb.rept_stat = is_bt(SUBDEV_BT_SILENT) ? SUBDEV_REPT_DONE : SUBDEV_REPT_CHANGED;
        news |= hb_change(hb, !hb.lp_offline && !is_bt(SUBDEV_BT_BLE));
    }
    if (news) hb_collect_soon();
    if (!stored.empty()) hb_low_power_store_soon();  // ids of devices that have gone
}

void subdev_hb_ol_sto_clear() {
    (void)gw_kv_db_common_delete(LOW_POWER_KEY);  // there may be none
}
