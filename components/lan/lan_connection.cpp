/*
 * Moves bytes between one socket and its subclass. The server's thread polls with to_poll and
 * calls on_ready, which flushes the outbox and feeds what it reads through the cutter to on_frame,
 * while other threads may call write; mtx_ keeps the two from mixing up the outbox. Failures lead
 * to set_faulty, and close comes last.
 */
#include "lan/lan_connection.h"

#include <utility>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"

LanConnection::LanConnection(const LAN_ACCEPTED_S& accepted, LanFrameCutter cutter,
                             LanOutbox outbox)
    : accepted_(accepted),
      is_logged_(accepted.unlogged.empty()),
      cutter_(std::move(cutter)),
      last_frame_ms_(plat_now_ms()),
      outbox_(std::move(outbox)) {}

void LanConnection::note_sign_of_life() {
    last_frame_ms_ = plat_now_ms();
}

void LanConnection::note_key() {
    accepted_.unproven.forget();
    if (!is_logged_.exchange(true)) PR_DEBUG("%s", accepted_.unlogged.c_str());
}

void LanConnection::set_faulty() {
    if (faulty_.exchange(true)) return;
    if (is_logged()) PR_DEBUG("set socket fault %d", number());
    accepted_.server.wake();
}

void LanConnection::close() {
    // Set first, so that later writers turn back. Taking the mutex then waits for a write under
    // way; without that, it could hit a descriptor number which the system has already given to
    // another connection.
    faulty_ = true;
    {
        const std::lock_guard lock(mtx_);  // from here on nobody writes
        closed_ = true;
    }
    (void)tal_net_close(accepted_.fd);  // it is gone either way
}

LanConnection::WRITTEN_S LanConnection::write(const std::function<int(std::string&)>& make) {
    std::string frame;
    std::unique_lock lock(mtx_);
    // `make` runs under the mutex, so it must not call write or to_poll of this connection.
    const int made = closed_ || faulty_ ? OPRT_LAN_CLIENT_FAULTY : make(frame);
    if (made != OPRT_OK) return {made, 0, 0};
    const LanOutbox::RESULT_E result = outbox_.send(accepted_.fd, frame);
    const int error = tal_net_get_errno();
    lock.unlock();

    if (result == LanOutbox::STARTS_TO_WAIT) accepted_.server.wake();
    if (result == LanOutbox::FAILED) set_faulty();
    return {result == LanOutbox::FAILED ? OPRT_LAN_SEND_FAILED : OPRT_OK, frame.size(), error};
}

pollfd LanConnection::to_poll() const {
    const std::lock_guard lock(mtx_);
    return outbox_.to_poll(accepted_.fd);
}

void LanConnection::on_ready(short events, std::span<uint8_t> buffer) {
    if (events & POLLOUT) {
        std::unique_lock lock(mtx_);
        const bool written = outbox_.flush(accepted_.fd);
        lock.unlock();
        if (!written) set_faulty();
    }
    // POLLERR and POLLHUP come here too: the read then reports the error or the end.
    if (events & ~POLLOUT) receive(buffer);
}

void LanConnection::receive(std::span<uint8_t> buffer) {
    const int count = tal_net_recv(accepted_.fd, buffer);
    if (count < 0 && lan_may_try_again()) return;
    if (count <= 0) {
        if (is_logged())
            PR_DEBUG("close socket,errno:%d errno:%d", count, count < 0 ? tal_net_get_errno() : 0);
        return set_faulty();
    }
    cutter_.add(text_of(buffer.first(size_t(count))));
    // Looked at before each frame, so one that makes the connection faulty also stops those behind
    // it.
    while (!faulty_) {
        const auto frame = cutter_.next();
        if (!frame) return;
        on_frame(*frame);
    }
}
