// Operations on single devices: sending, finding, removing, updating.
//
// Callers outside this folder go through host_api.h. A device's id is its EUI-64
// as 16 hexadecimal digits; any other text gives the operation's failure. A
// result is the radio's status unless the comment says otherwise. Host thread only.
#pragma once

#include <cstdint>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// `frame.data` is the whole frame, with its ZCL header; 1 when it is empty.
int z3_slabs_ZclSend(const TY_APS_FRAME_S& frame);
int z3_slabs_SendZdo(const TY_APS_FRAME_S& frame);
int z3_slabs_GetZclNextSeq();  // 0 to 127
int z3_slabs_GetZclLastSeq();

struct TY_Z3_BIND_REQ_S {
    uint16_t node_id = 0;
    EUI64 source_eui64{};
    uint8_t source_endpoint = 0;
    uint16_t cluster_id = 0;
    EUI64 dest_eui64{};
    uint16_t group_id = 0;
    uint8_t dest_endpoint = 0;
};
int z3_slabs_SendBindRequest(const TY_Z3_BIND_REQ_S& bind);
int z3_slabs_NwkAddrRequest(std::string_view dev_id);  // 255: not in the device table
int z3_slabs_IeeeAddrRequest(uint16_t node_id);

constexpr uint8_t Z3_ANY_ENDPOINT = 0xFF;
constexpr uint16_t Z3_ANY_DEVICE_ID = 0xFFFF;
int z3_slabs_FindNodeId(std::string_view dev_id, uint8_t endpoint);  // or ZB_NO_NODE

struct Z3_ENDPOINT_QUERY_S {
    std::string_view dev_id;
    uint16_t device_id = Z3_ANY_DEVICE_ID;
    uint16_t cluster_id = 0;  // as server or client
};
struct Z3_ENDPOINT_S {
    uint8_t endpoint = 0;
    uint16_t node_id = 0;
};
int z3_slabs_FindEndpointByInfo(const Z3_ENDPOINT_QUERY_S& query, Z3_ENDPOINT_S& found);  // 1: none

// Enters a device before its endpoints are known, so that it can be heard. 0 or -1.
int z3_slabs_DeviceTableForceUpdate(uint16_t node_id, std::string_view dev_id);
// Sends the device away and forgets it; 0 also when there was nobody to send to.
int z3_slabs_DeleteDevice(const Z3_DELETE_S& device);
int z3_slabs_DeleteDeviceData(std::string_view dev_id);  // only forgets it
void z3_slabs_ClearDeviceTable();

// Offers the device the image that waits for it. 1: no image; 2: the device can't be told.
int z3_slabs_StartOtaDevice(std::string_view dev_id);
