/*
 * Carries out the cluster commands that reach a simulated device. A table ties a cluster and
 * command number to a handler, which reads its payload from the call, changes attributes through
 * device_store and returns a status. Effects that take time run on the air's timeline: a timed
 * off, the identify countdown and the later steps of a slow move. Their timers are kept in the
 * node, so a newer command can cancel or replace an older one. The functions at the end are the
 * hooks and helpers for the rest of the simulation.
 */
#include "tools/radio/clusters.h"

#include <algorithm>

#include "tools/radio/air.h"

namespace {

using enum RADIO_ZCL_E;

constexpr uint16_t RESET_STATE = 0xFFFE;
constexpr uint16_t ON_TIME = 0x4001;
constexpr uint16_t COVERING_CONTROL = 0xF000;
constexpr uint16_t COLOUR_X = 0x0003, COLOUR_Y = 0x0004, COLOUR_MODE = 0x0008, MIREDS_MIN = 0x400B,
                   MIREDS_MAX = 0x400C;
constexpr uint16_t ZONE_STATE = 0x0000, ZONE_TYPE = 0x0001, ZONE_CIE = 0x0010, ZONE_ID = 0x0011;
// A level of 0 becomes 1 and 255 becomes 254; hue and saturation have just the upper bound.
constexpr uint8_t LEVEL_MIN = 1, BYTE_MAX = 254;
constexpr uint8_t BY_HUE = 0, BY_XY = 1, BY_TEMPERATURE = 2;

RADIO_ZCL_E on_reset(RADIO_CALL_S& call) {
    device_reset_values(call.node);
    return ok;
}

// The slot is found before the reset and read after it, so the report carries the value the reset
// left, and device_reset_values has to keep slots in place. A device without the attribute refuses
// and is not reset.
RADIO_ZCL_E on_reset_and_tell(RADIO_CALL_S& call) {
    const RADIO_SLOT_S* state = device_slot(call.node, call.at(RESET_STATE));
    if (!state) return no_command;
    device_reset_values(call.node);
    ByteWriter record;
    record.le16(RESET_STATE).u8(state->value.type).bytes(state->value.bytes);
    air_send(call.node, radio_zcl_report(call.node, call.at(0), record.view()));
    return ok;
}

// The payload must repeat the device's own address. Leaving is put on the timeline with no delay
// instead of being done inside the handler, which still needs the node.
RADIO_ZCL_E on_private_leave(RADIO_CALL_S& call) {
    RADIO_NODE_S& node = call.node;
    if (!device_has_habits(node)) return no_command;
    if (call.in.array<8>() != node.eui) return invalid_field;
    node.air->time.after(0, [&node] { device_leave(node); });
    return ok;
}

// Lowers the attribute by one a second and arms itself again. From 2 it goes to 1, then 0, and the
// third tick finds 0 and stops. The value is read afresh at each tick, so a change made in between
// counts.
void count_down_identify(RADIO_NODE_S& node, RADIO_ATTR_S at) {
    node.air->time.restart(node.identify_timer, 1000, [&node, at] {
        const uint64_t left_s = device_number(node, at);
        if (left_s == 0) return;
        device_store(node, at, left_s - 1);
        count_down_identify(node, at);
    });
}

RADIO_ZCL_E on_identify(RADIO_CALL_S& call) {
    const RADIO_ATTR_S at = call.at(RADIO_IDENTIFY_TIME.id);
    device_store(call.node, at, call.in.le16());
    count_down_identify(call.node, at);
    return ok;
}

// Answers while the countdown runs; with no time left the command succeeds without an answer.
RADIO_ZCL_E on_identify_query(RADIO_CALL_S& call) {
    if (const uint64_t left_s = device_number(call.node, call.at(RADIO_IDENTIFY_TIME.id)))
        call.answer(0x00, ByteWriter().le16(uint16_t(left_s)).view());
    return ok;
}

// Switching ends a timed off.
void switch_to(RADIO_NODE_S& node, uint8_t endpoint, bool on) {
    const RADIO_ATTR_S on_time = {RADIO_ON.cluster, ON_TIME, endpoint};
    node.air->time.cancel(node.off_timers[endpoint]);
    // A time that is already 0 is not stored again.
    if (device_number(node, on_time)) device_store(node, on_time, 0);
    device_store(node, radio_on_endpoint(RADIO_ON, endpoint), on);
}

RADIO_ZCL_E on_switch(RADIO_CALL_S& call) {
    constexpr uint8_t ON = 0x01, TOGGLE = 0x02;
    const bool is_on = device_number(call.node, call.at(RADIO_ON.id));
    const uint8_t command = call.frame.command();
    // Command 0x00 is neither TOGGLE nor ON, so the comparison yields false and switches off.
    switch_to(call.node, call.endpoint, command == TOGGLE ? !is_on : command == ON);
    return ok;
}

// The attribute keeps the time that was asked for until it is over; 0 calls it off.
// The standard counts tenths of a second, the maker "_TZ" whole ones.
void switch_off_after(RADIO_CALL_S& call, uint16_t time) {
    RADIO_NODE_S& node = call.node;
    // A time of 30 lasts 3 s by the standard and 30 s on the maker's devices.
    const int64_t unit_ms = device_has_habits(node) ? 1000 : 100;
    // Any time but 0 switches the lamp on. With 0 it stays as it was, and switch_to has already
    // cancelled the running timer.
    switch_to(node, call.endpoint, device_number(node, call.at(RADIO_ON.id)) || time);
    // Has to follow switch_to, which sets this attribute to 0.
    device_store(node, call.at(ON_TIME), time);
    // 0xFFFF stays in the attribute but starts no timer, so the lamp remains on until it is
    // switched.
    if (time == 0 || time == 0xFFFF) return;
    // The call is over when the timer fires, so the lambda keeps the node and a copy of the
    // address, of which it needs the endpoint. It reports by itself because no command is being
    // handled then.
    node.off_timers[call.endpoint] = node.air->time.after(unit_ms * time, [&node, at = call.at(0)] {
        switch_to(node, at.endpoint, false);
        device_report(node);
    });
}

RADIO_ZCL_E on_timed_off(RADIO_CALL_S& call) {
    // With the lowest bit set, a lamp that is off stays off and the command still succeeds.
    const bool only_if_on = call.in.u8() & 1;
    const uint16_t time = call.in.le16();
    if (!only_if_on || device_number(call.node, call.at(RADIO_ON.id))) switch_off_after(call, time);
    return ok;
}

// The maker's own command for lamps.
RADIO_ZCL_E on_countdown(RADIO_CALL_S& call) {
    const uint64_t time_s = call.in.le(4);
    // The limit makes the time fit 16 bits and keeps out 0xFFFF, which switch_off_after treats as
    // endless.
    if (time_s > 0xFFFE) return invalid_value;
    switch_off_after(call, uint16_t(time_s));
    return ok;
}

RADIO_ZCL_E on_level(RADIO_CALL_S& call) {
    constexpr uint8_t WITH_ON_OFF = 0x04;
    const uint8_t level = std::clamp(call.in.u8(), LEVEL_MIN, BYTE_MAX);
    cluster_move(call.node, call.at(RADIO_LEVEL.id), level);
    // The variant with on/off also switches: a requested 0 or 1 ends up as level 1 and means off,
    // 2 and above mean on. Command 0x00 leaves the switch alone.
    if (call.frame.command() == WITH_ON_OFF) switch_to(call.node, call.endpoint, level > LEVEL_MIN);
    return ok;
}

// The flags say which parts the payload holds. A part that is not given keeps its present value,
// so the colour is always stored as a pair.
template <bool HUE, bool SATURATION>
RADIO_ZCL_E on_colour(RADIO_CALL_S& call) {
    const auto part = [&](bool given, RADIO_ATTR_S at) {
        return given ? std::min(call.in.u8(), BYTE_MAX)
                     : uint8_t(device_number(call.node, call.at(at.id)));
    };
    if (!device_slot(call.node, call.at(RADIO_HUE.id))) return no_command;
    // Hue comes first in the payload, so it is read in a statement of its own: C++ does not fix
    // the order in which the arguments of one call are evaluated.
    const uint8_t hue = part(HUE, RADIO_HUE);
    cluster_store_colour(call.node, call.endpoint, hue, part(SATURATION, RADIO_SATURATION));
    device_store(call.node, call.at(COLOUR_MODE), BY_HUE);
    return ok;
}

RADIO_ZCL_E on_xy(RADIO_CALL_S& call) {
    device_store(call.node, call.at(COLOUR_X), call.in.le16());
    device_store(call.node, call.at(COLOUR_Y), call.in.le16());
    device_store(call.node, call.at(COLOUR_MODE), BY_XY);
    return ok;
}

RADIO_ZCL_E on_colour_temperature(RADIO_CALL_S& call) {
    const uint64_t least = device_number(call.node, call.at(MIREDS_MIN));
    const uint64_t most = device_number(call.node, call.at(MIREDS_MAX));
    // With limits of 153 and 500, a request for 100 gives 153 and one for 600 gives 500. If the
    // limits are the wrong way round the upper one wins, a case std::clamp does not allow.
    const uint64_t mireds = std::min(std::max<uint64_t>(call.in.le16(), least), most);
    device_store(call.node, call.at(RADIO_MIREDS.id), mireds);
    device_store(call.node, call.at(COLOUR_MODE), BY_TEMPERATURE);
    return ok;
}

// The maker's own commands for lamps: the payload is the attribute's new value.
template <uint16_t ID>
RADIO_ZCL_E on_value(RADIO_CALL_S& call) {
    constexpr uint8_t OCTETS = 0x41;
    RADIO_SLOT_S* slot = device_slot(call.node, call.at(ID));
    if (!slot) return no_command;
    ByteWriter value;
    // An octet string is stored with its length in front, so a payload of 6 bytes becomes 0x06 and
    // those bytes. For other types the payload must be as long as the present value.
    if (slot->value.type == OCTETS)
        value.u8(uint8_t(call.in.left()));
    else if (call.in.left() != slot->value.bytes.size())
        return malformed;
    device_store(call.node, *slot, value.bytes(call.in.rest()).view());
    return ok;
}

RADIO_ZCL_E on_covering(RADIO_CALL_S& call) {
    constexpr uint8_t CLOSE = 0x01, STOP = 0x02;
    const uint8_t command = call.frame.command();
    // Open (0) stores 0, close (1) stores 2 and stop stores 1.
    device_store(call.node, call.at(COVERING_CONTROL), command == STOP ? 1 : 2 * command);
    const RADIO_ATTR_S position = call.at(RADIO_POSITION.id);
    // Without its timer the move takes no further step, and the position stays where the last one
    // put it.
    if (command == STOP)
        call.node.air->time.cancel(call.node.move_timers[position]);
    else
        cluster_move(call.node, position, command == CLOSE ? 100 : 0);
    return ok;
}

RADIO_ZCL_E on_position(RADIO_CALL_S& call) {
    const uint8_t percent = call.in.u8();
    if (percent > 100) return invalid_value;
    cluster_move(call.node, call.at(RADIO_POSITION.id), percent);
    return ok;
}

// A zone talks to the address that was written into it, and to nobody else.
void send_to_cie(RADIO_NODE_S& node, uint8_t endpoint, uint8_t command, const ByteWriter& payload) {
    const RADIO_ATTR_S cie = {RADIO_ZONE_STATUS.cluster, ZONE_CIE, endpoint};
    // The attribute is a number, so the radio's address is read as a little-endian one to compare
    // them. With another address in it, the message is dropped silently.
    if (device_number(node, cie) == ByteReader(node.air->eui).le(8))
        air_send(node, radio_zcl_command(node, cie, command, payload.view()));
}

void ask_to_enrol(RADIO_NODE_S& node, uint8_t endpoint) {
    const uint64_t type = device_number(node, {RADIO_ZONE_STATUS.cluster, ZONE_TYPE, endpoint});
    send_to_cie(node, endpoint, 0x01, ByteWriter().le16(uint16_t(type)).le16(RADIO_MAKER_CODE));
}

// A siren sounds while its own zone is in alarm.
RADIO_ZCL_E on_warning(RADIO_CALL_S& call) {
    constexpr uint64_t ALARM = 1;
    // The upper four bits hold the warning mode, and 0 there means silence: 0x10 sounds, 0x03 does
    // not.
    const bool sounds = call.in.u8() >> 4;
    const RADIO_ATTR_S status = radio_on_endpoint(RADIO_ZONE_STATUS, call.endpoint);
    // Replaces the alarm bit and keeps the other status bits.
    device_store(call.node, status, (device_number(call.node, status) & ~ALARM) | sounds);
    cluster_zone_notify(call.node, call.endpoint);
    return ok;
}

RADIO_ZCL_E on_enrolled(RADIO_CALL_S& call) {
    // A code other than 0 is a refusal: the zone stays as it was, and the command itself still
    // succeeds.
    if (call.in.u8() != 0) return ok;
    // cluster_zone_notify sends nothing until this is set.
    device_store(call.node, call.at(ZONE_STATE), 1);
    device_store(call.node, call.at(ZONE_ID), call.in.u8());
    return ok;
}

// Cluster, command, a payload size and the handler. The size is never below what the handler reads
// by fixed widths, so keep it in step when a handler reads more.
constexpr RADIO_CLUSTER_COMMAND_S COMMANDS[] = {
    {0x0000, 0x00, 0, on_reset},
    {0x0000, 0xE1, 8, on_private_leave},
    {0x0000, 0xF0, 0, on_reset_and_tell},
    {0x0003, 0x00, 2, on_identify},
    {0x0003, 0x01, 0, on_identify_query},
    {0x0006, 0x00, 0, on_switch},
    {0x0006, 0x01, 0, on_switch},
    {0x0006, 0x02, 0, on_switch},
    {0x0006, 0x42, 5, on_timed_off},
    {0x0006, 0xF0, 4, on_countdown},
    {0x0008, 0x00, 3, on_level},
    {0x0008, 0x04, 3, on_level},
    {0x0008, 0xF0, 2, on_value<0xF000>},
    {0x0102, 0x00, 0, on_covering},
    {0x0102, 0x01, 0, on_covering},
    {0x0102, 0x02, 0, on_covering},
    {0x0102, 0x05, 1, on_position},
    {0x0300, 0x00, 4, on_colour<true, false>},
    {0x0300, 0x03, 3, on_colour<false, true>},
    {0x0300, 0x06, 4, on_colour<true, true>},
    {0x0300, 0x07, 6, on_xy},
    {0x0300, 0x0A, 4, on_colour_temperature},
    {0x0300, 0xE0, 2, on_value<0xE000>},
    {0x0300, 0xE1, 6, on_value<0xE100>},
    {0x0300, 0xF0, 1, on_value<0xF000>},
    {0x0300, 0xF1, 10, on_value<0xF003>},
    {0x0500, 0x00, 2, on_enrolled},
    {0x0502, 0x00, 5, on_warning},
};

}  // namespace

