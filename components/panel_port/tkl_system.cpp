#include "panel_port/tkl_system.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <fstream>
#include <map>
#include <numeric>
#include <sstream>

namespace {

constexpr uint32_t SAMPLE_MS = 1000;
constexpr char WHOLE_MACHINE[] = "cpu";

struct TICKS_S {
    uint64_t all = 0;
    uint64_t idle = 0;
};
using SAMPLE = std::map<std::string, TICKS_S>;  // by the name of the line

SAMPLE parse_sample(const std::string& text) {
    constexpr size_t IDLE = 3;
    SAMPLE sample;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line) && line.starts_with("cpu");) {
        std::istringstream fields(line);
        std::string name;
        std::array<uint64_t, 7> ticks = {};  // user, nice, system, idle, iowait, irq, softirq
        fields >> name;
        for (uint64_t& count : ticks) fields >> count;
        if (fields)
            sample[name] = {std::accumulate(ticks.begin(), ticks.end(), uint64_t{0}), ticks[IDLE]};
    }
    return sample;
}

uint32_t busy_percent(const SAMPLE& before, const SAMPLE& after, const std::string& name) {
    const auto first = before.find(name), second = after.find(name);
    if (first == before.end() || second == after.end()) return 0;
    // The kernel lets some counters step back.
    const auto all = int64_t(second->second.all - first->second.all);
    const auto idle = int64_t(second->second.idle - first->second.idle);
    return all <= 0 ? 0 : uint32_t(std::clamp<int64_t>((all - idle) * 100 / all, 0, 100));
}

bool read_stat(std::string& text) {
    if (std::getline(std::ifstream("/proc/stat"), text, '\0')) return true;
    std::fputs("err:open /proc/stat\n", stderr);
    return false;
}

}  // namespace

int tkl_system_get_reset_reason(std::string* text) {
    if (text) *text = "unknown reset reason";
    return tal_system_get_reset_reason();
}

int cpu_usage_between(const std::string& before, const std::string& after, size_t cores,
                      std::vector<uint32_t>& usage) {
    const SAMPLE first = parse_sample(before), second = parse_sample(after);
    if (!first.contains(WHOLE_MACHINE) || !second.contains(WHOLE_MACHINE)) {
        std::fputs("err:sscanf\n", stderr);
        return OPRT_COM_ERROR;
    }
    usage.clear();
    for (size_t core = 0; core < cores; ++core)
        usage.push_back(busy_percent(first, second, "cpu" + std::to_string(core)));
    usage.push_back(busy_percent(first, second, WHOLE_MACHINE));
    return OPRT_OK;
}

int tkl_system_get_cpu_info(std::vector<uint32_t>& usage) {
    const long cores = sysconf(_SC_NPROCESSORS_CONF);
    std::string before, after;
    if (cores <= 0 || !read_stat(before)) return OPRT_COM_ERROR;
    tal_system_sleep(SAMPLE_MS);
    return read_stat(after) ? cpu_usage_between(before, after, cores, usage) : OPRT_COM_ERROR;
}
