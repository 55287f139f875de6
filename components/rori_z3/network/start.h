// The start of the device layer, and what it knows of its network.
//
//   rori_z3_init()             asks the host until it answers; waits for nothing
//   ... rori_zigbee_host_connect_post(), and "sub.run" ...
//   rori_z3_network_init()     forms a network or finds the old one
//   rori_encrypt_init()        zigbee_svc/locks/lock_timers.h
//   rori_z3_set_started(1)     report/dp_report.h
//   rori_z3_dev_layer_start()  zigbee_svc/device_layer.h
//
// The last four need a thread that may wait for ever. All else: any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// After normal_queue_init. A host that keeps silent for 54 s is reported by
// rori_zigbee_errno_notify, and is welcome later all the same.
int rori_z3_init();

// Forming leaves the old network and loses all its devices, so it is done only
// when there is surely none. Returns when the host has told of its network.
int rori_z3_network_init();
bool rori_z3_NetDataInit();  // whether to form one

// These pause as in host_link.h.
int rori_z3_link_check();
int rori_z3_NetInit();       // forms the network
int rori_z3_net_info_req();  // the answer shows in rori_z3_get_globals

// The record "lgw_nkey" follows the network whenever the host tells of one that is up,
// and this event its change.
constexpr char EVENT_Z3_NETWORK_STO[] = "z3.net.sto";
// To write the record, also from the host's file.
constexpr int OPRT_Z3_NET_INFO_WRITE = -1001;
int rori_z3_net_info_save(const TAL_ZG_NWK_INFO_S& net);
int rori_z3_net_info_restore();
// For a reset to the factory state: no key of the network stays on the flash. The next
// start forms another one.
int rori_z3_network_forget();

// Told the radio's version on "z3_work" whenever the host tells of its network,
// before GW_EVT_ZG_NETINFO_CHANGE. -2: empty.
using Z3_NWK_INFO_CB = std::function<void(std::string_view version)>;
int rori_z3_reg_nwk_info_cb(Z3_NWK_INFO_CB tell);
struct ZG_INFO_CHANGE_S {  // that event's data
    uint8_t channel = 0;
};

// --- the host's messages

void rori_z3_link_check_recv(const Z3_VERSION_S& answer);
void rori_z3_coo_ver_recv(const Z3_NCP_VER_S& ncp);
void rori_z3_net_info_handle(const TAL_ZG_NWK_INFO_S& net);
void rori_z3_channel_recv(uint8_t channel);
