#include "tal_zigbee_host_slabs/ops/host_api.h"

#include <algorithm>

#include "platform/zigbee/zdo.h"
#include "tal_zigbee_host_slabs/ops/stack_events.h"

namespace {

constexpr int8_t MAX_POWER_DBM = 19;
constexpr uint32_t MAX_FRAME_COUNTER = 0xFFFFF000;

}  // namespace

const RORI_HOST_API_S& rori_host_api() {
#define RORI_HOST_ENTRY(name, function) function,
    static constexpr RORI_HOST_API_S API{RORI_HOST_OPERATIONS(RORI_HOST_ENTRY, RORI_HOST_ENTRY)};
#undef RORI_HOST_ENTRY
    return API;
}

int host_api_refusal(int host, const char* name, bool registered) {
    constexpr std::string_view OF_THE_START[] = {"main_init", "main_loop", "storage_set",
                                                 "uart_set", "host_operate_cbs_reg"};
    if (host != 0) {
        if (std::ranges::count(OF_THE_START, name) > 0)
            PR_ERR("host must beHost index is invalid [%d]", host);
        else
            PR_ERR("Host index is invalid [%d]", host);
        return OPRT_INVALID_PARM;
    }
    if (registered) return OPRT_OK;
    PR_ERR("Host index [%d] invalid rori_host_api_%s reg ", host, name);
    return HOST_API_NO_OPERATION;
}

int host_api_main_init(std::span<const std::string> argv) {
    if (argv.empty()) return OPRT_INVALID_PARM;
    z3_stack_events_hook();
    return rori_zg_host_af_main_init(argv);
}

int host_api_create_network(bool centralized, uint16_t pan_id, int8_t power_dbm, uint8_t channel) {
    if (pan_id == 0 || power_dbm > MAX_POWER_DBM || channel < 11 || channel > 26)
        return OPRT_INVALID_PARM;
    return z3_slabs_CreateNetwork(centralized, pan_id, power_dbm, channel);
}

int host_api_start_ota_device(std::string_view dev_id) {
    return dev_id.empty() ? OPRT_INVALID_PARM : z3_slabs_StartOtaDevice(dev_id);
}

int host_api_send_rf_test_pack(std::span<const uint8_t> packet, uint16_t count) {
    return count == 0 ? OPRT_INVALID_PARM : z3_slabs_SendRfTestPack(packet, count);
}

int host_api_set_radio_power(int8_t power_dbm) {
    return power_dbm > MAX_POWER_DBM ? OPRT_INVALID_PARM : z3_slabs_SetRadioPower(power_dbm);
}

int host_api_set_nwk_frame_counter(uint32_t counter) {
    return counter > MAX_FRAME_COUNTER ? OPRT_INVALID_PARM : z3_slabs_SetNwkFrameCounter(counter);
}

int host_api_dev_join_standard_procedure(uint16_t node_id, std::string_view dev_id) {
    if (node_id == ZB_COORDINATOR) return OPRT_INVALID_PARM;
    return z3_slabs_DevJoinStandardProcedure(node_id, dev_id);
}

int host_api_get_eui64(EUI64& eui64, uint16_t node_id) {
    if (node_id == ZB_COORDINATOR) return OPRT_INVALID_PARM;
    return emberAfDeviceTableGetEui64FromNodeId(node_id, eui64) ? OPRT_OK : OPRT_COM_ERROR;
}

int host_api_send_lqi_table_request(uint16_t node_id, uint8_t start_index) {
    if (node_id == ZB_COORDINATOR) return OPRT_INVALID_PARM;
    return zb_zdo_mgmt_lqi(node_id, start_index, ZB_APS_RETRY);
}

int host_api_set_report_cbs(const RORI_HOST_REPORT_CBS_S& cbs) {
    host_report_cbs() = cbs;
    return OPRT_OK;
}

int host_api_host_operate_cbs_reg(const RORI_HOST_OPERATE_CBS_S& cbs) {
    host_operate_cbs() = cbs;
    return OPRT_OK;
}

int host_api_get_rf_test_result() {
    uint16_t received = 0;
    (void)z3_slabs_GetRfTestResult(received);  // the count holds, however the test mode ends
    return received;
}

int host_api_get_source_route_table_entry(uint8_t index, uint16_t& destination, uint8_t& closer) {
    ZB_SOURCE_ROUTE_S entry;
    if (const EmberStatus status = zb_source_route_entry(index, entry)) return status;
    destination = entry.node;
    closer = entry.closer;
    return ZB_OK;
}
