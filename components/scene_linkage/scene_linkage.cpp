#include "scene_linkage/scene_linkage.h"

#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "runtime/steps.h"
#include "scene_linkage/cloud/rule_commands.h"
#include "scene_linkage/cloud/rule_sync.h"
#include "scene_linkage/rule/rule_parse.h"
#include "scene_linkage/rule/scene_name.h"
#include "scene_linkage/run/dp_detect.h"
#include "scene_linkage/run/exe_log.h"
#include "scene_linkage/run/offline_control.h"
#include "scene_linkage/run/rule_manager.h"
#include "scene_linkage/run/status_conditions.h"
#include "scene_linkage/scene_linkage_base.h"
#include "scene_linkage/store/rule_storage.h"

int scene_linkage_init() {
    static std::atomic<bool> inited = false;
    if (inited) {
        PR_DEBUG("the scene linkage is inited");
        return 0;
    }
    const STEP_S local[] = {
        {"call scene_linkage_base_init() return ", scene_linkage_base_init},
        {"scene_linkage_name_init ", scene_linkage_name_init},
        {"scene_linkage_storage_init ", scene_linkage_storage_init},
        {"scene_linkage_dp_detect_init ", scene_linkage_dp_detect_init},
        {"scene_linkage_rule_parse_init ", scene_linkage_rule_parse_init},
        {"scene_linkage_rule_exe_init ", scene_linkage_rule_exe_init},
        {"call scene_linkage_rule_sta_cond_init() return ", scene_linkage_rule_sta_cond_init},
        {"scene_linkage_rule_sync_init ", scene_linkage_rule_sync_init},
    };
    const STEP_S with_cloud[] = {
        {"scene_linkage_lan_cmd_init ", scene_linkage_lan_cmd_init},
        {"scene_linkage_mq_init ", scene_linkage_mq_init},
        {"scene_linkage_seq_log_init ", scene_linkage_seq_log_init},
        {"scene_linkage_offline_exe_cntl_init ", scene_linkage_offline_exe_cntl_init},
    };
    int ret = run_steps(local);
    if (ret == 0 && gw_base_attr_get(0)) ret = run_steps(with_cloud);
    inited = ret == 0;
    return ret;
}
