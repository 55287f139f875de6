// The registry as services see it that don't care about a device's protocol.
//
// It is the same nodes: a reference is the node's pointer, and the generic type
// is computed from the record. Call from any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "subdev/subdev_core.h"
#include "subdev/subdev_worker.h"

enum SUBDEV_GEN_TYPE_E : uint8_t {
    SUBDEV_GEN_ZIGBEE = 1,
    SUBDEV_GEN_BLE = 2,
    SUBDEV_GEN_MESH = 3,
    SUBDEV_GEN_BEACON = 4,
    SUBDEV_GEN_BEACON_2 = 5,
    SUBDEV_GEN_VIRTUAL = 6,
    SUBDEV_GEN_UNKNOWN = 255,
};
SUBDEV_GEN_TYPE_E ty_gw_subdev_gen_tp(const DEV_IF_S& dev);

inline GW_THRD_POOL_HDL ty_gw_subdev_get_thread() {
    return subdev_base_get_thread();
}
int ty_gw_subdev_temp_add(std::function<void()> work);  // beside the passes of the workers

int ty_gw_subdev_get_node(std::string_view id, SUBDEV_NODE_PTR& out);
// Every node, bound or not, with no lock held; ends with a result that is not 0.
int ty_gw_subdev_traversal(const std::function<int(const SUBDEV_NODE_PTR&)>& visit);
