// No other gateway on the LAN, so this one may always act.
#include "runtime/types.h"
#include "svc_gw_base/needs.h"

int lan_dev_base_module_init(std::string_view) {
    return OPRT_OK;
}

int lan_dev_base_is_local_ctrl_allowed() {
    return 1;
}
