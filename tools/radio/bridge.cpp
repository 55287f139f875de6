// A bridge to switches of another radio. Button N adds the child with that address, and
// switches it by hand once the gateway has bound it.
#include "tools/radio/air.h"
#include "tools/radio/role.h"

namespace {

using enum RADIO_ZCL_E;

constexpr uint8_t WHO_IS = 0x30, ADDED = 0x31, BOUND = 0x32, REMOVE = 0x33, DELETED = 0x34,
                  SET = 0x35, DATA = 0x36, QUERY = 0x39;
constexpr uint8_t CHILD_TYPE = 1, DP_SWITCH = 1, BOOL = 1;
constexpr size_t HEAD_BYTES = 5;  // number, type, address
constexpr std::string_view CHILD_PRODUCT = "homechild0000001";

// The sequence number is raised before it is written, so each frame built takes a new one. The
// head is five bytes: number, type and address, both numbers most significant first.
ByteWriter frame_of(RADIO_NODE_S& node, uint16_t address) {
    return ByteWriter().be16(++node.dp_sequence).u8(CHILD_TYPE).be16(address);
}

void announce(RADIO_NODE_S& node, RADIO_CHILD_S& child, ByteReader&) {
    role_send(node, ADDED, frame_of(node, child.address).text(CHILD_PRODUCT).view());
}

void tell(RADIO_NODE_S& node, RADIO_CHILD_S& child, ByteReader&) {
    role_send(node, DATA,
              frame_of(node, child.address).u8(DP_SWITCH).u8(BOOL).be16(1).u8(child.on).view());
}

void on_bound(RADIO_NODE_S& node, RADIO_CHILD_S& child, ByteReader& in) {
    child.bound = in.u8() != 0;
    if (child.bound) tell(node, child, in);
}

// After the address come DP, type, a two-byte length and the value, which are the five bytes
// beyond the head. Another DP is left alone, yet the call is still answered with ok.
void on_set(RADIO_NODE_S& node, RADIO_CHILD_S& child, ByteReader& in) {
    if (in.u8() != DP_SWITCH) return;
    in.skip(3);
    child.on = in.u8() != 0;
    tell(node, child, in);
}

// The address is taken by value. on_remove passes that of an element in this very list, and a
// reference to it could change while the erasure moves elements.
void forget(RADIO_NODE_S& node, uint16_t address) {
    std::erase_if(node.children,
                  [&](const RADIO_CHILD_S& each) { return each.address == address; });
}

void on_remove(RADIO_NODE_S& node, RADIO_CHILD_S& child, ByteReader&) {
    forget(node, child.address);
}

RADIO_CHILD_S* find(RADIO_NODE_S& node, uint16_t address) {
    const auto child = std::ranges::find(node.children, address, &RADIO_CHILD_S::address);
    return child == node.children.end() ? nullptr : &*child;
}

// Wraps a child's handler as a cluster command: it skips number and type, finds the child and
// leaves the reader behind the address. After RUN the pointer is only tested for null, as
// on_remove may have erased the child.
template <void (*RUN)(RADIO_NODE_S& node, RADIO_CHILD_S& child, ByteReader& in)>
RADIO_ZCL_E of_child(RADIO_CALL_S& call) {
    call.in.skip(3);
    RADIO_CHILD_S* child = find(call.node, call.in.be16());
    if (child) RUN(call.node, *child, call.in);
    return child ? ok : not_found;
}

// The xor switches the child only when it is bound. Until then a further press announces the same
// child again and adds no second one.
int press(RADIO_NODE_S& node, uint8_t button) {
    RADIO_CHILD_S* child = find(node, button);
    if (!child) child = &node.children.emplace_back(button);
    child->on ^= child->bound;
    ByteReader nothing("");
    (child->bound ? tell : announce)(node, *child, nothing);
    return 0;
}

constexpr RADIO_CLUSTER_COMMAND_S COMMANDS[] = {
    {RADIO_DP_CLUSTER, WHO_IS, HEAD_BYTES, of_child<announce>},
    {RADIO_DP_CLUSTER, BOUND, HEAD_BYTES + 1, of_child<on_bound>},
    {RADIO_DP_CLUSTER, REMOVE, HEAD_BYTES, of_child<on_remove>},
    {RADIO_DP_CLUSTER, SET, HEAD_BYTES + 5, of_child<on_set>},
    {RADIO_DP_CLUSTER, QUERY, HEAD_BYTES, of_child<tell>},
};

}  // namespace

constinit const RADIO_ROLE_S RADIO_BRIDGE = {"bridge", COMMANDS, nullptr, press};

// The gateway is told even if no child had the address. on_remove forgets without sending this,
// since there the gateway itself asked.
void bridge_lose_child(RADIO_NODE_S& node, uint16_t address) {
    forget(node, address);
    role_send(node, DELETED, frame_of(node, address).u8(0).view());
}
