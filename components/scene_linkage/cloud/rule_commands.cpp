#include "scene_linkage/cloud/rule_commands.h"

#include "group_scene/group_scene_cmd.h"
#include "lan/lan_handlers.h"
#include "runtime/event_bus.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "scene_linkage/cloud/rule_sync.h"
#include "scene_linkage/run/rule_manager.h"
#include "smart_frame/dp_copies.h"
#include "subdev/subdev_base.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t PRO_RULE_UPDATE = 49;
constexpr uint32_t PRO_SCENE_EXEC = 403;
constexpr int FOREIGN_LINKAGE_TYPE = 7;

int scene_linkage_mq_rule_update_cb(cJSON* message) {
    cJSON* data = cJSON_GetObjectItem(message, "data");
    PR_DEBUG("rev linkage update:%s", json_text(data).c_str());
    if (json_int(data, "linkageType") == FOREIGN_LINKAGE_TYPE)
        LOG_CALL(ty_publish_event(LINKAGE_EVT_NOTICE, data));
    else
        (void)scene_linkage_rule_update_notify(data);  // logs
    return 0;
}

int scene_linkage_mq_scene_exec_cb(cJSON* message) {
    PR_DEBUG("gw com sence exec");
    const cJSON* data = cJSON_GetObjectItem(message, "data");
    const char* id = json_find_text(data, "sceneId");
    if (!id) {
        PR_ERR(data ? "param null" : "json null");
        return OPRT_COM_ERROR;
    }
    if (!dp_copy_is_second(DP_CMD_MQ, data)) (void)scene_linkage_rule_scene_execute(id);  // logs
    return 0;
}

int bad_format(const char* why, std::string& error) {
    PR_ERR("%s", why);
    error = "data format error";
    return OPRT_BAD_JSON;
}

int scene_linkage_lan_scene_exec_cb(const std::string& text, std::string& error) {
    PR_DEBUG("Rev Encry FRM_COM_SCENE_EXEC Cmd %s", uni_printable(text).c_str());
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    const char* id = json_find_text(root.get(), "sceneId");
    if (!id) return bad_format(root ? "sceneId null" : "Json err", error);
    (void)scene_linkage_rule_scene_execute(id);  // logs
    return 0;
}

int scene_linkage_lan_local_scene_cb(const std::string& text, std::string& error) {
    PR_DEBUG("Rev SCENE CMD. Data:%s", uni_printable(text).c_str());
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    const char* gid = json_find_text(root.get(), "gid");
    const char* sid = json_find_text(root.get(), "sid");
    if (!gid || !sid) return bad_format("Json err", error);
    if (!gw_subdev_get_mgr_cbs().gw_dev_scene_cb || group_scene_exec_local_scene(gid, sid) == 0)
        return 0;
    PR_ERR("scene execute fails");
    error = "scene execute error";
    return OPRT_COM_ERROR;
}

}  // namespace

int scene_linkage_mq_init() {
    LOG_CALL(iot_mqc_app_register_cb(PRO_RULE_UPDATE, scene_linkage_mq_rule_update_cb));
    LOG_CALL(iot_mqc_app_register_cb(PRO_SCENE_EXEC, scene_linkage_mq_scene_exec_cb));
    return 0;
}

int scene_linkage_lan_cmd_init() {
    int ret = lan_pro_cntl_register_cb(LAN_TYPE_SCENE, scene_linkage_lan_local_scene_cb);
    if (ret == 0)
        ret = lan_pro_cntl_register_cb(LAN_TYPE_SCENE_BY_ID, scene_linkage_lan_scene_exec_cb);
    if (ret != 0) PR_ERR("lan_pro_cntl_register_cb %d", ret);
    return ret;
}
