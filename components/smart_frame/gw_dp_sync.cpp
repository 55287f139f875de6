#include "smart_frame/gw_dp_sync.h"

#include <algorithm>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "runtime/gw_thread_pool.h"
#include "runtime/json_ptr.h"
#include "runtime/json_shown.h"
#include "runtime/plat_clock.h"
#include "runtime/queue_timer.h"
#include "runtime/tal_log.h"
#include "smart_frame/gw_dp_sync_cloud.h"

namespace {

constexpr uint8_t MAX_TRIES = 5;
constexpr int64_t ANSWER_S = 27;  // how long an answer may take

// A device of another gateway.
struct ENTRY_S {
    std::string gw_id;
    std::string dev_id;
    DP_SYNC_IDS dps = {};
    size_t asked = 0;  // so many DPs, the first ones, were in the last query
    uint8_t tries = 0;
    std::optional<int64_t> last_s = {};  // last query, on the steady clock
};

struct STATE_S {
    std::optional<QueueTimer> trigger;  // made by the init

    std::mutex mtx;              // guards everything below
    std::list<ENTRY_S> entries;  // newest first
    std::shared_ptr<const GW_DP_SYNC_LAN_CBS_S> lan;
    GW_DP_SYNC_ANSWER_CB sta_cond;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

using LAN_PTR = std::shared_ptr<const GW_DP_SYNC_LAN_CBS_S>;

LAN_PTR lan_of(STATE_S& st) {
    const std::lock_guard lock(st.mtx);
    return st.lan;
}

// Whom the LAN service lets us ask now.
std::map<std::string, bool> ask_permissions(STATE_S& st, const LAN_PTR& lan) {
    std::map<std::string, bool> allowed;
    {
        const std::lock_guard lock(st.mtx);
        for (const ENTRY_S& entry : st.entries) allowed[entry.gw_id] = false;
    }
    for (auto& [gw_id, yes] : allowed) yes = lan && lan->allow(gw_id) != 0;
    return allowed;
}

struct ROUND_S {
    std::vector<ENTRY_S> picked;  // copies: an answer may remove the entry at any time
    size_t total = 0;             // entries that are left
    size_t waiting = 0;
    size_t forbidden = 0;
    std::vector<std::string> lines;  // for the log
};

// Whether the entry stays.
bool visit(ENTRY_S& entry, bool allowed, int64_t now_s, ROUND_S& round) {
    const std::string name = "sync node " + entry.gw_id;
    if (!allowed) {
        ++round.forbidden;
        round.lines.push_back(name + " not allow ");
        return true;
    }
    if (entry.last_s && now_s - *entry.last_s <= ANSWER_S) {
        ++round.waiting;
        round.lines.push_back(name + " need wait ");
        return true;
    }
    if (entry.tries >= MAX_TRIES) {
        round.lines.push_back("TRY_MAX del " + name);
        return false;
    }
    ++entry.tries;
    entry.last_s = now_s;
    entry.asked = entry.dps.size();
    round.picked.push_back(entry);
    return true;
}

ROUND_S pick(STATE_S& st, const std::map<std::string, bool>& allowed) {
    const int64_t now_s = plat_now_ms() / 1000;
    ROUND_S round;
    const std::lock_guard lock(st.mtx);
    auto it = st.entries.begin();
    while (it != st.entries.end() && round.picked.size() < DP_SYNC_DEVICES_MAX) {
        const auto permission = allowed.find(it->gw_id);
        const bool is_new = permission == allowed.end();  // came after the permissions
        const bool stays = is_new || visit(*it, permission->second, now_s, round);
        it = stays ? std::next(it) : st.entries.erase(it);
    }
    round.total = st.entries.size();
    return round;
}

void on_trigger() {
    STATE_S& st = state();
    const LAN_PTR lan = lan_of(st);
    const ROUND_S round = pick(st, ask_permissions(st, lan));
    for (const std::string& line : round.lines) PR_DEBUG("%s", line.c_str());
    if (!round.picked.empty())
        PR_DEBUG("lan sync cnt %zu wait cnt %zu no allow cnt %zu", round.picked.size(),
                 round.waiting, round.forbidden);
    for (const ENTRY_S& entry : round.picked) lan->query(entry.gw_id, entry.dev_id, entry.dps);

    if (round.total == 0) return;
    const bool nothing_moves = round.waiting + round.forbidden == round.total;
    if (nothing_moves)
        PR_DEBUG("long delay. total cnt %zu sync cnt %zu wait cnt %zu no allow cnt %zu",
                 round.total, round.picked.size(), round.waiting, round.forbidden);
    st.trigger->within(nothing_moves ? DP_SYNC_LATER_MS : DP_SYNC_SOON_MS);
}

auto find(STATE_S& st, std::string_view gw_id, std::string_view dev_id) {
    return std::ranges::find_if(st.entries, [&](const ENTRY_S& entry) {
        return entry.gw_id == gw_id && entry.dev_id == dev_id;
    });
}

int add_to_lan(STATE_S& st, std::string_view gw_id, std::string_view dev_id, uint8_t dpid) {
    bool added;
    {
        const std::lock_guard lock(st.mtx);
        auto entry = find(st, gw_id, dev_id);
        if (entry == st.entries.end()) {
            st.entries.push_front({.gw_id = std::string(gw_id), .dev_id = std::string(dev_id)});
            entry = st.entries.begin();
        }
        added = dp_sync_ids_add(entry->dps, dpid);
    }
    if (!added) PR_WARN("dev_id %.*s dp is too many", int(dev_id.size()), dev_id.data());
    st.trigger->within(DP_SYNC_SOON_MS);
    return added ? OPRT_OK : OPRT_COM_ERROR;
}

// What was asked for since the query went out gets a query of its own.
void remove_answered(STATE_S& st, std::string_view gw_id, std::string_view dev_id) {
    const std::lock_guard lock(st.mtx);
    const auto entry = find(st, gw_id, dev_id);
    if (entry == st.entries.end()) return;
    DP_SYNC_IDS rest(entry->dps.begin() + static_cast<ptrdiff_t>(entry->asked), entry->dps.end());
    if (rest.empty())
        st.entries.erase(entry);
    else
        *entry = {.gw_id = entry->gw_id, .dev_id = entry->dev_id, .dps = std::move(rest)};
}

void on_lan_answer(std::string_view gw_id, std::string_view json) {
    if (gw_id.empty() || json.empty()) {
        PR_ERR("param is NULL");
        return;
    }
    const std::string text(json);
    PR_DEBUG("lan_dp_query_rsp %.*s %s", int(gw_id.size()), gw_id.data(), json_shown(text).c_str());
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!cJSON_IsObject(root.get())) {
        PR_ERR("ty_cJSON_Parse error");
        return;
    }
    const cJSON* cid = cJSON_GetObjectItem(root.get(), "cid");
    const cJSON* dps = cJSON_GetObjectItem(root.get(), "dps");
    if (!cJSON_IsString(cid) || !cJSON_IsObject(dps)) {
        PR_ERR("ty_cJSON_Parse field error");
        return;
    }
    STATE_S& st = state();
    remove_answered(st, gw_id, cid->valuestring);
    GW_DP_SYNC_ANSWER_CB tell;
    {
        const std::lock_guard lock(st.mtx);
        tell = st.sta_cond;
    }
    if (tell && dps->child) tell(gw_id, json);
}

int init() {
    GW_THRD_POOL_HDL pool = nullptr;
    int ret = gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "gw_dp_sync", pool);
    if (ret == 0) state().trigger.emplace(pool, on_trigger);
    if (ret == 0) ret = gw_dp_sync_cloud_init(pool);
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret;
}

}  // namespace

