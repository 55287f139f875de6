// The system's services under the names of the panel's port. Clock, sleep and
// chance are the runtime's. Call from any thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "runtime/tal_os.h"

inline uint64_t tkl_system_get_millisecond() {
    return tal_system_get_millisecond();
}
inline uint64_t tkl_system_get_tick_count() {
    return tal_system_get_millisecond();
}
inline uint32_t tkl_system_get_random(uint32_t range) {
    return tal_system_get_random(range);
}
inline void tkl_system_sleep(uint32_t ms) {
    tal_system_sleep(ms);
}
inline void tkl_system_delay(uint32_t ms) {
    tal_system_sleep(ms);
}
inline void tkl_system_reset() {}  // the application reboots

int tkl_system_get_reset_reason(std::string* text = nullptr);  // 7: the board doesn't tell

// How busy the processors are during the next second, in percent: each core, then
// the whole machine. A core that is offline has 0.
int tkl_system_get_cpu_info(std::vector<uint32_t>& usage);
// The same between two texts of /proc/stat.
int cpu_usage_between(const std::string& before, const std::string& after, size_t cores,
                      std::vector<uint32_t>& usage);
