/*
 * Puts thin wrappers around the Linux socket calls, so that callers pass an address as a
 * host-order number instead of a sockaddr_in. address() and generic() build what the kernel takes,
 * and the calls that report a peer convert it back. The module keeps no state of its own: the
 * reason for a failed system call stays in the thread's errno, so tal_net_would_block and
 * tal_net_get_errno must be asked before another call overwrites it.
 */
#include "runtime/tal_net.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>

#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

// Added to the bad descriptor itself: -1 from a failed create gives -3001 in the next call, which
// can't be mistaken for that call's own -1.
constexpr int BAD_FD_BASE = -3000;

struct ERRNO_S {
    int err;
    int code;
};
// The codes here must stay above -100, because tal_net_get_errno answers -100 - errno for what
// isn't listed: errno 1 becomes -101.
constexpr ERRNO_S ERRNOS[] = {
    {EINTR, -2},         {EBADF, -3},          {EAGAIN, -4},        {EFAULT, -5},
    {EBUSY, -6},         {EINVAL, -7},         {ENFILE, -8},        {EMFILE, -9},
    {ENOSPC, -10},       {EPIPE, -11},         {ENOTSOCK, -13},     {ENOPROTOOPT, -14},
    {EADDRINUSE, -15},   {EADDRNOTAVAIL, -16}, {ENETDOWN, -17},     {ENETUNREACH, -18},
    {ENETRESET, -19},    {ECONNRESET, -20},    {ENOBUFS, -21},      {EISCONN, -22},
    {ENOTCONN, -23},     {ETIMEDOUT, -24},     {ECONNREFUSED, -25}, {EHOSTDOWN, -26},
    {EHOSTUNREACH, -27}, {ENOMEM, -28},        {EMSGSIZE, -29},
};

sockaddr_in address(uint32_t ip, uint16_t port) {
    sockaddr_in addr{};
    addr.sin_family = AF_INET;
    addr.sin_addr.s_addr = htonl(ip);
    addr.sin_port = htons(port);
    return addr;
}

sockaddr* generic(sockaddr_in& addr) {
    return reinterpret_cast<sockaddr*>(&addr);
}

// The kernel checks the size against the option, so T must be the exact type it expects: int for
// the switches and sizes, timeval for the timeouts.
template <typename T>
int set_option(int fd, int level, int name, const T& value) {
    if (fd < 0) return fd + BAD_FD_BASE;
    return ::setsockopt(fd, level, name, &value, sizeof value);
}

// The interface that has the address, "lo" left out; empty when none has.
std::string interface_of(uint32_t ip) {
    ifaddrs* list = nullptr;
    if (::getifaddrs(&list) != 0) return {};
    const std::unique_ptr<ifaddrs, decltype(&::freeifaddrs)> owner(list, &::freeifaddrs);
    for (const ifaddrs* at = list; at; at = at->ifa_next) {
        // An interface without an address has a null ifa_addr, and one interface can appear
        // several times, once per address family.
        if (!at->ifa_addr || at->ifa_addr->sa_family != AF_INET) continue;
        sockaddr_in addr;
        std::memcpy(&addr, at->ifa_addr, sizeof addr);
        if (ntohl(addr.sin_addr.s_addr) == ip && std::strcmp(at->ifa_name, "lo") != 0)
            return at->ifa_name;
    }
    return {};
}

}  // namespace

