// Forming:    asked -> (leave, "down", 1 s) -> form -> "up" -> reported
//
// A recovery: first_leave -> restore -> between -> "up" -> last_leave -> restore
//
// Both go by the radio's "up" and "down". A radio that was blank or has been reset
// says neither: so a recovery also asks it once a second, and forming begins anew
// after a reset.
//
// A network that the radio has lost is restored when a send fails for it, or when the
// radio has none ten seconds after its start: to sensors nothing is sent. A radio that
// doesn't keep it gets it again ever more seldom, and without using up the counter.
#include "tal_zigbee_host_slabs/loop/host_network.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/loop/host_radio.h"
#include "tal_zigbee_host_slabs/loop/host_state.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/ops/tc_backup.h"

namespace {

constexpr int64_t RETRY_MS = 1000;
constexpr int64_t MINUTE_MS = 60'000;
constexpr int64_t HOUR_MS = 60 * MINUTE_MS;
constexpr int64_t FORMING_FIRST_MS = 10'000;  // for the device layer of a new home
constexpr int RESTORES_COUNTED = 6;           // then the pause is an hour

constexpr uint8_t RESTORE_RAISED = 0;  // of the frame counter, which has 255 such steps
constexpr uint8_t RESTORE_RAISED_A_LITTLE = 1;
constexpr uint8_t RESTORE_AS_STORED = 2;

enum class RECOVERY_E { none, first_leave, between, last_leave };

struct STATE_S {
    HOST_NETWORK_E status = HOST_NETWORK_UNKNOWN;

    std::optional<Z3_FORM_S> form;  // until that network is up
    bool formed = false;            // the radio has taken it
    int64_t form_from_ms = 0;
    int64_t busy_until_ms = 0;

    RECOVERY_E recovery = RECOVERY_E::none;
    int64_t ask_radio_ms = 0;

    bool lost = false;
    int64_t ask_for_network_ms = HOST_NEVER_MS;
    int restores = 0;  // of a lost network, until it has been up for an hour
    int64_t restore_from_ms = 0;
    std::optional<int64_t> up_ms;  // first since the last one: resets of the radio don't count

