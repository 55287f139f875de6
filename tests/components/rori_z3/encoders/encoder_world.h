// One device behind the real dispatch, endpoint map and host link. The test plays
// the host, the registry and the services; pauses take no time.
//
// A frame is "endpoint cluster command payload", a group frame "@group cluster ...".
// The profile-wide commands are "read" and "write". Frames are joined by "; ".
#pragma once

#include <gmock/gmock.h>

#include <set>

#include "gw_cntl/dp_types.h"
#include "hex_bytes.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/z3_cmd.h"
#include "smart_frame/dp_model.h"
#include "tal_zigbee_host_slabs/host_message.h"

constexpr char DEVICE[] = "00124b0001020305";
using BYTES = std::vector<uint8_t>;

struct ENCODER_WORLD_S {
    uint32_t uddd2 = 0;
    std::set<size_t> failing_sends;  // counted from 0 in each command
    std::vector<std::string> flags;  // of every group
    std::vector<uint16_t> groups;    // the local ones that the device is in
    int service_result = 0;

    std::vector<TY_APS_FRAME_S> frames;  // of the last command
    std::vector<REX_LOCK_CMD_S> lock_commands;
    BYTES no_longer_repeated;  // DPs
    std::vector<OBJ_DP_S> reported;
    std::string log;
};
extern ENCODER_WORLD_S world;

using DPS = std::vector<OBJ_DP_S>;

inline OBJ_DP_S flag(uint8_t id, int32_t value) {
    return dp_make(id, PROP_BOOL, value);
}
inline OBJ_DP_S num(uint8_t id, int32_t value) {
    return dp_make(id, PROP_VALUE, value);
}
inline OBJ_DP_S pick(uint8_t id, int32_t value) {
    return dp_make(id, PROP_ENUM, value);
}
inline OBJ_DP_S str(uint8_t id, std::string text) {
    return dp_make_text(id, std::move(text));
}

struct SENT_S {
    std::string frames;
    int result = 0;
    bool operator==(const SENT_S&) const = default;
};
std::ostream& operator<<(std::ostream& out, const SENT_S& sent);

SENT_S send(uint32_t uddd, DPS dps, DTT_TYPE_E type = DTT_SCT_UNC, uint16_t group = 0);
SENT_S send_raw(uint32_t uddd, uint8_t dpid, BYTES data);

// Gives the device a schema of value DPs, and to those that aren't 0 their value.
void device_holds(const DPS& dps);

struct CASE_S {
    uint32_t uddd;
    DPS dps;
    std::string frames;
    int result = 0;
    const char* logged = "";
};
void expect_all(std::initializer_list<CASE_S> cases);
