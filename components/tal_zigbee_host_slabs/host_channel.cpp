#include "tal_zigbee_host_slabs/host_channel.h"

#include <netinet/in.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>

#include "runtime/tal_log.h"
#include "runtime/tal_net.h"

namespace {

int create_socket() {
    const int fd = tal_net_socket_create(true);
    if (fd < 0) PR_ERR("Create socket error. %s", std::strerror(errno));
    return fd;
}

// One for all threads. If it can't be had now, the next send tries again.
int send_socket() {
    static std::atomic<int> shared = -1;
    int known = shared;
    if (known >= 0) return known;
    const int fd = create_socket();
    if (fd < 0) return fd;
    if (shared.compare_exchange_strong(known, fd)) {
        PR_DEBUG("Success: _Z3MsgSendToInit.");
        return fd;
    }
    tal_net_close(fd);
    return known;
}

int give_up(int fd, const char* text) {
    PR_ERR("%s %s", text, std::strerror(errno));
    tal_net_close(fd);
    return -1;
}

}  // namespace

int host_channel_open(uint16_t port) {
    const int fd = create_socket();
    if (fd < 0) return -1;
    // The system cuts the size to its limit; a smaller buffer works too.
    (void)tal_net_set_bufsize(fd, INT_MAX / 2, false);
    if (tal_net_set_block(fd, false) != 0) return give_up(fd, "rori_hal_net_set_block error.");
    if (tal_net_bind(fd, INADDR_LOOPBACK, port) != 0)
        return give_up(fd, "rori_hal_net_bind error.");
    PR_DEBUG("Success: _MsgRecvformInit.");
    return fd;
}

bool host_channel_recv(int fd, TY_Z3_MSG_S& msg, int wait_ms) {
    if (wait_ms != 0 && tal_net_poll_readable(fd, wait_ms) == 0) return false;
    std::array<uint8_t, Z3_MSG_SIZE + 1> buffer;  // one more, to see an overlong one
    uint32_t ip = 0;
    uint16_t port = 0;
    const int size = tal_net_recvfrom(fd, buffer, ip, port);
    if (size < 0) return false;
    if (ip != INADDR_LOOPBACK) {
        PR_WARN("drop zigbee host message from %s", tal_net_addr2str(ip).c_str());
        return false;
    }
    if (host_datagram_decode(std::span(buffer).first(size), msg)) return true;
    PR_ERR(" Error: recv msg len[%d] error.", size);
    return false;
}

int host_channel_send(uint16_t port, const TY_Z3_MSG_S& msg) {
    const std::vector<uint8_t> datagram = host_datagram_encode(msg);
    if (datagram.empty()) {
        PR_ERR("zigbee host message 0x%04X is too long: %zu", msg.type, msg.payload.size());
        return -1;
    }
    // A datagram goes whole or not at all.
    if (tal_net_send_to(send_socket(), datagram, INADDR_LOOPBACK, port) >= 0) return 0;
    PR_ERR("umw send to  error. %s", std::strerror(errno));
    return -1;
}

int rori_msg_send_now(const TY_Z3_MSG_S& msg) {
    return host_channel_send(Z3_DEVICE_LAYER_PORT, msg);
}

int rori_msg_send_dbg(const TY_Z3_MSG_S& msg) {
    return host_channel_send(Z3_DEBUG_PORT, msg);
}
