/*
 * Holds the rules in force, one index for each linkage type, and finds them by id, by watched
 * device or in order of arrival. A new rule is registered for its devices, takes over from its
 * predecessor through conditions_begin(), and then displaces it. Removal goes the other way: out
 * of the index and the filter, then the timers, then the waiting runs. There is no lock, since all
 * of it belongs to one thread.
 */
#include "scene_linkage/run/rule_exe.h"

#include <unordered_map>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/run/conditions.h"
#include "scene_linkage/run/dp_detect.h"
#include "scene_linkage/run/status_conditions.h"
#include "scene_linkage/run/waits.h"
#include "scene_linkage/scene_linkage_base.h"

namespace {

using RULES = std::vector<RULE_EXE_PTR>;

// The three containers share the same objects. A rule without a condition that watches a DP is
// missing from by_device, but is in the other two.
struct INDEX_S {
    RULES all;
    std::unordered_map<std::string, RULE_EXE_PTR> by_id;
    std::unordered_map<std::string, RULES> by_device;  // each rule once
};

// The type is used as an array index without a check, so callers have to pass one below
// LINKAGE_RULE_NUM.
INDEX_S& index_of(int linkage_type) {
    static auto* indexes = new INDEX_S[LINKAGE_RULE_NUM];
    return indexes[linkage_type];
}

void watch(const RULE_EXE_PTR& exe) {
    const int type = exe->rule->linkage_type;
    for (size_t i = 0; i < exe->conditions.size(); ++i) {
        const CONDITION_S& cond = exe->conditions[i];
        if (!cond.watches_dp()) continue;
        RULES& rules = index_of(type).by_device[cond.dp_exp.cid];
        // A look at the last entry is enough to keep out duplicates: nothing else is added while
        // this rule is, so an earlier entry of it can only be at the end.
        if (rules.empty() || rules.back() != exe) rules.push_back(exe);
        scene_linkage_dp_watch(cond.parent_id, cond.dp_exp.cid, cond.dp_exp.dpid, type);
        PR_DEBUG("cond[%d] dev_id:%s dpid:%d add to hashmap.", int(i),
                 uni_printable(cond.dp_exp.cid).c_str(), cond.dp_exp.dpid);
    }
    if (exe->rule->sta_cond_set) scene_linkage_sta_cond_set_add(*exe->rule->sta_cond_set, type);
}

// Call this after the rule has left both by_device and the status conditions; otherwise its own
// entry makes the device look used, and the filter keeps it.
void unfilter_if_unused(int type, const std::string& parent_id, const std::string& dev_id) {
    if (index_of(type).by_device.contains(dev_id)) return;
    if (scene_linkage_sta_cond_dev_used(parent_id, dev_id, type)) return;
    (void)scene_linkage_dp_del_id(parent_id, dev_id, type);  // a device too many does no harm
}

void unwatch(const RULE_EXE_PTR& exe) {
    const int type = exe->rule->linkage_type;
    if (const auto& set = exe->rule->sta_cond_set) {
        scene_linkage_sta_cond_set_del(*set, type);
        // A device that the rule's ordinary conditions watch too is still in by_device and stays
        // for now; the loop below lets it go.
        for (const STA_CONDITION_S& cond : set->conditions)
            unfilter_if_unused(type, cond.parent_id, cond.dp_exp.cid);
    }
    auto& by_device = index_of(type).by_device;
    for (size_t i = 0; i < exe->conditions.size(); ++i) {
        const CONDITION_S& cond = exe->conditions[i];
        if (!cond.watches_dp()) continue;
        // For a second condition on the same device this may create an empty list anew, which is
        // erased again two lines down.
        RULES& rules = by_device[cond.dp_exp.cid];
        std::erase(rules, exe);
        if (rules.empty()) by_device.erase(cond.dp_exp.cid);
        unfilter_if_unused(type, cond.parent_id, cond.dp_exp.cid);
        PR_DEBUG("cond[%d] dev_id:%s dpid:%d remove from hashmap.", int(i),
                 uni_printable(cond.dp_exp.cid).c_str(), cond.dp_exp.dpid);
    }
}

// One of its runs may keep it for a while.
void retire(const RULE_EXE_PTR& exe) {
    unwatch(exe);
    // The timers are ended by hand, as the destructor may run much later.
    exe->deferral.reset();
    for (COND_STATE_S& state : exe->states) state.duration.reset();
}

// The span points into the rule, so whoever keeps it has to keep the rule as well.
std::span<const CONDITION_S> conditions_of(const SCENE_LINKAGE_S& rule) {
    if (!rule.cond_set) return {};
    return rule.cond_set->conditions;
}

}  // namespace

