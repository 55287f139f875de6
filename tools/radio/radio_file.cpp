/*
 * Turns the radio's state into JSON text and back, for the whole chip or for one device. Each
 * record has a members function that hands its fields to an Object by name, and the Object either
 * writes or reads them, going down into lists and nested records by their type. Attributes are
 * kept only as changes from the factory state, so a device is read in steps: its row and number
 * first, from which device_add makes the node, then the node's own fields, then the changes laid
 * over its slots.
 */
#include "tools/radio/radio_file.h"

#include <algorithm>

#include "runtime/json_ptr.h"
#include "runtime/types.h"
#include "runtime/uni_codec.h"

namespace {

// An attribute that is no longer as it came from the factory.
struct CHANGE_S {
    RADIO_VALUE_S value;
    std::vector<RADIO_REPORTING_S> reporting{};  // one or none
};

// A JSON object that is written or read. Each record names its members once, in
// a function `members`, which so serves both ways.
class Object final {
public:
    // Doesn't own json: whoever made or parsed the tree frees it, and a copy of an Object works on
    // the same JSON.
    Object(cJSON* json, bool reading) : json_(json), reading_(reading) {}

    // Gives itself back so that calls can be chained. A name missing from the JSON leaves the
    // value as it was, so defaults must be set before reading.
    template <class T>
    Object& operator()(const char* name, T& value) {
        // The CS call keeps the pointer to the name without a copy, so names must outlive the
        // tree, as string literals do.
        if (!reading_)
            cJSON_AddItemToObjectCS(json_, name, write(value));
        else if (cJSON* item = cJSON_GetObjectItemCaseSensitive(json_, name))
            read(item, value);
        return *this;
    }

private:
    template <class T>
    static cJSON* write(T& value);
    template <class T>
    static void read(cJSON* item, T& value);

