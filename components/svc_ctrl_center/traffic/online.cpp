#include "svc_ctrl_center/traffic/online.h"

#include <algorithm>
#include <optional>

#include "runtime/log_call.h"
#include "subdev/subdev_api.h"
#include "svc_ctrl_center/cloud/fetch.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

using CODE = TY_CTRL_ONLINE_CODE_E;
using CMD = TY_CTRL_MUL_ONLINE_CMD_S;

// --- the codes: two bits of `online_st` for each channel

constexpr uint32_t CODE_MASK = 3;

int shift_of(TY_CTRL_CHANNEL_E channel) {
    return channel == CTRL_CHANNEL_CLOUD ? 0 : channel == CTRL_CHANNEL_LAN ? 2 : 4;
}

CODE code_of(uint32_t online_st, TY_CTRL_CHANNEL_E channel) {
    return CODE(online_st >> shift_of(channel) & CODE_MASK);
}

uint32_t __online_st_update(uint32_t online_st, CODE code, TY_CTRL_CHANNEL_E channel) {
    if (code == CTRL_ONLINE_ASSUMED && code_of(online_st, channel) == CTRL_ONLINE) return online_st;
    const int shift = shift_of(channel);
    return (online_st & ~(CODE_MASK << shift)) | (code & CODE_MASK) << shift;
}

bool __online_st_to_online(uint32_t online_st, bool is_mq_conn, bool is_local_dev) {
    const CODE local = code_of(online_st, CTRL_CHANNEL_LOCAL);
    const CODE cloud = code_of(online_st, CTRL_CHANNEL_CLOUD);
    const CODE lan = code_of(online_st, CTRL_CHANNEL_LAN);
    const auto is_certain = [](CODE code) { return code == CTRL_ONLINE || code == CTRL_OFFLINE; };
    if (is_local_dev && is_certain(local)) return local == CTRL_ONLINE;
    if (is_mq_conn && is_certain(cloud)) return cloud == CTRL_ONLINE;
    for (const CODE code : {CTRL_ONLINE, CTRL_OFFLINE, CTRL_ONLINE_ASSUMED})
        if (local == code || cloud == code || lan == code) return code != CTRL_OFFLINE;
    return false;
}

// --- one device

struct CHANGE_S {
    RORI_DEV_PTR dev;  // as it was found
    CODE code;
    uint32_t old_st = 0;
    uint32_t new_st = 0;
    bool old_online = false;
    bool new_online = false;
};

// What the panel's own registry says of a device behind it.
std::optional<CODE> __local_dev_online_check(const RORI_DEV_DATA_S& dev) {
    bool online = false;
    if (dev.dev_if.node_id.empty() || rori_iot_get_dev_online_status(dev.dev_if.node_id, online))
        return {};  // the panel itself, or an IR device
    return online ? CTRL_ONLINE : CTRL_OFFLINE;
}

std::optional<CHANGE_S> apply(const CMD& cmd, const RORI_DEV_PTR& found, CODE code) {
    if (!found || found->type == TY_CTRL_DEV_TYPE_GROUP) return {};
    const bool by_cloud = cmd.type == CTRL_CHANNEL_CLOUD;
    const bool is_fetched = by_cloud && cmd.src == CTRL_ONLINE_ATOP_GET_DEV;
    if (is_fetched && found->cloud_code_at > cmd.asked_at) return {};
    // A lost session is no news of the device, and must not keep out the next session's sync.
    const bool is_message = by_cloud && !is_fetched && cmd.src != CTRL_ONLINE_MQ_DISCONNECT;
    const bool is_mq_conn = get_mqc_conn_stat();
    const bool is_local = rori_ctrl_is_local_gw(found->communicate);
    const std::optional<CODE> checked = is_local ? __local_dev_online_check(*found) : std::nullopt;

    CHANGE_S change = {found, code};
    const auto set_code = [&](RORI_DEV_DATA_S& dev) {
        change.old_st = dev.online_st;
        change.old_online = dev.online;
        dev.online_st = __online_st_update(dev.online_st, code, cmd.type);
        if (checked)
            dev.online_st = __online_st_update(dev.online_st, *checked, CTRL_CHANNEL_LOCAL);
        if (is_message) dev.cloud_code_at = ctrl_frame_count();
        change.new_st = dev.online_st;
        change.new_online = dev.online = __online_st_to_online(dev.online_st, is_mq_conn, is_local);
    };
    if (rori_ctrl_dev_update(found->dev_if.id, set_code, false) != OPRT_OK) return {};
    if (change.old_st != change.new_st || change.old_online != change.new_online)
        PR_DEBUG(
            "recv id: %s tp:%d src:%d is_mq_conn:%d is_local_dev:%d online stat: %d, "
            "old_st:%#x, new_st:%#x, old_online:%d, new_online:%d",
            found->dev_if.id.c_str(), cmd.type, cmd.src, is_mq_conn, is_local, code, change.old_st,
            change.new_st, change.old_online, change.new_online);
    return change;
}

// --- what follows

