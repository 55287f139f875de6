// The faults of StandInRadio::fault, a row for each member.
#include <algorithm>

#include "runtime/json_ptr.h"
#include "runtime/types.h"
#include "tools/radio/role.h"
#include "tools/radio/world.h"

namespace {

// What one row of FAULTS gets to work with. node is null unless a device was found, so only rows
// marked of_device may use it; value belongs to the parsed JSON and must not be kept after the
// call.
struct FAULT_CALL_S {
    RADIO_RUN_S& run;
    RADIO_NODE_S* node;
    const cJSON* value;

    bool on() const { return cJSON_IsTrue(value); }
    int number() const { return value->valueint; }
};

// A member that is absent arrives as null, for which cJSON_IsNumber is false, so is_refusal needs
// no check of its own.
cJSON_bool is_count(const cJSON* value) {
    return cJSON_IsNumber(value) && value->valueint >= 0;
}

// The number of members must match exactly, which catches unknown names and a bad count alike:
// with id, status and a count of -1 there are three members, but counted is false and two are
// expected.
cJSON_bool is_refusal(const cJSON* value) {
    const bool counted = is_count(cJSON_GetObjectItem(value, "count"));
    return is_count(cJSON_GetObjectItem(value, "id")) &&
           is_count(cJSON_GetObjectItem(value, "status")) &&
           cJSON_GetArraySize(value) == (counted ? 3 : 2);
}

void refuse(const FAULT_CALL_S& c) {
    // Only count can be absent after is_refusal, so a refusal without it holds for one time.
    const auto member = [&](const char* name) {
        const cJSON* item = cJSON_GetObjectItem(c.value, name);
        return item ? item->valueint : 1;
    };
    c.run.coprocessor.refuse(uint16_t(member("id")), uint8_t(member("status")), member("count"));
}

void reset(const FAULT_CALL_S& c) {
    if (c.on()) c.run.coprocessor.crash();
}

void forget(const FAULT_CALL_S& c) {
    if (!c.on()) return;
    // The network and the proxies are wiped before the crash, so that the co-processor restarts
    // without them.
    c.run.chip.air.network = {};
    c.run.chip.air.proxies.clear();
    reset(c);
}

// The new address is chosen first; forget then wipes the network and restarts, and does nothing by
// itself when the value is false.
void new_chip(const FAULT_CALL_S& c) {
    if (c.on()) radio_choose_eui(c.run.chip);
    forget(c);
}

// As after a conflict with a neighbour's network: all that hear it go along.
void change_pan(const FAULT_CALL_S& c) {
    constexpr uint8_t ON_STACK_STATUS = 0x19, PAN_ID_CHANGED = 0x9A;
    RADIO_AIR_S& air = c.run.chip.air;
    // Cut to 16 bits, so 65541 becomes 5.
    const auto pan_id = uint16_t(c.number());
    for (RADIO_NODE_S& node : air.nodes)
        if (air_hears(node)) node.pan_id = pan_id;
    air.network.pan_id = pan_id;
    air.callback(ON_STACK_STATUS, {PAN_ID_CHANGED});
}

void unbind(const FAULT_CALL_S& c) {
    c.node->unbound = c.on();
    // Bindings made earlier go too, and switching the fault off doesn't bring them back.
    if (c.on()) c.node->bindings.clear();
}

// fits judges the JSON value before anything is changed, so apply may rely on its type and has no
// way to report an error.
struct FAULT_S {
    std::string_view name;
    cJSON_bool (*fits)(const cJSON* value);
    void (*apply)(const FAULT_CALL_S& c);
    bool of_device = false;
};
using C = const FAULT_CALL_S&;
// The "device" row changes nothing: it lets that member pass the check for known names, and its
// of_device makes an unknown device an error even when no other fault needs one. "count" adds to
// the frame counter, where most rows replace a value.
constexpr FAULT_S FAULTS[] = {
    {"lose", is_count, [](C c) { c.run.noise.lose = uint32_t(c.number()); }},
    {"spoil", is_count, [](C c) { c.run.noise.spoil = uint32_t(c.number()); }},
    {"reset", cJSON_IsBool, reset},
    {"freeze", cJSON_IsBool, [](C c) { c.run.frozen = c.on(); }},
    {"forget", cJSON_IsBool, forget},
    {"new_chip", cJSON_IsBool, new_chip},
    {"pan", is_count, change_pan},
    {"keep_times", is_count, [](C c) { c.run.chip.air.keep_times = c.number(); }},
    {"count", is_count, [](C c) { c.run.chip.air.network.frame_counter += uint32_t(c.number()); }},
    {"refuse", is_refusal, refuse},
    {"nak", is_count, [](C c) { c.run.coprocessor.bootloader().refuse_blocks(c.number()); }},
    {"stall", is_count, [](C c) { c.run.coprocessor.bootloader().stall_at(c.number()); }},
    {"device", cJSON_IsString, [](C) {}, true},
    {"silent", cJSON_IsBool, [](C c) { c.node->silent = c.on(); }, true},
    {"away", cJSON_IsBool, [](C c) { c.node->away = c.on(); }, true},
    {"twice", cJSON_IsBool, [](C c) { c.node->twice = c.on(); }, true},
    {"tell", cJSON_IsBool, [](C c) { device_tell(*c.node); }, true},
    {"key_status", is_count, [](C c) { c.node->key_status = uint8_t(c.number()); }, true},
    {"drop", is_count, [](C c) { c.node->frames_to_drop = c.number(); }, true},
    {"drop_answers", is_count, [](C c) { c.node->answers_to_drop = c.number(); }, true},
    {"fetch_ms", is_count, [](C c) { c.node->fetch_ms = c.number(); }, true},
    {"step_ms", is_count, [](C c) { c.node->step_ms = c.number(); }, true},
    {"counts_anew", cJSON_IsBool, [](C c) { c.node->counts_anew = c.on(); }, true},
    {"unbound", cJSON_IsBool, unbind, true},
    {"own_code", is_count, [](C c) { c.node->own_code = uint16_t(c.number()); }, true},
    {"again", is_count, [](C c) { c.node->again = c.number(); }, true},
    {"answers_at_most", is_count, [](C c) { c.node->answers_at_most = c.number(); }, true},
    {"refuses_rest", cJSON_IsBool, [](C c) { c.node->refuses_rest = c.on(); }, true},
    {"answers_apart", cJSON_IsBool, [](C c) { c.node->answers_apart = c.on(); }, true},
    {"moves", cJSON_IsBool, [](C c) { air_change_node_id(*c.node); }, true},
    {"full", cJSON_IsBool, [](C c) { c.node->full = c.on(); }, true},
    {"insists", cJSON_IsBool, [](C c) { c.node->insists = c.on(); }, true},
    {"lose_child", is_count, [](C c) { bridge_lose_child(*c.node, uint16_t(c.number())); }, true},
};

}  // namespace

