// There are no strategies, so values of equal types pass unchanged; and no log of sensors.
#include "svc_ctrl_center/dp_strategy.h"

#include "runtime/types.h"
#include "svc_ctrl_center/sensor_log.h"

int rori_strategy_code_convert_init() {
    return OPRT_OK;
}

int rori_strategy_code_convert(std::string_view, const TY_STRATEGY_PARAM_S&,
                               const TY_CTRL_DP_VALUE&, TY_CTRL_DP_VALUE&) {
    return OPRT_NOT_FOUND;
}

int rori_cc_sensor_init() {
    return OPRT_OK;
}

int rori_cc_sensor_category_check(std::string_view) {
    return 0;
}
