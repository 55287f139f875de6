#include "engineering/agent/device_commands.h"

#include "engineering/engr_smart_frame.h"
#include "group_scene/group_scene.h"
#include "group_scene/group_scene_cmd.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "scene_linkage/run/rule_manager.h"
#include "smart_frame/dp_model.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_events.h"

namespace {

ENGR_REPLY_S malformed(const ENGR_REQUEST_S& request) {
    if (request.json)
        PR_ERR("op_ret:%d frame_type:%u cjson format data error", OPRT_BAD_JSON,
               unsigned(request.type));
    else
        PR_ERR("Json Parse Fails");
    return engr_error(ENGR_FORMAT_ERROR);
}

ENGR_RESULT take_command(ENGR_REQUEST_S& request) {
    if (!request.json) return malformed(request);
    if (!cJSON_IsObject(cJSON_GetObjectItem(request.json.get(), "dps"))) {
        PR_ERR("Json Cmd Lack devId or dps");
        return engr_error(ENGR_FORMAT_ERROR);
    }
    const int ret = engr_send_gw_dev_cmd(DP_CMD_LAN, std::move(request.json));
    if (ret == 0) return ENGR_DONE;
    PR_ERR("send_gw_dev_cmd error:%d", ret);
    return std::nullopt;
}

struct OPERATION_S {
    int (*queue)(GRP_SCE_SOURCE_E source, JSON_PTR request);
    const char* name;
    const char* failure;
};

ENGR_RESULT operate(const OPERATION_S& operation, ENGR_REQUEST_S& request) {
    if (!request.json) return malformed(request);
    const int ret = operation.queue(GRP_SCE_FROM_LAN, std::move(request.json));
    if (ret == 0) return std::nullopt;
    PR_ERR("%s error:%d", operation.name, ret);
    return engr_error(operation.failure);
}

}  // namespace

// --- data points

ENGR_RESULT engr_on_command(ENGR_REQUEST_S& request) {
    PR_DEBUG("Rev TP CMD %u", unsigned(request.type));
    ENGR_RESULT result = take_command(request);
    if (!result || result->code != ENGR_CODE_OK) PR_ERR("recv cmd and process error");
    return result;
}

ENGR_RESULT engr_on_query(ENGR_REQUEST_S& request) {
    if (!request.json) return malformed(request);
    const auto dev = get_dev_cntl(request.string("cid"));
    if (!dev) {
        PR_ERR("devId Not Find");
        return engr_error("devid not found");
    }
    // Else a report could slip in between, and the tool would keep the older value.
    const std::lock_guard order(dev->send_mtx);
    const std::string values = engr_sf_pack_local_obj_data(*dev);
    if (values.empty()) {
        PR_DEBUG("nothing to report app query");
        return engr_error("json obj data unvalid");
    }
    PR_DEBUG("Send Query To App:%s", json_shown(values).c_str());
    (void)request.reply(engr_data(values));  // logs
    return std::nullopt;
}

ENGR_RESULT engr_on_query_dps(ENGR_REQUEST_S& request) {
    if (!request.json) return malformed(request);
    const cJSON* cids = cJSON_GetObjectItem(request.json.get(), "cid");
    const JSON_PTR one(cJSON_IsString(cids) ? cJSON_CreateStringArray(&cids->valuestring, 1)
                                            : nullptr);
    const int ret = sf_respone_obj_dp_query(cJSON_IsArray(cids) ? cids : one.get(),
                                            cJSON_GetObjectItem(request.json.get(), "dpId"));
    if (ret == 0) return ENGR_DONE;
    PR_ERR("sf_respone_obj_dp_query error:%d", ret);
    PR_ERR("recv query dp error");
    return engr_error("query dp failed");
}

// --- the devices of the site

ENGR_RESULT engr_on_permit(ENGR_REQUEST_S& request) {
    const auto type = request.number("type", -DEV_TYPE_ZIGBEE, UINT8_MAX - DEV_TYPE_ZIGBEE);
    const auto seconds = request.number("time", 0, UINT32_MAX);
    if (!type || !seconds) return malformed(request);
    const auto& permit = gw_subdev_get_mgr_cbs().dev_add_permit;
    // The tool counts the kinds from Zigbee on.
    if (permit && permit(uint8_t(*type + DEV_TYPE_ZIGBEE), seconds != 0, uint32_t(*seconds)) != 1)
        return engr_error("permit join set error");
    return ENGR_DONE;
}

