/*
 * Stores incoming device reports in the cached views of open devices and calls the callbacks of
 * their handles. Each path takes a Turn, which holds `tell_mtx` to its end; the cache is read or
 * changed in `visit` under `mtx`, and callbacks run in `tell` after `mtx` is released. Reports
 * write values into the existing views, while `refresh` swaps in a new set and tells either a
 * rebuild or the values that differ. Raw DPs and the events given to `pass_on` are told without
 * being stored. The bus handlers must first be subscribed through the table near the end.
 */
#include "home_control/dev_reports.h"

#include <algorithm>
#include <tuple>

#include "home_control/category_rules.h"
#include "home_control/dev_cache.h"
#include "home_control/dp_print.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"

namespace {

using CBS = RORI_HOME_CTRL_DEV_CBS_S;
using ENTRY = TY_CTRL_CENTER_STD_DP_S;
using CUSTOM = RORI_HOME_CTRL_CUSTOM_DP_S;

// The turn to bring news of one device: holds `tell_mtx`.
class Turn final {
public:
    // `turnstile` is held only while waiting for `tell_mtx`, so one thread at a time waits here
    // for it and the others queue behind. `tell_mtx` then stays with the object. Neither mutex is
    // recursive, so a callback run by `tell` must not make another Turn in the same thread.
    // `dev_id` is kept as a view, and its string must outlive the Turn.
    explicit Turn(std::string_view dev_id) : dev_id_(dev_id) {
        const std::lock_guard turnstile(home_cache().turnstile);
        telling_ = std::unique_lock(home_cache().tell_mtx);
    }

    // Runs `change` under `mtx`, and notes who is to be told. False: the device is not open.
    bool visit(const std::function<void(HOME_DEV_S&)>& change = nullptr) {
        // `change` runs with `mtx` held, so it must stay short and must not lock `mtx` or call
        // back. When the device is not open, `sets_` stays empty, and a later `tell` does nothing.
        HOME_CACHE_S& cache = home_cache();
        sets_.clear();  // outside the lock: it may end callbacks, whose captures may call in
        const std::lock_guard lock(cache.mtx);
        const auto dev = cache.devs.find(dev_id_);
        if (dev == cache.devs.end()) return false;
        if (change) change(dev->second);
        sets_ = dev->second.sets;
        return true;
    }

    template <class CALLBACK, class... RECORD>
    void tell(CALLBACK CBS::*slot, const RECORD&... record) const {
        // `handles` is read just before each call, so a set that has dropped to 0 since `visit`,
        // even through an earlier callback of this loop, is passed over.
        for (const auto& set : sets_)
            if (set->handles > 0 && set->cbs.*slot) (set->cbs.*slot)(record...);
    }

private:
    std::string_view dev_id_;
    std::unique_lock<std::mutex> telling_;
    // A copy taken under `mtx`, so that `tell` can walk it without the lock. Being declared after
    // `telling_`, it is destroyed first, while the turn is still held.
    HOME_CB_SETS sets_;
};

// What has been stored under `mtx`, to be logged and told outside it.
template <class DP>
struct CHANGE_S {
    DP dp;
    TY_CTRL_DP_VALUE before;
};

// Filled inside `visit` with copies, so nothing here points into the cache once `mtx` is released.
// `category` is used only for converting standard DPs and stays empty for custom reports.
struct NEWS_S {
    std::string category;
    std::vector<CHANGE_S<ENTRY>> standard;
    std::vector<CHANGE_S<CUSTOM>> custom;

