#include "scene_linkage/run/status_conditions.h"

#include <algorithm>
#include <map>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "scene_linkage/run/dp_detect.h"
#include "scene_linkage/scene_linkage_base.h"
#include "smart_frame/dp_value.h"
#include "smart_frame/gw_dp_sync.h"

namespace {

// A device of another gateway.
struct STA_COND_NODE_S {
    int watchers[LINKAGE_RULE_NUM] = {};
    std::map<uint8_t, std::optional<RULE_VALUE>> values;  // of the watched DPs; none: asked for
};
using NODES = std::map<std::pair<std::string, std::string>, STA_COND_NODE_S>;  // gateway, device

NODES& nodes() {
    static auto* all = new NODES;
    return *all;
}

STA_COND_NODE_S* find_node(const std::string& gw_id, const std::string& dev_id) {
    const auto found = nodes().find({gw_id, dev_id});
    return found == nodes().end() ? nullptr : &found->second;
}

std::optional<RULE_VALUE> value_of(const STA_CONDITION_S& cond) {
    const DP_EXP_S& exp = cond.dp_exp;
    if (gw_is_self_dev_id(cond.parent_id)) return dp_exp_local_value_get(exp.cid, exp.dpid);
    STA_COND_NODE_S* node = find_node(cond.parent_id, exp.cid);
    return node ? node->values[exp.dpid] : std::nullopt;
}

bool holds(const STA_CONDITION_S& cond) {
    const auto value = value_of(cond);
    const bool match = value && dp_exp_compare(cond.dp_exp, *value);
    PR_DEBUG("sta cond dev %s dp %d match %d", uni_printable(cond.dp_exp.cid).c_str(),
             cond.dp_exp.dpid, match);
    return match;
}

// Whether nobody has asked for its value yet.
bool watch_foreign(const STA_CONDITION_S& cond, int linkage_type) {
    const DP_EXP_S& exp = cond.dp_exp;
    STA_COND_NODE_S& node = nodes()[{cond.parent_id, exp.cid}];
    node.watchers[linkage_type]++;
    scene_linkage_dp_watch(cond.parent_id, exp.cid, exp.dpid, linkage_type);
    if (!node.values.try_emplace(exp.dpid).second) return false;
    PR_DEBUG("cache miss. gw %s dev %s dp %d", uni_printable(cond.parent_id).c_str(),
             uni_printable(exp.cid).c_str(), exp.dpid);
    return true;
}

void take_answer(const std::string& gw_id, const std::string& json) {
    const JSON_PTR root(cJSON_Parse(json.c_str()));
    const cJSON* cid = cJSON_GetObjectItem(root.get(), "cid");
    const cJSON* dps = cJSON_GetObjectItem(root.get(), "dps");
    if (!root)
        PR_ERR("ty_cJSON_Parse error:%s", json_shown(json).c_str());
    else if (!cJSON_IsString(cid) || !cJSON_IsObject(dps))
        PR_ERR("ty_cJSON_Parse field error");
    else
        scene_linkage_sta_cond_dp_report(gw_id, cid->valuestring, dps);
}

}  // namespace

int scene_linkage_rule_sta_cond_init() {
    if (const int ret = gw_dp_sync_init(); ret != 0) {
        PR_ERR("call %s return %d", "gw_dp_sync_init()", ret);
        return ret;
    }
    gw_dp_sync_reg_sta_cond_cb(scene_linkage_sta_cond_sync_rsp);
    return 0;
}

void scene_linkage_sta_cond_sync_rsp(std::string_view gw_id, std::string_view json) {
    const auto take = [from = std::string(gw_id), text = std::string(json)] {
        take_answer(from, text);
    };
    (void)scene_linkage_post(take);  // logged; the device's next report serves too
}

void scene_linkage_sta_cond_set_add(const STA_COND_SET_S& set, int linkage_type) {
    for (size_t i = 0; i < set.conditions.size(); ++i) {
        const STA_CONDITION_S& cond = set.conditions[i];
        const bool is_missing =
            gw_is_self_dev_id(cond.parent_id) ? !value_of(cond) : watch_foreign(cond, linkage_type);
        if (is_missing) LOG_CALL(gw_dp_sync_add(cond.parent_id, cond.dp_exp.cid, cond.dp_exp.dpid));
        PR_DEBUG("sta cond[%d] dev_id:%s dpid:%d add to hashmap.", int(i),
                 uni_printable(cond.dp_exp.cid).c_str(), cond.dp_exp.dpid);
    }
}

void scene_linkage_sta_cond_set_del(const STA_COND_SET_S& set, int linkage_type) {
    for (const STA_CONDITION_S& cond : set.conditions) {
        STA_COND_NODE_S* node = find_node(cond.parent_id, cond.dp_exp.cid);
        if (!node) continue;
        node->watchers[linkage_type]--;
        if (std::ranges::max(node->watchers) == 0) nodes().erase({cond.parent_id, cond.dp_exp.cid});
    }
}

bool scene_linkage_sta_cond_dev_used(const std::string& gw_id, const std::string& dev_id,
                                     int linkage_type) {
    const STA_COND_NODE_S* node = find_node(gw_id, dev_id);
    return node && node->watchers[linkage_type] > 0;
}

void scene_linkage_sta_cond_dp_report(const std::string& gw_id, const std::string& dev_id,
                                      const cJSON* dps) {
    STA_COND_NODE_S* node = find_node(gw_id, dev_id);
    for (const cJSON* dp = node ? dps->child : nullptr; dp; dp = dp->next) {
        const auto cached = node->values.find(dp_id_parse(dp->string));
        const auto value = rule_value_from_json(dp);
        if (cached == node->values.end() || !value) continue;
        cached->second = value;
        PR_DEBUG("cache dev %s dp %d up", uni_printable(dev_id).c_str(), cached->first);
    }
}

bool sta_conditions_check(const STA_COND_SET_S& set, int& index) {
    PR_DEBUG("sta conditions check begin");
    // The first that holds decides for "any", the first that doesn't for "all".
    const bool any = set.match_tp != MATCH_ALL;
    const auto deciding = std::ranges::find(set.conditions, any, holds);
    const bool is_decided = deciding != set.conditions.end();
    const int place = int(deciding - set.conditions.begin());
    if (is_decided) PR_DEBUG("sta conditon idx:%d is %s", place, any ? "match" : "not match");

    const bool result = is_decided == any;
    index = any && result ? place : -1;
    PR_DEBUG("sta conditions check finish. result:%s", result ? "true" : "false");
    return result;
}
