// The listen server: one thread, "lan_nsvr", that waits on the sockets of the
// cluster's services and calls them when there is something to read.
//
// It pauses from "lan.disable" to "lan.enable". That flag is its own and starts at
// 1: a "lan.disable" from before lan_net_svr_init does not count.
//
// Call from any thread. All callbacks run with no lock held.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// Any member may be empty.
struct LAN_LISTEN_SERV_S {
    // On "lan_nsvr", one at a time. The descriptors must not block: one may have
    // been closed, and its number used again, since the wait ended.
    std::function<std::vector<int>()> get_fds;  // before each wait; 2 count, negative ones don't
    std::function<void(int fd)> on_read;
    std::function<void(int fd)> on_error;  // failed or closed; without it `on_read` is told
    // On the thread that publishes the event, after the flag has changed.
    std::function<void()> on_disable;
    std::function<void()> on_enable;
};

int lan_net_svr_init();                                // 0 also the second time
int lan_listen_server_rsg(LAN_LISTEN_SERV_S service);  // for good; -1: there are 8
int lan_net_svr_is_enabled();                          // 1 or 0
// For a service that has opened or closed a socket on another thread.
void lan_net_svr_wake();

// UDP sockets that don't block and share their port.
int __setup_udp_server_socket(uint16_t port, int& fd);    // on any address; -1
int lan_net_svr_udp_bind_lan_ip(uint16_t port, int& fd);  // on that of the active link
int lan_net_svr_udp_link_socket(int& fd);  // any port, on the link that phones use; -5

int lan_cluster_get_my_lan_ip(std::string& ip);  // of the active link, while it is up
