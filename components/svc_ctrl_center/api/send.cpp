#include "svc_ctrl_center/api/send.h"

#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/mirror/std_value.h"
#include "svc_ctrl_center/needs.h"
#include "svc_ctrl_center/traffic/compose.h"
#include "svc_ctrl_center/traffic/local.h"
#include "svc_ctrl_center/traffic/send.h"

namespace {

using STD_DPS = std::span<const TY_CTRL_STD_DP_S>;

RORI_DEV_PTR find_dev(std::string_view id) {
    RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    if (!dev) PR_ERR("id:%s not found in device table", uni_printable(id).c_str());
    return dev;
}

RORI_CTRL_PROD_PTR find_prod(const RORI_DEV_PTR& dev) {
    RORI_CTRL_PROD_PTR prod = dev ? rori_ctrl_get_prod_unlock(dev->pid) : nullptr;
    if (dev && !prod) PR_ERR("p_prod is null!");
    return prod;
}

bool is_group(const RORI_DEV_DATA_S& dev) {
    if (dev.type == TY_CTRL_DEV_TYPE_DEV) return false;
    PR_WARN("id:%s invalid dev type:%d", dev.dev_if.id.c_str(), dev.type);
    return true;
}

// The commands of a device that never reports count as its state.
void __pretend_recv_mq(const RORI_DEV_DATA_S& dev, const std::string& command) {
    if (dev.comm_modes & TY_CTRL_COMM_NO_REPORT)
        LOG_CALL(rori_ctrl_local_post_mq(dev.communicate, command));
}

int send_dps(const RORI_DEV_DATA_S& dev, const std::string& dps, std::string_view mb_id,
             std::string& command) {
    if (const int ret = rori_add_devid_time_to_dpstr(dev, dps, {}, {}, mb_id, command)) {
        PR_ERR("ret:%d", ret);
        return OPRT_COM_ERROR;
    }
    return rori_ctrl_frame_send_async(dev.communicate, command, true);
}

// Never sent again: most keys of a remote toggle.
int send_ir(const RORI_DEV_DATA_S& dev, STD_DPS dps) {
    const auto& [id, node_id] = dev.dev_if;
    std::string command;
    std::vector<std::string> keys;
    if (rori_ctrl_ir_dp_composition(id, dev.communicate, node_id, dps, command, keys) ||
        rori_ctrl_frame_send_async(dev.communicate, command, false))
        return OPRT_COM_ERROR;
    __pretend_recv_mq(dev, command);
    if (!dev.is_ir_air()) return OPRT_OK;
    const int ret = rori_ctrl_post_ir_com_air_custom_dp(id, dev.communicate, dps.front(), keys);
    if (ret != OPRT_OK) PR_ERR("call rori_ctrl_post_ir_com_air_custom_dp() return %d", ret);
    return ret;
}

int count_shortcut(const RORI_DEV_DATA_S& used) {
    int count = 0;
    (void)rori_ctrl_dev_update(used.dev_if.id, [&](RORI_DEV_DATA_S& dev) {  // or it is gone
        if (dev.sc_cnt < INT32_MAX) ++dev.sc_cnt;
        count = dev.sc_cnt;
    });
    return count;
}

int __ir_dev_shortcut_switch_send(const RORI_DEV_DATA_S& dev, bool on) {
    const char* id = dev.dev_if.id.c_str();
    if (!dev.ir_ctrl.has_shortcut) {
        PR_ERR("dev: %s not support shortcut switch", id);
        return OPRT_COM_ERROR;
    }
    TY_CTRL_STD_DP_S dp;
    if (rori_ctrl_get_ir_shurtcut_std_data(dev.ir_ctrl.category, on, dp)) return OPRT_COM_ERROR;
    const int count = count_shortcut(dev);
    PR_DEBUG("ir dev: %s shortcut switch send std_code: %s cnt: %d", id, dp.std_code.c_str(),
             count);
    return rori_ctrl_send_dev_dp_async(id, {}, {&dp, 1}) ? OPRT_COM_ERROR : OPRT_OK;
}

int __normal_dev_shortcut_switch_send(const RORI_DEV_PTR& dev, bool on) {
    const RORI_CTRL_PROD_PTR prod = find_prod(dev);
    if (!prod) return OPRT_COM_ERROR;
    const JSON_PTR switches(cJSON_CreateObject());
    for (const TY_CTRL_DEV_DP_S* dp : ctrl_switch_dps(*prod, *dev))
        cJSON_AddBoolToObject(switches.get(), std::to_string(dp->dp_id).c_str(), on);
    if (!switches->child) {
        PR_ERR("dev: %s not support shortcut switch", dev->dev_if.id.c_str());
        return OPRT_COM_ERROR;
    }
    const std::string dps = json_text(switches);
    std::string command;
    const int ret = send_dps(*dev, dps, {}, command);
    const int count = count_shortcut(*dev);  // after it: the light doesn't wait for the store
    PR_DEBUG("dev: %s shortcut switch send: %s cnt: %d", dev->dev_if.id.c_str(), dps.c_str(),
             count);
    if (ret != OPRT_OK) return OPRT_COM_ERROR;
    __pretend_recv_mq(*dev, command);
    return OPRT_OK;
}

}  // namespace