// Works in two passes, so that an error leaves everything as it was: with a good "lose" followed
// by an unknown name, "lose" isn't applied either.
int radio_apply_faults(RADIO_RUN_S& run, std::string_view json) {
    const JSON_PTR root(cJSON_ParseWithLength(json.data(), json.size()));
    if (!cJSON_IsObject(root.get())) return OPRT_INVALID_PARM;
    // May be null here; that is an error only once a member asks for a device.
    RADIO_NODE_S* node = radio_find_device(run, json_string(root.get(), "device"));

    std::vector<std::pair<const FAULT_S*, const cJSON*>> wanted;
    const cJSON* member = nullptr;
    cJSON_ArrayForEach(member, root.get()) {
        const auto* fault = std::ranges::find(FAULTS, member->string, &FAULT_S::name);
        if (fault == std::end(FAULTS) || !fault->fits(member)) return OPRT_INVALID_PARM;
        if (fault->of_device && !node) return OPRT_NOT_FOUND;
        // These pointers reach into the tree that root owns, which lasts until the function
        // returns.
        wanted.emplace_back(fault, member);
    }
    // The faults take effect in the order in which the JSON lists them, and not in that of the
    // table.
    for (const auto& [fault, value] : wanted) fault->apply({run, node, value});
    return 0;
}
