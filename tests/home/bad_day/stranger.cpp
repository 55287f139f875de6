#include "tests/home/bad_day/stranger.h"

#include <arpa/inet.h>
#include <net/ethernet.h>
#include <net/if.h>
#include <netinet/ip.h>
#include <netinet/tcp.h>
#include <netinet/udp.h>
#include <netpacket/packet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <optional>

#include "tools/home/private_root.h"
#include "tools/netns/netns_socket.h"

namespace {

constexpr char BRIDGE[] = "bridge0";
constexpr size_t MAX_PACKETS = 2000, MAX_CALLS = 100, MAX_FRAME = 65536;
constexpr timeval PATIENCE = {.tv_sec = 0, .tv_usec = 100'000};
constexpr std::chrono::milliseconds PAUSE{1};
constexpr uint32_t GATEWAYS_END = 100;  // the last number of a Wi-Fi lamp's address is higher

// Only the machines of the home, and broadcasts.
bool is_for_home(uint32_t to) {
    const uint32_t last = ntohl(to) & 0xFF;
    return to != inet_addr(BRIDGE_IP) && (last < GATEWAYS_END || last == 0xFF);
}

template <class T>
std::optional<T> read_at(const std::string& frame, size_t at) {
    T header;
    if (frame.size() < at + sizeof header) return std::nullopt;
    std::memcpy(&header, frame.data() + at, sizeof header);
    return header;
}

// Bound to his address: without one, and without a router, a broadcast has no way out.
int open_udp(uint16_t port) {
    const int fd = netns_socket(LAN_NAMESPACE, true);
    const int on = 1;
    const sockaddr_in place = {AF_INET, htons(port), {inet_addr(LAN_IP)}};
    if (setsockopt(fd, SOL_SOCKET, SO_BROADCAST, &on, sizeof on) == 0 &&
        bind(fd, reinterpret_cast<const sockaddr*>(&place), sizeof place) == 0)
        return fd;
    close(fd);
    return -1;
}

}  // namespace

Stranger::Stranger() : fd_(socket(AF_PACKET, SOCK_RAW, htons(ETH_P_IP))) {
    const int index = int(if_nametoindex(BRIDGE));
    const sockaddr_ll place = {
        .sll_family = AF_PACKET, .sll_protocol = htons(ETH_P_IP), .sll_ifindex = index};
    const packet_mreq all = {.mr_ifindex = index, .mr_type = PACKET_MR_PROMISC};
    if (setsockopt(fd_, SOL_PACKET, PACKET_ADD_MEMBERSHIP, &all, sizeof all) != 0 ||
        setsockopt(fd_, SOL_SOCKET, SO_RCVTIMEO, &PATIENCE, sizeof PATIENCE) != 0 ||
        bind(fd_, reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0) {
        close(fd_);
        fd_ = -1;
        return;
    }
    ear_ = std::jthread([this](const std::stop_token& stop) { listen(stop); });
}

Stranger::~Stranger() {
    ear_ = {};
    if (fd_ >= 0) close(fd_);
}

void Stranger::listen(const std::stop_token& stop) {
    std::string frame;
    while (!stop.stop_requested()) {
        frame.resize(MAX_FRAME);
        const ssize_t size = recv(fd_, frame.data(), frame.size(), 0);
        frame.resize(size_t(std::max<ssize_t>(size, 0)));
        keep(frame);
    }
}

void Stranger::keep(const std::string& frame) {
    constexpr size_t WORD = 4;
    const auto ip = read_at<iphdr>(frame, ETH_HLEN);
    if (!ip || !is_for_home(ip->daddr)) return;
    const size_t at = ETH_HLEN + ip->ihl * WORD;
    const size_t end = std::min<size_t>(frame.size(), ETH_HLEN + ntohs(ip->tot_len));
    if (ip->protocol == IPPROTO_UDP) {
        const auto udp = read_at<udphdr>(frame, at);
        if (!udp || end < at + sizeof *udp) return;
        if (packets_.size() == MAX_PACKETS) packets_.pop_front();
        packets_.push_back({frame, frame.substr(at + sizeof *udp, end - at - sizeof *udp),
                            ip->saddr, ip->daddr, udp->dest});
        // Cables without wires leave the checksum to the end, and here it would be wrong. 0: none.
        packets_.back().frame.replace(at + offsetof(udphdr, check), sizeof udp->check,
                                      sizeof udp->check, 0);
    }
    if (ip->protocol == IPPROTO_TCP) {
        const auto tcp = read_at<tcphdr>(frame, at);
        if (!tcp || end <= at + tcp->doff * WORD) return;
        const std::string ends =
            frame.substr(ETH_HLEN + offsetof(iphdr, saddr), 2 * WORD) + frame.substr(at, WORD);
        if (!calls_.contains(ends) && calls_.size() == MAX_CALLS) return;
        const size_t begin = at + tcp->doff * WORD;
        CALL_S& call = calls_[ends];
        call.to = ip->daddr;
        call.port = tcp->dest;
        call.parts[ntohl(tcp->seq)] = frame.substr(begin, end - begin);
    }
}

void Stranger::repeat() {
    ear_ = {};  // else he would hear himself
    for (const PACKET_S& packet : packets_) {
        say(packet);
        std::this_thread::sleep_for(PAUSE);
    }
    for (const auto& [ends, said] : calls_) call(said);
}

bool Stranger::pass_for(const std::string& ip, const std::function<void()>& meanwhile) {
    constexpr uint16_t BROADCASTS = 6667, MESSAGES = 6608;
    constexpr timeval OFTEN = {.tv_sec = 0, .tv_usec = 5000};  // more than the gateway itself
    ear_ = {};
    const auto name = std::ranges::find_if(packets_, [&](const PACKET_S& packet) {
        return packet.from == inet_addr(ip.c_str()) && packet.port == htons(BROADCASTS);
    });
    const int own = open_udp(MESSAGES);
    const bool is_ready = name != packets_.end() &&
                          setsockopt(own, SOL_SOCKET, SO_RCVTIMEO, &OFTEN, sizeof OFTEN) == 0;
    if (is_ready) {
        const std::jthread mouth([&](const std::stop_token& stop) {
            std::string bytes(MAX_FRAME, 0);
            while (!stop.stop_requested()) {
                sockaddr_in other = {AF_INET, name->port, {name->to}};
                socklen_t size = sizeof other;
                auto* const address = reinterpret_cast<sockaddr*>(&other);
                (void)sendto(own, name->payload.data(), name->payload.size(), 0, address, size);
                const ssize_t got = recvfrom(own, bytes.data(), bytes.size(), 0, address, &size);
                if (got > 0) (void)sendto(own, bytes.data(), size_t(got), 0, address, size);
            }
        });
        meanwhile();
    }
    close(own);
    return is_ready;
}

void Stranger::say(const PACKET_S& packet) const {
    (void)send(fd_, packet.frame.data(), packet.frame.size(), 0);

    const int own = open_udp(0);
    const sockaddr_in to = {AF_INET, packet.port, {packet.to}};
    (void)sendto(own, packet.payload.data(), packet.payload.size(), 0,
                 reinterpret_cast<const sockaddr*>(&to), sizeof to);
    close(own);
}

// Fails where the one that was called had itself called first.
void Stranger::call(const CALL_S& call) {
    const int own = netns_socket(LAN_NAMESPACE, false);
    const sockaddr_in to = {AF_INET, call.port, {call.to}};
    setsockopt(own, SOL_SOCKET, SO_SNDTIMEO, &PATIENCE, sizeof PATIENCE);
    if (connect(own, reinterpret_cast<const sockaddr*>(&to), sizeof to) == 0)
        for (const auto& [sequence, bytes] : call.parts)
            (void)send(own, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    close(own);
}
