// What a translation file says to the radio side ("ProData"): which endpoint
// carries which DP, and what to read, write and configure when a device is bound.
//
// Each table stands alone: a broken one fails only who uses it. Pure.
//
// Results: 0; -1 the file has no such text, or it is no JSON; DP_NO_KEY the table
// is absent or broken.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "runtime/types.h"

// In all three, `c_id` is a cluster word: the maker's code, then the cluster's id.
struct ZG_READ_ITEM_T {
    uint8_t d_ep = 0;
    uint32_t c_id = 0;
    std::vector<uint16_t> read_attr;
};

struct ZG_WRITE_ITEM_T {
    uint8_t d_ep = 0;
    uint32_t c_id = 0;
    uint16_t a_id = 0;
    uint8_t type = 0;
    std::string val;  // hexadecimal, in the frame's order
};

struct ZG_REP_ITEM_T {
    uint8_t d_ep = 0;
    uint32_t c_id = 0;
    uint16_t a_id = 0;
    uint16_t min = 0;  // seconds
    uint16_t max = 0;
    uint8_t type = 0;
    std::string val;  // the change that is worth a report
};

// A lookup fails for the members that it needs, and no others.
struct ZG_EP_ITEM_T {
    std::optional<uint8_t> EPID;
    std::optional<uint8_t> GIndx;  // what a group command adds to its group id
    std::vector<uint8_t> DPIDs;    // empty: broken
};

template <class ITEM>
struct ZG_TABLE_T {
    int error = OPRT_COM_ERROR;
    std::vector<ITEM> items = {};
};

struct ZG_PRO_DATA_T {
    std::optional<std::string> text = {};
    ZG_TABLE_T<ZG_EP_ITEM_T> EPs = {};
    ZG_TABLE_T<ZG_READ_ITEM_T> RTable = {};
    ZG_TABLE_T<ZG_WRITE_ITEM_T> WTable = {};
    ZG_TABLE_T<ZG_REP_ITEM_T> CTable = {};
};

ZG_PRO_DATA_T pro_data_parse(std::string text);

// Of the last endpoint that lists the DP; -1 when none does.
int pro_data_ep_of_dp(const ZG_PRO_DATA_T& data, uint8_t dpid, uint8_t& endpoint);
int pro_data_grp_index_of_dp(const ZG_PRO_DATA_T& data, uint8_t dpid, uint8_t& index);

int pro_data_endpoints(const ZG_PRO_DATA_T& data, std::vector<uint8_t>& endpoints);  // each once
int pro_data_grp_indexes(const ZG_PRO_DATA_T& data, uint8_t endpoint, std::vector<int>& indexes);
