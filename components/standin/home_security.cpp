// An alarm system that is never armed.
#include "runtime/types.h"
#include "svc_gw_base/needs.h"

int home_security_init() {
    return OPRT_OK;
}

int home_security_get_alarm_flag() {
    return 0;
}

int home_security_alarm_flag_migrate() {
    return OPRT_OK;
}

int home_security_clear_save_data() {
    return OPRT_OK;
}

int rori_iot_home_secruity_get_alarm_info(HOME_SECURITY_ALARM_INFO_S& info) {
    info = {.alarm_mode = "0"};
    return OPRT_OK;
}
