#include "gateway_replacement/device/job_steps.h"

#include "gateway_replacement/archive/staged.h"
#include "gateway_replacement/archive/transfer.h"
#include "rori_z3/needs/replacement.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

namespace {

constexpr DEV_RPL_OUTCOME_S REPORTED_LATER = {.report = false};

DEV_RPL_OUTCOME_S failed(const char* text, DEV_RPL_RESULT_E result = DEV_RPL_FAILED) {
    PR_ERR("%s", text);
    return {result};
}

// --- what a step needs

bool lacks(const std::string& id, const char* name) {
    if (id.empty()) PR_ERR("p_dev_rpl_json->%s null", name);
    return id.empty();
}

// As the registry spells it; empty without a sound one.
std::string new_device_of(const DEV_RPL_JOB_S& job) {
    if (!job.is_zigbee) return job.msg.newSubDevMac;
    const std::optional<EUI64> eui64 = z3_eui64_parse(job.msg.newSubDevMac);
    return eui64 ? zb_eui64_text(*eui64) : "";
}

DEV_RPL_RESULT_E enter(DEV_RPL_STAT_E state) {
    if (dev_replace_is_lending(dev_rpl_stat().get())) return DEV_RPL_WRONG_STATE;
    return dev_rpl_stat().set(state) == 0 ? DEV_RPL_OK : DEV_RPL_FAILED;
}

// --- archives

DEV_RPL_RESULT_E dev_replace_info_pull(std::string_view dev_id, ARCHIVE& archive) {
    RESTORE_SOURCE_S source;
    if (const int ret = http_sub_dev_filepath_get(dev_id, source); ret != 0)
        return ret == OPRT_RPL_NO_MEMBER ? DEV_RPL_MALFORMED : DEV_RPL_CLOUD_FAILED;
    std::string file;
    if (__download_config(source.url, file) != 0) return DEV_RPL_DOWNLOAD_FAILED;

    BACKUP_S pulled;
    const BACKUP_OPEN_E opened = backup_file_open(file, source.key, pulled);
    if (opened == BACKUP_OPEN_E::not_decrypted)
        return failed("__restore_file_dec failed.", DEV_RPL_DOWNLOAD_FAILED).result;
    if (opened == BACKUP_OPEN_E::not_unpacked)
        return failed("tar failed.", DEV_RPL_BAD_ARCHIVE).result;
    archive = std::move(pulled.archive);
    return DEV_RPL_OK;
}

DEV_RPL_RESULT_E dev_replace_gw_info_pull(const DEV_RPL_JOB_S& job) {
    PR_NOTICE("start pull gw A info.");
    ARCHIVE archive;
    if (const auto result = dev_replace_info_pull(job.msg.gw_A_id, archive)) return result;
    if (job.cbs.gw_dev_rpl_pull_start_cb(archive) == 0) return DEV_RPL_OK;
    return failed("gw_dev_rpl_pull_start_cb failed.", DEV_RPL_BAD_ARCHIVE).result;
}

DEV_RPL_RESULT_E dev_replace_new_dev_info_pull(const DEV_RPL_JOB_S& job, const std::string& mac) {
    PR_NOTICE("start pull dev info.");
    ARCHIVE archive;
    if (const auto result = dev_replace_info_pull(job.msg.newSubDevId, archive)) return result;
    if (job.cbs.gw_dev_rpl_pull_dev_start_cb(mac, archive) == 0) return DEV_RPL_OK;
    return failed("gw_dev_rpl_pull_dev_start_cb failed.", DEV_RPL_BAD_ARCHIVE).result;
}

// In state 0 a start would install the archive, so the state comes before it.
int dev_replace_gw_info_backup(const DEV_RPL_JOB_S& job) {
    PR_NOTICE("start gw info config push.");
    PR_DEBUG("devid:%s.", uni_printable(job.msg.gw_B_id).c_str());
    ARCHIVE archive;
    if (const int ret = job.cbs.gw_dev_rpl_back_cb(archive); ret != 0) {
        PR_ERR("gw_dev_rpl_back_cb call fail.");
        return ret;
    }
    const int ret = dev_rpl_stat().set(DEV_RPL_STAT_TEMP);
    return ret != 0 ? ret : staged_keep(STAGED_E::own_files, archive);
}

DEV_RPL_RESULT_E dev_replace_subdev_info_report(const DEV_RPL_JOB_S& job, const std::string& mac) {
    PR_NOTICE("start dev info config push.");
    PR_DEBUG("devid:%s.", uni_printable(job.msg.newSubDevId).c_str());
    ARCHIVE archive;
    std::string packed;
    if (job.cbs.gw_dev_rpl_subdev_info_report_pre_cb(mac, archive) != 0 ||
        backup_file_pack(archive, packed) != 0)
        return failed("gw_dev_rpl_subdev_info_report_pre_cb call fail.").result;

    FLT_RPL_OSS_CFG_S target = {"dev_fr.tar.gz", job.msg.newSubDevId};
    if (http_oss_upload_filepath_get(target) != 0 ||
        http_put_backup_file_to_oss(target, packed) != 0 ||
        http_sub_dev_oss_filepath_save(target) != 0)
        return failed("gw/dev info config push fail.", DEV_RPL_CLOUD_FAILED).result;
    (void)job.cbs.gw_dev_rpl_subdev_info_report_done_cb();
    PR_NOTICE("end gw/dev info config push.");
    return DEV_RPL_OK;
}

// --- parts of steps

DEV_RPL_OUTCOME_S save_local_data(const DEV_RPL_JOB_S& job, const std::string& mac) {
    const int ret = job.cbs.gw_dev_rpl_local_info_handle_cb(mac, job.msg.message.get(),
                                                            DEV_RPL_SAVE_LOCAL_DATA, job.is_zigbee);
    return ret == 0 ? DEV_RPL_OUTCOME_S{} : failed("save local info_save fail.");
}

DEV_RPL_OUTCOME_S save_local_data_as(const DEV_RPL_JOB_S& job, DEV_RPL_STAT_E state) {
    const std::string mac = new_device_of(job);
    if (lacks(mac, "newSubDevMac")) return {DEV_RPL_MALFORMED};
    if (const DEV_RPL_RESULT_E result = enter(state)) return {result};
    return save_local_data(job, mac);
}

DEV_RPL_OUTCOME_S pull_and_bind(const DEV_RPL_JOB_S& job, const std::string& mac) {
    if (const DEV_RPL_RESULT_E result = dev_replace_new_dev_info_pull(job, mac))
        return failed("new devices info pull fail.", result);
    if (job.cbs.gw_dev_rpl_local_info_handle_cb(mac, job.msg.message.get(), DEV_RPL_DEVICE_PULLED,
                                                job.is_zigbee) != 0)
        return failed("save local info fail.");
    PR_NOTICE("record nodeid:%s.", mac.c_str());
    return REPORTED_LATER;
}

}  // namespace

