/*
 * Answers the commands that a host sends to the simulated radio chip. chip_run looks a command up
 * in COMMANDS, checks the length of its parameters and runs the handler on a CALL_S, through which
 * handlers read parameters, write results and reach the chip's session and network. A handler
 * returns a status, and chip_run or chip_refusal puts it in front of the results where the command
 * has one. What happens beside the response, such as a network coming up or a message sent, is
 * told through the air's callback.
 */
#include "tools/radio/chip.h"

#include <algorithm>
#include <utility>

#include "runtime/plat_clock.h"

namespace {

// Statuses of the serial protocol.
constexpr uint8_t INVALID_FRAME_ID = 0x31, INVALID_VALUE = 0x36, INVALID_ID = 0x37, NOT_NOW = 0x38;
// Statuses of the stack.
constexpr uint8_t FAILED = 0x01, INVALID_BINDING = 0x6C, INVALID_CALL = 0x70, TOO_MANY = 0x72,
                  TOO_LONG = 0x74, INVALID_CHANNEL = 0x8A, NETWORK_UP = 0x90, NETWORK_DOWN = 0x91,
                  NOT_JOINED = 0x93, BUSY = 0xA1, NO_SECURITY = 0xA8, OUT_OF_RANGE = 0xB1;
constexpr uint8_t ON_STACK_STATUS = 0x19, ON_NETWORK_FOUND = 0x1B, ON_SCAN_DONE = 0x1C,
                  ON_SENT = 0x3F, ON_ENERGY = 0x48, ON_TEST_PACKET = 0x8E;
// Ids of settings, while the next constants are ids of values. The two number spaces overlap: 0x11
// is the count of children as a setting and VERSION_INFO as a value.
constexpr uint8_t BINDINGS = 0x04, ROUTES = 0x07, KEEP_FOR_SLEEPERS_MS = 0x12, KEY_TIME_S = 0x36;
constexpr uint8_t FREE_BUFFERS = 0x03, VERSION_INFO = 0x11, CCA_THRESHOLD = 0x15,
                  NETWORK_COUNTER = 0x23, APS_COUNTER = 0x24;
// Places in the session's counters, which read_counters sends in this order, so the host finds
// each by position.
constexpr size_t BROADCASTS_SENT = 1, UNICASTS_SENT = 3, UNICASTS_FAILED = 5;  // counters
constexpr size_t MESSAGE_MAX = 82, BROADCASTS_MAX = 9;
constexpr int UNICASTS_MAX = 100;
constexpr int64_t BROADCAST_MS = 9000;
constexpr uint8_t CHANNEL_FIRST = 11, CHANNEL_LAST = 26, CHANNEL_QUIETEST = 20;

struct SETTING_S {
    uint8_t id;
    uint16_t initial;
    // The setting fixes the size of a table and can't be changed while the network is up.
    bool sizes_table;
};
constexpr SETTING_S SETTINGS[] = {
    {0x01, 64, true},  // packet buffers
    {0x03, UNICASTS_MAX, true},
    {BINDINGS, 0, true},
    {0x05, 8, true},  // addresses
    {ROUTES, 16, true},
    {0x11, 6, true},  // children
    {KEEP_FOR_SLEEPERS_MS, 3000, false},
    {0x19, 0, true},  // the trust centre's addresses
    {0x1E, 0, true},  // keys
    {0x26, 0, true},  // MAC filters
    {0x2D, 1, true},  // networks
    {KEY_TIME_S, 300, false},
};

// One command under way. It reads all its parameters before it acts.
struct CALL_S {
    // All three are references, so what a handler changes outlives the call. The air and session
    // are the chip's own, kept here as short cuts.
    RADIO_CHIP_S& chip;
    RADIO_AIR_S& air;
    RADIO_SESSION_S& session;
    ByteReader in;
    ByteWriter out{};  // what follows the status

