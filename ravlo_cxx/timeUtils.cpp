#include "ravlo_cxx/timeUtils.h"

#include <sys/select.h>
#include <sys/time.h>

#include "ravlo_cxx/console.h"

namespace {

constexpr int64_t SECOND_US = 1'000'000;

}  // namespace

int64_t timeUtils_getTickUs() {
    timeval now{};
    KIT_ASSERT(!gettimeofday(&now, nullptr));
    return static_cast<int64_t>(now.tv_sec) * SECOND_US + now.tv_usec;
}

int timeUtils_sleepUs(int64_t us) {
    timeval span{};
    span.tv_sec = static_cast<time_t>(us / SECOND_US);
    span.tv_usec = static_cast<suseconds_t>(us % SECOND_US);
    return select(0, nullptr, nullptr, nullptr, &span);
}

int64_t timeUtils_realMs(int64_t ms) {
    return ms;
}
