// Threads that modules share.
//
// Fixed threads ("gw_pool_fast%d", "gw_pool_nor%d"): a module gets one at its
// start, registers message callbacks and timer messages on it (msg_module.h),
// and from then on its work runs there, in turn with that of its neighbours.
// Several modules hold the same thread, so none may block it for long.
//
// Temporary threads ("gw_pool_tmp%d", two that grow to eight) take single runs
// that may last. Runs of one handle keep their order and never overlap; when
// all threads are busy, a run waits. A run of more than five minutes is
// reported once ("gw.thrpl.time") and left alone.
#pragma once

#include <sys/types.h>

#include <any>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "runtime/msg_module.h"
#include "runtime/types.h"

// --- fixed and dedicated threads ------------------------------------------------

enum THREAD_POOL_TYPE_E {
    THREAD_POOL_TYPE_FAST = 1,
    THREAD_POOL_TYPE_NORMAL = 2,
};

// A pool's thread lives as long as the process.
struct GW_THRD_POOL_S;
using GW_THRD_POOL_HDL = GW_THRD_POOL_S*;

int gw_thread_pool_init();  // the first use does it too
int gw_thread_pool_get(THREAD_POOL_TYPE_E type, std::string_view requester, GW_THRD_POOL_HDL& out);
int gw_thread_pool_get_self(const THREAD_CFG_S& cfg, GW_THRD_POOL_HDL& out);  // one of your own

int gw_thread_pool_reg_msgcb(GW_THRD_POOL_HDL hdl, MESSAGE_CB callback, uint16_t& id);
int gw_thread_pool_unreg_msgcb(GW_THRD_POOL_HDL hdl, uint16_t id);
int gw_thread_pool_post_msg(GW_THRD_POOL_HDL hdl, uint16_t id, std::any data = {});
int gw_thread_pool_post_msg_malloc(GW_THRD_POOL_HDL hdl, uint16_t id,
                                   std::span<const uint8_t> bytes);  // data: std::vector<uint8_t>
int gw_thread_pool_post_instancy_msg(GW_THRD_POOL_HDL hdl, uint16_t id, std::any data = {});

int gw_thread_pool_cr_tm_msg_hand(GW_THRD_POOL_HDL hdl, WORKQ_CB callback, TM_MSG_HANDLE& out);
int gw_thread_pool_start_tm_msg(GW_THRD_POOL_HDL hdl, const TM_MSG_HANDLE& timer, uint64_t ms,
                                TIMER_TYPE_E type);
int gw_thread_pool_stop_tm_msg(GW_THRD_POOL_HDL hdl, const TM_MSG_HANDLE& timer);
int gw_thread_pool_release_tm_msg(GW_THRD_POOL_HDL hdl, const TM_MSG_HANDLE& timer);

int gw_thread_pool_get_thread_id(GW_THRD_POOL_HDL hdl, pid_t& tid);
int gw_thread_pool_get_tid(pid_t& tid);                       // of the calling thread
const void* gw_thread_pool_get_cur_cb(GW_THRD_POOL_HDL hdl);  // null when idle
void gw_thread_pool_dump_all();                               // logs every pool thread

// --- temporary threads -------------------------------------------------------------

struct THREAD_POOL_TEMP_CFG_S {
    uint8_t initial = 2;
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

int gw_thread_pool_temp_init(const THREAD_POOL_TEMP_CFG_S& cfg);
int gw_thread_pool_temp_get(GW_THRD_TEMP_HDL& out);
int gw_thread_pool_temp_add(const GW_THRD_TEMP_HDL& hdl, THREAD_POOL_RUN_CB callback);
int gw_thread_pool_temp_add_delay(const GW_THRD_TEMP_HDL& hdl, THREAD_POOL_RUN_CB callback,
                                  uint32_t delay_s);
// Told of each run that lasts too long, after the log line.
void gw_thread_pool_temp_set_long_run_cb(std::function<void(std::string_view text)> tell);
