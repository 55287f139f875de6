// Asking a device for its data points, because the cloud or a phone has asked.
//
// The answers come as reports, marked as the cloud's query. Who is asked how:
//
//   a device with a script        as the script likes
//   with an MCU                   for 1 to 10 DPs by their ids
//   standard-reliable             for the private DPs by id, for the others as below;
//                                 for all, when it is none or more than 10 of a sort
//   behind a bridge               for all
//   all others                    by the attributes of query_maps.h
#pragma once

#include "gw_cntl/dp_types.h"
#include "tal_zigbee_host_slabs/host_message.h"

// Both only queue it, so any thread may call them. The first leaves those of the cloud's
// daemon to master_only/query_cache.h. One that is waiting already is not queued again.
int zigbee_dev_dp_query(const DP_QUERY_S& query);
int zigbee_dev_dp_query_post(const DP_QUERY_S& query);

// Sends, each DP id once. -1: no such device; -2: too many ids, or none; -4: a kind that
// can't be asked.
int zigbee_dev_dp_query_direct(const DP_QUERY_S& query);
int rori_z3_com_dp_query(const DP_QUERY_S& query, const TY_APS_FRAME_S& to);  // an MCU
