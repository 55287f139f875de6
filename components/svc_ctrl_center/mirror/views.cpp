#include "svc_ctrl_center/mirror/views.h"

#include <algorithm>

#include "lan_device/rori_lan_dev.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_value.h"
#include "svc_ctrl_center/mirror/rooms.h"
#include "svc_ctrl_center/mirror/schemas.h"
#include "svc_ctrl_center/mirror/std_value.h"
#include "svc_ctrl_center/needs.h"

namespace {

RORI_DEV_PTR find_dev(std::string_view id) {
    RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    if (!dev) PR_DEBUG("p_dev_data null");
    return dev;
}

RORI_CTRL_PROD_PTR find_prod(const RORI_DEV_DATA_S& dev) {
    RORI_CTRL_PROD_PTR prod = rori_ctrl_get_prod_unlock(dev.pid);
    if (!prod) PR_ERR("dev:%s pid:%s not found", dev.dev_if.id.c_str(), dev.pid.c_str());
    return prod;
}

const TY_CTRL_DEV_DP_S* find_dp(const RORI_DEV_DATA_S& dev, uint8_t dp_id) {
    const TY_CTRL_DEV_DP_S* dp = dev.find_dp(dp_id);
    if (!dp) PR_DEBUG("id:%s not find dev dp: %d", dev.dev_if.id.c_str(), dp_id);
    return dp;
}

TY_CTRL_CENTER_STD_DP_S view_of(const RORI_CTRL_PROD_STD_S& prod,
                                const RORI_CTRL_STD_DP_CFG_S& entry, const RORI_DEV_DATA_S& dev) {
    TY_CTRL_CENTER_STD_DP_S view = {entry.std_code,
                                    entry.strategy_code,
                                    entry.type,
                                    entry.prop_tp,
                                    entry.mode,
                                    entry.prop,
                                    rori_ctrl_dp_value_zero(entry.prop_tp)};
    const TY_CTRL_DEV_DP_S* dp = find_dp(dev, entry.dp_id);
    if (!dp) return view;
    view.name = dp->name;
    if (entry.prop_tp == TY_CTRL_PROP_OTHER) return view;
    if (const int ret = ctrl_std_value(prod, entry, dev, *dp, view.value))
        PR_DEBUG("id:%s std_code:%s dst_type:%d src_type:%d strategy:%s convert error: %d",
                 dev.dev_if.id.c_str(), uni_printable(entry.std_code).c_str(), entry.prop_tp,
                 entry.dp_tp, uni_printable(entry.strategy_code).c_str(), ret);
    return view;
}

}  // namespace

std::optional<TY_CTRL_CENTER_DEV_S> rori_ctrl_center_get_dev(std::string_view id) {
    const RORI_DEV_PTR dev = find_dev(id);
    if (!dev) return {};
    if (dev->ir_ctrl.is_ir) return rori_ctrl_ir_get_dev(id, dev->ir_ctrl);
    const RORI_CTRL_PROD_PTR prod = find_prod(*dev);
    if (!prod) return {};
    TY_CTRL_CENTER_DEV_S view = {dev->dev_if.id, dev->pid,    dev->name,
                                 prod->category, dev->online, prod->if_remap};
    for (const RORI_CTRL_STD_DP_CFG_S& entry : prod->entries)
        view.dps.push_back(view_of(*prod, entry, *dev));
    return view;
}

int rori_ctrl_center_dev_has_std_code(std::string_view id, std::string_view std_code) {
    const RORI_DEV_PTR dev = find_dev(id);
    if (!dev) return 0;
    if (dev->ir_ctrl.is_ir) {
        const auto view = rori_ctrl_ir_get_dev(id, dev->ir_ctrl);
        return view && std::ranges::count(view->dps, std_code, &TY_CTRL_CENTER_STD_DP_S::std_code);
    }
    const RORI_CTRL_PROD_PTR prod = find_prod(*dev);
    return prod && !rori_ctrl_get_std_idxs_by_std_code(std_code, *prod, 1).empty();
}

