// What the next scene is made of.
//
// A scene comes in two steps: commands of the type DTT_SCT_SCENE put each device
// into the wanted state, then confirmed.h has it stored. In between, this list
// knows which endpoints the commands have touched, and keeps the DPs of devices
// that want them inside Add Scene.
//
// The whole list ends 30 s after its last booking or hold, so that an abandoned
// scene is no part of the next one. Call from any thread; nothing waits.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "rori_z3/z3_cmd.h"

struct Z3_SCENE_DEV_S {
    struct COPY_S {
        uint8_t dpid;
        std::vector<uint8_t> record;  // see dp_record.h
    };
    std::vector<uint8_t> endpoints;        // each once, and 8 at most
    std::vector<COPY_S> objects;           // the newest last
    std::vector<COPY_S> raws;              // the newest first
    std::vector<OBJ_DP_S> told;            // what the device is to show, each DP once
    std::vector<TY_APS_FRAME_S> commands;  // by which it was told
};

int __update_sce_list(std::string_view dev_id, std::span<const uint8_t> endpoints);  // -2: no id
inline int __update_sce_list(std::string_view dev_id, uint8_t endpoint) {
    return __update_sce_list(dev_id, {&endpoint, 1});
}

// Only for a device that is booked: what wasn't sent is no part of a scene.
void rori_z3_sce_told(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                      std::span<const TY_APS_FRAME_S> commands);

// A copy replaces the one of the same DP. -4: a struct or an array; -2: too long.
int rori_z3_sce_obj_dp_add(std::string_view dev_id, const OBJ_DP_S& dp);
int rori_z3_sce_raw_dp_add(std::string_view dev_id, const DP_RAW_CMD_S& raw);
// All DPs of a command; an object DP that can't be copied is left out.
int rori_z3_sce_dp_store(std::string_view dev_id, const Z3_CMD_S& cmd);

std::optional<Z3_SCENE_DEV_S> __get_sce_dev_ep(std::string_view dev_id);
void rori_z3_sce_dev_del(std::string_view dev_id);

// The list doesn't end while one of these lives.
class SceneListHold final {
public:
    SceneListHold();
    ~SceneListHold();
    SceneListHold(const SceneListHold&) = delete;
    SceneListHold& operator=(const SceneListHold&) = delete;
};