    bool mac_writable = false;
} st;

// --- forming

bool radio_takes(const Z3_FORM_S& form) {
    return form.isAuto || (form.centralizedNetwork && form.panId != 0 && form.radioTxPower <= 19 &&
                           form.channel >= 11 && form.channel <= 26);
}

bool waits_for_radio() {
    return st.status == HOST_NETWORK_FORMING || st.status == HOST_NETWORK_LEFT;
}

int64_t form_due_ms() {
    return !st.form || waits_for_radio() ? HOST_NEVER_MS : st.form_from_ms;
}

void leave_old_network() {
    const int status = tal_zigbee_host_leave_network(0, false);
    if (status != 0) {
        PR_ERR(" Error: tal_zigbee_host_leave_network, status = %d.", status);
        return;
    }
    PR_DEBUG(" Success, leaving net work.");
    rori_gw_host_set_network_status(HOST_NETWORK_LEFT);
    st.formed = false;
    st.busy_until_ms = st.form_from_ms;
}

void form_network(const Z3_FORM_S& form) {
    (void)tal_zigbee_host_set_nwk_frame_counter(0, 0);  // logged; a higher one works too
    const int status = form.isAuto
                           ? tal_zigbee_host_auto_create_network(0)
                           : tal_zigbee_host_create_network(0, form.centralizedNetwork, form.panId,
                                                            form.radioTxPower, form.channel);
    if (status != 0) {
        if (form.isAuto)
            PR_ERR(" Error: auto Net work form error.status = 0x%x.", status);
        else
            PR_ERR(" Error: Net work form error.status = 0x%x.", status);
        return;
    }
    PR_DEBUG(" Success, joining net work.");
    rori_gw_host_set_network_status(HOST_NETWORK_FORMING);
    st.formed = true;
    st.form_from_ms = 0;
}

// Each of these logs its own failure, and none undoes the network.
void report_formed(const Z3_FORM_S& form) {
    (void)tal_zigbee_host_set_radio_power(0, form.radioTxPower);
    (void)tal_zigbee_host_set_ncp_rst_count(0, 0);
    PR_DEBUG(" Success, joined net work.");
    const TAL_ZG_NWK_INFO_S info = host_network_info();
    (void)rori_msg_send_now(host_msg(FROM_HOST_E::network_info, info));
    if (info.nodeId != 0) return;
    PR_DEBUG(" Will save network info.");
    (void)tal_zigbee_host_save_ncp_info(0, false);
    rori_gw_host_set_cca_on_form(form.cca_grade, info.manufacturer_code);
}

// --- recovering

void leave_for(RECOVERY_E stage) {
    st.recovery = stage;
    st.ask_radio_ms = 0;
    rori_gw_host_set_network_status(HOST_NETWORK_REQUESTED);
}

void start_recovery(RECOVERY_E stage) {
    TAL_ZG_NWK_DATA_S backup;
    if (const int ret = host_network_file_read(backup); ret != 0) {
        PR_ERR("no zigbee network backup, so no recovery: %d", ret);
        return;
    }
    st.form.reset();
    leave_for(stage);
}

int64_t recovery_due_ms() {
    if (st.recovery == RECOVERY_E::none) return st.lost ? st.restore_from_ms : HOST_NEVER_MS;
    const auto awaited = st.recovery == RECOVERY_E::between ? HOST_NETWORK_UP : HOST_NETWORK_DOWN;
    return st.status == awaited ? 0 : st.ask_radio_ms;
}

int ask_radio() {
    st.ask_radio_ms = plat_now_ms() + RETRY_MS;
    return tal_zigbee_host_get_network_status(0);
}

// Whether the radio is without a network; if not, it is told to leave.
bool has_left() {
    if (st.status == HOST_NETWORK_DOWN) return true;
    const int state = ask_radio();
    if (state == ZB_NO_NETWORK) {
        rori_gw_host_set_network_status(HOST_NETWORK_DOWN);
        return true;
    }
    if (state != ZB_JOINED) return false;
    const int status = tal_zigbee_host_leave_network(0, true);
    if (status == 0) return false;
    PR_ERR(" Error: tal_zigbee_host_leave_network, status = %d.", status);
    if (tal_zigbee_host_get_network_status(0) == ZB_JOINED) {  // refused, not cut off
        st.recovery = RECOVERY_E::none;
        rori_gw_host_set_network_status(HOST_NETWORK_UP);
    }
    return false;
}

int restore(uint8_t kind) {
    PR_WARN("zigbee network is down");
    const int ret = tal_zigbee_host_restore_ncp_info(0, kind);
    if (ret != 0) PR_ERR("zigbee network restore failed: %d", ret);
    return ret;
}

// After a power cut between the two rounds the first one's network is the home's. So its frame
// counter, too, must be one that no device has seen.
void restore_for_recovery() {
    const bool first = st.recovery == RECOVERY_E::first_leave;
    if (!first) st.recovery = RECOVERY_E::none;  // the "up" that comes now is the last one
    const int ret = restore(first ? RESTORE_RAISED_A_LITTLE : RESTORE_RAISED);
    if (first) st.recovery = ret == 0 ? RECOVERY_E::between : RECOVERY_E::none;
    st.ask_radio_ms = plat_now_ms() + RETRY_MS;
}

// A send also fails while the radio restarts. That is no loss, and must not count as a
// restore, or the next one wouldn't raise the frame counter enough.
bool has_lost_network() {
    const int state = tal_zigbee_host_get_network_status(0);
    if (state == ZB_JOINED) st.lost = false;
    if (state != ZB_NO_NETWORK) st.restore_from_ms = plat_now_ms() + RETRY_MS;
    return state == ZB_NO_NETWORK;
}

void restore_lost() {
    st.lost = false;
    const bool was_up = std::exchange(st.up_ms, std::nullopt).has_value();
    (void)restore(st.restores == 0 ? RESTORE_RAISED
                  : was_up         ? RESTORE_RAISED_A_LITTLE  // more than an hour's frames
                                   : RESTORE_AS_STORED);              // nobody has heard it yet
    st.restore_from_ms = plat_now_ms() + std::min(MINUTE_MS << st.restores, HOUR_MS);
    st.restores = std::min(st.restores + 1, RESTORES_COUNTED);
}

// To sensors nothing is sent that could fail.
void ask_for_network() {
    st.ask_for_network_ms = HOST_NEVER_MS;
    if (host_network_is_changing() || tal_zigbee_host_get_network_status(0) != ZB_NO_NETWORK)
        return;
    if (TAL_ZG_NWK_DATA_S backup; host_network_file_read(backup) == 0) host_network_lost();
}

// Whether the network is to be restored now.
bool advance_recovery() {
    if (st.recovery != RECOVERY_E::between) {
        if (!has_left()) return false;
        PR_NOTICE("Recovery.");
        return true;
    }
    if (st.status == HOST_NETWORK_UP || ask_radio() != ZB_STATE_UNKNOWN) {
        PR_NOTICE("Second time Recovery.");
        leave_for(RECOVERY_E::last_leave);
    }
    return false;
}

}  // namespace

