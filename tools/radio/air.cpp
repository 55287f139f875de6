/*
 * Simulates a Zigbee network in memory: frames from the host are handed to devices, and what
 * devices send becomes callbacks packed as bytes. Whether a frame arrives hangs on air_hears,
 * which compares the settings each node has stored with those of the network. Delays are timers on
 * the air's timeline whose handlers hold references to nodes, so a node must keep its place in
 * memory while one is pending. Nothing is heard until air_up, and air_down ends the session by
 * dropping transient keys, waiting parcels and statuses still due.
 */
#include "tools/radio/air.h"

#include <algorithm>
#include <utility>

#include "runtime/plat_clock.h"
#include "tools/radio/role.h"

namespace {

constexpr size_t NEIGHBOURS_MAX = 16, INBOX_MAX = 2048;
constexpr int64_t AWAKE_AFTER_JOIN_MS = 60000, AWAKE_AFTER_SEND_MS = 5000;
constexpr int64_t KEY_EXCHANGE_MS = 1000, SEARCH_MS = 1000, TRY_MS = 1600;
constexpr uint16_t APS_RETRY = 0x0040, DEVICE_ANNOUNCE = 0x0013, NODE_ID_MAX = 0xFFF7;
constexpr uint8_t DELIVERY_FAILED = 0x66, NOT_FETCHED = 0x42;
constexpr uint8_t REJOINED = 0, JOINED = 1, LEFT = 2;
constexpr uint8_t INCOMING_UNICAST = 0, INCOMING_BROADCAST = 4;
constexpr uint8_t ON_JOIN = 0x24, ON_MESSAGE = 0x45, ON_CUSTOM_FRAME = 0x54, ON_ROUTE = 0x59,
                  ON_KEY = 0x9B, ON_GREEN_POWER = 0xC5;

// Channel and PAN id are left out on purpose: a device that differs only in these can still come
// back through air_rejoin, while another key or extended PAN id shuts it out though `joined` stays
// true.
bool belongs(const RADIO_NODE_S& node) {
    const RADIO_NETWORK_S& network = node.air->network;
    return node.joined && network.formed && node.extended_pan_id == network.extended_pan_id &&
           node.key == network.key;
}

bool is_asleep(const RADIO_NODE_S& node) {
    return node.row.sleepy && plat_now_ms() >= node.awake_until_ms;
}

// No device that has left ever had it: the random numbers repeat with each start, and a gateway
// would take the new device for the old one.
uint16_t free_node_id(RADIO_AIR_S& air) {
    while (true) {
        // Gives 1 to 0xFFF7. 0 is the co-processor's own id, and those from 0xFFF8 up are kept for
        // broadcasts. The search covers nodes that are not joined too.
        const auto node_id = uint16_t(1 + air.random() % NODE_ID_MAX);
        if (!std::ranges::count(air.nodes, node_id, &RADIO_NODE_S::node_id)) return node_id;
    }
}

// A parent of 0 stands for the co-processor. For LEFT this must run while the node is still
// joined, as air_leave does.
void tell_trust_centre(RADIO_NODE_S& node, uint8_t status) {
    const RADIO_NODE_S* parent = air_parent(node);
    ByteWriter out;
    out.le16(node.node_id).bytes(node.eui).u8(status).u8(0).le16(parent ? parent->node_id : 0);
    node.air->callback(ON_JOIN, out.take());
}

void enter(RADIO_NODE_S& node, uint8_t status) {
    // Channel and PAN id come first, because air_send drops the announcement of a node that
    // air_hears turns down. The announcement is a broadcast, so the route stays owed until the
    // first unicast.
    node.channel = node.air->network.channel;
    node.pan_id = node.air->network.pan_id;
    node.owes_route = true;
    tell_trust_centre(node, status);
    air_announce(node);
}

void join(RADIO_NODE_S& node) {
    RADIO_AIR_S& air = *node.air;
    node.node_id = free_node_id(air);
    node.looking = false;
    node.joined = true;
    node.extended_pan_id = air.network.extended_pan_id;
    node.key = air.network.key;
    // Counters of a former network mean nothing here. With 5000 left over and a network that
    // counts from 100, the device would ignore 4900 frames.
    node.counter_seen = 0;
    node.awake_until_ms = plat_now_ms() + AWAKE_AFTER_JOIN_MS;
    air.tell(node.name + " joins as " + node.id);
    enter(node, JOINED);
    role_wake(node);
    // The key exchange ends a second later, so the handler looks again whether the device is still
    // there. It may have left or lost power.
    air.time.restart(node.key_timer, KEY_EXCHANGE_MS, [&node] {
        if (!air_hears(node)) return;
        node.air->callback(ON_KEY, ByteWriter().bytes(node.eui).u8(node.key_status).take());
    });
}

// Needs a transient key that is for this device or for anybody, equals its link key and has not
// expired. Whether the network is open at all is left to air_admit.
bool may_join(const RADIO_NODE_S& node) {
    constexpr RADIO_EUI ANYBODY = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    if (!node.looking || !node.powered) return false;
    return std::ranges::any_of(node.air->keys, [&](const RADIO_TRANSIENT_KEY_S& transient) {
        return (transient.eui == ANYBODY || transient.eui == node.eui) &&
               transient.key == node.link_key && plat_now_ms() < transient.until_ms;
    });
}

// Whether the device takes a frame that the co-processor has sent with this counter.
bool accepts(RADIO_NODE_S& node, uint32_t counter) {
    // After 500, a frame with 499 is ignored and 500 is still taken. A device that hears nothing
    // must not move its counter, hence the order of the tests.
    if (!air_hears(node) || counter < node.counter_seen) return false;
    node.counter_seen = counter;
    return true;
}

// An event of its own, because the lock is open while a test's handler runs.
void hand_over(RADIO_NODE_S& node, const RADIO_FRAME_S& frame) {
    node.air->time.after(0, [&node, frame] {
        bool handled = false;
        // A copy, since the test may replace the handler while the lock is open. Returning true
        // keeps the frame from the device's own behaviour, but the inbox notes it either way.
        if (const auto handler = node.handler)
            node.air->unlocked([&] { handled = handler(frame); });
        if (!handled) device_receive(node, frame);
        if (node.inbox.size() == INBOX_MAX) node.inbox.pop_front();
        node.inbox.push_back(frame);
    });
}

void transmit(RADIO_AIR_S& air, RADIO_NODE_S* node, const RADIO_PARCEL_S& parcel) {
    // A counter is spent even if nobody takes the frame; devices accept gaps.
    const uint32_t counter = air.network.frame_counter++;
    if (node && accepts(*node, counter)) {
        // The sender learns of the delivery before the device can answer, because hand_over only
        // queues an event.
        parcel.done(0);
        return hand_over(*node, parcel.frame);
    }
    // With retries the failure comes after 3 * 1600 = 4800 ms, without them after 1600 ms.
    const int tries = parcel.frame.options & APS_RETRY ? 3 : 1;
    air.time.after(tries * TRY_MS, [done = parcel.done] { done(DELIVERY_FAILED); });
}

void fetch(RADIO_NODE_S& node) {
    if (!air_hears(node)) return;
    // The list is emptied first, so that a `done` which queues another parcel does not change the
    // list being walked.
    for (const RADIO_PARCEL_S& parcel : std::exchange(node.parcels, {})) {
        // Else the expiry would later report a second status through an iterator to a parcel that
        // is gone.
        node.air->time.cancel(parcel.expiry);
        transmit(*node.air, &node, parcel);
    }
}

void keep_for_sleeper(RADIO_NODE_S& node, RADIO_PARCEL_S parcel, int64_t keep_ms) {
    RadioTimeline& time = node.air->time;
    const auto kept = node.parcels.insert(node.parcels.end(), std::move(parcel));
    // The iterator lives until the timer fires or is cancelled, so `parcels` must be a container
    // whose iterators survive changes elsewhere in it. `done` is part of the parcel and has to run
    // before the erase.
    kept->expiry = time.after(keep_ms, [&node, kept] {
        kept->done(NOT_FETCHED);
        node.parcels.erase(kept);
    });
    // Such a device never polls; its parcels wait until it sends something, or expire.
    if (node.fetch_ms == 0) return;
    const int64_t asleep_ms = std::max<int64_t>(plat_now_ms() - node.awake_until_ms, 0);
    // Polls are counted from the moment it fell asleep. With 7000 ms between them and 16000 ms
    // asleep, 2000 ms of the current round are over and the fetch comes in 5000 ms.
    time.after(node.fetch_ms - asleep_ms % node.fetch_ms, [&node] { fetch(node); });
}

// A null sender means the host: one counter is spent for all receivers, and each checks it. Frames
// from a device carry no such counter, so hearing is enough.
void spread(RADIO_AIR_S& air, const RADIO_FRAME_S& frame, const RADIO_NODE_S* sender) {
    const uint32_t counter = sender ? 0 : air.network.frame_counter++;
    for (RADIO_NODE_S& node : air.nodes) {
        if (&node == sender || is_asleep(node)) continue;
        if (frame.to == RADIO_TO_E::group &&
            !std::ranges::count(node.groups, frame.group, &RADIO_MEMBER_S::group))
            continue;
        if (sender ? air_hears(node) : accepts(node, counter)) hand_over(node, frame);
    }
}

void send_route(RADIO_NODE_S& node) {
    ByteWriter out;
    out.le16(node.node_id).bytes(node.eui).u8(RADIO_LQI).u8(RADIO_RSSI);
    if (const RADIO_NODE_S* parent = air_parent(node))
        out.u8(1).le16(parent->node_id);
    else
        out.u8(0);
    node.air->callback(ON_ROUTE, out.take());
}

// The co-processor is in no group, but passes on what it overhears.
RADIO_BYTES overheard(const RADIO_FRAME_S& frame, uint8_t sequence) {
    constexpr uint8_t GROUP_DELIVERY = 0x0C;
    constexpr size_t APS_HEADER = 9;
    ByteWriter custom;
    // The nine header bytes run from the delivery mode to the sequence. A message of 5 bytes gives
    // 14 here, and 16 for the outer length, which also counts the first two bytes.
    custom.u8(0).u8(uint8_t(APS_HEADER + frame.bytes.size())).u8(GROUP_DELIVERY);
    custom.le16(frame.group).le16(frame.cluster).le16(frame.profile).u8(frame.endpoint);
    custom.u8(sequence).bytes(frame.bytes);
    return ByteWriter().u8(uint8_t(custom.size())).bytes(custom.view()).take();
}

void reach_host(RADIO_NODE_S& node, const RADIO_FRAME_S& frame, uint8_t sequence) {
    if (frame.to == RADIO_TO_E::group)
        return node.air->callback(ON_CUSTOM_FRAME, overheard(frame, sequence));
    const bool unicast = frame.to == RADIO_TO_E::one;
    // The route goes out once, just ahead of the first unicast after a join, a rejoin or a change
    // of node id.
    if (unicast && std::exchange(node.owes_route, false)) send_route(node);
    ByteWriter aps;
    air_put_aps(aps, frame, false, sequence);
    air_incoming(*node.air, unicast ? INCOMING_UNICAST : INCOMING_BROADCAST, aps.view(),
                 node.node_id, frame.bytes);
}

// Neighbours, and everybody when there are none, hang directly on the co-processor, which is
// nullptr. With 16 neighbours, number 21 hangs on index 5; a neighbour that drops out can
// therefore shift the parents of many others.
const RADIO_NODE_S* parent_among(const std::vector<const RADIO_NODE_S*>& neighbours,
                                 const RADIO_NODE_S& node) {
    if (neighbours.empty() || std::ranges::count(neighbours, &node)) return nullptr;
    return neighbours[node.number % neighbours.size()];
}

// Calls air_rejoin for whoever is unheard after a second. That function turns down devices without
// power or with another key.
void search(RADIO_AIR_S& air, bool only_sleepers) {
    air.time.after(SEARCH_MS, [&air, only_sleepers] {
        for (RADIO_NODE_S& node : air.nodes)
            if (!air_hears(node) && (node.row.sleepy || !only_sleepers)) air_rejoin(node, false);
    });
}

}  // namespace