RADIO_ATTR_S radio_basic(const RADIO_NODE_S& node, uint16_t id) {
    for (const RADIO_ENDPOINT_S& endpoint : node.endpoints)
        if (std::ranges::count(endpoint.servers, RADIO_BASIC))
            return {RADIO_BASIC, id, endpoint.number};
    return {RADIO_BASIC, id};
}

std::span<const RADIO_CLUSTER_COMMAND_S> cluster_commands() {
    return COMMANDS;
}

// The maker's lamps tell all their values in one.
void cluster_before_read(RADIO_NODE_S& node, RADIO_ATTR_S at) {
    constexpr RADIO_ATTR_S LAMP_STATE = {0x0300, 0xF102};
    constexpr RADIO_ATTR_S PARTS[] = {
        RADIO_ON, {0x0300, 0xF000}, {0x0300, 0xE100}, {0x0008, 0xF000}, {0x0300, 0xE000}};
    RADIO_SLOT_S* state = device_slot(node, at);
    // Reading any other attribute changes nothing here.
    if (!state || at != radio_on_endpoint(LAMP_STATE, at.endpoint)) return;
    ByteWriter whole;
    // The order of PARTS is the order of the bytes in the whole; a part the device lacks is left
    // out without a gap.
    for (const RADIO_ATTR_S& part : PARTS)
        if (const auto* slot = device_slot(node, radio_on_endpoint(part, at.endpoint)))
            whole.bytes(slot->value.bytes);
    // The value goes straight into the slot, not through device_store, with its length first: 20
    // bytes of parts give 0x14 and then the parts.
    state->value.bytes = ByteWriter().u8(uint8_t(whole.size())).bytes(whole.view()).take();
}

