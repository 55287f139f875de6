// The backup of the network has to be what the network is, or devices ignore the radio
// or the gateway that gets it. So it is looked at a minute after each "up" of the
// network, once an hour, and when the radio may have changed its channel or PAN id.
//
// Each renewal is told to the device layer, which looks after the cloud's copy. Host
// thread only.
#pragma once

#include <cstdint>
#include <string_view>

void host_backup_look();  // in the next pass
// The radio is to come up with this address, which belongs into the backup then.
void host_backup_expect_mac(std::string_view mac);

// --- for the loop

void host_backup_init();
void host_backup_on_network_up();
void host_backup_step();
int64_t host_backup_due_ms();