int tal_net_socket_create(bool udp) {
    return ::socket(AF_INET, (udp ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC, 0);
}

int tal_net_close(int fd) {
    if (fd < 0) return fd + BAD_FD_BASE;
    ::shutdown(fd, SHUT_RDWR);  // wakes a thread that waits on it
    return ::close(fd);
}

int tal_net_bind(int fd, uint32_t ip, uint16_t port) {
    if (fd < 0) return fd + BAD_FD_BASE;
    sockaddr_in addr = address(ip, port);
    if (::bind(fd, generic(addr), sizeof addr) != 0) return -1;
    // Address 0 means every interface, so there is none to stay on. An address that only "lo" has
    // also ends with a plain bind, since interface_of finds no name for it.
    if (ip == 0) return 0;
    const std::string name = interface_of(ip);
    if (name.empty()) return 0;
    // The length counts the NUL. When this fails the result is -1 although the address is already
    // bound.
    return ::setsockopt(fd, SOL_SOCKET, SO_BINDTODEVICE, name.c_str(), socklen_t(name.size() + 1));
}

int uni_net_bind_str(int fd, const char* ip, uint16_t port) {
    // A null text leaves INADDR_ANY, which reaches tal_net_bind as 0 and so skips the interface
    // step.
    in_addr addr{htonl(INADDR_ANY)};
    if (ip && !::inet_aton(ip, &addr)) return OPRT_INVALID_PARM;
    return tal_net_bind(fd, ntohl(addr.s_addr), port);
}

int tal_net_connect(int fd, uint32_t ip, uint16_t port) {
    if (fd < 0) return fd + BAD_FD_BASE;
    sockaddr_in addr = address(ip, port);
    return ::connect(fd, generic(addr), sizeof addr);
}

int tal_net_listen(int fd, int backlog) {
    if (fd < 0) return fd + BAD_FD_BASE;
    return ::listen(fd, backlog);
}

int tal_net_accept(int fd, uint32_t& ip, uint16_t& port) {
    if (fd < 0) return fd + BAD_FD_BASE;
    sockaddr_in addr{};
    socklen_t size = sizeof addr;
    // The close-on-exec flag is set in the same step, so a program started by another thread can't
    // inherit the new socket in between. The outputs are written only on success.
    const int peer = ::accept4(fd, generic(addr), &size, SOCK_CLOEXEC);
    if (peer < 0) return -1;
    ip = ntohl(addr.sin_addr.s_addr);
    port = ntohs(addr.sin_port);
    return peer;
}

int tal_net_send(int fd, std::span<const uint8_t> data) {
    if (fd < 0) return fd + BAD_FD_BASE;
    // May take fewer bytes than given; the caller sends the rest.
    return int(::send(fd, data.data(), data.size(), MSG_NOSIGNAL));
}

int tal_net_recv(int fd, std::span<uint8_t> buffer) {
    if (fd < 0) return fd + BAD_FD_BASE;
    return int(::recv(fd, buffer.data(), buffer.size(), 0));
}

int tal_net_send_to(int fd, std::span<const uint8_t> data, uint32_t ip, uint16_t port) {
    if (fd < 0) return fd + BAD_FD_BASE;
    sockaddr_in addr = address(ip, port);
    return int(::sendto(fd, data.data(), data.size(), MSG_NOSIGNAL, generic(addr), sizeof addr));
}

int tal_net_recvfrom(int fd, std::span<uint8_t> buffer, uint32_t& ip, uint16_t& port) {
    if (fd < 0) return fd + BAD_FD_BASE;
    sockaddr_in addr{};
    socklen_t size = sizeof addr;
    const ssize_t got = ::recvfrom(fd, buffer.data(), buffer.size(), 0, generic(addr), &size);
    // An empty datagram also gives 0, and then the sender isn't reported.
    if (got <= 0) return int(got);
    ip = ntohl(addr.sin_addr.s_addr);
    port = ntohs(addr.sin_port);
    return int(got);
}

// Waits with poll, then takes what is there, until `wanted` has counted down to 0. The stall time
// starts anew after each piece, so it limits the silence and not the whole transfer. After -2 the
// bytes already read are in the buffer, but their number isn't returned.
int tal_net_recv_nd_size(int fd, std::span<uint8_t> buffer, size_t wanted, int stall_ms) {
    if (fd < 0) return fd + BAD_FD_BASE;
    if (buffer.size() < wanted) return -1;
    const size_t total = wanted;
    while (wanted > 0) {
        // A signal starts the wait again; a peer that sends nothing cannot.
        pollfd waiting{fd, POLLIN, 0};
        const int ready = plat_poll({&waiting, 1}, plat_peer_ms(stall_ms));
        if (ready < 0 && errno == EINTR) continue;
        if (ready <= 0) return -2;
        // total - wanted is the write position: of 100 bytes, once 60 have come, wanted is 40 and
        // the next piece goes to offset 60. MSG_DONTWAIT keeps recv from blocking beyond the stall
        // time if the data that poll announced is gone.
        const ssize_t got = ::recv(fd, &buffer[total - wanted], wanted, MSG_DONTWAIT);
        if (got < 0 && (errno == EAGAIN || errno == EINTR)) continue;
        if (got <= 0) return -2;
        wanted -= size_t(got);
    }
    return int(total);
}

int tal_net_set_block(int fd, bool block) {
    if (fd < 0) return fd + BAD_FD_BASE;
    const int flags = ::fcntl(fd, F_GETFL);
    if (flags < 0) return -1;
    // Changes one bit and writes the other status flags back as they were.
    return ::fcntl(fd, F_SETFL, block ? flags & ~O_NONBLOCK : flags | O_NONBLOCK);
}

bool tal_net_would_block(int fd) {
    const bool again = errno == EAGAIN;  // fcntl may change errno
    // A blocking socket whose SO_RCVTIMEO or SO_SNDTIMEO ran out fails with EAGAIN too, so only
    // the flag tells "would block" from "timed out".
    return again && fd >= 0 && (::fcntl(fd, F_GETFL) & O_NONBLOCK);
}

int tal_net_set_timeout(int fd, int ms, bool send) {
    // 1500 ms becomes 1 s and 500000 us. For the system 0 means no timeout.
    const timeval time{ms / 1000, ms % 1000 * 1000};
    return set_option(fd, SOL_SOCKET, send ? SO_SNDTIMEO : SO_RCVTIMEO, time);
}

int tal_net_set_bufsize(int fd, int size_bytes, bool send) {
    return set_option(fd, SOL_SOCKET, send ? SO_SNDBUF : SO_RCVBUF, size_bytes);
}

int tal_net_set_reuse(int fd) {
    return set_option(fd, SOL_SOCKET, SO_REUSEADDR, 1);
}

int tal_net_set_broadcast(int fd) {
    return set_option(fd, SOL_SOCKET, SO_BROADCAST, 1);
}

int tal_net_disable_nagle(int fd) {
    return set_option(fd, IPPROTO_TCP, TCP_NODELAY, 1);
}

int tal_net_set_keepalive(int fd, bool on, int idle_s, int interval_s, int count) {
    if (const int ret = set_option(fd, SOL_SOCKET, SO_KEEPALIVE, int{on})) return ret;
    if (!on) return 0;
    // The single | makes sure that all three are tried even if one fails. With 60, 10 and 3 a dead
    // peer is noticed after about 60 + 3 * 10 = 90 seconds.
    const int failed = set_option(fd, IPPROTO_TCP, TCP_KEEPIDLE, idle_s) |
                       set_option(fd, IPPROTO_TCP, TCP_KEEPINTVL, interval_s) |
                       set_option(fd, IPPROTO_TCP, TCP_KEEPCNT, count);
    return failed ? -1 : 0;
}

int tal_net_fd_set(int fd, fd_set& set) {
    if (fd < 0) return fd + BAD_FD_BASE;
    // FD_SET doesn't check its argument and would write outside the set.
    if (fd >= FD_SETSIZE) return OPRT_INVALID_PARM;
    FD_SET(fd, &set);
    return 0;
}

bool tal_net_fd_isset(int fd, const fd_set& set) {
    return fd >= 0 && fd < FD_SETSIZE && FD_ISSET(fd, &set);
}

void tal_net_fd_zero(fd_set& set) {
    FD_ZERO(&set);
}

int tal_net_select(int count, fd_set* read, fd_set* write, fd_set* error, int timeout_ms) {
    if (count <= 0) return count;
    const int real_ms = int(plat_real_ms(timeout_ms));
    timeval time{real_ms / 1000, real_ms % 1000 * 1000};
    // The kernel would read and write behind the sets.
    count = std::min(count, FD_SETSIZE);
    // Tests the caller's time and not real_ms, so that only a requested 0 waits for ever. select
    // overwrites the sets with its result; fill them again before the next call.
    return ::select(count, read, write, error, timeout_ms == 0 ? nullptr : &time);
}

int tal_net_poll_readable(int fd, int timeout_ms) {
    if (fd < 0) return fd + BAD_FD_BASE;
    pollfd waiting{fd, POLLIN, 0};
    const int ready = plat_poll({&waiting, 1}, timeout_ms);
    // A hang-up alone (POLLHUP) still counts as readable, so that the caller reads on and finds
    // the end by itself.
    return ready > 0 && (waiting.revents & (POLLERR | POLLNVAL)) ? -1 : ready;
}

int tal_net_gethostbyname(const std::string& host, uint32_t& ip) {
    if (host.empty()) return OPRT_INVALID_PARM;
    addrinfo hints{};
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    // Failures come as getaddrinfo's own codes, not through errno, so tal_net_get_errno needn't
    // explain this -1. `ip` is then unchanged.
    if (const int ret = ::getaddrinfo(host.c_str(), nullptr, &hints, &found)) {
        PR_ERR("getaddrinfo error: %d", ret);
        return -1;
    }
    sockaddr_in addr;
    // Success means at least one entry, and the hints make it a sockaddr_in. The first one is
    // taken, copied out before the list is freed.
    std::memcpy(&addr, found->ai_addr, sizeof addr);
    ::freeaddrinfo(found);
    ip = ntohl(addr.sin_addr.s_addr);
    return 0;
}

uint32_t tal_net_str2addr(const char* text) {
    return text ? ntohl(::inet_addr(text)) : INADDR_NONE;
}

std::string tal_net_addr2str(uint32_t ip) {
    const in_addr addr{htonl(ip)};
    char text[INET_ADDRSTRLEN] = "";
    ::inet_ntop(AF_INET, &addr, text, sizeof text);
    return text;
}

int tal_net_get_errno() {
    // Read first, before anything here could change it.
    const int err = errno;
    for (const auto& row : ERRNOS)
        if (row.err == err) return row.code;
    return -100 - err;
}
