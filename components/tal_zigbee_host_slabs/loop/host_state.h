// What the files of the host's loop share. Host thread only.
#pragma once

#include <cstdint>
#include <optional>

constexpr int64_t HOST_NEVER_MS = INT64_MAX;  // of a step that has nothing to do

enum HOST_PERMIT_E { HOST_PERMIT_CLOSED = 0, HOST_PERMIT_OPEN = 1, HOST_PERMIT_LONG = 2 };

struct HOST_STATE_S {
    bool overflow = false;       // the radio has refused a frame for lack of room
    bool ncp_reset = false;      // and its power has not been set again
    int8_t forced_tx_power = 0;  // 0: none

    HOST_PERMIT_E permit = HOST_PERMIT_CLOSED;
    std::optional<int64_t> opened_ms;
    int64_t open_until_ms = 0;

    std::optional<int64_t> brief_ms;  // when a frame went out that the radio keeps for less

    // From the device layer, each for one use and while it is fresh; 0: none.
    uint32_t utc_time = 0;
    uint32_t local_time = 0;
    int64_t time_told_ms = 0;

    std::optional<int64_t> ota_reported_ms;  // none: the next block is the first
};

inline HOST_STATE_S& host_state() {
    static HOST_STATE_S st;
    return st;
}
