#include "svc_ctrl_center/cloud/mesh.h"

#include <map>
#include <mutex>
#include <utility>

#include "runtime/event_bus.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/cloud/topics.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"

namespace {

constexpr int MESH_TYPE = 1;  // the only one with a topic
constexpr size_t MESH_ID_LEN = 32;
constexpr char EVENT_DESC[] = "scene_ctrl";

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::map<std::string, CTRL_MESH_S, std::less<>> meshes;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int take_mesh(const cJSON* item) {
    const std::string id = json_string(item, "meshId");
    const CTRL_MESH_S mesh = {json_string(item, "localKey"), json_string(item, "pv")};
    if (json_int(item, "type") != MESH_TYPE || !ctrl_is_id(id, MESH_ID_LEN))
        return OPRT_INVALID_PARM;
    const bool has_pv = ctrl_is_id(mesh.pv, TY_CTRL_VERSION_LEN);
    if (!has_pv || !ctrl_is_id(mesh.local_key, TY_CTRL_KEY_LEN)) {
        PR_ERR("%s is null!", has_pv ? "local_key" : "pv");
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_same = std::exchange(st.meshes[id], mesh) == mesh;
    lock.unlock();
    if (is_same) PR_DEBUG("same mesh_id:%s not change", id.c_str());
    return OPRT_OK;
}

int take_meshes(const cJSON* list) {
    if (!cJSON_IsArray(list)) return OPRT_CTRL_BAD_FORM;
    if (!list->child) PR_DEBUG("not find sensor");
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, list) {
        (void)take_mesh(item);  // other kinds are listed too
    }
    return OPRT_OK;
}

int fetch(const CTRL_REQUEST_S& request, int (*take)(const cJSON*)) {
    const int ret = ctrl_fetch(request, take);
    ctrl_topics_follow();
    return ret;
}

void remove_mesh(const std::string& id) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.meshes.erase(id);
    lock.unlock();
    ctrl_topics_follow();
}

int on_sync(void* data) {
    if (!data || *static_cast<const uint8_t*>(data) != TY_CTRL_SYNC_START) return OPRT_OK;
    return ctrl_job_post([] { LOG_CALL(rori_ctrl_http_get_mesh_list()); });
}

int on_change(void* data) {
    const auto* message = static_cast<const cJSON*>(data);
    const std::string type = json_string(message, "type");
    const std::string id =
        json_string(json_find_object(json_find_object(message, "data"), "body"), "id");
    if (type.empty() || id.empty()) {
        PR_ERR("%s is null!", type.empty() ? "type" : "id");
        return OPRT_INVALID_PARM;
    }
    const auto fetch_mesh = [id] {
        ctrl_sync_after("rori_ctrl_http_get_mesh(id)", rori_ctrl_http_get_mesh(id));
    };
    if (type == "add") return ctrl_job_post(fetch_mesh);
    if (type == "del") return ctrl_job_post([id] { remove_mesh(id); });
    return OPRT_OK;
}

}  // namespace

int rori_ctrl_mesh_init() {
    LOG_CALL(ty_subscribe_event(TY_EVENT_CC_SYNC, EVENT_DESC, on_sync));
    LOG_CALL(ty_subscribe_event(TY_EVENT_MESHID_CHANGE, EVENT_DESC, on_change));
    return OPRT_OK;
}

void ctrl_mesh_forget() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.meshes.clear();
}

std::vector<std::string> ctrl_mesh_ids() {
    std::vector<std::string> ids;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    for (const auto& entry : st.meshes) ids.push_back(entry.first);
    return ids;
}

std::optional<CTRL_MESH_S> __mesh_db_get(std::string_view mesh_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.meshes.find(mesh_id);
    if (it == st.meshes.end()) return {};
    return it->second;
}

int rori_ctrl_http_get_mesh_list() {
    return fetch({"rori.device.screen.linux.get.mesh.data.list", "1.0"}, take_meshes);
}

int rori_ctrl_http_get_mesh(std::string_view mesh_id) {
    if (mesh_id.empty()) return OPRT_INVALID_PARM;
    const std::string body = R"({"meshId":)" + json_quoted(mesh_id) + "}";
    return fetch({"rori.device.screen.linux.get.mesh.data", "1.0", body}, take_mesh);
}
