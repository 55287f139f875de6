#include "subdev/cloud/subdev_topo.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "subdev/cloud/subdev_answer.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/cloud/subdev_list.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

constexpr size_t MANAGERS = 10;
constexpr size_t IDS_PER_PASS = 10;
constexpr int64_t PASS_MS = 1000;
constexpr int64_t AFTER_SUCCESS_MS = 200;
constexpr int64_t RESTORE_MS = 5000;
constexpr uint32_t LIST_SYNC_MS = 5000;

using MANAGER_SET = std::bitset<MANAGERS>;
using NODES = std::vector<SUBDEV_NODE_PTR>;

// How the details are asked for.
struct PASS_KIND_S {
    int (*request)(std::span<const std::string> ids, JSON_PTR& result);
    SUBDEV_TOPO_MGR_E manager;  // unless the entry names one
    SUBDEV_TOPO_KIND_E kind;
};

constexpr PASS_KIND_S DETAILS = {[](std::span<const std::string> ids, JSON_PTR& result) {
                                     return http_subdev_detail_batch_get(ids, false, result);
                                 },
                                 SUBDEV_TOPO_MESH, SUBDEV_TOPO_PLAIN};
constexpr PASS_KIND_S MATTER_DETAILS = {http_matter_info_detail_get, SUBDEV_TOPO_MATTER,
                                        SUBDEV_TOPO_AUTO};

CLOUD_DELAY wait() {
    if (const CLOUD_DELAY delay = cloud_wait()) return delay;
    return get_gw_ext_stat() == GW_EXT_RESTORE ? CLOUD_DELAY(RESTORE_MS) : std::nullopt;
}

struct SERIES_S;
CLOUD_DELAY run_pass(SERIES_S& series);

// Passes of one kind, until no node waits.
struct SERIES_S {
    const PASS_KIND_S& how;
    MANAGER_SET synced = {};  // who has got devices; the passes' own
    SubdevWorker worker{wait, [this] { return run_pass(*this); }};
};

struct STATE_S {
    SERIES_S details{DETAILS};
    SERIES_S matter{MATTER_DETAILS};

