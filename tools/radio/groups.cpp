/*
 * Answers group and scene commands for one simulated device. groups_commands() hands out a table
 * of handlers; a handler reads its request from call.in, works on the node's lists of groups and
 * scenes, and sends its outcome through respond(). Scenes hang on groups: a scene is stored only
 * for group 0 or a group its endpoint is in, and goes when the group is removed. Storing a scene
 * turns the present state into field sets, and recalling it applies those sets again, so
 * present_fields() and apply_fields() must agree on the layout.
 */
#include "tools/radio/groups.h"

#include <algorithm>

#include "tools/radio/clusters.h"
#include "tools/radio/dp_cluster.h"

namespace {

using enum RADIO_ZCL_E;

constexpr uint16_t GROUPS = 0x0004, SCENES = 0x0005, GROUP_MAX = 0xFFF7;
constexpr size_t TABLE_SIZE = 32;  // groups of a device, and scenes

// A response has the id of its request, and only a unicast gets one.
RADIO_ZCL_E respond(RADIO_CALL_S& call, const ByteWriter& payload) {
    if (call.frame.to == RADIO_TO_E::one) call.answer(call.frame.command(), payload.view());
    // The outcome of the work is already in the payload, so the handler itself reports ok even for
    // a refusal.
    return ok;
}

// Takes two bytes off the request, so call it once and before anything behind the group is read.
RADIO_MEMBER_S read_member(RADIO_CALL_S& call) {
    return {call.endpoint, call.in.le16()};
}

// Membership counts per endpoint: the same group on another endpoint is another entry.
bool is_member(const RADIO_CALL_S& call, const RADIO_MEMBER_S& member) {
    return std::ranges::count(call.node.groups, member);
}

ByteWriter outcome(RADIO_ZCL_E status, const RADIO_MEMBER_S& member) {
    return ByteWriter().u8(uint8_t(status)).le16(member.group);
}

// The order of the tests shows in the answer: a group that is already there gives duplicate even
// when the table is full.
RADIO_ZCL_E add_group(RADIO_CALL_S& call, const RADIO_MEMBER_S& member) {
    if (member.group == 0 || member.group > GROUP_MAX) return invalid_value;
    if (is_member(call, member)) return duplicate;
    if (call.node.full || call.node.groups.size() >= TABLE_SIZE) return no_room;
    call.node.groups.push_back(member);
    return ok;
}

void remove_scenes(RADIO_NODE_S& node, const RADIO_MEMBER_S& member) {
    std::erase_if(node.scenes, [&](const RADIO_SCENE_S& scene) { return scene.of == member; });
}

// The member comes by value: a reference into node.groups would show another entry after the
// erase, and the wrong scenes would go.
bool remove_group(RADIO_NODE_S& node, RADIO_MEMBER_S member) {
    if (!std::erase(node.groups, member)) return false;
    remove_scenes(node, member);
    return true;
}

RADIO_ZCL_E on_add_group(RADIO_CALL_S& call) {
    const RADIO_MEMBER_S member = read_member(call);
    return respond(call, outcome(add_group(call, member), member));
}

// The last 0 is the length of an empty group name.
RADIO_ZCL_E on_view_group(RADIO_CALL_S& call) {
    const RADIO_MEMBER_S member = read_member(call);
    return respond(call, outcome(is_member(call, member) ? ok : not_found, member).u8(0));
}

// A count of 0 asks for all groups of the endpoint. Otherwise only the asked ones that it is in
// are listed.
RADIO_ZCL_E on_list_groups(RADIO_CALL_S& call) {
    std::vector<uint16_t> asked(call.in.u8());
    for (uint16_t& group : asked) group = call.in.le16();
    // Tested after the loop: a count of 3 with two groups behind it ends here.
    if (!call.in.ok()) return malformed;
    ByteWriter list;
    for (const auto& [endpoint, group] : call.node.groups)
        if (endpoint == call.endpoint && (asked.empty() || std::ranges::count(asked, group)))
            list.le16(group);
    // The table is shared by all endpoints: with 30 groups on the whole device the answer is 2,
    // whoever asks.
    const auto room = uint8_t(TABLE_SIZE - call.node.groups.size());
    // Each group takes two bytes in the list, so half its size is their number.
    return respond(call, ByteWriter().u8(room).u8(uint8_t(list.size() / 2)).bytes(list.view()));
}

RADIO_ZCL_E on_remove_group(RADIO_CALL_S& call) {
    const RADIO_MEMBER_S member = read_member(call);
    return respond(call, outcome(remove_group(call.node, member) ? ok : not_found, member));
}

RADIO_ZCL_E on_remove_groups(RADIO_CALL_S& call) {
    // Walks over a copy, since remove_group() erases from the list itself. Scenes of group 0 stay,
    // as it is never a member.
    for (const RADIO_MEMBER_S& member : std::vector(call.node.groups))
        if (member.endpoint == call.endpoint) remove_group(call.node, member);
    return ok;
}

RADIO_ZCL_E on_add_group_if_identifying(RADIO_CALL_S& call) {
    // An identify time of 0 means that the endpoint isn't identifying; the command is then passed
    // over. No response is sent in either case.
    if (!device_number(call.node, radio_on_endpoint(RADIO_IDENTIFY_TIME, call.endpoint))) return ok;
    return add_group(call, read_member(call));
}

// Group 0 holds the scenes that belong to none.
bool may_have_scenes(const RADIO_CALL_S& call, const RADIO_MEMBER_S& member) {
    return member.group == 0 || is_member(call, member);
}

// Braces evaluate from left to right, so the group is read before the scene's id.
RADIO_SCENE_S read_scene(RADIO_CALL_S& call) {
    return {read_member(call), call.in.u8()};
}

// Compares member and id but not the fields, so a new version of a scene finds the old one. The
// iterator is good until scenes are added or removed.
auto find_scene(RADIO_NODE_S& node, const RADIO_SCENE_S& wanted) {
    return std::ranges::find_if(node.scenes, [&](const RADIO_SCENE_S& scene) {
        return scene.of == wanted.of && scene.id == wanted.id;
    });
}

// An unknown group is invalid_field, a missing scene in a known group not_found. keep_scene()
// relies on the difference.
RADIO_ZCL_E look_up(RADIO_CALL_S& call, const RADIO_SCENE_S& scene) {
    if (!may_have_scenes(call, scene.of)) return invalid_field;
    return find_scene(call.node, scene) == call.node.scenes.end() ? not_found : ok;
}

// Replaces a scene that exists, even in a full table, and appends one that doesn't while there is
// room. For an unknown group nothing is stored and the status goes out as it is.
RADIO_ZCL_E keep_scene(RADIO_CALL_S& call, const RADIO_SCENE_S& scene) {
    RADIO_ZCL_E status = look_up(call, scene);
    if (status == ok) {
        *find_scene(call.node, scene) = scene;
    } else if (status == not_found) {
        status = !call.node.full && call.node.scenes.size() < TABLE_SIZE ? ok : no_room;
        if (status == ok) call.node.scenes.push_back(scene);
    }
    return respond(call, outcome(status, scene.of).u8(scene.id));
}

// Writes a set for each attribute that the endpoint has, and skips the others. A level of 128
// becomes the two bytes of its cluster, then 01 80.
RADIO_BYTES present_fields(RADIO_NODE_S& node, uint8_t endpoint) {
    const auto number = [&](RADIO_ATTR_S at) {
        return device_number(node, radio_on_endpoint(at, endpoint));
    };
    ByteWriter fields;
    const auto add = [&](RADIO_ATTR_S at, const ByteWriter& values) {
        if (device_slot(node, radio_on_endpoint(at, endpoint)))
            fields.le16(at.cluster).u8(uint8_t(values.size())).bytes(values.view());
    };
    add(RADIO_ON, ByteWriter().le(number(RADIO_ON), 1));
    add(RADIO_LEVEL, ByteWriter().le(number(RADIO_LEVEL), 1));
    add(RADIO_POSITION, ByteWriter().le(number(RADIO_POSITION), 1));
    ByteWriter colour;  // x, y, hue in 16 bits, saturation, the colour loop, temperature
    // The hue of 16 bits has its low byte first. The 5 filled bytes are x, y and that low byte, so
    // the hue of 8 bits lands in the high one. The whole set has 13 bytes.
    colour.fill(5).le(number(RADIO_HUE), 1).le(number(RADIO_SATURATION), 1).fill(4);
    add(RADIO_HUE, colour.le(number(RADIO_MIREDS), 2));
    // Each DP gets a set of its own; apply_fields() joins them again.
    for (const RADIO_SLOT_S* dp : dp_cluster_values(node, endpoint)) {
        ByteWriter record;
        dp_cluster_put(record, dp->value);
        add(dp->value.at, record);
    }
    return fields.take();
}

void apply_colour(RADIO_NODE_S& node, uint8_t endpoint, ByteReader& in) {
    // Reads the layout that present_fields() writes: 5 bytes, hue, saturation, 4 bytes,
    // temperature.
    in.skip(5);
    const uint8_t hue = in.u8();
    const uint8_t saturation = in.u8();
    // A set that ends before the saturation leaves the colour as it was.
    if (in.ok()) cluster_store_colour(node, endpoint, hue, saturation);
    in.skip(4);
    if (const uint16_t mireds = in.le16())
        device_store(node, radio_on_endpoint(RADIO_MIREDS, endpoint), mireds);
}

// Expects an endpoint that the node has.
bool speaks_only_dps(const RADIO_NODE_S& node, uint8_t endpoint) {
    const auto own = std::ranges::find(node.endpoints, endpoint, &RADIO_ENDPOINT_S::number);
    return std::ranges::count(own->servers, RADIO_DP_CLUSTER) &&
           !std::ranges::count(own->servers, RADIO_ON.cluster);
}

void apply_fields(RADIO_NODE_S& node, uint8_t endpoint, std::span<const uint8_t> fields) {
    // Such a device may have been given bare records. Only fields that begin with the id of the DP
    // cluster are read as sets.
    if (speaks_only_dps(node, endpoint) && ByteReader(fields).le16() != RADIO_DP_CLUSTER)
        return dp_cluster_tell(node, dp_cluster_store(node, endpoint, fields));

    // DP records are gathered over all sets and stored in one go at the end.
    ByteWriter records;
    for (ByteReader in(fields); in.left();) {
        const uint16_t cluster = in.le16();
        // The values get a reader of their own, so a set of an unknown cluster, or one with more
        // values than are used, is skipped whole.
        ByteReader values(in.bytes(in.u8()));
        if (cluster == RADIO_DP_CLUSTER)
            records.bytes(values.rest());
        else if (cluster == RADIO_HUE.cluster)
            apply_colour(node, endpoint, values);
        if (values.left() && cluster == RADIO_ON.cluster)
            device_store(node, radio_on_endpoint(RADIO_ON, endpoint), values.u8());
        for (const RADIO_ATTR_S& at : {RADIO_LEVEL, RADIO_POSITION})
            if (values.left() && cluster == at.cluster)
                cluster_move(node, radio_on_endpoint(at, endpoint), values.u8());
    }
    dp_cluster_tell(node, dp_cluster_store(node, endpoint, records.view()));
}

RADIO_ZCL_E on_add_scene(RADIO_CALL_S& call) {
    RADIO_SCENE_S scene = read_scene(call);
    call.in.skip(2);             // the transition time
    call.in.skip(call.in.u8());  // the name
    const auto fields = call.in.rest();
    if (!call.in.ok()) return malformed;
    scene.fields.assign(fields.begin(), fields.end());
    return keep_scene(call, scene);
}

RADIO_ZCL_E on_view_scene(RADIO_CALL_S& call) {
    const RADIO_SCENE_S scene = read_scene(call);
    const RADIO_ZCL_E status = look_up(call, scene);
    ByteWriter out = outcome(status, scene.of).u8(scene.id);
    // Add Scene keeps neither transition time nor name, so both go out as 0 and empty.
    if (status == ok) out.le16(0).u8(0).bytes(find_scene(call.node, scene)->fields);
    return respond(call, out);
}

RADIO_ZCL_E on_remove_scene(RADIO_CALL_S& call) {
    const RADIO_SCENE_S scene = read_scene(call);
    const RADIO_ZCL_E status = look_up(call, scene);
    // Status ok means that the scene was found, so erase() never gets the end of the list.
    if (status == ok) call.node.scenes.erase(find_scene(call.node, scene));
    return respond(call, outcome(status, scene.of).u8(scene.id));
}

RADIO_ZCL_E on_remove_scenes(RADIO_CALL_S& call) {
    const RADIO_MEMBER_S member = read_member(call);
    remove_scenes(call.node, member);
    return respond(call, outcome(may_have_scenes(call, member) ? ok : invalid_field, member));
}

RADIO_ZCL_E on_store_scene(RADIO_CALL_S& call) {
    RADIO_SCENE_S scene = read_scene(call);
    scene.fields = present_fields(call.node, call.endpoint);
    return keep_scene(call, scene);
}

RADIO_ZCL_E on_recall_scene(RADIO_CALL_S& call) {
    const RADIO_SCENE_S scene = read_scene(call);
    const RADIO_ZCL_E status = look_up(call, scene);
    // The fields are a view into node.scenes: nothing called from apply_fields() may add or remove
    // scenes.
    if (status == ok) apply_fields(call.node, call.endpoint, find_scene(call.node, scene)->fields);
    return status;
}

RADIO_ZCL_E on_list_scenes(RADIO_CALL_S& call) {
    const RADIO_MEMBER_S member = read_member(call);
    const bool known = may_have_scenes(call, member);
    ByteWriter out, list;
    out.u8(uint8_t(known ? ok : invalid_field)).u8(uint8_t(TABLE_SIZE - call.node.scenes.size()));
    out.le16(member.group);
    for (const RADIO_SCENE_S& scene : call.node.scenes)
        if (scene.of == member) list.u8(scene.id);
    // For an unknown group the response ends behind the group, without count or list.
    if (known) out.u8(uint8_t(list.size())).bytes(list.view());
    return respond(call, out);
}

// The third number is the fewest bytes that the handler reads: for Add Scene 2 for the group, 1
// for the scene, 2 for the time and 1 for the length of the name, 6 in all.
constexpr RADIO_CLUSTER_COMMAND_S COMMANDS[] = {
    {GROUPS, 0x00, 2, on_add_group},     {GROUPS, 0x01, 2, on_view_group},
    {GROUPS, 0x02, 1, on_list_groups},   {GROUPS, 0x03, 2, on_remove_group},
    {GROUPS, 0x04, 0, on_remove_groups}, {GROUPS, 0x05, 2, on_add_group_if_identifying},
    {SCENES, 0x00, 6, on_add_scene},     {SCENES, 0x01, 3, on_view_scene},
    {SCENES, 0x02, 3, on_remove_scene},  {SCENES, 0x03, 2, on_remove_scenes},
    {SCENES, 0x04, 3, on_store_scene},   {SCENES, 0x05, 3, on_recall_scene},
    {SCENES, 0x06, 2, on_list_scenes},
};

}  // namespace

std::span<const RADIO_CLUSTER_COMMAND_S> groups_commands() {
    return COMMANDS;
}