    // Reads a length byte and then that many bytes. The result is a view into the command's
    // parameters, so whatever outlives the call has to copy it.
    std::span<const uint8_t> counted() { return in.bytes(in.u8()); }
};

// Searched from the back, because set_setting appends and the latest entry must win. Without an
// entry the initial value counts, and an unknown id gives 0.
uint16_t setting(const RADIO_SESSION_S& session, uint8_t id) {
    for (auto it = session.configuration.rbegin(); it != session.configuration.rend(); ++it)
        if (it->first == id) return it->second;
    const auto* row = std::ranges::find(SETTINGS, id, &SETTING_S::id);
    return row == std::end(SETTINGS) ? 0 : row->initial;
}

bool is_channel(uint8_t channel) {
    return channel >= CHANNEL_FIRST && channel <= CHANNEL_LAST;
}

uint8_t accept(CALL_S&) {
    return 0;
}

// After the endpoint come five bytes that aren't kept, the two counts, and then the lists of
// two-byte clusters. Two servers and one client make 8 + 6 = 14 bytes.
uint8_t add_endpoint(CALL_S& c) {
    const uint8_t endpoint = c.in.u8();
    c.in.skip(5);
    const size_t servers = c.in.u8();
    c.in.skip(2 * (servers + c.in.u8()));
    if (c.air.up) return NOT_NOW;
    // Lists cut short add no endpoint; chip_run then turns the reply into INVALID_VALUE, whatever
    // is returned here.
    if (c.in.ok()) c.session.endpoints.push_back(endpoint);
    return 0;
}

uint8_t get_setting(CALL_S& c) {
    c.out.le16(setting(c.session, c.in.u8()));
    return 0;
}

uint8_t set_setting(CALL_S& c) {
    const uint8_t id = c.in.u8();
    const auto* row = std::ranges::find(SETTINGS, id, &SETTING_S::id);
    // A setting that sizes no table, such as KEY_TIME_S, may change at any time. An unknown id is
    // accepted and can be read back.
    if (c.air.up && row != std::end(SETTINGS) && row->sizes_table) return NOT_NOW;
    c.session.configuration.emplace_back(id, c.in.le16());
    return 0;
}

uint8_t set_policy(CALL_S& c) {
    // Braces guarantee that the two reads happen from left to right, so the policy's id comes
    // first.
    c.session.policies.push_back({c.in.u8(), c.in.u8()});
    return 0;
}

// Works on a copy of what the host has set and lays the live values over it, so a stored value
// can't hide the current counters or threshold.
uint8_t get_value(CALL_S& c) {
    std::map<uint8_t, RADIO_BYTES> values = c.session.values;
    // At most UNICASTS_MAX are under way, so this stays between 100 and 200 and fits its byte.
    values[FREE_BUFFERS] = {uint8_t(200 - c.session.unicasts)};
    values[VERSION_INFO] = {1, 0, 6, 5, 5, 0, 0xAA};
    values[CCA_THRESHOLD] = {c.chip.cca_threshold};
    values[NETWORK_COUNTER] = ByteWriter().le32(c.air.network.frame_counter).take();
    values[APS_COUNTER] = ByteWriter().le32(c.air.network.aps_counter).take();
    const auto value = values.find(c.in.u8());
    if (value == values.end()) return INVALID_ID;
    c.out.u8(uint8_t(value->second.size())).bytes(value->second);
    return 0;
}

uint8_t set_value(CALL_S& c) {
    const uint8_t id = c.in.u8();
    const auto value = c.counted();
    // The two counters belong to the network and take effect there at once. Other ids are just
    // remembered for get_value, and only when their bytes came whole.
    if (id != NETWORK_COUNTER && id != APS_COUNTER) {
        if (c.in.ok()) c.session.values[id].assign(value.begin(), value.end());
        return 0;
    }
    if (value.size() != 4) return INVALID_VALUE;
    RADIO_NETWORK_S& network = c.air.network;
    (id == APS_COUNTER ? network.aps_counter : network.frame_counter) = ByteReader(value).le32();
    return 0;
}

uint8_t get_firmware(CALL_S& c) {
    constexpr uint16_t MAKER = 1;
    c.out.le16(MAKER).le16(c.chip.firmware.version);
    return 0;
}

// A frame within the command: a length, the inner command, a second length and the value. The
// threshold thus comes as 03 03 01 and one byte. A new EUI goes to next_eui, and get_eui goes on
// giving the present one.
uint8_t custom_frame(CALL_S& c) {
    constexpr uint8_t SET_EUI = 0x02, SET_CCA = 0x03;
    ByteReader frame(c.counted());
    const uint8_t command = frame.u8();
    ByteReader value(frame.bytes(frame.u8()));
    if (command == SET_EUI && value.left() == 8)
        c.chip.next_eui = value.array<8>();
    else if (command == SET_CCA && value.left() == 1)
        c.chip.cca_threshold = value.u8();
    else
        return FAILED;
    c.out.u8(3).u8(command).u8(1).u8(0);
    return 0;
}

uint8_t get_random(CALL_S& c) {
    c.out.le16(uint16_t(c.air.random()));
    return 0;
}

uint8_t launch_bootloader(CALL_S& c) {
    // Only a flag is set here, so the command still gets its ordinary response.
    c.session.launching = true;
    return 0;
}

// Also the last step of form_network. A network that is formed but down comes up again with its
// stored keys and counters.
uint8_t init_network(CALL_S& c) {
    if (c.air.up) return INVALID_CALL;
    if (!c.air.network.formed) return NOT_JOINED;
    air_up(c.air);
    c.air.callback(ON_STACK_STATUS, {NETWORK_UP});
    return 0;
}

uint8_t get_network_state(CALL_S& c) {
    constexpr uint8_t JOINED = 2;
    c.out.u8(c.air.up ? JOINED : 0);
    return 0;
}

// Bit n of the mask stands for channel n, and bits outside 11 to 26 are ignored. An energy scan
// tells one value for each chosen channel; an active one finds a single network, on channel 11. If
// no valid channel is chosen, nothing is told and the scan is refused.
uint8_t scan(CALL_S& c) {
    const bool active = c.in.u8();
    const uint32_t mask = c.in.le32();
    uint8_t last = 0;
    for (uint8_t channel = CHANNEL_FIRST; channel <= CHANNEL_LAST; channel++) {
        if (!(mask >> channel & 1)) continue;
        last = channel;
        // Channel 20 gives -95 dBm and each step away adds 3: channel 11 gives -68, channel 26
        // gives -77. It travels as a signed byte.
        const int energy_dbm = -95 + 3 * std::abs(channel - CHANNEL_QUIETEST);
        if (!active) c.air.callback(ON_ENERGY, {channel, uint8_t(energy_dbm)});
        if (!active || channel != CHANNEL_FIRST) continue;
        ByteWriter found;  // closed, stack profile 2, update id 0, LQI, RSSI
        found.u8(channel).le16(0x4E42).text("nextdoor").u8(0).u8(2).u8(0).u8(120).u8(uint8_t(-70));
        c.air.callback(ON_NETWORK_FOUND, found.take());
    }
    if (!last) return INVALID_CHANNEL;
    c.air.callback(ON_SCAN_DONE, {last, 0});
    return 0;
}

// The keys are only laid aside in the session, and form_network puts them to use. Each call
// replaces the earlier ones entirely. The last eight of the 43 bytes aren't read.
uint8_t set_security(CALL_S& c) {
    constexpr uint16_t NO_COUNTER_RESET = 0x1000;
    if (c.air.up) return INVALID_CALL;
    c.session.keeps_counters = c.in.le16() & NO_COUNTER_RESET;
    RADIO_NETWORK_S& security = c.session.security.emplace();
    security.link_key = c.in.array<16>();
    security.key = c.in.array<16>();
    security.key_sequence = c.in.u8();
    return 0;
}

// The network is put together in a local copy and stored only after the channel has proved valid,
// so a refused command leaves the old one as it was.
uint8_t form_network(CALL_S& c) {
    if (c.air.up) return INVALID_CALL;
    if (!c.session.security) return NO_SECURITY;
    RADIO_NETWORK_S network = *c.session.security;
    network.formed = true;
    network.extended_pan_id = c.in.array<8>();
    network.pan_id = c.in.le16();
    network.power = c.in.i8();
    network.channel = c.in.u8();
    if (!is_channel(network.channel)) return INVALID_CHANNEL;
    // Has to happen before the old network is overwritten, as its counters are read from there.
    if (c.session.keeps_counters) {
        network.frame_counter = c.air.network.frame_counter;
        network.aps_counter = c.air.network.aps_counter;
    }
    c.air.network = network;
    c.air.tell("a network is formed on channel " + std::to_string(network.channel));
    // Can't fail here, as the network is down and was just marked as formed.
    return init_network(c);
}

uint8_t leave_network(CALL_S& c) {
    if (!c.air.up) return INVALID_CALL;
    air_down(c.air);
    const RADIO_NETWORK_S& old = c.air.network;
    // The counters survive so that a later form_network can carry them on. The new value is
    // complete before it is assigned, so reading through the reference is sound.
    c.air.network = {.frame_counter = old.frame_counter, .aps_counter = old.aps_counter};
    c.air.proxies.clear();
    c.session.unicasts = 0;
    c.air.tell("the network is given up");
    c.air.callback(ON_STACK_STATUS, {NETWORK_DOWN});
    return 0;
}

uint8_t permit_joining(CALL_S& c) {
    constexpr uint8_t FOR_EVER = 0xFF;
    if (!c.air.up) return NOT_JOINED;
    const uint8_t seconds = c.in.u8();
    // 255 leaves the network open without end, and 0 closes it at once, since the time is then
    // already reached. air_admit follows so that it works with the new time.
    c.air.open_until_ms = seconds == FOR_EVER ? INT64_MAX : plat_now_ms() + 1000 * seconds;
    air_admit(c.air);
    return 0;
}

uint8_t get_eui(CALL_S& c) {
    c.out.bytes(c.air.eui);
    return 0;
}

uint8_t get_node_id(CALL_S& c) {
    // The coordinator has address 0; 0xFFFE is the standard's sign for having none.
    c.out.le16(c.air.up ? 0x0000 : 0xFFFE);
    return 0;
}

uint8_t get_network(CALL_S& c) {
    constexpr uint8_t COORDINATOR = 1;
    if (!c.air.up) return NOT_JOINED;
    const RADIO_NETWORK_S& network = c.air.network;
    c.out.u8(COORDINATOR).bytes(network.extended_pan_id).le16(network.pan_id);
    // With the kind, identifiers, power and channel this makes 21 bytes, the same length that
    // COMMANDS gives for a failure. The mask has one bit set: channel 15 gives 0x8000.
    c.out.u8(uint8_t(network.power)).u8(network.channel).fill(4).le32(1u << network.channel);
    return 0;
}

uint8_t get_radio(CALL_S& c) {
    if (!c.air.up) return NOT_JOINED;
    c.out.u8(uint8_t(c.air.network.power)).u8(0).u8(c.air.network.channel);
    return 0;
}

uint8_t set_power(CALL_S& c) {
    c.air.network.power = c.in.i8();
    return 0;
}

uint8_t set_channel(CALL_S& c) {
    const uint8_t channel = c.in.u8();
    if (!is_channel(channel)) return INVALID_CHANNEL;
    air_move(c.air, channel);
    return 0;
}

struct MESSAGE_S {
    RADIO_FRAME_S frame;
    uint8_t tag = 0;
    // Only proposed at first. It becomes the air's aps_sequence once the message is accepted, so a
    // refused one uses up no number.
    uint8_t sequence = 0;
};

// From the APS frame on; `between` bytes lie between that and the tag.
MESSAGE_S read_message(CALL_S& c, RADIO_TO_E to, size_t between) {
    // The APS frame takes 11 bytes, of which the last, a sequence number, is skipped for one of
    // our own. A unicast thus needs 3 + 11 + 0 + 2 = 16 bytes, a broadcast 2 + 11 + 1 + 2 = 16 and
    // a multicast 11 + 2 + 2 = 15, as COMMANDS demands.
    RADIO_FRAME_S frame = {.to = to};
    frame.profile = c.in.le16();
    frame.cluster = c.in.le16();
    frame.host_endpoint = c.in.u8();
    frame.endpoint = c.in.u8();
    frame.options = c.in.le16();
    frame.group = c.in.le16();
    c.in.skip(1 + between);
    if (to == RADIO_TO_E::group) frame.endpoint = RADIO_ALL_ENDPOINTS;
    const uint8_t tag = c.in.u8();
    const auto bytes = c.counted();
    // Copied, since a unicast still needs its contents when the parameters may be gone.
    frame.bytes.assign(bytes.begin(), bytes.end());
    return {std::move(frame), tag, uint8_t(c.air.aps_sequence + 1)};
}

// A message cut short is found first, before its contents are judged. 82 bytes still pass, 83 are
// TOO_LONG.
uint8_t check_message(const CALL_S& c, const MESSAGE_S& message) {
    if (!c.in.ok()) return FAILED;
    if (!c.air.up) return NETWORK_DOWN;
    return message.frame.bytes.size() > MESSAGE_MAX ? TOO_LONG : 0;
}

void tell_sent(RADIO_CHIP_S& chip, uint8_t type, uint16_t to, const MESSAGE_S& message,
               uint8_t status) {
    constexpr std::pair<uint8_t, uint8_t> WITH_CONTENTS = {0x04, 0x41};
    ByteWriter out;
    air_put_aps(out.u8(type).le16(to), message.frame, true, message.sequence);
    out.u8(message.tag).u8(status);
    // The contents go back only if the host has set this policy; otherwise a zero length takes
    // their place. The tag lets the host match the report to its message.
    if (std::ranges::count(chip.session.policies, WITH_CONTENTS))
        out.u8(uint8_t(message.frame.bytes.size())).bytes(message.frame.bytes);
    else
        out.u8(0);
    chip.air.callback(ON_SENT, out.take());
}

uint8_t send_unicast(CALL_S& c) {
    const uint8_t type = c.in.u8();
    const uint16_t to = c.in.le16();
    const MESSAGE_S message = read_message(c, RADIO_TO_E::one, 0);
    if (const uint8_t status = check_message(c, message)) return status;
    if (c.session.unicasts >= UNICASTS_MAX) return TOO_MANY;

    // Counted before the message is handed over, as the callback takes it off again and might come
    // early.
    c.session.unicasts++;
    c.out.u8(c.air.aps_sequence = message.sequence);
    air_unicast(c.air, to, message.frame, setting(c.session, KEEP_FOR_SLEEPERS_MS),
                [&chip = c.chip, type, to, message](uint8_t status) {
                    chip.session.unicasts--;
                    chip.session.counters[status ? UNICASTS_FAILED : UNICASTS_SENT]++;
                    tell_sent(chip, type, to, message, status);
                });
    return 0;
}

// The sender hears it too.
uint8_t send_to_many(CALL_S& c, const MESSAGE_S& message, uint16_t to, uint8_t sent_as,
                     uint8_t heard_as) {
    if (const uint8_t status = check_message(c, message)) return status;
    if (chip_is_busy(c.session)) return BUSY;
    std::deque<int64_t>& sent_ms = c.session.broadcast_ms;
    // With nine times stored and the chip not busy, the oldest has left the window. Dropping it
    // keeps the list at nine, which chip_is_busy relies on.
    if (sent_ms.size() == BROADCASTS_MAX) sent_ms.pop_front();
    sent_ms.push_back(plat_now_ms());

    c.out.u8(c.air.aps_sequence = message.sequence);
    c.session.counters[BROADCASTS_SENT]++;
    ByteWriter aps;
    air_put_aps(aps, message.frame, true, message.sequence);
    // The own copy comes from address 0, the coordinator itself. It and the report of sending go
    // out before the nodes get the message.
    air_incoming(c.air, heard_as, aps.view(), 0x0000, message.frame.bytes);
    tell_sent(c.chip, sent_as, to, message, 0);
    air_broadcast(c.air, message.frame);
    return 0;
}

uint8_t send_broadcast(CALL_S& c) {
    constexpr uint8_t BROADCAST = 6, OWN_BROADCAST = 5;
    const uint16_t to = c.in.le16();
    const MESSAGE_S message = read_message(c, RADIO_TO_E::all, 1);
    return send_to_many(c, message, to, BROADCAST, OWN_BROADCAST);
}

uint8_t send_multicast(CALL_S& c) {
    constexpr uint8_t MULTICAST = 3, OWN_MULTICAST = 3;
    constexpr uint16_t ALL_AWAKE = 0xFFFD;
    const MESSAGE_S message = read_message(c, RADIO_TO_E::group, 2);
    return send_to_many(c, message, ALL_AWAKE, MULTICAST, OWN_MULTICAST);
}

uint8_t ask_for_routes(CALL_S& c) {
    if (!c.air.up) return NETWORK_DOWN;
    for (RADIO_NODE_S& node : c.air.nodes) node.owes_route = true;
    return 0;
}

uint8_t look_up_eui(CALL_S& c) {
    const uint16_t node_id = c.in.le16();
    const RADIO_NODE_S* node = air_find(c.air, node_id);
    // Address 0 is the chip itself, which is no node in the air, so it is answered with the chip's
    // own EUI. Another address without a node fails.
    if (!c.air.up || (node_id && !node)) return FAILED;
    c.out.bytes(node ? node->eui : c.air.eui);
    return 0;
}

uint8_t get_key(CALL_S& c) {
    constexpr uint8_t LINK_KEY = 1, NETWORK_KEY = 3;
    constexpr uint16_t HAS_SEQUENCE = 1, HAS_OUT_COUNTER = 2;
    const RADIO_NETWORK_S& network = c.air.network;
    const uint8_t type = c.in.u8();
    if (!c.air.up) return NOT_JOINED;
    if (type == NETWORK_KEY) {
        c.out.le16(HAS_SEQUENCE | HAS_OUT_COUNTER).u8(type).bytes(network.key);
        c.out.le32(network.frame_counter).le32(0).u8(network.key_sequence).fill(8);
    } else if (type == LINK_KEY) {
        c.out.le16(HAS_OUT_COUNTER).u8(type).bytes(network.link_key);
        c.out.le32(network.aps_counter).le32(0).u8(0).fill(8);
    }
    // Either kind of key writes 36 bytes, so empty output means that the type was neither of the
    // two.
    return c.out.size() ? 0 : FAILED;
}

uint8_t add_transient_key(CALL_S& c) {
    const int64_t now = plat_now_ms();
    const RADIO_TRANSIENT_KEY_S added = {c.in.array<8>(), c.in.array<16>(),
                                         now + 1000 * setting(c.session, KEY_TIME_S)};
    // An EUI has at most one key here, so a new one replaces the old. Expired keys are cleared out
    // on the same occasion. With the initial setting a key lasts 300 s.
    std::erase_if(c.air.keys,
                  [&](const auto& old) { return old.eui == added.eui || old.until_ms <= now; });
    c.air.keys.push_back(added);
    air_admit(c.air);
    return 0;
}

uint8_t clear_transient_keys(CALL_S& c) {
    c.air.keys.clear();
    return 0;
}

uint8_t count_neighbours(CALL_S& c) {
    c.out.u8(uint8_t(air_neighbours(c.air).size()));
    return 0;
}

// Gives null past the end. The result points at a node and not into the list, so it stays valid
// when a temporary list is gone.
const RADIO_NODE_S* at_index(const std::vector<const RADIO_NODE_S*>& nodes, size_t index) {
    return index < nodes.size() ? nodes[index] : nullptr;
}

uint8_t get_neighbour(CALL_S& c) {
    const RADIO_NODE_S* node = at_index(air_neighbours(c.air), c.in.u8());
    if (!node) return FAILED;
    c.out.le16(node->node_id).u8(RADIO_LQI).u8(1).u8(1).u8(3).bytes(node->eui);
    return 0;
}

// The routes are those to the children of neighbours, each with its parent as next hop. An index
// past them but inside the table gives an unused row; one past the table is out of range. By
// default the table has 16 rows.
uint8_t get_route(CALL_S& c) {
    constexpr uint8_t ACTIVE = 0, UNUSED = 3;
    const uint8_t index = c.in.u8();
    if (index >= setting(c.session, ROUTES)) return OUT_OF_RANGE;
    std::vector<const RADIO_NODE_S*> far;
    for (const RADIO_NODE_S* neighbour : air_neighbours(c.air))
        std::ranges::copy(air_children(c.air, neighbour), std::back_inserter(far));
    if (const RADIO_NODE_S* node = at_index(far, index))
        c.out.le16(node->node_id).le16(air_parent(*node)->node_id).u8(ACTIVE).fill(3);
    else
        c.out.le16(0xFFFF).le16(0xFFFF).u8(UNUSED).fill(3);
    return 0;
}

uint8_t get_child(CALL_S& c) {
    constexpr uint8_t SLEEPY_END_DEVICE = 4;
    auto children = air_children(c.air, nullptr);
    // Done before indexing, so the host's index counts only the sleepy children and leaves no
    // gaps.
    std::erase_if(children, [](const RADIO_NODE_S* node) { return !node->row.sleepy; });
    const RADIO_NODE_S* child = at_index(children, c.in.u8());
    if (!child) return NOT_JOINED;
    c.out.bytes(child->eui).u8(SLEEPY_END_DEVICE).le16(child->node_id).fill(3);
    return 0;
}

// No command makes one, so all are unused.
uint8_t get_binding(CALL_S& c) {
    // The table has no rows by default, so even index 0 is refused until the host raises the
    // setting.
    if (c.in.u8() >= setting(c.session, BINDINGS)) return INVALID_BINDING;
    c.out.fill(14);
    return 0;
}

// One body for two commands. The counters are written out before they are cleared, so the host
// gets the last values.
template <bool CLEAR>
uint8_t read_counters(CALL_S& c) {
    for (const uint16_t counter : c.session.counters) c.out.le16(counter);
    if (CLEAR) c.session.counters = {};
    return 0;
}

uint8_t start_test(CALL_S& c) {
    c.session.testing = true;
    c.session.test_receives = c.in.u8();
    return 0;
}

uint8_t end_test(CALL_S& c) {
    // exchange ends the test and tells whether one was running, so a second call fails.
    return std::exchange(c.session.testing, false) ? 0 : FAILED;
}

uint8_t send_test_packet(CALL_S& c) {
    const auto packet = c.counted();
    if (!c.in.ok() || !c.session.testing) return FAILED;
    ByteWriter back;
    back.u8(RADIO_LQI).u8(RADIO_RSSI).u8(uint8_t(packet.size())).bytes(packet);
    // A packet sent comes straight back, if the host asked for received packets when it started
    // the test. The command succeeds either way.
    if (c.session.test_receives) c.air.callback(ON_TEST_PACKET, back.take());
    return 0;
}

uint8_t set_test_channel(CALL_S& c) {
    const uint8_t channel = c.in.u8();
    if (!c.session.testing) return FAILED;
    if (!is_channel(channel)) return INVALID_CHANNEL;
    c.session.test_channel = channel;
    return 0;
}

uint8_t get_test_channel(CALL_S& c) {
    c.out.u8(c.session.test_channel);
    return 0;
}

uint8_t set_test_power(CALL_S& c) {
    if (!c.session.testing) return FAILED;
    c.in.skip(2);
    c.session.test_power = c.in.u8();
    return 0;
}

uint8_t get_test_power(CALL_S& c) {
    c.out.u8(c.session.test_power);
    return 0;
}

uint8_t pair_green_power(CALL_S& c) {
    constexpr uint32_t ADD_SINK = 1 << 3;
    std::vector<uint32_t>& proxies = c.air.proxies;
    const bool add = c.in.le32() & ADD_SINK;
    c.in.skip(1);
    const uint32_t source_id = c.in.le32();
    const bool known = std::ranges::count(proxies, source_id);
    // A known source needs no room, so adding it again succeeds even with a full table and makes
    // no second entry.
    const bool full = !known && proxies.size() >= RADIO_PROXIES_MAX;
    if (!add)
        std::erase(proxies, source_id);
    else if (!known && !full)
        proxies.push_back(source_id);
    // There is no status here, just one byte: 1 when the source was removed or is in the table, 0
    // when there was no room for it. Removing an unknown source also gives 1.
    c.out.u8(!add || !full);
    return 0;
}

uint8_t get_proxy(CALL_S& c) {
    constexpr uint8_t ACTIVE = 0x01, FREE = 0xFF;
    const size_t index = c.in.u8();
    if (index >= RADIO_PROXIES_MAX) return OUT_OF_RANGE;
    c.out.u8(index < c.air.proxies.size() ? ACTIVE : FREE);
    return 0;
}

// Differs from 0, which marks a command that has a status and nothing behind it when it fails.
constexpr int NO_STATUS = -1;

struct COMMAND_S {
    uint8_t id;
    // Guards only the fixed part. Lists and counted bytes may still run out, which chip_run finds
    // after the handler.
    size_t least;  // bytes of parameters
    uint8_t (*run)(CALL_S& c);
    // Keeps a failure as long as a success, so a host that reads fixed fields finds them, as
    // zeros. Keep it in step with what the handler writes.
    int after_status;  // bytes that a failure has behind its status
};
constexpr COMMAND_S COMMANDS[] = {
    {0x02, 8, add_endpoint, 0},
    {0x13, 0, get_firmware, 4},
    {0x15, 2, accept, NO_STATUS},  // the maker's code
    {0x17, 0, init_network, 0},
    {0x18, 0, get_network_state, NO_STATUS},
    {0x1A, 6, scan, 0},
    {0x1E, 20, form_network, 0},
    {0x20, 0, leave_network, 0},
    {0x22, 1, permit_joining, 0},
    {0x26, 0, get_eui, NO_STATUS},
    {0x27, 0, get_node_id, NO_STATUS},
    {0x28, 0, get_network, 21},
    {0x2A, 0, accept, 0},  // clear the bindings
    {0x2C, 1, get_binding, 14},
    {0x34, 16, send_unicast, 1},
    {0x36, 16, send_broadcast, 1},
    {0x38, 15, send_multicast, 1},
    {0x41, 3, ask_for_routes, 0},
    {0x47, 1, custom_frame, 1},
    {0x49, 0, get_random, 2},
    {0x4A, 1, get_child, 14},
    {0x52, 1, get_setting, 2},
    {0x53, 3, set_setting, 0},
    {0x55, 2, set_policy, 0},
    {0x5A, 3, accept, 0},  // a source route
    {0x61, 2, look_up_eui, 8},
    {0x65, 0, read_counters<true>, NO_STATUS},
    {0x68, 43, set_security, 0},
    {0x6A, 1, get_key, 36},
    {0x6B, 0, clear_transient_keys, NO_STATUS},
    {0x79, 1, get_neighbour, 14},
    {0x7A, 0, count_neighbours, NO_STATUS},
    {0x7B, 1, get_route, 8},
    {0x83, 1, start_test, 0},
    {0x84, 0, end_test, 0},
    {0x89, 1, send_test_packet, 0},
    {0x8A, 1, set_test_channel, 0},
    {0x8B, 0, get_test_channel, NO_STATUS},
    {0x8C, 3, set_test_power, 0},
    {0x8D, 0, get_test_power, NO_STATUS},
    {0x8F, 1, launch_bootloader, 0},
    {0x99, 1, set_power, 0},
    {0x9A, 1, set_channel, 0},
    {0xAA, 1, get_value, 1},
    {0xAB, 2, set_value, 0},
    {0xAF, 24, add_transient_key, 0},
    {0xC8, 1, get_proxy, 1},
    {0xC9, 50, pair_green_power, NO_STATUS},
    {0xE2, 0, accept, NO_STATUS},  // clear the Green Power sinks
    {0xF1, 0, read_counters<false>, NO_STATUS},
    {0xFD, 1, get_radio, 3},
};

const COMMAND_S* find_command(uint16_t id) {
    // The ids are compared as whole numbers, so 0x0155 does not pass for 0x55.
    const auto* row = std::ranges::find(COMMANDS, id, &COMMAND_S::id);
    return row == std::end(COMMANDS) ? nullptr : row;
}

}  // namespace