int rori_ctrl_send_dev_dp_async(std::string_view id, std::string_view mb_id, STD_DPS dps) {
    if (id.empty() || dps.empty()) {
        PR_ERR("invalid param");
        return OPRT_INVALID_PARM;
    }
    const RORI_DEV_PTR dev = find_dev(id);
    const RORI_CTRL_PROD_PTR prod = find_prod(dev);
    if (!prod) return OPRT_COM_ERROR;
    if (dev->ir_ctrl.is_ir) return send_ir(*dev, dps);

    std::string json;
    std::string command;
    if (rori_ctrl_dp_composition(*prod, dps, false, json, dev.get()) ||
        send_dps(*dev, json, mb_id, command))
        return OPRT_COM_ERROR;
    __pretend_recv_mq(*dev, command);
    return OPRT_OK;
}

int rori_ctrl_center_send_dp_async(std::string_view id, STD_DPS dps) {
    if (id.empty() || dps.empty()) return OPRT_INVALID_PARM;
    const RORI_DEV_PTR dev = find_dev(id);
    if (!dev) return OPRT_COM_ERROR;
    if (is_group(*dev)) return OPRT_OK;
    return rori_ctrl_send_dev_dp_async(id, {}, dps) ? OPRT_COM_ERROR : OPRT_OK;
}

int rori_ctrl_center_send_custom_dp_async(std::string_view id,
                                          std::span<const TY_CTRL_CUSTOM_DP_S> dps) {
    if (id.empty() || dps.empty()) {
        PR_ERR("invalid param");
        return OPRT_INVALID_PARM;
    }
    const RORI_DEV_PTR dev = find_dev(id);
    const TY_CTRL_SCHEMA_PTR schema = dev ? rori_ctrl_get_schema_unlock(dev->pid) : nullptr;
    if (!schema) return OPRT_COM_ERROR;
    std::string json;
    if (const int ret = rori_ctrl_dp_schema_composition(*schema, dps, json)) {
        PR_ERR("dp composition error: %d", ret);
        return ret;
    }
    std::string command;
    return send_dps(*dev, json, {}, command);
}

int rori_ctrl_center_send_raw_dp(std::string_view id, const TY_CTRL_STD_RAW_DP_S& raw_dp) {
    if (id.empty() || raw_dp.code.empty()) return OPRT_INVALID_PARM;
    const RORI_DEV_PTR dev = find_dev(id);
    const RORI_CTRL_PROD_PTR prod = find_prod(dev);
    if (!prod) return OPRT_COM_ERROR;
    for (const RORI_CTRL_STD_DP_CFG_S& entry : prod->entries) {
        if (entry.std_code != raw_dp.code || entry.type != T_RAW) continue;
        const std::string json =
            "{\"" + std::to_string(entry.dp_id) + "\":" + json_quoted(raw_dp.data) + '}';
        std::string command;
        const int ret = send_dps(*dev, json, {}, command);
        PR_DEBUG("send raw data :%s", json_shown(command).c_str());
        return ret;
    }
    PR_ERR("pid:%s not found raw dp:%s", dev->pid.c_str(), uni_printable(raw_dp.code).c_str());
    return OPRT_COM_ERROR;
}

int rori_ctrl_shortcut_switch_send(std::string_view id, bool on) {
    if (id.empty()) return OPRT_INVALID_PARM;
    const RORI_DEV_PTR dev = find_dev(id);
    if (!dev) return OPRT_COM_ERROR;
    if (is_group(*dev)) return OPRT_OK;
    return dev->ir_ctrl.is_ir ? __ir_dev_shortcut_switch_send(*dev, on)
                              : __normal_dev_shortcut_switch_send(dev, on);
}