    std::mutex mtx;  // guards everything below
    std::array<std::optional<SUBDEV_COM_TOPO_CBS_S>, MANAGERS> managers;
    std::deque<std::string> failed;  // found no room; newest first
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- managers

SUBDEV_COM_TOPO_CBS_S manager(size_t index) {
    const std::lock_guard lock(state().mtx);
    return index < MANAGERS ? state().managers[index].value_or(SUBDEV_COM_TOPO_CBS_S{})
                            : SUBDEV_COM_TOPO_CBS_S{};
}

template <class Slot, class... Args>
int call(size_t index, Slot SUBDEV_COM_TOPO_CBS_S::*slot, const char* name, const Args&... args) {
    if (const Slot callback = manager(index).*slot) return callback(args...);
    PR_WARN("Not Found %s:%d.", name, int(index));
    return OPRT_NOT_FOUND;
}

// The results of these two change nothing here.
void notify(size_t index, std::string_view id, int reset_attr, uint8_t kind) {
    (void)call(index, &SUBDEV_COM_TOPO_CBS_S::topo_notify_cb, "topo_notify_cb", id, reset_attr,
               kind);
}

void sync_groups(MANAGER_SET changed) {
    PR_DEBUG("bizProtocol set:%0x.", unsigned(changed.to_ulong()));
    for (size_t index = 1; index < MANAGERS; ++index)
        if (changed[index])
            (void)call(index, &SUBDEV_COM_TOPO_CBS_S::group_sync_cb, "group_sync_cb");
}

SUBDEV_TOPO_MGR_E manager_of(const SUBDEV_NODE_S& node) {
    return node.dev_if()->tp == DEV_TYPE_BT ? SUBDEV_TOPO_MESH : SUBDEV_TOPO_MATTER;
}

// --- passes

NODES waiting_nodes() {
    NODES nodes = subdev_core_nodes(SUBDEV_NOT_BOUND);
    std::erase_if(nodes,
                  [](const auto& node) { return node->is_gone() || !subdev_com_topo_owns(*node); });
    nodes.resize(std::min(nodes.size(), IDS_PER_PASS));
    return nodes;
}

// Whether it bound one of `pending`, which is taken out then.
bool take_entry(SERIES_S& series, const cJSON* entry, NODES& pending) {
    const std::string id = json_string(entry, "cid");
    const std::string schema_id = json_string(entry, "schemaId");
    if (id.empty() || schema_id.empty() || !cJSON_IsString(cJSON_GetObjectItem(entry, "nodeId"))) {
        PR_ERR("para null");
        return false;
    }
    const auto node = std::ranges::find(pending, id, &SUBDEV_NODE_S::id);
    std::string schema;
    if (node == pending.end() || subdev_schema_fetch(schema_id, schema) != 0 || (*node)->is_gone())
        return false;

    const auto index = size_t(json_int(entry, "attribute", series.how.manager));
    if (call(index, &SUBDEV_COM_TOPO_CBS_S::sync_to_local_cb, "sync_to_local_cb", id, schema,
             entry) != 0)
        return false;
    series.synced.set(index);
    pending.erase(node);
    const bool is_auto = series.how.kind == SUBDEV_TOPO_AUTO;
    notify(index, id, is_auto ? json_int(entry, "resetAttribute") : 0, series.how.kind);
    return true;
}

// Whether any was bound.
bool fetch_details(SERIES_S& series, NODES pending) {
    std::vector<std::string> ids;
    for (const SUBDEV_NODE_PTR& node : pending) {
        ids.push_back(node->id);
        subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_SENT);
    }
    PR_DEBUG("dev_num_fact:%d, unbind nodes:%s", int(ids.size()),
             json_text(json_array_of(ids)).c_str());

    JSON_PTR result;
    bool bound = false;
    if (series.how.request(ids, result) == 0 && cJSON_IsArray(result.get())) {
        PR_DEBUG("cloud return dev_num:%d", cJSON_GetArraySize(result.get()));
        const cJSON* entry = nullptr;
        cJSON_ArrayForEach(entry, result.get()) bound |= take_entry(series, entry, pending);
    }
    PR_DEBUG("del dev_num_fact:%d", int(pending.size()));
    for (const SUBDEV_NODE_PTR& node : pending) {
        ++node->topo.times;
        subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_CHANGED);
    }
    return bound;
}

void report_failed() {
    std::unique_lock lock(state().mtx);
    const std::vector ids(state().failed.begin(), state().failed.end());
    state().failed.clear();
    lock.unlock();
    if (ids.empty()) return;
    const int ret =
        http_subdev_add_result(R"({"failNodes":)" + json_text(json_array_of(ids)) + '}');
    if (ret != 0) PR_ERR("http_subdev_add_result err:%d", ret);
}

CLOUD_DELAY run_pass(SERIES_S& series) {
    NODES nodes = waiting_nodes();
    if (nodes.empty()) {
        if (series.how.kind == SUBDEV_TOPO_PLAIN) report_failed();
        if (series.synced.any()) sync_groups(std::exchange(series.synced, {}));
        return {};
    }
    std::erase_if(nodes, [](const auto& node) { return subdev_give_up(node, node->topo.times); });
    return !nodes.empty() && fetch_details(series, std::move(nodes)) ? AFTER_SUCCESS_MS : PASS_MS;
}

// --- messages

