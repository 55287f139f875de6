// There are no local groups or scenes.
#include "group_scene/group_scene.h"

#include "runtime/types.h"

int rori_iot_get_group_scene_by_dev(uint16_t&, uint16_t&, size_t, std::string_view) {
    return OPRT_INVALID_PARM;
}
int rori_iot_get_one_dev_by_group_scene(uint16_t, uint16_t, size_t, std::string&) {
    return OPRT_NOT_FOUND;
}
int rori_iot_group_del(uint16_t) {
    return OPRT_NOT_FOUND;
}
int rori_iot_group_scene_cmd_exec(std::string_view, uint16_t, uint8_t) {
    return OPRT_NOT_FOUND;
}
int rori_iot_group_dev_add(uint16_t, std::string_view) {
    return 0;
}
std::vector<std::string> rori_iot_group_get_dev_list(uint16_t) {
    return {};
}
int zigbee_dev_grp_add_reg_cb(GROUP_DEV_ADD_CB) {
    return 0;
}
