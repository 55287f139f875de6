// No other gateway hears of mode and alarm.
#include "home_security/lan_security.h"

int lan_security_pub_sub_init(LAN_SECURITY_CBS_S) {
    return OPRT_OK;
}

int lan_security_mode_set(const LAN_SECURITY_MODE_S&) {
    return OPRT_OK;
}

int lan_alarm_state_set(const LAN_SECURITY_ALARM_S&) {
    return OPRT_OK;
}