ENGR_RESULT engr_on_device_list(ENGR_REQUEST_S&) {
    std::vector<std::string> entries;
    LOG_CALL(gw_subdev_dev_traversal_all([&](const DEV_IF_S& dev) {
        entries.push_back(engr_product_entry(dev.id, dev.pk));
        return 0;
    }));
    return engr_data(R"({"products":[)" + uni_join(entries, ',') + "]}");
}

ENGR_RESULT __lan_get_dev_line_stat(ENGR_REQUEST_S&) {
    std::vector<std::string> online, offline;
    const char* why = gw_subdev_get_online_dev_list(online, offline) != 0
                          ? "get subdev online status fails"
                      : online.empty() && offline.empty() ? "online_dev and offline_dev is null"
                                                          : nullptr;
    if (!why)
        return engr_data(R"({"online":)" + json_text(json_array_of(online)) + R"(, "offline":)" +
                         json_text(json_array_of(offline)) + '}');
    PR_ERR("%s", why);
    return engr_error(why);
}

ENGR_RESULT engr_on_delete(ENGR_REQUEST_S& request) {
    const std::string cid = request.string("cid");
    if (cid.empty()) return malformed(request);
    PR_NOTICE("delete cid:%s", uni_printable(cid).c_str());
    const SUBDEV_NODE_PTR node = subdev_core_find_node(cid);
    if (!node) {
        PR_ERR("dev id %s can't be found", uni_printable(cid).c_str());
        return engr_data(request.text);
    }
    if (const auto& tell = gw_subdev_get_mgr_cbs().dev_del) tell(node->id, SUBDEV_DEL_BY_CLOUD);
    LOG_CALL(group_scene_del_store_by_dev(node->id));
    const int ret = gw_subdev_unbind(node);
    if (ret == 0 || ret == OPRT_NOT_FOUND)
        return engr_data(request.text);  // its manager was faster
    PR_ERR("gw_unbind_device_inner err:%d", ret);
    return engr_error("inner process failed");
}

std::string engr_product_entry(std::string_view dev_id, std::string_view pid) {
    return R"({"cid":)" + json_quoted(dev_id) + R"(,"pid":)" + json_quoted(pid) + '}';
}

// --- groups and scenes

ENGR_RESULT engr_on_group_command(ENGR_REQUEST_S& request) {
    PR_DEBUG("Rev Grp Exec Cmd");
    return take_command(request);
}

ENGR_RESULT engr_on_local_scene(ENGR_REQUEST_S& request) {
    constexpr char ALL_DEVICES[] = "FFFFFFFFFFFFFFFF";
    const std::string gid = request.string("gid"), sid = request.string("sid");
    if (gid.empty() || sid.empty()) return malformed(request);
    const auto& run = gw_subdev_get_mgr_cbs().gw_dev_scene_cb;
    if (!run || run(GRP_SCE_RUN, ALL_DEVICES, gid, sid) == 0) return ENGR_DONE;
    PR_ERR("scene execute fails");
    PR_ERR("recv scene exec error");
    return engr_error("scene execute error");
}

ENGR_RESULT engr_on_rule_run(ENGR_REQUEST_S& request) {
    const std::string rule_id = request.string("sceneId");
    if (rule_id.empty()) {
        PR_ERR("Json Parse Fails, don't find sceneId.");
        return engr_error(ENGR_FORMAT_ERROR);
    }
    PR_DEBUG("Rev ENGR_FRM_COM_SCENE_EXEC Cmd %s", uni_printable(rule_id).c_str());
    LOG_CALL(scene_linkage_rule_scene_execute(rule_id));
    return ENGR_DONE;
}

ENGR_RESULT engr_on_group_operation(ENGR_REQUEST_S& request) {
    PR_DEBUG("Rev Grp Oper Cmd");
    return operate({sf_send_grp_oper_cmd, "sf_send_grp_oper_cmd", "group oper failed"}, request);
}

ENGR_RESULT engr_on_scene_operation(ENGR_REQUEST_S& request) {
    return operate({sf_send_scene_oper_cmd, "sf_send_scene_oper_cmd", "scene oper failed"},
                   request);
}

ENGR_RESULT engr_on_panel_bind(ENGR_REQUEST_S& request) {
    const std::string cid = request.string("cid");
    if (cid.empty()) {
        PR_ERR("Json Parse Fails");
        return engr_error(engr_panel_failure(cid, "Json Parse Fails"));
    }
    const int ret = sf_send_scene_panel_cmd(DP_CMD_LAN, std::move(request.json));
    if (ret == 0) return std::nullopt;
    PR_ERR("sf_send_scene_panel_cmd error:%d", ret);
    return engr_error(engr_panel_failure(cid, "set panel cmd error"));
}
