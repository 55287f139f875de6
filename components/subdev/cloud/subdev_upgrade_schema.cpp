#include "subdev/cloud/subdev_upgrade_schema.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <set>

#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/subdev_sto.h"
#include "svc_rori_cloud/reli_http.h"
#include "svc_rori_cloud/schema_upgrade.h"

namespace {

constexpr size_t SCHEMA_ID_MAX = 16;
constexpr size_t VERSION_MAX = 16;  // in a device's record
constexpr int LOAD_PER_CALL = 50;

struct STATE_S {
    // These are the service's, which calls from one thread.
    SUBDEV_ITER_S check_walk;
    SUBDEV_ITER_S load_walk;
    bool loaded = false;  // the records know whether their version is still to be told

    GW_THRD_TEMP_HDL singles;  // set by the init; new schemas come into use there

    std::mutex mtx;  // guards everything below
    std::set<std::string> single_ug_cid_list;
    std::function<void(std::string_view)> tell;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::vector<SUBDEV_NODE_PTR> users_of(const std::string& schema_id) {
    auto nodes = subdev_core_nodes(SUBDEV_BOUND);
    std::erase_if(nodes, [&](const auto& node) { return node->dev_if()->s_id != schema_id; });
    return nodes;
}

// For members that are not stored: it fails only for a device that has gone.
void mark(const SUBDEV_NODE_PTR& node, const SUBDEV_CHANGE_CB& change) {
    (void)subdev_core_sto_if_update(node, change);
}

// --- version records

struct VERSION_S {
    std::string version;
    bool update = false;
    std::string record = {};  // as it is stored
};

std::string version_record(const std::string& version, bool update) {
    return R"({"version":)" + json_quoted(version) + R"(,"update":)" +
           (update ? "true}" : "false}");
}

std::optional<VERSION_S> read_version(const std::string& schema_id) {
    std::string record;
    if (subdev_sto_schema_ver_read(schema_id, record) != 0) {
        PR_DEBUG("schema[%s] not updated since activated", schema_id.c_str());
        return std::nullopt;
    }
    PR_DEBUG("schema[%s] ver[%s]", schema_id.c_str(), record.c_str());
    const JSON_PTR root(cJSON_Parse(record.c_str()));
    const std::string version = json_string(root.get(), "version");
    if (version.empty()) {
        PR_ERR("json err:%s, %s", schema_id.c_str(), record.c_str());
        return std::nullopt;
    }
    return VERSION_S{version, cJSON_IsTrue(cJSON_GetObjectItem(root.get(), "update")) != 0, record};
}

// --- checking one device

struct OFFER_S {
    std::string schema_id, version, schema;
};

// None: the cloud has nothing newer that can be used.
std::optional<OFFER_S> ask_cloud(const DEV_IF_S& dev) {
    const std::optional<VERSION_S> stored = read_version(dev.s_id);
    const std::string version = stored ? stored->version : "";
    JSON_PTR result;
    if (rori_svc_upgrade_http_schema_get(dev.s_id, version, dev.id, result) != 0 || !result) {
        PR_DEBUG("get schema ver fail:%s", dev.s_id.c_str());
        return std::nullopt;
    }
    OFFER_S offer = {json_string(result.get(), "schemaId").substr(0, SCHEMA_ID_MAX),
                     json_string(result.get(), "version"), json_string(result.get(), "schema")};
    if (offer.schema.size() <= 2 || offer.version.empty() || offer.schema_id.empty()) {
        PR_DEBUG("schema[%s] ver not update", dev.s_id.c_str());
        return std::nullopt;
    }
    PR_DEBUG("*******schema[%s] ver[%s] update. new id[%s], new ver[%s]", dev.s_id.c_str(),
             stored ? version.c_str() : "NULL", offer.schema_id.c_str(), offer.version.c_str());
    if (uni_same_text(version, offer.version) && offer.schema_id == dev.s_id) {
        PR_DEBUG("schema ver and id same:%s", dev.s_id.c_str());
        return std::nullopt;
    }
    std::shared_ptr<const DEV_SCHEMA_S> parsed;
    if (gw_device_schema_parse(offer.schema, parsed) != 0) return std::nullopt;  // logged there
    return offer;
}

bool is_stored(const OFFER_S& offer) {
    std::string stored;
    return subdev_sto_schema_read(offer.schema_id, stored) == 0 && json_same(stored, offer.schema);
}

// The devices whose DP control is out of date now. A bind stores no version, so
// the first answer for a product is mostly no news but that.
std::vector<SUBDEV_NODE_PTR> check(const SUBDEV_NODE_PTR& node) {
    const DEV_IF_PTR dev = node->dev_if();
    PR_DEBUG("start dev update, schema:%s.", dev->s_id.c_str());
    const std::optional<OFFER_S> offer = ask_cloud(*dev);
    if (!offer) return {};

    const bool same_schema = is_stored(*offer);
    if (subdev_core_schema_replace(node, offer->schema_id, offer->schema,
                                   version_record(offer->version, true)) != 0) {
        PR_ERR("update schema id error");
        return {};
    }
    const bool same_id = offer->schema_id == dev->s_id;
    const auto users = users_of(offer->schema_id);
    if (same_id) {
        PR_DEBUG("start the same schema dev update flag,schema:%s.", dev->s_id.c_str());
        for (const SUBDEV_NODE_PTR& user : users)
            mark(user, [](DEV_IF_S& other) { other.schema_chk = true; });
        PR_DEBUG("end schema dev update flag.");
    }
    PR_DEBUG("end dev update, eAction:%d.", 0);
    if (!same_schema) return users;
    return same_id ? std::vector<SUBDEV_NODE_PTR>{} : std::vector{node};
}

// --- telling the cloud which versions are in use

void load(const SUBDEV_NODE_PTR& node) {
    const std::optional<VERSION_S> stored = read_version(node->dev_if()->s_id);
    if (!stored) return;
    mark(node, [&](DEV_IF_S& dev) {
        dev.schema_sync = stored->update;
        dev.schema_ver = stored->version;
    });
    PR_DEBUG("dev:%s, schema_ver:%s, schema_sync:%d.", node->id.c_str(), stored->version.c_str(),
             stored->update);
}

// Whether all are loaded now.
bool load_some() {
    for (int i = 0; i < LOAD_PER_CALL; ++i) {
        const SUBDEV_NODE_PTR node = subdev_core_bind_node_iter(state().load_walk);
        if (!node) return true;
        load(node);
    }
    return false;
}

// The version's record is the product's: one write serves the whole group.
void note_told(const std::vector<SUBDEV_NODE_PTR>& group, const DEV_IF_S& told) {
    for (const SUBDEV_NODE_PTR& node : group)
        mark(node, [](DEV_IF_S& dev) { dev.schema_sync = false; });
    const auto user = std::ranges::find_if_not(group, &SUBDEV_NODE_S::is_gone);
    if (user == group.end()) return;

    const std::optional<VERSION_S> stored = read_version(told.s_id);
    if (!stored || !stored->update || stored->version.substr(0, VERSION_MAX) != told.schema_ver)
        return;
    const std::string record = version_record(stored->version, false);
    (void)subdev_core_schema_ver_replace(*user, stored->record, record);  // else it is told again
}

// All devices with the schema and version of `first`, in one request.
void tell_group(const DEV_IF_S& first) {
    auto group = users_of(first.s_id);
    std::erase_if(group, [&](const SUBDEV_NODE_PTR& node) {
        const DEV_IF_PTR dev = node->dev_if();
        return !dev->schema_sync || dev->schema_ver != first.schema_ver;
    });
    std::vector<std::string> ids;
    for (const SUBDEV_NODE_PTR& node : group) ids.push_back(node->id);
    PR_DEBUG("schema status sync to cloud:dev_list:%s.", json_text(json_array_of(ids)).c_str());
    if (rori_svc_upgrade_http_schema_update(first.s_id, first.schema_ver, ids) != 0) {
        PR_ERR("failed to update schema ver");
        return;
    }
    PR_DEBUG("schema update sync to db.");
    note_told(group, first);
}

int tell_next() {
    PR_DEBUG("start schema update subdev.");
    STATE_S& st = state();
    st.loaded = st.loaded || load_some();
    if (!st.loaded) return SCHEMA_UPGRADE_AGAIN;

    PR_DEBUG("schema update dev get.");
    const auto nodes = subdev_core_nodes(SUBDEV_BOUND);
    const auto first = std::ranges::find_if(
        nodes, [](const auto& node) { return node->dev_if()->schema_sync && !node->is_gone(); });
    st.loaded = first != nodes.end();
    if (st.loaded) tell_group(*(*first)->dev_if());
    const int action = st.loaded ? SCHEMA_UPGRADE_AGAIN : SCHEMA_UPGRADE_NEXT;
    PR_DEBUG("end schema update subdev:%d.", action);
    return action;
}

// --- bringing a new schema into use

int renew(const std::string& id) {
    PR_DEBUG("update dev%s dev_cntl start", id.c_str());
    const int ret = gw_subdev_update_dev_cntl(id);
    PR_DEBUG("update dev%s dev_cntl end", id.c_str());
    return ret;
}

void tell_application(const std::string& id) {
    std::unique_lock lock(state().mtx);
    const auto tell = state().tell;
    lock.unlock();
    if (tell) tell(id);
}

void renew_all(const std::vector<SUBDEV_NODE_PTR>& users) {
    for (const SUBDEV_NODE_PTR& user : users) {
        // The next start does what fails now.
        if (const int ret = renew(user->id); ret != 0) PR_ERR("ret:%d", ret);
        load(user);
    }
    tell_group(*users.front()->dev_if());
    for (const SUBDEV_NODE_PTR& user : users) tell_application(user->id);
}

// Nothing new is for the service to know: only the gateway's own schema needs a restart.
int check_next(bool& got_new) {
    got_new = false;
    PR_DEBUG("start schema get subdev.");
    SUBDEV_ITER_S& walk = state().check_walk;
    if (!walk.begun)
        for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND))
            mark(node, [](DEV_IF_S& dev) { dev.schema_chk = false; });

