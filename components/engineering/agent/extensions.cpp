#include "engineering/agent/extensions.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "engineering/agent/commands.h"
#include "engineering/agent/engr_lan.h"
#include "engineering/agent/request.h"
#include "engineering/engr_site.h"
#include "engineering/engr_smart_frame.h"
#include "gw_cntl/gw_cntl.h"
#include "lan_cluster/cluster_runner.h"
#include "lan_cluster/lan_cluster.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "scene_linkage/rule/rule.h"
#include "zigbee_svc/needs.h"

namespace {

constexpr size_t HANDLERS_MAX = 20;

struct HANDLER_S {
    std::string req_type;
    std::function<int(std::string_view json)> handle;
};

struct STATE_S {
    std::mutex mtx;  // a leaf; guards the handlers
    std::vector<HANDLER_S> handlers;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int fail(std::string& error, const char* text, int ret) {
    error = text;
    return ret;
}

int no_json(std::string& error) {
    PR_ERR("Json err");
    return fail(error, ENGR_FORMAT_ERROR, OPRT_BAD_JSON);
}

// --- for the cluster

int report_cluster_state(std::string& error) {
    const LAN_CLS_ST_E status = lan_cluster_role().status;
    if (status == LAN_CLS_ST_NONE) return fail(error, "lan get state invalid", OPRT_COM_ERROR);
    const std::string text = R"({"reqType":"eng_lan_cluster_state_report","data":{"state":)" +
                             json_quoted(status == LAN_CLS_ST_MASTER ? "master" : "normal") + "}}";
    if (engr_sdk_lan_ext_cmd_report(text) == 0) return 0;
    return fail(error, "lan ext cmd report failed", OPRT_COM_ERROR);
}

int on_cluster_request(const std::string& text, std::string& error) {
    constexpr std::string_view GET_STATE = "eng_lan_cluster_get_state";
    constexpr size_t GET_STATE_COMPARED = 18;
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) return no_json(error);
    const std::string req_type = json_string(root.get(), "reqType");
    if (req_type.empty()) return fail(error, "json data error", OPRT_BAD_JSON);
    PR_DEBUG("Rev FRM_LAN_EXT_STREAM_ENGR CMD %s", uni_printable(req_type).c_str());

    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    if (req_type == "eng_lan_join") {
        LOG_CALL(lan_master_node_report_ack(data));
        return 0;
    }
    if (req_type == "eng_add_lan_scene")
        return util_engr_linkage_update(LINKAGE_CLUSTER, data, error);
    if (req_type.starts_with(GET_STATE.substr(0, GET_STATE_COMPARED)))
        return report_cluster_state(error);
    PR_ERR("reqType is not support:%s", uni_printable(req_type).c_str());
    return fail(error, "reqType is not support", OPRT_NOT_SUPPORTED);
}

// --- for whoever has registered

std::function<int(std::string_view)> handler_of(const std::string& req_type) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto found = std::ranges::find(st.handlers, req_type, &HANDLER_S::req_type);
    return found == st.handlers.end() ? nullptr : found->handle;
}

int on_named_request(const std::string& text, std::string& error) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) return no_json(error);
    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    if (!cJSON_IsObject(data)) return fail(error, "json data error", OPRT_BAD_JSON);
    const std::string req_type = json_string(data, "reqType");
    if (req_type.empty()) return fail(error, "json reqType error", OPRT_BAD_JSON);
    PR_DEBUG("Rev FRM_LAN_EXT_STREAM_ENGR CMD %s", uni_printable(req_type).c_str());

    const auto handle = handler_of(req_type);
    if (!handle) {
        PR_ERR("reqType is not register:%s", uni_printable(req_type).c_str());
        return fail(error, "reqType is not register", OPRT_NOT_SUPPORTED);
    }
    const int ret = handle(text);
    if (ret == 0) return 0;
    PR_ERR("engr lan ext cmd return failed:%s", req_type.c_str());
    return fail(error, "engr lan ext cmd return failed", ret);
}

