// All weak: a test may replace one of them alone.
#include "runtime/plat_clock.h"

#include <chrono>

[[gnu::weak]] int64_t plat_now_ms() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

[[gnu::weak]] int64_t plat_real_ms(int64_t ms) {
    return ms;
}

[[gnu::weak]] int64_t plat_peer_ms(int64_t ms) {
    return ms;
}
