// The sweep: who is asked for a sign of life, and when.
//
// One device at each pace, so that a sweep over up to nine takes some ten seconds
// and the radio stays free. Offline ones are asked ever more rarely.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "subdev/subdev_core.h"

struct HB_STEP_S {
    std::string ask;  // empty: nobody
    int64_t wait_ms = 0;
};

// For one thread. It never waits: the caller asks and waits as each step says.
class HbSweep final {
public:
    HB_STEP_S step(int64_t now_ms);

private:
    bool is_held();
    void update_pace(int64_t now_ms);
    void collect_exhausted(int64_t now_ms);
    std::optional<HB_STEP_S> visit(SUBDEV_NODE_S& node, int64_t now_ms);

    SUBDEV_ITER_S iter_;
    int64_t begin_ms_ = 0;  // of this sweep
    bool met_due_ = false;  // in this sweep
    uint32_t held_steps_ = 0;

    std::optional<int64_t> paced_ms_;
    uint32_t pace_ms_ = 0;
    uint32_t logged_num_ = 0;

    uint32_t exhausted_ = 0;  // last questions whose collection is still to come
    int64_t exhausted_ms_ = 0;
};

int hb_sweep_start();  // the thread "heartbeat"
