#include "ravlo_cxx/obj_registry.h"
#include "ravlo_cxx/timeUtils.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace {

constexpr int64_t LOOK_AGAIN_US = 10'000;

struct ENTRY_S {
    void* object;
    uint64_t flags;
};

struct REGISTRY_S {
    std::mutex mtx;  // guards `entries`
    std::map<std::string, ENTRY_S> entries;
};

// Never destroyed: threads may still use it while the process exits.
REGISTRY_S& registry() {
    static auto* reg = new REGISTRY_S;
    return *reg;
}

ENTRY_S* find(REGISTRY_S& reg, const std::string& name) {
    const auto it = reg.entries.find(name);
    return it == reg.entries.end() ? nullptr : &it->second;
}

ENTRY_S* find(REGISTRY_S& reg, const void* object) {
    const auto it = std::ranges::find_if(
        reg.entries, [&](const auto& named) { return named.second.object == object; });
    return it == reg.entries.end() ? nullptr : &it->second;
}

// `key` is a name or an object.
template <typename KEY>
int change_flags(const KEY& key, uint64_t set, uint64_t clear) {
    REGISTRY_S& reg = registry();
    const std::lock_guard lock(reg.mtx);
    ENTRY_S* entry = find(reg, key);
    if (!entry) return 0;
    entry->flags = (entry->flags | set) & ~clear;
    return 1;
}

}  // namespace

void obj_registry_add(void* object, const std::string& name) {
    REGISTRY_S& reg = registry();
    const std::lock_guard lock(reg.mtx);
    reg.entries.insert({name, {object, 0}});
}

void* obj_registry_get(const std::string& name) {
    REGISTRY_S& reg = registry();
    const std::lock_guard lock(reg.mtx);
    const ENTRY_S* entry = find(reg, name);
    return entry ? entry->object : nullptr;
}

void* obj_registry_wait(const std::string& name) {
    for (;;) {
        if (void* object = obj_registry_get(name)) return object;
        timeUtils_sleepUs(LOOK_AGAIN_US);
    }
}

uint64_t obj_registry_get_flags(const std::string& name) {
    REGISTRY_S& reg = registry();
    const std::lock_guard lock(reg.mtx);
    const ENTRY_S* entry = find(reg, name);
    return entry ? entry->flags : 0;
}

int obj_registry_set_flags(const std::string& name, uint64_t bits) {
    return change_flags(name, bits, 0);
}

int obj_registry_clear_flags(const std::string& name, uint64_t bits) {
    return change_flags(name, 0, bits);
}

int obj_registry_set_flags_of(const void* object, uint64_t bits) {
    return change_flags(object, bits, 0);
}

int obj_registry_clear_flags_of(const void* object, uint64_t bits) {
    return change_flags(object, 0, bits);
}

std::string obj_registry_dump() {
    return "";
}