    // A Matter lamp has its colour in two entries, which is one piece of news.
    void add(const ENTRY& entry, const TY_CTRL_DP_VALUE& before) {
        // The search runs from the back, to compare with the latest news of this code and type.
        // Values 10, 20, 10 in one report give three pieces of news; a search from the front would
        // meet the first 10 and lose the last change. Two entries that take the same colour give
        // one.
        const auto last = std::find_if(standard.rbegin(), standard.rend(), [&](const auto& known) {
            return known.dp.std_code == entry.std_code && known.dp.prop_tp == entry.prop_tp;
        });
        if (last == standard.rend() || last->dp.value != entry.value)
            standard.push_back({entry, before});
    }
    void add(const CUSTOM& dp, const TY_CTRL_DP_VALUE& before) { custom.push_back({dp, before}); }
};

// Call it after `visit` has returned, with the same Turn: it runs callbacks, which must not happen
// under `mtx`. News goes out in the order it was stored.
void tell_values(const Turn& turn, const NEWS_S& news) {
    for (const auto& [entry, before] : news.standard) {
        PR_DEBUG("UPDATE std_code %s, type %d: value %s -> %s.", entry.std_code.c_str(),
                 entry.prop_tp, home_ctrl_value_text(entry.prop_tp, before).c_str(),
                 home_ctrl_value_text(entry.prop_tp, entry.value).c_str());
        turn.tell(&CBS::report_cb, __dp_convertion_from_std_dp(news.category, entry));
    }
    for (const auto& [dp, before] : news.custom) {
        PR_DEBUG("UPDATE dp_id %d, type %d: value %s -> %s.", int(dp.dp_id), dp.prop_tp,
                 home_ctrl_value_text(dp.prop_tp, before).c_str(),
                 home_ctrl_value_text(dp.prop_tp, dp.value).c_str());
        turn.tell(&CBS::report_custom_cb, dp);
    }
}

// --- reports

bool is_for(const ENTRY& entry, const TY_CTRL_STD_DP_S& dp) {
    // `is_for` and `type_of` are overloaded for standard and custom DPs, so that `store` can be
    // one template for both.
    return entry.std_code == dp.std_code;
}

bool is_for(const CUSTOM& known, const TY_CTRL_CUSTOM_DP_S& dp) {
    return known.dp_id == dp.dp_id;
}

TY_CTRL_PROP_TP type_of(const TY_CTRL_STD_DP_S& dp) {
    return dp.std_type;
}

TY_CTRL_PROP_TP type_of(const TY_CTRL_CUSTOM_DP_S& dp) {
    return dp.type;
}

// The DPs of a report that were not stored, each with the type that it has here, if any.
template <class REPORTED>
using SKIPPED = std::vector<std::pair<REPORTED, std::optional<TY_CTRL_PROP_TP>>>;

// Into every DP that it is for.
template <class DP, class REPORTED>
void store(std::vector<DP>& dps, const REPORTED& reported, NEWS_S& news,
           SKIPPED<REPORTED>& skipped) {
    // Stays empty when no DP matches, which the callers log as not found. Otherwise it ends as the
    // type of the last match.
    std::optional<TY_CTRL_PROP_TP> known_type;
    bool is_stored = false;
    for (DP& dp : dps) {
        if (!is_for(dp, reported)) continue;
        known_type = dp.prop_tp;
        // Copied first, because the call below writes into `dp.value`.
        const TY_CTRL_DP_VALUE before = dp.value;
        // The copy comes last, so a DP of another type, or one that holds no value yet, is left
        // untouched. In the latter case the types agree, and the DP still counts as skipped if no
        // other match takes it.
        if (dp.prop_tp != type_of(reported) || std::holds_alternative<std::monostate>(before) ||
            rori_ctrl_dp_value_copy(dp.prop_tp, reported.value, dp.value) != OPRT_OK)
            continue;
        news.add(dp, before);
        is_stored = true;
    }
    // One match that took the value is enough: a colour stored in only one of two entries is not
    // skipped.
    if (!is_stored) skipped.emplace_back(reported, known_type);
}

int __dp_event_cb(void* data) {
    const auto* event = static_cast<const TY_CTRL_DP_EVENT_S*>(data);
    if (!event || event->dps.empty()) {
        PR_ERR("event takes no DP.");
        return OPRT_INVALID_PARM;
    }
    NEWS_S news;
    SKIPPED<TY_CTRL_STD_DP_S> skipped;
    // The turn covers both storing and telling. If it were taken only for telling, two threads
    // could store A then B and tell B then A.
    Turn turn(event->dev_id);
    turn.visit([&](HOME_DEV_S& dev) {
        // The old views of a gone device are still there but must not change. Nothing is stored,
        // skipped or told.
        if (dev.is_gone) return;
        news.category = dev.views.standard.category;
        for (const auto& dp : event->dps) store(dev.views.standard.dps, dp, news, skipped);
    });
    const char* id = event->dev_id.c_str();
    // Logging waits until `mtx` is free. An equal type here means that the entry had no value or
    // that the copy failed.
    for (const auto& [dp, known_type] : skipped) {
        const std::string code = uni_printable(dp.std_code);
        if (!known_type)
            PR_ERR("NOT FOUND dp_code %s: dev %s.", code.c_str(), id);
        else if (known_type == dp.std_type)
            PR_DEBUG("dev %s dp type NOT supported: %d.", id, dp.std_type);
        else
            PR_ERR("dev %s dp type NOT MATCHED for std_code %s: old/new %d: %d.", id, code.c_str(),
                   *known_type, dp.std_type);
    }
    tell_values(turn, news);
    return OPRT_OK;
}

// Works as `__dp_event_cb` does, on the custom list. Skipped DPs and a closed device still give
// OPRT_OK; only a missing event or an empty list is refused.
int __custom_dp_event_cb(void* data) {
    const auto* event = static_cast<const TY_CTRL_CST_DP_EVENT_S*>(data);
    if (!event || event->dps.empty()) {
        PR_ERR("event takes no CUSTOM DP.");
        return OPRT_INVALID_PARM;
    }
    NEWS_S news;
    SKIPPED<TY_CTRL_CUSTOM_DP_S> skipped;
    Turn turn(event->dev_id);
    turn.visit([&](HOME_DEV_S& dev) {
        if (dev.is_gone) return;
        for (const auto& dp : event->dps) store(dev.views.custom, dp, news, skipped);
    });
    const char* id = event->dev_id.c_str();
    for (const auto& [dp, known_type] : skipped) {
        if (!known_type)
            PR_ERR("NOT FOUND dp_id %d: dev %s.", int(dp.dp_id), id);
        else
            PR_ERR("dev %s dp type NOT MATCHED for dp_id %d: old/new %d: %d.", id, int(dp.dp_id),
                   *known_type, dp.type);
    }
    tell_values(turn, news);
    return OPRT_OK;
}

void tell_raw(Turn& turn, const TY_CTRL_STD_RAW_DP_S& raw) {
    std::optional<TY_CTRL_DP_MODE_E> mode;
    // Visiting for each raw DP takes the callback sets anew, so a device closed halfway through an
    // event ends quietly. A gone device leaves `mode` empty and is logged as not found.
    const bool is_open = turn.visit([&](const HOME_DEV_S& dev) {
        const std::vector<ENTRY>& dps = dev.views.standard.dps;
        const auto entry = std::ranges::find(dps, raw.code, &ENTRY::std_code);
        if (!dev.is_gone && entry != dps.end()) mode = entry->mode;
    });
    if (!is_open) return;
    // Decoded after the visit, so that large data does not hold up `mtx`.
    RORI_HOME_CTRL_RAW bytes;
    if (!mode)
        PR_ERR("not find raw dp code: %s.", uni_printable(raw.code).c_str());
    else if (uni_base64_decode(raw.data, bytes) != OPRT_OK)
        PR_ERR("invalid raw_dp value");
    else
        turn.tell(&CBS::report_cb,
                  RORI_HOME_CTRL_DP_S{raw.code, *mode, TY_CTRL_PROP_RAW, {}, std::move(bytes)});
}

int __raw_dp_event_cb(void* data) {
    if (!data) return OPRT_INVALID_PARM;
    const auto& event = *static_cast<const TY_CTRL_RAW_DP_EVENT_S*>(data);
    PR_DEBUG("__raw_dp_event_cb recv: dev_id %s, cnt %d", event.dev_id.c_str(),
             int(event.dps.size()));
    // One turn for the whole event keeps its DPs together and in order. An empty list is accepted
    // here.
    Turn turn(event.dev_id);
    for (const TY_CTRL_STD_RAW_DP_S& raw : event.dps) tell_raw(turn, raw);
    return OPRT_OK;
}

// --- refreshes

bool is_same_shape(const HOME_VIEWS_S& a, const HOME_VIEWS_S& b) {
    // Ties the fields by reference, leaving `value` out. The lists are compared in order, so the
    // same DPs in another order count as another shape.
    const auto of_entry = [](const ENTRY& dp) {
        return std::tie(dp.std_code, dp.type, dp.prop_tp, dp.mode, dp.prop);
    };
    const auto of_custom = [](const CUSTOM& dp) {
        return std::tie(dp.dp_id, dp.prop_tp, dp.mode, dp.prop);
    };
    return a.standard.category == b.standard.category &&
           std::ranges::equal(a.standard.dps, b.standard.dps, {}, of_entry, of_entry) &&
           std::ranges::equal(a.custom, b.custom, {}, of_custom, of_custom);
}

// Of two lists of the same shape.
template <class DP>
void add_differences(const std::vector<DP>& before, const std::vector<DP>& now, NEWS_S& news) {
    // Pairs the lists by index, so the caller must have checked `is_same_shape`. With 1, 5 before
    // and 1, 7 now, only the second is added, as 5 -> 7.
    for (size_t i = 0; i < now.size(); ++i)
        if (now[i].value != before[i].value) news.add(now[i], before[i].value);
}

enum class REBUILD { if_needed, always };

// True: it has a new name.
bool refresh(std::string_view dev_id, REBUILD rebuild) {
    Turn turn(dev_id);
    // Spares taking views for a device that is not open. The views are then taken within the turn
    // but outside `mtx`, so no other refresh can put older views over newer ones.
    if (!turn.visit()) return false;
    std::optional<HOME_VIEWS_S> views = home_ctrl_take_views(dev_id);
    if (!views) {
        PR_NOTICE("%s can't find in device table", std::string(dev_id).c_str());
        // Only the mark is set, and the old views stay. When the device comes back, the mark
        // forces a rebuild even if the shape is the same.
        turn.visit([](HOME_DEV_S& dev) { dev.is_gone = true; });
        return false;
    }

    NEWS_S news = {views->standard.category, {}, {}};
    // The name is copied now, because the swap below leaves the old views in `views`.
    const TY_CTRL_DEV_NAME_EVENT_S name = {std::string(dev_id), views->standard.name};
    bool is_renamed = false;
    bool is_rebuilt = false;
    turn.visit([&](HOME_DEV_S& dev) {
        is_renamed = dev.views.standard.name != name.name;
        is_rebuilt = rebuild == REBUILD::always || dev.is_gone || !is_same_shape(dev.views, *views);
        if (is_rebuilt) {
            // A rebuild adds no news, so `dps_update_cb` stands in for the single values.
            ++dev.rebuilds;
        } else {
            add_differences(dev.views.standard.dps, views->standard.dps, news);
            add_differences(dev.views.custom, views->custom, news);
        }
        // Swapping lets the old views be freed when the function returns, after `mtx` is released.
        // The differences must be gathered before it.
        std::swap(dev.views, *views);
        dev.is_gone = false;
    });

    if (is_rebuilt) {
        PR_NOTICE("_ir_code_get_cb SUCCESSFULLY: dev_id %s.", name.dev_id.c_str());
        turn.tell(&CBS::dps_update_cb);
    }
    tell_values(turn, news);
    if (is_renamed) turn.tell(&CBS::dev_name_update_cb, name);
    return is_renamed;
}

void __dev_cache_update_all_dp() {
    PR_DEBUG("update dp event start");
    // The ids are copied because `refresh` locks `mtx` itself. A device closed in the meantime is
    // dropped by its first visit.
    std::vector<std::string> ids;
    std::unique_lock lock(home_cache().mtx);
    for (const auto& dev : home_cache().devs) ids.push_back(dev.first);
    lock.unlock();
    for (const std::string& id : ids) refresh(id, REBUILD::if_needed);
    PR_DEBUG("update dp event end");
}

int __dp_sync_finish_cb(void* data) {
    // Without data the id is empty, which refreshes all open devices.
    home_ctrl_refresh(data ? *static_cast<const std::string*>(data) : std::string_view());
    return OPRT_OK;
}

// --- what is passed on

template <class RECORD>
void pass_on(const char* what, const std::string& dev_id,
             std::function<void(const RECORD&)> CBS::*slot, const RECORD& record) {
    // Nothing is stored; the visit only fetches the callback sets. A closed device returns without
    // a log line.
    Turn turn(dev_id);
    if (!turn.visit()) return;
    turn.tell(slot, record);
    PR_DEBUG("%s SUCCESSFULLY: dev_id %s.", what, dev_id.c_str());
}

constexpr struct {
    const char* event;
    const char* desc;
    int (*handler)(void*);
} SUBSCRIPTIONS[] = {
    {TY_EVENT_CC_DP, "rori_home_ctrl_dev", __dp_event_cb},
    {TY_EVENT_CC_RAW_DP, "rori_home_ctrl_dev", __raw_dp_event_cb},
    {TY_EVENT_CC_CST_DP, "rori_home_ctrl_dev", __custom_dp_event_cb},
    {TY_EVENT_CC_DP_SYNC, "sync_finish", __dp_sync_finish_cb},
};

}  // namespace

