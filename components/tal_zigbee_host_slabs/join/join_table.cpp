#include "tal_zigbee_host_slabs/join/join_table.h"

#include <algorithm>

#include "runtime/tal_log.h"
#include "runtime/types.h"

using ENTRY = TY_Z3_TABLE_TEMP_S;

std::list<ENTRY>& dev_z3_table() {
    static auto* entries = new std::list<ENTRY>;
    return *entries;
}

void dev_z3_table_init() {
    dev_z3_table().clear();
}

ENTRY* get_dev_z3_table(std::string_view dev_id) {
    const auto eui64 = z3_eui64_parse(dev_id);
    const auto entry = std::ranges::find(dev_z3_table(), eui64, &ENTRY::eui64);
    if (entry == dev_z3_table().end()) return nullptr;
    PR_DEBUG("get_dev_z3_table: dev:%s, status:%d.", entry->dev_if.nodeEuiStr.c_str(),
             entry->dev_if.dev_status);
    return &*entry;
}

ENTRY* get_dev_z3_table_by_nodeid(uint16_t node_id) {
    PR_DEBUG(" Waring: get_dev_z3_table_by_nodeid nodeid 0x%04x.", node_id);
    for (ENTRY& entry : dev_z3_table()) {
        if (entry.dev_if.nodeId != node_id) continue;
        PR_DEBUG(" find nodeid:0x%04x, status:%d.", node_id, entry.dev_if.dev_status);
        return &entry;
    }
    return nullptr;
}

ENTRY* add_dev_z3_table(const TY_Z3_DEV_IF_S& dev) {
    const auto eui64 = z3_eui64_parse(dev.nodeEuiStr);
    if (!eui64) return nullptr;
    ENTRY& entry = dev_z3_table().emplace_front();
    entry.dev_if = dev;
    entry.eui64 = *eui64;
    PR_DEBUG(" NOTE: add new dev, now table num = %d.", int(dev_z3_table().size()));
    return &entry;
}

int del_dev_z3_table(std::string_view dev_id) {
    const auto eui64 = z3_eui64_parse(dev_id);
    const auto entry = std::ranges::find(dev_z3_table(), eui64, &ENTRY::eui64);
    if (entry == dev_z3_table().end()) return OPRT_OK;
    PR_DEBUG("will delete temp join table:%s, status:%d.", entry->dev_if.nodeEuiStr.c_str(),
             entry->dev_if.dev_status);
    dev_z3_table().erase(entry);
    return OPRT_OK;
}
