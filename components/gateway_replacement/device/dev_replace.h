// Replacing a device: the cloud sends a job step by step, and hears how each has ended.
//
// On one gateway the new device joins the broken one's groups. Between two, gateway B
// borrows A's network to pair the device far from A:
//
//   B  save_gw_config             state 2, 3; restart; take-over; state 4; restart
//   B  report_sub_device_config   state 5; the device's entries go to the cloud
//   B  save_local_data            its groups; B lets go of it, and it stays in the network
//   A  sub_device_bind            state 1; A fetches the entries and binds it
//   both  transfer_success, transfer_fail, or 4 minutes of silence
//                                 B takes its own network back; state 0; restart
//
// Steps, their reports and the time-out run one after the other on the jobs' lane.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "gateway_replacement/archive/ty_tar.h"
#include "gateway_replacement/device/job_groups.h"
#include "gateway_replacement/states.h"

// "eventResult" of a step's report.
enum DEV_RPL_RESULT_E {
    DEV_RPL_OK = 0,
    DEV_RPL_FAILED = 1,
    DEV_RPL_OLDER_JOB = 2,
    DEV_RPL_MALFORMED = 3,
    DEV_RPL_BAD_ARCHIVE = 4,
    DEV_RPL_CLOUD_FAILED = 5,
    DEV_RPL_DOWNLOAD_FAILED = 6,
    DEV_RPL_WRONG_STATE = 8,
};

// The radio's side of the steps. They run on the lane, and give 0 for success.
struct GW_DEV_RPL_CBS_S {
    // B's own files, for its way back.
    std::function<int(ARCHIVE& archive)> gw_dev_rpl_back_cb;
    std::function<int(std::string_view dev_mac, const cJSON* message, DEV_RPL_MODE_E mode,
                      bool is_zigbee)>
        gw_dev_rpl_local_info_handle_cb;
    // The end of a job in that state. It may ask for a restart.
    std::function<int(bool success, DEV_RPL_STAT_E state, bool& restart)>
        gw_dev_rpl_final_handle_cb;
    // B gets A's backup.
    std::function<int(const ARCHIVE& archive)> gw_dev_rpl_pull_start_cb;
    // B packs the new device; then it hears that the cloud has it.
    std::function<int(std::string_view dev_mac, ARCHIVE& archive)>
        gw_dev_rpl_subdev_info_report_pre_cb;
    std::function<int()> gw_dev_rpl_subdev_info_report_done_cb;
    // B has restarted in state 3.
    std::function<int()> gw_dev_rpl_restore_stage2_cb;
    // A gets the new device.
    std::function<int(std::string_view dev_mac, const ARCHIVE& archive)>
        gw_dev_rpl_pull_dev_start_cb;
};

// From the start thread; a second call does nothing. -2: a callback is empty.
int dev_replace_init(const GW_DEV_RPL_CBS_S& gw_dev_rpl_cbs);

// Five tries, 10 s apart, for which it waits. A negative result is sent as 1.
int dev_replace_report_event(int32_t job_id, std::string_view event, int result);
