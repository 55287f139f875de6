#include "subdev/cloud/subdev_matter.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "subdev/cloud/subdev_answer.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/cloud/subdev_topo.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/subdev_events.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

constexpr int64_t PASS_MS = 5000;
constexpr size_t IDS_PER_PASS = 10;
constexpr int BIND_TYPE_PLAIN = 3;

using NODES = std::vector<SUBDEV_NODE_PTR>;

struct RELATION_S {
    int reset_attr = 0;
    std::string node_id = {};
};

CLOUD_DELAY subdev_matter_relation_work();

struct STATE_S {
    SubdevWorker worker{cloud_wait, subdev_matter_relation_work};

    std::mutex mtx;                                            // guards the next
    std::map<std::string, RELATION_S, std::less<>> relations;  // bound, not yet confirmed
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

RELATION_S take_relation(const std::string& id, RELATION_S otherwise = {}) {
    const std::lock_guard lock(state().mtx);
    auto taken = state().relations.extract(id);
    return taken ? std::move(taken.mapped()) : otherwise;
}

void announce(SUBDEV_NODE_S& node, int bind_type, int reset_attr_otherwise) {
    node.topo.topo_flag = 0;
    const RELATION_S relation = take_relation(node.id, {reset_attr_otherwise});
    MATTER_RELABIND_S data = {node.id, relation.node_id, bind_type, relation.reset_attr};
    PR_DEBUG("ty_publish_event MATTER_RELABIND_EVENT");
    if (const int ret = ty_publish_event(MATTER_RELABIND_EVENT, &data))
        PR_ERR("ty_publish_event MATTER_RELABIND_EVENT Error, %d", ret);
}

// --- asking the cloud

NODES unconfirmed() {
    NODES nodes = subdev_core_nodes(SUBDEV_BOUND);
    std::erase_if(nodes, [](const auto& node) { return node->is_gone(); });
    const std::lock_guard lock(state().mtx);
    std::erase_if(nodes, [](const auto& node) { return !state().relations.contains(node->id); });
    nodes.resize(std::min(nodes.size(), IDS_PER_PASS));
    return nodes;
}

JSON_PTR relations_of(const NODES& nodes) {
    JSON_PTR array(cJSON_CreateArray());
    for (const SUBDEV_NODE_PTR& node : nodes) {
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(array.get(), item);
        cJSON_AddStringToObject(item, "nodeId", node->id.c_str());
        cJSON_AddNumberToObject(item, "bindType", node->topo.bind_type);
    }
    return array;
}

void confirm(NODES pending) {
    const JSON_PTR relations = relations_of(pending);
    PR_DEBUG("dev_num_fact:%d, relation nodes:%s", int(pending.size()),
             json_text(relations).c_str());
    JSON_PTR result;
    if (http_matter_relation_update(relations.get(), result) != 0 || !result) {
        ++pending.front()->topo.relation_times;
        return;
    }
    for (const std::string& id : json_strings(cJSON_GetObjectItem(result.get(), "success"))) {
        PR_DEBUG("success:%s.", uni_printable(id).c_str());
        const auto node = std::ranges::find(pending, id, &SUBDEV_NODE_S::id);
        if (node == pending.end()) continue;
        if (!(*node)->is_gone()) announce(**node, (*node)->topo.bind_type, 0);
        pending.erase(node);
    }
    PR_DEBUG("del dev_num_fact:%d", int(pending.size()));
    for (const SUBDEV_NODE_PTR& node : pending) ++node->topo.relation_times;
}

CLOUD_DELAY subdev_matter_relation_work() {
    NODES nodes = unconfirmed();
    if (nodes.empty()) {
        PR_DEBUG("dev_nums is zero,stop");
        return {};
    }
    std::erase_if(nodes,
                  [](const auto& node) { return subdev_give_up(node, node->topo.relation_times); });
    if (nodes.empty())
        PR_DEBUG("dev_num_fact is zero.");
    else
        confirm(std::move(nodes));
    return PASS_MS;
}

// --- the topology's manager

void fill(const cJSON* entry, DEV_IF_S& dev) {
    const int channel = json_int(entry, "otaChannel", -1);
    dev.tp = channel >= 0 && channel <= DEV_TYPE_MAX ? uint8_t(channel) : DEV_TYPE_MATTER;
    subdev_answer_read_product(entry, dev);
    if (!cJSON_IsNumber(cJSON_GetObjectItem(entry, "ability"))) PR_WARN("not find ability!");
    dev.abi = json_int(entry, "ability", dev.abi);
    PR_DEBUG("ability: 0x%x.", unsigned(dev.abi));
}

int subdev_matter_sync_to_local(std::string_view id, std::string_view schema, const cJSON* entry) {
    const int ret =
        subdev_com_topo_bind(id, schema, true, [&](DEV_IF_S& dev) { fill(entry, dev); });
    if (ret != 0) return ret;
    RELATION_S relation = {json_int(entry, "resetAttribute"), json_string(entry, "nodeId")};
    const std::lock_guard lock(state().mtx);
    state().relations[std::string(id)] = std::move(relation);
    return 0;
}

int subdev_matter_topo_notify(std::string_view id, int reset_attr, uint8_t kind) {
    if (kind == SUBDEV_TOPO_AUTO)
        (void)state().worker.start(PASS_MS);  // logged there
    else if (kind != SUBDEV_TOPO_PLAIN)
        PR_ERR("unknow type:%d", kind);
    else if (const SUBDEV_NODE_PTR node = subdev_core_find_node(id))
        announce(*node, BIND_TYPE_PLAIN, reset_attr);
    return 0;
}

int subdev_matter_cache_del(std::string_view id) {
    PR_DEBUG("ty_publish_event MATTER_TPUNBIND_EVENT");
    MATTER_TPUNBIND_S data = {std::string(id)};
    (void)ty_publish_event(MATTER_TPUNBIND_EVENT, &data);  // it goes whatever they say
    return 0;
}

int on_unbind(void* data) {
    if (data) take_relation(static_cast<const SUBDEV_EVENT_S*>(data)->id);
    return 0;
}

}  // namespace

int subdev_matter_init() {
    // Refused only when it is there already.
    (void)subdev_com_topo_reg_mgr_cbs(SUBDEV_TOPO_MATTER,
                                      {.sync_to_local_cb = subdev_matter_sync_to_local,
                                       .cache_del_cb = subdev_matter_cache_del,
                                       .topo_notify_cb = subdev_matter_topo_notify});
    return ty_subscribe_event(SUBDEV_EVT_UNBIND, "subdev_matter", on_unbind);
}
