// The backup of the network, keys included, and the log of its restores.
//
// The backup has two copies. A save writes the one that is not valid, then flips
// the flag file: 1 names "zigbeeNetInfo.txt", 0 the other. So neither name alone
// holds the present network; read it here. The first group is for any thread, the rest
// for the host's.
//
// The gateway removes a network that it has given up, and a host that still knows it
// must not bring it back. So a file beside the copies names that network, by a digest
// of its key, and a save of it fails: also by a host in another process.
#pragma once

#include <cstdint>
#include <optional>

#include "tal_zigbee_host_slabs/host_cbs.h"

// The valid copy, from any thread or process. -2: it can't be opened; -1: there is
// no flag, or a line is missing or damaged.
int host_network_file_read(TAL_ZG_NWK_DATA_S& network);
std::optional<TAL_ZG_NWK_DATA_S> host_network_text_parse(const std::string& text);  // one copy
int host_network_file_install(const TAL_ZG_NWK_DATA_S& network);  // of a take-over
int host_network_file_remove();                                   // gives the network up
int host_network_forget();  // and removes the logs that hold its keys
bool host_network_is_given_up(const ZB_KEY& key);

int rori_gw_host_nwk_info_save_cb(const TAL_ZG_NWK_DATA_S& network);
int rori_gw_host_nwk_info_restore_cb(TAL_ZG_NWK_DATA_S& network);  // with the forced values
void rori_gw_host_nwk_info_free_cb();                              // they count once

// What the cloud wants in the place of the stored values. None at first; a key of
// zeros and a number of all ones are none too.
void zigbee_host_nwkkey_force_set(std::optional<ZB_KEY> key);
void zigbee_host_nwk_fc_force_set(std::optional<uint32_t> counter);
void zigbee_host_nwkKeySeq_force_set(std::optional<uint32_t> sequence);
std::optional<ZB_KEY> zigbee_host_nwkkey_force_get();
std::optional<uint32_t> zigbee_host_nwk_fc_force_get();
std::optional<uint32_t> zigbee_host_nwkKeySeq_force_get();

int rori_gw_host_nwk_recovery_info_store_cb(const TAL_ZG_NWK_DATA_S& coming,
                                            const TAL_ZG_NWK_DATA_S& present);
// To the log, without the lines that hold a key. -1: no such file.
int rori_gw_host_nwk_recovery_info_print_cb();
int rori_gw_host_nwk_key_history_print_cb();