int _rori_home_ctrl_dev_sub_or_unsubscribe_event(bool subscribe) {
    const char* verb = subscribe ? "rori_subscribe" : "rori_unsubscribe";
    for (const auto& [event, desc, handler] : SUBSCRIPTIONS) {
        const int ret = subscribe ? rori_base_event_subscribe(event, desc, handler)
                                  : rori_base_event_unsubscribe(event, desc, handler);
        const auto* address = reinterpret_cast<const void*>(handler);
        if (ret == OPRT_OK)
            PR_DEBUG("%s SUCCESSFULLY: name %s, cb %p.", verb, event, address);
        else
            PR_ERR("%s FAILED: rt %d, name %s, cb %p.", verb, ret, event, address);
        // Subscribing stops at the first failure and keeps what was subscribed: if the third
        // fails, the first two stay and the fourth is not tried. Unsubscribing goes through the
        // whole table and returns OPRT_OK.
        if (ret != OPRT_OK && subscribe) return ret;
    }
    return OPRT_OK;
}

void home_ctrl_refresh(std::string_view dev_id) {
    if (dev_id.empty())
        __dev_cache_update_all_dp();
    else
        refresh(dev_id, REBUILD::if_needed);
}

void _ir_code_get_cb(const TY_CTRL_DPS_CHANGE_S& event) {
    refresh(event.dev_id, REBUILD::always);
}

