// The application kit has a clock of its own. This ties it to the tests' clock.
#include "ravlo_cxx/timeUtils.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"

int64_t timeUtils_getTickUs() {
    return plat_now_ms() * 1000;
}

int timeUtils_sleepUs(int64_t us) {
    tal_system_sleep(uint32_t(us / 1000));
    return 0;
}

int64_t timeUtils_realMs(int64_t ms) {
    return plat_real_ms(ms);
}
