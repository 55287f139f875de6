#include "gateway_replacement/lane.h"

#include "group_scene/group_scene_sto.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "runtime/log_call.h"
#include "runtime/tal_os.h"

Lane::Lane() {
    LOG_CALL(gw_thread_pool_temp_get(runs_));
}

void Lane::post(THREAD_POOL_RUN_CB work, uint32_t delay_s) {
    const int ret = gw_thread_pool_temp_add_delay(runs_, std::move(work), delay_s);
    if (ret != 0) PR_ERR("gw_thread_pool_temp_add error:%d", ret);
}

void Lane::post_when_online(THREAD_POOL_RUN_CB work, uint32_t delay_s) {
    constexpr uint32_t LOOK_AGAIN_S = 3;
    const auto look = [this, work = std::move(work)] {
        if (get_gw_nw_stat() == NET_CLOUD) return work();
        PR_DEBUG("get gw nw status.");
        post_when_online(work, LOOK_AGAIN_S);
    };
    post(look, delay_s);
}

void replacement_restart(uint32_t pause_ms) {
    tal_system_sleep(pause_ms);
    LOG_CALL(group_scene_save_check());
    LOG_CALL(gw_event_publish(GW_EVT_CTL_REBOOT));
}
