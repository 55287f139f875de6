// The panel has no scenes and no switches for them.
#include "panel_scenes/scene_switch.h"
#include "panel_scenes/scene_trigger.h"
#include "panel_scenes/scenes.h"
#include "runtime/types.h"

int rori_scene_switch_mgr_init() {
    return OPRT_OK;
}

int rori_scene_switch_mgr_get_rule_list_by_devid(std::string_view,
                                                 std::vector<SCENE_SWITCH_RULE_S>&) {
    return OPRT_NOT_FOUND;
}

int rori_scene_switch_mgr_get_rule_data_by_std_dp_code(std::string_view, std::string_view,
                                                       SCENE_SWITCH_RULE_S&) {
    return OPRT_NOT_FOUND;
}

int rori_scene_init() {
    return OPRT_OK;
}

int rori_scene_triggle(std::string_view, RORI_SCENE_STATUS_E& status) {
    status = RORI_SCENE_CANNOT_RUN;
    return OPRT_COM_ERROR;
}
