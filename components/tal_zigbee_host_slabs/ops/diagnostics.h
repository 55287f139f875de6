// Looking into the radio: its tables and counters, and its test mode.
//
// Callers outside this folder go through host_api.h. Host thread only.
#pragma once

#include <cstdint>
#include <span>

#include "platform/zigbee/ezsp_commands.h"
#include "tal_zigbee_host_slabs/host_message.h"

void z3_slabs_StartRfTest(const Z3_RF_TEST_S& test);  // type Z3_RF_TEST_STOP ends it
int z3_slabs_SendRfTestPack(std::span<const uint8_t> packet, uint16_t count);
int z3_slabs_GetRfTestResult(uint16_t& received);  // and ends the test

int z3_slabs_GetPacketBufferFreeCount();
// 1, or 0 when there is no such counter. A `value` above 50000 also clears them all.
int z3_slabs_GetNcpCounter(uint8_t index, uint16_t& value);

int z3_slabs_CooNeighborCountGet();
int z3_slabs_CooNeighborGet(uint8_t index, ZB_NEIGHBOR_S& neighbor);  // 0 or -1

void z3_slabs_PrintDeviceTable();
void z3_slabs_PrintNcpAllInfo();