// Whether there is a placeholder now.
bool add_placeholder(const std::string& id, bool is_known, uint8_t bind_type) {
    const DEV_IF_S dev = {.id = id, .tp = DEV_TYPE_ANY};
    const auto prepare = [&](SUBDEV_NODE_S& node) {
        node.topo.bind_type = bind_type;
        node.topo.topo_flag = 1;
    };
    const int ret =
        is_known ? subdev_core_renew_node(dev, prepare) : subdev_core_create_node(dev, prepare);
    if (ret == 0) {
        PR_DEBUG("Matter dev:%s sync local.", id.c_str());
    } else if (ret == OPRT_SUBDEV_FULL) {
        PR_ERR("sub-devive cnt over max, cur:%d, not permit add device %s.", subdev_limit_get_cur(),
               id.c_str());
        (void)subdev_com_topo_add_fail_node(id);  // the registry has checked the id
    } else if (ret == OPRT_SUBDEV_EXISTS) {
        PR_WARN(" dev:%s already exist", id.c_str());
    } else {
        PR_ERR("subdev_core_create_node %s %d", id.c_str(), ret);
    }
    return ret == 0;
}

void add(const cJSON* message, const std::vector<std::string>& ids) {
    const bool is_auto = cJSON_IsNumber(cJSON_GetObjectItem(message, "auto"));
    SERIES_S& series = is_auto ? state().matter : state().details;
    const cJSON* biz_ext = cJSON_GetObjectItem(cJSON_GetObjectItem(message, "data"), "bizExt");

    for (const std::string& id : ids) {
        const SUBDEV_NODE_PTR known = subdev_core_find_node(id);
        if (known) PR_DEBUG("dev_id:%s,dev_tp:%d.", id.c_str(), known->dev_if()->tp);
        if (known && manager_of(*known) == SUBDEV_TOPO_MESH) {
            notify(SUBDEV_TOPO_MESH, id, 0, series.how.kind);
            continue;
        }
        const bool added =
            add_placeholder(id, known != nullptr, uint8_t(json_int(message, "auto")));
        if (!added || !cJSON_IsString(biz_ext)) continue;
        for (size_t index = 0; index < MANAGERS; ++index)
            if (const auto take = manager(index).biz_ext_cb) (void)take(id, biz_ext);
    }
    (void)series.worker.start(PASS_MS);  // logged there
}

void remove(const std::vector<std::string>& ids) {
    MANAGER_SET changed;
    for (const std::string& id : ids) {
        SUBDEV_NODE_PTR node;
        if (subdev_core_find_bind_node(id, node) != 0) {
            PR_NOTICE("no found dev:%s", id.c_str());
            continue;
        }
        PR_DEBUG("dev %s is under local", id.c_str());
        const size_t index = manager_of(*node);
        (void)call(index, &SUBDEV_COM_TOPO_CBS_S::cache_del_cb, "cache_del_cb", node->id);
        changed.set(index);
        if (const int ret = gw_subdev_unbind(node); ret != 0) PR_ERR("unbind dev err:%d", ret);
    }
    sync_groups(changed);
}

bool asks_for_list(const cJSON* data) {
    if (!data) PR_ERR("json data parse error.");
    const cJSON* reason = cJSON_GetObjectItem(data, "reason");
    if (!cJSON_IsNumber(reason)) return false;
    PR_DEBUG("reason value is: %d.", reason->valueint);
    return reason->valueint == 0;
}

void on_message(const std::string& text) {
    const JSON_PTR message(cJSON_Parse(text.c_str()));
    const cJSON* type = cJSON_GetObjectItem(message.get(), "type");
    if (!message) PR_ERR("parse data fail:%s", text.c_str());
    if (message && !cJSON_IsString(type)) PR_ERR("type null");
    if (!cJSON_IsString(type)) return;

    const cJSON* data = cJSON_GetObjectItem(message.get(), "data");
    if (asks_for_list(data)) {
        gw_subdev_sync_dev_list(LIST_SYNC_MS);
        PR_DEBUG("__gw_com_topo_audo_sync success.");
        return;
    }
    const std::string_view what = type->valuestring;
    if (what != "add" && what != "del") return;
    const cJSON* listed = cJSON_GetObjectItem(data, "nodeIds");
    const std::vector<std::string> ids = json_strings(listed);
    if (ids.empty())
        PR_ERR("%s", cJSON_IsArray(listed) ? "arr null" : "json parse err");
    else if (what == "add")
        add(message.get(), ids);
    else
        remove(ids);
}

