// The runtime's key map under the engine's names. It doesn't lock.
#pragma once

#include "runtime/containers.h"

using transition_ez_map = GW_EZ_MAP;

inline constexpr auto& transition_ez_map_create = gw_ez_map_create;
inline constexpr auto& transition_ez_map_get = gw_ez_map_get;
inline constexpr auto& transition_ez_map_put = gw_ez_map_put;
inline constexpr auto& transition_ez_map_remove = gw_ez_map_remove;
inline constexpr auto& transition_ez_map_destroy = gw_ez_map_destroy;

inline int transition_ez_map_clear(transition_ez_map* map) {
    return gw_ez_map_traversal_all(
        map, [map](const std::string& key, void*) { return gw_ez_map_remove(map, key); });
}
