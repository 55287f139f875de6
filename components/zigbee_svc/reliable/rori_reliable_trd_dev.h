// Other makers' devices behind a bridge.
//
// Each child is a sub-device of its own, with the bridge's id, "-v-" and its address
// in four digits. Its frames travel through the bridge, behind {type 1, address}; they
// are sent once. It is online when the bridge is.
//
// Call from any thread; what sends sleeps. Unbinding waits for the cloud, so it is left
// to a temporary thread. What the device layer calls stands in rori_z3/needs/bridges.h.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "rori_z3/needs/bridges.h"

int rori_reliable_trd_init();

// The payloads of 0x31 and 0x34. They don't wait; -1: malformed, or not to be bound.
int rori_reliable_trd_dev_add(const DEV_IF_S& parent, std::span<const uint8_t> payload);
int rori_reliable_trd_dev_del(const DEV_IF_S& parent, std::span<const uint8_t> payload);

// 1: it is a child's id. -1: it isn't; -2: no such bridge; -3: no such child.
int rori_reliable_trd_id_parse(std::string_view child_id, bool must_exist, TRD_DEV_HEAD_S* head);

// -2: no child of a known bridge, or more than 117 bytes.
int rori_reliable_trd_send(std::string_view child_id, uint8_t cmd,
                           std::span<const uint8_t> data = {});
int rori_reliable_trd_dev_query(std::string_view child_id);

// Tells the bridge the cloud's bind result. -1: a child whose bridge is gone.
int rori_reliable_trd_dev_match(std::string_view dev_id, int result);
void rori_reliable_trd_father_online_update(std::string_view parent_id, bool online);
