// How a device that the host has interviewed becomes one of the home.
//
//   rori_z3_dev_join_handle    may it join (window.h), and what is it (identify.h)?
//                              A node in the registry; its frames count from now on
//   ... the registry binds it with the cloud ...
//   rori_z3_dev_bind_inform    heartbeat, first queries, settings
//
// The host's messages come on "ty_z3_msg", so that the node exists before the
// device's next frame is looked at. A join that has to ask the cloud for its
// product key goes on in a temporary thread.
#pragma once

#include <string_view>

#include "gw_cntl/dev_if.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

// Whether what this device sends may be handled: it is known, or `accept` and it
// may join. An unknown one that may not is sent away 2 s later, unless it is known
// by then. Call from any thread; it doesn't wait.
bool rori_z3_dev_del_unknown(std::string_view dev_id, bool accept, bool rejoin);

// These two sleep, see host_link.h. -1: no such device.
int rori_z3_dev_bind_inform(std::string_view dev_id);
void rori_z3_qandor_dev_reset_write(const DEV_IF_S& dev);

// --- the host's messages

// -1: it may not join; else as rori_z3_dev_identify, or the registry's result.
int rori_z3_dev_join_handle(const TY_Z3_DEV_IF_S& dev);
int rori_z3_dev_des_read_end(const TY_Z3_DEV_IF_S& dev);  // its endpoints are known now
int rori_z3_dev_rejoin_update(const TY_Z3_DEV_IF_S& dev);
