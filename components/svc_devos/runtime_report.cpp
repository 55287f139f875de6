#include "svc_devos/runtime_report.h"

#include <cstdint>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_time.h"
#include "svc_rori_cloud/cloud_log.h"

namespace {

struct CPU_S {
    uint64_t busy = 0;
    uint64_t total = 0;
};
using CPUS = std::map<int, CPU_S>;  // by number; times since the system started

// Lines like "cpu0 user nice system idle iowait irq softirq steal ...". The
// line "cpu" sums all up.
CPUS read_cpus() {
    constexpr int FIELDS = 8;  // the rest is part of them
    constexpr int IDLE = 3;
    constexpr int IO_WAIT = 4;
    CPUS cpus;
    std::ifstream stat("/proc/stat");
    for (std::string line; std::getline(stat, line) && line.starts_with("cpu");) {
        std::istringstream in(line.substr(3));
        if (in.peek() == ' ') continue;
        int number = 0;
        in >> number;
        CPU_S& cpu = cpus[number];
        uint64_t ticks = 0;
        for (int field = 0; field < FIELDS && in >> ticks; ++field) {
            cpu.total += ticks;
            if (field != IDLE && field != IO_WAIT) cpu.busy += ticks;
        }
    }
    return cpus;
}

// "0:12%;1:7%", since the last report.
std::string cpu_usage() {
    static CPUS last;  // for the one thread that reports
    const CPUS now = read_cpus();
    std::string text;
    for (const auto& [number, cpu] : now) {
        const CPU_S& from = last[number];
        const uint64_t total = cpu.total - from.total;
        const uint64_t percent = total ? (cpu.busy - from.busy) * 100 / total : 0;
        if (!text.empty()) text += ';';
        text += std::to_string(number) + ":" + std::to_string(percent) + "%";
    }
    last = now;
    return text;
}

}  // namespace

void runtime_report() {
    int8_t rssi = 0;
    (void)rori_devos_get_rssi(rssi);  // 0 without a link
    const std::string cpu = cpu_usage();

    const JSON_PTR report(cJSON_CreateObject());
    cJSON_AddNumberToObject(report.get(), "time", uni_time_get_posix());
    cJSON_AddNumberToObject(report.get(), "sum-t", uni_time_get_sum_posix());
    cJSON_AddNumberToObject(report.get(), "mem", tal_system_get_free_heap_size());
    cJSON_AddStringToObject(report.get(), "tz", get_gw_cntl()->gw_ai.time_z.c_str());
    if (!cpu.empty()) cJSON_AddStringToObject(report.get(), "cpu", cpu.c_str());
    cJSON_AddNumberToObject(report.get(), "rssi", rssi);
    const std::string text = json_text(report);
    (void)online_log_runstat_pub(text);  // offline: the next one tells
    PR_DEBUG("health runtime report:%s", text.c_str());
}