template <class Use>
int with_topo(std::string_view id, const char* what, Use use) {
    if (id.empty()) {
        PR_ERR("invaild params");
        return OPRT_INVALID_PARM;
    }
    SUBDEV_NODE_PTR node;
    const int ret = subdev_core_find_node(id, node);
    if (ret == 0)
        use(node->topo);
    else
        PR_ERR("get %.*s %s error:%d.", int(id.size()), id.data(), what, ret);
    return ret;
}

}  // namespace

int subdev_com_topo_init() {
    return gw_subdev_base_init();
}

int subdev_com_topo_active() {
    return waiting_nodes().empty() ? 0 : subdev_com_topo_sync_start();
}

int subdev_com_topo_reg_mgr_cbs(uint8_t index, SUBDEV_COM_TOPO_CBS_S cbs) {
    if (index >= MANAGERS) {
        PR_ERR("invalid tp, tp: %d, limited to [0, %d]", index, int(MANAGERS));
        return OPRT_INVALID_PARM;
    }
    {
        const std::lock_guard lock(state().mtx);
        if (auto& place = state().managers[index]; !place) {
            place = std::move(cbs);
            return 0;
        }
    }
    PR_ERR("com mgr cb is existed, tp: %d", index);
    return OPRT_COM_ERROR;
}

int subdev_com_topo_bind(std::string_view id, std::string_view schema, bool online,
                         const std::function<void(DEV_IF_S&)>& fill) {
    const SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    if (!node) {
        PR_ERR("device id:%.*s not found.", int(id.size()), id.data());
        return OPRT_NOT_FOUND;
    }
    if (const int ret = gw_bind_device_with_schema(node, schema, fill); ret != 0) {
        PR_ERR("bind dev err:%d", ret);
        return ret;
    }
    subdev_hb_ol_set_online(*node, online);
    subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_DONE);  // the cloud has sent it here itself
    return 0;
}

int com_topo_upd(std::string message) {
    return subdev_base_post([message = std::move(message)] { on_message(message); });
}

int subdev_com_topo_sync_start() {
    return state().details.worker.start(PASS_MS);
}

int subdev_com_topo_add_fail_node(std::string_view id) {
    if (id.empty()) {
        PR_ERR("invaild user_data.");
        return OPRT_INVALID_PARM;
    }
    const std::lock_guard lock(state().mtx);
    std::erase(state().failed, id);
    state().failed.emplace_front(id);
    return 0;
}

bool subdev_com_topo_owns(const SUBDEV_NODE_S& node) {
    const DEV_IF_PTR dev = node.dev_if();
    return node.topo.topo_flag == 1 || dev->tp == DEV_TYPE_ANY || dev->sigmesh_sync;
}

int subdev_com_topo_relation_times_inc(std::string_view id) {
    return with_topo(id, "relation times", [](SUBDEV_TOPO_EXT_S& topo) { ++topo.relation_times; });
}

int subdev_com_topo_get_relation_times(std::string_view id, uint8_t& times) {
    return with_topo(id, "relation times", [&](auto& topo) { times = topo.relation_times; });
}

int subdev_com_topo_get_bind_type(std::string_view id, uint8_t& bind_type) {
    return with_topo(id, "bind type", [&](auto& topo) { bind_type = topo.bind_type; });
}

int subdev_com_topo_get_flag(std::string_view id, int32_t& flag) {
    return with_topo(id, "topo flag", [&](auto& topo) { flag = topo.topo_flag; });
}

int subdev_com_topo_set_flag(std::string_view id, int32_t flag) {
    return with_topo(id, "topo flag", [&](auto& topo) { topo.topo_flag = flag; });
}
