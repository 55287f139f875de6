#include "tal_zigbee_host_slabs/loop/host_radio.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/loop/host_network.h"
#include "tal_zigbee_host_slabs/loop/host_state.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"

namespace {

constexpr int64_t TEST_PACKET_MS = 100;
constexpr int64_t BUFFER_CHECK_MS = 150'000;
constexpr int64_t VERSION_RETRY_MS = 2000;
constexpr int FEW_BUFFERS = 9;

constexpr int8_t CCA_DBM[] = {-62, -47, -32, -17, -2};
constexpr uint8_t CCA_DEFAULT_GRADE = 2;

struct STATE_S {
    int8_t power_dbm = 0;  // 0: none was asked for
    Z3_RF_TEST_S test;     // numPackets counts down
    int64_t test_ms = HOST_NEVER_MS;
    int64_t buffers_ms = 0;
    int64_t version_ms = 0;
} st;

void set_cca(uint8_t grade, int offset_db) {
    const auto threshold =
        uint8_t(CCA_DBM[grade < std::size(CCA_DBM) ? grade : CCA_DEFAULT_GRADE] + offset_db);
    if (tal_zigbee_host_set_ncp_cca(0, threshold) == 0)
        PR_DEBUG("tal_zigbee_host_set_ncp_cca to 0x%x", threshold);
    else
        PR_ERR("tal_zigbee_host_set_ncp_cca error");
}

void test_step(int64_t now) {
    if (st.test.numPackets == 0) {
        const auto received = uint16_t(tal_zigbee_host_get_rf_test_result(0));
        PR_NOTICE("ZigBee RF test result: %d", received);
        (void)rori_msg_send_now(host_msg(FROM_HOST_E::radio_test, received));  // logged
        st.test_ms = HOST_NEVER_MS;
        return;
    }
    PR_DEBUG("ZigBee RF test remaining packets %d.", st.test.numPackets);
    (void)tal_zigbee_host_send_rf_test_pack(0, st.test.packet, 1);  // shows in the result
    if (st.test.numPackets != Z3_RF_TEST_ENDLESS) --st.test.numPackets;
    st.test_ms = now + TEST_PACKET_MS;
}

void check_buffers(int64_t now) {
    st.buffers_ms = now + BUFFER_CHECK_MS;
    const int count = tal_zigbee_host_get_packet_buffer_free_count(0);
    PR_DEBUG(" Packet free num: %d.", count);
    if (count <= FEW_BUFFERS) PR_WARN(" Packet free num is so small, will reset ncp.");
}

void restore_power() {
    const int8_t present = host_network_info().radioTxPower;
    if (st.power_dbm == 0 || present == 0 || present == st.power_dbm) return;
    (void)tal_zigbee_host_set_radio_power(0, st.power_dbm);  // logged
    PR_DEBUG("tx power change to %ddb.", st.power_dbm);
}

void report_version(int64_t now) {
    Z3_NCP_VER_S version;
    (void)tal_zigbee_host_get_ncp_ver(0, version);  // it stays empty
    const bool sent =
        !version.ver.empty() && rori_msg_send_now(host_msg(FROM_HOST_E::ncp_version, version)) == 0;
    st.version_ms = sent ? HOST_NEVER_MS : now + VERSION_RETRY_MS;
}

}  // namespace

bool host_radio_set_power(int8_t power_dbm) {
    const int ret = tal_zigbee_host_set_radio_power(0, power_dbm);
    if (ret != 0 && ret != ZB_FAILED && ret != Z3_HOST_NOT_READY) {
        PR_ERR("tx power %d is refused: %d", power_dbm, ret);
        return false;
    }
    st.power_dbm = power_dbm;
    return true;
}

int8_t host_tx_power_get() {
    return st.power_dbm;
}

void rori_gw_host_set_cca(uint8_t grade) {
    const uint16_t ncp_code = host_network_info().manufacturer_code;
    if (ncp_code == 1) set_cca(grade, 0);
    if (ncp_code == 2 || ncp_code == 0x2020) set_cca(grade, 6);
}

void rori_gw_host_set_cca_on_form(uint8_t grade, uint16_t ncp_code) {
    if (ncp_code == 1) set_cca(grade, 0);
}

void host_radio_test(const Z3_RF_TEST_S& test) {
    (void)tal_zigbee_host_start_rf_test(0, test);  // has no result
    st.test = test;
    st.test_ms = test.type == Z3_RF_TEST_STOP ? HOST_NEVER_MS : plat_now_ms() + TEST_PACKET_MS;
    PR_DEBUG("dev_rf_test_req_handle g_z3Globals.rfInfo.numPackets = %d.", test.numPackets);
}

void host_radio_step() {
    const int64_t now = plat_now_ms();
    if (now >= st.test_ms) test_step(now);
    if (now >= st.buffers_ms) check_buffers(now);
    if (std::exchange(host_state().ncp_reset, false)) {
        restore_power();
        host_radio_has_started();
    }
    if (now >= st.version_ms) report_version(now);
}

int64_t host_radio_due_ms() {
    return host_state().ncp_reset ? 0 : std::min({st.test_ms, st.buffers_ms, st.version_ms});
}
