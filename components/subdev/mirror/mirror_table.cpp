#include "subdev/mirror/mirror_table.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "subdev/mirror/mirror_rule.h"
#include "subdev/mirror/mirror_sto.h"
#include "subdev/needs.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_events.h"
#include "subdev/subdev_worker.h"

namespace {

constexpr int64_t FIRST_TIDY_MS = 60'000;
constexpr int64_t DAY_MS = 86'400'000;

using RULES = std::map<std::string, DP_SYNC_RULE_S>;  // by source

struct STATE_S {
    std::mutex change_mtx;        // guards the store and the next two; taken before `mtx`
    RULES rules;                  // one for each record; without targets when it is unreadable
    std::set<std::string> named;  // by messages, since a fetch began

    std::mutex mtx;  // guards the pointer; a table never changes
    std::shared_ptr<const MIRROR_TABLE> table = std::make_shared<MIRROR_TABLE>();
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- who is there

bool is_registered(const std::string& dev_id) {
    const SUBDEV_NODE_PTR node = subdev_core_find_node(dev_id);
    return node && !node->is_gone();
}

bool is_here(const std::string& target_id) {
    const uint16_t group = mirror_group_of(target_id);
    return group ? rori_iot_group_scene_exist(group, 0) == 0 : is_registered(target_id);
}

// --- the table

MIRROR_POINT_S& point_of(MIRROR_TABLE& table, const MIRROR_TABLE& old, const std::string& id,
                         uint8_t dpid) {
    MIRROR_POINT_S& point = table[id][dpid];
    if (point.echo) return point;
    const MIRROR_POINT_S* known = mirror_table_find(old, id, dpid);
    point.echo = known ? known->echo : std::make_shared<MirrorEcho>();
    return point;
}

void couple(MIRROR_TABLE& table, const MIRROR_TABLE& old, const std::string& source,
            const DP_SYNC_RULE_TARGET_S& target) {
    for (const DP_SYNC_PAIR_S& pair : target.pairs) {
        MIRROR_POINT_S& from = point_of(table, old, source, pair.from);
        MIRROR_POINT_S& to = point_of(table, old, target.id, pair.to);
        if (pair.type != DP_SYNC_BACKWARD)
            from.followers.push_back({target.id, mirror_group_of(target.id), pair.to, to.echo});
        // Within one device a pair works forward only.
        if (pair.type != DP_SYNC_FORWARD && target.id != source)
            to.followers.push_back({source, 0, pair.from, from.echo});
    }
}

void show(STATE_S& st) {
    const auto old = mirror_table_get();  // and is freed outside the readers' lock
    auto table = std::make_shared<MIRROR_TABLE>();
    for (const auto& [source, rule] : st.rules)
        for (const DP_SYNC_RULE_TARGET_S& target : rule.targets)
            couple(*table, *old, source, target);
    const std::lock_guard lock(st.mtx);
    st.table = std::move(table);
}

// --- changes

// A rule without targets is deleted. `change` names the cause for the log.
MIRROR_ACK_E store(STATE_S& st, DP_SYNC_RULE_S rule, const char* change) {
    if (rule.targets.empty()) {
        if (!st.rules.contains(rule.source)) return MIRROR_ACK_OK;
        PR_DEBUG("from device %s not have to_devices info, del it", rule.source.c_str());
        const int ret = gw_dp_sync_transfer_db_delete(rule.source);
        if (ret != 0 && ret != OPRT_NOT_FOUND) return MIRROR_ACK_NOT_STORED;
        st.rules.erase(rule.source);
        return MIRROR_ACK_OK;
    }
    const std::string text = mirror_rule_print(rule);
    PR_DEBUG("rule_js after %s:%s.", change, text.c_str());
    if (gw_dp_sync_transfer_db_write(rule.source, text) != 0) {
        PR_ERR("gw_dp_sync_transfer_db_write call error.");
        return MIRROR_ACK_NOT_STORED;
    }
    st.rules[rule.source].source = rule.source;
    st.rules[rule.source].targets = std::move(rule.targets);
    return MIRROR_ACK_OK;
}

MIRROR_ACK_E store_and_show(STATE_S& st, DP_SYNC_RULE_S rule, const char* change) {
    const MIRROR_ACK_E result = store(st, std::move(rule), change);
    if (result == MIRROR_ACK_OK) show(st);
    return result;
}

// Lets `edit` change a copy of each rule; it says whether it did. False: a write failed.
bool edit_all(STATE_S& st, const std::function<bool(DP_SYNC_RULE_S&)>& edit) {
    bool changed = false, stored = true;
    for (auto& [source, rule] : RULES(st.rules)) {
        if (!edit(rule)) continue;
        changed = true;
        stored &= store(st, std::move(rule), "modify") == MIRROR_ACK_OK;
    }
    if (changed) show(st);
    return stored;
}

bool empty_out(DP_SYNC_RULE_S& rule) {
    rule.targets.clear();
    return true;
}

MIRROR_ACK_E add_to(DP_SYNC_RULE_S& rule, const cJSON* message) {
    const std::optional<MIRROR_TARGETS> targets = mirror_targets_read(message);
    if (!targets || targets->empty()) {
        PR_ERR("%s", targets ? "to_dev_cnt is zero." : "rule array error");
        return MIRROR_ACK_BAD_MESSAGE;
    }
    for (const DP_SYNC_RULE_TARGET_S& target : *targets) {
        if (is_here(target.id)) continue;
        PR_ERR(mirror_group_of(target.id) ? "grp: %s is not in gw." : "dev: %s is not in gw.",
               uni_printable(target.id).c_str());
        return MIRROR_ACK_BAD_MESSAGE;
    }
    if (!is_registered(rule.source)) {
        PR_ERR("rule_id %s not vaild, rcd delete", uni_printable(rule.source).c_str());
        return MIRROR_ACK_NO_SOURCE;
    }
    mirror_rule_add(rule, *targets);
    if (!rule.targets.empty()) return MIRROR_ACK_OK;
    PR_ERR("dp_mapping_cnt is zero, skip rule");
    return MIRROR_ACK_BAD_FORM;
}

MIRROR_ACK_E remove_from(DP_SYNC_RULE_S& rule, const cJSON* message) {
    const auto ids = message ? mirror_target_ids_read(message) : std::vector<std::string>();
    if (!ids) return MIRROR_ACK_BAD_MESSAGE;
    if (ids->empty()) {
        PR_DEBUG("from device %s all full delete.", rule.source.c_str());
        rule.targets.clear();
        return MIRROR_ACK_OK;
    }
    const bool has_pairs = cJSON_IsArray(cJSON_GetObjectItem(message, "dpMapping"));
    if (has_pairs != bool(cJSON_IsObject(cJSON_GetObjectItem(message, "devMapping")))) {
        PR_ERR("rule array error");
        return MIRROR_ACK_BAD_FORM;
    }
    if (!has_pairs)
        return mirror_rule_remove_targets(rule, *ids) ? MIRROR_ACK_OK : MIRROR_ACK_FAILED;

    if (!mirror_counts_agree(message)) return MIRROR_ACK_FAILED;
    const std::optional<MIRROR_TARGETS> targets = mirror_targets_read(message);
    if (!targets) return MIRROR_ACK_BAD_MESSAGE;
    return mirror_rule_remove_pairs(rule, *targets) ? MIRROR_ACK_OK : MIRROR_ACK_FAILED;
}

void note_named(STATE_S& st, const std::string& source) {
    if (is_registered(source)) st.named.insert(source);
}

// --- by themselves

void load(STATE_S& st, const std::string& source, const std::string& text) {
    const auto targets = mirror_targets_read(JSON_PTR(cJSON_Parse(text.c_str())).get());
    st.rules[source] = {source, targets.value_or(MIRROR_TARGETS())};
    if (!is_registered(source))
        PR_NOTICE("rule_id %s not vaild, rcd delete", source.c_str());
    else if (targets && targets->empty())
        PR_NOTICE("to_dev_list is zero, rcd delete");
    else
        return;
    (void)store(st, {source}, "load");  // else at the next start
}

int on_unbind(void* data) {
    if (!data) return OPRT_INVALID_PARM;
    const std::string& id = static_cast<const SUBDEV_EVENT_S*>(data)->id;
    STATE_S& st = state();
    const std::lock_guard change(st.change_mtx);
    if (!st.rules.contains(id) && !mirror_table_get()->contains(id)) return 0;
    // What can't be written now is left to the tidy.
    (void)edit_all(st, [&](DP_SYNC_RULE_S& rule) {
        if (rule.source == id) return empty_out(rule);
        return std::erase_if(rule.targets, [&](const auto& to) { return to.id == id; }) > 0;
    });
    return 0;
}

bool has_left(const DP_SYNC_RULE_TARGET_S& target) {
    if (is_here(target.id)) return false;
    PR_NOTICE("dev/grp: %s is not in gw.", target.id.c_str());
    return true;
}

CLOUD_DELAY tidy() {
    STATE_S& st = state();
    const std::lock_guard change(st.change_mtx);
    (void)edit_all(st, [](DP_SYNC_RULE_S& rule) {  // else tomorrow
        if (!is_registered(rule.source)) return empty_out(rule);
        return std::erase_if(rule.targets, has_left) > 0;
    });
    return DAY_MS;
}

}  // namespace

int mirror_table_init() {
    STATE_S& st = state();
    std::unique_lock change(st.change_mtx);
    int ret = gw_dp_sync_transfer_db_read_all(
        [&](const std::string& source, const std::string& text) { load(st, source, text); });
    show(st);
    change.unlock();

    static auto* tidier = new SubdevWorker({}, tidy);
    if (ret == 0) ret = tidier->start(FIRST_TIDY_MS);
    return ret != 0 ? ret : ty_subscribe_event(SUBDEV_EVT_UNBIND, "gw_dp_sync", on_unbind);
}

int mirror_table_clear() {
    STATE_S& st = state();
    const std::lock_guard change(st.change_mtx);
    st.rules.clear();
    show(st);
    int ret = gw_dp_sync_transfer_db_sto_init();
    if (ret == 0) ret = rcd_db_drop(GW_DB_RCD_FILE_NAME_DP_SYNC_TRANSFER);
    return ret;
}

MIRROR_ACK_E gw_dp_sync_transfer_rule_add(const std::string& source, const cJSON* rule) {
    STATE_S& st = state();
    const std::lock_guard change(st.change_mtx);
    const auto known = st.rules.find(source);
    DP_SYNC_RULE_S copy = known == st.rules.end() ? DP_SYNC_RULE_S{source} : known->second;
    if (const MIRROR_ACK_E refusal = add_to(copy, rule)) return refusal;
    note_named(st, source);
    return store_and_show(st, std::move(copy), "add");
}

MIRROR_ACK_E gw_dp_sync_transfer_rule_del(const std::string& source, const cJSON* rule) {
    STATE_S& st = state();
    const std::lock_guard change(st.change_mtx);
    note_named(st, source);  // also without a rule: one may be on its way
    const auto known = st.rules.find(source);
    if (known == st.rules.end()) {
        PR_DEBUG("from device:%s have not transfer db.", uni_printable(source).c_str());
        return MIRROR_ACK_NO_RULE;
    }
    DP_SYNC_RULE_S copy = known->second;
    if (const MIRROR_ACK_E refusal = remove_from(copy, rule)) return refusal;
    return store_and_show(st, std::move(copy), "del");
}

void mirror_table_fetch_begin() {
    const std::lock_guard change(state().change_mtx);
    state().named.clear();
}

bool mirror_table_keep_only(std::span<const std::string> sources) {
    STATE_S& st = state();
    const std::lock_guard change(st.change_mtx);
    bool spared = false;
    const bool stored = edit_all(st, [&](DP_SYNC_RULE_S& rule) {
        if (std::ranges::find(sources, rule.source) != sources.end()) return false;
        spared |= st.named.contains(rule.source);
        return !st.named.contains(rule.source) && empty_out(rule);
    });
    return stored && !spared;
}

bool mirror_table_replace(const std::string& source, const cJSON* rule, MIRROR_ACK_E& result) {
    STATE_S& st = state();
    const std::lock_guard change(st.change_mtx);
    result = MIRROR_ACK_OK;
    if (st.named.contains(source)) return false;
    DP_SYNC_RULE_S fresh = {source};
    if (rule) result = add_to(fresh, rule);
    return store_and_show(st, std::move(fresh), "add") == MIRROR_ACK_OK;
}

std::shared_ptr<const MIRROR_TABLE> mirror_table_get() {
    const std::lock_guard lock(state().mtx);
    return state().table;
}
