// Between the mirror's standard DPs and a user's terms, by the device's category. Pure.
//
// The table RULES lists the DPs that get another code or form. All others are common: they
// are shown and sent as they stand.
#pragma once

#include <cstdint>
#include <string_view>

#include "home_control/home_dp.h"
#include "svc_ctrl_center/mirror/views.h"

// Its code in a user's terms; valid as long as `std_dp`.
std::string_view home_ctrl_shown_code(std::string_view category,
                                      const TY_CTRL_CENTER_STD_DP_S& std_dp);

RORI_HOME_CTRL_DP_S __dp_convertion_from_std_dp(std::string_view category,
                                                const TY_CTRL_CENTER_STD_DP_S& std_dp);
RORI_HOME_CTRL_DP_S rori_home_ctrl_dev_dp_convert_common(const TY_CTRL_CENTER_STD_DP_S& std_dp);

// What to send for a value in the form that `std_dp` of `dev` is shown in. -2: it has another
// form or is out of range; -6: a type that can't be sent, such as a bitmap.
int rori_home_ctrl_fill_std_dp(const TY_CTRL_CENTER_STD_DP_S& std_dp,
                               const RORI_HOME_CTRL_VALUE& dp_value,
                               const TY_CTRL_CENTER_DEV_S& dev, TY_CTRL_STD_DP_S& std_data);
int rori_home_ctrl_dev_dp_send_common(const TY_CTRL_CENTER_STD_DP_S& std_dp,
                                      const RORI_HOME_CTRL_VALUE& dp_value,
                                      TY_CTRL_STD_DP_S& std_data);

// A bool, number, string or enum as the mirror holds it; no value if it is not of that type.
TY_CTRL_DP_VALUE home_ctrl_plain_value(TY_CTRL_PROP_TP type, const RORI_HOME_CTRL_VALUE& value);

// `min` is `min_percent` and `max` is 100 %. What lies beyond either end counts as that end.
int32_t rori_home_ctrl_val_to_percent(int32_t value, int32_t min_percent, int32_t max, int32_t min);
int32_t rori_home_ctrl_percent_to_val(int32_t percent, int32_t min_percent, int32_t max,
                                      int32_t min);
