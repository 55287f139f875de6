// Replacing a gateway: a running one keeps a backup in the cloud (backup.h), and a
// new one takes its place with that (restore.h).
//
// This starts both, by the stored state. Applications use handlers.h.
#pragma once

#include <cstdint>
#include <functional>

#include "gateway_replacement/archive/backup_file.h"
#include "gateway_replacement/lane.h"

enum RESTORE_OUTCOME_E { RESTORE_OK = 0, RESTORE_FAILED = 1, RESTORE_STAGE2_FAILED = 4 };

// All run on the lane, and give 0 for success.
struct GW_FLT_RPL_CBS_S {
    // Adds its files to a backup; then hears how that run has ended.
    std::function<int(ARCHIVE& archive, uint16_t& app_ver)> gw_flt_rpl_back_cb = {};
    std::function<int(int result)> gw_flt_rpl_back_up_done_notify_cb = {};
    // Stage 1: whether this backup will do. A refusal may name its code for the cloud.
    std::function<int(const BACKUP_S& backup, int& errcode)> gw_flt_rpl_restore_notify_cb = {};
    // Stage 2, when the devices are bound. This and the next may be empty.
    std::function<int()> gw_flt_rpl_restore_stage2_cb = {};
    std::function<int(int outcome)> gw_flt_rpl_restore_done_cb = {};  // RESTORE_OUTCOME_E
};

// From the start thread, after rori_iot_sdk_init, which resets the extended state. A
// second call does nothing. -2: one of the first three callbacks is empty.
int rori_gw_flt_rpl_init(const GW_FLT_RPL_CBS_S& gw_flt_rpl_cbs);

// --- for the files of this folder

struct GW_FLT_RPL_INF_S {
    GW_FLT_RPL_CBS_S cbs;  // none is empty, and they don't change once anything runs
    Lane lane;
};
GW_FLT_RPL_INF_S& fault_replace_inf();
