// Temporary passwords: about once an hour the cloud's list of those that no lock has
// confirmed is sent to the locks, whose results go back to the cloud.
//
// encrypt_sync_config does it for either kind of lock. It gives -9
// when it had to skip a malformed item.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

#include "rori_z3/needs/locks.h"

constexpr int OPRT_ENCRYPT_SYNC_ITEM = -9;
constexpr int OPRT_ENCRYPT_SYNC_CLOUD = -2050;  // the cloud's list was not to be had
int encrypt_sync_config(ENCRYPT_CTX_E ctx);     // may ask the cloud
uint32_t gw_encrypt_adjust_sync_time(ENCRYPT_CTX_E ctx, uint32_t period_s);  // seconds to wait

// Times on a grid of one period, each late by up to half of it, so that the gateways
// of a town don't ask at once after a power cut. Call from any thread.
class SyncSchedule final {
public:
    uint32_t next_delay_s(uint32_t period_s);

private:
    std::mutex mtx_;
    std::optional<int64_t> base_s_;  // the last point of the grid that was given
};
