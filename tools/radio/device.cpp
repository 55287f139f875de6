/*
 * Runs one simulated Zigbee device from creation through joining, presses, set values, power cuts
 * and leaving. device_add fills the slots, one for each attribute, on which the other functions
 * work. A new value goes through device_store, which only marks it as untold; tell then sends a DP
 * or zone frame at once, or leaves the rest to device_report. That one sends what is due, marks it
 * told and sets a single timer for the next due time.
 */
#include "tools/radio/device.h"

#include <algorithm>
#include <utility>

#include "runtime/aes128.h"
#include "runtime/plat_clock.h"
#include "runtime/types.h"
#include "runtime/uni_codec.h"
#include "tools/radio/air.h"
#include "tools/radio/clusters.h"
#include "tools/radio/dp_cluster.h"
#include "tools/radio/role.h"
#include "tools/radio/zdo.h"

namespace {

constexpr std::string_view WELL_KNOWN_KEY = "ZigBeeAlliance09";
constexpr uint8_t GP_RELEASE = 0x20, GP_PUSH = 0x21, GP_COMMISSION = 0xE0, GP_DECOMMISSION = 0xE1;
constexpr uint16_t NEVER_REPORT = 0xFFFF;
constexpr int64_t SAYS_POWERED_MS = 1500;  // behind its announcement

bool is_green_power(const RADIO_NODE_S& node) {
    return node.row.green_power.source_id != 0;
}

// The AES-MMO hash.
RADIO_KEY key_of_install_code(const RADIO_BYTES& code) {
    // The code is followed by 0x80, zeros up to two bytes short of a block, and its length in
    // bits. A code of 18 bytes gets 0x80, eleven zeros and 0x0090, which makes 32 bytes or two
    // blocks.
    ByteWriter padded;
    padded.bytes(code).u8(0x80);
    while (padded.size() % AES128_BLOCK != AES128_BLOCK - 2) padded.u8(0);
    padded.be16(uint16_t(8 * code.size()));

    RADIO_KEY hash{};
    // The hash so far, zeros at first, is the key for the next block; the sealed block XORed with
    // the plain one is the new hash. sealed is separate because hash is still in use as the key.
    for (ByteReader in(padded.view()); in.left();) {
        const auto block = in.bytes(AES128_BLOCK);
        RADIO_KEY sealed{};
        (void)aes128_ecb_encode_raw(block, sealed, hash);  // a whole block cannot fail
        std::ranges::transform(block, sealed, hash.begin(), std::bit_xor());
    }
    return hash;
}

RADIO_KEY link_key(const RADIO_DEVICE_S& row) {
    if (!row.install_code.empty()) return key_of_install_code(row.install_code);
    return ByteReader(row.link_key.empty() ? bytes_of(WELL_KNOWN_KEY) : row.link_key).array<16>();
}

// Both forms have 16 digits, which device_add turns into the address. Number 7 gives
// a007000000000007; the width holds for numbers up to 999.
std::string make_id(const RADIO_NODE_S& node) {
    std::array<char, 48> id;
    if (is_green_power(node))
        snprintf(id.data(), id.size(), "%016x", node.row.green_power.source_id);
    else
        snprintf(id.data(), id.size(), "a%03zu%012zu", node.number, node.number);
    return id.data();
}

// Signed types are sign-extended, so that distances across zero come out right: one byte 0xFF is
// -1 when signed and 255 otherwise.
int64_t as_number(uint8_t type, std::span<const uint8_t> bytes) {
    ByteReader in(bytes);
    return radio_zcl_is_signed(type) ? in.le_signed(bytes.size()) : int64_t(in.le(bytes.size()));
}

bool is_worth_telling(const RADIO_NODE_S& node, const RADIO_SLOT_S& slot) {
    if (device_has_habits(node)) return true;
    const RADIO_VALUE_S& value = slot.value;
    if (!slot.reporting || !slot.reporting->change) return value.bytes != slot.told;
    // Unsigned differences wrap, so the smaller of the two is the distance in either direction.
    // From 20 to 17 they are 2^64 - 3 and 3, and a threshold of 3 is met.
    const uint64_t now = as_number(value.type, value.bytes),
                   told = as_number(value.type, slot.told);
    return std::min(now - told, told - now) >= slot.reporting->change;
}

// When the attribute is next to be reported.
int64_t due_ms(const RADIO_SLOT_S& slot) {
    // INT64_MAX means that nothing is planned. With a configuration the maximum interval decides
    // whether the slot reports at all, without one the mark on its value.
    if (slot.reporting ? slot.reporting->max_s == NEVER_REPORT : !slot.value.reported)
        return INT64_MAX;
    if (slot.untold) return slot.quiet_until_ms;
    return slot.reporting && slot.reporting->max_s ? slot.again_ms : INT64_MAX;
}

// The value just sent is what later changes are measured against. Both intervals start now: at
// 10000 with min_s 5 and max_s 60, changes wait until 15000 and the value is repeated at 70000.
void mark_told(RADIO_SLOT_S& slot, int64_t now) {
    slot.told = slot.value.bytes;
    slot.untold = false;
    if (!slot.reporting) return;
    slot.quiet_until_ms = now + 1000 * slot.reporting->min_s;
    slot.again_ms = now + 1000 * slot.reporting->max_s;
}

void send_to_bindings(RADIO_NODE_S& node, RADIO_FRAME_S frame) {
    if (node.unbound) return;
    const auto bound = [&](const RADIO_BINDING_S& binding, const RADIO_EUI& to) {
        return binding.endpoint == frame.endpoint && binding.cluster == frame.cluster &&
               binding.to == to;
    };
    // The host gets one copy however many bindings match, and a device with habits needs none.
    const auto to_host = [&](const auto& binding) { return bound(binding, node.air->eui); };
    if (device_has_habits(node) || std::ranges::any_of(node.bindings, to_host))
        air_send(node, frame);
    frame.to = RADIO_TO_E::group;
    for (const RADIO_BINDING_S& binding : node.bindings) {
        frame.group = binding.group;
        if (bound(binding, {})) air_send(node, frame);
    }
}

// Flips the lowest bit of the first byte, so 0 becomes 1 and 1 becomes 0; an empty value stays
// empty.
RADIO_BYTES other_value(RADIO_BYTES bytes) {
    if (!bytes.empty()) bytes[0] ^= 1;
    return bytes;
}

bool fits_type(const RADIO_NODE_S& node, const RADIO_VALUE_S& value,
               std::span<const uint8_t> bytes) {
    if (value.at.cluster == RADIO_DP_CLUSTER)
        return bytes.size() <= (role_of(node) == &RADIO_MCU ? RADIO_LONG_DP_MAX : RADIO_DP_MAX);
    // The value must be used up exactly: for a two-byte type, one byte is too short and three
    // leave one over.
    ByteReader in(bytes);
    radio_zcl_value(in, value.type);
    return in.ok() && !in.left();
}

void tell(RADIO_NODE_S& node, RADIO_SLOT_S& slot) {
    const RADIO_ATTR_S& at = slot.value.at;
    if (at.cluster == RADIO_DP_CLUSTER) return dp_cluster_tell(node, {&slot});
    if (at.cluster == RADIO_ZONE_STATUS.cluster && at.id == RADIO_ZONE_STATUS.id)
        return cluster_zone_notify(node, at.endpoint);
    // Set even if the value is the same, so that a repeat goes out too. The report still waits for
    // the end of the quiet time.
    slot.untold = true;
    device_report(node);
}

// What a press changes; null: nothing.
RADIO_SLOT_S* state_of(RADIO_NODE_S& node, uint8_t endpoint) {
    for (RADIO_ATTR_S at : {RADIO_ON, RADIO_ZONE_STATUS, RADIO_ATTR_S{RADIO_DP_CLUSTER, 1}}) {
        at.endpoint = endpoint;
        RADIO_SLOT_S* slot = device_slot(node, at);
        if (slot && !slot->value.bytes.empty()) return slot;
    }
    return nullptr;
}

void say_powered(RADIO_NODE_S& node) {
    constexpr uint16_t POWER_ON = 0xFFE4;
    const RADIO_ATTR_S version = radio_basic(node, RADIO_BASIC_VERSION);
    ByteWriter records;
    records.le16(version.id).u8(RADIO_UINT8).u8(uint8_t(device_number(node, version)));
    records.le16(POWER_ON).u8(RADIO_UINT8).u8(1);
    air_send(node, radio_zcl_report(node, version, records.view()));
}

// What has a button and no state tells each press by a command.
struct BUTTON_S {
    uint16_t cluster;  // which it has as a client
    uint8_t command;
    RADIO_BYTES payload;
};

const BUTTON_S* button_of(const RADIO_NODE_S& node, uint8_t endpoint) {
    static const BUTTON_S BUTTONS[] = {
        {RADIO_ON.cluster, 0xFD, {0}},  // pressed once
        {0x0501, 0x02, {}},             // emergency
    };
    for (const RADIO_ENDPOINT_S& its : node.endpoints)
        for (const BUTTON_S& button : BUTTONS)
            if (its.number == endpoint && std::ranges::count(its.clients, button.cluster))
                return &button;
    return nullptr;
}

void press_button(RADIO_NODE_S& node, uint8_t endpoint, const BUTTON_S& button) {
    // Reset once, before the loop, so that the repeats don't share a number. With again at 2,
    // three commands go out.
    if (node.counts_anew) node.zcl_sequence = 0;
    for (int i = 0; i <= node.again; i++)
        air_send(node, radio_zcl_command(node, {button.cluster, 0, endpoint}, button.command,
                                         button.payload));
}

}  // namespace

