#include "subdev/cloud/subdev_commands.h"

#include <atomic>
#include <optional>

#include "lan/lan_handlers.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/cloud/subdev_topo.h"
#include "subdev/needs.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_events.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/reli_http.h"

namespace {

constexpr uint32_t PRO_PERMIT_ANSWER = 201;
constexpr int NOTICE_FOR_APPLICATION = 100;
constexpr int PERMIT_DONE = 1;
constexpr int OPRT_BAD_MEMBER = -9;

std::atomic<bool> sync_virtual_ids = false;

const cJSON* data_of(const cJSON* message) {
    return cJSON_GetObjectItem(message, "data");
}

int refuse(const char* why) {
    PR_ERR("%s", why);
    return OPRT_COM_ERROR;
}

// --- joining

struct PERMIT_S {
    int join_type;
    uint32_t time_s;  // 0 closes the home
};

std::optional<PERMIT_S> read_permit(const cJSON* request) {
    const cJSON* type = cJSON_GetObjectItem(request, "type");
    const int time_s = json_int(request, "time", -1);
    if (!cJSON_IsNumber(type) || time_s < 0) return std::nullopt;
    return PERMIT_S{type->valueint, uint32_t(time_s)};
}

int answer_permit(std::string_view json) {
    constexpr uint32_t TIMEOUT_S = 5;
    const int ret = mqc_prot_data_rept(PRO_PERMIT_ANSWER, json, 1, TIMEOUT_S);
    if (ret != 0) PR_ERR("mqc_prot_data_rept err:%d", ret);
    return ret;
}

int on_permit(cJSON* message) {
    PR_NOTICE("Rev Device Add Cmd");
    const std::optional<PERMIT_S> asked = read_permit(data_of(message));
    if (!asked) return refuse("para null");
    const auto& permit_join = gw_subdev_get_mgr_cbs().dev_add_permit;
    if (!permit_join) return 0;
    uint8_t dev_type = 0;
    if (const int ret = gw_get_gpd_type(asked->join_type, dev_type); ret != 0) {
        PR_ERR("unknown type %d %d", asked->join_type, ret);
        return OPRT_COM_ERROR;
    }
    uint32_t time_s = asked->time_s;
    const bool permit = time_s != 0;
    if (permit && subdev_limit_over()) {
        PR_ERR("sub-devive cnt over max, cur:%d", subdev_limit_get_cur());
        return subdev_tell_full();
    }
    // Subscribers log their own failures.
    (void)ty_publish_event(SUBDEV_EVT_ADD_NOTIFY, &time_s);
    PR_NOTICE("Tell User To Add Device Type:%d Permit:%d Time:%u", dev_type, permit, time_s);
    (void)ty_publish_event(SUBDEV_EVT_ADD_SUBDEV, message);
    if (permit_join(dev_type, permit, time_s) != PERMIT_DONE) return 0;
    return answer_permit(R"({"type":"0"})") == 0 ? 0 : OPRT_COM_ERROR;
}

int on_lan_permit(const std::string& text, std::string& error) {
    const auto& permit_join = gw_subdev_get_mgr_cbs().dev_add_permit;
    if (!permit_join) return OPRT_COM_ERROR;
    PR_DEBUG("__lan_cmd_handler_add_sub_dev Data:%s", uni_printable(text).c_str());
    const std::optional<PERMIT_S> asked = read_permit(JSON_PTR(cJSON_Parse(text.c_str())).get());
    if (!asked) {
        PR_ERR("Json err");
        error = "data format error";
        return OPRT_BAD_JSON;
    }
    uint8_t dev_type = 0;
    if (gw_get_gpd_type(asked->join_type, dev_type) != 0) {
        PR_ERR("gw_get_gpd_type: unknown type %d", asked->join_type);
        error = "unknown type";
        return OPRT_BAD_JSON;
    }
    if (permit_join(dev_type, asked->time_s != 0, asked->time_s) == PERMIT_DONE) return 0;
    error = "permit join set error";
    return OPRT_COM_ERROR;
}

// --- the cloud's other messages

int on_remove(cJSON* message) {
    PR_NOTICE("Rev Device Unbind Cmd");
    const std::string id = json_string(data_of(message), "cid");
    if (id.empty()) return refuse("cid null");

    if (uni_same_text(json_string(message, "type"), "reset_factory")) {
        PR_NOTICE("sub_dev[%s] reset", uni_printable(id).c_str());
        const int ret = gw_subdev_reset_post(id);
        if (ret != 0) PR_ERR("gw_unregister err:%d", ret);
        return ret == 0 ? 0 : OPRT_COM_ERROR;
    }
    PR_NOTICE("Tell User To Del Dev:%s", uni_printable(id).c_str());
    if (const auto& dev_del = gw_subdev_get_mgr_cbs().dev_del) dev_del(id, SUBDEV_DEL_BY_CLOUD);
    if (const int ret = group_scene_del_store_by_dev(id); ret != 0)
        PR_ERR("group_scene_del_store_by_dev err:%d", ret);
    if (const int ret = gw_subdev_unbind(id); ret != 0) PR_ERR("unbind dev err:%d", ret);
    return 0;
}

int on_wakeup(cJSON* message) {
    PR_DEBUG("Rev Device Wakeup Cmd");
    const cJSON* ids = cJSON_GetObjectItem(data_of(message), "cacheDevs");
    if (!cJSON_IsArray(ids)) return refuse("para null");
    if (!gw_subdev_get_mgr_cbs().dev_wakeup) return 0;
    for (const std::string& id : json_strings(ids))
        if (const SUBDEV_NODE_PTR node = subdev_core_find_node(id)) node->dp_cache_pend = true;
    return 0;
}

int on_topology(cJSON* message) {
    std::string text = json_text(message);
    if (text.empty()) return refuse("json null.");
    const int ret = com_topo_upd(std::move(text));
    if (ret != 0) PR_ERR("com_topo_upd err:%d", ret);
    return ret;
}

int on_notice(cJSON* message) {
    PR_DEBUG("rev mq cmd 28.");
    const cJSON* code = cJSON_GetObjectItem(data_of(message), "code");
    const cJSON* notice = data_of(data_of(message));
    if (!cJSON_IsNumber(code) || !notice) return refuse("para null");
    const auto& tell = gw_subdev_get_mgr_cbs().cloud_notice;
    if (code->valueint == NOTICE_FOR_APPLICATION && tell) (void)tell(json_text(notice));
    return 0;
}

constexpr struct {
    uint32_t protocol;
    int (*handle)(cJSON* message);
} MESSAGES[] = {
    {8, on_remove}, {102, on_wakeup}, {200, on_permit}, {33, on_topology}, {28, on_notice},
};

// --- virtual ids

int take_virtual_id(const cJSON* entry) {
    const std::string v_id = json_string(entry, "devId");
    if (v_id.empty()) {
        PR_ERR("%s",
               cJSON_IsObject(entry) ? "fetch data format error" : "fetch item data format error");
        return OPRT_BAD_MEMBER;
    }
    const int ret =
        subdev_core_sto_if_update(entry->string, [&](DEV_IF_S& dev) { dev.v_id = v_id; });
    if (ret == 0) PR_NOTICE("sync dev %s vid %s", entry->string, v_id.c_str());
    return ret == OPRT_NOT_FOUND ? 0 : ret;
}

int fetch_virtual_ids(const std::vector<std::string>& ids) {
    PR_DEBUG("sub_info_fetch dev:%s ", uni_join(ids, ',').c_str());
    JSON_PTR result;
    if (const int ret = http_subdev_info_fetch(ids, result); ret != 0) {
        PR_ERR("sub.info.fetch err %d", ret);
        return ret;
    }
    if (!cJSON_IsObject(result.get())) {
        PR_ERR("fetch root data format error");
        return OPRT_BAD_MEMBER;
    }
    for (const cJSON* entry = result->child; entry; entry = entry->next)
        if (const int ret = take_virtual_id(entry); ret != 0) return ret;
    return 0;
}

}  // namespace