void cluster_written(RADIO_NODE_S& node, RADIO_ATTR_S at) {
    if (at.cluster == RADIO_IDENTIFY_TIME.cluster) count_down_identify(node, at);
    // A newly written address makes the zone ask for enrolment, from the timeline rather than from
    // within the write.
    if (at.cluster == RADIO_ZONE_STATUS.cluster && at.id == ZONE_CIE)
        node.air->time.after(0, [&node, at] { ask_to_enrol(node, at.endpoint); });
}

// Goes a share of the remaining way and leaves the rest to a timer with one step fewer. From 10 to
// 20 in four steps it passes 12, 14 and 17: integer division rounds the early steps, and the last
// one divides by 1 and so lands on the goal.
void cluster_move(RADIO_NODE_S& node, RADIO_ATTR_S at, uint8_t goal, int steps) {
    RadioTimeline& time = node.air->time;
    // A new goal replaces a move still under way, and starts from where that one had got to.
    time.cancel(node.move_timers[at]);
    if (node.step_ms == 0) steps = 1;
    const auto from = int(device_number(node, at));
    device_store(node, at, uint64_t(from + (goal - from) / steps));
    if (steps == 1) return;
    node.move_timers[at] = time.after(node.step_ms, [&node, at, goal, steps] {
        cluster_move(node, at, goal, steps - 1);
        // The later steps happen outside any command, so they report themselves; reporting the
        // first one is left to the caller.
        device_report(node);
    });
}

