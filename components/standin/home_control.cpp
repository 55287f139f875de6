// The panel mirrors no home.
#include "home_control/home_init.h"
#include "panel_svc/cc_c_utils_init.h"
#include "panel_svc/rori_base_event.h"
#include "svc_ctrl_center/ability.h"

int rori_home_control_init(const RORI_HOME_CTRL_CFG_S&, const RORI_HOME_CTRL_INIT_CBS_S&) {
    const int ret = rori_base_event_init();
    return ret != OPRT_OK ? ret : rori_ctrl_utils_init();
}

int ability_rule_category_add(std::string_view) {
    return OPRT_OK;
}
