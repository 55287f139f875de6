/*
 * Accepts or refuses a registration by its arguments alone; the handler is tested for being
 * callable but is not kept.
 */
#include "subdev/services/gw_weather.h"

#include "runtime/tal_log.h"

int gw_weather_init(uint8_t type, const WEATHER_RESULT_CB& take) {
    if (type <= WEATHER_TYPE_MAX && take) return 0;
    PR_ERR("param is invalid.");
    return OPRT_INVALID_PARM;
}

int rori_svc_realtime_weather_request(const ZIGBEE_WEATHER_REQ_S&) {
    PR_ERR("weather is not init.");
    return OPRT_COM_ERROR;
}
