#include "scene_linkage/run/rule_set.h"

#include <mutex>
#include <set>

#include "runtime/json_find.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "scene_linkage/rule/rule_gateways.h"
#include "scene_linkage/rule/rule_parse.h"
#include "scene_linkage/rule/scene_name.h"
#include "scene_linkage/run/rule_manager.h"
#include "scene_linkage/store/rule_storage.h"

namespace {

constexpr size_t INFO_NAME_LEN = 127;

struct SET_S {
    std::mutex mtx;  // guards everything below; taken before the storage's
    uint32_t epoch = 0;
    bool loaded = false;  // the worker has what the store has
    bool parsed = false;  // a local parse has counted
    // No longer in force, but the disk has refused to forget them.
    std::set<std::string, std::less<>> left_over;

    void begin_epoch() {
        epoch++;
        loaded = parsed = false;
        left_over.clear();
    }
};

SET_S& set_of(int linkage_type) {
    static auto* sets = new SET_S[LINKAGE_RULE_NUM];
    return sets[linkage_type];
}

RULE_TAKEN_S refusal(int parser_ret) {
    return {parser_ret == OPRT_NOT_SUPPORTED ? TAKEOVER_NOT_SUPPORTED : TAKEOVER_NOT_PARSED,
            "scene linkage parse rule", parser_ret};
}

// --- with the lock held

void remove_rule(int linkage_type, std::string_view rule_id) {
    PR_DEBUG("remove rule,ruleId:%s", uni_printable(rule_id).c_str());
    if (const int ret = scene_linkage_storage_remove(linkage_type, rule_id); ret != 0) {
        PR_ERR("remove %s err.%d", uni_printable(rule_id).c_str(), ret);
        set_of(linkage_type).left_over.emplace(rule_id);
    }
    LOG_CALL(scene_linkage_rule_delete_single(rule_id, linkage_type));
    LOG_CALL(scene_linkage_name_del(linkage_type, rule_id));
}

RULE_TAKEN_S store_and_apply(int linkage_type, const std::string& rule_id, const std::string& json,
                             const SCENE_LINKAGE_PTR& rule) {
    if (const int ret = scene_linkage_storage_write(linkage_type, rule_id, json); ret != 0) {
        PR_ERR("write %s err.%d", uni_printable(rule_id).c_str(), ret);
        return {TAKEOVER_NOT_STORED, "scene linkage storage write", ret};
    }
    const int ret = rule ? scene_linkage_rule_update_single(rule, linkage_type)
                         : scene_linkage_rule_delete_single(rule_id, linkage_type);
    if (ret == 0) {
        set_of(linkage_type).left_over.erase(rule_id);
        return {};
    }
    PR_ERR("scene_linkage_rule_update_single err:%d", ret);
    return {TAKEOVER_NOT_APPLIED, "scene linkage updata rule", ret};
}

int clear(int linkage_type) {
    set_of(linkage_type).begin_epoch();
    if (scene_linkage_rule_exe_is_init()) {
        LOG_CALL(scene_linkage_rule_delete_all(linkage_type));
        LOG_CALL(scene_linkage_name_del_all(linkage_type));
    }
    return scene_linkage_storage_remove_all(linkage_type);
}

int store_unparsed(int linkage_type, const cJSON* rules) {
    if (!cJSON_IsArray(rules) || !rules->child) {
        PR_DEBUG("no rules");
        return 0;
    }
    PR_DEBUG("__update_scene_lnkage, arr_sz: %d", cJSON_GetArraySize(rules));
    for (const cJSON* rule = rules->child; rule; rule = rule->next) {
        const char* id = json_find_text(rule, "id");
        if (!id) {
            PR_ERR("Can't found rule id");
            return RULE_NO_MEMBER;
        }
        const int ret = scene_linkage_storage_write(linkage_type, id, json_text(rule));
        if (ret == 0) continue;
        PR_ERR("write %s err.%d", uni_printable(id).c_str(), ret);
        return RULE_STORAGE_FAILED;
    }
    return 0;
}

// --- reading the store

struct STORED_S {
    std::vector<SCENE_LINKAGE_PTR> rules;
    std::vector<std::string> failed;
};

int parse_stored(int linkage_type, STORED_S& out) {
    const auto parse = [&](const std::string& id, const std::string& json) {
        PR_DEBUG("parse ruleID:%s ", uni_printable(id).c_str());
        PARSED_RULE_S parsed;
        if (const int ret =
                scene_linkage_parse_rule(json, linkage_type, false, RULE_FROM_E::store, parsed);
            ret != 0) {
            PR_ERR("parse ruleID:%s err,ret:%d.", uni_printable(id).c_str(), ret);
            out.failed.push_back(id);
        } else if (parsed.id != id) {
            // No deletion would reach it: earlier versions cut the longest ids.
            PR_ERR("ruleID:%s holds another rule", uni_printable(id).c_str());
            out.failed.push_back(id);
        } else if (parsed.rule) {
            out.rules.push_back(parsed.rule);
        } else {
            PR_DEBUG("ruleID:%s is disable.", uni_printable(id).c_str());
        }
        return 0;
    };
    return scene_linkage_storage_read_all(linkage_type, parse);
}

// `take` gets null for a record that holds no rule.
int read_trees(int linkage_type,
               const std::function<void(const std::string& id, const cJSON* rule)>& take) {
    const auto read = [&take](const std::string& id, const std::string& json) {
        const JSON_PTR root(cJSON_Parse(json.c_str()));
        const cJSON* rule = cJSON_IsArray(root.get()) ? root->child : root.get();
        if (!cJSON_IsObject(rule)) PR_ERR("ty_cJSON_Parse error, str:%s", json_shown(json).c_str());
        take(id, cJSON_IsObject(rule) ? rule : nullptr);
        return 0;
    };
    return scene_linkage_storage_read_all(linkage_type, read);
}

}  // namespace

