#include "tal_zigbee_host_slabs/ops/diagnostics.h"

#include "platform/zigbee/diagnostics.h"
#include "runtime/bytes.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ops/custom_frame.h"
#include "tal_zigbee_host_slabs/ops/network.h"

namespace {

void print_buffers() {
    uint16_t configured = 0;
    (void)ezspGetConfigurationValue(ZB_CONFIG_PACKET_BUFFERS, configured);  // then 0 is shown
    PR_NOTICE("Buffs: %d / %d", z3_slabs_GetPacketBufferFreeCount(), configured);
}

void print_network() {
    TAL_ZG_NWK_INFO_S logged;
    z3_slabs_GetNetworkInfo(logged);
    zb_print_network();

    std::vector<uint8_t> value;
    const EmberStatus status = ezspGetValue(EZSP_VALUE_CCA_THRESHOLD, value);
    const uint8_t threshold = ByteReader(value).u8();
    if (status == ZB_OK)
        PR_NOTICE("valueLenght: %d ; value: 0x%2X .", int(value.size()), threshold);
    else
        PR_ERR("ezspGet EZSP_VALUE_CCA_THRESHOLD fail. 0x%02X", status);
    PR_NOTICE("cca_value %d", int8_t(threshold));
}

struct SECTION_S {
    const char* heading;
    void (*print)();
};

constexpr SECTION_S SECTIONS[] = {
    {"######### Route table #########", zb_print_routes},
    {"######### Source route table #########", zb_print_source_routes},
    {"######### Neighbor table #########", zb_print_neighbors},
    {"######### Child table #########", zb_print_children},
    {"######### Net info #########", print_network},
    {"######### Bind table #########", zb_print_bindings},
    {"######### Recovery info #########",
     [] { zb_call(host_operate_cbs().nwk_recovery_info_print); }},
    {"######### Every Nwk Key info #########",
     [] { zb_call(host_operate_cbs().nwk_key_history_print); }},
};

}  // namespace

void z3_slabs_StartRfTest(const Z3_RF_TEST_S& test) {
    if (test.type == Z3_RF_TEST_STOP) {
        (void)zb_test_end();  // refused when no test runs
        return;
    }
    const uint8_t channel = ezspMfglibGetChannel();
    const int8_t power_dbm = ezspMfglibGetPower();
    PR_DEBUG("current.channel = %d.", channel);
    PR_DEBUG("current.power = %d.", power_dbm);
    PR_NOTICE("radio test: type %d, channel %d, power %d, %d packets of %s", test.type,
              test.channel, test.power, test.numPackets, z3_spaced_hex(test.packet).c_str());

    (void)zb_test_start(test.type != 0);  // refused while one runs, which then takes the settings
    EmberStatus status = ezspMfglibSetChannel(test.channel);
    if (status == ZB_OK) status = ezspMfglibSetPower(0, test.power);
    if (status != ZB_OK) PR_ERR("radio test: the radio refuses the settings, 0x%02x", status);
}

int z3_slabs_SendRfTestPack(std::span<const uint8_t> packet, uint16_t count) {
    return zb_test_send(packet, count);
}

int z3_slabs_GetRfTestResult(uint16_t& received) {
    received = zb_test_received().count;
    return zb_test_end();
}

int z3_slabs_GetPacketBufferFreeCount() {
    std::vector<uint8_t> value;
    return ezspGetValue(EZSP_VALUE_FREE_BUFFERS, value) == ZB_OK ? ByteReader(value).u8() : 0;
}

int z3_slabs_GetNcpCounter(uint8_t index, uint16_t& value) {
    constexpr uint16_t CLEAR_ABOVE = 50000;
    if (index >= ZB_COUNTERS) return 0;
    std::vector<uint16_t> counters;
    const auto read = value > CLEAR_ABOVE ? ezspReadAndClearCounters : ezspReadCounters;
    if (read(counters) != ZB_OK || index >= counters.size()) return 0;
    value = counters[index];
    return 1;
}

int z3_slabs_CooNeighborCountGet() {
    return ezspNeighborCount();
}

int z3_slabs_CooNeighborGet(uint8_t index, ZB_NEIGHBOR_S& neighbor) {
    return ezspGetNeighbor(index, neighbor) == ZB_OK ? OPRT_OK : OPRT_COM_ERROR;
}

void z3_slabs_PrintDeviceTable() {
    PR_NOTICE("######### Host Device table #########");
    zb_device_table_print();
}

void z3_slabs_PrintNcpAllInfo() {
    zb_print_counters();
    print_buffers();
    z3_slabs_PrintDeviceTable();
    for (const SECTION_S& section : SECTIONS) {
        PR_NOTICE("%s", section.heading);
        section.print();
    }
}
