#include "gateway_replacement/gateway/rebind.h"

#include <algorithm>

#include "gateway_replacement/archive/device_list.h"
#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "subdev/cloud/subdev_answer.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/cloud/subdev_list.h"
#include "subdev/cloud/subdev_topo.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/mesh/subdev_sigmesh.h"
#include "subdev/subdev_base.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr size_t IDS_PER_PASS = 10;
constexpr int FAILURES_MAX = 18;
constexpr int64_t PASS_MS = 1000;
constexpr int64_t AFTER_BIND_MS = 200;
constexpr int64_t AFTER_FAILURE_MS = 5000;

using NODES = std::vector<SUBDEV_NODE_PTR>;

struct SUBDEV_FLT_RPL_REC_S {
    uint8_t attempts = 0;  // the passes' own
};

CLOUD_DELAY subdev_flt_rpl_cloud_list();
CLOUD_DELAY subdev_flt_rpl_sync_pass();

struct STATE_S {
    SubdevWorker list{cloud_wait, subdev_flt_rpl_cloud_list};
    SubdevWorker pass{cloud_wait, subdev_flt_rpl_sync_pass};
    int failures = 0;  // in a row; the passes' own
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::atomic<bool> inited = false;
std::atomic<bool> abandoned = false;

CLOUD_DELAY end_sync(int failed) {
    LOG_CALL(ty_publish_event(EVENT_SYNC_DONE, &failed));
    return {};
}

CLOUD_DELAY after_failure(int ret) {
    PR_ERR("op_ret:%d", ret);
    return ++state().failures < FAILURES_MAX ? AFTER_FAILURE_MS : end_sync(1);
}

NODES waiting_nodes() {
    NODES nodes = subdev_core_nodes(SUBDEV_NOT_BOUND);
    std::erase_if(nodes, [](const SUBDEV_NODE_PTR& node) {
        const DEV_IF_PTR dev = node->dev_if();
        return node->is_gone() || !(dev->sync || dev->sigmesh_sync);
    });
    return nodes;
}

uint8_t& attempts_of(const SUBDEV_NODE_PTR& node) {
    void* record = subdev_core_extend_data(node, SUBDEV_EXT_REPLACE).get();  // the node owns it
    return static_cast<SUBDEV_FLT_RPL_REC_S*>(record)->attempts;
}

// --- the cloud's list

int subdev_flt_rpl_node_create(std::string_view id) {
    const FLT_RPL_DEV_LIST& list = rori_gw_flt_rpl_dev_inf_traversal();
    const auto known =
        std::ranges::find_if(list, [&](const auto& entry) { return uni_same_text(entry.id, id); });
    if (known == list.end()) {
        PR_ERR("dev:%s not found.", uni_printable(id).c_str());
        return OPRT_NOT_FOUND;
    }
    DEV_IF_S dev = {.id = known->id,
                    .tp = known->tp,
                    .sw_ver = known->sw_ver,
                    .uddd = known->uddd,
                    .uddd2 = known->uddd2,
                    .sync = true};
    if (dev.tp == DEV_TYPE_ZIGBEE && rori_z3_uddd_need_mcu_update(dev.uddd))
        dev.attr[dev.attr_num++] = {.tp = 9, .ver = "4.0.0", .md5 = {}};  // until the MCU has told

    const int ret = subdev_core_create_node(dev);
    if (ret == OPRT_SUBDEV_EXISTS) {
        PR_DEBUG(" dev:%s already exist", uni_printable(id).c_str());
        return 0;
    }
    if (ret != 0) PR_ERR(" subdev_core_create_node dev:%s %d", uni_printable(id).c_str(), ret);
    return ret;
}

// A device that was paired after the backup can't come back; any other failure may pass.
int create_nodes(const SUBDEV_LISTED& listed) {
    for (const auto& [id, type] : listed) {
        if (abandoned) break;
        const int ret =
            type == DEV_TYPE_BT ? gw_subdev_sigmesh_node_add(id) : subdev_flt_rpl_node_create(id);
        if (ret != 0) PR_ERR("dev:%s not bind.", uni_printable(id).c_str());
        if (ret != 0 && ret != OPRT_NOT_FOUND) return ret;
    }
    return 0;
}

CLOUD_DELAY subdev_flt_rpl_cloud_list() {
    if (gw_subdev_sigmesh_is_enable()) PR_DEBUG("support sigmesh");
    SUBDEV_LISTED listed;
    JSON_PTR nodes;
    int ret = subdev_list_fetch(listed, nodes);
    if (ret == 0) ret = create_nodes(listed);
    if (ret != 0) return after_failure(ret);
    state().failures = 0;
    return state().pass.start(PASS_MS) == 0 ? CLOUD_DELAY() : end_sync(1);
}

// --- passes

void fill(const cJSON* entry, DEV_IF_S& dev) {
    dev.sync = dev.sigmesh_sync = false;
    if (dev.tp == DEV_TYPE_BT) return subdev_sigmesh_read_details(entry, dev);
    subdev_answer_read_product(entry, dev);
    subdev_answer_read_ability(entry, dev);
}

// After a failure a mesh device goes with the next pass; any other stays, not bound.
bool subdev_flt_rpl_node_bind(const SUBDEV_NODE_PTR& node, std::string_view schema,
                              const cJSON* entry) {
    if (subdev_com_topo_bind(node->id, schema, !subdev_answer_starts_offline(entry),
                             [&](DEV_IF_S& dev) { fill(entry, dev); }) == 0) {
        const DEV_IF_PTR dev = node->dev_if();
        PR_DEBUG("nodeId: %s.", dev->id.c_str());
        PR_DEBUG("schema_id: %s.", uni_printable(dev->s_id).c_str());
        PR_DEBUG("product_key:%s.", uni_printable(dev->pk).c_str());
        return true;
    }
    attempts_of(node) = SUBDEV_FAILURES_MAX;
    if (node->dev_if()->tp != DEV_TYPE_BT)
        LOG_CALL(subdev_core_sto_if_update(node, [](DEV_IF_S& dev) { dev.sync = false; }));
    return false;
}

// Takes out of `pending` what the answer has named. Not 0: a request has failed.
int bind_from_details(NODES& pending, bool& bound_any) {
    std::vector<std::string> ids;
    for (const SUBDEV_NODE_PTR& node : pending) ids.push_back(node->id);
    PR_DEBUG("dev_num_fact:%d, unbind nodes:%s", int(ids.size()),
             json_text(json_array_of(ids)).c_str());
    JSON_PTR details;
    if (const int ret = http_subdev_detail_batch_get(ids, false, details); ret != 0) return ret;
    if (!cJSON_IsArray(details.get())) return OPRT_BAD_JSON;
    PR_DEBUG("cloud return dev_num:%d", cJSON_GetArraySize(details.get()));

    const cJSON* entry = nullptr;
    cJSON_ArrayForEach(entry, details.get()) {
        const std::string id = json_string(entry, "cid");
        const std::string schema_id = json_string(entry, "schemaId");
        const auto node = std::ranges::find_if(
            pending, [&](const SUBDEV_NODE_PTR& asked) { return uni_same_text(asked->id, id); });
        if (node == pending.end() || schema_id.empty()) {
            PR_ERR("para null");
            continue;
        }
        std::string schema;
        if (const int ret = subdev_schema_fetch(schema_id, schema); ret != 0) return ret;
        bound_any |= subdev_flt_rpl_node_bind(*node, schema, entry);
        pending.erase(node);
    }
    return 0;
}

CLOUD_DELAY subdev_flt_rpl_sync_pass() {
    if (abandoned) return {};
    NODES pending = waiting_nodes();
    if (pending.empty()) {
        PR_NOTICE("no unbind device");
        return end_sync(0);
    }
    pending.resize(std::min(pending.size(), IDS_PER_PASS));
    std::erase_if(pending,
                  [](const auto& node) { return subdev_give_up(node, attempts_of(node)); });
    if (pending.empty()) return PASS_MS;

    for (const SUBDEV_NODE_PTR& node : pending) subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_SENT);
    bool bound_any = false;
    const int ret = bind_from_details(pending, bound_any);
    PR_DEBUG("del dev_num_fact:%d", int(pending.size()));
    for (const SUBDEV_NODE_PTR& node : pending) {
        subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_CHANGED);
        if (ret == 0) ++attempts_of(node);
    }
    if (ret == 0 || bound_any) state().failures = 0;
    if (ret != 0) return after_failure(ret);
    return bound_any ? AFTER_BIND_MS : PASS_MS;
}

}  // namespace

int subdev_fault_replace_init() {
    if (inited.exchange(true)) return 0;
    return subdev_core_reg_extend_data_func(SUBDEV_EXT_REPLACE, [](const DEV_IF_S&) {
        return std::make_shared<SUBDEV_FLT_RPL_REC_S>();
    });
}

int subdev_fault_replace_sync_start() {
    if (inited) return state().list.start(PASS_MS);
    PR_ERR("gw intf module is not init");
    return OPRT_INVALID_PARM;
}

void subdev_fault_replace_sync_abandon() {
    abandoned = true;
    for (const SUBDEV_NODE_PTR& node : waiting_nodes())
        (void)gw_subdev_unbind(node);  // logged there
}