uint32_t scene_linkage_rule_epoch(int linkage_type) {
    SET_S& set = set_of(linkage_type);
    const std::lock_guard lock(set.mtx);
    return set.epoch;
}

std::optional<RULE_TAKEN_S> scene_linkage_rule_take(int linkage_type, uint32_t epoch,
                                                    const std::string& rule_id,
                                                    const std::string& json) {
    LOG_CALL(scene_linkage_name_del(linkage_type, rule_id));  // the parser adds the new one
    PARSED_RULE_S parsed;
    const int ret = scene_linkage_parse_rule(json, linkage_type, false, RULE_FROM_E::cloud, parsed);
    if (ret != 0)
        PR_ERR("scene_linkage_parse_rule %s, err:%d", uni_printable(rule_id).c_str(), ret);

    SET_S& set = set_of(linkage_type);
    const std::lock_guard lock(set.mtx);
    if (set.epoch != epoch) {
        LOG_CALL(scene_linkage_name_del(linkage_type, rule_id));
        return std::nullopt;
    }
    const RULE_TAKEN_S taken =
        ret == 0 ? store_and_apply(linkage_type, rule_id, json, parsed.rule) : refusal(ret);
    if (taken.ret != 0) remove_rule(linkage_type, rule_id);
    return taken;
}

void scene_linkage_rule_remove(int linkage_type, std::string_view rule_id) {
    const std::lock_guard lock(set_of(linkage_type).mtx);
    remove_rule(linkage_type, rule_id);
}

void scene_linkage_rule_load(int linkage_type) {
    SET_S& set = set_of(linkage_type);
    std::unique_lock lock(set.mtx);
    if (set.loaded) return;
    const uint32_t epoch = set.epoch;
    lock.unlock();

    LOG_CALL(scene_linkage_name_del_all(linkage_type));
    STORED_S stored;
    if (const int ret = parse_stored(linkage_type, stored); ret != 0) {
        PR_ERR("read rule_type [%d] scene_linkage_cnt err. %d maybe not exist", linkage_type, ret);
        return;
    }
    if (stored.rules.empty()) PR_DEBUG("No rules.");
    if (!stored.failed.empty()) PR_DEBUG("error rule num:%d", int(stored.failed.size()));

    lock.lock();
    if (set.epoch != epoch || set.loaded) return;
    set.loaded = scene_linkage_rule_update_all(std::move(stored.rules), linkage_type) == 0;
    for (const std::string& id : stored.failed)
        LOG_CALL(scene_linkage_storage_remove(linkage_type, id));
}

