#include "svc_rori_cloud/schema_upgrade.h"

#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/listeners.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "runtime/workq.h"
#include "svc_rori_cloud/cloud_api.h"

namespace {

constexpr uint64_t STEP_MIN_MS = 5000;  // up to twice as long, as the other
constexpr uint64_t REPEAT_MIN_MS = 12ULL * 3600 * 1000;
constexpr size_t SLOT_MAX = 2;
constexpr size_t SCHEMA_ID_MAX = 16;

struct SLOT_S {
    SCHEMA_UPDATE_CB update;
    SCHEMA_GET_CB get;
};

int get_own_schema(bool& got_new);

struct STATE_S {
    Listener<SCHEMA_CHECK_CB> check;

    std::mutex mtx;  // guards everything below
    std::vector<SLOT_S> slots = {{[] { return SCHEMA_UPGRADE_NEXT; }, get_own_schema}};
    bool updating = true;  // in the first of the two loops
    size_t slot = 0;       // whose turn it is; past the last: the loop has ended
    bool got_new = false;  // in this loop
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void add(const JSON_PTR& object, const char* member, std::string_view value) {
    cJSON_AddStringToObject(object.get(), member, std::string(value).c_str());
}

// --- the gateway's own schema

bool is_schema(const std::string& schema) {
    const JSON_PTR tree(cJSON_Parse(schema.c_str()));
    return cJSON_IsArray(tree.get()) && cJSON_GetArraySize(tree.get()) > 0;
}

int check_schema(std::string_view schema) {
    const SCHEMA_CHECK_CB check = state().check.get();
    return check ? check(schema) : OPRT_COM_ERROR;
}

int keep_schema(const std::string& id, const std::string& schema) {
    return gw_cntl_update(
        [&](GW_CNTL_S& gw) {
            gw.gw_if.s_id = id;
            return wd_gw_schema_write(id, schema);
        },
        GW_STORE_DI);
}

// The version is stored last, once the cloud knows that it is in use: whatever
// fails before is done again by the next loop.
int take_own_schema(const std::string& dev_id, const std::string& old_id, const JSON_PTR& newest,
                    bool& got_new) {
    const std::string id = json_string(newest.get(), "schemaId");
    const std::string version = json_string(newest.get(), "version");
    const std::string schema = json_string(newest.get(), "schema");
    if (id.empty() || id.size() > SCHEMA_ID_MAX || version.empty() || !is_schema(schema))
        return OPRT_OK;  // nothing newer
    std::string known;
    if (id == old_id && wd_gw_schema_read_ver(id, known) == OPRT_OK && known == version)
        return OPRT_OK;

    // The activation brings a schema without its version.
    std::string stored;
    const bool is_new =
        id != old_id || wd_gw_schema_read(id, stored) != OPRT_OK || !json_same(stored, schema);
    int ret = check_schema(schema);
    if (ret == OPRT_OK && is_new) ret = keep_schema(id, schema);
    if (ret != OPRT_OK) return ret;
    if (is_new) got_new = true;
    ret = rori_svc_upgrade_http_schema_update(id, version, std::vector{dev_id});
    return ret == OPRT_OK ? wd_gw_schema_write_ver(id, version) : ret;
}

int get_own_schema(bool& got_new) {
    const auto gw = get_gw_cntl();
    const std::string& id = gw->gw_if.s_id;
    if (id.empty()) return SCHEMA_UPGRADE_NEXT;
    std::string version;
    (void)wd_gw_schema_read_ver(id, version);  // none yet: stays empty
    JSON_PTR newest;
    int ret = rori_svc_upgrade_http_schema_get(id, version, gw->gw_if.id, newest);
    if (ret == OPRT_OK) ret = take_own_schema(gw->gw_if.id, id, newest, got_new);
    if (ret != OPRT_OK) PR_ERR("schema of the gateway err:%d", ret);
    return SCHEMA_UPGRADE_NEXT;
}

// --- the loops

void step();

void start_step(uint64_t min_ms) {
    static const auto* work = [] {
        auto* made = new DELAYED_WORK_HANDLE;
        if (const int ret = tal_workq_init_delayed(WORKQ_SYSTEM, step, *made); ret != OPRT_OK)
            PR_ERR("schema loop err:%d", ret);
        return made;
    }();
    const uint64_t ms = min_ms + uni_random_range(static_cast<uint32_t>(min_ms));
    const int ret = tal_workq_start_delayed(*work, ms, TIMER_ONCE);
    if (ret != OPRT_OK) PR_ERR("schema loop err:%d", ret);
}

// Notes what the callback of `slot` answered. True when the loop of gets has ended.
bool move_on(size_t slot, int answer, bool got_new, bool& publish) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.got_new = st.got_new || got_new;
    if (answer == SCHEMA_UPGRADE_AGAIN || st.slot != slot) return false;  // or begun anew
    st.slot = answer == SCHEMA_UPGRADE_NEXT ? slot + 1 : st.slots.size();
    if (st.slot < st.slots.size()) return false;
    st.slot = 0;
    if (st.updating) {
        st.updating = false;
        return false;
    }
    publish = std::exchange(st.got_new, false);
    return true;
}

void step() {
    if (get_gw_nw_stat() != NET_CLOUD || get_gw_ext_stat() != GW_EXT_NORMAL) {
        start_step(STEP_MIN_MS);
        return;
    }
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const size_t index = st.slot;
    const SLOT_S slot = st.slots[index];
    const bool updating = st.updating;
    lock.unlock();

    bool got_new = false;
    const int answer = updating ? slot.update() : slot.get(got_new);
    bool publish = false;
    start_step(move_on(index, answer, got_new, publish) ? REPEAT_MIN_MS : STEP_MIN_MS);
    if (publish) (void)ty_publish_event("schema.update");  // subscribers log their own failures
}

}  // namespace

