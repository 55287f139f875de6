// Strategies: how a device's value becomes a standard one, and back.
#pragma once

#include <cstdint>
#include <string_view>

#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/mirror/products.h"

enum TY_STRATEGY_DIRECT_E : uint8_t { TY_STRATEGY_TO_STD = 0, TY_STRATEGY_TO_DEV = 1 };

struct TY_STRATEGY_PARAM_S {
    std::string_view strategy_value;  // the entry's text for this direction
    TY_CTRL_PROP_TP src_tp = PROP_BOOL;
    TY_CTRL_PROP_TP dst_tp = PROP_BOOL;
    TY_STRATEGY_DIRECT_E direct = TY_STRATEGY_TO_STD;
    const RORI_CTRL_PROD_STD_S* p_prod = nullptr;
    const RORI_DEV_DATA_S* p_dev_data = nullptr;  // has the whole report; may be null for commands
};

int rori_strategy_code_convert_init();
// Called with no lock held. -6: no strategy has that code.
int rori_strategy_code_convert(std::string_view strategy_code, const TY_STRATEGY_PARAM_S& param,
                               const TY_CTRL_DP_VALUE& src, TY_CTRL_DP_VALUE& dst);