bool scene_linkage_rule_load_first(int linkage_type, bool counts_when_empty) {
    scene_linkage_rule_load(linkage_type);
    LINKAGE_STO_META_S meta;
    if (scene_linkage_storage_get_meta(linkage_type, meta) != 0) return false;
    SET_S& set = set_of(linkage_type);
    const std::lock_guard lock(set.mtx);
    if (set.parsed) PR_DEBUG("scene linkage type %d have parse.", linkage_type);
    if (set.parsed || !set.loaded) return false;
    set.parsed = counts_when_empty || meta.real_cnt > 0;
    return true;
}

int scene_linkage_rule_type_clear(int linkage_type) {
    if (!linkage_type_is_valid(linkage_type)) return OPRT_INVALID_PARM;
    std::unique_lock lock(set_of(linkage_type).mtx);
    const int ret = clear(linkage_type);
    lock.unlock();
    return ret != 0 ? ret : scene_linkage_storage_save(linkage_type);
}

int scene_linkage_rule_storage_clear_all() {
    const int own = scene_linkage_rule_type_clear(LINKAGE_OWN);
    const int cluster = scene_linkage_rule_type_clear(LINKAGE_CLUSTER);
    if (scene_linkage_rule_exe_is_init()) LOG_CALL(scene_linkage_rule_drop_waits());
    return own != 0 ? own : cluster;
}

int scene_linkage_update_from_engr(int linkage_type, uint32_t total_count, int64_t modify_time,
                                   const cJSON* message) {
    if (!scene_linkage_rule_exe_is_init()) {
        PR_ERR("sceme don't init.");
        return OPRT_INVALID_PARM;
    }
    if (!linkage_type_is_valid(linkage_type) || !message) {
        PR_ERR("scene_linkage_update_from_engr linkage_type:%d LINKAGE_RULE_NUM:%d", linkage_type,
               LINKAGE_RULE_NUM);
        return OPRT_INVALID_PARM;
    }
    SET_S& set = set_of(linkage_type);
    const std::lock_guard lock(set.mtx);
    set.begin_epoch();  // a load that has come in between has seen only some of them
    int ret = store_unparsed(linkage_type, cJSON_GetObjectItem(message, "rules"));
    LINKAGE_STO_META_S meta;
    if (ret == 0) ret = scene_linkage_storage_get_meta(linkage_type, meta);
    if (ret != 0) {
        PR_ERR("__update_scene_lnkage %d", ret);
        return ret;
    }
    meta.cnt = total_count;
    meta.last_time = uint32_t(modify_time);
    return scene_linkage_storage_set_meta(linkage_type, meta, true);
}

int scene_linkage_rule_times_get(int linkage_type, RULE_TIMES& times) {
    times.clear();
    if (!linkage_type_is_valid(linkage_type)) return OPRT_INVALID_PARM;
    SET_S& set = set_of(linkage_type);
    std::unique_lock lock(set.mtx);
    const auto left_over = set.left_over;
    lock.unlock();
    return read_trees(linkage_type, [&](const std::string& id, const cJSON* rule) {
        const bool counts = rule && !left_over.contains(id);
        times[id] = counts ? std::optional(rule_modify_time(rule)) : std::nullopt;
    });
}

int scene_linkage_rule_get_all(int linkage_type, SCENE_LINKAGE_ALL_RULE_INFO_S& rules) {
    rules.clear();
    return read_trees(linkage_type, [&rules](const std::string& id, const cJSON* rule) {
        if (!rule) return;
        const cJSON* conditions = cJSON_GetObjectItem(rule, "conditions");
        const std::string name = json_string(rule, "name").substr(0, INFO_NAME_LEN);
        if (name.empty()) PR_DEBUG("no name in rule");
        rules.push_back({id, name, cJSON_IsArray(conditions) && conditions->child,
                         !cJSON_IsFalse(cJSON_GetObjectItem(rule, "enabled"))});
    });
}
