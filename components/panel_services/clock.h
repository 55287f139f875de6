// Alarm clocks and reminders ("alerts") that the user has set by voice.
//
// The cloud holds both lists. The panel fetches them after each connect, follows the cloud's
// notices and keeps a copy on disk. A clock rings when a schedule of the panel sets DP 207 in
// its minute, an alert when the cloud says so. One that doesn't repeat is then forgotten.
//
// Call from any thread; nothing waits for the network. The callback runs with no lock held,
// on a temporary thread or on that of the DP commands, and must not wait.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

enum TY_CLOCK_TYPE_E : uint16_t { TY_CLOCK_TYPE_CLOCK = 0, TY_CLOCK_TYPE_ALERT = 1 };

struct TY_CLOCK_DATA_S {
    uint64_t timerId = 0;
    TY_CLOCK_TYPE_E type = TY_CLOCK_TYPE_CLOCK;
    std::string triggle_time;  // local time, "07:30"
    std::string date;          // yyyymmdd, of one that doesn't repeat
    uint32_t loops = 0;        // a decimal digit for each day of the week; 0: it rings once
    std::string theme;
    bool operator==(const TY_CLOCK_DATA_S&) const = default;
};

enum TY_CLOCK_EVENT_E : uint8_t {
    TY_CLOCK_EVENT_ADD = 1,
    TY_CLOCK_EVENT_DEL = 2,  // only id and type are sure to be set
    TY_CLOCK_EVENT_RING = 3,
    TY_CLOCK_EVENT_SYNC = 4,  // both lists were fetched; no entry
};
struct TY_CLOCK_EVENT_S {
    TY_CLOCK_EVENT_E event = TY_CLOCK_EVENT_SYNC;
    TY_CLOCK_DATA_S data;
};
using TY_CLOCK_EVENT_CB = std::function<void(const TY_CLOCK_EVENT_S&)>;

// Once, after rcd_db_init. A reset forgets all entries.
int rori_iot_clock_init(TY_CLOCK_EVENT_CB callback);

int rori_iot_clock_get_list(std::vector<TY_CLOCK_DATA_S>& list);  // by time of day; -6: none
int rori_iot_clock_del(uint64_t timerId);  // once the cloud agrees; -1: no such entry
int rori_iot_clock_sync_async();
