/*
 * Chooses the road by which a scene runs, and starts it. rori_scene_triggle takes the scene from
 * the store, reach_of counts which of its devices are online and within local reach, and status_of
 * turns the counts into the status for the caller. A LAN run is sent in the caller's thread. A
 * cloud run goes to a thread pool, where ask_cloud queues itself again after a failure. Either
 * road adds one to the scene's stored count of runs, the cloud's only once the request has
 * succeeded.
 */
#include "panel_scenes/scene_trigger.h"

#include "gw_cntl/gw_cntl.h"
#include "network_link/network_link.h"
#include "panel_scenes/scene_actions.h"
#include "panel_scenes/scene_store.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/mirror/views.h"
#include "svc_rori_cloud/cloud_api.h"

namespace {

constexpr int CLOUD_TRIES = 3;
constexpr uint32_t CLOUD_RETRY_S = 10;
constexpr int64_t CLOUD_TOO_LATE_MS = 30'000;  // who has tapped no longer expects it

// What the mirror knows of a scene's devices.
struct REACH_S {
    // Counts actions, not devices: a device with two actions counts twice, here and in `online`,
    // so the two stay comparable.
    int checked = 0;
    int online = 0;
    bool all_local = true;   // of those that are online
    bool lan_status = true;  // the panel can do all that the scene does
};

REACH_S reach_of(const RORI_SCENE_RULE_S& rule) {
    // Starts from what the rule says of itself, and can only go from true to false below.
    REACH_S reach = {.lan_status = rule.lan_status};
    for (int i = 0; const RORI_SCENE_ACTION_S& action : rule.actions) {
        const int index = i++;
        if (action.devid.empty()) continue;
        PR_DEBUG("action[%d].devid is %s.", index, action.devid.c_str());
        const std::string lan_id = scene_action_lan_id(action);
        if (lan_id.empty()) {
            PR_ERR("p_communicate_id is NULL");
            // The action isn't counted in `checked` either. If it is the scene's only one, nothing
            // is online and the status becomes RORI_SCENE_CLOUD_ONLY.
            reach.lan_status = false;
            continue;
        }
        ++reach.checked;
        const bool is_online = rori_ctrl_get_dev_online_stat(action.devid) == 1;
        PR_DEBUG("id:%s, is_online:%d.", action.devid.c_str(), is_online);
        if (!is_online) continue;
        ++reach.online;
        // One online device out of local reach settles it, so the rest aren't asked.
        if (!reach.all_local || rori_ctrl_center_is_dev_local_ctrl(lan_id) == 1) continue;
        PR_DEBUG("action[%d].lan_devid:%s local offline, but cloud online.", index, lan_id.c_str());
        reach.all_local = false;
    }
    return reach;
}

RORI_SCENE_STATUS_E status_of(const RORI_SCENE_RULE_S& rule, const REACH_S& reach) {
    // With 3 checked, 3 online is all and 2 is some. With none online, or no device at all, only
    // the cloud can help, and only if the scene has something that the panel can't do itself.
    if (reach.online > 0)
        return reach.online == reach.checked ? RORI_SCENE_ALL_ONLINE : RORI_SCENE_SOME_ONLINE;
    PR_DEBUG("scene type:%d, node_lan_status:%d", rule.scene_type, reach.lan_status);
    return reach.lan_status ? RORI_SCENE_CANNOT_RUN : RORI_SCENE_CLOUD_ONLY;
}

void __record_scene_frequency(const std::string& id) {
    PR_DEBUG("record scene triggle frequency.");
    // The scene is looked up again, as it may have gone since the tap. The node is a copy, so the
    // new count has to be put back.
    scene_jobs().change([&] {
        auto node = scene_store_find(id);
        if (!node) return;
        ++node->frequency;
        scene_store_put(*node);
        LOG_CALL(rori_scene_data_write(*node));
    });
}

int __lan_triggle(const RORI_SCENE_RULE_S& rule) {
    PR_DEBUG("lan scene id:%s name:%s trigger.", rule.info.id.c_str(),
             uni_printable(rule.info.name).c_str());
    (void)rori_scene_send_lan_cmd(rule, 0);  // it logs each failure, and the scene has run
    __record_scene_frequency(rule.info.id);
    return OPRT_OK;
}

// Not that of the syncs, behind which a tap would wait.
const GW_THRD_TEMP_HDL& cloud_runs() {
    static const auto* runs = [] {
        auto* hdl = new GW_THRD_TEMP_HDL;  // never destroyed, like all state
        LOG_CALL(gw_thread_pool_temp_get(*hdl));
        return hdl;
    }();
    return *runs;
}

void ask_cloud(const std::string& id, int64_t tapped_ms, int attempt) {
    // Checked before each try and measured from the tap. If the first request takes 12 s and the
    // second 9 s, the third try would come at 12 + 10 + 9 + 10 = 41 s, and is dropped.
    if (plat_now_ms() - tapped_ms > CLOUD_TOO_LATE_MS || !scene_store_find(id)) {
        PR_NOTICE("scene:%s is not run any more", id.c_str());
        return;
    }
    const int ret =
        iot_httpc_common_post_simple("rori.device.screen.linkage.trigger", "1.0",
                                     "{\"ruleId\":" + json_quoted(id) + "}", {}, nullptr);
    if (ret == OPRT_OK) {
        PR_DEBUG("report triggle finish.");
        __record_scene_frequency(id);
        return;
    }
    PR_ERR("scene action action failed.");
    // A refusal is final, as asking again would bring the same answer; other failures get up to
    // three tries in all.
    if (attempt == CLOUD_TRIES || ret == OPRT_API_REFUSED) return;
    const auto again = [=] { ask_cloud(id, tapped_ms, attempt + 1); };
    LOG_CALL(gw_thread_pool_temp_add_delay(cloud_runs(), again, CLOUD_RETRY_S));
}

int __cloud_triggle(const std::string& id) {
    // The time is taken when the run is queued, so a wait for a free thread counts towards the
    // limit too.
    return gw_thread_pool_temp_add(cloud_runs(),
                                   [id, now = plat_now_ms()] { ask_cloud(id, now, 1); });
}

}  // namespace

