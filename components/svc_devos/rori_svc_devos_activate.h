// Activation: binds the gateway to a home in the cloud, or fetches lost records
// of one that is bound.
//
//   wait for the link -> cloud URLs -> request -> store the answer -> active
//
// A failed step is repeated once a second, as often as the request allows. The
// end is told on "link.activate" (stages DONE, FAILED or the step that ran out
// of attempts); "activate.post" carries the cloud's answer (a cJSON*) before.
//
// One activation at a time: a start ends the one before, whose late answers
// then count for nothing. Call from any thread; the steps run on "wq_system".
//
// A member of a home can only renew its own activation: a start ignores the
// token or data that come with the request, and it goes on until it succeeds.
#pragma once

#include "network_link/network_link.h"
#include "svc_rori_cloud/needs.h"

int devos_activate_start(const LINK_ACTIVATE_S& request);
void devos_activate_stop();
int devos_activate_in_progress();  // 1 until the end, a stop, or a refusal by the cloud

// A gateway can get its uuid and key from the cloud when it has the identity of
// a product's client. These gateways have none.
int devos_auth_info_is_set();
int devos_auth_info_get();
