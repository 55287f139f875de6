/*
 * Finds a node's role by the name in its catalogue row, and by that decides how it wakes and how
 * its frames go out. A node without a role still sends plain frames, but nothing happens when it
 * wakes.
 */
#include "tools/radio/role.h"

#include "runtime/plat_clock.h"
#include "tools/radio/air.h"

namespace {

constexpr int64_t REPEAT_MS = 3000;
constexpr size_t ONE_FRAME_BYTES = 66;

}  // namespace

const RADIO_ROLE_S* role_of(const RADIO_NODE_S& node) {
    for (const RADIO_ROLE_S* role :
         {&RADIO_LOCK, &RADIO_AUTH_LOCK, &RADIO_MCU, &RADIO_BRIDGE, &RADIO_BLASTER})
        if (role->name == node.row.role) return role;
    return nullptr;
}

void role_wake(RADIO_NODE_S& node) {
    if (const RADIO_ROLE_S* role = role_of(node); role && role->wake) role->wake(node);
}

void role_send(RADIO_NODE_S& node, uint8_t command, std::span<const uint8_t> payload) {
    // A dropped answer uses up one of the count, also when it would have gone by block transfer.
    if (node.answers_to_drop > 0)
        --node.answers_to_drop;
    else if (role_of(node) == &RADIO_MCU && payload.size() > ONE_FRAME_BYTES)
        block_transfer_send(node, command, payload);
    else
        air_send(node, radio_zcl_command(node, {RADIO_DP_CLUSTER}, command, payload));
}

void role_repeat(RADIO_NODE_S& node, RADIO_TIMER& timer, const std::function<bool()>& ask) {
    // Ends a pending round first, so starting anew doesn't leave two running. The lambda keeps
    // references, so node and timer must outlive the wait.
    node.air->time.cancel(timer);
    if (!node.joined || !ask()) return;
    timer = node.air->time.after(plat_peer_ms(REPEAT_MS),
                                 [&node, &timer, ask] { role_repeat(node, timer, ask); });
}
