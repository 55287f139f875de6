// What a reset does to the Wi-Fi state, and how long provisioning is offered after it.
//
// Both go by the application's method (WF_CFG_MTHD_S::mthd):
//
//   0, 3  offers it until a phone comes
//   1     idle until it is reset; then for 15 minutes, or until a restart after 10 s
//   4     for 15 minutes after each start
//   2, 5  as 1 and 4, but a gateway that had a home returns to it at the end
//
// Call from any thread, but the timers' two on "wifi". What takes a record changes
// only that.
#pragma once

#include <cstdint>

#include "storage/gw_records.h"

constexpr bool wifi_method_starts_idle(uint8_t mthd) {
    return mthd == 1 || mthd == 2 || mthd >= 6;
}
// Under a start mode that offers nothing, `nc_tp` stays.
uint8_t wifi_factory_nc_tp(uint8_t nc_tp);

int rori_wifi_reset_init(uint8_t mthd, uint8_t md);  // for the link's open
void rori_wifi_reset_timer_start();
void rori_wifi_reset_timer_stop();  // for the life of the process

int rori_wifi_reset_apply(uint8_t start_mode, bool factory, GW_WSM& wsm);  // always 0
void rori_wifi_clear_credentials(GW_WSM& wsm);

// Stores the record in memory with these two, and with the stored activation state.
// Without `apply` the memory stays as it is.
int rori_wifi_cfg_update(uint8_t nc_tp, uint8_t md, bool apply);

// The start mode of the last reset. A firmware that comes with another one offers
// what that one begins with.
int rori_wifi_start_mode_write(uint8_t start_mode);
int rori_wifi_start_mode_read(uint8_t& start_mode);
void gw_upd_nc_type(GW_WSM& wsm);