RADIO_NODE_S& device_add(RADIO_AIR_S& air, const RADIO_DEVICE_S& row, size_t number) {
    const auto of_kind = std::ranges::count(air.nodes, row.kind, &RADIO_NODE_S::kind);
    RADIO_NODE_S& node = air.nodes.emplace_back();
    node.air = &air;
    node.row = row;
    // The list already holds the new node, hence the minus one: with first_number 1 the first
    // device gets 1.
    node.number = number != 0 ? number : air.first_number + air.nodes.size() - 1;
    node.kind = row.kind;
    node.name = row.kind + std::to_string(of_kind + 1);
    node.id = make_id(node);
    std::ranges::reverse_copy(uni_ascs_to_hex(node.id), node.eui.begin());
    node.link_key = link_key(row);
    node.awake_until_ms = plat_now_ms();

    RADIO_DEVICE_S whole = radio_complete(row);
    node.endpoints = std::move(whole.endpoints);
    for (const RADIO_VALUE_S& value : whole.attributes)
        node.slots[value.at] = {.value = value, .initial = value.bytes, .told = value.bytes};
    node.version = uint32_t(device_number(node, radio_basic(node, RADIO_BASIC_VERSION)));
    return node;
}

RADIO_DEVICE_STATE_S device_state(const RADIO_NODE_S& node) {
    RADIO_DEVICE_STATE_S state = node;
    state.heard = air_hears(node);
    // An attribute of the maker's own must report by itself or have been configured; a single one
    // that does neither clears is_set_up.
    for (const auto& [at, slot] : node.slots)
        if (at.maker && !slot.value.reported && !slot.reporting) state.is_set_up = false;
    if (is_green_power(node)) {
        state.joined = std::ranges::count(node.air->proxies, node.row.green_power.source_id);
        state.heard = state.joined && node.air->up;
    }
    return state;
}