void air_up(RADIO_AIR_S& air) {
    air.up = true;
    search(air, true);
}

void air_move(RADIO_AIR_S& air, uint8_t channel) {
    air.network.channel = channel;
    // Until the search runs, devices still hold the old channel and are unheard. While the network
    // is down only the number is noted, and air_up will later call sleepers alone.
    if (air.up) search(air, false);
}

void air_down(RADIO_AIR_S& air) {
    air.up = false;
    // Sends under way hold the old count, so their statuses are dropped. The parcels below vanish
    // without a status as well.
    air.downs++;
    air.open_until_ms = INT64_MIN;
    air.keys.clear();
    for (RADIO_NODE_S& node : air.nodes)
        for (const RADIO_PARCEL_S& parcel : std::exchange(node.parcels, {}))
            air.time.cancel(parcel.expiry);
}

bool air_is_open(const RADIO_AIR_S& air) {
    return air.up && plat_now_ms() < air.open_until_ms;
}

void air_admit(RADIO_AIR_S& air) {
    const int64_t now = plat_now_ms();
    // Taking the maximum before subtracting avoids an overflow while next_join_ms is INT64_MIN. If
    // the next join is allowed at 10500 and it is now 10200, the wait is 300 ms.
    air.time.restart(air.join_timer, std::max(air.next_join_ms, now) - now, [&air] {
        const auto node = std::ranges::find_if(air.nodes, may_join);
        // One device joins per firing, and the chain ends here when nobody qualifies. A later key,
        // opening or searching device needs a new call of air_admit.
        if (!air_is_open(air) || node == air.nodes.end()) return;
        join(*node);
        air.next_join_ms = plat_now_ms() + air.join_gap_ms;
        air_admit(air);
    });
}

