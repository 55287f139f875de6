// The sniffer of tkl_wifi.h: a packet socket on "wlan0" and a thread that reads it.
#include <arpa/inet.h>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <mutex>
#include <thread>
#include <utility>

#include "panel_port/net_utils.h"
#include "panel_port/tkl_wifi.h"
#include "runtime/bytes.h"
#include "storage/store_file.h"

namespace {

constexpr size_t FRAME_MAX = 512;
constexpr int FRAME_KIND = 2;

struct STATE_S {
    std::mutex mtx;  // guards everything below; held while the thread starts or ends
    std::thread reader;
    StoreFile stop;  // an eventfd
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Without a protocol until it is bound, or frames of other interfaces would come first.
StoreFile open_air() {
    const sockaddr_ll address = {.sll_family = AF_PACKET,
                                 .sll_protocol = htons(ETH_P_ALL),
                                 .sll_ifindex = int(if_nametoindex(TKL_WIFI_INTERFACE))};
    if (address.sll_ifindex == 0) return {};
    StoreFile air(socket(AF_PACKET, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (air.is_open() &&
        bind(air.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        air.close();
    return air;
}

void pass_on(std::span<const uint8_t> received, const TKL_WIFI_SNIFFER_CB& tell) {
    ByteReader radiotap(received);
    radiotap.skip(2);
    const size_t header_bytes = radiotap.le16();
    if (radiotap.ok() && header_bytes < received.size())
        tell(received.subspan(header_bytes), FRAME_KIND);
}

void sniff(StoreFile air, int stop, const TKL_WIFI_SNIFFER_CB& tell) {
    port_print("Sniffer Thread Create\r\n");
    pollfd fds[] = {{air.fd(), POLLIN}, {stop, POLLIN}};
    while (TEMP_FAILURE_RETRY(poll(fds, std::size(fds), -1)) > 0 && fds[1].revents == 0) {
        std::array<uint8_t, FRAME_MAX> frame;
        const ssize_t got = recv(air.fd(), frame.data(), frame.size(), 0);
        if (got > 0) pass_on(std::span(frame).first(got), tell);
    }
    port_print("Sniffer Proc Finish\r\n");
}

int switch_on(STATE_S& st, TKL_WIFI_SNIFFER_CB tell) {
    if (!tell) return OPRT_INVALID_PARM;
    port_print("Enable Sniffer\r\n");
    st.stop = StoreFile(eventfd(0, EFD_CLOEXEC));
    StoreFile air = open_air();
    if (!air.is_open() || !st.stop.is_open()) {
        std::perror("Sniffer Socket Alloc");
        port_print("Sniffer Socket Alloc Fails %d \r\n", air.fd());
        return OPRT_COM_ERROR;
    }
    st.reader = std::thread(sniff, std::move(air), st.stop.fd(), std::move(tell));
    port_print("Enable Qrcode \r\n");
    return OPRT_OK;
}

int switch_off(STATE_S& st) {
    port_print("Disable Sniffer\r\n");
    eventfd_write(st.stop.fd(), 1);
    st.reader.join();
    st.stop.close();
    port_print("Disable Qrcode\r\n");
    return OPRT_OK;
}

}  // namespace

int tkl_wifi_set_sniffer(bool on, TKL_WIFI_SNIFFER_CB tell) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (on != st.reader.joinable()) return on ? switch_on(st, std::move(tell)) : switch_off(st);
    port_print("Already in status %d\r\n", on);
    return OPRT_OK;
}
