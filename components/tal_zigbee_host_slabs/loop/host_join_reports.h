// What the interview of a joining device tells the device layer. Host thread only.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

struct TY_Z3_TABLE_TEMP_S;

// Announces the device, unless its bindMsgState says that this was tried.
int rori_gw_host_send_dev_bind(TY_Z3_TABLE_TEMP_S& entry, bool clear_retries);
int rori_gw_host_send_dev_desc(const TY_Z3_TABLE_TEMP_S& entry);
int rori_gw_host_send_dev_removed(std::string_view id, uint8_t deleted);
// Passes a response on as the global command `cmd_id`. -2: too long.
int rori_gw_host_send_join_report(TY_APS_FRAME_S frame, std::span<const uint8_t> payload,
                                  uint8_t cmd_id);

// A failed send is repeated three times, 100 ms apart.
void host_send_insisting(const TY_Z3_MSG_S& msg, const char* retry_text);

// Basic 0x0001 of a response or a report; a report may also set `power_on`
// (0xFFE4). -1: no version, and nothing is written.
int rori_gw_host_app_version_get(uint8_t& version, std::span<const uint8_t> payload, uint8_t cmd_id,
                                 uint8_t& power_on);
std::string rori_gw_host_app_version_text(uint32_t uddd, uint8_t version);

constexpr bool rori_gw_host_eui_is_zero(const EUI64& eui64) {
    return eui64 == EUI64{};
}
constexpr bool rori_gw_host_bit5(uint32_t word) {
    return (word >> 5 & 1) != 0;
}
