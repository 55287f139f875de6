#include "home_control/dev_dp.h"

#include <algorithm>

#include "home_control/category_rules.h"
#include "home_control/dev_cache.h"
#include "home_control/dp_print.h"
#include "panel_scenes/scene_switch.h"
#include "panel_scenes/scene_trigger.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/api/lists.h"
#include "svc_ctrl_center/api/send.h"

namespace {

using DEVICE = TY_CTRL_CENTER_DEV_S;
using ENTRY = TY_CTRL_CENTER_STD_DP_S;

constexpr std::string_view SCENE_SWITCH = "cjkg";

// What a call is about, which decides what it copies and whether a rebuild stops it.
enum class ABOUT { device, all_dps, one_dp, custom_dps };

HOME_VIEWS_S copy_of(const HOME_VIEWS_S& views, ABOUT about) {
    HOME_VIEWS_S copy;
    copy.standard.dev_id = views.standard.dev_id;
    copy.standard.pid = views.standard.pid;
    copy.standard.category = views.standard.category;
    if (about == ABOUT::all_dps || about == ABOUT::one_dp) copy.standard.dps = views.standard.dps;
    if (about == ABOUT::custom_dps) copy.custom = views.custom;
    return copy;
}

// All calls work on a copy, so that none holds the lock while it sends or logs.
int look(RORI_HOME_CTRL_DEV_DES_S dev_des, ABOUT about, HOME_VIEWS_S& views) {
    if (!home_ctrl_is_inited()) return OPRT_HOME_CTRL_NOT_INITED;
    HOME_CACHE_S& cache = home_cache();
    std::unique_lock lock(cache.mtx);
    const auto found = cache.handles.find(dev_des);
    if (found == cache.handles.end()) {
        lock.unlock();
        return home_ctrl_refuse_handle(dev_des);
    }
    HOME_HANDLE_S& handle = found->second;
    if (handle.dev->is_gone) return OPRT_NOT_FOUND;
    views = copy_of(handle.dev->views, about);
    if (about == ABOUT::all_dps) handle.rebuilds = handle.dev->rebuilds;
    if (about != ABOUT::one_dp || handle.rebuilds == handle.dev->rebuilds) return OPRT_OK;
    lock.unlock();
    PR_ERR("dev_id:%s need update dp, please call \"rori_home_ctrl_dev_get_all_dp\" first",
           views.standard.dev_id.c_str());
    return OPRT_COM_ERROR;
}

// Null for none.
const ENTRY* find_shown(const DEVICE& dev, std::string_view dp_code) {
    const auto entry = std::ranges::find_if(dev.dps, [&](const ENTRY& known) {
        return home_ctrl_shown_code(dev.category, known) == dp_code;
    });
    return entry == dev.dps.end() ? nullptr : &*entry;
}

const RORI_HOME_CTRL_CUSTOM_DP_S* find_custom(const HOME_VIEWS_S& views, uint32_t dp_id) {
    const auto dp = std::ranges::find(views.custom, dp_id, &RORI_HOME_CTRL_CUSTOM_DP_S::dp_id);
    return dp == views.custom.end() ? nullptr : &*dp;
}

// A number with `scale` decimal places. No value for what is no scaled one, or leaves 32 bits.
RORI_HOME_CTRL_VALUE __trans_scale_integer(const RORI_HOME_CTRL_VALUE& value, int scale) {
    const auto* given = std::get_if<RORI_HOME_CTRL_INT_SCALE_S>(&value);
    if (!given) return {};
    int64_t number = given->value;
    for (int places = given->scale; places != scale && number != 0;) {
        number = places < scale ? number * 10 : number / 10;
        places += places < scale ? 1 : -1;
        if (number != int32_t(number)) return {};
    }
    return int32_t(number);
}

// --- standard DPs

int run_scene(const DEVICE& dev, const SCENE_SWITCH_RULE_S& rule) {
    const std::string rule_id = uni_printable(rule.rule_id);
    RORI_SCENE_STATUS_E status = RORI_SCENE_CANNOT_RUN;
    if (const int ret = rori_scene_triggle(rule.rule_id, status)) {
        PR_ERR("rori_scene_triggle FAILED: rt %d, rule_id %s, dev_id %s, std_dp_code %s.", ret,
               rule_id.c_str(), dev.dev_id.c_str(), rule.std_code.c_str());
        return ret;
    }
    if (status != RORI_SCENE_CANNOT_RUN) return OPRT_OK;
    PR_ERR(
        "rori_scene_triggle FAILED with SCENE_DEV_ALL_OFFLINE: rule_id %s, dev_id %s, "
        "std_dp_code %s.",
        rule_id.c_str(), dev.dev_id.c_str(), rule.std_code.c_str());
    return OPRT_COM_ERROR;
}

int may_set(const DEVICE& dev, const ENTRY& entry) {
    if (entry.mode != TY_CTRL_MODE_RO) return OPRT_OK;
    PR_ERR("No permission to set DP: dev_id %s, dp_code %s, mode %d.", dev.dev_id.c_str(),
           entry.std_code.c_str(), entry.mode);
    return OPRT_NOT_SUPPORTED;
}

int rori_home_ctrl_dev_raw_dp_send_common(const DEVICE& dev, const ENTRY& entry,
                                          const RORI_HOME_CTRL_VALUE& value) {
    if (const int ret = may_set(dev, entry)) return ret;
    if (entry.type != T_RAW) {
        PR_ERR("dev_dp type mismatch = %d", entry.type);
        return OPRT_INVALID_PARM;
    }
    const auto* bytes = std::get_if<RORI_HOME_CTRL_RAW>(&value);
    if (!bytes || bytes->empty()) {
        PR_ERR("input raw value is NULL");
        return OPRT_INVALID_PARM;
    }
    const char* id = dev.dev_id.c_str();
    const char* code = entry.std_code.c_str();
    PR_DEBUG("rori_home_ctrl_dev_raw_dp_send_common CALLED: dev_id %s, dp_code %s.", id, code);
    const int ret = rori_ctrl_center_send_raw_dp(id, {code, uni_base64_encode(*bytes)});
    PR_DEBUG("rori_home_ctrl_dev_raw_dp_send_common FINISHED: rt %d, dev_id %s, dp_code %s.", ret,
             id, code);
    return ret;
}

int __send_dp_value(const DEVICE& dev, const ENTRY& entry, const RORI_HOME_CTRL_VALUE& value) {
    if (const int ret = may_set(dev, entry)) return ret;
    const char* id = dev.dev_id.c_str();
    const char* code = entry.std_code.c_str();
    PR_DEBUG("__send_dp_value CALLED: dev_id %s, dp_code %s.", id, code);
    TY_CTRL_STD_DP_S std_data;
    if (const int ret = rori_home_ctrl_fill_std_dp(entry, value, dev, std_data)) {
        PR_ERR("dev_id :%s rori_home_ctrl_fill_std_dp err: %d", id, ret);
        return ret;
    }
    PR_DEBUG("set dev_id:%s, std_code:%s, std_type:%d, value:%s", id, code, std_data.std_type,
             home_ctrl_value_text(std_data.std_type, std_data.value).c_str());
    const int ret = rori_ctrl_center_send_dp_async(id, {&std_data, 1});
    PR_DEBUG("__send_dp_value FINISHED: rt %d, dev_id %s, dp_code %s.", ret, id, code);
    return ret;
}

int send_typed(const DEVICE& dev, const ENTRY& entry, TY_CTRL_PROP_TP type,
               const RORI_HOME_CTRL_VALUE& value) {
    const RORI_HOME_CTRL_DP_S shown = __dp_convertion_from_std_dp(dev.category, entry);
    if (type == shown.dp_type) return __send_dp_value(dev, entry, value);
    if (type != RORI_HOME_CTRL_PROP_INT_SCALE)
        PR_ERR("dp_type is NOT MATCHED: dev_id %s, dp_code %s, except %d, actual %d.",
               dev.dev_id.c_str(), shown.dp_code.c_str(), shown.dp_type, type);
    else if (shown.dp_type != PROP_VALUE)
        PR_ERR(
            "can't call __trans_scale_integer for dp_code %s: type NOT MATCHED: except %d, actual "
            "%d.",
            shown.dp_code.c_str(), PROP_VALUE, shown.dp_type);
    else
        return __send_dp_value(dev, entry, __trans_scale_integer(value, shown.prop.range.scale));
    return OPRT_INVALID_PARM;
}

int __set_dp_value(RORI_HOME_CTRL_DEV_DES_S dev_des, std::string_view dp_code, TY_CTRL_PROP_TP type,
                   const RORI_HOME_CTRL_VALUE& value) {
    if (std::holds_alternative<std::monostate>(value) && type != TY_CTRL_PROP_NO_VALUE) {
        PR_ERR("dp_value is NULL ptr: type %d.", type);
        return OPRT_INVALID_PARM;
    }
    HOME_VIEWS_S views;
    if (const int ret = look(dev_des, ABOUT::one_dp, views)) return ret;
    const DEVICE& dev = views.standard;

    SCENE_SWITCH_RULE_S rule;
    if (dev.category == SCENE_SWITCH &&
        rori_scene_switch_mgr_get_rule_data_by_std_dp_code(dev.dev_id, dp_code, rule) == OPRT_OK)
        return run_scene(dev, rule);

    const ENTRY* entry = find_shown(dev, dp_code);
    if (!entry) {
        PR_ERR("dev %s, dp_code %s not found.", dev.dev_id.c_str(), uni_printable(dp_code).c_str());
        return OPRT_NOT_FOUND;
    }
    if (type == TY_CTRL_PROP_RAW) return rori_home_ctrl_dev_raw_dp_send_common(dev, *entry, value);
    return send_typed(dev, *entry, type, value);
}

// --- custom DPs

int send_custom(const std::string& dev_id, const RORI_HOME_CTRL_CUSTOM_DP_S& dp,
                const RORI_HOME_CTRL_VALUE& value) {
    const char* id = dev_id.c_str();
    if (dp.mode == TY_CTRL_MODE_RO) {
        PR_ERR("NO permission to set custom DP: dev_id %s, dp_id %d, mode is %d.", id,
               int(dp.dp_id), dp.mode);
        return OPRT_NOT_SUPPORTED;
    }
    const TY_CTRL_CUSTOM_DP_S dp_data = {dp.dp_id, dp.prop_tp,
                                         home_ctrl_plain_value(dp.prop_tp, value)};
    if (std::holds_alternative<std::monostate>(dp_data.value)) {
        PR_ERR("custom dp type NOT SUPPORTED to set: dev_id %s, dp_id %d, type %d.", id,
               int(dp.dp_id), dp.prop_tp);
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("rori_ctrl_center_send_custom_dp_async CALLED: dev_id %s, dp_id %d, type %d.", id,
             int(dp.dp_id), dp.prop_tp);
    if (const int ret = rori_ctrl_center_send_custom_dp_async(dev_id, {&dp_data, 1})) return ret;
    PR_DEBUG("rori_ctrl_center_send_custom_dp_async SUCCESSFULLY: dev_id %s.", id);
    return OPRT_OK;
}

int set_custom(RORI_HOME_CTRL_DEV_DES_S dev_des, uint32_t dp_id, TY_CTRL_PROP_TP type,
               const RORI_HOME_CTRL_VALUE& value) {
    HOME_VIEWS_S views;
    if (const int ret = look(dev_des, ABOUT::custom_dps, views)) return ret;
    const std::string& id = views.standard.dev_id;
    const RORI_HOME_CTRL_CUSTOM_DP_S* dp = find_custom(views, dp_id);
    if (!dp) {
        PR_ERR("dp id NOT FOUND: dev %s, dp_id %d.", id.c_str(), int(dp_id));
        return OPRT_NOT_FOUND;
    }
    if (type == dp->prop_tp) return send_custom(id, *dp, value);
    if (type == RORI_HOME_CTRL_PROP_INT_SCALE && dp->prop_tp == PROP_VALUE)
        return send_custom(id, *dp, __trans_scale_integer(value, dp->prop.range.scale));
    PR_ERR("dp_type is NOT MATCHED: dev_id %s, dp_id %d, except %d, actual %d.", id.c_str(),
           int(dp_id), dp->prop_tp, type);
    return OPRT_INVALID_PARM;
}

}  // namespace

int rori_home_ctrl_dev_get_all_dp(RORI_HOME_CTRL_DEV_DES_S dev_des,
                                  std::vector<RORI_HOME_CTRL_DP_S>& dp_sets) {
    HOME_VIEWS_S views;
    if (const int ret = look(dev_des, ABOUT::all_dps, views)) return ret;
    const DEVICE& dev = views.standard;
    if (dev.dps.empty()) return OPRT_HOME_CTRL_EMPTY_LIST;
    dp_sets.clear();
    for (const ENTRY& entry : dev.dps)
        dp_sets.push_back(__dp_convertion_from_std_dp(dev.category, entry));
    return OPRT_OK;
}

int rori_home_ctrl_dev_get_dp_value(RORI_HOME_CTRL_DEV_DES_S dev_des, std::string_view dp_code,
                                    RORI_HOME_CTRL_DP_S& dp_info) {
    HOME_VIEWS_S views;
    if (const int ret = look(dev_des, ABOUT::one_dp, views)) return ret;
    const DEVICE& dev = views.standard;
    const ENTRY* entry = find_shown(dev, dp_code);
    if (!entry) {
        PR_ERR("NOT FOUND dp %s: dev_id %s.", uni_printable(dp_code).c_str(), dev.dev_id.c_str());
        return dev.dps.empty() ? OPRT_HOME_CTRL_EMPTY_LIST : OPRT_NOT_FOUND;
    }
    if (entry->mode == TY_CTRL_MODE_WO) {
        PR_ERR("dp found but mode is not support to get value.");
        return OPRT_NOT_SUPPORTED;
    }
    dp_info = __dp_convertion_from_std_dp(dev.category, *entry);
    return OPRT_OK;
}

int rori_home_ctrl_dev_set_dp_value(RORI_HOME_CTRL_DEV_DES_S dev_des, std::string_view dp_code,
                                    TY_CTRL_PROP_TP dp_type, const RORI_HOME_CTRL_VALUE& dp_value) {
    const int ret = __set_dp_value(dev_des, dp_code, dp_type, dp_value);
    if (ret != OPRT_OK)
        PR_ERR("rori_home_ctrl_dev_set_dp_value: FAILED: rt %d, handle %p, dp_code %s, dp_type %d.",
               ret, home_ctrl_shown(dev_des), uni_printable(dp_code).c_str(), dp_type);
    return ret;
}

int rori_home_ctrl_dev_get_all_custom_dp(RORI_HOME_CTRL_DEV_DES_S dev_des,
                                         std::vector<RORI_HOME_CTRL_CUSTOM_DP_S>& dp_sets) {
    HOME_VIEWS_S views;
    if (const int ret = look(dev_des, ABOUT::custom_dps, views)) return ret;
    dp_sets = std::move(views.custom);
    return OPRT_OK;
}

int rori_home_ctrl_dev_get_custom_dp(RORI_HOME_CTRL_DEV_DES_S dev_des, uint32_t dp_id,
                                     RORI_HOME_CTRL_CUSTOM_DP_S& dp_info) {
    HOME_VIEWS_S views;
    if (const int ret = look(dev_des, ABOUT::custom_dps, views)) return ret;
    const char* id = views.standard.dev_id.c_str();
    const RORI_HOME_CTRL_CUSTOM_DP_S* dp = find_custom(views, dp_id);
    if (!dp) {
        PR_ERR("DP NOT FOUND: dev_id %s, dp_id %d.", id, int(dp_id));
        return OPRT_NOT_FOUND;
    }
    if (dp->mode == TY_CTRL_MODE_WO) {
        PR_ERR("No permission to get custom DP: dev_id %s, dp_id %d, mode %d.", id, int(dp_id),
               dp->mode);
        return OPRT_NOT_SUPPORTED;
    }
    dp_info = *dp;
    return OPRT_OK;
}

int rori_home_ctrl_dev_set_custom_dp_value(RORI_HOME_CTRL_DEV_DES_S dev_des, uint32_t dp_id,
                                           TY_CTRL_PROP_TP dp_type,
                                           const RORI_HOME_CTRL_VALUE& dp_value) {
    const int ret = set_custom(dev_des, dp_id, dp_type, dp_value);
    if (ret != OPRT_OK)
        PR_ERR(
            "rori_home_ctrl_dev_set_custom_dp_value FAILED: rt %d, handle %p, dp_id %d, "
            "dp_type %d.",
            ret, home_ctrl_shown(dev_des), int(dp_id), dp_type);
    return ret;
}

int rori_home_ctrl_get_dp_name_list(RORI_HOME_CTRL_DEV_DES_S dev_des,
                                    std::vector<RORI_HOME_CTRL_DP_NAME_S>& list) {
    HOME_VIEWS_S views;
    if (const int ret = look(dev_des, ABOUT::device, views)) return ret;
    const std::string& id = views.standard.dev_id;
    std::vector<RORI_DP_NAME_S> names;
    if (const int ret = rori_get_dev_dp_name_list(id, names))
        PR_DEBUG("dev:%s get dp name list err:%d", id.c_str(), ret);
    if (names.empty()) return OPRT_HOME_CTRL_EMPTY_LIST;
    list.clear();
    for (RORI_DP_NAME_S& name : names) list.push_back({std::move(name.code), std::move(name.name)});
    return OPRT_OK;
}

int rori_home_ctrl_get_dev_brief(RORI_HOME_CTRL_DEV_DES_S dev_des,
                                 RORI_HOME_CTRL_DEV_BRIEF_S& brief_info) {
    HOME_VIEWS_S views;
    if (const int ret = look(dev_des, ABOUT::device, views)) return ret;
    const DEVICE& dev = views.standard;
    const std::optional<RORI_DEV_BRIEF_INFO_S> brief = rori_get_dev_brief_info(dev.dev_id);
    if (!brief) {
        PR_ERR("rori_home_ctrl_get_dev_brief: FAILED: dev_brief is NULL, id %s.",
               dev.dev_id.c_str());
        return OPRT_NOT_FOUND;
    }
    brief_info = {dev.dev_id,    dev.pid,          brief->name, brief->category,
                  brief->online, brief->icon_path, brief->flags};
    return OPRT_OK;
}

int rori_home_ctrl_dev_get_scene_switch_info(RORI_HOME_CTRL_DEV_DES_S dev_des,
                                             RORI_HOME_CTRL_SCENE_SWITCH_INFO_S& info) {
    info = {};
    HOME_VIEWS_S views;
    if (const int ret = look(dev_des, ABOUT::device, views)) return ret;
    const char* id = views.standard.dev_id.c_str();
    if (views.standard.category != SCENE_SWITCH) {
        PR_ERR("category NOT MATCHED: dev_id %s, category %s.", id,
               uni_printable(views.standard.category).c_str());
        return OPRT_NOT_FOUND;
    }
    std::vector<SCENE_SWITCH_RULE_S> rules;
    const int ret = rori_scene_switch_mgr_get_rule_list_by_devid(id, rules);
    if (ret != OPRT_OK && ret != OPRT_NOT_FOUND) {
        PR_ERR("rori_scene_switch_mgr_get_rule_list_by_devid FAILED: rt %d, dev_id %s.", ret, id);
        return ret;
    }
    for (const SCENE_SWITCH_RULE_S& rule : rules) {
        PR_DEBUG("> [%u] dev_id %s, std_code %s, rule_name %s.", unsigned(info.items.size()), id,
                 rule.std_code.c_str(), uni_printable(rule.rule_name).c_str());
        info.items.push_back({rule.std_code, rule.rule_name});
    }
    return OPRT_OK;
}
