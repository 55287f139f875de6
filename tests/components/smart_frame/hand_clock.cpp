// A clock that the test sets by hand.
#include "components/smart_frame/engine_world.h"
#include "runtime/plat_clock.h"

std::atomic<int64_t> hand_now_ms = 1'000'000;

int64_t plat_now_ms() {
    return hand_now_ms;
}
