// Sockets over IPv4, with addresses and ports as plain numbers (host order).
//
// Every call on a negative descriptor answers the descriptor minus 3000.
// Otherwise results are those of the system call: a count or 0, and -1 with
// the reason in tal_net_get_errno. Sockets close themselves in programs that
// this process starts, and writing to a closed one raises no signal.
#pragma once

#include <sys/select.h>

#include <cstdint>
#include <span>
#include <string>

#include "runtime/bytes.h"

int tal_net_socket_create(bool udp);
int tal_net_close(int fd);
// With an address, also stays on the interface that has it.
int tal_net_bind(int fd, uint32_t ip, uint16_t port);
int uni_net_bind_str(int fd, const char* ip, uint16_t port);  // null: any address; -2: none
int tal_net_connect(int fd, uint32_t ip, uint16_t port);
int tal_net_listen(int fd, int backlog);
int tal_net_accept(int fd, uint32_t& ip, uint16_t& port);

int tal_net_send(int fd, std::span<const uint8_t> data);
int tal_net_recv(int fd, std::span<uint8_t> buffer);
int tal_net_send_to(int fd, std::span<const uint8_t> data, uint32_t ip, uint16_t port);
int tal_net_recvfrom(int fd, std::span<uint8_t> buffer, uint32_t& ip, uint16_t& port);
// Receives exactly `wanted` bytes and returns their number. -1: the buffer is
// too small; -2: the peer closed, an error, or nothing came for `stall_ms`.
int tal_net_recv_nd_size(int fd, std::span<uint8_t> buffer, size_t wanted, int stall_ms = 30'000);

int tal_net_set_block(int fd, bool block);
bool tal_net_would_block(int fd);                    // right after a failed call
int tal_net_set_timeout(int fd, int ms, bool send);  // real time: the system counts it
int tal_net_set_bufsize(int fd, int size_bytes, bool send);
int tal_net_set_reuse(int fd);
int tal_net_set_broadcast(int fd);
int tal_net_disable_nagle(int fd);
int tal_net_set_keepalive(int fd, bool on, int idle_s, int interval_s, int count);

int tal_net_fd_set(int fd, fd_set& set);  // -2 outside 0 to 1023: use tal_net_poll_readable
bool tal_net_fd_isset(int fd, const fd_set& set);
void tal_net_fd_zero(fd_set& set);
// `count`: highest descriptor + 1; returned at once when it isn't above 0.
// Sets may be null. timeout_ms 0 waits for ever.
int tal_net_select(int count, fd_set* read, fd_set* write, fd_set* error, int timeout_ms);
// 1 when there is something to read or the peer closed, 0 after the time, -1
// when the socket has failed. timeout_ms -1 waits for ever.
int tal_net_poll_readable(int fd, int timeout_ms);

int tal_net_gethostbyname(const std::string& host, uint32_t& ip);
uint32_t tal_net_str2addr(const char* text);  // 0xFFFFFFFF for no address
std::string tal_net_addr2str(uint32_t ip);

// The calling thread's last error as a code of this module, such as -4 (try
// again) or -24 (timed out); -100 - errno for one that has none.
int tal_net_get_errno();
