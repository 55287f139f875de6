// Threads that modules share ("gw_pool_fast%d", "gw_pool_nor%d").
//
// A module gets one at its start, registers message callbacks and timer
// messages on it (msg_module.h), and from then on its work runs there, in turn
// with that of its neighbours: none may block the thread for long. Work that
// takes long goes to gw_thread_pool_temp.h.
#pragma once

#include <sys/types.h>

#include <any>
#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

#include "runtime/msg_module.h"
#include "runtime/types.h"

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