void air_unicast(RADIO_AIR_S& air, uint16_t node_id, const RADIO_FRAME_S& frame, int64_t keep_ms,
                 std::function<void(uint8_t status)> done) {
    const auto unless_down = [&air, downs = air.downs, done = std::move(done)](uint8_t status) {
        if (air.downs == downs) done(status);
    };
    const RADIO_PARCEL_S parcel = {frame, unless_down};
    if (node_id == 0) return parcel.done(0);
    RADIO_NODE_S* node = air_find(air, node_id);
    // An unheard sleeper is treated like a sleeping one, as it may return and fetch in time. Its
    // failure is then NOT_FETCHED after the keeping time, not DELIVERY_FAILED.
    if (node && node->row.sleepy && (is_asleep(*node) || !air_hears(*node)))
        keep_for_sleeper(*node, parcel, keep_ms * air.keep_times);
    else
        transmit(air, node, parcel);
}

void air_broadcast(RADIO_AIR_S& air, const RADIO_FRAME_S& frame) {
    spread(air, frame, nullptr);
}

RADIO_NODE_S* air_find(RADIO_AIR_S& air, uint16_t node_id) {
    // A device that has left keeps its old id, so `joined` has to be tested too.
    for (RADIO_NODE_S& node : air.nodes)
        if (node.node_id == node_id && node.joined) return &node;
    return nullptr;
}