int gw_get_gpd_type(int join_type, uint8_t& dev_type) {
    constexpr uint8_t TYPES[] = {DEV_TYPE_ANY, DEV_TYPE_ZIGBEE, DEV_TYPE_BT};
    if (join_type < 0 || join_type >= int(std::size(TYPES))) return OPRT_INVALID_PARM;
    dev_type = TYPES[join_type];
    return 0;
}

int subdev_mq_active() {
    for (const auto& message : MESSAGES)
        if (const int ret = iot_mqc_app_register_cb(message.protocol, message.handle); ret != 0)
            PR_ERR("iot_mqc_app_register_cb %u err:%d", message.protocol, ret);
    return 0;
}

int subdev_lan_cmd_active() {
    const int ret = lan_pro_cntl_register_cb(LAN_TYPE_ADD_SUB_DEV, on_lan_permit);
    if (ret != 0) PR_ERR("lan_pro_cntl_register_cb %d", ret);
    return ret;
}

int subdev_tell_full() {
    return answer_permit(R"({"type":0,"errorCode":1})");
}

void gw_subdev_set_sync_virtID_flag() {
    PR_DEBUG("gw_subdev_set_sync_virtID_flag");
    sync_virtual_ids = true;
}

int subdev_query_cloud_active() {
    constexpr uint32_t ATTEMPTS = 3;
    PR_DEBUG("subdev_query_cloud_init flag %d", sync_virtual_ids.load());
    if (!sync_virtual_ids) return 0;
    std::vector<std::string> ids;
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND))
        if (node->dev_if()->v_id.empty()) ids.push_back(node->id);
    if (ids.empty()) return 0;

    PR_NOTICE("try sync dev %s", uni_join(ids, ',').c_str());
    const int ret =
        gw_reli_http_report_data([ids](uint32_t) { return fetch_virtual_ids(ids); }, ATTEMPTS);
    if (ret != 0) PR_ERR("sub.info.fetch err %d", ret);
    return 0;
}
