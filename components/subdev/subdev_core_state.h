// The state that the two files of the registry share.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "subdev/subdev_core.h"

struct SUBDEV_REGISTRY_S {
    std::atomic<bool> inited = false;
    std::atomic<int> limit = 200;

    // Held through each creation, change and deletion with its work on the disk.
    // Taken first; then either a store's lock or `mtx`.
    std::mutex change_mtx;

    // Guards everything below and the `core` of each node. What only changes write
    // may also be read under `change_mtx` alone: all but links and extensions.
    std::mutex mtx;
    std::unordered_map<std::string_view, SUBDEV_NODE_PTR> by_id;  // a key is its node's `id`
    std::vector<SUBDEV_NODE_PTR> nodes;  // by creation or bind, the newest last
    uint32_t bound_num = 0;
    std::array<SUBDEV_EXT_FUNC_S, SUBDEV_EXT_SLOTS> ext;
};

SUBDEV_REGISTRY_S& subdev_registry();
bool subdev_registry_is_ready();  // warns when it is not
