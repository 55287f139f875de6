#include "svc_ctrl_center/traffic/send.h"

#include "lan_device/rori_lan_dev.h"
#include "runtime/json_find.h"
#include "runtime/json_shown.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "svc_ctrl_center/cloud/notices.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/traffic/local.h"
#include "svc_ctrl_center/traffic/resend.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t PRO_CMD = 5;

// A gateway may get both copies, and tells by their "t" that they are one wish.
std::string with_time(std::string_view data) {
    const JSON_PTR command = ctrl_parse(data);
    if (!json_find_text(command.get(), "cid") || json_has_number(command.get(), "t"))
        return std::string(data);
    cJSON_AddNumberToObject(command.get(), "t", uni_time_get_posix());
    return json_text(command);
}

}  // namespace

int rori_add_devid_time_to_dpstr(const RORI_DEV_DATA_S& dev, std::string_view dps,
                                 std::string_view t, std::string_view type, std::string_view mb_id,
                                 std::string& out) {
    if (dps.empty() || t.find_first_not_of("0123456789") != t.npos) {
        PR_ERR("Invalid Param");
        return OPRT_INVALID_PARM;
    }
    if (!mb_id.empty() && dev.type == TY_CTRL_DEV_TYPE_GROUP) {
        PR_ERR("do not support group:%s", dev.dev_if.id.c_str());
        return OPRT_INVALID_PARM;
    }
    std::string text = R"({"dps":)" + std::string(dps);
    if (dev.is_sub || !mb_id.empty())
        text += R"(,"cid":)" + json_quoted(dev.dev_if.node_id);
    else
        text += R"(,"devId":)" + json_quoted(dev.communicate);
    if (!t.empty()) text += R"(,"t":)" + std::string(t);
    if (!type.empty()) text += R"(,"type":)" + json_quoted(type);
    if (!mb_id.empty()) text += R"(,"mbid":)" + json_quoted(mb_id) + R"(,"ctype":2)";
    out = text + '}';
    PR_DEBUG("added buf:%s", json_shown(out).c_str());
    return OPRT_OK;
}

int rori_ctrl_frame_send_async(std::string_view id, std::string_view data, bool need_resend) {
    if (id.empty() || data.empty()) return OPRT_INVALID_PARM;
    if (rori_ctrl_is_local_gw(id)) return rori_ctrl_local_dev_send(data);

    const bool on_lan = rori_lan_dev_list_find(id) == OPRT_OK;
    if (!on_lan || !need_resend) ctrl_resend_supersede(id, data);
    if (!on_lan) return rori_ctrl_mqc_send_async(id, data);

    // It waits before it leaves: the report may be here before the send returns.
    const std::string command = need_resend ? with_time(data) : std::string(data);
    const bool is_watched = need_resend && rori_ctrl_resend_add(id, command) == OPRT_OK;
    const int ret = rori_lan_dev_dp_send(id, command);
    if (ret != OPRT_OK) PR_ERR("call rori_lan_dev_dp_send(id, data) return %d", ret);
    return is_watched ? OPRT_OK : ret;
}

int rori_ctrl_mqc_send_async(std::string_view id, std::string_view data) {
    if (id.empty() || data.empty()) {
        PR_ERR("invalid param");
        return OPRT_INVALID_PARM;
    }
    std::string key;
    std::string pv;
    int ret = get_mqc_conn_stat() ? rori_ctrl_get_key(id, key, pv) : OPRT_MQ_CTRL_OFFLINE;
    if (ret == OPRT_OK) ret = gw_mq_ctrl_send_com_cmd(id, PRO_CMD, data, key, pv);
    if (ret != OPRT_OK)
        PR_ERR("call __mqc_topic_send_async(\"smart/mb/out/\", PRO_CMD, id, data) return %d", ret);
    return ret;
}

int __mqc_topic_extra_send_async(std::string_view data, std::string_view extra) {
    if (data.empty()) return OPRT_INVALID_PARM;
    if (!get_mqc_conn_stat()) return OPRT_MQ_CTRL_OFFLINE;
    return mqc_send_custom_mqtt_msg_ext(TY_PRO_SCREEN_FREQUENTLY_MSG_NOTIFY, data, extra);
}
