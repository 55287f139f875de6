// Bluetooth mesh: the gateway's keys, and the devices that the cloud gives it.
//
// The keys are fetched after each activation and whenever they are missing, in 20
// tries at most. Devices come by the topology, whose manager for Bluetooth this is,
// and by the cloud's list. Without gw_subdev_sigmesh_is_enable only the topology acts.
//
// Call from any thread; nothing here waits for the cloud.
#pragma once

#include <string>
#include <string_view>

#include "runtime/json_ptr.h"
#include "subdev/subdev_sto.h"

int subdev_sigmesh_init();
int subdev_sigmesh_active();
int subdev_sigmesh_need_sync();                    // fetches the keys anew
int subdev_sigmesh_cfg_clear();                    // forgets them; also before the init
int subdev_sigmesh_get_key(GW_SIGMESH_IF_S& out);  // -1: none yet

// A node whose details the topology's next pass fetches. 0 also when there is one.
int gw_subdev_sigmesh_node_add(std::string_view id);

// Reads a Bluetooth device's details into its record; fit for a `fill` callback.
void subdev_sigmesh_read_details(const cJSON* entry, DEV_IF_S& dev);

// The cloud has added a Bluetooth device, or named a known one again. No lock is held.
constexpr char TOPO_UPDATE_NOTIFY[] = "topo.updt.ntf";
struct TOPO_UPDATE_DATA_S {
    std::string dev_id;
    std::string biz_ext;  // as the cloud's message had it; may be empty
};
