// The table "sub_zg_dev", which ties Zigbee devices to file names.
//
// It holds only what earlier installations have left: nothing adds to it, and no
// translation asks it. Call from any thread. Results: 0, -1, or the record store's.
#pragma once

#include <string>

struct ZG_SUB_DEV_ELE_S {
    std::string id;
    std::string file_name;
};

int gw_sub_dev_table_zigbee_init(int node_count);  // both of the next
int gw_sub_zg_rcd_init(int node_count);            // -1: it is open already
int gw_sub_zg_dev_reload();
int gw_sub_zg_dev_add(const ZG_SUB_DEV_ELE_S& element);  // in memory, over one of the same id