bool air_hears(const RADIO_NODE_S& node) {
    const RADIO_AIR_S& air = *node.air;
    return air.up && node.powered && !node.away && belongs(node) &&
           node.channel == air.network.channel && node.pan_id == air.network.pan_id;
}

std::vector<const RADIO_NODE_S*> air_neighbours(const RADIO_AIR_S& air) {
    std::vector<const RADIO_NODE_S*> neighbours;
    for (const RADIO_NODE_S& node : air.nodes) {
        if (!node.row.sleepy && air_hears(node)) neighbours.push_back(&node);
        if (neighbours.size() == NEIGHBOURS_MAX) break;
    }
    return neighbours;
}

// The neighbours are worked out once for all nodes, where air_parent would do it anew for each.
std::vector<const RADIO_NODE_S*> air_children(const RADIO_AIR_S& air, const RADIO_NODE_S* parent) {
    const auto neighbours = air_neighbours(air);
    std::vector<const RADIO_NODE_S*> children;
    for (const RADIO_NODE_S& node : air.nodes)
        if (air_hears(node) && parent_among(neighbours, node) == parent) children.push_back(&node);
    return children;
}

const RADIO_NODE_S* air_parent(const RADIO_NODE_S& node) {
    return parent_among(air_neighbours(*node.air), node);
}

