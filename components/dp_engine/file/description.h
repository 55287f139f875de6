// What a translation file says about its device ("MTDes"): endpoints, their
// clusters, and the names by which the cloud knows the model. Pure.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct MT_FMT_ITEM_T {
    uint8_t T = 0;
    uint8_t L = 0;  // 255: of open length
};

struct MT_DES_CMD_T {
    uint32_t CmdID = 0;
    std::vector<MT_FMT_ITEM_T> fields;
};

struct MT_DES_ATTR_T {
    uint32_t AID = 0;
    int8_t AType = -1;  // -1: not given
    int64_t default_number = 0;
    std::string default_text;
};

struct MT_DES_CLUSTER_T {
    uint32_t CID = 0;
    uint8_t CType = 0;
    uint32_t FMap = 0;
    // A broken one of these is empty.
    std::vector<MT_DES_ATTR_T> attrs;
    std::vector<MT_DES_CMD_T> accepted;
    std::vector<MT_DES_CMD_T> generated;
};

struct MT_DES_EP_T {
    uint16_t EPID = 0;
    uint16_t MTDevID = 0;
    std::vector<MT_DES_CLUSTER_T> clusters;
};

struct MT_DES_T {
    std::string Basic;  // JSON text
    std::vector<MT_DES_EP_T> EPs;
};

// Of the file's tree. None when it is absent or broken.
std::optional<MT_DES_T> mt_des_parse(const cJSON* file);

// The last "pidKey" in the basic text: maker and model, joined by '_'. 0 or negative.
int __get_pid_key_from_basic(const MT_DES_T& des, std::string& pid_key);
