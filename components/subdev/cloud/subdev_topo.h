// Topology: the cloud moves devices to this gateway, or away from it.
//
//   "add" -> a placeholder node for each id -> passes fetch the details, ten at a
//   time -> the manager of the device's protocol fills it in and binds it
//
// A node whose details fail to come three times is deleted. Devices that found no
// room are reported to the cloud at the end.
//
// Call from any thread. Managers are called on "subdev_mod" or the temporary
// pool, with no lock held.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "subdev/subdev_node.h"

int subdev_com_topo_init();
int subdev_com_topo_active();  // goes on with the placeholders that were loaded

enum SUBDEV_TOPO_MGR_E : uint8_t { SUBDEV_TOPO_MATTER = 1, SUBDEV_TOPO_MESH = 2 };
enum SUBDEV_TOPO_KIND_E : uint8_t {
    SUBDEV_TOPO_AUTO = 1,  // the message had "auto"
    SUBDEV_TOPO_PLAIN = 2,
};

// Each may be empty.
struct SUBDEV_COM_TOPO_CBS_S {
    std::function<int(std::string_view id, const cJSON* biz_ext)> biz_ext_cb = {};
    // 0: the device is bound now.
    std::function<int(std::string_view id, std::string_view schema, const cJSON* entry)>
        sync_to_local_cb = {};
    std::function<int(std::string_view id)> cache_del_cb = {};  // before it is deleted
    std::function<int(std::string_view id, int reset_attr, uint8_t kind)> topo_notify_cb = {};
    std::function<int()> group_sync_cb = {};  // after its devices have changed
};
// Also before the init. `index` 0 to 9; -1: taken.
int subdev_com_topo_reg_mgr_cbs(uint8_t index, SUBDEV_COM_TOPO_CBS_S cbs);

// For a manager's `sync_to_local_cb`: fills the placeholder in and binds it, all or nothing.
int subdev_com_topo_bind(std::string_view id, std::string_view schema, bool online,
                         const std::function<void(DEV_IF_S&)>& fill);

int com_topo_upd(std::string message);  // the cloud's whole message 33
int subdev_com_topo_sync_start();       // a pass in a second
int subdev_com_topo_add_fail_node(std::string_view id);

// Whether a node that is not bound waits for its details, not for the bind worker.
bool subdev_com_topo_owns(const SUBDEV_NODE_S& node);

// Members of SUBDEV_TOPO_EXT_S by id.
int subdev_com_topo_relation_times_inc(std::string_view id);
int subdev_com_topo_get_relation_times(std::string_view id, uint8_t& times);
int subdev_com_topo_get_bind_type(std::string_view id, uint8_t& bind_type);
int subdev_com_topo_get_flag(std::string_view id, int32_t& flag);
int subdev_com_topo_set_flag(std::string_view id, int32_t flag);
