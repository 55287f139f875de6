// The two sides of one conversion: a DP's value, and its bytes in a frame.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "gw_cntl/dp_types.h"

struct DP_DATA_T {
    OBJ_DP_S mt_obj_dp = {};  // of a raw DP only the id counts
    bool is_raw = false;
    std::vector<uint8_t> raw = {};

    bool is_text() const { return !is_raw && mt_obj_dp.type == PROP_STR; }
    bool is_number() const { return !is_raw && !is_text() && mt_obj_dp.type <= PROP_BITMAP; }
    int32_t number() const { return dp_number(mt_obj_dp); }
    void set_number(int32_t number) { mt_obj_dp = dp_make(mt_obj_dp.dpid, mt_obj_dp.type, number); }
};

// What stands before a text in the place of its length, which depends on the radio.
constexpr uint8_t MT_TEXT_MARKER = '0';

struct MT_DATA_T {
    std::vector<uint8_t> payload = {};
    bool has_marker = false;             // if this is a text, its first byte is no part of it
    std::optional<uint32_t> event = {};  // not bytes at all, but the id of an event
};
