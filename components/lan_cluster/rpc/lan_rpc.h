// Calls between the master and its nodes: JSON-RPC on UDP 6608, encrypted and
// signed under the key of that node. A node talks only with its master, and the
// master only with those that have a key (node_table.h); all else is dropped unread.
//
// The thread "lan_rpc" receives, and runs the methods one at a time with no lock
// held. Call from any thread; nothing waits.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "lan_cluster/rpc/json_rpc.h"
#include "lan_cluster/rpc/rpc_base.h"

constexpr uint16_t LAN_RPC_PORT = 6608;
constexpr size_t LAN_RPC_DATAGRAM_MAX = 4096;
constexpr size_t LAN_RPC_TEXT_MAX = LAN_RPC_DATAGRAM_MAX - RPC_FRAME_OVERHEAD - 1;  // is padded

int lan_rpc_init();   // opens nothing yet
void lan_rpc_open();  // on "lan_dev": unless it is open, and on the link's address

// Gives the reply; an empty object sends none. -1: the name is taken.
using RPC_METHOD_CB = std::function<JSON_RPC_S(const JSON_RPC_S& request, const RPC_PEER_S& from)>;
int rori_rpc_method_register(const std::string& name, RPC_METHOD_CB method);
uint32_t lan_rpc_get_last_ip();  // for a method: the sender of the request in hand

// `request` is a printed object. A node calls its master, whatever the id. -1: that
// peer has no key, or the datagram can't be sent. Else `tell` is called once: on
// "lan_rpc" with the response, or with null after an error response; or with null
// within lan_rpc_call_timeouts.
using RPC_RESPONSE_CB = std::function<void(const JSON_RPC_S* response)>;
int lan_rpc_call_async(std::string_view id, const std::string& request, int64_t timeout_ms,
                       RPC_RESPONSE_CB tell);
// Whoever makes calls runs this too, by the time that it gave last.
int64_t lan_rpc_call_timeouts();
