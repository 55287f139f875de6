// The reliable transfer: this gateway's peers, and the thread "lan_msg_send" that
// carries their queues (transfer_queues.h) over the LAN RPC. The master has a peer
// for each member, a node only its master.
//
// Call from any thread; nothing waits for that one or calls back. It makes all
// sends and callbacks, with no lock held.
#pragma once

#include <any>
#include <cstdint>
#include <functional>
#include <string>

#include "lan_cluster/messages/transfer_queues.h"

// `on_silent` hears of each peer with which nothing has passed for 65 minutes,
// about every 85.
int lan_msg_reli_trans_init(std::function<void(const std::string& peer_id)> on_silent);

// The type lives as long as the process.
const LAN_MSG_TYPE_S* lan_msg_reli_trans_add_type(LAN_MSG_TYPE_S type);
// -1: no such peer, and the type has no other way. -2: no text, or one that doesn't fit.
int lan_msg_reli_send(const LAN_MSG_TYPE_S& type, const std::string& peer_id, std::string text,
                      std::any arg);

void lan_msg_add_peer_node(const std::string& peer_id);  // one that is there stays as it is
void lan_msg_del_peer_node(const std::string& peer_id);
void lan_msg_peer_node_clear_com_stat(const std::string& peer_id);  // it has a new key

// Keeps the number of a message that has come under that key, if it is new; not new is
// only the last one once more. -1: no such peer. -6: an older one, which nobody waits for.
// Numbers begin anew with a new key alone, also for a peer that was deleted meanwhile.
int lan_msg_set_recv_seq(const std::string& peer_id, const std::string& key, int32_t seq,
                         bool& is_new);