    SUBDEV_NODE_PTR node = subdev_core_bind_node_iter(walk);
    while (node && node->dev_if()->schema_chk) node = subdev_core_bind_node_iter(walk);
    const int action = node ? SCHEMA_UPGRADE_AGAIN : SCHEMA_UPGRADE_NEXT;
    if (node) {
        PR_DEBUG("dev id:%s check schema update.", node->id.c_str());
        mark(node, [](DEV_IF_S& dev) { dev.schema_chk = true; });
        if (const auto users = check(node); !users.empty())
            LOG_CALL(gw_thread_pool_temp_add(state().singles, [users] { renew_all(users); }));
    }
    PR_DEBUG("end schema get subdev, eAction:%d, is_got_new:%d.", action, got_new);
    return action;
}

// --- one device that the cloud names

int upgrade(const std::string& id) {
    PR_NOTICE("dev %s start schema update", id.c_str());
    const SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    if (!node || node->state() != SUBDEV_BOUND) {
        PR_ERR("%s is null!", "dev_if");
        return OPRT_INVALID_PARM;
    }
    const std::string former_id = node->dev_if()->s_id;
    int ret = 0;
    // All at once: for the next device of the product the cloud has no news.
    for (const SUBDEV_NODE_PTR& user : check(node)) {
        const int renewed = renew(user->id);
        if (user == node) ret = renewed;
    }
    if (ret != 0) return ret;

    const std::string schema_id = node->dev_if()->s_id;
    const std::optional<VERSION_S> stored = read_version(schema_id);
    if (!stored) return OPRT_SUBDEV_STO_FAILED;
    ret = rori_svc_upgrade_http_schema_update(schema_id, stored->version, {&id, 1});
    if (ret != 0) return ret;

    tell_application(id);
    PR_NOTICE("dev %s schema update success schema_id:%s schema_ver:%s", id.c_str(),
              former_id.c_str(), stored->version.c_str());
    return 0;
}

int on_single(void* data) {
    if (!data) return OPRT_INVALID_PARM;
    const std::string id = static_cast<const char*>(data);
    PR_DEBUG("update subdev:%s schema", id.c_str());
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (!st.single_ug_cid_list.insert(id).second) return 0;
    }
    return gw_thread_pool_temp_add(st.singles, [&st, id] {
        {
            const std::lock_guard lock(st.mtx);
            st.single_ug_cid_list.erase(id);
        }
        if (const int ret = upgrade(id); ret != 0) PR_ERR("ret:%d", ret);
    });
}

}  // namespace

int subdev_upgrade_schema_init() {
    int ret = gw_thread_pool_temp_get(state().singles);
    if (ret == 0) ret = ty_schema_upgrade_register(tell_next, check_next);
    if (ret == 0) ret = ty_subscribe_event(EVT_DEV_SCHEMA_UPGRADE, "sub.schema.ug", on_single);
    if (ret == 0) (void)gw_http_report_meta("pvu", R"({\"pvu\":1})");  // only an announcement
    return ret;
}

int subdev_schema_reg_cb(std::function<void(std::string_view id)> tell) {
    const std::lock_guard lock(state().mtx);
    if (!state().tell) state().tell.swap(tell);
    return 0;
}