bool device_has_habits(const RADIO_NODE_S& node) {
    return radio_has_habits(node.row);
}

uint8_t device_capabilities(const RADIO_NODE_S& node) {
    constexpr uint8_t END_DEVICE = 0x80, MAINS_ROUTER = 0x8E;
    return node.row.sleepy ? END_DEVICE : MAINS_ROUTER;
}

void device_look_for_network(RADIO_NODE_S& node) {
    if (is_green_power(node)) {
        const RADIO_GREEN_POWER_S& row = node.row.green_power;
        return air_send_green_power(node, GP_COMMISSION,
                                    ByteWriter().bytes(row.head).bytes(row.payload).take());
    }
    // device_power reads this: while it is set, returning power leads to another try and not to a
    // restart.
    node.looking = true;
    air_admit(*node.air);
}

int device_press(RADIO_NODE_S& node, uint8_t endpoint) {
    if (is_green_power(node)) {
        // The flag starts false, so the first press sends GP_RELEASE, the second GP_PUSH, and so
        // on in turn.
        air_send_green_power(node, node.green_power_on ? GP_PUSH : GP_RELEASE, {});
        node.green_power_on = !node.green_power_on;
        return 0;
    }
    // A role's own press goes first, then a button's command; only what has neither is switched by
    // flipping its state.
    if (const RADIO_ROLE_S* role = role_of(node); role && role->press)
        return role->press(node, endpoint);
    if (const BUTTON_S* button = button_of(node, endpoint))
        return press_button(node, endpoint, *button), 0;
    const RADIO_SLOT_S* slot = state_of(node, endpoint);
    return slot ? device_set(node, slot->value.at, other_value(slot->value.bytes)) : OPRT_NOT_FOUND;
}

