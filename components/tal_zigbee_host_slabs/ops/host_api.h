// The host API: all that the host's own code may ask of the layer over the radio.
//
// One list makes the table and its accessors. A row OPERATION(name, function)
// is the slot `rori_host_api_name` and the accessor `tal_zigbee_host_name`, which
// takes the index of the host, always 0, and then the function's arguments:
//
//     tal_zigbee_host_send_zcl(0, frame);  // z3_slabs_ZclSend(frame)
//
// It gives the function's result as an int, or 0 if there is none; -2 for another
// index; HOST_API_NO_OPERATION for an empty slot. Host thread only.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <type_traits>

#include "platform/zigbee/source_routes.h"
#include "tal_zigbee_host_slabs/files/host_storage.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/join/discovery.h"
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"
#include "tal_zigbee_host_slabs/ncp/permit_status.h"
#include "tal_zigbee_host_slabs/ops/devices.h"
#include "tal_zigbee_host_slabs/ops/diagnostics.h"
#include "tal_zigbee_host_slabs/ops/network.h"
#include "tal_zigbee_host_slabs/ops/tc_backup.h"

constexpr int HOST_API_NO_OPERATION = -8192;

// Operations that check first, and give -2 for what their comment names.
int host_api_main_init(std::span<const std::string> argv);  // none
// PAN id 0, a power above 19, a channel outside 11 to 26
int host_api_create_network(bool centralized, uint16_t pan_id, int8_t power_dbm, uint8_t channel);
int host_api_start_ota_device(std::string_view dev_id);                           // empty
int host_api_send_rf_test_pack(std::span<const uint8_t> packet, uint16_t count);  // count 0
int host_api_set_radio_power(int8_t power_dbm);                                   // above 19
int host_api_set_nwk_frame_counter(uint32_t counter);  // above 0xFFFFF000
int host_api_dev_join_standard_procedure(uint16_t node_id, std::string_view dev_id);  // node 0
int host_api_get_eui64(EUI64& eui64, uint16_t node_id);  // node 0; -1: not in the device table
int host_api_send_lqi_table_request(uint16_t node_id, uint8_t start_index);  // node 0

// Operations that have no function of their own below.
int host_api_set_report_cbs(const RORI_HOST_REPORT_CBS_S& cbs);
int host_api_host_operate_cbs_reg(const RORI_HOST_OPERATE_CBS_S& cbs);
int host_api_get_rf_test_result();  // the packets received
int host_api_get_source_route_table_entry(uint8_t index, uint16_t& destination, uint8_t& closer);

