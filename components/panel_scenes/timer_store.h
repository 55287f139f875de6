// One-shot timers that outlast a restart.
//
//   rori_tm_sto_create_timer("night", worker, 0, go_on);   // at every start, before the connect
//   rori_tm_sto_insert_delay_timer("night", 300, R"({"step":2})");
//
// They wait by the steady clock, and are stored with the time of day, which only the cloud
// tells. So the stored ones come back once, after the first connect. An overdue one runs then,
// however late, and one whose key nobody has created is deleted. Until then nothing is written.
//
// A timer is on disk when its insert returns, and gone from there before its callback runs:
// it never runs twice. Call from any thread. One lock is held over the records and their log.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "runtime/gw_thread_pool.h"

// Gets the data of the insert and how late it is, on the key's worker and with no lock held.
using TM_STO_CB = std::function<void(const std::string& data, int64_t late_ms)>;

// After rcd_db_init; 0 when done before. A reset drops all timers.
int rori_tm_sto_init();

// Also before the init. A key that is there stays as it is. `max_timer_num` 0 means 5.
int rori_tm_sto_create_timer(std::string_view key, GW_THRD_POOL_HDL hdl, uint8_t max_timer_num,
                             TM_STO_CB tm_msg_cb);
int rori_tm_sto_destroy_timer(std::string_view key);  // with its timers; always 0

// `data` is a JSON object. A key that is full loses its earliest timer. -6: no such key.
int rori_tm_sto_insert_delay_timer(std::string_view key, int64_t delay_s, std::string data);