// The members are initialised in the order of their declaration, and each one here needs those
// before it: `parsed` has been moved from, so the others read `rule`, and `states` takes its size
// from `conditions`. Keep that order in the struct.
RULE_EXE_S::RULE_EXE_S(SCENE_LINKAGE_PTR parsed)
    : rule(std::move(parsed)),
      printable_id(uni_printable(rule->id)),
      conditions(conditions_of(*rule)),
      states(conditions.size()) {}

RULE_TIMER rule_timer_start(RULE_EXE_S& exe, int64_t delay_ms,
                            std::function<void(RULE_EXE_S&)> expire) {
    // A shared pointer in the callback would make a ring, rule to timer to rule, and neither would
    // be freed. The weak one is locked for the length of the call. It needs a rule that a
    // shared_ptr already owns, so this can't be used from the constructor.
    return scene_linkage_timer_start(delay_ms,
                                     [borrowed = exe.weak_from_this(), expire = std::move(expire)] {
                                         if (const RULE_EXE_PTR held = borrowed.lock())
                                             expire(*held);
                                     });
}

// The new one is watched first, so that the filter drops no report in between.
void rule_index_put(const SCENE_LINKAGE_PTR& rule) {
    const auto exe = std::make_shared<RULE_EXE_S>(rule);
    PR_DEBUG("add scene[%s] [%d]to scene-list.", exe->name(), rule->linkage_type);
    watch(exe);
    // The predecessor, or null, has to be handed over before the next line removes it. That
    // removal leaves shared devices in the filter, because the new rule is already in by_device.
    conditions_begin(*exe, rule_index_find(rule->linkage_type, rule->id));
    rule_index_remove(rule->linkage_type, rule->id);
    INDEX_S& index = index_of(rule->linkage_type);
    index.by_id[rule->id] = exe;
    // A replaced rule goes to the end too, and so counts as the newest.
    index.all.push_back(exe);
}

bool rule_index_remove(int linkage_type, const std::string& rule_id) {
    INDEX_S& index = index_of(linkage_type);
    // The extracted node keeps the rule alive to the end of the function, after the lists have let
    // go of it.
    const auto taken = index.by_id.extract(rule_id);
    if (!taken) return false;
    std::erase(index.all, taken.mapped());
    retire(taken.mapped());
    rule_waits_call_off(*taken.mapped());
    return true;
}

void rule_index_clear(int linkage_type) {
    INDEX_S& index = index_of(linkage_type);
    PR_DEBUG("__rule_delete_all, rule_type[%d]", linkage_type);
    if (index.all.empty()) PR_DEBUG("no record now");
    // retire() changes by_device but not `all`, so the loop's iterators stay valid; the index is
    // emptied afterwards.
    for (const RULE_EXE_PTR& exe : index.all) {
        retire(exe);
        rule_waits_call_off(*exe);
    }
    index = {};
}

RULE_EXE_S* rule_index_find(int linkage_type, const std::string& rule_id) {
    const auto& by_id = index_of(linkage_type).by_id;
    const auto found = by_id.find(rule_id);
    return found == by_id.end() ? nullptr : found->second.get();
}

std::span<const RULE_EXE_PTR> rule_index_all(int linkage_type) {
    return index_of(linkage_type).all;
}

std::span<const RULE_EXE_PTR> rule_index_watching(int linkage_type, const std::string& dev_id) {
    const auto& by_device = index_of(linkage_type).by_device;
    // Uses find() because operator[] would leave an empty list behind for each device that no rule
    // watches.
    const auto found = by_device.find(dev_id);
    if (found == by_device.end()) return {};
    return found->second;
}