int ty_schema_upgrade_register(SCHEMA_UPDATE_CB update, SCHEMA_GET_CB get) {
    if (!update || !get) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (st.slots.size() >= SLOT_MAX) return OPRT_COM_ERROR;
        st.slots.push_back({std::move(update), std::move(get)});
    }
    start_step(STEP_MIN_MS);
    return OPRT_OK;
}

void schema_upgrade_reg_check_cb(SCHEMA_CHECK_CB check) {
    state().check.set(std::move(check));
}

int rori_svc_schema_upgrade_start(std::string_view dev_id) {
    int ret = OPRT_OK;
    if (!dev_id.empty()) {
        std::string id(dev_id);
        ret = ty_publish_event(EVT_DEV_SCHEMA_UPGRADE, id.data());
    }
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (!st.updating) st.slot = 0;  // else the gets follow anyway
    }
    start_step(STEP_MIN_MS);
    return ret;
}

int rori_svc_upgrade_http_schema_get(std::string_view schema_id, std::string_view version,
                                     std::string_view dev_id, JSON_PTR& result) {
    const JSON_PTR body(cJSON_CreateObject());
    add(body, "schemaId", schema_id);
    add(body, "version", version);
    if (!dev_id.empty()) add(body, "nodeId", dev_id);
    return iot_httpc_common_post_simple("rori.device.schema.newest.get", "1.1", json_text(body), {},
                                        &result);
}

int rori_svc_upgrade_http_schema_update(std::string_view schema_id, std::string_view version,
                                        std::span<const std::string> dev_ids,
                                        std::string_view result, std::string_view reason) {
    const JSON_PTR body(cJSON_CreateObject());
    add(body, "schemaId", schema_id);
    add(body, "version", version);
    add(body, "result", result);
    add(body, "reason", reason);
    cJSON* nodes = cJSON_AddArrayToObject(body.get(), "nodeIds");
    for (const std::string& id : dev_ids)
        cJSON_AddItemToArray(nodes, cJSON_CreateString(id.c_str()));
    return iot_httpc_common_post_simple("rori.device.schema.version.update", "1.0", json_text(body),
                                        {}, nullptr);
}
