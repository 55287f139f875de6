// The host's care for its network: forming one, and getting it back into a radio
// that has lost it. host_backup.h keeps what that takes. Host thread only.
#pragma once

#include <cstdint>

#include "tal_zigbee_host_slabs/host_message.h"

enum HOST_NETWORK_E {
    HOST_NETWORK_UNKNOWN = 0,
    HOST_NETWORK_REQUESTED = 1,  // to be formed or restored
    HOST_NETWORK_FORMING = 2,
    HOST_NETWORK_UP = 3,
    HOST_NETWORK_LEFT = 4,
    HOST_NETWORK_DOWN = 5,
};
void rori_gw_host_set_network_status(HOST_NETWORK_E status);

// The radio's word, with the host's status.
TAL_ZG_NWK_INFO_S host_network_info();

// Leaves the present network with all its devices, forms a new one and reports
// it. Parameters that the radio would refuse change nothing.
void host_form_request(const Z3_FORM_S& form);

// These need a readable backup, and keep the device table. A recovery restores
// twice, since a radio takes its old EUI-64 only with a reset.
void rori_gw_host_recovery_start();
void host_recovery_apply_forced();     // restores once, with the forced values
void host_recovery_allow_mac_write();  // the radio's firmware can
void host_recovery_of_mac();           // a recovery, if it can
bool host_recovery_running();
bool host_network_is_changing();  // it is being formed or recovered
// A send has found no network: it is restored in the next pass, or later if that has
// just failed.
void host_network_lost();

// --- for the loop

void host_radio_has_started();  // anew, and it may not say "up" or "down" any more
void host_form_step();
bool host_recovery_step();  // true: it has tried a restore
int64_t host_network_due_ms();
// Between leaving one network and forming the next, messages should wait.
int64_t host_network_busy_until_ms();