int rori_scene_triggle(std::string_view id, RORI_SCENE_STATUS_E& status) {
    // Set first, so that every return with an error leaves this status.
    status = RORI_SCENE_CANNOT_RUN;
    if (id.empty()) {
        PR_ERR("%s null", "id");
        return OPRT_INVALID_PARM;
    }
    if (get_gw_active_stat() != GW_STAT_ACTIVE) {
        PR_ERR("dev cur is not active.");
        return OPRT_COM_ERROR;
    }
    const auto node = scene_store_find(id);
    if (!node) {
        PR_ERR("scene id:%s not find scene.", uni_printable(id).c_str());
        return OPRT_COM_ERROR;
    }
    const RORI_SCENE_RULE_S& rule = *node->rule;
    PR_DEBUG("name:%s,id:%s, action_num:%d, lan_status:%d", uni_printable(rule.info.name).c_str(),
             node->id().c_str(), int(rule.actions.size()), rule.lan_status);

    const REACH_S reach = reach_of(rule);
    const RORI_SCENE_STATUS_E found = status_of(rule, reach);
    const bool record_lan_status = reach.online > 0 && reach.all_local;
    PR_DEBUG("scene dev status:%d, record_lan_status:%d.", found, record_lan_status);
    if (found == RORI_SCENE_CANNOT_RUN) {
        PR_ERR("all device is cloud offline.");
        return OPRT_COM_ERROR;
    }

    // Of 3 devices with 2 online, both in local reach, the scene runs over the LAN if the panel
    // can do all its actions; the offline one doesn't force the cloud. A scene with no device
    // online never takes the LAN.
    const bool by_lan = record_lan_status && reach.lan_status;
    // The LAN road needs no cloud connection, so the network state matters only for the other.
    if (const int net = get_gw_nw_stat(); !by_lan && net != NET_CLOUD) {
        PR_ERR("scene:%s gw_nw_stat:%d record_lan_status:%d", node->id().c_str(), net,
               record_lan_status);
        return OPRT_COM_ERROR;
    }
    const int ret = by_lan ? __lan_triggle(rule) : __cloud_triggle(node->id());
    if (ret == OPRT_OK) status = found;
    return ret;
}
