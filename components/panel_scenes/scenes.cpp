#include "panel_scenes/scenes.h"

#include "panel_scenes/scene_actions.h"
#include "panel_scenes/scene_images.h"
#include "panel_scenes/scene_store.h"
#include "panel_scenes/scene_sync.h"
#include "runtime/steps.h"

int rori_scene_init() {
    PR_DEBUG("rori scence init");
    // The scenes are there before anything can ask for them: a stored pause without its scene
    // would be dropped.
    const STEP_S steps[] = {
        {"call gw_thread_pool_temp_get() return ", [] { return scene_jobs().init(); }},
        {"call rori_iot_scene_data_init() return ", rori_iot_scene_data_init},
        {"call rori_iot_scene_delay_init() return ", rori_iot_scene_delay_init},
        {"call rori_iot_scene_img_sync_init() return ", rori_iot_scene_img_sync_init},
        {"call rori_iot_scene_sync_init() return ", rori_iot_scene_sync_init},
        {"call rori_iot_scene_event_init() return ", rori_iot_scene_event_init},
    };
    if (const int ret = run_steps(steps)) return ret;
    PR_DEBUG("rori scence init success");
    return OPRT_OK;
}
