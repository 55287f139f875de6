// The steps of a start: one after the other until one fails.
#pragma once

#include <functional>
#include <span>

#include "runtime/tal_log.h"

struct STEP_S {
    const char* failure;  // the log text up to the code
    std::function<int()> run;
};

// 0, or the code of the step that failed.
inline int run_steps(std::span<const STEP_S> steps) {
    for (const STEP_S& step : steps) {
        const int ret = step.run();
        if (ret == 0) continue;
        PR_ERR("%s%d", step.failure, ret);
        return ret;
    }
    return 0;
}

// The same from the step `done` on, which it moves past each that succeeds.
inline int resume_steps(std::span<const STEP_S> steps, size_t& done) {
    for (; done < steps.size(); ++done)
        if (const int ret = run_steps(steps.subspan(done, 1)); ret != 0) return ret;
    return 0;
}
