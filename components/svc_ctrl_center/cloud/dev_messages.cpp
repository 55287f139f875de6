/*
 * Opens a message from the cloud, finds its receiver by protocol number and hands the content on
 * to the traffic functions. __mqc_dev_recv_cb looks up the key by the id in the topic, decodes and
 * parses the payload, and owns the JSON tree while dispatch runs. The receivers that take a device
 * id from the content first check that the topic may speak for it. Numbers without a receiver go
 * out as events, unless they came on a mesh topic. Broadcasts from other panels skip the decoding
 * and join at rori_ctrl_recv_cmd.
 */
#include "svc_ctrl_center/cloud/dev_messages.h"

#include <algorithm>

#include "panel_services/broadcast_proxy.h"
#include "runtime/json_find.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/cloud/fetch.h"
#include "svc_ctrl_center/cloud/mesh.h"
#include "svc_ctrl_center/cloud/topics.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/needs.h"
#include "svc_ctrl_center/traffic/dev_update.h"
#include "svc_ctrl_center/traffic/online.h"
#include "svc_ctrl_center/traffic/receive.h"
#include "svc_rori_cloud/cloud_envelope.h"

namespace {

// A view passed down from __mqc_dev_recv_cb. `root` is borrowed from there, and `data` points into
// the same tree.
struct DEV_MESSAGE_S {
    std::string id;  // whose topic it came on
    bool is_mesh;
    cJSON* root;
    const cJSON* data;  // an object, or null
};

// Which devices a mesh has, only the cloud knows.
bool speaks_for(const DEV_MESSAGE_S& message, const std::string& dev_id) {
    if (message.is_mesh || dev_id == message.id) return true;
    // A device behind another is accepted if its `communicate` is the topic's id. If the mirror
    // lacks the device, its id goes to ctrl_fetch_missed, but this message is refused all the
    // same.
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(dev_id);
    if (dev && dev->communicate == message.id) return true;
    if (!dev) ctrl_fetch_missed(dev_id);
    PR_WARN("id :%s do not support recv dev:%s", message.id.c_str(), uni_printable(dev_id).c_str());
    return false;
}

// Moves the content out of the tree so that the next function can own it without a copy.
// `message.data` then belongs to the returned pointer and dangles once that is freed, so detach
// only after the last read of it.
JSON_PTR detach_data(const DEV_MESSAGE_S& message) {
    return JSON_PTR(cJSON_DetachItemFromObject(message.root, "data"));
}

int mqc_recv_dev_update(const DEV_MESSAGE_S& message) {
    // "devId" wins; "gid" counts only when that is empty, and is turned into the id under which a
    // group is kept.
    std::string dev_id = json_string(message.data, "devId");
    if (dev_id.empty()) dev_id = ctrl_group_id(cJSON_GetObjectItem(message.data, "gid"));
    if (dev_id.empty()) {
        PR_ERR("no devId and gid");
        return OPRT_INVALID_PARM;
    }
    if (!speaks_for(message, dev_id)) return OPRT_INVALID_PARM;
    rori_ctrl_publish(TY_EVENT_CC_MQ_NOTIFY, &dev_id);
    // Must come before the detach, since `online` points into the content. If the member is
    // missing or no boolean, the online state isn't touched.
    if (const cJSON* online = cJSON_GetObjectItem(message.data, "online"); cJSON_IsBool(online))
        LOG_CALL(rori_ctrl_recv_dev_lan_online({CTRL_CHANNEL_CLOUD, dev_id,
                                                cJSON_IsTrue(online) ? CTRL_ONLINE : CTRL_OFFLINE,
                                                CTRL_ONLINE_MQ_DEV_UPDATE}));
    return rori_ctrl_recv_dev_update(dev_id, detach_data(message));
}

// The panel has told itself of its own sub-devices already. An IR air conditioner's state
// may also come from a phone.
bool is_known_locally(const DEV_MESSAGE_S& message) {
    // Only topics of a local gateway can be skipped. There a message without content is skipped,
    // one with "mbid" or without "cid" goes on, and one with "cid" is skipped unless it names an
    // IR air conditioner.
    if (!rori_ctrl_is_local_gw(message.id)) return false;
    if (!message.data) return true;
    if (json_find_text(message.data, "mbid")) return false;
    const char* cid = json_find_text(message.data, "cid");
    if (!cid) PR_DEBUG("invalid cid");
    return cid && !rori_ctrl_ir_is_air_dev(message.id, cid);
}

int recv_dps(const DEV_MESSAGE_S& message) {
    // The notice goes out before the local check, so subscribers also hear of messages that are
    // then dropped.
    std::string dev_id;
    if (_rori_ctrl_get_recv_cmd_dev_id(message.id, message.data, dev_id) == OPRT_OK)
        rori_ctrl_publish(TY_EVENT_CC_MQ_NOTIFY, &dev_id);
    if (is_known_locally(message)) {
        PR_DEBUG("local dev mqtt dp not need process");
        return OPRT_OK;
    }
    // The content leaves the tree here, but the root stays alive in the caller, so its time can
    // still be read.
    return rori_ctrl_recv_cmd({.type = CTRL_CHANNEL_CLOUD,
                               .id = message.id,
                               .cmd_js = detach_data(message),
                               .time = ctrl_time(message.root)});
}

int recv_sub_dev_online(const DEV_MESSAGE_S& message) {
    // A missing "devId" is accepted, as the topic already names the gateway; a different one is
    // refused.
    if (const char* dev_id = json_find_text(message.data, "devId");
        dev_id && dev_id != message.id) {
        PR_ERR("id :%s do not support recv sub dev:%s online", message.id.c_str(),
               uni_printable(dev_id).c_str());
        return OPRT_INVALID_PARM;
    }
    TY_CTRL_MUL_ONLINE_CMD_S cmd = {CTRL_CHANNEL_CLOUD, CTRL_ONLINE_MQ_SUB_DEV};
    // Gathers both lists into one command: "online" ["a"] and "offline" ["b"] make node a online
    // and node b offline, both behind the topic's device.
    for (const auto& [list, code] : {std::pair{"online", CTRL_ONLINE}, {"offline", CTRL_OFFLINE}})
        for (const std::string& node_id : json_strings(json_find_array(message.data, list)))
            cmd.add_node(message.id, node_id, code);
    return rori_ctrl_recv_dev_mul_online(std::move(cmd));
}

// At once, since the next message may be of the new version.
int mqc_recv_dev_version_update(const DEV_MESSAGE_S& message) {
    const char* dev_id = json_find_text(message.data, "devId");
    const std::optional<int32_t> type = ctrl_integer(cJSON_GetObjectItem(message.data, "type"));
    if (!dev_id || !*dev_id)
        PR_ERR(dev_id ? "devId value error" : "devId type error");
    else if (!type)
        PR_ERR("type type error");
    else if (*type != 0)
        PR_DEBUG("type :%d not support", *type);
    else if (speaks_for(message, dev_id))
        return _gw_cc_update_dev_version(dev_id, json_string(message.data, "pv"),
                                         json_string(message.data, "cad"));
    return OPRT_INVALID_PARM;
}

// One row for each number handled here; `on_mesh` tells whether a mesh topic may carry it. A new
// number needs only a row, but from then on it is no longer published as an event.
constexpr struct PROTOCOL_S {
    int number;
    int (*receive)(const DEV_MESSAGE_S& message);
    bool on_mesh;
} PROTOCOLS[] = {
    {1, mqc_recv_dev_update, true},          {4, recv_dps, false},
    {25, recv_sub_dev_online, false},        {34, mqc_recv_dev_update, true},
    {44, mqc_recv_dev_version_update, true}, {47, recv_dps, false},
    {50, mqc_recv_dev_update, true},         {53, mqc_recv_dev_update, false},
};

void dispatch(const DEV_MESSAGE_S& message) {
    const std::optional<int32_t> number =
        ctrl_integer(cJSON_GetObjectItem(message.root, "protocol"));
    if (!number) {
        PR_ERR("protocol parse error");
        return;
    }
    const auto* row = std::ranges::find(PROTOCOLS, *number, &PROTOCOL_S::number);
    // Number 4 on a device's topic runs recv_dps, while on a mesh topic it is only logged. A
    // number without a row, say 99, becomes the event "mqtt-99" on a device's topic if it has
    // "data".
    if (row != std::end(PROTOCOLS) && (row->on_mesh || !message.is_mesh)) {
        if (const int ret = row->receive(message))
            PR_WARN("id:%s protocol:%d err:%d", message.id.c_str(), *number, ret);
    } else if (message.is_mesh) {
        PR_DEBUG("do not support protocol %d", *number);
    } else if (const cJSON* data = cJSON_GetObjectItem(message.root, "data")) {
        // The event borrows the content, and the tree is freed after dispatch, so a subscriber
        // that wants to keep it needs its own copy.
        const TY_CTRL_MQTT_EVENT_S event = {message.id, data};
        rori_ctrl_publish("mqtt-" + std::to_string(*number), &event);
    }
}

// The message belongs to the caller while the command owns its content, hence the deep copy. If
// there is no "data" object, cJSON_Duplicate gives null and the command has no content.
int on_air_broadcast(std::string_view gw_id, const cJSON* message) {
    if (gw_id.empty() || !message) return OPRT_INVALID_PARM;
    return rori_ctrl_recv_cmd(
        {.id = std::string(gw_id),
         .cmd_js = JSON_PTR(cJSON_Duplicate(json_find_object(message, "data"), true)),
         .time = ctrl_time(message)});
}

}  // namespace

