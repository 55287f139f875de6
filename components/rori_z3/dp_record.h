// The record in which a data point travels on the private cluster. Pure.
//
//   id   type   length (big-endian)   value
//   02   02     00 04                 00 00 01 2c      DP 2, the value 300
//
// Type 0 is a raw DP, any other the DP_PROP_TP_E plus 1. Numbers are big-endian.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "rori_z3/z3_cmd.h"
#include "runtime/bytes.h"

constexpr size_t Z3_DP_HEAD_BYTES = 4;
constexpr size_t Z3_DP_RECORDS_MAX_BYTES = 1130;
constexpr size_t Z3_DP_OBJECTS_MAX = 20;  // in a received frame

// --- writing

// Appends one record. -4: no type of a DP; -2: `out` would exceed the limit.
int __buildTyComProOneDpData(const OBJ_DP_S& dp, ByteWriter& out);
int __buildTyComProOneDpData(const DP_RAW_CMD_S& raw, ByteWriter& out);
// -1: no DP, or one of no type; -2 as above.
int rori_z3_com_pro_build_dps(const Z3_CMD_S& cmd, std::vector<uint8_t>& records);

// --- reading

struct Z3_DP_RECORD_S {
    uint8_t dpid = 0;
    uint8_t type = 0;
    std::span<const uint8_t> value;  // inside what was read

    bool is_raw() const { return type == 0; }
};
Z3_DP_RECORD_S rori_z3_dp_record_read(ByteReader& in);  // a cut one makes `in` bad

// -4: raw, or no type of a DP; -1: no value of its type. A text ends at its first NUL.
int rori_z3_dp_decode(const Z3_DP_RECORD_S& record, OBJ_DP_S& out);

struct Z3_DP_FRAME_S {
    std::vector<Z3_DP_RECORD_S> raws;
    std::vector<OBJ_DP_S> objects;
};
// All records or none; up to three bytes may follow the last. -2: one is cut; -1:
// too many object DPs; else as above.
int rori_z3_dp_frame_decode(std::span<const uint8_t> payload, Z3_DP_FRAME_S& out);
