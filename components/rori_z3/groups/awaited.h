// One frame of the Groups or Scenes cluster, and the wait for its answer.
//
// Only confirmed.cpp sends this way, and sees to it that one waits at a time.
// rori_z3_grp_sce_answer, of confirmed.h, is the other end.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// An answer must match all of this. Not the endpoint: the host may choose another.
struct Z3_GRP_SCE_REQUEST_S {
    std::string dev_id;
    uint16_t cluster = 0;
    uint8_t cmd_id = 0;
    uint16_t group = 0;
    uint8_t scene = 0;       // 0 on the Groups cluster
    bool is_button = false;  // binds a panel's button, and every failure is a refusal
    std::shared_ptr<std::vector<uint8_t>> rest = {};  // gets what the answer tells besides
};

// The failure of `send`, or the outcome as in confirmed.h.
int rori_z3_grp_sce_confirm(const Z3_GRP_SCE_REQUEST_S& request, uint32_t timeout_ms,
                            const std::function<int()>& send);