void device_tell(RADIO_NODE_S& node) {
    if (RADIO_SLOT_S* slot = state_of(node, 1)) tell(node, *slot);
}

int device_set(RADIO_NODE_S& node, RADIO_ATTR_S at, std::span<const uint8_t> value) {
    RADIO_SLOT_S* slot = device_slot(node, at);
    if (!slot) return OPRT_NOT_FOUND;
    if (!fits_type(node, slot->value, value)) return OPRT_INVALID_PARM;
    if (node.counts_anew) node.zcl_sequence = 0;
    device_store(node, *slot, value);
    // send_values counts dp_sequence up before each frame, so it is put back for each repeat. From
    // 4 with again at 2, three frames use 5 and the counter ends at 5.
    const uint16_t event = node.dp_sequence;
    for (int i = 0; i <= node.again; i++) {
        node.dp_sequence = event;  // this number names the event, and not the frame
        tell(node, *slot);
    }
    return 0;
}

void device_power(RADIO_NODE_S& node, bool on) {
    if (std::exchange(node.powered, on) == on || !on) return;
    if (node.looking) return air_admit(*node.air);
    device_restart(node);
}

void device_leave(RADIO_NODE_S& node) {
    if (is_green_power(node)) return air_send_green_power(node, GP_DECOMMISSION, {});
    air_leave(node);
    node.bindings.clear();
    node.groups.clear();
    node.scenes.clear();
    node.lock = {.openings = node.lock.openings};
    node.children.clear();
    for (auto& [at, slot] : node.slots) {
        slot.reporting.reset();
        // The zone cluster's other attributes go back to their initial values with the network,
        // while the zone status itself stays as it is.
        if (at.cluster == RADIO_ZONE_STATUS.cluster && at.id != RADIO_ZONE_STATUS.id)
            slot.value.bytes = slot.initial;
    }
}

void device_receive(RADIO_NODE_S& node, const RADIO_FRAME_S& frame) {
    // Only DP frames count down frames_to_drop, and before they are decoded, so a dropped one is
    // neither stored nor answered.
    if (frame.endpoint == 0)
        radio_zdo_receive(node, frame);
    else if (frame.cluster == RADIO_DP_CLUSTER && node.frames_to_drop > 0)
        --node.frames_to_drop;
    else
        radio_zcl_receive(node, frame);
}

