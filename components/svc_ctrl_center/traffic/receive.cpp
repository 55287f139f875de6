#include "svc_ctrl_center/traffic/receive.h"

#include <algorithm>
#include <optional>

#include "runtime/json_find.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_value.h"
#include "svc_ctrl_center/cloud/fetch.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/mirror/schemas.h"
#include "svc_ctrl_center/mirror/std_value.h"
#include "svc_ctrl_center/needs.h"
#include "svc_ctrl_center/traffic/resend.h"

namespace {

constexpr uint8_t ACTION_ANSWER = 1;
constexpr uint8_t IR_AIR_POWER_DP = 101;
constexpr std::string_view SCENE_SWITCH = "cjkg";

// One report on its way from the device's terms to the events.
struct REPORT_S {
    RORI_CTRL_PROD_PTR prod;
    TY_CTRL_SCHEMA_PTR schema;
    RORI_DEV_DATA_S dev;  // with the whole report in it
    bool is_known = false;
    std::vector<uint8_t> taken;  // the DPs that have got a value

    std::vector<TY_CTRL_STD_DP_S> std_dps;
    std::vector<TY_CTRL_STD_RAW_DP_S> raw_dps;
    std::vector<TY_CTRL_CUSTOM_DP_S> custom_dps;
    std::optional<bool> shortcut;
};

// --- into the record; under the mirror's lock

bool is_known_value(const cJSON* item, const RORI_DEV_DATA_S& dev) {
    const TY_CTRL_DEV_DP_S* dp = dev.find_dp(dp_id_parse(item->string));
    return dp && dp->valid && rori_ctrl_dp_value_equal(dp->type, dp->value, item);
}

bool has_only_known_values(const cJSON* dps, const TY_CTRL_SCHEMA_S& schema,
                           const RORI_DEV_DATA_S& dev) {
    for (const cJSON* item = dps->child; item; item = item->next) {
        const TY_CTRL_SCHEMA_DP_S* described = schema.find_dp(dp_id_parse(item->string));
        if (!described || described->trigger || !is_known_value(item, dev)) return false;
    }
    return dps->child != nullptr;
}

// An answer repeats the whole state, and nothing has happened just now: what is known stays
// untold, and so does a button's last press.
JSON_PTR take_out_old_news(cJSON* dps, const REPORT_S& report, const RORI_DEV_DATA_S& dev) {
    JSON_PTR old(cJSON_CreateObject());
    cJSON* next = nullptr;
    for (cJSON* item = dps->child; item; item = next) {
        next = item->next;
        const TY_CTRL_SCHEMA_DP_S* described = report.schema->find_dp(dp_id_parse(item->string));
        const bool is_press =
            described && described->trigger && report.prod->category == SCENE_SWITCH;
        if (is_press || is_known_value(item, dev))
            cJSON_AddItemToArray(old.get(), cJSON_DetachItemViaPointer(dps, item));
    }
    return old;
}

void store_values(const cJSON* dps, bool is_ahead, RORI_DEV_DATA_S& dev,
                  std::vector<uint8_t>& taken) {
    for (const cJSON* item = dps->child; item; item = item->next) {
        TY_CTRL_DEV_DP_S* dp = dev.find_dp(dp_id_parse(item->string));
        if (!dp || dp->type > PROP_BITMAP || rori_ctrl_dp_value_set(dp->type, dp->value, item))
            continue;
        dp->valid = true;
        dp->value_at = is_ahead ? TY_CTRL_AHEAD : ctrl_frame_count();
        if (!std::ranges::count(taken, dp->dp_id)) taken.push_back(dp->dp_id);
    }
}

// --- into the events

void note_switch(REPORT_S& report, uint8_t dp_id, const TY_CTRL_DP_VALUE& value) {
    if (!std::holds_alternative<bool>(value) || !std::ranges::count(report.prod->switch_dp, dp_id))
        return;
    report.shortcut = std::get<bool>(value) ||
                      __get_dev_switch_stat(*report.prod, report.dev, dp_id).value_or(false);
}

void add_standard(REPORT_S& report, const RORI_CTRL_STD_DP_CFG_S& entry,
                  const TY_CTRL_DEV_DP_S& dp) {
    if (entry.prop_tp == TY_CTRL_PROP_OTHER || entry.prop_tp == PROP_BITMAP) {
        PR_DEBUG("dp_id: %d, prop type [%d] can't deal", dp.dp_id, entry.prop_tp);
        return;
    }
    TY_CTRL_DP_VALUE value;
    if (const int ret = ctrl_std_value(*report.prod, entry, report.dev, dp, value)) {
        PR_ERR("dev:%s, pid:%s, dp_id:%d, dp_tp:%d, prop_tp:%d, strategy convert error: %d",
               report.dev.dev_if.id.c_str(), report.dev.pid.c_str(), dp.dp_id, entry.dp_tp,
               entry.prop_tp, ret);
        return;
    }
    const auto* text = std::get_if<std::string>(&value);
    if (entry.prop_tp == PROP_ENUM && text && rori_ctrl_enum_index(entry.prop.pp_enum, *text) < 0)
        PR_WARN("code: %s enum: %s not find", uni_printable(entry.std_code).c_str(),
                uni_printable(*text).c_str());
    note_switch(report, dp.dp_id, value);
    report.std_dps.push_back({entry.std_code, entry.prop_tp, std::move(value)});
}

void add_custom(REPORT_S& report, const TY_CTRL_DEV_DP_S& dp, bool has_entry) {
    const TY_CTRL_SCHEMA_DP_S* described = report.schema->find_dp(dp.dp_id);
    if (!described || !described->b_custom) return;
    const auto* text = std::get_if<std::string>(&dp.value);
    if (dp.type == PROP_ENUM && text && rori_ctrl_enum_index(described->prop.pp_enum, *text) < 0)
        PR_WARN("dp id: %d enum: %s not find", dp.dp_id, uni_printable(*text).c_str());
    report.custom_dps.push_back({dp.dp_id, dp.type, dp.value});

    if (!report.dev.ir_ctrl.is_ir && !has_entry) note_switch(report, dp.dp_id, dp.value);
    if (report.dev.is_ir_air() && dp.dp_id == IR_AIR_POWER_DP && dp.type == PROP_BOOL)
        report.shortcut = std::get<bool>(dp.value);
}

void convert(const cJSON* dps, REPORT_S& report) {
    for (const uint8_t id : report.taken) {
        const TY_CTRL_DEV_DP_S& dp = *report.dev.find_dp(id);
        const std::vector<size_t> indexes = rori_ctrl_get_std_idxs_by_dp_id(id, *report.prod);
        for (const size_t i : indexes) add_standard(report, report.prod->entries[i], dp);
        add_custom(report, dp, !indexes.empty());
    }
    for (const cJSON* item = dps->child; item; item = item->next) {
        const uint8_t id = dp_id_parse(item->string);
        const TY_CTRL_SCHEMA_DP_S* described = report.schema->find_dp(id);
        const auto entry =
            std::ranges::find(report.prod->entries, id, &RORI_CTRL_STD_DP_CFG_S::dp_id);
        if (described && entry != report.prod->entries.end() && entry->type == T_RAW &&
            cJSON_IsString(item))
            report.raw_dps.push_back({entry->std_code, item->valuestring});
        else if (!described || (described->prop_tp != TY_CTRL_PROP_OTHER &&
                                !std::ranges::count(report.taken, id)))
            PR_WARN("DP ID %d Invalid", id);
    }
}

void publish_standard(const TY_FRAME_RECV_CMD_S& cmd, const std::string& dev_id,
                      std::vector<TY_CTRL_STD_DP_S> dps) {
    if (dps.empty()) return;
    PR_DEBUG("dev:%s std dp recv event, cnt: %zu, time:%u, action:%u", dev_id.c_str(), dps.size(),
             cmd.time, cmd.action);
    const TY_CTRL_DP_EVENT_S event = {dev_id, std::move(dps), cmd.time, cmd.action};
    rori_ctrl_publish(TY_EVENT_CC_DP, &event);
}

// An IR air conditioner's standard DPs are made of its custom ones.
void publish_custom(const TY_FRAME_RECV_CMD_S& cmd, REPORT_S& report) {
    if (report.custom_dps.empty()) return;
    if (report.dev.is_ir_air()) {
        std::vector<TY_CTRL_STD_DP_S> dps;
        LOG_CALL(rori_ctrl_get_std_dps_form_custom(report.custom_dps, dps));
        publish_standard(cmd, report.dev.dev_if.id, std::move(dps));
        return;
    }
    const TY_CTRL_CST_DP_EVENT_S event = {report.dev.dev_if.id, std::move(report.custom_dps)};
    rori_ctrl_publish(TY_EVENT_CC_CST_DP, &event);
}

void publish(const TY_FRAME_RECV_CMD_S& cmd, REPORT_S& report) {
    const std::string& id = report.dev.dev_if.id;
    if (report.is_known)
        PR_DEBUG("communicate_id:%s, tp:%d has triggered", cmd.id.c_str(), cmd.type);
    else
        publish_standard(cmd, id, std::move(report.std_dps));
    if (report.shortcut && !report.is_known) {
        const TY_CTRL_SHORTCUT_EVENT_S event = {id, *report.shortcut};
        rori_ctrl_publish(TY_EVENT_DEV_SHORTCUT_REPORT, &event);
    }
    if (!report.raw_dps.empty()) {
        const TY_CTRL_RAW_DP_EVENT_S event = {id, std::move(report.raw_dps), cmd.time};
        rori_ctrl_publish(TY_EVENT_CC_RAW_DP, &event);
    }
    if (!report.is_known) publish_custom(cmd, report);
}

int __frame_handle_recv_dp(const TY_FRAME_RECV_CMD_S& cmd, const std::string& dev_id) {
    const RORI_DEV_PTR found = rori_ctrl_get_dev_unlock(dev_id);
    REPORT_S report;
    if (found)
        report = {rori_ctrl_get_prod_unlock(found->pid), rori_ctrl_get_schema_unlock(found->pid)};
    if (!report.prod || !report.schema) {
        PR_ERR("%s is null", !found ? "p_dev_data" : !report.prod ? "p_prod" : "p_schema");
        return OPRT_COM_ERROR;
    }
    cJSON* dps = cJSON_GetObjectItem(cmd.cmd_js.get(), "dps");
    const auto store = [&](RORI_DEV_DATA_S& dev) {
        if (cmd.action == ACTION_ANSWER) {
            std::vector<uint8_t> untold;
            store_values(take_out_old_news(dps, report, dev).get(), false, dev, untold);
        }
        report.is_known =
            cmd.type == CTRL_CHANNEL_LAN && has_only_known_values(dps, *report.schema, dev);
        store_values(dps, cmd.is_ahead, dev, report.taken);
        report.dev = dev;
    };
    if (const int ret = rori_ctrl_dev_update(dev_id, store, false)) return ret;
    convert(dps, report);
    publish(cmd, report);
    return OPRT_OK;
}

void __frame_recv_cmd_cb(const TY_FRAME_RECV_CMD_S& cmd) {
    PR_DEBUG("recv mq id:%s, type:%d, data:%s", uni_printable(cmd.id).c_str(), cmd.type,
             json_shown(cmd.cmd_js.get()).c_str());
    // Before the events: it must not confirm a command that a subscriber sends in answer.
    rori_ctrl_resend_del(cmd.id, cmd.cmd_js.get(), cmd.action == ACTION_ANSWER);
    std::string dev_id;
    const int ret = _rori_ctrl_get_recv_cmd_dev_id(cmd.id, cmd.cmd_js.get(), dev_id);
    if (ret == OPRT_COM_ERROR) ctrl_fetch_missed(cmd.id, ctrl_cid(cmd.cmd_js.get(), cmd.id));
    if (ret != OPRT_OK) return;
    // A gateway answers from its memory, so also for a device that is unplugged.
    if (cmd.action != ACTION_ANSWER || dev_id == cmd.id)
        __dev_online_process({cmd.type, dev_id, CTRL_ONLINE, CTRL_ONLINE_REPORT});
    LOG_CALL(__frame_handle_recv_dp(cmd, dev_id));
}

}  // namespace