void cluster_store_colour(RADIO_NODE_S& node, uint8_t endpoint, uint8_t hue, uint8_t saturation) {
    RADIO_SLOT_S* first = device_slot(node, radio_on_endpoint(RADIO_HUE, endpoint));
    RADIO_SLOT_S* second = device_slot(node, radio_on_endpoint(RADIO_SATURATION, endpoint));
    // A device with just one of the two attributes stores neither.
    if (!first || !second) return;
    device_store(node, first->value.at, hue);
    device_store(node, second->value.at, saturation);
    // Comes after both stores: if either value is still to be reported, both are, even when only
    // the hue was changed.
    first->untold = second->untold = first->untold || second->untold;
}

void cluster_zone_notify(RADIO_NODE_S& node, uint8_t endpoint) {
    const auto number = [&](uint16_t id) {
        return device_number(node, {RADIO_ZONE_STATUS.cluster, id, endpoint});
    };
    if (!number(ZONE_STATE)) return;
    ByteWriter out;
    // Six bytes: the zone status in two, a zero byte, the zone id and two more zero bytes.
    out.le16(uint16_t(number(RADIO_ZONE_STATUS.id))).u8(0).u8(uint8_t(number(ZONE_ID))).le16(0);
    send_to_cie(node, endpoint, 0x00, out);
}