void rori_gw_host_set_network_status(HOST_NETWORK_E status) {
    PR_DEBUG("set network status %d", status);
    st.status = status;
    if (status != HOST_NETWORK_UP) return;
    st.lost = false;
    if (!st.up_ms) st.up_ms = plat_now_ms();
}

TAL_ZG_NWK_INFO_S host_network_info() {
    TAL_ZG_NWK_INFO_S info{.nodeId = 0xFFFE};
    (void)tal_zigbee_host_get_network_info(0, info);  // what it can't read stays
    // One that is up may be about to go: that before a new one is formed, and that between
    // the two rounds of a recovery.
    const bool is_passing = host_network_is_changing() && st.status == HOST_NETWORK_UP;
    info.netStatus = is_passing ? HOST_NETWORK_REQUESTED : st.status;
    return info;
}

void host_form_request(const Z3_FORM_S& form) {
    if (!radio_takes(form)) {
        PR_ERR(" Error: Net work form error.status = 0x%x.", OPRT_INVALID_PARM);
        return;
    }
    st.form = form;
    st.formed = false;
    st.form_from_ms = 0;
    st.recovery = RECOVERY_E::none;
    rori_gw_host_set_network_status(HOST_NETWORK_REQUESTED);
}

void rori_gw_host_recovery_start() {
    start_recovery(RECOVERY_E::first_leave);
}

void host_recovery_apply_forced() {
    if (!host_recovery_running()) start_recovery(RECOVERY_E::last_leave);
}

void host_recovery_allow_mac_write() {
    st.mac_writable = true;
}

void host_recovery_of_mac() {
    if (!st.mac_writable) {
        PR_ERR("NCP not support mac write");
        return;
    }
    PR_NOTICE("ncp mac recovery");
    rori_gw_host_recovery_start();
}

bool host_recovery_running() {
    return st.recovery != RECOVERY_E::none;
}

bool host_network_is_changing() {
    return st.form || host_recovery_running();
}

void host_network_lost() {
    if (std::exchange(st.lost, true)) return;
    if (st.up_ms && plat_now_ms() - *st.up_ms >= HOUR_MS) st.restores = 0, st.restore_from_ms = 0;
}

void host_radio_has_started() {
    const int64_t now = plat_now_ms();
    st.ask_for_network_ms = now + FORMING_FIRST_MS;
    if (!waits_for_radio()) return;
    st.form_from_ms = now + RETRY_MS;  // if the network is there, it says so before
    rori_gw_host_set_network_status(HOST_NETWORK_REQUESTED);
}

void host_form_step() {
    const int64_t now = plat_now_ms();
    if (now < form_due_ms()) return;
    const Z3_FORM_S form = *st.form;
    // An "up" before the form is that of the old network, after a reset of the radio.
    if (st.status == HOST_NETWORK_UP && st.formed) {
        st.form.reset();
        return report_formed(form);
    }
    st.form_from_ms = now + RETRY_MS;
    const int state = tal_zigbee_host_get_network_status(0);
    if (state == ZB_JOINED)
        leave_old_network();
    else if (state != ZB_STATE_UNKNOWN)
        form_network(form);
}

bool host_recovery_step() {
    const int64_t now = plat_now_ms();
    if (now >= st.ask_for_network_ms) ask_for_network();
    if (host_network_is_changing()) st.lost = false;  // the host has left on purpose
    if (st.lost && now >= st.restore_from_ms && has_lost_network()) return restore_lost(), true;
    if (now >= recovery_due_ms() && advance_recovery()) return restore_for_recovery(), true;
    return false;
}

int64_t host_network_due_ms() {
    return std::min({form_due_ms(), recovery_due_ms(), st.ask_for_network_ms});
}

int64_t host_network_busy_until_ms() {
    return st.busy_until_ms;
}
