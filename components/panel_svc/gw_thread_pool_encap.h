// Named tasks that run once on a pool thread, with their start and end in the log.
//
//   gw_tp_encap_start_temp(&st.jobs, {"fetch rooms", fetch_rooms});
//
// A slot is a handle of the caller's. The first start fills it, and the tasks of
// one slot run in their order, never side by side. Only tasks of the temporary
// pool may wait or take long.
//
// Call from any thread, also with the same slot: it is filled under a lock of
// this module. 0 when the task is queued; -2 for one without a callback.
#pragma once

#include <functional>
#include <string>

#include "runtime/gw_thread_pool.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/json_ptr.h"

struct TP_ENCAP_TASK_S {
    std::string name;  // for the log
    std::function<void()> cb;
};

int gw_tp_encap_init();  // tasks start without it too

// Without a slot: on whichever thread the pool gives.
int gw_tp_encap_start_normal(GW_THRD_POOL_HDL* slot, TP_ENCAP_TASK_S task);
int gw_tp_encap_start_fast(GW_THRD_POOL_HDL* slot, TP_ENCAP_TASK_S task);
// Without a slot: on the next of four that all such callers share.
int gw_tp_encap_start_temp(GW_THRD_TEMP_HDL* slot, TP_ENCAP_TASK_S task);

// Each has one slot for all its callers.
int gw_tp_encap_start_common_normal(TP_ENCAP_TASK_S task);
int gw_tp_encap_start_common_fast(TP_ENCAP_TASK_S task);
int gw_tp_encap_start_common(TP_ENCAP_TASK_S task);  // of the temporary pool

void ty_cJSON_Delete_Async(JSON_PTR tree);  // for who has no time to free a large one
