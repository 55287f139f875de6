#include "runtime/plat_wait.h"

#include <algorithm>
#include <climits>

int plat_poll(std::span<pollfd> fds, int64_t timeout_ms) {
    if (timeout_ms <= 0) return ::poll(fds.data(), fds.size(), timeout_ms < 0 ? -1 : 0);
    const int64_t until_ms = plat_now_ms() + timeout_ms;
    for (int64_t left_ms = timeout_ms; left_ms > 0; left_ms = until_ms - plat_now_ms()) {
        const int real_ms = int(std::min<int64_t>(plat_real_ms(left_ms), INT_MAX));
        if (const int ready = ::poll(fds.data(), fds.size(), real_ms); ready != 0) return ready;
    }
    return 0;
}
