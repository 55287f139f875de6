/*
 * Shows infrared remotes as devices of the mirror and turns a DP that is set into the command text
 * for a blaster. When a library arrives, rori_ir_code_handle() marks the device and publishes the
 * news. The library's keys are listed as write-only DPs, and setting one goes through
 * rori_ctrl_ir_dp_composition(), which finds the keys, has the infrared center compile them and
 * wraps the outcome in JSON. Air conditioners branch off to ctrl_ir_air, where a DP leads to a key
 * for a whole state.
 */
#include "infrared/ctrl_ir.h"

#include <algorithm>
#include <utility>

#include "infrared/ctrl_ir_air.h"
#include "infrared/ir_compile.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/ctrl_events.h"

namespace {

constexpr std::string_view BEHIND_BLASTER = "-v-";  // in a node id, after the blaster's

int missing(const char* argument) {
    PR_ERR("%s is null!", argument);
    return OPRT_INVALID_PARM;
}

// Names the library key that is looked up when a library arrives, and for categories other than
// TY_CTRL_IR_AIR also the DP code of the shortcut.
const char* shortcut_key(std::string_view category) {
    if (category == TY_CTRL_IR_AIR) return "power_on";
    return category == "ir_slr" ? "shutter" : "power";
}

int __event_ir_diy_change(void* data) {
    if (!data) return missing("data_js");
    const cJSON* body = cJSON_GetObjectItem(static_cast<const cJSON*>(data), "body");
    if (!body) return missing("body");
    const std::string id = json_string(body, "id");
    return id.empty() ? missing("id->valuestring") : rori_ir_center_lib_download(id);
}

// An air conditioner's key depends on its present state as well as on the DP; for other remotes
// the DP code is itself the key's name.
int __get_ir_key_by_std_code(const RORI_DEV_DATA_S& dev, const TY_CTRL_STD_DP_S& dp,
                             std::vector<std::string>& keys) {
    if (dev.is_ir_air()) return rori_ctrl_ir_air_get_keys(dev.dev_if.id, dp, keys);
    keys = {dp.std_code};
    return OPRT_OK;
}

}  // namespace

RORI_DEV_PTR ctrl_ir_find_dev(std::string_view id) {
    RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    if (!dev) PR_ERR("id:%s rori_ctrl_get_dev_unlock err", uni_printable(id).c_str());
    return dev;
}

TY_CTRL_CENTER_DEV_S ctrl_ir_view_of(const RORI_DEV_DATA_S& dev) {
    return {dev.dev_if.id, dev.pid, dev.name, dev.ir_ctrl.category, dev.online};
}

int rori_ctrl_ir_init(std::string_view db_path) {
    const STEP_S steps[] = {
        {"call rori_ir_center_service_init(db_path) return ",
         [&] { return rori_ir_center_service_init(db_path); }},
        {"call rori_ir_center_service_register(\"ir_code\", rori_ir_code_handle) return ",
         [] { return rori_ir_center_service_register("ir_code", rori_ir_code_handle); }},
        {"call rori_ctrl_ir_air_init() return ", rori_ctrl_ir_air_init},
        {"call ty_subscribe_event(cc_ir_diy_update) return ",
         [] {
             return rori_base_event_subscribe(TY_EVENT_CC_IR_DIY_UPDATE, "cc_ir",
                                              __event_ir_diy_change);
         }},
    };
    return run_steps(steps);
}

