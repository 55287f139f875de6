// Temporary threads ("gw_pool_tmp%d"): for single runs that may take long.
//
//   gw_thread_pool_temp_get(jobs);
//   gw_thread_pool_temp_add(jobs, [] { compact_files(); });
//
// Runs of one handle keep their order and never overlap; handles run side by
// side. The two threads grow to eight; when all are busy, a run waits. One that
// takes more than five minutes is reported once ("gw.thrpl.time") and left alone.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>

#include "runtime/types.h"

struct THREAD_POOL_TEMP_CFG_S {
    uint8_t initial = 2;  // at least 1
    uint8_t maximum = 8;
};

// A sequence of runs. Waiting runs survive the handle.
struct GW_THRD_TEMP_S;
using GW_THRD_TEMP_HDL = std::shared_ptr<GW_THRD_TEMP_S>;
using THREAD_POOL_RUN_CB = std::function<void()>;

// What "gw.thrpl.time" carries.
struct THREAD_POOL_TIME_S {
    uint32_t count;        // runs waiting for the same handle
    const void* callback;  // that runs too long
    uint8_t kind;          // 2: a temporary thread
};

int gw_thread_pool_temp_init(const THREAD_POOL_TEMP_CFG_S& cfg);  // the first call decides
int gw_thread_pool_temp_get(GW_THRD_TEMP_HDL& out);
int gw_thread_pool_temp_add(const GW_THRD_TEMP_HDL& hdl, THREAD_POOL_RUN_CB callback);
int gw_thread_pool_temp_add_delay(const GW_THRD_TEMP_HDL& hdl, THREAD_POOL_RUN_CB callback,
                                  uint32_t delay_s);
// Told of each run that lasts too long, after the log line.
void gw_thread_pool_temp_set_long_run_cb(std::function<void(std::string_view text)> tell);
void gw_thread_pool_temp_dump();  // logs every temporary thread