DEV_RPL_OUTCOME_S job_acknowledge(const DEV_RPL_JOB_S&) {
    return {};
}

DEV_RPL_OUTCOME_S job_same_save_local_data(const DEV_RPL_JOB_S& job) {
    return save_local_data_as(job, job.is_zigbee ? DEV_RPL_STAT_A : DEV_RPL_STAT_MESH_A);
}

DEV_RPL_OUTCOME_S job_mesh_give_away(const DEV_RPL_JOB_S& job) {
    return save_local_data_as(job, DEV_RPL_STAT_MESH_B);
}

// --- on B

DEV_RPL_OUTCOME_S job_save_gw_config(const DEV_RPL_JOB_S& job) {
    if (!dev_replace_is_idle()) return {DEV_RPL_WRONG_STATE};
    if (lacks(job.msg.gw_B_id, "gw_B_id") || lacks(job.msg.gw_A_id, "gw_A_id"))
        return {DEV_RPL_MALFORMED};
    if (dev_replace_gw_info_backup(job) != 0) return failed("gw info backup fail.");
    if (const DEV_RPL_RESULT_E result = dev_replace_gw_info_pull(job))
        return failed("gw info pull fail.", result);
    if (dev_rpl_stat().set(DEV_RPL_STAT_B_PRE) != 0) return {DEV_RPL_FAILED};
    return {.report = false, .restart = true};
}