    cJSON* json_;
    bool reading_;
};

void members(Object& o, RADIO_NETWORK_S& n) {
    o("formed", n.formed)("extendedPanId", n.extended_pan_id)("panId", n.pan_id);
    o("channel", n.channel)("power", n.power)("key", n.key)("keySequence", n.key_sequence);
    o("linkKey", n.link_key)("frameCounter", n.frame_counter)("apsCounter", n.aps_counter);
}

void members(Object& o, RADIO_FIRMWARE_S& f) {
    o("version", f.version)("protocol", f.protocol)("stackType", f.stack_type);
}

void members(Object& o, RADIO_ENDPOINT_S& e) {
    o("number", e.number)("deviceId", e.device_id)("profile", e.profile);
    o("servers", e.servers)("clients", e.clients);
}

void members(Object& o, RADIO_VALUE_S& v) {
    o("endpoint", v.at.endpoint)("cluster", v.at.cluster)("id", v.at.id)("maker", v.at.maker);
    o("type", v.type)("bytes", v.bytes)("writable", v.writable)("reported", v.reported);
}

void members(Object& o, RADIO_REPORTING_S& r) {
    o("min", r.min_s)("max", r.max_s)("change", r.change);
}

void members(Object& o, CHANGE_S& c) {
    // Into the same object, not a nested one, so the names of both must differ.
    members(o, c.value);
    o("reporting", c.reporting);
}

void members(Object& o, RADIO_BINDING_S& b) {
    o("endpoint", b.endpoint)("cluster", b.cluster)("to", b.to)("group", b.group);
}

void members(Object& o, RADIO_MEMBER_S& m) {
    o("endpoint", m.endpoint)("group", m.group);
}

void members(Object& o, RADIO_SCENE_S& s) {
    members(o, s.of);
    o("id", s.id)("fields", s.fields);
}

// The time and the waiting reports aren't named, so a load doesn't bring them back.
void members(Object& o, RADIO_LOCK_S& l) {
    o("key", l.key)("dynamicKey", l.dynamic_key)("hasCloud", l.has_cloud);
    o("openings", l.openings)("keyUses", l.key_uses)("fingers", l.fingers);
}

void members(Object& o, RADIO_CHILD_S& c) {
    o("address", c.address)("bound", c.bound)("on", c.on);
}

void members(Object& o, RADIO_IR_FILE_S& f) {
    o("remote", f.remote)("json", f.json);
}

void members(Object& o, RADIO_DEVICE_S& d) {
    o("kind", d.kind)("maker", d.maker)("model", d.model)("sleepy", d.sleepy)("role", d.role);
    o("endpoints", d.endpoints)("attributes", d.attributes);
    o("linkKey", d.link_key)("installCode", d.install_code);
    o("sourceId", d.green_power.source_id)("head", d.green_power.head);
    o("payload", d.green_power.payload);
}

void members(Object& o, RADIO_NODE_S& n) {
    o("joined", n.joined)("looking", n.looking)("powered", n.powered)("version", n.version);
    o("nodeId", n.node_id)("extendedPanId", n.extended_pan_id)("key", n.key)("panId", n.pan_id);
    o("channel", n.channel)("counterSeen", n.counter_seen)("sequence", n.zcl_sequence);
    o("dpSequence", n.dp_sequence)("greenPowerCounter", n.green_power_counter);
    o("bindings", n.bindings)("groups", n.groups)("scenes", n.scenes);
    // Reading takes this path too, so the row must already be in the node; read_device sees to
    // that through device_add.
    if (!n.row.role.empty()) o("lock", n.lock)("children", n.children)("mcuVersion", n.mcu_version);
    if (!n.row.role.empty()) o("irFiles", n.blaster.files);
}

void members(Object& o, RADIO_CHIP_S& c) {
    o("eui", c.next_eui)("firmware", c.firmware)("ccaThreshold", c.cca_threshold);
    o("network", c.air.network)("proxies", c.air.proxies);
}

// Byte arrays and RADIO_BYTES, which are kept as hex text instead of a list of numbers.
template <class T>
concept Bytes = std::same_as<std::ranges::range_value_t<T>, uint8_t>;

// The order of the cases matters: bool is also integral, and strings and bytes are also ranges.
// What fits none of them is a record, and its members function is called.
template <class T>
cJSON* Object::write(T& value) {
    if constexpr (std::same_as<T, bool>) {
        return cJSON_CreateBool(value);
    } else if constexpr (std::integral<T>) {
        // Written as digits, since a cJSON number is a double and exact only up to 2^53.
        // std::to_string makes a uint8_t 11 into 11, not into a character.
        return cJSON_CreateRaw(std::to_string(value).c_str());
    } else if constexpr (std::same_as<T, std::string>) {
        return cJSON_CreateString(value.c_str());
    } else if constexpr (Bytes<T>) {
        return cJSON_CreateString(uni_hex_to_ascs(value).c_str());
    } else if constexpr (std::ranges::range<T>) {
        cJSON* list = cJSON_CreateArray();
        for (auto& element : value) cJSON_AddItemToArray(list, write(element));
        return list;
    } else {
        Object object(cJSON_CreateObject(), false);
        members(object, value);
        return object.json_;
    }
}

template <class T>
void Object::read(cJSON* item, T& value) {
    // A value of the wrong type reads as empty text, so valuestring is never used as a null
    // pointer.
    const char* text = cJSON_IsString(item) ? item->valuestring : "";
    if constexpr (std::same_as<T, bool>) {
        value = cJSON_IsTrue(item);
    } else if constexpr (std::integral<T>) {
        // Clamped first, because converting a double that is out of range is undefined. The cast
        // to T then keeps the low bits: 300 for a uint8_t becomes 44.
        value = T(int64_t(std::clamp<double>(item->valuedouble, INT32_MIN, UINT32_MAX)));
    } else if constexpr (std::same_as<T, std::string>) {
        value = text;
    } else if constexpr (std::same_as<T, RADIO_BYTES>) {
        value = uni_ascs_to_hex(text);
    } else if constexpr (Bytes<T>) {
        value = ByteReader(uni_ascs_to_hex(text)).array<sizeof(T)>();
    } else if constexpr (std::ranges::range<T>) {
        cJSON* element = nullptr;
        // Appends, so elements that the list already holds stay in front.
        cJSON_ArrayForEach(element, item) read(element, value.emplace_back());
    } else {
        Object object(item, true);
        members(object, value);
    }
}

void write_device(Object device, RADIO_NODE_S& node) {
    std::vector<CHANGE_S> changes;
    for (const auto& [at, slot] : node.slots) {
        // A slot with reporting is written even if its value is as it was at first; one with
        // neither is left out.
        if (slot.reporting)
            changes.push_back({slot.value, {*slot.reporting}});
        else if (slot.value.bytes != slot.initial)
            changes.push_back({slot.value});
    }
    device("name", node.name)("number", node.number)("row", node.row)("changes", changes);
    members(device, node);
}

void read_device(Object device, RADIO_AIR_S& air) {
    RADIO_DEVICE_S row;
    std::vector<CHANGE_S> changes;
    size_t number = 0;
    device("number", number)("row", row)("changes", changes);
    RADIO_NODE_S& node = device_add(air, row, number);
    members(device, node);
    for (const CHANGE_S& change : changes) {
        RADIO_SLOT_S& slot = node.slots[change.value.at];
        slot.value = change.value;
        slot.told = slot.value.bytes;
        for (const RADIO_REPORTING_S& reporting : change.reporting)
            device_configure(slot, reporting);
    }
    device_report(node);
}

}  // namespace

std::string radio_file_text(RADIO_CHIP_S& chip) {
    const JSON_PTR root(cJSON_CreateObject());
    Object radio(root.get(), false);
    members(radio, chip);
    cJSON* devices = cJSON_AddArrayToObject(root.get(), "devices");
    for (RADIO_NODE_S& node : chip.air.nodes) {
        cJSON* device = cJSON_CreateObject();
        cJSON_AddItemToArray(devices, device);
        write_device({device, false}, node);
    }
    return json_text(root);
}

int radio_file_load(const std::string& text, RADIO_CHIP_S& chip) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    // Text that doesn't parse gives null, which is no object either, so one test covers both; chip
    // is then untouched.
    if (!cJSON_IsObject(root.get())) return OPRT_BAD_JSON;
    Object radio(root.get(), true);
    members(radio, chip);
    cJSON* device = nullptr;
    // A missing list loads no devices; those found are added to the ones in chip.air.
    cJSON_ArrayForEach(device, cJSON_GetObjectItem(root.get(), "devices"))
        read_device({device, true}, chip.air);
    return 0;
}

std::string radio_file_device_text(RADIO_NODE_S& node) {
    const JSON_PTR device(cJSON_CreateObject());
    write_device({device.get(), false}, node);
    return json_text(device);
}

// Expects text from radio_file_device_text; the node is added to air.
void radio_file_device_load(const std::string& text, RADIO_AIR_S& air) {
    const JSON_PTR device(cJSON_Parse(text.c_str()));
    read_device({device.get(), true}, air);
}