void _rori_home_ctrl_dev_name_update_notify(const TY_CTRL_DEV_NAME_EVENT_S& event) {
    // The name told comes from the new views, not from `event`. False also covers a device that is
    // closed or gone.
    if (!refresh(event.dev_id, REBUILD::if_needed))
        PR_DEBUG("dev name no changed, NO notification: id %s.", event.dev_id.c_str());
}

void _rori_home_ctrl_dev_online_update_event(const TY_CTRL_ONLINE_EVENT_S& event) {
    pass_on(__func__, event.dev_id, &CBS::dev_online_cb, event);
}

void _rori_home_ctrl_dp_name_update_notify(const TY_CTRL_DP_NAME_EVENT_S& event) {
    pass_on(__func__, event.dev_id, &CBS::dp_name_update_cb, event);
}

void _rori_home_ctrl_dev_icon_path_update_notify(const TY_CTRL_ICON_EVENT_S& event) {
    pass_on(__func__, event.dev_id, &CBS::icon_path_update_cb, event);
}

void __event_scene_switch_info_notify_cb(const SCENE_SWITCH_RULE_NOTIFY_S& event) {
    // Built before the turn is taken, so that others do not wait for the copying. Handles get only
    // the code and name of each rule.
    RORI_HOME_CTRL_SCENE_SWITCH_INFO_S info;
    for (const SCENE_SWITCH_RULE_ITEM_S& item : event.items)
        info.items.push_back({item.rule.std_code, item.rule.rule_name});
    Turn turn(event.dev_id);
    if (!turn.visit()) return;
    turn.tell(&CBS::rule_info_notify_cb, info);
    PR_DEBUG("FINISH NOTIFICATION FOR scene switch: dev_id %s.", event.dev_id.c_str());
}