DEV_RPL_OUTCOME_S job_report_sub_device_config(const DEV_RPL_JOB_S& job) {
    if (dev_rpl_stat().get() != DEV_RPL_STAT_WAIT_B) return {DEV_RPL_WRONG_STATE};
    const std::string mac = new_device_of(job);
    if (lacks(mac, "newSubDevMac") || lacks(job.msg.newSubDevId, "newSubDevId"))
        return {DEV_RPL_MALFORMED};
    if (dev_rpl_stat().set(DEV_RPL_STAT_B) != 0) return {DEV_RPL_FAILED};
    const DEV_RPL_RESULT_E result = dev_replace_subdev_info_report(job, mac);
    return result == DEV_RPL_OK ? DEV_RPL_OUTCOME_S{} : failed("subdev info report fail.", result);
}

DEV_RPL_OUTCOME_S job_give_away(const DEV_RPL_JOB_S& job) {
    if (dev_rpl_stat().get() != DEV_RPL_STAT_B) return failed("gw stat is not B.");
    const std::string mac = new_device_of(job);
    if (lacks(mac, "newSubDevMac")) return {DEV_RPL_MALFORMED};
    if (const DEV_RPL_OUTCOME_S saved = save_local_data(job, mac); saved.result != DEV_RPL_OK)
        return saved;

    if (dev_replace_new_dev_set(mac) != 0) return {DEV_RPL_FAILED};
    PR_NOTICE("delete dev: %s", mac.c_str());
    const int ret = rori_iot_gw_unbind_dev(mac);
    if (ret == 0) return REPORTED_LATER;
    PR_ERR("dev del err: %d.", ret);
    return {DEV_RPL_FAILED};
}

// --- on A

DEV_RPL_OUTCOME_S job_sub_device_bind(const DEV_RPL_JOB_S& job) {
    const std::string mac = new_device_of(job);
    if (lacks(mac, "newSubDevMac") || lacks(job.msg.newSubDevId, "newSubDevId"))
        return {DEV_RPL_MALFORMED};
    if (const DEV_RPL_RESULT_E result = enter(DEV_RPL_STAT_A)) return {result};
    if (dev_replace_new_dev_set(mac) != 0) return {DEV_RPL_FAILED};

    const DEV_RPL_OUTCOME_S outcome = pull_and_bind(job, mac);
    // Or a bind that is under way would be reported as this step's success.
    if (outcome.result != DEV_RPL_OK) LOG_CALL(dev_replace_new_dev_set({}));
    return outcome;
}

// --- the ends

DEV_RPL_OUTCOME_S job_same_success(const DEV_RPL_JOB_S& job) {
    DEV_RPL_OUTCOME_S outcome = dev_replace_final_handle(job.cbs, true);
    if (outcome.result != DEV_RPL_OK) PR_ERR("devices replace success handle fail.");
    outcome.restart = true;
    return outcome;
}

// A's host learns of the new device at its start.
DEV_RPL_OUTCOME_S job_diff_success(const DEV_RPL_JOB_S& job) {
    const int state = dev_rpl_stat().get();
    DEV_RPL_OUTCOME_S outcome = dev_replace_final_handle(job.cbs, true);
    if (outcome.result == DEV_RPL_OK && (state == DEV_RPL_STAT_A || state == DEV_RPL_STAT_MESH_A))
        outcome.restart = true;
    return outcome;
}

DEV_RPL_OUTCOME_S job_failure(const DEV_RPL_JOB_S& job) {
    const DEV_RPL_OUTCOME_S outcome = dev_replace_final_handle(job.cbs, false);
    if (outcome.result != DEV_RPL_OK) PR_ERR("devices replace fail handle fail.");
    return outcome;
}

DEV_RPL_OUTCOME_S dev_replace_final_handle(const GW_DEV_RPL_CBS_S& cbs, bool success) {
    if (!cbs.gw_dev_rpl_final_handle_cb) return failed("gw_dev_rpl_final_handle_cb is null.");
    bool restart = false;
    if (cbs.gw_dev_rpl_final_handle_cb(success, DEV_RPL_STAT_E(dev_rpl_stat().get()), restart) != 0)
        return failed("gw_dev_rpl_final_handle_cb call fail.");
    if (dev_replace_new_dev_set({}) != 0 || dev_rpl_stat().set(DEV_RPL_STAT_NORMAL) != 0)
        return failed("devices replace final handle fail.");
    return {.report = false, .restart = restart};
}
