#include "svc_ctrl_center/mirror/std_value.h"

#include "runtime/tal_log.h"
#include "svc_ctrl_center/mirror/dp_strategy.h"

int ctrl_std_value(const RORI_CTRL_PROD_STD_S& prod, const RORI_CTRL_STD_DP_CFG_S& entry,
                   const RORI_DEV_DATA_S& dev, const TY_CTRL_DEV_DP_S& dp,
                   TY_CTRL_DP_VALUE& value) {
    // Schema and product are fetched apart, and may disagree on the DP's type.
    TY_CTRL_DP_VALUE own;
    if (const int ret = rori_ctrl_dp_value_copy(entry.dp_tp, dp.value, own)) return ret;

    TY_STRATEGY_PARAM_S param = {{}, entry.dp_tp, entry.prop_tp, TY_STRATEGY_TO_STD, &prod, &dev};
    if (entry.stat_strategy) param.strategy_value = *entry.stat_strategy;
    TY_CTRL_DP_VALUE converted;
    const int ret = rori_strategy_code_convert(entry.strategy_code, param, own, converted);
    if (ret == OPRT_OK)
        value = std::move(converted);
    else if (ret == OPRT_NOT_FOUND && entry.dp_tp == entry.prop_tp)
        value = std::move(own);
    else
        return ret;
    return OPRT_OK;
}

std::vector<const TY_CTRL_DEV_DP_S*> ctrl_switch_dps(const RORI_CTRL_PROD_STD_S& prod,
                                                     const RORI_DEV_DATA_S& dev) {
    std::vector<const TY_CTRL_DEV_DP_S*> switches;
    for (size_t i = 0; i < prod.switch_dp.size(); ++i) {
        const TY_CTRL_DEV_DP_S* dp = dev.find_dp(prod.switch_dp[i]);
        if (!dp)
            PR_DEBUG("id:%s not find switch_dp[%zu]: %d", dev.dev_if.id.c_str(), i,
                     prod.switch_dp[i]);
        else if (dp->type != PROP_BOOL)
            PR_DEBUG("id:%s switch_dp[%zu]:%d type:%d, is not bool", dev.dev_if.id.c_str(), i,
                     dp->dp_id, dp->type);
        else
            switches.push_back(dp);
    }
    return switches;
}

std::optional<bool> __get_dev_switch_stat(const RORI_CTRL_PROD_STD_S& prod,
                                          const RORI_DEV_DATA_S& dev, uint8_t but_dp_id) {
    std::optional<bool> on;
    for (const TY_CTRL_DEV_DP_S* dp : ctrl_switch_dps(prod, dev))
        if (dp->dp_id != but_dp_id) on = on.value_or(false) || dp->value == TY_CTRL_DP_VALUE(true);
    return on;
}
