#include "gateway_replacement/device/zigbee_steps.h"

#include "gateway_replacement/archive/contents.h"
#include "gateway_replacement/archive/device_entries.h"
#include "gateway_replacement/archive/staged.h"
#include "gateway_replacement/archive/take_over.h"
#include "gateway_replacement/device/dev_replace.h"
#include "group_scene/group_scene_relation.h"
#include "rori_z3/network_state.h"
#include "runtime/tal_log.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

NcpMinimum minimum;  // set before the lane runs

int take_over_from(STAGED_E which) {
    BACKUP_S kept;
    const int ret = staged_read(which, kept);
    return ret != 0 ? ret : take_over(kept.archive, TAKE_OVER_E::for_a_job).ret;
}

// --- on B

// One that has no device yet has no table either; without a network there is no way back.
int back_up(ARCHIVE& archive) {
    const int ret = contents_collect(
        {CONTENTS_DEVICE_TABLE, CONTENTS_ZONES, CONTENTS_NETWORK, CONTENTS_GP_SWITCHES}, archive);
    PR_DEBUG("local config backup done.");
    return ret != 0 ? ret : archive_network(archive) ? 0 : OPRT_COM_ERROR;
}

// The rest of A's backup holds the keys of its locks, and stays off this disk.
int keep_other_network(const ARCHIVE& backup) {
    if (__ncp_version_check(minimum) != NCP_FIT) {
        PR_ERR("devices replace check invaild.");
        return OPRT_COM_ERROR;
    }
    if (!archive_network(backup)) return OPRT_COM_ERROR;
    const std::string own = rori_z3_get_user_cfg_str();
    PR_DEBUG("ncp_mac_cur:%s", own.c_str());
    if (const int ret = dev_replace_ncp_mac_set(own); ret != 0) return ret;
    return staged_keep(STAGED_E::other_network,
                       contents_select({CONTENTS_ZONES, CONTENTS_NETWORK}, backup));
}

int take_other_network() {
    PR_DEBUG("start restore ncp info.");
    if (staged_has_failed(STAGED_E::other_network)) return OPRT_COM_ERROR;
    if (std::string own; dev_replace_ncp_mac_get(own) == 0)
        PR_DEBUG("ncp_mac_raw:%s", own.c_str());
    else
        PR_WARN("ncp mac get fail ");
    return take_over_from(STAGED_E::other_network);
}

int pack_device(std::string_view dev_mac, ARCHIVE& archive) {
    ZG_RPL_DEV_INFO_S info;
    if (const int ret = __extract_dev_table_info(dev_mac, info); ret != 0) {
        PR_ERR("devices.txt extract fail.");
        return ret;
    }
    const DEV_IF_PTR dev = rori_iot_get_dev_if(info.id);
    if (!dev) {
        PR_INFO("sub device not exist,do not report.");
        return OPRT_NOT_FOUND;
    }
    info.uddd = dev->uddd;
    info.uddd2 = dev->uddd2;
    info.sw_ver = dev->sw_ver;
    info.oem = dev->oem;
    info.pid = dev->pk;
    const int ret = __create_file_new_dev_info(info, archive);
    if (ret != 0) PR_ERR("__create_file_new_dev_info call fail.");
    return ret;
}

// State 5 comes first, so that after a cut the time-out does it again. The tables
// follow at the next start.
int go_back(bool& restart) {
    int ret = dev_rpl_stat().set(DEV_RPL_STAT_B);
    PR_DEBUG("restore zigbee net info.");
    if (ret == 0) ret = take_over_from(STAGED_E::own_files);
    if (ret == OPRT_NOT_FOUND) PR_ERR("backup file not exist,no need handle.");
    restart = ret == 0;
    return ret == OPRT_NOT_FOUND ? 0 : ret;
}

// --- on A

int __rori_gw_user_rpl_dev_pull_start_cb(std::string_view dev_mac, const ARCHIVE& archive) {
    const std::optional<ZG_RPL_DEV_INFO_S> dev = __read_file_new_dev_info(archive);
    if (!dev || dev->id != dev_mac) return OPRT_COM_ERROR;
    if (const int ret = staged_keep(STAGED_E::new_device, archive); ret != 0) return ret;

    const SUBDEV_ATTR_S mcu = {.tp = 9, .ver = "4.0.0", .md5 = {}};
    if (rori_iot_gw_bind_dev_attr(DEV_TYPE_ZIGBEE, dev->uddd, dev->uddd2, dev->id, dev->pid,
                                  dev->sw_ver, {&mcu, 1}, dev->oem) != 0) {
        PR_ERR("rori_iot_gw_bind_dev_attr call fail.");
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("__rori_gw_user_rpl_dev_pull_start_cb call success.");
    return 0;
}

// --- on both

int end_job(bool success, DEV_RPL_STAT_E state, bool& restart) {
    if (state == DEV_RPL_STAT_NORMAL) {
        PR_WARN("invaild gw_stat:%d.", state);
        return 0;
    }
    if (dev_replace_has_other_network(state)) return go_back(restart);
    if (state == DEV_RPL_STAT_TEMP) {
        const int ret = staged_remove(STAGED_E::other_network);
        return ret != 0 ? ret : staged_remove(STAGED_E::own_files);
    }
    if (success) return job_groups_forget();
    const int ret = staged_remove(STAGED_E::new_device);
    return ret != 0 ? ret : job_groups_undo();
}

}  // namespace

int rori_zigbee_replace_init(std::string_view min_version) {
    minimum.set(min_version);
    group_scene_relation_hold(job_groups_are_pending);
    return dev_replace_init({
        .gw_dev_rpl_back_cb = back_up,
        .gw_dev_rpl_local_info_handle_cb = __rori_gw_user_dev_rpl_local_info_save_cb,
        .gw_dev_rpl_final_handle_cb = end_job,
        .gw_dev_rpl_pull_start_cb = keep_other_network,
        .gw_dev_rpl_subdev_info_report_pre_cb = pack_device,
        .gw_dev_rpl_subdev_info_report_done_cb = [] { return 0; },  // nothing lies on the disk
        .gw_dev_rpl_restore_stage2_cb = take_other_network,
        .gw_dev_rpl_pull_dev_start_cb = __rori_gw_user_rpl_dev_pull_start_cb,
    });
}