int rori_get_dev_dp_name_list(std::string_view id, std::vector<RORI_DP_NAME_S>& names) {
    if (id.empty()) return OPRT_INVALID_PARM;
    const RORI_DEV_PTR dev = find_dev(id);
    if (dev && dev->ir_ctrl.is_ir) return rori_ctrl_ir_get_dp_name_list(id, names);
    const RORI_CTRL_PROD_PTR prod = dev ? find_prod(*dev) : nullptr;
    if (!prod) return OPRT_COM_ERROR;
    if (prod->entries.empty()) {
        PR_DEBUG("id: %s not have std dp", dev->dev_if.id.c_str());
        return OPRT_COM_ERROR;
    }
    std::vector<RORI_DP_NAME_S> found;
    for (const RORI_CTRL_STD_DP_CFG_S& entry : prod->entries)
        if (const TY_CTRL_DEV_DP_S* dp = find_dp(*dev, entry.dp_id); dp && !dp->name.empty())
            found.push_back({entry.std_code, dp->name});
    if (found.empty()) {
        PR_DEBUG("not find dp name");
        return OPRT_NOT_FOUND;
    }
    PR_DEBUG("rori_get_dev_dp_name_list success, dev cnt is %zu", found.size());
    names = std::move(found);
    return OPRT_OK;
}

int rori_ctrl_get_prod_std_dps(std::string_view pid, const cJSON* dps,
                               std::vector<TY_CTRL_STD_DP_S>& out) {
    if (!cJSON_IsObject(dps) || !dps->child) {
        PR_ERR("pid:%s dp num is 0", uni_printable(pid).c_str());
        return OPRT_INVALID_PARM;
    }
    out.clear();
    const RORI_CTRL_PROD_PTR prod = rori_ctrl_get_prod_unlock(pid);
    for (const cJSON* item = prod ? dps->child : nullptr; item; item = item->next) {
        const uint8_t dp_id = dp_id_parse(item->string);
        const std::vector<size_t> indexes = rori_ctrl_get_std_idxs_by_dp_id(dp_id, *prod);
        if (indexes.empty())
            PR_DEBUG("pid: %s get prod dp failed, dp id = %d", prod->pid.c_str(), dp_id);
        for (const size_t index : indexes) {
            const RORI_CTRL_STD_DP_CFG_S& entry = prod->entries[index];
            TY_CTRL_STD_DP_S dp = {entry.std_code, entry.prop_tp,
                                   rori_ctrl_dp_value_zero(entry.prop_tp)};
            if (rori_ctrl_dp_value_set(dp.std_type, dp.value, item) == OPRT_OK)
                out.push_back(std::move(dp));
        }
    }
    return OPRT_OK;
}

int ctrl_shortcut_of(const RORI_DEV_DATA_S& dev, RORI_SHORTCUT_INFO_S& info) {
    std::optional<bool> state;
    if (dev.ir_ctrl.is_ir) {
        if (!dev.ir_ctrl.has_shortcut) return OPRT_NOT_FOUND;
        state = dev.is_ir_air() && rori_ctrl_ir_air_get_power(dev);
    } else if (const RORI_CTRL_PROD_PTR prod = rori_ctrl_get_prod_unlock(dev.pid)) {
        if (prod->switch_dp.empty()) return OPRT_NOT_FOUND;
        state = __get_dev_switch_stat(*prod, dev);
    }
    if (!state) {
        PR_DEBUG("id:%s not find switch dps", dev.dev_if.id.c_str());
        return OPRT_COM_ERROR;
    }
    info = {dev.dev_if.id, *state, uint32_t(dev.sc_cnt)};
    return OPRT_OK;
}

int rori_get_dev_shortcut_info(std::string_view id, RORI_SHORTCUT_INFO_S& info) {
    if (id.empty()) return OPRT_INVALID_PARM;
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    const int ret = dev ? ctrl_shortcut_of(*dev, info) : OPRT_COM_ERROR;
    if (ret == OPRT_NOT_FOUND) PR_DEBUG("not find shortcut switch");
    return ret;
}

