#include "subdev/mirror/subdev_dp_subscribe.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "runtime/listeners.h"
#include "runtime/steps.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_value.h"
#include "subdev/mirror/mirror_rule.h"
#include "subdev/mirror/subdev_sto_dp_subscribe.h"
#include "subdev/subdev_core.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char MQTT_BIND_RELATION_TYPE[] = "device_bind";
constexpr int OPERATE_DELETE = 0, OPERATE_LAST = 2;
constexpr int ACK_OK = 1, ACK_FAILED = 2;

struct MAPPING_S {
    DP_SYNC_PAIR_S pair;
    TIME_S last_use = 0;
};

struct RULE_S {
    std::string text = {};
    std::vector<MAPPING_S> mappings = {};
    std::vector<std::string> targets = {};

    bool has_target(std::string_view id) const { return std::ranges::count(targets, id) > 0; }
};

struct STATE_S {
    std::atomic<bool> inited = false;
    Listener<DP_SUBSCRIBE_RULE_CB> changed;

    std::mutex write_mtx;  // held over a change of store and list; taken before mtx
    std::mutex mtx;        // guards the list
    std::map<std::string, RULE_S> rule_list;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool has_node(const std::string& id) {
    return subdev_core_find_node(id) != nullptr;
}

// --- reading

std::nullopt_t refuse(const char* why) {
    PR_ERR("%s", why);
    return std::nullopt;
}

// None unless all its elements are texts.
std::vector<std::string> ids_of(const cJSON* rule, const char* member) {
    const cJSON* array = cJSON_GetObjectItem(rule, member);
    std::vector<std::string> ids = json_strings(array);
    if (std::ssize(ids) != cJSON_GetArraySize(array)) ids.clear();
    return ids;
}

std::optional<RULE_S> read_rule(const cJSON* json) {
    if (!json) return refuse("cJSON parse error, skip rule");
    const cJSON* list = cJSON_GetObjectItem(json, "dp_mapping");
    if (!cJSON_IsArray(list) || !list->child) return refuse("dp_list parse error, skip rule");
    RULE_S rule;
    for (const cJSON* item = list->child; item; item = item->next) {
        const uint8_t from = dp_id_parse(json_string(item, "from"));
        const uint8_t to = dp_id_parse(json_string(item, "to"));
        const int type = json_int(item, "type", -1);
        if (!from || !to || type < 0 || type > UINT8_MAX)
            return refuse("dev_dp_node parse error, skip rule");
        rule.mappings.push_back({{from, to, uint8_t(type)}});
    }
    if (!cJSON_HasObjectItem(json, "to_dev_id"))
        return refuse("to_dev_list parse error, skip rule");
    rule.targets = ids_of(json, "to_dev_id");
    if (rule.targets.empty()) return refuse("dev_node parse error, skip rule");
    return rule;
}

// --- changes, with write_mtx held

void install(const std::string& rule_id, RULE_S rule) {
    PR_DEBUG("dev:%s rule[%s] operator %s ", rule_id.c_str(), rule_id.c_str(), "inster");
    const std::lock_guard lock(state().mtx);
    state().rule_list[rule_id] = std::move(rule);
}

int remove_rule(const std::string& rule_id) {
    const int ret = gw_dp_subscscribe_db_delete(rule_id);
    if (ret != 0 && ret != OPRT_NOT_FOUND) return ret;
    const std::lock_guard lock(state().mtx);
    state().rule_list.erase(rule_id);
    return 0;
}

// A bad rule keeps no other from loading.
int __parse_dp_subscscribe_rule(const std::string& rule_id, const std::string& text) {
    if (!has_node(rule_id)) {
        PR_ERR("rule_id %s not vaild, rcd delete", rule_id.c_str());
        (void)remove_rule(rule_id);  // the next start tries again
    } else if (auto rule = read_rule(JSON_PTR(cJSON_Parse(text.c_str())).get())) {
        std::erase_if(rule->targets, std::not_fn(has_node));
        rule->text = text;
        install(rule_id, std::move(*rule));
    }
    return 0;
}

// --- the cloud's request

int replace_rule(const std::string& source, RULE_S rule, const cJSON* request) {
    const JSON_PTR json(cJSON_CreateObject());
    for (const char* member : {"from_dev_id", "to_dev_id", "dp_mapping"})
        cJSON_AddItemToObject(json.get(), member,
                              cJSON_Duplicate(cJSON_GetObjectItem(request, member), true));
    cJSON_AddStringToObject(json.get(), "index", source.c_str());
    rule.text = json_text(json);

    std::unique_lock lock(state().write_mtx);
    if (const int ret = gw_dp_subscscribe_db_write(source, rule.text)) return ret;
    install(source, std::move(rule));
    lock.unlock();
    state().changed.tell(json.get());
    return 0;
}

bool carry_out(const cJSON* request) {
    const int operate = json_int(request, "operate", -1);
    if (operate < OPERATE_DELETE || operate > OPERATE_LAST) {
        PR_ERR("rule operate error");
        return false;
    }
    const std::vector<std::string> sources = ids_of(request, "from_dev_id");
    if (sources.empty() || ids_of(request, "to_dev_id").empty()) {
        PR_ERR("rule array error");
        return false;
    }
    if (operate == OPERATE_DELETE) {
        const std::lock_guard lock(state().write_mtx);
        return std::ranges::all_of(sources, [](const auto& id) { return remove_rule(id) == 0; });
    }

    const std::optional<RULE_S> rule = read_rule(request);
    if (!rule) return false;
    if (!std::ranges::all_of(sources, has_node) || !std::ranges::all_of(rule->targets, has_node)) {
        PR_ERR("call %s return %d", "subdev_core_find_node(dev_id, &node)", OPRT_NOT_FOUND);
        return false;
    }
    return std::ranges::all_of(
        sources, [&](const auto& source) { return replace_rule(source, *rule, request) == 0; });
}

int __mqtt_bind_relation_handler_cb(cJSON* request) {
    PR_DEBUG("%s", uni_printable(json_text(request)).c_str());
    const cJSON* ack_no = cJSON_GetObjectItem(request, "ack_no");
    if (!cJSON_IsNumber(ack_no)) {
        PR_ERR("not have ack_no");
        return OPRT_INVALID_PARM;
    }
    const int ack = carry_out(request) ? ACK_OK : ACK_FAILED;
    return mqc_app_ext_proto_report(R"({"reqType":)" + json_quoted(MQTT_BIND_RELATION_TYPE) +
                                    R"(,"ack_no":)" + json_text(ack_no) + R"(,"ack":)" +
                                    std::to_string(ack) + '}');
}

// --- lookups

void drop_if_orphan(const std::string& rule_id) {
    if (has_node(rule_id)) return;
    PR_WARN("rule_id %s not vaild, delete", rule_id.c_str());
    const std::lock_guard lock(state().write_mtx);
    if (!has_node(rule_id)) (void)remove_rule(rule_id);  // the next lookup tries again
}

// Calls `visit`, under the lock, for each valid rule that the device takes part in.
template <class VISIT>
int visit_rules_of(std::string_view dev_id, VISIT visit) {
    STATE_S& st = state();
    if (dev_id.empty()) {
        PR_ERR("%s is null!", "dev_id");
        return OPRT_INVALID_PARM;
    }
    if (!st.inited) {
        static std::atomic<bool> warned = false;  // it is asked for every DP of every report
        if (!warned.exchange(true)) PR_WARN("not init dp subscribe");
        return OPRT_COM_ERROR;
    }
    std::vector<std::string> rule_ids;
    std::unique_lock lock(st.mtx);
    for (const auto& [rule_id, rule] : st.rule_list)
        if (rule_id == dev_id || rule.has_target(dev_id)) rule_ids.push_back(rule_id);
    lock.unlock();
    std::ranges::for_each(rule_ids, drop_if_orphan);
    lock.lock();
    for (const std::string& rule_id : rule_ids)
        if (const auto it = st.rule_list.find(rule_id); it != st.rule_list.end())
            visit(rule_id, it->second);
    return 0;
}

int has_no_rule(std::string_view dev_id) {
    PR_DEBUG("dev:%s no dp subscribe rule", std::string(dev_id).c_str());
    return OPRT_COM_ERROR;
}

}  // namespace

