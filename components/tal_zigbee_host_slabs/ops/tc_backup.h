// The backup of the network's identity, by which a reset or replaced radio gets
// the same network back: addresses, channel, keys and frame counters.
//
// Devices drop frames whose counter they have seen. So a restore raises the
// counter past all that may have been used since the last save, and stores it
// before the radio uses it. The operate callbacks keep the file. Host thread only.
#pragma once

#include <cstdint>

// 0, or the first failure: -1, a status of the radio, or one of these.
constexpr int Z3_BACKUP_NO_LINK_KEY = 240;
constexpr int Z3_BACKUP_IS_FRESH = 241;    // so nothing was written
constexpr int Z3_BACKUP_OF_ANOTHER = 242;  // network, which a take-over may be about to install

// A refresh writes only what a restore would get wrong. It keeps the stored address:
// devices report to that one, and not every radio can take it over.
int z3_slabs_SaveNcpInfo(bool refresh);

// The radio must have no network. Kind 0 raises the counter by 0x1000000, kind 1
// by 0x10000, any other not at all. Blocks for 3 s, and has the radio reset.
int z3_slabs_RestoreNcpInfo(uint8_t kind);
