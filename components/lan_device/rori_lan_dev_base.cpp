#include "lan_device/rori_lan_dev_base.h"

#include <algorithm>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "lan_cluster/lan_cluster.h"
#include "runtime/job_thread.h"
#include "runtime/json_find.h"
#include "runtime/json_shown.h"
#include "runtime/uni_text.h"

namespace {

const JobThread& worker() {
    static const JobThread thread(THREAD_POOL_TYPE_NORMAL, "ty_lan_dev");
    return thread;
}

std::optional<LAN_ID_SET> set_member(const cJSON* object, const char* name) {
    const char* text = json_find_text(object, name);
    return text ? std::optional(rori_lan_dev_split(text)) : std::nullopt;
}

}  // namespace

int rori_lan_dev_base_init() {
    const int ret = worker().result();
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_get fail:%d", ret);
    return ret;
}

GW_THRD_POOL_HDL rori_lan_dev_base_get_thread() {
    return worker().handle();
}

int rori_lan_dev_post(std::function<void()> job) {
    const int ret = worker().post(std::move(job));
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_post_msg error %d", ret);
    return ret;
}

std::string rori_lan_dev_get_vid() {
    return get_gw_dev_id();
}

bool rori_lan_dev_is_self(std::string_view id) {
    return !id.empty() && id == rori_lan_dev_get_vid();
}

bool rori_lan_dev_is_master() {
    return lan_cluster_role().status == LAN_CLS_ST_MASTER;
}

int rori_lan_dev_route(std::string_view target, LAN_DEV_ROUTE_E& route) {
    if (target.empty()) {
        PR_ERR("Invalid Param");
        return OPRT_INVALID_PARM;
    }
    const std::string own_id = rori_lan_dev_get_vid();
    if (own_id.empty()) {
        PR_ERR("vid is NULL");
        return OPRT_COM_ERROR;
    }
    const LAN_CLUSTER_ROLE_S role = lan_cluster_role();
    if (target == own_id) {
        route = LAN_ROUTE_SELF;
    } else if (role.status == LAN_CLS_ST_MASTER) {
        route = LAN_ROUTE_AS_MASTER;
    } else if (role.status == LAN_CLS_ST_NODE || !role.master.id.empty()) {
        route = LAN_ROUTE_BY_MASTER;
    } else {
        PR_ERR("not found master id");
        return LAN_DEV_NO_MASTER;
    }
    return OPRT_OK;
}

int rori_lan_dev_add_queue(LAN_SIMPLE_MQ_SEND_DESC_S desc,
                           decltype(LAN_SIMPLE_MQ_RECV_DESC_S::callback) receive,
                           LAN_SIMPLE_MQ_SVC_S& out) {
    if (const int ret = lan_simple_mq_add_send_service(desc, out)) {
        PR_ERR("lan_simple_mq_add_send_service %d", ret);
        return ret;
    }
    const int ret = lan_simple_mq_add_recv_service({desc.name, desc.target, std::move(receive)});
    if (ret != OPRT_OK) PR_ERR("lan_simple_mq_add_recv_service %d", ret);
    return ret;
}

int rori_lan_dev_send(const LAN_SIMPLE_MQ_SVC_S& queue, std::string_view node_id,
                      std::string text) {
    const int ret = lan_simple_mq_send(queue, node_id, std::move(text));
    if (ret != OPRT_OK) PR_ERR("lan_simple_mq_send %d", ret);
    return ret;
}

std::string rori_lan_dev_join(const LAN_ID_SET& ids) {
    return uni_join(std::vector(ids.begin(), ids.end()), ',');
}

LAN_ID_SET rori_lan_dev_split(std::string_view text) {
    LAN_ID_SET ids;
    while (!text.empty()) {
        const std::string_view id = text.substr(0, text.find(','));
        if (!id.empty()) ids.emplace(id);
        text.remove_prefix(std::min(id.size() + 1, text.size()));
    }
    return ids;
}

std::string rori_lan_dev_set2jsonObj(const LAN_ID_SET& ids, std::string_view name,
                                     std::string_view value) {
    std::string text = R"({"list":)" + json_quoted(rori_lan_dev_join(ids));
    if (!name.empty() && !value.empty())
        text += ", " + json_quoted(name) + ':' + json_quoted(value);
    return text + '}';
}

int rori_lan_dev_jsonObj2set(const cJSON* object, const char* name, LAN_ID_SET& ids,
                             std::string& value) {
    auto list = set_member(object, "list");
    if (!list) {
        PR_ERR("data invalid ");
        return OPRT_BAD_JSON;
    }
    ids = std::move(*list);
    value = json_string(object, name);
    return OPRT_OK;
}

int rori_lan_dev_json2set(const std::string& text, const char* name, LAN_ID_SET& ids,
                          std::string& value) {
    const JSON_PTR root = rori_lan_dev_parse(text);
    return root ? rori_lan_dev_jsonObj2set(root.get(), name, ids, value) : OPRT_BAD_JSON;
}

int rori_lan_dev_master_app_set2jsonObj(const LAN_MASTER_APP_SETS_S& sets, std::string& out) {
    if (!sets.devices && !sets.apps) {
        PR_ERR("param is NULL");
        return OPRT_INVALID_PARM;
    }
    const JSON_PTR root(cJSON_CreateObject());
    if (sets.devices)
        cJSON_AddStringToObject(root.get(), "list", rori_lan_dev_join(*sets.devices).c_str());
    if (sets.apps)
        cJSON_AddStringToObject(root.get(), "app_list", rori_lan_dev_join(*sets.apps).c_str());
    out = json_text(root);
    return OPRT_OK;
}

int rori_lan_dev_master_app_jsonObj2set(const std::string& text, LAN_MASTER_APP_SETS_S& out) {
    const JSON_PTR root = rori_lan_dev_parse(text);
    if (!root) return OPRT_BAD_JSON;
    out = {set_member(root.get(), "list"), set_member(root.get(), "app_list")};
    if (!out.devices) PR_DEBUG("data no type %s ", "list");
    return OPRT_OK;
}

JSON_PTR rori_lan_dev_parse(const std::string& text) {
    JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) PR_ERR("ty_cJSON_Parse [%s] error", json_shown(text).c_str());
    return root;
}