// Who takes part is read from the rules, so the slot holds nothing.
int subdev_dp_subscribe_ext_reg() {
    return subdev_core_reg_extend_data_func(SUBDEV_EXT_DP_SUBSCRIBE,
                                            [](const DEV_IF_S&) { return nullptr; });
}

int subdev_dp_subscribe_rule_init(DP_SUBSCRIBE_RULE_CB changed) {
    STATE_S& st = state();
    const std::lock_guard lock(st.write_mtx);
    if (st.inited) return 0;
    st.changed.set(std::move(changed));
    const STEP_S steps[] = {
        {"call gw_dp_subscscribe_db_sto_init() return ", gw_dp_subscscribe_db_sto_init},
        {"call __parse_dp_subscscribe_rule(rule_id, rule_str) return ",
         [] { return gw_dp_subscscribe_db_traverse(__parse_dp_subscscribe_rule); }},
        {"call mqc_app_reg_ext_proto return ",
         [] {
             return mqc_app_reg_ext_proto(MQTT_BIND_RELATION_TYPE, __mqtt_bind_relation_handler_cb);
         }},
    };
    const int ret = run_steps(steps);
    st.inited = ret == 0;
    return ret;
}

int gw_subdev_dp_subscribe_get(std::string_view dev_id, uint8_t dpid,
                               std::vector<DP_SUBSCRIBER_S>& list) {
    std::vector<DP_SUBSCRIBER_S> found;
    const int ret = visit_rules_of(dev_id, [&](const std::string& source, RULE_S& rule) {
        const bool is_source = source == dev_id;
        const auto mapping = std::ranges::find(rule.mappings, dpid, [&](const MAPPING_S& one) {
            return is_source ? one.pair.from : one.pair.to;
        });
        if (mapping == rule.mappings.end()) return;
        const auto [from, to, type] = mapping->pair;
        if (type == (is_source ? DP_SYNC_BACKWARD : DP_SYNC_FORWARD)) return;
        const TIME_S last_use = std::exchange(mapping->last_use, uni_time_get_posix());
        if (!is_source) return found.push_back({source, from, type, last_use});
        for (const std::string& target : rule.targets)
            found.push_back({target, to, type, last_use});
    });
    if (ret != 0) return ret;
    if (found.empty()) return has_no_rule(dev_id);
    PR_DEBUG("sync_dev_cnt = %d", int(found.size()));
    list = std::move(found);
    return 0;
}

int subdev_dp_subscribe_get_rule_map(std::string_view dev_id, JSON_PTR& rule_map) {
    JSON_PTR rules(cJSON_CreateArray());
    const int ret = visit_rules_of(dev_id, [&](const std::string&, const RULE_S& rule) {
        cJSON_AddItemToArray(rules.get(), cJSON_Parse(rule.text.c_str()));
    });
    if (ret != 0) return ret;
    if (!rules->child) return has_no_rule(dev_id);
    rule_map = std::move(rules);
    return 0;
}
