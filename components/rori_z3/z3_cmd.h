// A command to a Zigbee device on its way to the function that makes frames of it.
// command/data_down.h is where it comes in.
#pragma once

#include <cstdint>
#include <string>

#include "gw_cntl/dp_types.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

struct Z3_CMD_S {  // exactly one is set; valid for the call
    const DP_OBJ_CMD_S* obj = nullptr;
    const DP_RAW_CMD_S* raw = nullptr;

    DTT_TYPE_E dtt_tp() const { return obj ? obj->dtt_tp : raw->dtt_tp; }
    bool is_scene() const { return dtt_tp() == DTT_SCT_SCENE; }
    const std::string& cid() const { return obj ? obj->cid : raw->cid; }
    const std::string& mb_id() const { return obj ? obj->mb_id : raw->mb_id; }
};

// `frame` comes with its address, group and flags; the encoder fills in the rest.
using Z3_ENCODER = int (*)(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame);

// A scene is made by showing it, and no door may open for that: a lock is only booked.
inline bool rori_z3_is_lock_in_scene(uint32_t uddd, const Z3_CMD_S& cmd) {
    return cmd.is_scene() && rori_z3_uddd_category(uddd) == Z3_CAT_LOCK;
}
