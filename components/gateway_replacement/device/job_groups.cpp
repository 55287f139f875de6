#include "gateway_replacement/device/job_groups.h"

#include <sstream>

#include "gateway_replacement/states.h"
#include "group_scene/group_scene.h"
#include "group_scene/group_scene_sto.h"
#include "rori_z3/groups/membership.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "subdev/mesh/rori_gw_mesh_mgmt.h"

namespace {

constexpr char ADDED_KEY[] = "dev_rpl_groups";  // "DEVICE GROUP DEVICE GROUP "
enum { ACTION_ADD = 0, ACTION_REMOVE = 1 };

// --- in the device

int zigbee_group_action(int action, std::string_view dev_id, std::string_view gid) {
    return (action == ACTION_ADD ? rori_z3_grp_enter : rori_z3_grp_quit)(dev_id, gid);
}

int __dev_group_action(int action, std::string_view dev_id, std::string_view gid, bool is_zigbee) {
    const int ret =
        (is_zigbee ? zigbee_group_action : rori_gw_mesh_grp_action)(action, dev_id, gid);
    if (ret != 0) PR_ERR("action<%d> err:%d", action, ret);
    return ret;
}

// --- in the gateway's table

bool is_member(std::string_view dev_id, uint16_t group) {
    std::string member;
    for (size_t i = 0; rori_iot_get_one_dev_by_group_scene(group, 0, i, member) == 0; ++i)
        if (member == dev_id) return true;
    return false;
}

int __config_local_file(int action, std::string_view dev_id, const std::string& gid) {
    if (action == ACTION_REMOVE) return group_scene_del_store(gid, false, dev_id);
    const std::optional<uint16_t> group = grp_sce_id_parse(gid);
    if (!group) return OPRT_INVALID_PARM;
    if (is_member(dev_id, *group)) return 0;

    std::string added;
    int ret = stored_text_read(ADDED_KEY, added);
    if (ret == 0 || ret == OPRT_NOT_FOUND)
        ret = stored_text_write(ADDED_KEY, added + std::string(dev_id) + ' ' + gid + ' ');
    return ret != 0 ? ret : group_add_store(gid, false, dev_id);
}

int change_group(int action, std::string_view dev_id, const std::string& gid, DEV_RPL_MODE_E mode,
                 bool is_zigbee) {
    const std::string shown = uni_printable(gid);
    PR_DEBUG("gid : %s.", shown.c_str());
    if (mode == DEV_RPL_SAVE_LOCAL_DATA) {
        if (const int ret = __dev_group_action(action, dev_id, gid, is_zigbee); ret != 0) {
            PR_ERR("gid:%s handle fail.", shown.c_str());
            return ret;
        }
        PR_DEBUG("gid:%s handle success.", shown.c_str());
    }
    if (!is_zigbee) return 0;
    if (dev_replace_is_gw_b()) {
        PR_DEBUG("gw B don't modify the file.");
        return 0;
    }
    int ret = __config_local_file(action, dev_id, gid);
    if (ret == 0) ret = group_scene_save_check();
    if (ret != 0) PR_ERR("__config_local_file call fail.");
    return ret;
}

int change_groups(std::string_view dev_id, const cJSON* message, DEV_RPL_MODE_E mode,
                  bool is_zigbee) {
    if (!message || !message->child) {
        PR_DEBUG("no group info.");
        return 0;
    }
    if (!cJSON_IsNumber(cJSON_GetObjectItem(message, "action")) ||
        !cJSON_IsString(cJSON_GetObjectItem(message, "groupIds"))) {
        PR_ERR("json get fail.");
        return OPRT_BAD_JSON;
    }
    const int action = json_int(message, "action");
    if (is_zigbee && action != ACTION_ADD && action != ACTION_REMOVE) {
        PR_ERR("value err");
        return OPRT_INVALID_PARM;
    }
    std::istringstream ids(json_string(message, "groupIds"));
    for (std::string gid; std::getline(ids, gid, ',');)
        if (const int ret = gid.empty() ? 0 : change_group(action, dev_id, gid, mode, is_zigbee))
            return ret;
    return 0;
}

}  // namespace

int __rori_gw_user_dev_rpl_local_info_save_cb(std::string_view dev_mac, const cJSON* message,
                                              DEV_RPL_MODE_E mode, bool is_zigbee) {
    const int ret = change_groups(dev_mac, message, mode, is_zigbee);
    if (ret != 0)
        PR_ERR("__rori_gw_user_dev_rpl_local_info_save_cb call fail.");
    else
        PR_DEBUG("__rori_gw_user_dev_rpl_local_info_save_cb success.");
    return ret;
}

bool job_groups_are_pending() {
    std::string added;
    return stored_text_read(ADDED_KEY, added) == 0;
}

int job_groups_undo() {
    std::string added;
    if (const int ret = stored_text_read(ADDED_KEY, added); ret != 0)
        return ret == OPRT_NOT_FOUND ? 0 : ret;
    std::istringstream words(added);
    for (std::string dev_id, gid; words >> dev_id >> gid;)
        if (const int ret = group_scene_del_store(gid, false, dev_id); ret != 0) return ret;
    const int ret = group_scene_save_check();
    return ret != 0 ? ret : job_groups_forget();
}

int job_groups_forget() {
    return wd_common_delete(ADDED_KEY);
}