int user_engr_get_abi(std::string_view) {
    PR_DEBUG("user_engr_get_abi");
    return gw_engr_app_ext_report(R"({"data":{"reqType":"engineer_abi","enable_muti_scene":true,)"
                                  R"("enable_muti_gateway":true,"support_mcu_ota":true,"gwid":)" +
                                  json_quoted(get_gw_cntl()->gw_if.id) + "}}");
}

int user_engr_bind_panel_scene(std::string_view text) {
    enum { BOUND, MALFORMED, BAD_COUNT, FAILED };
    const auto answer = [](int outcome, int ret) {
        LOG_CALL(gw_engr_app_ext_report(R"({"data":{"reqType":"bind_panel_scene","ret":)" +
                                        std::to_string(outcome) + "}}"));
        return ret;
    };
    PR_DEBUG("user_engr_bind_panel_scene");
    const JSON_PTR root(cJSON_ParseWithLength(text.data(), text.size()));
    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    const auto dpid = engr_number(data, "dp_id", 1, UINT8_MAX);
    const auto panel = engr_panel_read(data);
    if (!dpid || !panel) {
        PR_ERR("user_engr_bind_panel_scene error");
        return answer(MALFORMED, OPRT_BAD_JSON);
    }
    if (!panel->count_fits()) {
        PR_ERR("bind_num is no correct");
        return answer(BAD_COUNT, OPRT_BAD_JSON);
    }
    const int ret = rori_engineer_composite_sce_set(panel->cid, panel->binds, uint8_t(*dpid));
    return answer(ret == 0 ? BOUND : FAILED, ret);
}

}  // namespace

int engr_sdk_lan_ext_cmd_init() {
    int ret = engr_lan_pro_cntl_register_cb(FRM_LAN_EXT_STREAM_ENGR, on_cluster_request);
    if (ret != 0) PR_ERR("engr_lan_pro_cntl_register_cb FRM_LAN_EXT_STREAM_ENGR fail:%d", ret);
    ret = engr_lan_pro_cntl_register_cb(FRM_LAN_EXTRA_PROTOCOL_ENGR, on_named_request);
    if (ret != 0) PR_ERR("engr_lan_pro_cntl_register_cb FRM_LAN_EXTRA_PROTOCOL_ENGR fail:%d", ret);
    return ret;
}

int user_engr_reg_extra_lan() {
    PR_DEBUG("user_engr_reg_extra_lan");
    const int ret = rori_iot_engr_reg_extra_lan("engineer_abi", user_engr_get_abi);
    return ret == 0 ? rori_iot_engr_reg_extra_lan("bind_panel_scene", user_engr_bind_panel_scene)
                    : ret;
}

int rori_iot_engr_reg_extra_lan(std::string_view req_type,
                                std::function<int(std::string_view json)> handler) {
    if (req_type.empty() || !handler) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const size_t before = st.handlers.size();
    if (before < HANDLERS_MAX) st.handlers.push_back({std::string(req_type), std::move(handler)});
    lock.unlock();
    if (before == HANDLERS_MAX) {
        PR_ERR("cannot register cbs. reach max %zu", HANDLERS_MAX);
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("req_type:%s handler-cnt:%zu", std::string(req_type).c_str(), before + 1);
    return 0;
}

int gw_engr_app_ext_report(std::string_view json) {
    PR_DEBUG("data:%s", uni_printable(json).c_str());
    return engr_lan_data_report_cb(FRM_LAN_EXTRA_PROTOCOL_ENGR, ENGR_CODE_OK, json);
}

int engr_sdk_lan_ext_cmd_report(std::string_view json) {
    PR_DEBUG("engr_sdk_lan_ext_cmd_report data:%s", uni_printable(json).c_str());
    return engr_lan_data_report_cb(FRM_LAN_EXT_STREAM_ENGR, ENGR_CODE_OK, json);
}

void gw_engineer_node_report(std::span<const std::string> ids) {
    PR_DEBUG("node report num[%zu]", ids.size());
    const std::string text = R"({"reqType":"eng_lan_gw_node","data":{"num":)" +
                             std::to_string(ids.size()) + R"(,"slaver_node":)" +
                             json_text(json_array_of(ids)) + "}}";
    if (engr_sdk_lan_ext_cmd_report(text) != 0) PR_ERR("engr_sdk_lan_ext_cmd_report error");
}
