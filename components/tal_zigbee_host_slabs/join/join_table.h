// The join table: an entry for each device under interview, see
// interview/rori_gw_host_device_join.h. In memory only; host thread only.
//
// An entry is good until it is deleted; ids are compared without case.
#pragma once

#include <bitset>
#include <cstdint>
#include <list>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/zigbee/zigbee_types.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

// A bind or a reporting configuration that the radio has not taken yet.
struct Z3_SETUP_REQUEST_S {
    uint8_t endpoint = 0;
    uint16_t cluster = 0;
    int refusals = 0;
};

// The write of one Basic attribute, repeated until the device answers.
struct Z3_PACED_WRITE_S {
    std::vector<uint8_t> sent_seqs;  // ZCL sequence numbers
    int count = 0;
    int64_t last_ms = 0;
    bool done = false;
};

struct TY_Z3_TABLE_TEMP_S {
    TY_Z3_DEV_IF_S dev_if;
    EUI64 eui64{};
    std::bitset<Z3_MAX_ENDPOINTS> described;  // the endpoint slots whose descriptor has come
    std::optional<int64_t> bind_msg_failed_ms;

    bool bindDone = false;                                 // `setup` is the reporting now
    std::optional<std::vector<Z3_SETUP_REQUEST_S>> setup;  // none: not planned yet
    int64_t setup_due_ms = 0;
    Z3_PACED_WRITE_S txPower;
    Z3_PACED_WRITE_S safeMode;
};

std::list<TY_Z3_TABLE_TEMP_S>& dev_z3_table();  // newest first
void dev_z3_table_init();
TY_Z3_TABLE_TEMP_S* get_dev_z3_table(std::string_view dev_id);
TY_Z3_TABLE_TEMP_S* get_dev_z3_table_by_nodeid(uint16_t node_id);
// Look the device up first. Null for a record whose id is no EUI-64.
TY_Z3_TABLE_TEMP_S* add_dev_z3_table(const TY_Z3_DEV_IF_S& dev);
int del_dev_z3_table(std::string_view dev_id);