int gw_dp_sync_init() {
    static const int ret = init();
    return ret;
}

int gw_dp_sync_add(std::string_view gw_id, std::string_view dev_id, uint8_t dpid) {
    if (const int ret = gw_dp_sync_init(); ret != 0) return ret;
    return gw_is_self_dev_id(gw_id) ? gw_dp_sync_cloud_add(dev_id, dpid)
                                    : add_to_lan(state(), gw_id, dev_id, dpid);
}

int gw_dp_sync_fill(std::string_view dev_id) {
    const int ret = gw_dp_sync_init();
    if (ret == 0) gw_dp_sync_cloud_fill(dev_id);
    return ret;
}

void gw_dp_sync_reg_lan_cbs(const GW_DP_SYNC_LAN_CBS_S& cbs) {
    if (!cbs.query || !cbs.reg_answer || !cbs.allow) {
        PR_ERR("Param is null.");
        return;
    }
    if (gw_dp_sync_init() != 0) return;
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        st.lan = std::make_shared<const GW_DP_SYNC_LAN_CBS_S>(cbs);
    }
    cbs.reg_answer(on_lan_answer);
}

void gw_dp_sync_reg_sta_cond_cb(GW_DP_SYNC_ANSWER_CB tell) {
    if (!tell) {
        PR_ERR("Param is null.");
        return;
    }
    if (gw_dp_sync_init() != 0) return;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.sta_cond = std::move(tell);
}
