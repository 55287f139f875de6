#include "tal_zigbee_host_slabs/loop/host_backup.h"

#include <algorithm>
#include <utility>

#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/loop/host_network.h"
#include "tal_zigbee_host_slabs/loop/host_state.h"
#include "tal_zigbee_host_slabs/ncp/gp_switches.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"

namespace {

constexpr int64_t MINUTE_MS = 60'000;
constexpr int64_t HOUR_MS = 60 * MINUTE_MS;
constexpr int64_t DAY_MS = 24 * HOUR_MS;

struct STATE_S {
    int64_t look_ms = HOST_NEVER_MS;
    int64_t repair_ms = HOST_NEVER_MS;
    bool saw_another = false;  // network's backup
    EUI64 expected_mac{};      // zeros: none
} st;

// Whatever else has to outlive the radio is written here, too.
void on_renewed() {
    gp_switches_save_counters();
    (void)rori_msg_send_now(host_msg(FROM_HOST_E::network_saved));  // logged
}

bool has_expected_mac() {
    return st.expected_mac != EUI64{} &&
           host_network_info().nodeEuiStr == zb_eui64_text(st.expected_mac);
}

int renew() {
    if (has_expected_mac()) {
        const int ret = tal_zigbee_host_save_ncp_info(0, false);
        if (ret == 0) st.expected_mac = {};
        return ret;
    }
    const int ret = tal_zigbee_host_save_ncp_info(0, true);
    // A take-over writes the file just before the radio gets that network. One that is
    // still there a minute later is left over.
    const bool is_another = ret == Z3_BACKUP_OF_ANOTHER;
    const bool is_left_over = std::exchange(st.saw_another, is_another) && is_another;
    return is_left_over ? tal_zigbee_host_save_ncp_info(0, false) : ret;
}

// A recovery gives a radio its address or its link key back. Each uses up a step of the
// frame counter, so once a day must do.
bool may_recover(int64_t now) {
    if (now < st.repair_ms) return false;
    st.repair_ms = now + DAY_MS;
    return true;
}

bool has_lost_its_address() {
    if (host_network_info().nodeEuiStr != "0000000000000000") return false;
    PR_ERR("NCP is 0, need recovery.");
    return true;
}

}  // namespace

void host_backup_look() {
    st.look_ms = plat_now_ms();
}

void host_backup_expect_mac(std::string_view mac) {
    st.expected_mac = z3_eui64_parse(mac).value_or(EUI64{});
}

void host_backup_init() {
    st.repair_ms = plat_now_ms() + DAY_MS;
}

void host_backup_on_network_up() {
    // A new address is saved at once, for the gateway restarts soon.
    const int64_t pause_ms = st.expected_mac == EUI64{} ? MINUTE_MS : 0;
    st.look_ms = std::min(st.look_ms, plat_now_ms() + pause_ms);
}

void host_backup_step() {
    const int64_t now = plat_now_ms();
    if (now < st.look_ms) return;
    st.look_ms = now + HOUR_MS;
    if (host_network_is_changing() || tal_zigbee_host_get_network_status(0) != ZB_JOINED) return;

    PR_DEBUG("need save network");
    const bool recovers = may_recover(now);
    if (recovers && has_lost_its_address()) return host_recovery_of_mac();
    const int ret = renew();
    if (ret == 0) on_renewed();
    if (ret == Z3_BACKUP_OF_ANOTHER) st.look_ms = now + MINUTE_MS;
    if (ret != Z3_BACKUP_NO_LINK_KEY || !recovers) return;
    PR_ERR("zigbee get global_key fail, need recovery");
    rori_gw_host_recovery_start();
}

int64_t host_backup_due_ms() {
    return st.look_ms;
}