std::optional<TY_CTRL_CENTER_CUSTOM_DEV_S> rori_ctrl_center_get_dev_custom(std::string_view id) {
    const RORI_DEV_PTR dev = find_dev(id);
    if (!dev) return {};
    const TY_CTRL_SCHEMA_PTR schema = rori_ctrl_get_schema_unlock(dev->pid);
    if (!schema || schema->dp.empty()) {
        PR_DEBUG("id: %s not have dp", dev->dev_if.id.c_str());
        return {};
    }
    TY_CTRL_CENTER_CUSTOM_DEV_S view = {dev->dev_if.id};
    for (const TY_CTRL_SCHEMA_DP_S& described : schema->dp) {
        if (described.prop_tp == TY_CTRL_PROP_OTHER) {
            PR_TRACE("not obj dp[type %d], skip", described.type);
            continue;
        }
        // The record may be a moment older than the schema.
        const TY_CTRL_DEV_DP_S* dp = find_dp(*dev, described.dp_id);
        if (dp && dp->type == described.prop_tp)
            view.dps.push_back({dp->dp_id, dp->type, described.mode, described.prop, dp->value});
    }
    return view;
}

int rori_ctrl_center_get_dev_ctr_dp(std::string_view id, uint32_t dp_id, TY_CTRL_DEV_DP_S& dp) {
    if (id.empty()) return OPRT_INVALID_PARM;
    const RORI_DEV_PTR dev = find_dev(id);
    const TY_CTRL_DEV_DP_S* found = dev ? dev->find_dp(dp_id) : nullptr;
    if (!found) return OPRT_NOT_FOUND;
    dp = *found;
    return OPRT_OK;
}

int rori_ctrl_center_get_dev_communicate_and_cid(std::string_view id, std::string& communicate,
                                                 std::string& cid) {
    if (id.empty()) return OPRT_INVALID_PARM;
    const RORI_DEV_PTR dev = find_dev(id);
    if (!dev || !dev->is_sub) return OPRT_COM_ERROR;
    if (dev->communicate.empty() || dev->dev_if.node_id.empty()) {
        PR_ERR("id:%s %s len:0", dev->dev_if.id.c_str(),
               dev->communicate.empty() ? "communicate" : "node_id");
        return OPRT_COM_ERROR;
    }
    communicate = dev->communicate;
    cid = dev->dev_if.node_id;
    return OPRT_OK;
}

int rori_ctrl_center_is_dev_local_ctrl(std::string_view communicate) {
    return rori_ctrl_is_local_gw(communicate) || rori_lan_dev_list_find(communicate) == OPRT_OK;
}

int rori_ctrl_center_dev_is_shown(std::string_view id) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    if (!dev)
        PR_DEBUG("dev %s not found.", uni_printable(id).c_str());
    else if (dev->show_stat != TY_CTRL_SHOW_SHOWN)
        PR_TRACE("dev %s (name %s) should not be shown on screen.", dev->dev_if.id.c_str(),
                 uni_printable(dev->name).c_str());
    return dev && dev->show_stat == TY_CTRL_SHOW_SHOWN;
}

int rori_ctrl_center_get_room_by_dev(std::string_view dev_id, int32_t& room_id) {
    if (dev_id.empty()) return OPRT_INVALID_PARM;
    const TY_CTRL_ROOM_PTR room = rori_ctrl_get_room_by_dev_unlock(dev_id);
    if (!room) return OPRT_NOT_FOUND;
    room_id = room->room_id;
    return OPRT_OK;
}

int rori_ctrl_center_get_room_name_by_dev(std::string_view dev_id, std::string& name) {
    if (dev_id.empty()) return OPRT_INVALID_PARM;
    const TY_CTRL_ROOM_PTR room = rori_ctrl_get_room_by_dev_unlock(dev_id);
    if (!room) return OPRT_NOT_FOUND;
    name = room->name;
    return OPRT_OK;
}
