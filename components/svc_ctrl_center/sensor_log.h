// When each alarm sensor last fired.
#pragma once

#include <string_view>

int rori_cc_sensor_init();
int rori_cc_sensor_category_check(std::string_view category);  // 1: one of sensors, else 0
