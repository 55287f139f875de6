// Operations on the network and on the radio itself.
//
// Callers outside this folder go through host_api.h. A result is the radio's
// status unless the comment says otherwise. While the radio is not ready, the
// first six give Z3_HOST_NOT_READY. Host thread only.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

constexpr int Z3_HOST_NOT_READY = 255;
constexpr uint8_t Z3_RADIO_INTERFACE = 1;

// What operations ask first; each logs its refusal.
bool z3_slabs_ready();
std::optional<EUI64> z3_slabs_eui64_of(std::string_view dev_id);

int z3_slabs_LeaveNetwork(bool keep_device_table);
int z3_slabs_GetNetworkStatus();  // 0: no network, 2: joined
int z3_slabs_CreateNetwork(bool centralized, uint16_t pan_id, int8_t power_dbm, uint8_t channel);
int z3_slabs_AutoCreateNetwork();
int z3_slabs_EnablePermitJoin(uint16_t seconds);
int z3_slabs_DisablePermitJoin();

int z3_slabs_PermitJoinGp(bool on);
// Opens the network for 180 s, for the one device that has this code.
int z3_slabs_InstallInfo(const Z3_INSTALL_CODE_S& install);

int z3_slabs_GetNetworkInfo(TAL_ZG_NWK_INFO_S& info);  // 0; an unreadable key is all 0xFF
int z3_slabs_GetNcpVer(Z3_NCP_VER_S& version);
int z3_slabs_SetRadioPower(int8_t power_dbm);
int z3_slabs_SetNwkFrameCounter(uint32_t counter);
int z3_slabs_SendManyToOne();
int z3_slabs_NetworkScan(uint32_t channel_mask);  // 1 while the radio is not ready
int z3_slabs_StartOtaNcp();                       // 1: flashed, 0: not

// These give 0 or -1.
int z3_slabs_SetChannel(uint8_t channel);
int z3_slabs_GetChannel(uint8_t& channel);
int z3_slabs_SetNcpMac(std::string_view mac);  // the radio is reset to take it
int z3_slabs_SetNcpCca(uint8_t threshold);

// Counts from the next opening of the port on.
struct Z3_UART_S {
    std::string dev_name;
    bool rts_cts = true;
};
int z3_slabs_UartSet(const Z3_UART_S& uart);
