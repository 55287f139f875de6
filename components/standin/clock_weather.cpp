// The panel has no alarm clocks and knows no weather.
#include "panel_services/clock.h"
#include "panel_services/weather.h"

int rori_weather_init() {
    return 0;
}

int rori_iot_clock_init(TY_CLOCK_EVENT_CB) {
    return 0;
}
