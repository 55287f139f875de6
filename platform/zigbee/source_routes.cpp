#include "platform/zigbee/source_routes.h"

#include <algorithm>
#include <ranges>

namespace {

struct ENTRY_S : ZB_SOURCE_ROUTE_S {
    uint64_t recorded = 0;  // the higher, the later
};

struct STATE_S {
    std::vector<ENTRY_S> entries;
    uint64_t records = 0;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Its index; the table's size when it is not there.
size_t find(const STATE_S& st, uint16_t node) {
    return size_t(std::ranges::find(st.entries, node, &ENTRY_S::node) - st.entries.begin());
}

size_t free_oldest(STATE_S& st) {
    const auto oldest = std::ranges::min_element(st.entries, {}, &ENTRY_S::recorded);
    const auto index = size_t(oldest - st.entries.begin());
    for (ENTRY_S& entry : st.entries)
        if (entry.closer == index) entry.closer = ZB_NO_ROUTE_INDEX;
    return index;
}

uint8_t enter(STATE_S& st, uint16_t node, uint8_t closer) {
    size_t index = find(st, node);
    if (index == ZB_SOURCE_ROUTES_MAX) index = free_oldest(st);
    if (index == st.entries.size()) st.entries.emplace_back();
    st.entries[index] = {{node, closer}, ++st.records};
    return uint8_t(index);
}

}  // namespace

uint8_t zb_source_route_table_size() {
    return uint8_t(state().entries.size());
}

EmberStatus zb_source_route_entry(uint8_t index, ZB_SOURCE_ROUTE_S& entry) {
    if (index >= state().entries.size()) return ZB_BAD_ARGUMENT;
    entry = state().entries[index];
    return ZB_OK;
}

void zb_source_route_record(uint16_t node, std::span<const uint16_t> relays) {
    STATE_S& st = state();
    uint8_t closer = ZB_NO_ROUTE_INDEX;
    for (const uint16_t relay : relays | std::views::reverse) closer = enter(st, relay, closer);
    enter(st, node, closer);
}

std::vector<uint16_t> zb_source_route(uint16_t node) {
    const STATE_S& st = state();
    size_t at = find(st, node);
    if (at == st.entries.size()) return {};
    std::vector<uint16_t> relays;
    while ((at = st.entries[at].closer) != ZB_NO_ROUTE_INDEX) {
        if (relays.size() == st.entries.size()) return {};  // a record that went in a circle
        relays.push_back(st.entries[at].node);
    }
    return relays;
}

void zb_source_routes_clear() {
    state().entries.clear();
}
