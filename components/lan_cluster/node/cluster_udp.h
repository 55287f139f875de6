// The cluster's datagrams under the default LAN key, which any stranger has too:
//
//   6681  the master's confirms
//   6667  the broadcasts for phones, and the nodes' keep-alives
//   7000  the search, and the answers to it
//
// "lan_nsvr" reads them and posts them to the cluster (cluster_runner.h). Call from
// any thread; no send waits.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

constexpr uint16_t LAN_CONFIRM_PORT = 6681;
constexpr uint16_t LAN_SEARCH_PORT = 7000;

// Gets each datagram on 6667 and each answer on 7000 as it came, of any home, on
// "lan_nsvr". There is one; at any time.
using LAN_BCAST_CB = std::function<void(uint32_t ip, std::string_view datagram)>;
void lan_node_search_reg_bcast_cb(LAN_BCAST_CB tell);

// --- for the other files of this folder

int lan_cluster_udp_init();   // opens nothing yet
void lan_cluster_udp_open();  // the ports that are closed

// -2 while the network is down; 0 without sending while the LAN is disabled.
int lan_cluster_master_confirm_send(const std::string& text, uint32_t ip);
int lan_cluster_ka_send(const std::string& text, uint32_t ip);
int lan_cluster_udp_search_send();
void lan_cluster_udp_search_close();