int rori_ir_code_handle(std::string_view dev_id) {
    const IR_LIBRARY_PTR library = ir_library_get(dev_id);
    if (!library) return OPRT_NOT_FOUND;
    TY_CTRL_DPS_CHANGE_S ir_get_info = {std::string(dev_id)};
    const int ret = rori_ctrl_dev_update(dev_id, [&](RORI_DEV_DATA_S& dev) {
        TY_CTRL_IR_S& ir = dev.ir_ctrl;
        ir.ir_got_code = true;
        // std::exchange() hands back the old category, so a change is told only if it wasn't
        // IR_SINGLE_AIR before. This must come before the lookup below, because shortcut_key()
        // goes by the category.
        if (library->base.singleAir)
            ir_get_info.is_category_changed =
                std::exchange(ir.category, IR_SINGLE_AIR) != IR_SINGLE_AIR;
        ir_get_info.is_has_shortcut = ir.has_shortcut = library->find(shortcut_key(ir.category));
    });
    // A missing library has given OPRT_NOT_FOUND above, so a missing device gets another code to
    // stay distinct.
    if (ret == OPRT_NOT_FOUND) {
        PR_ERR("devId:%s not exist", ir_get_info.dev_id.c_str());
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("dev_id:%s get ir_code", ir_get_info.dev_id.c_str());
    rori_ctrl_publish(TY_EVENT_CC_IR_CODE_GET, &ir_get_info);
    return ret;
}

// For anything but an air conditioner "on" is ignored: the same key goes out either way, for
// instance "shutter" for "ir_slr".
int rori_ctrl_get_ir_shurtcut_std_data(std::string_view category, bool on, TY_CTRL_STD_DP_S& dp) {
    if (category.empty()) return missing("category");
    if (category == TY_CTRL_IR_AIR)
        dp = {"switch", PROP_BOOL, on};
    else
        dp = {shortcut_key(category), TY_CTRL_PROP_NO_VALUE, {}};
    return OPRT_OK;
}

std::optional<TY_CTRL_CENTER_DEV_S> rori_ctrl_ir_get_dev(std::string_view id,
                                                         const TY_CTRL_IR_S& ir_ctrl) {
    return ir_ctrl.category == TY_CTRL_IR_AIR ? rori_ctrl_ir_air_get_dev(id)
                                              : rori_ctrl_ir_get_key_dev(id);
}

std::optional<TY_CTRL_CENTER_DEV_S> rori_ctrl_ir_get_key_dev(std::string_view id) {
    std::vector<RORI_DP_NAME_S> keys;
    if (rori_ctrl_ir_get_dp_name_list(id, keys) != OPRT_OK) return {};
    const RORI_DEV_PTR dev = ctrl_ir_find_dev(id);
    if (!dev) return {};
    TY_CTRL_CENTER_DEV_S view = ctrl_ir_view_of(*dev);
    for (const auto& [code, name] : keys)
        view.dps.push_back({.std_code = code,
                            .prop_tp = TY_CTRL_PROP_NO_VALUE,
                            .mode = TY_CTRL_MODE_WO,
                            .name = name});
    return view;
}

int rori_ctrl_ir_get_dp_name_list(std::string_view id, std::vector<RORI_DP_NAME_S>& names) {
    if (id.empty()) return missing("id");
    std::vector<TY_IR_KEY_INFO_S> keys;
    if (const int ret = rori_ir_center_get_lib_key_info(id, keys)) {
        PR_ERR("id:%s rori_ir_center_get_lib_key_info err", uni_printable(id).c_str());
        return ret;
    }
    // Cleared only now, so that a failed lookup leaves the caller's list as it was.
    names.clear();
    for (const TY_IR_KEY_INFO_S& key : keys) names.push_back({key.name, key.display_name});
    return OPRT_OK;
}

int rori_ctrl_ir_air_std_dp_num(std::span<const TY_IR_KEY_INFO_S> key_info) {
    const auto states = std::ranges::count_if(key_info, [](const TY_IR_KEY_INFO_S& key) {
        return air_key_parse(key.name) && key.name[3] != 'W';
    });
    // With 12 keys of which 9 count as states this gives 12 - 9 + 3 = 6; without states each key
    // counts as one. State keys with a 'W' in fourth place are counted singly.
    return int(std::ssize(key_info) - states) + (states > 0 ? 3 : 0);
}

int rori_ctrl_ir_dp_composition(std::string_view id, std::string_view communicate,
                                std::string_view node_id, std::span<const TY_CTRL_STD_DP_S> dps,
                                std::string& data, std::vector<std::string>& ir_keys) {
    if (dps.empty() || communicate.empty()) return missing(dps.empty() ? "dp_data" : "communicate");
    // One call takes one DP. With more, dev stays null without a lookup, and the call fails below.
    if (dps.size() != 1) PR_ERR("cnt err");
    const RORI_DEV_PTR dev = dps.size() == 1 ? ctrl_ir_find_dev(id) : nullptr;
    if (!dev) return OPRT_COM_ERROR;
    std::vector<std::string> keys;
    if (const int ret = __get_ir_key_by_std_code(*dev, dps[0], keys)) {
        PR_ERR("id:%s, std_code:%s, __get_ir_key_by_std_code err", dev->dev_if.id.c_str(),
               uni_printable(dps[0].std_code).c_str());
        return ret;
    }

    // The node id "b1-v-7" gives the parent "b1", and the text then starts with {"cid":"b1".
    // Without the mark the parent is empty, and the text names communicate as "devId" instead.
    const size_t mark = node_id.find(BEHIND_BLASTER);
    const std::string_view parent = mark == node_id.npos ? "" : node_id.substr(0, mark);
    // A remote of category IR_SINGLE_AIR is compiled as an air conditioner too, even where
    // is_ir_air() is false for it.
    const bool is_air = dev->is_ir_air() || dev->ir_ctrl.category == IR_SINGLE_AIR;
    JSON_PTR compiled;
    if (const int ret = rori_ir_center_compile_code_dp(id, parent, keys, is_air, compiled)) {
        PR_ERR("call %s return %d", "rori_ir_center_compile_code_dp", ret);
        return OPRT_COM_ERROR;
    }
    data = (parent.empty() ? R"({"devId":)" + json_quoted(communicate)
                           : R"({"cid":)" + json_quoted(parent)) +
           R"(,"dps":)" + json_text(compiled) + '}';
    // Handed over last: the error returns above leave data and ir_keys untouched.
    ir_keys = std::move(keys);
    return OPRT_OK;
}
