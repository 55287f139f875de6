#include "engineering/agent/commands.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "engineering/agent/device_commands.h"
#include "engineering/agent/engr_lan.h"
#include "engineering/agent/engr_protocol.h"
#include "engineering/agent/site_commands.h"
#include "engineering/agent/upgrade.h"
#include "gw_cntl/gw_cntl.h"
#include "lan/lan_frame.h"
#include "runtime/aes128.h"
#include "runtime/listeners.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"

namespace {

constexpr size_t EXTENSIONS_MAX = 5;

struct STATE_S {
    Listener<std::function<void(ENGR_BIND_STAGE_E)>> bind_cb;

    std::mutex mtx;  // guards everything below
    std::multimap<uint32_t, ENGR_LAN_FRAME_CB> extensions;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

ENGR_RESULT on_extension(ENGR_REQUEST_S& request) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto [first, end] = st.extensions.equal_range(request.type);
    const ENGR_LAN_FRAME_CB handle = first == end ? nullptr : first->second;
    lock.unlock();
    if (!handle) {
        PR_ERR("unsupport frame type:%u", unsigned(request.type));
        return std::nullopt;
    }
    std::string error;
    const int ret = handle(request.text, error);
    if (!error.empty()) return engr_error(error);
    return ret == 0 ? ENGR_RESULT(ENGR_DONE) : std::nullopt;
}

enum class PAYLOAD_E {
    none,      // whatever comes is ignored
    text,      // under the key of the moment, or empty
    object,    // the same, but only a JSON object will do
    envelope,  // engr_protocol.h
    bytes,
};

struct COMMAND_S {
    uint32_t type;
    PAYLOAD_E payload;
    ENGR_RESULT (*handle)(ENGR_REQUEST_S& request);
};

using enum PAYLOAD_E;
constexpr COMMAND_S COMMANDS[] = {
    {ENGR_FRM_COMMAND, envelope, engr_on_command},
    {ENGR_FRM_COMMAND_NEW, envelope, engr_on_command},
    {ENGR_FRM_QUERY, text, engr_on_query},
    {ENGR_FRM_QUERY_NEW, text, engr_on_query},
    {ENGR_FRM_QUERY_DPS, text, engr_on_query_dps},
    {ENGR_FRM_PERMIT, text, engr_on_permit},
    {ENGR_FRM_DEV_LIST, none, engr_on_device_list},
    {ENGR_FRM_ONLINE_QUERY, none, __lan_get_dev_line_stat},
    {ENGR_FRM_DEV_DELETE, text, engr_on_delete},
    {ENGR_FRM_GROUP_OPER, text, engr_on_group_operation},
    {ENGR_FRM_GROUP_EXEC, text, engr_on_group_command},
    {ENGR_FRM_SCENE_OPER, text, engr_on_scene_operation},
    {ENGR_FRM_LOCAL_SCENE, text, engr_on_local_scene},
    {ENGR_FRM_COM_SCENE_EXEC, text, engr_on_rule_run},
    {ENGR_FRM_PANEL_BIND, text, engr_on_panel_bind},

    {FRM_USER_BIND_REQ_ENGR, text, engr_on_bind},
    {ENGR_FRM_TOKEN, text, engr_on_token},
    {ENGR_FRM_WIFI, text, engr_on_wifi},
    {ENGR_FRM_TIME, text, engr_on_time},
    {ENGR_FRM_CHANNEL_SET, text, engr_on_channel_set},
    {ENGR_FRM_CHANNEL_GET, none, engr_on_channel_get},
    {ENGR_FRM_RULES, text, engr_on_rules},
    {ENGR_FRM_APP_CONFIG_PUT, object, engr_on_app_config_put},
    {ENGR_FRM_APP_CONFIG_GET, none, engr_on_app_config_get},
    {ENGR_FRM_CLOUD_CONFIG, object, engr_on_cloud_config},
    {ENGR_FRM_UNACTIVE, none, engr_on_unactive},
    {FRM_GET_RORI_LOG, none, engr_on_log},

    {ENGR_FRM_GW_UG_QUERY, text, engr_lan_gw_ug_query},
    {ENGR_FRM_DEV_UG_QUERY, text, engr_lan_subdev_ug_query},
    {ENGR_FRM_UG_START, text, __lan_dev_upgrade},
    {ENGR_FRM_UG_PIECE, bytes, engr_lan_ug_data},

    {ENGR_FRM_IGNORED, text, [](ENGR_REQUEST_S&) { return ENGR_RESULT(); }},
};
constexpr COMMAND_S EXTENSION = {0, text, on_extension};

// ECB proves nothing by itself: the padding is all that tells another key, or noise.
int decrypt(std::string_view payload, std::string& plain) {
    if (const int ret = lan_ecb_decrypt(engr_lan_key_now(), payload, plain); ret != 0) {
        PR_ERR("aes128_ecb_decode error:%d", ret);
        return ret;
    }
    const size_t padding = uint8_t(plain.back());
    if (padding == 0 || padding > AES128_BLOCK ||
        !plain.ends_with(std::string(padding, plain.back())))
        return OPRT_COM_ERROR;
    plain.resize(plain.rfind('}') + 1);
    if (!plain.empty()) return 0;
    PR_ERR("find last } fails %d", int(payload.size()));
    return OPRT_COM_ERROR;
}

int open_payload(PAYLOAD_E kind, std::string_view payload, ENGR_REQUEST_S& request) {
    if (kind == bytes) request.text = payload;
    if (kind == none || kind == bytes) return 0;
    if (kind == text && payload.empty()) return 0;
    const int ret = kind == envelope ? com_protocol_engr_unpack(payload, request.text)
                                     : decrypt(payload, request.text);
    if (ret != 0) return ret;
    JSON_PTR root(cJSON_ParseWithOpts(request.text.c_str(), nullptr, true));
    if (cJSON_IsObject(root.get()) && request.text.find('\0') == std::string::npos)
        request.json = std::move(root);
    return kind == object && !request.json ? OPRT_BAD_JSON : 0;
}

ENGR_RESULT handle(const COMMAND_S& command, std::string_view payload, ENGR_REQUEST_S& request) {
    if (command.payload == envelope && get_gw_ext_stat() == GW_EXT_UPGRADE) {
        PR_WARN("gw is upgrade %d.Cannot handle", GW_EXT_UPGRADE);
        return engr_error("device is upgrading...");
    }
    const int ret = open_payload(command.payload, payload, request);
    if (ret == 0) return command.handle(request);
    PR_ERR("Cmd Parse Fails %d.Cannot handle", ret);
    return engr_error("parse data error");
}

int report_id(uint32_t type, std::string_view id) {
    return engr_lan_data_report_cb(type, ENGR_CODE_OK, R"({"cid":)" + json_quoted(id) + '}');
}

}  // namespace

