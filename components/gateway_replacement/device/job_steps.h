// What each step of a job does, with the archives that it pushes and pulls. Private to
// dev_replace.cpp, which runs them on its lane; they wait for the cloud and the radio.
#pragma once

#include <memory>
#include <string>

#include "gateway_replacement/device/dev_replace.h"

// Of the cloud's message, what any step uses. A text that it lacks is empty.
struct DEV_RPL_JSON_S {
    std::string event;
    int32_t jobId = 0;
    std::string newSubDevMac;
    std::string newSubDevId;  // the cloud's own id for it
    std::string gw_A_id;
    std::string gw_B_id;
    std::shared_ptr<const cJSON> message;
};

struct DEV_RPL_JOB_S {
    const DEV_RPL_JSON_S& msg;
    const GW_DEV_RPL_CBS_S& cbs;
    bool is_zigbee;
};

struct DEV_RPL_OUTCOME_S {
    DEV_RPL_RESULT_E result = DEV_RPL_OK;
    bool report = true;
    bool restart = false;  // after the report
};

// This gateway is B of a Zigbee job. Another job's state would lose its way back.
constexpr bool dev_replace_is_lending(int stat) {
    return stat == DEV_RPL_STAT_TEMP || dev_replace_has_other_network(stat);
}

DEV_RPL_OUTCOME_S job_acknowledge(const DEV_RPL_JOB_S& job);
DEV_RPL_OUTCOME_S job_same_save_local_data(const DEV_RPL_JOB_S& job);

DEV_RPL_OUTCOME_S job_save_gw_config(const DEV_RPL_JOB_S& job);
DEV_RPL_OUTCOME_S job_report_sub_device_config(const DEV_RPL_JOB_S& job);
DEV_RPL_OUTCOME_S job_give_away(const DEV_RPL_JOB_S& job);
DEV_RPL_OUTCOME_S job_mesh_give_away(const DEV_RPL_JOB_S& job);
DEV_RPL_OUTCOME_S job_sub_device_bind(const DEV_RPL_JOB_S& job);

DEV_RPL_OUTCOME_S job_same_success(const DEV_RPL_JOB_S& job);
DEV_RPL_OUTCOME_S job_diff_success(const DEV_RPL_JOB_S& job);
DEV_RPL_OUTCOME_S job_failure(const DEV_RPL_JOB_S& job);

// Ends the job in state 0, or fails and keeps a state.
DEV_RPL_OUTCOME_S dev_replace_final_handle(const GW_DEV_RPL_CBS_S& cbs, bool success);