int rori_ctrl_recv_cmd(TY_FRAME_RECV_CMD_S cmd) {
    if (!json_find_object(cmd.cmd_js.get(), "dps")) {
        PR_ERR(cmd.cmd_js ? "id:%s type:%d dps value not in data" : "id:%s type:%d cmd_js is null",
               uni_printable(cmd.id).c_str(), cmd.type);
        return OPRT_INVALID_PARM;
    }
    const auto queued = std::make_shared<const TY_FRAME_RECV_CMD_S>(std::move(cmd));
    return ctrl_frame_post([queued] { __frame_recv_cmd_cb(*queued); }) ? OPRT_INVALID_PARM
                                                                       : OPRT_OK;
}

int _rori_ctrl_get_recv_cmd_dev_id(std::string_view communicate_id, const cJSON* cmd_js,
                                   std::string& dev_id) {
    if (const char* mbid = json_find_text(cmd_js, "mbid")) {
        PR_DEBUG("do not support gourp, communicate_id:%s, mbid:%s",
                 uni_printable(communicate_id).c_str(), uni_printable(mbid).c_str());
        return OPRT_INVALID_PARM;
    }
    const std::string cid = ctrl_cid(cmd_js, communicate_id);
    if (!cid.empty()) return rori_ctrl_get_dev_id_by_node_id(communicate_id, cid, dev_id);
    dev_id = communicate_id;
    return OPRT_OK;
}
