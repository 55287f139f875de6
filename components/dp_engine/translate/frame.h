// What a translation makes and takes: frames in the data model of clusters, which
// know no radio, and the DPs that come out of them.
#pragma once

#include "dp_engine/convert/values.h"
#include "dp_engine/file/trans_file.h"

struct MATTER_ATTR_T {
    uint32_t aid = 0;
    uint32_t atype = 0;  // of one to write: the "T" of its format
    MT_DATA_T value = {};
};

struct MATTER_FRAME_T {
    std::string nodeId = {};  // the device's id
    uint32_t cid = 0;         // a cluster word
    uint16_t ep = 0;
    uint8_t subTp = 0;  // MT_SUB_TYPE_E
    uint32_t action = 0;
    uint32_t cmd = 0;                       // of a command
    uint32_t evt = 0;                       // of an event
    std::vector<uint8_t> msg = {};          // of both
    std::vector<MATTER_ATTR_T> attrs = {};  // of the third kind
    MT_FORMAT_S fmt = {};                   // of its first rule
    uint8_t dpid = 0;                       // that it was made of
};
using MATTER_FRAMES = std::vector<MATTER_FRAME_T>;

struct TRANS_RAW_DP_T {
    uint8_t dpid = 0;
    std::vector<uint8_t> data = {};
};

struct TRANS_DPS_S {
    std::vector<OBJ_DP_S> objects;
    std::vector<TRANS_RAW_DP_T> raws;

    bool empty() const { return objects.empty() && raws.empty(); }
};