void publish(const CHANGE_S& change) {
    const TY_CTRL_ONLINE_EVENT_S event = {change.dev->dev_if.id, change.new_online};
    PR_DEBUG("publish id:%s online:%d", event.dev_id.c_str(), event.online);
    rori_ctrl_publish(TY_EVENT_DEV_ONLINE_UPDATE, &event);
}

void take_sub_devs_along(const CMD& cmd, const CHANGE_S& gateway) {
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs_behind(gateway.dev->dev_if.id)) {
        if (!dev->is_sub) continue;
        if (const std::optional<CHANGE_S> change = apply(cmd, dev, gateway.code)) publish(*change);
    }
}

// The devices behind a gateway went offline with it, and only the cloud knows which are back.
void refetch(const CMD& cmd, const CHANGE_S& change) {
    const std::string& id = change.dev->dev_if.id;
    const bool is_told_online = cmd.src == CTRL_ONLINE_MQ_DEV_UPDATE && change.new_online &&
                                !change.old_online && get_mqc_conn_stat();
    const bool is_back = cmd.src != CTRL_ONLINE_ATOP_GET_DEV &&
                         code_of(change.old_st, CTRL_CHANNEL_CLOUD) == CTRL_OFFLINE &&
                         code_of(change.new_st, CTRL_CHANNEL_CLOUD) == CTRL_ONLINE;
    const auto fetch_dev = [id] {
        ctrl_sync_after("rori_ctrl_http_get_dev(id)", rori_ctrl_http_get_dev(id));
    };
    const auto fetch_sub_devs = [id] {
        ctrl_sync_after("rori_ctrl_http_get_sub_dev(id)", rori_ctrl_http_get_sub_dev(id));
    };
    if (is_told_online) LOG_CALL(ctrl_job_post(fetch_dev));
    if ((is_told_online || is_back) && change.dev->communicate == id &&
        rori_ctrl_get_devs_behind(id).size() > 1)
        LOG_CALL(ctrl_job_post(fetch_sub_devs));
}

void __dev_online_change_process(const CMD& cmd, const CHANGE_S& change) {
    refetch(cmd, change);
    if (change.new_online == change.old_online) return;
    if (!change.new_online) take_sub_devs_along(cmd, change);
    publish(change);
}

void __mul_online_process(const CMD& cmd) {
    if (cmd.type != CTRL_CHANNEL_LAN && cmd.type != CTRL_CHANNEL_CLOUD &&
        cmd.type != CTRL_CHANNEL_LOCAL) {
        PR_ERR("unknown from:%d", cmd.type);
        return;
    }
    std::vector<CHANGE_S> changes;
    for (const auto& [id, code] : cmd.devs)
        if (std::optional<CHANGE_S> change = apply(cmd, rori_ctrl_get_dev_unlock(id), code))
            changes.push_back(std::move(*change));
    // Those behind a gateway first: going offline, it has the last word on them.
    std::ranges::stable_partition(changes,
                                  [](const CHANGE_S& change) { return change.dev->is_sub; });
    for (const CHANGE_S& change : changes) __dev_online_change_process(cmd, change);
}

}  // namespace

void TY_CTRL_MUL_ONLINE_CMD_S::add_node(std::string_view gw_id, std::string_view node_id,
                                        TY_CTRL_ONLINE_CODE_E online) {
    std::string id;
    if (rori_ctrl_get_dev_id_by_node_id(gw_id, node_id, id) == OPRT_OK)
        devs.push_back({id, online});
    else if (type == CTRL_CHANNEL_CLOUD)
        ctrl_fetch_missed(gw_id, node_id);
}

void __dev_online_process(const TY_CTRL_ONLINE_CMD_S& cmd) {
    __mul_online_process({cmd.type, cmd.src, {{cmd.id, cmd.online}}});
}

int rori_ctrl_recv_dev_lan_online(const TY_CTRL_ONLINE_CMD_S& cmd) {
    const int ret = ctrl_frame_post([cmd] { __dev_online_process(cmd); });
    if (ret != OPRT_OK) PR_ERR("id:%s post thread online process failed", cmd.id.c_str());
    return ret;
}

int rori_ctrl_recv_dev_mul_online(TY_CTRL_MUL_ONLINE_CMD_S cmd) {
    const size_t num = cmd.devs.size();
    if (num == 0) return OPRT_OK;
    PR_DEBUG("recv mul online cmd tp:%d, src:%d, num:%zu", cmd.type, cmd.src, num);
    const int ret = ctrl_frame_post([cmd = std::move(cmd)] { __mul_online_process(cmd); });
    if (ret != OPRT_OK) PR_ERR("online num:%zu post thread mul online process failed", num);
    return ret;
}

int rori_ctrl_post_all_dev_offline() {
    CMD cmd = {CTRL_CHANNEL_CLOUD, CTRL_ONLINE_MQ_DISCONNECT};
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs())
        cmd.devs.push_back({dev->dev_if.id, CTRL_ONLINE_UNKNOWN});
    return rori_ctrl_recv_dev_mul_online(std::move(cmd));
}
