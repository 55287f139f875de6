#include "dp_engine/gw_matter_engine.h"

#include <atomic>

#include "dp_engine/store/device_file.h"
#include "dp_engine/store/dp_eng_pid_table.h"
#include "dp_engine/store/gw_matter_check_task.h"
#include "dp_engine/store/gw_matter_trans_file_mana.h"
#include "dp_engine/store/gw_zigbee_bridge_engine.h"
#include "dp_engine/translate/transition_engine_inf.h"
#include "dp_engine/zigbee/gw_zigbee_transition.h"
#include "runtime/log_call.h"
#include "runtime/tal_os.h"

namespace {

constexpr int PRODUCT_IDS_MAX = 100;

std::atomic<bool> started = false;

struct DP_ENGINE_START_PARAM_S {
    std::string trans_file_sto_path;
    int trans_file_sto_max;
    int enable_zigbee;
    int enable_matter;
};

void log_param(const DP_ENGINE_START_PARAM_S& param) {
    PR_DEBUG("-------------dp engine start param--------start---");
    PR_DEBUG("trans_file_sto_path : %s", param.trans_file_sto_path.c_str());
    PR_DEBUG("trans_file_sto_max  : %d", param.trans_file_sto_max);
    PR_DEBUG("enable_zigbee  : %d", param.enable_zigbee);
    PR_DEBUG("enable_matter  : %d", param.enable_matter);
    PR_DEBUG("-------------dp engine start param--------stop---");
}

// What fails is logged, and the rest works without it.
void __dp_engine_init_task(const DP_ENGINE_START_PARAM_S& param) {
    log_param(param);
    LOG_CALL(transition_eng_init());
    PR_DEBUG("dp engine transition module init success.");
    if (gw_matter_trans_file_init(param.trans_file_sto_path, param.trans_file_sto_max) != 0)
        PR_ERR("dp engine file init fail.");
    else
        PR_DEBUG("dp engine file init success.");
    for (int n = 0; const TRANS_USER_FUNC_S& func : gw_dp_eng_special_funcs())
        LOG_CALL(transition_eng_user_func_register("func_name_" + std::to_string(++n), func));
    LOG_CALL(gw_zigbee_bridge_cbs_init());
    LOG_CALL(dp_eng_pid_table_init(PRODUCT_IDS_MAX));
    if (param.enable_zigbee) LOG_CALL(gw_zigbee_transition_register());  // now devices may come
    LOG_CALL(gw_matter_check_task_init(param.enable_zigbee, param.enable_matter));
    LOG_CALL(gw_matter_check_task_start_once());
    if (gw_matter_trans_file_count() > 0) gw_matter_engine_set_ready();
}

}  // namespace

int gw_matter_engine_init(std::string_view trans_file_sto_path, int trans_file_sto_max,
                          int enable_zigbee, int enable_matter) {
    const DP_ENGINE_START_PARAM_S param = {std::string(trans_file_sto_path), trans_file_sto_max,
                                           enable_zigbee, enable_matter};
    PR_NOTICE(
        "dp_engine init file_sto_path:%s rcd_max_node:%d enable_zigbee:%d enable_matter:%d<---",
        trans_file_sto_path.empty() ? "NULL" : param.trans_file_sto_path.c_str(),
        trans_file_sto_max, enable_zigbee, enable_matter);
    if (trans_file_sto_max < 1) {
        PR_ERR("Invalid param");
        PR_ERR("_create_dp_engine_start_param fail.");
        return OPRT_INVALID_PARM;
    }
    if (started.exchange(true)) return 0;
    const int ret =
        tal_thread_start({10240, 2, "dp_eng_init_task"}, [param] { __dp_engine_init_task(param); });
    if (ret != 0) PR_ERR("start __dp_engine_init_task thread fails %d", ret);
    return ret;
}
