// A map of maps, by two texts. It owns its values and has no lock.
//
// -6 is a key that isn't there. Walks go in the order of the keys, and leave the map alone.
#pragma once

#include <cstddef>
#include <map>
#include <string>

#include "runtime/types.h"

// Free functions over a plain std::map of std::maps, which the caller keeps and passes in by
// reference. Writers create the first-level entry on demand, deletes accept keys that are missing,
// and lookups tell a missing key by their return value. A first-level entry may be empty: it stays
// when its last second-level value is erased, until del_node or delete removes it.
template <class VALUE>
using TWO_LEVEL_MAP = std::map<std::string, std::map<std::string, VALUE>>;

template <class VALUE>
TWO_LEVEL_MAP<VALUE> two_level_nesting_map_create() {
    return {};
}

template <class VALUE>
int two_level_nesting_map_delete(TWO_LEVEL_MAP<VALUE>& map) {
    map.clear();
    return OPRT_OK;
}

// --- the first level

template <class VALUE>
int two_level_nesting_map_add_node(TWO_LEVEL_MAP<VALUE>& map, const std::string& key1) {
    // operator[] creates a missing entry and clear() empties one that is there, so adding a key1
    // again drops its values.
    map[key1].clear();
    return OPRT_OK;
}

template <class VALUE>
int two_level_nesting_map_get_node(const TWO_LEVEL_MAP<VALUE>& map, const std::string& key1) {
    return map.contains(key1) ? OPRT_OK : OPRT_NOT_FOUND;
}

template <class VALUE>
int two_level_nesting_map_del_node(TWO_LEVEL_MAP<VALUE>& map, const std::string& key1) {
    map.erase(key1);
    return OPRT_OK;
}

template <class VALUE>
int two_level_nesting_map_get_size(const TWO_LEVEL_MAP<VALUE>& map, size_t& size) {
    size = map.size();
    return OPRT_OK;
}

// --- the second level

template <class VALUE>
int two_level_nesting_map_add_sec_level_node(TWO_LEVEL_MAP<VALUE>& map, const std::string& key1,
                                             const std::string& key2, const VALUE& value) {
    // A missing key1 is created on the way, and the value of an existing key2 is replaced.
    map[key1].insert_or_assign(key2, value);
    return OPRT_OK;
}

template <class VALUE>
int two_level_nesting_map_get_sec_level_node(const TWO_LEVEL_MAP<VALUE>& map,
                                             const std::string& key1, const std::string& key2,
                                             VALUE& value) {
    // at() throws on a missing key, so both levels are checked first. `value` stays as it was when
    // nothing is found.
    if (!map.contains(key1) || !map.at(key1).contains(key2)) return OPRT_NOT_FOUND;
    value = map.at(key1).at(key2);
    return OPRT_OK;
}

template <class VALUE>
int two_level_nesting_map_del_sec_level_node(TWO_LEVEL_MAP<VALUE>& map, const std::string& key1,
                                             const std::string& key2) {
    // The entry of key1 is kept even when this empties it, so get_node still finds it.
    if (map.contains(key1)) map.at(key1).erase(key2);
    return OPRT_OK;
}

template <class VALUE>
int two_level_nesting_map_get_sec_level_size(const TWO_LEVEL_MAP<VALUE>& map,
                                             const std::string& key1, size_t& size) {
    // `size` is written in both cases, and the return value tells them apart: with {"a": {}}, "a"
    // gives 0 and OPRT_OK, "b" gives 0 and OPRT_NOT_FOUND.
    size = map.contains(key1) ? map.at(key1).size() : 0;
    return two_level_nesting_map_get_node(map, key1);
}

// --- walks: visit(key1) for the first, visit(key1, key2, value) for the others

template <class VALUE>
int two_level_nesting_map_1st_level_traversal_all(const TWO_LEVEL_MAP<VALUE>& map,
                                                  const auto& visit) {
    for (const auto& [key1, values] : map) visit(key1);
    return OPRT_OK;
}

template <class VALUE>
int two_level_nesting_map_2rd_level_traversal_all(const TWO_LEVEL_MAP<VALUE>& map,
                                                  const std::string& key1, const auto& visit) {
    if (!map.contains(key1)) return OPRT_NOT_FOUND;
    for (const auto& [key2, value] : map.at(key1)) visit(key1, key2, value);
    return OPRT_OK;
}

template <class VALUE>
int two_level_nesting_map_traversal_all(const TWO_LEVEL_MAP<VALUE>& map, const auto& visit) {
    // The inner result can be ignored, as key1 comes from the map itself and is found.
    for (const auto& [key1, values] : map)
        two_level_nesting_map_2rd_level_traversal_all(map, key1, visit);
    return OPRT_OK;
}
