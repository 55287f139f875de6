// The interview: asks a joining device what it is, announces it to the device
// layer and sets it up to report.
//
// Each device under interview has an entry in the join table, which lives in
// memory only. The report callbacks bring the answers; the tick repeats what got
// none. Host thread only.
#pragma once

#include <cstdint>
#include <span>

#include "platform/zigbee/zigbee_types.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/join/join_table.h"

// --- what the report callbacks hand on; -1 for a device that is not interviewed

// A device that the host does not know has joined; -1 for node 0.
int rori_z3_FastDevJoinCb_handle(const EUI64& eui64, uint16_t node_id);
// A known device has joined anew: it is asked all again, but announced only once.
// Returns 1, or -1 for node 0.
int dev_join_restart(const EUI64& eui64, uint16_t node_id);
// Of any known sender, interviewed or not: Basic and IAS answers go on to the device layer.
int dev_read_attr_rsp_handle(const TY_APS_FRAME_S& frame);
int dev_active_ep_rsp_handle(const EUI64& eui64, std::span<const uint8_t> endpoints);
int dev_simple_desc_rsp_handle(const TAL_ZG_NEW_DEVICE_S& endpoint);
int dev_bind_rsp_handle(const EUI64& eui64, uint8_t seq, uint8_t status);
// A Write Attributes Response of the Basic cluster.
int dev_write_attr_rsp_handle(uint16_t node_id, uint8_t zcl_seq);
// The device has left, or the gateway has deleted it.
int dev_reset_del_handle(const EUI64& eui64, bool app_deleted);

// --- the loop

void dev_join_table_tick();
// When the tick has work next, by plat_now_ms; INT64_MAX: never.
int64_t dev_join_next_deadline();
