// A translation file: the JSON document that tells how one model of device is driven.
//
// Its rules tie each DP to a command, an attribute or an event of a cluster. "Down"
// is from DP to frame, "up" the way back. All that the file holds is read once, at
// the load; after that it never changes, and any thread may use it.
//
// Members have the names of their JSON keys. tools/cloud/mister_file.h is a whole one.
#pragma once

#include <compare>
#include <map>
#include <memory>
#include <string_view>

#include "dp_engine/file/description.h"
#include "dp_engine/file/expand_data.h"
#include "dp_engine/file/format.h"
#include "dp_engine/file/pro_data.h"

enum MT_SUB_TYPE_E : uint8_t { MT_COMMAND = 1, MT_ATTRIBUTE = 2, MT_EVENT = 3 };

// A rule's "Act" is 1 or 2 for a command, 3 to 6 for an attribute, 6 or 7 for an event; with any
// other the file is refused. Those without a name here only travel with the frame.
constexpr uint32_t MT_ACT_INVOKE = 1, MT_ACT_READ = 3, MT_ACT_WRITE = 4;

// As "SID" of a command: down, the value is the command; up, all without a rule of their own.
constexpr uint32_t MT_ANY_COMMAND = 0xFF;

struct TRANS_KEY_S {
    uint16_t EPID = 0;
    uint32_t CID = 0;  // a cluster word: the maker's code or 0, then the cluster's id
    uint8_t SType = 0;
    uint32_t SID = 0;

    auto operator<=>(const TRANS_KEY_S&) const = default;
    std::string text() const;  // "0001_00000006_02_00000000"
};

struct TRANSITION_NODE_T {
    TRANS_KEY_S key;
    uint32_t Act = 0;
    MT_FORMAT_S MFmt;
    uint32_t DPID = 0;
    uint32_t DPType = 0;         // DP_PROP_TP_E up to 4, then 5: raw
    uint32_t cluster_MName = 0;  // the number of the function that converts down
    uint32_t dp_MName = 0;       // and up
    EXPAND_S Exp;                // or else this does
};

struct MT_SUB_MEMBER_T {
    uint16_t EPID = 0;
    uint32_t CID = 0;
    uint32_t SID = 0;
};

struct MT_SUB_GROUP_T {
    uint16_t Min = 0;
    uint16_t Max = 0;
    uint8_t SType = 0;
    std::vector<MT_SUB_MEMBER_T> members;
};
using MT_SUB_LIST_T = std::vector<MT_SUB_GROUP_T>;

struct MT_READ_ITEM_T {
    uint16_t EPID = 0;
    uint32_t CID = 0;
    uint32_t AID = 0;
    uint8_t AType = 0;
    std::string AName;
};
using MT_READ_TABLE_T = std::vector<MT_READ_ITEM_T>;

struct MATTER_DP_T {
    std::string file_key;
    uint16_t VID = 0;
    uint16_t MPID = 0;
    uint8_t PS = 255;  // power source; 255: not given
    std::string TPID;
    std::string FVer;
    std::string EVer;

    // Rules with one index keep the order of the file.
    std::multimap<uint32_t, TRANSITION_NODE_T> down_list;  // by DP id
    std::multimap<TRANS_KEY_S, TRANSITION_NODE_T> up_list;
    std::map<uint32_t, TRANS_KEY_S> attribute_of_dp;  // the first that reports it

    // A broken one of the first three is left out.
    std::optional<MT_DES_T> mt_des;
    MT_SUB_LIST_T subscribe_list;
    ZG_PRO_DATA_T pro_data;
    MT_READ_TABLE_T read_table;
};
using TRANS_FILE_PTR = std::shared_ptr<const MATTER_DP_T>;

// -8: no JSON; DP_NO_KEY: its head is incomplete; -1: no rule, a bad one, more than
// 100 in a direction, or a bad read table.
int trans_file_parse(std::string_view text, std::string_view file_key, TRANS_FILE_PTR& out);
