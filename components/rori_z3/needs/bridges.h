// Other makers' devices behind a bridge. All of this may send.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "gw_cntl/dp_types.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

struct TRD_DEV_HEAD_S {
    uint8_t type = 0;
    std::vector<uint8_t> addr = {};
};
// `head_len`: how many bytes at the start of `payload` address the child.
int rori_reliable_trd_get_dev_id(std::string_view parent_id, std::span<const uint8_t> payload,
                                 std::string& child_id, size_t& head_len);
int rori_reliable_trd_send_rsp(std::string_view parent_id, const TRD_DEV_HEAD_S& head);
int rori_reliable_trd_clean_list(std::string_view parent_id);
int rori_reliable_trd_dp_down(std::string_view child_id, std::span<const uint8_t> records);
int rori_reliable_trd_dev_del_match(std::string_view child_id);
int rori_reliable_trd_father_check(std::string_view child_id);

// Each hook may be empty.
struct RELIABLE_TRD_OPS_S {
    std::function<void(const TY_Z3_DEV_IF_S& dev, uint32_t uddd, std::string_view version)> join;
    std::function<void(std::string_view dev_id)> heard;
    std::function<void(std::string_view dev_id, std::string_view version)> version;  // a new one
    std::function<void(std::string_view dev_id)> upgrade_progress;
    std::function<void()> tick;  // each second of the status queries after the start
    std::function<void(std::string_view dev_id, std::span<const OBJ_DP_S> dps)> obj_report;
    std::function<void(std::string_view dev_id)> del;
};
const RELIABLE_TRD_OPS_S& rori_reliable_trd_get_ops();