// Endpoint 0 forces profile and host endpoint to 0. The source endpoint is written before the
// destination: with host endpoint 1 and device endpoint 11, the host's frame has 1, 11 and the
// device's 11, 1.
void air_put_aps(ByteWriter& out, const RADIO_FRAME_S& frame, bool from_host, uint8_t sequence) {
    const bool zdo = frame.endpoint == 0;
    const uint8_t host = zdo ? 0 : frame.host_endpoint;
    out.le16(zdo ? 0 : frame.profile).le16(frame.cluster);
    out.u8(from_host ? host : frame.endpoint).u8(from_host ? frame.endpoint : host);
    out.le16(frame.options).le16(frame.group).u8(sequence);
}

// The length goes out as one byte, so a message must not exceed 255 bytes.
void air_incoming(RADIO_AIR_S& air, uint8_t type, std::span<const uint8_t> aps, uint16_t sender,
                  std::span<const uint8_t> message) {
    constexpr uint8_t NO_INDEX = 0xFF;
    ByteWriter out;
    out.u8(type).bytes(aps).u8(RADIO_LQI).u8(RADIO_RSSI).le16(sender).u8(NO_INDEX).u8(NO_INDEX);
    air.callback(ON_MESSAGE, out.u8(uint8_t(message.size())).bytes(message).take());
}

void air_send(RADIO_NODE_S& node, const RADIO_FRAME_S& frame) {
    if (node.silent || !air_hears(node)) return;
    const uint8_t sequence = ++node.aps_sequence;
    reach_host(node, frame, sequence);
    // A duplicate bears the same sequence, by which the host can recognise it.
    if (node.twice) reach_host(node, frame, sequence);
    if (frame.to == RADIO_TO_E::group) spread(*node.air, frame, &node);
    // Sending never shortens the time awake: 10 s after a join the 60 s stand, while a frame at 58
    // s extends them to 63 s.
    node.awake_until_ms = std::max(node.awake_until_ms, plat_now_ms() + AWAKE_AFTER_SEND_MS);
    fetch(node);
}

void air_announce(RADIO_NODE_S& node) {
    ByteWriter out;
    out.u8(++node.zdo_sequence).le16(node.node_id).bytes(node.eui).u8(device_capabilities(node));
    air_send(node, {.cluster = DEVICE_ANNOUNCE,
                    .bytes = out.take(),
                    .endpoint = 0,
                    .to = RADIO_TO_E::all,
                    .options = 0});
}

void air_change_node_id(RADIO_NODE_S& node) {
    node.node_id = free_node_id(*node.air);
    node.owes_route = true;
}

void air_rejoin(RADIO_NODE_S& node, bool new_node_id) {
    if (!node.air->up || !node.powered || !belongs(node)) return;
    if (new_node_id) air_change_node_id(node);
    node.air->tell(node.name + " rejoins");
    enter(node, REJOINED);
}

void air_leave(RADIO_NODE_S& node) {
    // Must precede the clearing of `joined`, after which air_hears would be false and the host
    // would hear nothing.
    if (air_hears(node)) tell_trust_centre(node, LEFT);
    if (node.joined) node.air->tell(node.name + " leaves");
    node.joined = node.looking = false;
}

void air_send_green_power(RADIO_NODE_S& node, uint8_t command, std::span<const uint8_t> payload) {
    RADIO_AIR_S& air = *node.air;
    // Counts before the tests, so presses that nobody receives leave a gap. Membership of the
    // network is not asked for: these switches never join.
    const uint32_t counter = ++node.green_power_counter;
    if (!air.up || !node.powered || node.away || node.silent) return;
    const uint32_t source_id = node.row.green_power.source_id;
    const auto proxy = std::ranges::find(air.proxies, source_id);
    ByteWriter out;
    out.u8(0).u8(RADIO_LQI).u8(uint8_t(counter));   // status, link, sequence
    out.u8(0).le(source_id, 8).u8(0);               // application, id, endpoint
    out.fill(4).le32(counter).u8(command).le32(0);  // no security, so no MIC
    // The index in the proxy table, or 0xFF for a switch that is not in it.
    out.u8(proxy == air.proxies.end() ? 0xFF : uint8_t(proxy - air.proxies.begin()));
    out.u8(uint8_t(payload.size())).bytes(payload);
    if (node.twice) air.callback(ON_GREEN_POWER, {out.view().begin(), out.view().end()});
    air.callback(ON_GREEN_POWER, out.take());
}
