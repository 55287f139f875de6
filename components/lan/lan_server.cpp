/*
 * Runs the TCP listener and its connections, one round per call of serve: close what is faulty or
 * idle, poll, let the ready connections work, then accept a newcomer. The owner sets the client
 * limit and the idle time, makes the connection objects and is told before one is closed. listen
 * must succeed first, and again after serve has returned false, because everything is closed by
 * then. The lock covers changes to the list and count(); the serving code reads the list without
 * it, so rounds and closing belong on one thread.
 */
#include "lan/lan_server.h"

#include <cerrno>
#include <climits>
#include <utility>

#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"

size_t LanServer::count() const {
    const std::lock_guard lock(mtx_);
    return connections_.size();
}

bool LanServer::listen(uint32_t address) {
    constexpr int BACKLOG = 5;
    const int fd = tal_net_socket_create(false);
    if (fd < 0 || tal_net_set_reuse(fd) != 0 || tal_net_set_block(fd, false) != 0 ||
        tal_net_bind(fd, address, LAN_TCP_PORT) != 0 || tal_net_listen(fd, BACKLOG) != 0) {
        // Taken before the log and the close, which may change it.
        const int error = tal_net_get_errno();
        PR_ERR("listen on port %d fails, errno:%d", LAN_TCP_PORT, error);
        (void)tal_net_close(fd);
        return false;
    }
    fd_ = fd;
    PR_NOTICE("Setup TCP Server On Port:%d", LAN_TCP_PORT);
    return true;
}

bool LanServer::serve(int64_t wait_ms, std::span<uint8_t> buffer) {
    close_connections(false);
    const bool paused = std::exchange(accept_failed_, false);  // else it would spin
    // poll ignores a negative descriptor, so in a paused round the listener reports nothing and
    // accept() is not tried.
    std::vector<pollfd> fds = {wake_.to_poll(), {paused ? -1 : fd_, POLLIN, 0}};
    // The two fixed entries make this 2, so fds[5] belongs to connections_[3].
    const size_t first = fds.size();
    for (const auto& one : connections_) fds.push_back(one->to_poll());

    const int ready = plat_poll(fds, paused ? LAN_SERVER_RETRY_MS : wait_ms);
    if (ready < 0 && errno != EINTR) {
        const int error = tal_net_get_errno();
        PR_ERR("Select failed:errno:%d", error);
        tal_system_sleep(LAN_SERVER_RETRY_MS);
        close_all();
        return false;
    }
    if (ready == 0) PR_TRACE("lan listen select timeout");
    if (fds[0].revents) wake_.clear();
    for (size_t i = first; i < fds.size(); i++)
        if (fds[i].revents) connections_[i - first]->on_ready(fds[i].revents, buffer);
    // Must come after the loop: accept() removes and adds connections, which would break the match
    // between the indices of `fds` and `connections_`.
    if (fds[1].revents) accept();
    return true;
}

void LanServer::accept() {
    uint32_t ip = 0;
    uint16_t port = 0;
    const int fd = tal_net_accept(fd_, ip, port);
    if (fd < 0) {
        // The peer may have gone between the poll and this call. That is no failure and needs no
        // pause.
        if (tal_net_would_block(fd_)) return;
        const int error = tal_net_get_errno();
        PR_ERR("accept failed %d (errno: %d)", fd, error);
        accept_failed_ = true;
        return;
    }
    close_connections(false);  // a peer that comes back may need its own place
    if (connections_.size() >= owner_.client_limit()) {
        if (refused_.count()) PR_WARN("out of client limit:0x%x", unsigned(ip));
        (void)tal_net_close(fd);
        return;
    }
    // Neither fails for a new socket. Answer and report are two small writes, and
    // Nagle would hold back the second.
    (void)tal_net_set_block(fd, false);
    (void)tal_net_disable_nagle(fd);
    // Stays within 1 to INT_MAX without overflow: 0 gives 1, and INT_MAX gives 1 again.
    last_number_ = last_number_ % INT_MAX + 1;
    std::string line = uni_format("new client connect. nums:%zu cfd:%d ip:0x%x",
                                  connections_.size() + 1, last_number_, unsigned(ip));
    // The line is either logged now or handed to the new connection, which gets an empty one in
    // the first case.
    if (unproven_.count()) {
        PR_DEBUG("%s", line.c_str());
        line.clear();
    }
    auto made = owner_.make({last_number_, fd, wake_, unproven_, std::move(line)});
    // Taken only after owner_.make has returned, so that call may use count().
    const std::lock_guard lock(mtx_);
    connections_.push_back(std::move(made));
}

// Those that are faulty or idle, or all.
void LanServer::close_connections(bool all) {
    const int64_t now = plat_now_ms();
    const int64_t idle_ms = plat_peer_ms(owner_.idle_ms());
    // Backwards, so that removing entry i doesn't move those still to be looked at.
    for (size_t i = connections_.size(); i-- > 0;) {
        const auto one = connections_[i];
        // A connection whose last frame is exactly `idle_ms` old is closed already.
        if (!all && !one->is_faulty() && now - one->last_frame_ms() < idle_ms) continue;
        if (one->is_logged())
            PR_DEBUG("i:%zu,time:%d,c_time:%d,fault:%d", i, int(now / 1000),
                     int(one->last_frame_ms() / 1000), one->is_faulty());
        {
            const std::lock_guard lock(mtx_);
            std::erase(connections_, one);
        }
        if (one->is_logged()) PR_DEBUG("close socket %d", one->number());
        // The connection has left the list by now, so count() no longer includes it, but its
        // socket is still open.
        owner_.closing(one->number());
        one->close();
    }
}

void LanServer::close_all() {
    if (fd_ >= 0) (void)tal_net_close(std::exchange(fd_, -1));  // it is gone either way
    close_connections(true);
}
