#include "gateway_replacement/gateway/fault_replace.h"

#include "gateway_replacement/gateway/backup.h"
#include "gateway_replacement/gateway/ncp_mac.h"
#include "gateway_replacement/gateway/restore.h"
#include "gateway_replacement/states.h"
#include "rori_z3/needs/replacement.h"
#include "runtime/steps.h"

namespace {

bool inited = false;

const char* lacking_callback(const GW_FLT_RPL_CBS_S& cbs) {
    if (!cbs.gw_flt_rpl_back_cb) return "gw_flt_rpl_cbs->gw_flt_rpl_back_cb";
    if (!cbs.gw_flt_rpl_back_up_done_notify_cb)
        return "gw_flt_rpl_cbs->gw_flt_rpl_back_up_done_notify_cb";
    if (!cbs.gw_flt_rpl_restore_notify_cb) return "gw_flt_rpl_cbs->gw_flt_rpl_restore_notify_cb";
    return nullptr;
}

}  // namespace

// Never destroyed: threads may still use it while the process exits.
GW_FLT_RPL_INF_S& fault_replace_inf() {
    static auto* s_fault_replace_inf = new GW_FLT_RPL_INF_S;
    return *s_fault_replace_inf;
}

int rori_gw_flt_rpl_init(const GW_FLT_RPL_CBS_S& gw_flt_rpl_cbs) {
    if (inited) {
        PR_DEBUG("Already inited.");
        return 0;
    }
    if (const char* lacking = lacking_callback(gw_flt_rpl_cbs)) {
        PR_ERR("%s null", lacking);
        return OPRT_INVALID_PARM;
    }
    GW_FLT_RPL_CBS_S& cbs = fault_replace_inf().cbs = gw_flt_rpl_cbs;
    if (!cbs.gw_flt_rpl_restore_stage2_cb) cbs.gw_flt_rpl_restore_stage2_cb = [] { return 0; };
    if (!cbs.gw_flt_rpl_restore_done_cb) cbs.gw_flt_rpl_restore_done_cb = [](int) { return 0; };

    if (fault_replace_last_stat_set()) PR_WARN("Gw fault is recover");
    const STEP_S steps[] = {
        {"ret:", fault_replace_backup_init},
        {"ret:", fault_replace_restore_init},
        {"ret:", fault_replace_ncp_mac_init},
    };
    const int ret = run_steps(steps);
    inited = ret == 0;
    return ret;
}