bool chip_is_busy(const RADIO_SESSION_S& session) {
    const std::deque<int64_t>& sent_ms = session.broadcast_ms;
    // Nine broadcasts within 9000 ms fill the window. If the first went out at 0 ms, a tenth is
    // refused at 8999 ms and goes at 9000.
    return sent_ms.size() == BROADCASTS_MAX && plat_now_ms() - sent_ms.front() < BROADCAST_MS;
}

// Reading setting 0x12 at its initial 3000 gives 00 B8 0B: the status, then the value with its low
// byte first. A command without a status answers with its results alone.
RADIO_RESPONSE_S chip_run(RADIO_CHIP_S& chip, const RADIO_COMMAND_S& command) {
    const COMMAND_S* row = find_command(command.id);
    if (!row) return {.invalid = INVALID_FRAME_ID};
    if (command.parameters.size() < row->least) return {.invalid = INVALID_VALUE};

    CALL_S call = {chip, chip.air, chip.session, ByteReader(command.parameters)};
    const uint8_t status = row->run(call);
    // Comes before the status, as parameters that ran out make whatever the handler returned
    // meaningless. A handler whose effect depends on them must check this itself before acting.
    if (!call.in.ok()) return {.invalid = INVALID_VALUE};
    if (status) return chip_refusal(command.id, status);
    if (row->after_status == NO_STATUS) return {call.out.take()};
    return {ByteWriter().u8(0).bytes(call.out.view()).take()};
}

// Reading a setting with status 0x38 gives 38 00 00. An unknown command, or one without a status
// byte, has no room for it, so the status goes into `invalid`.
RADIO_RESPONSE_S chip_refusal(uint16_t id, uint8_t status) {
    const COMMAND_S* row = find_command(id);
    if (!row || row->after_status == NO_STATUS) return {.invalid = status};
    return {ByteWriter().u8(status).fill(size_t(row->after_status)).take()};
}
