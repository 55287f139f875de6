// What surrounds the commands and reports of the device layer, played by the test:
// the host, the cloud, and the services above. Engine and registry are real.
//
// The clock stands still, and a pause takes no time. All that leaves the layer is
// one list of texts:
//
//   "0006:01 ep2"             a frame: cluster, command, endpoint
//   "EF00:00 g7 0101000101"   ... to group 7, or "all"; then its payload
//   "{"1":true} sync"         a message to the cloud
//   "queue 0101000101"        a call of a neighbour
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <map>
#include <set>

#include "rori_z3/z3_cmd.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

using TEXTS = std::vector<std::string>;
using DPS = std::vector<OBJ_DP_S>;

constexpr char DEV[] = "a001000000000001";
constexpr char OTHER[] = "a001000000000002";
constexpr char CHILD[] = "a001000000000001-v-0007";

constexpr uint32_t MODULE = 0x200 | UDDD_TY_PRO;
constexpr uint32_t RELIABLE_MODULE = MODULE | UDDD_RELIABLE_VER_1;
constexpr uint32_t LOCK = 0x900 | UDDD_TY_PRO | UDDD_RELIABLE_VER_1 | UDDD_ENCRYPT;
constexpr uint32_t STD_RELIABLE = 0x200 | UDDD_STD_DP | UDDD_RELIABLE_VER_1 | UDDD_RELIABLE;
constexpr uint32_t BRIDGE_CHILD = 0x20080 | UDDD_TY_PRO | UDDD_RELIABLE_VER_1;
constexpr uint32_t ZLL_LAMP = 0x10180;
constexpr uint32_t THREE_GANGS = 0x32A;

// 1 to 3 bool, 4 value, 5 text, 6 enum, 7 bitmap, 8 raw.
extern const char SCHEMA[];

// Change it only while the layer rests.
struct COMMAND_WORLD_S {
    bool sends_fail = false;
    std::function<void(const TY_APS_FRAME_S&)> on_frame;  // in the sender's thread
    std::function<void()> on_report;                      // in the application's hook
    TY_APS_FRAME_S last_frame;

    bool has_script = false;
    int encoder_result = 0;
    bool is_restoring = false;
    bool is_permit_open = false;
    std::string user_device;
    std::string new_device;  // of a replacement
    std::map<uint16_t, TEXTS> group_flags;
    std::function<void(std::string_view, std::string_view)> on_group_member;
};
COMMAND_WORLD_S& command_world();

void world_open(const TempDir& dir);
void add(const std::string& id, uint32_t uddd, uint32_t uddd2 = 0, const char* schema = SCHEMA);
TEXTS out();  // since the last call

TY_APS_FRAME_S frame_of(std::string_view dev_id, uint16_t cluster = 0, uint8_t cmd_id = 0,
                        std::string_view hex = {});
void device_says(std::string_view dev_id, uint16_t cluster, uint8_t cmd_id, std::string_view hex);

int command(const DPS& dps, DTT_TYPE_E type = DTT_SCT_UNC, const char* group = "",
            const char* dev_id = DEV);
int raw_command(uint8_t dpid, std::vector<uint8_t> bytes, DTT_TYPE_E type = DTT_SCT_UNC);

inline OBJ_DP_S on(uint8_t dpid, int32_t value = 1) {
    return dp_make(dpid, PROP_BOOL, value);
}
inline OBJ_DP_S number(uint8_t dpid, int32_t value) {
    return dp_make(dpid, PROP_VALUE, value);
}

class Commands : public testing::Test {
protected:
    Commands() {
        clock_stop();
        world_open(dir_);
    }

    COMMAND_WORLD_S& world_ = command_world();
    TempDir dir_;
};
