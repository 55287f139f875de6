// The standard configuration of each product: which standard DPs it offers, and which of
// the device's own DPs carries each.
//
// Records never change, like those of devices.h. Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "svc_ctrl_center/std_dp.h"

// Several entries may have one code, and several one DP.
struct RORI_CTRL_STD_DP_CFG_S {
    std::string std_code;
    DP_TYPE_E type = T_OBJ;  // or T_RAW
    TY_CTRL_PROP_TP prop_tp = TY_CTRL_PROP_OTHER;
    TY_CTRL_PROP_S prop;
    TY_CTRL_DP_MODE_E mode = TY_CTRL_MODE_RW;
    std::string strategy_code;

    std::string dp_code;  // this and the next two: the device's DP
    uint8_t dp_id = 0;
    TY_CTRL_PROP_TP dp_tp = TY_CTRL_PROP_OTHER;

    std::optional<std::string> fun_strategy;   // for commands
    std::optional<std::string> stat_strategy;  // for reports
    std::vector<uint8_t> relate_dp;            // DPs that a command may set too
    bool operator==(const RORI_CTRL_STD_DP_CFG_S&) const = default;
};

struct RORI_CTRL_PROD_STD_S {
    std::string pid;
    std::string category;
    std::vector<uint8_t> switch_dp;  // what its shortcut switches
    bool if_remap = false;           // the cloud has given it a new category
    std::vector<RORI_CTRL_STD_DP_CFG_S> entries;
};
using RORI_CTRL_PROD_PTR = std::shared_ptr<const RORI_CTRL_PROD_STD_S>;

struct TY_CTRL_PID_CHANGE_S {
    std::string pid;
    bool is_category_changed = false;
};

// Null for none.
RORI_CTRL_PROD_PTR rori_ctrl_get_prod_unlock(std::string_view pid);
RORI_CTRL_PROD_PTR rori_ctrl_get_dev_prod(std::string_view dev_id);
std::vector<std::string> rori_ctrl_get_pids();

// Indexes into `entries`, at most `max`; none when nothing fits.
constexpr size_t TY_CTRL_STD_PER_DP_MAX = 5;
std::vector<size_t> rori_ctrl_get_std_idxs_by_dp_id_num(uint32_t dp_id,
                                                        const RORI_CTRL_PROD_STD_S& prod,
                                                        size_t max);
inline std::vector<size_t> rori_ctrl_get_std_idxs_by_dp_id(uint32_t dp_id,
                                                           const RORI_CTRL_PROD_STD_S& prod) {
    return rori_ctrl_get_std_idxs_by_dp_id_num(dp_id, prod, TY_CTRL_STD_PER_DP_MAX);
}
std::vector<size_t> rori_ctrl_get_std_idxs_by_std_code(std::string_view std_code,
                                                       const RORI_CTRL_PROD_STD_S& prod,
                                                       size_t max = SIZE_MAX);
std::optional<size_t> rori_ctrl_get_std_idx_by_dp_code(std::string_view dp_code,
                                                       const RORI_CTRL_PROD_STD_S& prod);

// --- from the cloud's JSON, or from the store; the caller stores it

// One product's item. `changes`, if any, learns of a product that was there and differs. Its
// switch list stays. -2: no product; -8: one with a range that can't be read.
int rori_ctrl_prod_std_add(const cJSON* item, std::vector<TY_CTRL_PID_CHANGE_S>* changes = nullptr);
// Its product information, which has the switch list. -6: no such product.
int rori_ctrl_prod_switch_dp_parse(std::string_view pid, const cJSON* info);
void ctrl_prod_erase(std::string_view pid);  // from the store too