#define RORI_HOST_OPERATIONS(OPERATION, SLOT_ONLY)                                 \
    OPERATION(main_init, host_api_main_init)                                       \
    OPERATION(main_loop, rori_zg_host_af_tick)                                     \
    OPERATION(storage_set, tal_zg_host_storage_set)                                \
    OPERATION(set_report_cbs, host_api_set_report_cbs)                             \
    OPERATION(host_operate_cbs_reg, host_api_host_operate_cbs_reg)                 \
    OPERATION(leave_network, z3_slabs_LeaveNetwork)                                \
    OPERATION(get_network_status, z3_slabs_GetNetworkStatus)                       \
    OPERATION(create_network, host_api_create_network)                             \
    OPERATION(auto_create_network, z3_slabs_AutoCreateNetwork)                     \
    OPERATION(get_network_info, z3_slabs_GetNetworkInfo)                           \
    OPERATION(delete_device, z3_slabs_DeleteDevice)                                \
    OPERATION(disable_permit_join, z3_slabs_DisablePermitJoin)                     \
    OPERATION(enable_permit_join, z3_slabs_EnablePermitJoin)                       \
    OPERATION(permit_join_gp, z3_slabs_PermitJoinGp)                               \
    OPERATION(send_zcl, z3_slabs_ZclSend)                                          \
    OPERATION(get_zcl_next_seq, z3_slabs_GetZclNextSeq)                            \
    OPERATION(start_ota_ncp, z3_slabs_StartOtaNcp)                                 \
    OPERATION(start_ota_device, host_api_start_ota_device)                         \
    OPERATION(find_endpoint, z3_slabs_FindEndpointByInfo)                          \
    OPERATION(send_bind_request, z3_slabs_SendBindRequest)                         \
    OPERATION(start_rf_test, z3_slabs_StartRfTest)                                 \
    OPERATION(send_rf_test_pack, host_api_send_rf_test_pack)                       \
    OPERATION(get_rf_test_result, host_api_get_rf_test_result)                     \
    SLOT_ONLY(print_host_device_table, z3_slabs_PrintDeviceTable)                  \
    OPERATION(print_ncp_all_info, z3_slabs_PrintNcpAllInfo)                        \
    SLOT_ONLY(get_zcl_last_seq, z3_slabs_GetZclLastSeq)                            \
    OPERATION(set_radio_power, host_api_set_radio_power)                           \
    OPERATION(delete_device_data, z3_slabs_DeleteDeviceData)                       \
    OPERATION(set_nwk_frame_counter, host_api_set_nwk_frame_counter)               \
    OPERATION(set_ncp_rst_count, tal_zg_host_ncp_rst_count_set)                    \
    OPERATION(dev_join_standard_procedure, host_api_dev_join_standard_procedure)   \
    OPERATION(find_node_id, z3_slabs_FindNodeId)                                   \
    OPERATION(get_eui64, host_api_get_eui64)                                       \
    OPERATION(send_zdo, z3_slabs_SendZdo)                                          \
    OPERATION(nwk_addr_request, z3_slabs_NwkAddrRequest)                           \
    SLOT_ONLY(ieee_addr_request, z3_slabs_IeeeAddrRequest)                         \
    OPERATION(send_lqi_table_request, host_api_send_lqi_table_request)             \
    OPERATION(get_source_route_table_entry, host_api_get_source_route_table_entry) \
    OPERATION(get_source_route_table_size, zb_source_route_table_size)             \
    OPERATION(get_ncp_node_id, emberAfGetNodeId)                                   \
    OPERATION(install_code_info, z3_slabs_InstallInfo)                             \
    SLOT_ONLY(init_cluster_val, z3_slabs_WriteLocalBasicAttrs)                     \
    OPERATION(get_packet_buffer_free_count, z3_slabs_GetPacketBufferFreeCount)     \
    OPERATION(set_network_status, z3_slabs_SetNetworkStatus)                       \
    OPERATION(device_table_force_update, z3_slabs_DeviceTableForceUpdate)          \
    OPERATION(clear_device_table, z3_slabs_ClearDeviceTable)                       \
    OPERATION(save_ncp_info, z3_slabs_SaveNcpInfo)                                 \
    OPERATION(restore_ncp_info, z3_slabs_RestoreNcpInfo)                           \
    OPERATION(get_ncp_ver, z3_slabs_GetNcpVer)                                     \
    OPERATION(set_ncp_mac, z3_slabs_SetNcpMac)                                     \
    OPERATION(send_manytoone, z3_slabs_SendManyToOne)                              \
    OPERATION(set_ncp_cca, z3_slabs_SetNcpCca)                                     \
    OPERATION(network_scan, z3_slabs_NetworkScan)                                  \
    OPERATION(set_channel, z3_slabs_SetChannel)                                    \
    OPERATION(get_channel, z3_slabs_GetChannel)                                    \
    OPERATION(uart_set, z3_slabs_UartSet)                                          \
    SLOT_ONLY(Ota_DevsSilent, z3_slabs_GetNcpCounter)                              \
    OPERATION(coo_neighbor_table_count_get, z3_slabs_CooNeighborCountGet)          \
    OPERATION(coo_neighbor_get, z3_slabs_CooNeighborGet)                           \
    OPERATION(set_subdev_safemode, z3_slabs_SetSubdevSafemode)

struct RORI_HOST_API_S {
#define RORI_HOST_SLOT(name, function) decltype(&function) rori_host_api_##name = nullptr;
    RORI_HOST_OPERATIONS(RORI_HOST_SLOT, RORI_HOST_SLOT)
#undef RORI_HOST_SLOT
};

// The table of host 0. A test may link its own.
const RORI_HOST_API_S& rori_host_api();

// 0 when the operation can be called, else the accessor's result, which is logged.
int host_api_refusal(int host, const char* name, bool registered);

template <class Result, class... Parameters>
struct HOST_ACCESSOR_S {
    const char* name;
    Result (*RORI_HOST_API_S::*slot)(Parameters...);

    int operator()(int host, Parameters... arguments) const {
        const auto operation = rori_host_api().*slot;
        if (const int refusal = host_api_refusal(host, name, operation != nullptr)) return refusal;
        if constexpr (std::is_void_v<Result>) {
            operation(arguments...);
            return 0;
        } else {
            return operation(arguments...);
        }
    }
};

#define RORI_HOST_ACCESSOR(name, function)                   \
    inline constexpr HOST_ACCESSOR_S tal_zigbee_host_##name{ \
        #name, &RORI_HOST_API_S::rori_host_api_##name};
#define RORI_HOST_NO_ACCESSOR(name, function)
RORI_HOST_OPERATIONS(RORI_HOST_ACCESSOR, RORI_HOST_NO_ACCESSOR)
#undef RORI_HOST_ACCESSOR
#undef RORI_HOST_NO_ACCESSOR
