// No phone apps on the LAN: nobody asks for what is registered here.
#include "gw_cntl/needs.h"
#include "svc_devos/needs.h"

int lan_pro_cntl_ext_pro_register(std::string_view, LAN_EXT_PRO_CB) {
    return 0;
}

int lan_pro_cntl_close_all() {
    return 0;
}

int lan_pro_cntl_get_ext_cmd_param(LAN_EXT_CMD_PARAM_S&) {
    return -1;
}

int lan_pro_cntl_send_to_socket(int, uint32_t, uint32_t, uint32_t, std::string_view) {
    return -5378;
}
