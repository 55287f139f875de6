// Keeps one rule from flooding the devices. Pure: state and time in, verdict out.
//
// Runs are a second apart. A rule that runs every few seconds without end is held,
// tried again after 10 to 14 s, and then rests for 10 s. What triggers it while it
// rests is lost: so rules that chase each other come to rest too. Only what no rule can
// have caused, such as a door's report, is made good for after the rest. A deferred run is
// lost, too, if its devices were told something else since it was asked for.
//
//   idle      passes                     -> idle
//   idle      too soon, or too often     -> deferred
//   deferred  the second is over         -> idle, and it is detected again
//   deferred  the longer wait is over    -> retry, and it is detected again
//   retry     passes                     -> resting
//   retry     its conditions fail        -> idle
//   resting   detected after 10 s        -> idle
//   resting   detected, by no rule's work -> deferred, until the 10 s are over
#pragma once

#include <cstdint>
#include <optional>

enum FLOW_STATE_E : uint8_t { FLOW_IDLE = 0, FLOW_DEFERRED = 2, FLOW_RETRY = 3, FLOW_RESTING = 5 };

struct FLOW_S {
    FLOW_STATE_E state = FLOW_IDLE;
    std::optional<int64_t> last_ms;  // of the last run, on the steady clock
    // Since when it runs at the fast and at the slow pace.
    std::optional<int64_t> short_start_s;
    std::optional<int64_t> long_start_s;
};

struct FLOW_VERDICT_S {
    enum {
        run,
        hold,
        space,    // detect it again after `delay_ms`
        back_off  // retry after flow_back_off_ms
    } what;
    int64_t delay_ms = 0;
};

// For a rule that is about to run. A run is booked; a deferral is the caller's to
// book, once its timer runs. `from_outside`: no rule can have caused what triggers it.
FLOW_VERDICT_S flow_step(FLOW_S& flow, int64_t now_ms, bool from_outside = false);

// 10, 12 and 14 s in turn, so that rules that chase each other fall out of step.
constexpr int64_t flow_back_off_ms(uint32_t count) {
    return (count % 3 + 5) * int64_t{2000};
}
