// Texts between the master and its nodes, by the name of a service. Each arrives
// once and in order, or is given up after five tries within 11 s.
//
//     lan_simple_mq_add_send_service({.name = "LAN_RING", .target = LAN_MQ_MASTER}, ring);
//     lan_simple_mq_add_recv_service({"LAN_RING", LAN_MQ_MASTER, on_ring});
//     lan_simple_mq_send(ring, "", R"({"door":"front"})");
//
// Services are added once the cluster has started (-2 before), and stay. Call from
// any thread: nothing waits for another or calls back. Receivers run one at a time
// on "lan_rpc" and may wait a little; a sender's callbacks run on "lan_msg_send"
// and must not. No lock is held over either.
#pragma once

#include <any>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "lan_cluster/messages/transfer_queues.h"

// Where a service's messages are received.
enum LAN_MQ_END_E : uint8_t {
    LAN_MQ_MASTER = 1,  // from its nodes
    LAN_MQ_NODE = 2,    // from its master
};

struct LAN_SIMPLE_MQ_SEND_DESC_S {
    std::string name;
    LAN_MQ_END_E target = LAN_MQ_MASTER;
    // All optional; see transfer_queues.h.
    LAN_MSG_MERGE_CB merge = {};
    LAN_MSG_DONE_CB done = {};
    LAN_MSG_OTHER_WAY_CB other_way = {};
};

struct LAN_SIMPLE_MQ_RECV_DESC_S {
    std::string name;
    LAN_MQ_END_E role = LAN_MQ_MASTER;
    // Its result is logged and sent back, but any reply counts as delivery. What doesn't
    // reach it, as this gateway has another role now, gets none.
    std::function<int(const std::string& sender_id, const std::string& text)> callback;
};

// A send service.
struct LAN_SIMPLE_MQ_SVC_S {
    const LAN_MSG_TYPE_S* type = nullptr;
    LAN_MQ_END_E target = LAN_MQ_MASTER;
};

int lan_simple_mq_init();
int lan_simple_mq_add_send_service(LAN_SIMPLE_MQ_SEND_DESC_S desc, LAN_SIMPLE_MQ_SVC_S& out);
int lan_simple_mq_add_recv_service(LAN_SIMPLE_MQ_RECV_DESC_S desc);  // -1: the name is taken

// Queues the text; `arg` comes back in the done callback. `peer_id` counts only for
// LAN_MQ_NODE. -1: no such peer, as the master is none of its own, and no other way.
// -2: no text, or one that with its escapes doesn't fit a datagram, which has room for
// some 3900 bytes.
int lan_simple_mq_send(const LAN_SIMPLE_MQ_SVC_S& service, std::string_view peer_id,
                       std::string text, std::any arg = {});