void device_restart(RADIO_NODE_S& node) {
    // Cancelled first, because the next line overwrites the timer's handle.
    node.air->time.cancel(node.download.repeat);
    node.download = {};
    if (air_hears(node))
        air_announce(node);
    else
        air_rejoin(node, false);  // the channel may have changed meanwhile
    role_wake(node);
    if (device_has_habits(node))
        node.air->time.after(SAYS_POWERED_MS, [&node] { say_powered(node); });
}

// It stays what it is, and enrolled.
void device_reset_values(RADIO_NODE_S& node) {
    for (auto& [at, slot] : node.slots)
        if (at.cluster != RADIO_BASIC && at.cluster != RADIO_ZONE_STATUS.cluster)
            slot.value.bytes = slot.told = slot.initial;
}

RADIO_SLOT_S* device_slot(RADIO_NODE_S& node, RADIO_ATTR_S at) {
    const auto found = node.slots.find(at);
    return found == node.slots.end() ? nullptr : &found->second;
}

uint64_t device_number(RADIO_NODE_S& node, RADIO_ATTR_S at) {
    const RADIO_SLOT_S* slot = device_slot(node, at);
    return slot ? ByteReader(slot->value.bytes).le(slot->value.bytes.size()) : 0;
}

void device_store(RADIO_NODE_S& node, RADIO_SLOT_S& slot, std::span<const uint8_t> bytes) {
    slot.value.bytes.assign(bytes.begin(), bytes.end());
    // Assigned anew each time, so a change can be taken back: if 1 was told, storing 0 and then 1
    // before the report leaves nothing to tell, except for a device with habits.
    slot.untold = is_worth_telling(node, slot);
}

void device_store(RADIO_NODE_S& node, RADIO_ATTR_S at, uint64_t number) {
    if (RADIO_SLOT_S* slot = device_slot(node, at))
        device_store(node, *slot, ByteWriter().le(number, slot->value.bytes.size()).view());
}

void device_configure(RADIO_SLOT_S& slot, const RADIO_REPORTING_S& reporting) {
    slot.reporting = reporting;
    // The present value counts as told, and the maximum interval starts now. The quiet time is
    // lifted after mark_told, which sets it, so that the first change needn't wait for min_s.
    mark_told(slot, plat_now_ms());
    slot.quiet_until_ms = INT64_MIN;
}

void device_report(RADIO_NODE_S& node) {
    const int64_t now = plat_now_ms();
    int64_t next_ms = INT64_MAX;
    // The key leaves the id at 0, so due attributes that share cluster, endpoint and maker code go
    // into one frame.
    std::map<RADIO_ATTR_S, ByteWriter> reports;
    for (auto& [at, slot] : node.slots) {
        if (due_ms(slot) <= now) {
            const auto add = [&](uint16_t maker, const RADIO_BYTES& bytes) {
                ByteWriter& records = reports[{at.cluster, 0, at.endpoint, maker}];
                records.le16(at.id).u8(slot.value.type).bytes(bytes);
            };
            add(at.maker, slot.value.bytes);
            if (node.own_code && !at.maker) add(node.own_code, other_value(slot.value.bytes));
            // Must come before due_ms is asked again, or this slot would stay due. It counts as
            // told even if send_to_bindings finds nobody.
            mark_told(slot, now);
        }
        next_ms = std::min(next_ms, due_ms(slot));
    }
    for (const auto& [at, records] : reports)
        send_to_bindings(node, radio_zcl_report(node, at, records.view()));
    // All that was due has been marked, so next_ms lies ahead: at 10000, with slots due at 15000
    // and 70000, the timer runs for 5000.
    if (next_ms != INT64_MAX)
        node.air->time.restart(node.report_timer, next_ms - now, [&node] {
            // Reset here and not in device_report, because device_set resets once and may then
            // call that several times.
            if (node.counts_anew) node.zcl_sequence = 0;
            device_report(node);
        });
}
