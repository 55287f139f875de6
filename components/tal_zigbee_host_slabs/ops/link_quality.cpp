/*
 * Asks nodes for their neighbour tables and reports the rows that come back as links with their
 * LQI. A request begins in `lqi_route_chain_request` for one route or in `lqi_all_nodes_request`
 * for the whole network; the coordinator's own table is read on the spot. The other answers arrive
 * later in `lqi_table_rsp_handle`, which reports a page and asks for the next until the table
 * ends. The shared state holds the route and the time at which each link was last named, so that
 * `route_chain_link_check` still knows a link when a late answer comes.
 */
#include "tal_zigbee_host_slabs/ops/link_quality.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"

namespace {

// Sequence number, status, total, start index and count, one byte each.
constexpr size_t PAGE_HEAD_SIZE = 5;
// Two 8-byte ids, node id and flags of 2 bytes each, depth and LQI of 1 each: 16 + 4 + 2.
constexpr size_t PAGE_ENTRY_SIZE = 22;
constexpr int64_t ANSWER_MS = 10'000;  // relays take their time, and the next request comes soon

using LINK = std::pair<uint16_t, uint16_t>;  // a node, and the next one towards us

struct STATE_S {
    std::vector<uint16_t> chain;
    uint16_t start_node = 0;
    std::map<LINK, int64_t> asked_ms;  // when a request last named the link
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Neighbour tables hold no signal strength; this is the usual one for such an LQI.
int8_t rssi_of(uint8_t lqi) {
    // The product is an int, so 255 * 91 doesn't overflow. LQI 0 gives -81, 128 gives 45 - 81 =
    // -36 and 255 gives 10.
    return int8_t(lqi * 91 / 255 - 81);
}

// False: the node is not in the device table.
bool report_link(uint16_t node_id, uint8_t lqi, uint16_t heard_by) {
    EUI64 eui64;
    if (tal_zigbee_host_get_eui64(0, eui64, node_id) != 0) return false;
    zb_call(host_report_cbs().lqi, &eui64, node_id, rssi_of(lqi), lqi, heard_by);
    return true;
}

std::vector<ZB_NEIGHBOR_S> own_neighbors() {
    std::vector<ZB_NEIGHBOR_S> neighbors;
    const int count = tal_zigbee_host_coo_neighbor_table_count_get(0);
    // An index that can't be read is left out, so the list may be shorter than the count.
    for (int index = 0; index < count; ++index)
        if (ZB_NEIGHBOR_S one; tal_zigbee_host_coo_neighbor_get(0, uint8_t(index), one) == 0)
            neighbors.push_back(one);
    return neighbors;
}

void report_own_link(const ZB_NEIGHBOR_S& neighbor) {
    if (!report_link(neighbor.node, neighbor.lqi, ZB_COORDINATOR))
        PR_ERR("Not found nodeid to eui64:%04x.", neighbor.node);
}

std::optional<ZB_SOURCE_ROUTE_S> route_entry(const char* role, uint8_t index, int size) {
    ZB_SOURCE_ROUTE_S entry;
    if (tal_zigbee_host_get_source_route_table_entry(0, index, entry.node, entry.closer) == 0)
        return entry;
    PR_ERR("%s 0x%04X get_source_route_table_entry %d of %d total entries error.", role, entry.node,
           index, size);
    return std::nullopt;
}

void await_link(const LINK& link) {
    // Naming a link again renews its time, and with it the wait.
    state().asked_ms[link] = plat_now_ms();
}

// Each relay is some entry's next hop, so no route is followed and no circle can hold us.
std::set<uint16_t> take_source_routes(std::map<uint16_t, uint16_t>& next_hop) {
    // A set, so that a relay which serves many nodes is asked once.
    std::set<uint16_t> relays;
    const int size = tal_zigbee_host_get_source_route_table_size(0);
    for (int index = 0; index < size; ++index) {
        const auto entry = route_entry("cNodeid", uint8_t(index), size);
        if (!entry) continue;
        // `closer` is the index of another entry, not a node id. With entry 0 = {0x1111, closer 1}
        // and entry 1 = {0x2222, none}, 0x1111 goes to 0x2222, 0x2222 goes to the coordinator, and
        // 0x2222 is the only relay.
        if (entry->closer == ZB_NO_ROUTE_INDEX) {
            next_hop[entry->node] = ZB_COORDINATOR;
        } else if (const auto relay = route_entry("destination", entry->closer, size)) {
            next_hop[entry->node] = relay->node;
            relays.insert(relay->node);
        }
    }
    return relays;
}

// Has to use up exactly PAGE_ENTRY_SIZE bytes, because the next call reads on from where this one
// stops.
void take_page_entry(ByteReader& in, uint16_t heard_by) {
    in.skip(16);  // extended PAN id and EUI-64
    const uint16_t node_id = in.le16();
    const uint16_t flags = in.le16();
    const uint8_t depth = in.u8();
    const uint8_t lqi = in.u8();
    PR_DEBUG("nodeid=%04X,%04X, bitField=%04X,depth=%02X,lqi=%02X", heard_by, node_id, flags, depth,
             lqi);
    PR_DEBUG(">>>LQI>>> %04X----%04X: lqi=%d.", heard_by, node_id, lqi);
    PR_DEBUG(">>>LQI>>> NodeId:0x%04X,fNodeId:0x%04X, LastHopRssi:%d, LastHopLqi:%d.", node_id,
             heard_by, rssi_of(lqi), lqi);
    if (!report_link(node_id, lqi, heard_by))
        PR_DEBUG("Error:lqi emberAfDeviceTableGetEui64FromNodeId error");
}

}  // namespace

void route_chain_clear() {
    STATE_S& st = state();
    st.chain.clear();
    st.start_node = 0;
    const int64_t now_ms = plat_now_ms();
    // Only links whose answers are overdue go. One asked for at 1,000 ms outlives a clear at
    // 10,999 and is dropped by one at 11,000.
    std::erase_if(st.asked_ms, [&](const auto& link) { return now_ms - link.second >= ANSWER_MS; });
}

int route_chain_add(uint16_t node_id, bool is_start) {
    STATE_S& st = state();
    // Must come before the push, while `back` is still the node before. Adding A, B and the
    // coordinator awaits A-B and B-coordinator; the first node makes no link.
    if (!st.chain.empty()) await_link({st.chain.back(), node_id});
    st.chain.push_back(node_id);
    if (is_start) st.start_node = node_id;
    return OPRT_OK;
}

int route_chain_link_check(uint16_t node_id, uint16_t next_hop) {
    // Age isn't looked at here: a link stays known until a clear finds it too old.
    return state().asked_ms.contains({node_id, next_hop}) ? OPRT_OK : OPRT_NOT_FOUND;
}

int lqi_route_chain_request(uint16_t start_node_id) {
    // A copy, so the loop stays valid even if something it calls changes the chain.
    const std::vector<uint16_t> chain = state().chain;
    // Tested before the start node, which is 0 after a clear and would match a request for node 0.
    if (chain.empty()) {
        PR_ERR("not exist source route table.");
        return OPRT_COM_ERROR;
    }
    if (state().start_node != start_node_id) {
        PR_ERR("source route table start node not equal.");
        return OPRT_COM_ERROR;
    }
    // Each node is asked how well it hears the one before it.
    for (size_t i = 1; i < chain.size(); ++i) {
        // The coordinator's table is here already, so only the row of the node before it is
        // reported. For the others a failed send is logged and the rest of the route is still
        // asked.
        if (chain[i] == ZB_COORDINATOR) {
            for (const ZB_NEIGHBOR_S& neighbor : own_neighbors())
                if (neighbor.node == chain[i - 1]) report_own_link(neighbor);
        } else if (tal_zigbee_host_send_lqi_table_request(0, chain[i], 0) != 0) {
            PR_ERR("Only LqiTblRequest failed 0x%2X startindex=0", chain[i]);
        } else {
            PR_DEBUG("Only LqiTblRequest success 0x%2X startindex=0", chain[i]);
        }
    }
    return OPRT_OK;
}

int lqi_all_nodes_request() {
    // This also empties the chain, so a route has to be added anew before
    // `lqi_route_chain_request` works again.
    route_chain_clear();
    std::map<uint16_t, uint16_t> next_hop;
    const std::set<uint16_t> relays = take_source_routes(next_hop);
    const std::vector<ZB_NEIGHBOR_S> neighbors = own_neighbors();
    // Doesn't replace an entry: a neighbour whose source route leads through a relay keeps that
    // relay as its next hop.
    for (const ZB_NEIGHBOR_S& neighbor : neighbors)
        next_hop.try_emplace(neighbor.node, ZB_COORDINATOR);
    // Noted before the reports below, because their receiver checks each link against this list.
    for (const LINK link : next_hop) await_link(link);
    for (const ZB_NEIGHBOR_S& neighbor : neighbors) report_own_link(neighbor);
    PR_DEBUG("RelayNodes amount:%d", int(relays.size()));
    for (const uint16_t relay : relays)
        if (tal_zigbee_host_send_lqi_table_request(0, relay, 0) != 0)
            PR_ERR("Only LqiTblRequest failed 0x%2X", relay);
    PR_DEBUG("End of all nodes LqiTblRequest");
    return OPRT_OK;
}

void lqi_table_rsp_handle(uint16_t node_id, std::span<const uint8_t> message) {
    ByteReader in(message);
    in.skip(1);
    // A refusal ends the exchange; the page isn't asked for again.
    if (in.u8() != 0) {
        PR_WARN(">>>LQI>>>Wrong status of Neighbor MgntLqi data");
        return;
    }
    const int total = in.u8();
    const int start = in.u8();
    const int count = in.u8();
    // The count comes from the message, so it must fit the real length before a row is read. Three
    // rows need 5 + 22 * 3 = 71 bytes.
    const size_t expected = PAGE_HEAD_SIZE + PAGE_ENTRY_SIZE * size_t(count);
    if (message.size() != expected) {
        PR_WARN(">>>LQI>>>ZDO message len[%d] != request len[%d]", int(message.size()),
                int(expected));
        return;
    }
    PR_DEBUG(">>>LQI>>>LqiTblRequest [%04X]Start to parse %d entrys from page index=%d, total=%d",
             node_id, count, start, total);
    for (int i = 0; i < count; ++i) take_page_entry(in, node_id);

    const int next = start + count;
    PR_DEBUG(">>>LQI>>>LqiTblRequest listCount %d + startIndex %d =%d out of tblEntryNum=%d", count,
             start, next, total);
    // With a total of 7, a page of 3 from index 3 leads to a request from index 6, and one row
    // from there ends it. An empty page ends it too, or the same index would be asked for
    // endlessly. Below `total`, `next` fits the byte it is cast to.
    if (count == 0 || next >= total)
        PR_DEBUG(">>>LQI>>>LqiTblRequest done ======== 0x%04X ============", node_id);
    else if (tal_zigbee_host_send_lqi_table_request(0, node_id, uint8_t(next)) == 0)
        PR_DEBUG(">>>LQI>>>LqiTblRequest success 0x%04X start_idx=%d", node_id, next);
    else
        PR_ERR(">>>LQI>>>LqiTblRequest failed 0x%04X start_idx=%d", node_id, next);
}