void __mqc_dev_recv_cb(std::string_view topic, std::string_view payload) {
    const std::string id = ctrl_topic_id(topic);
    std::string key;
    std::string pv;
    // An id without a device key is tried as a mesh. If neither is known there is no key to decode
    // with, and the message is dropped.
    const bool is_mesh = rori_ctrl_get_key(id, key, pv) != OPRT_OK;
    if (is_mesh) {
        const std::optional<CTRL_MESH_S> mesh = __mesh_db_get(id);
        if (!mesh) {
            PR_ERR("topic: %s not find dev", uni_printable(topic).c_str());
            return;
        }
        key = mesh->local_key;
        pv = mesh->pv;
    }
    std::string text;
    if (const int ret = rori_parse_protocol_data(PROTOCOL_CMD_CLOUD, pv, payload, key, text)) {
        PR_ERR("topic:%s pv:%s rori_parse_protocol_data err:%d", uni_printable(topic).c_str(),
               uni_printable(pv).c_str(), ret);
        return;
    }
    const JSON_PTR root = ctrl_parse(text);
    if (!root) {
        PR_ERR("json parse error");
        return;
    }
    PR_DEBUG(is_mesh ? "recv mq mesh_id: %s result: %s" : "recv mq dev: %s result: %s", id.c_str(),
             json_shown(root.get()).c_str());
    dispatch({id, is_mesh, root.get(), json_find_object(root.get(), "data")});
}

int rori_ctrl_ir_air_bcst_init() {
    return rori_cc_bcst_reg_ir_air_ui_cb(on_air_broadcast);
}
