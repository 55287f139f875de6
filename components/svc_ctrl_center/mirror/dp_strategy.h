// Strategies: how a device's value becomes a standard one, and back.
//
// A product's entry names its strategy: a table of enum values, one of a lamp's hexadecimal
// texts, or a scale of Matter lamps. Call from any thread.
#pragma once

#include <cstdint>
#include <functional>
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

// `dst` is written on success only. -1: a Matter colour text that is none; -2: types that it
// doesn't convert, or a value that the other side can't hold; -6: a DP that it also needs is
// missing; -8: `strategy_value` doesn't have the value.
using TY_STRATEGY_CB = std::function<int(const TY_STRATEGY_PARAM_S& param,
                                         const TY_CTRL_DP_VALUE& src, TY_CTRL_DP_VALUE& dst)>;

int rori_strategy_code_convert_init();  // registers the nine that products know
int rori_strategy_code_register(std::string_view code, TY_STRATEGY_CB handler);  // -2: there are 10

// Called with no lock held. -6: no strategy has that code.
int rori_strategy_code_convert(std::string_view strategy_code, const TY_STRATEGY_PARAM_S& param,
                               const TY_CTRL_DP_VALUE& src, TY_CTRL_DP_VALUE& dst);