int ENGR_REQUEST_S::reply(const ENGR_REPLY_S& with) const {
    return __mlp_gw_tcp_send(socket, sequence, type, with.code, with.text, true);
}

void engr_lan_dispatch(int socket, uint32_t sequence, uint32_t type, std::string_view payload) {
    PR_DEBUG("Process Data. Num:%u Type:%u Len:%zu", unsigned(sequence), unsigned(type),
             payload.size());
    const auto* row = std::ranges::find(COMMANDS, type, &COMMAND_S::type);
    ENGR_REQUEST_S request = {socket, sequence, type};
    const ENGR_RESULT result =
        handle(row == std::end(COMMANDS) ? EXTENSION : *row, payload, request);
    if (result) (void)request.reply(*result);  // logs, and ends a failed connection
}

int engr_lan_pro_cntl_register_cb(uint32_t type, ENGR_LAN_FRAME_CB handler) {
    if (!handler) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.extensions.size() < EXTENSIONS_MAX) {
        st.extensions.emplace(type, std::move(handler));
        return 0;
    }
    lock.unlock();
    PR_ERR("LAN_CMD_EXT_COUNT(%zu) is limit", EXTENSIONS_MAX);
    return OPRT_QUEUE_FULL;
}

int app_agent_engr_reg_bind_cb(std::function<void(ENGR_BIND_STAGE_E)> tell) {
    state().bind_cb.set(std::move(tell));
    return 0;
}

void app_agent_engr_bind_notify(ENGR_BIND_STAGE_E stage) {
    state().bind_cb.tell(stage);
}

int engr_lan_report_bind(std::string_view dev_id, std::string_view pid) {
    if (dev_id.empty() || pid.empty()) return OPRT_INVALID_PARM;
    return engr_lan_data_report_cb(ENGR_FRM_DEV_BOUND, ENGR_CODE_OK,
                                   R"({"products":[)" + engr_product_entry(dev_id, pid) + "]}");
}

int engr_lan_report_unbind(std::string_view dev_id) {
    return dev_id.empty() ? OPRT_INVALID_PARM : report_id(ENGR_FRM_DEV_UNBOUND, dev_id);
}

int engr_lan_report_gw_reset() {
    return report_id(ENGR_FRM_GW_RESET, get_gw_cntl()->gw_if.id);
}
