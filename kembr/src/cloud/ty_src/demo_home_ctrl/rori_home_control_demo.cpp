#include "kembr/src/cloud/ty_src/demo_home_ctrl/rori_home_control_demo.h"

#include "home_control/event_registry.h"
#include "home_control/home_init.h"
#include "kembr/src/cloud/ty_src/demo_home_ctrl/test_home_control_dev.h"
#include "panel_scenes/scene_lists.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

void test_home_ctrl_shortcut_cb(const TY_CTRL_SHORTCUT_EVENT_S& shortcut) {
    PR_DEBUG("recv shortcut,dev_id:%s, type:%d", uni_printable(shortcut.dev_id).c_str(), PROP_BOOL);
    PR_DEBUG("    bool:%d", shortcut.state);
}

void test_home_control_dev_online_cb(const TY_CTRL_ONLINE_EVENT_S& event) {
    PR_DEBUG("test dev_id:%s, online_stat:%d", uni_printable(event.dev_id).c_str(), event.online);
}

void test_home_control_dp_name_update_cb(const TY_CTRL_DP_NAME_EVENT_S& event) {
    PR_DEBUG("test dev_id:%s, dp_code: %s, dp_name:%s", uni_printable(event.dev_id).c_str(),
             uni_printable(event.std_code).c_str(), uni_printable(event.name).c_str());
}

void device_pass() {
    std::vector<RORI_DEV_BRIEF_INFO_S> list;
    if (const int ret = rori_get_dev_brief_info_list(list))
        PR_ERR("rori_get_dev_brief_info_list failed %d", ret);
    else
        test_home_control_dev_list_run(list);
}

void scene_pass() {
    PR_DEBUG("recv scene sync event");
    RORI_SCENE_LIST list;
    const int ret = rori_iot_scene_get_list(list);
    PR_DEBUG("op_ret===================================%d count:%d", ret, int(list.size()));
    for (size_t i = 0; i < list.size(); ++i)
        PR_DEBUG("scene[%d]: id:%s, freq:%d, name:%s, icon_path:%s", int(i),
                 uni_printable(list[i].id).c_str(), list[i].frequency,
                 uni_printable(list[i].name).c_str(), list[i].icon_path.c_str());
}

}  // namespace

int rori_home_control_sync_cb(uint8_t sync_type) {
    if (sync_type == TY_CTRL_INFO_ROOMS || sync_type == TY_CTRL_INFO_DEVICES) device_pass();
    if (sync_type == TY_CTRL_INFO_SCENES) scene_pass();
    return OPRT_OK;
}

int rori_home_control_demo_init(const std::string& db_path) {
    if (db_path.empty()) {
        PR_ERR("%s null", "db_path");
        return OPRT_INVALID_PARM;
    }
    int ret = rori_home_init(db_path, rori_home_control_sync_cb);
    if (ret != OPRT_OK) PR_ERR("rori_home_init err:%d, db_path:%s", ret, db_path.c_str());
    ret = rori_home_ctrl_subscribe_dev_shortcut(test_home_ctrl_shortcut_cb);
    if (ret != OPRT_OK) PR_ERR("rori_home_ctrl_subscribe_dev_shortcut err:%d", ret);
    ret = rori_home_ctrl_subscribe_dev_online(test_home_control_dev_online_cb);
    if (ret != OPRT_OK) PR_ERR("rori_home_ctrl_subscribe_dev_online err:%d", ret);
    ret = rori_home_ctrl_subscribe_dp_name_update(test_home_control_dp_name_update_cb);
    if (ret != OPRT_OK) PR_ERR("rori_home_ctrl_subscribe_dp_name_update err:%d", ret);
    return ret;
}
