/*
 * Hears a gateway's broadcast over UDP and keeps one TCP connection with it. After connect a
 * reader thread cuts the incoming bytes into frames, opens them with the current key and queues
 * them, and take picks them out by type. The same thread sends the heartbeats. When it ends, it
 * sets closed_ and wakes whoever waits. Senders hold write_mtx_ for a whole frame, but mtx_ only
 * for short looks at the shared state.
 */
#include "tools/phone/phone_link.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

#include "runtime/plat_wait.h"
#include "runtime/tal_net.h"
#include "tools/netns/netns_socket.h"

namespace {

constexpr uint16_t BROADCAST_PORT = 6667;
constexpr int64_t HEARTBEAT_MS = 10000;
constexpr size_t FRAME_MAX_BYTES = 4 << 20;
constexpr size_t FRAMES_MAX = 10000;

}  // namespace

JSON_PTR phone_hear_broadcast(const std::string& netns, int timeout_ms,
                              const std::function<JSON_PTR(std::string_view bytes)>& read) {
    // One deadline covers all datagrams, so those that read rejects do not prolong the wait. A
    // port that can't be bound gives null at once.
    const Deadline deadline(timeout_ms);
    pollfd socket = {netns_socket(netns, true), POLLIN, 0};
    JSON_PTR found;
    uint32_t ip = 0;
    if (tal_net_set_reuse(socket.fd) == 0 && tal_net_bind(socket.fd, 0, BROADCAST_PORT) == 0) {
        while (!found && deadline.left_ms() > 0 && ::poll(&socket, 1, deadline.left_ms()) > 0) {
            std::array<uint8_t, 2048> buffer;
            uint16_t port = 0;
            const int size = tal_net_recvfrom(socket.fd, buffer, ip, port);
            found = read(text_of(std::span(buffer).first(size_t(std::max(size, 0)))));
        }
    }
    (void)tal_net_close(socket.fd);
    if (!found) return nullptr;
    // Whatever address the message claims is replaced by the one it was received from.
    cJSON_DeleteItemFromObject(found.get(), "ip");
    cJSON_AddStringToObject(found.get(), "ip", tal_net_addr2str(ip).c_str());
    return found;
}

PhoneLink::PhoneLink(LAN_FORM_E request, LAN_FORM_E answer, std::string key)
    : request_(request), answer_(answer), key_(std::move(key)) {}

PhoneLink::~PhoneLink() {
    if (fd_ < 0) return;
    ::shutdown(fd_, SHUT_RDWR);
    // Frees a reader that was told not to read, which would otherwise not notice the shutdown
    // until its wait ended. The socket is closed only after the join, so the thread never polls a
    // number that was given to something else.
    set_reading(true);
    if (reader_.joinable()) reader_.join();
    ::close(fd_);
}

// The given time-out serves the connecting only; afterwards PHONE_WAIT_MS holds. On failure
// closed_ is set, so later waits return at once, and the destructor closes the socket.
int PhoneLink::connect(const std::string& netns, const std::string& ip, int timeout_ms) {
    fd_ = netns_socket(netns, false);
    const bool connected =
        fd_ >= 0 && tal_net_disable_nagle(fd_) == 0 &&
        tal_net_set_timeout(fd_, timeout_ms, true) == 0 &&
        tal_net_connect(fd_, tal_net_str2addr(ip.c_str()), PHONE_TCP_PORT) == 0 &&
        tal_net_set_timeout(fd_, PHONE_WAIT_MS, true) == 0;
    if (connected) reader_ = std::thread([this] { run(); });
    const std::lock_guard lock(mtx_);
    if (!connected) closed_ = true;
    return connected ? 0 : -1;
}

// Only sets a flag. The reader's beat runs from the start of the connection, so the first
// heartbeat follows within 10 s.
void PhoneLink::keep_alive() {
    const std::lock_guard lock(mtx_);
    beating_ = true;
}

void PhoneLink::set_reading(bool on) {
    const std::lock_guard lock(mtx_);
    reading_ = on;
    changed_.notify_all();
}

int PhoneLink::send(uint32_t type, std::string_view payload, std::string_view next_key) {
    // Held until the bytes are written, so that sequence numbers reach the wire in order.
    const std::lock_guard order(write_mtx_);
    std::unique_lock lock(mtx_);
    // This frame still goes out under the old key, but the new one is in place before the write,
    // so that even a quick answer opens with it.
    const std::string key = next_key.empty() ? key_ : std::exchange(key_, next_key);
    lock.unlock();
    std::string bytes;
    const int ret =
        lan_frame_wrap(request_, {++sequence_, type, 0, std::string(payload)}, key, bytes);
    return ret == 0 ? write(bytes) : ret;
}

int PhoneLink::send_raw(std::string_view bytes) {
    const std::lock_guard order(write_mtx_);
    return write(bytes);
}

// The caller holds write_mtx_, because a frame may need several sends.
int PhoneLink::write(std::string_view bytes) {
    while (!bytes.empty()) {
        const int sent = tal_net_send(fd_, bytes_of(bytes));
        if (sent <= 0) return -1;
        bytes.remove_prefix(size_t(sent));
    }
    return 0;
}

// The queue is searched before closed_ counts, so frames that arrived before the end can still be
// taken. Other types stay queued.
std::optional<LAN_FRAME_S> PhoneLink::take(uint32_t type, int timeout_ms) {
    std::unique_lock lock(mtx_);
    auto found = frames_.end();
    changed_.wait_for(lock, std::chrono::milliseconds(timeout_ms), [&] {
        found = std::ranges::find(frames_, type, &LAN_FRAME_S::type);
        return found != frames_.end() || closed_;
    });
    if (found == frames_.end()) return std::nullopt;
    LAN_FRAME_S frame = std::move(*found);
    frames_.erase(found);
    return frame;
}

bool PhoneLink::wait_closed(int timeout_ms) {
    // A reader that does not read can't notice the end of the connection.
    set_reading(true);
    std::unique_lock lock(mtx_);
    return changed_.wait_for(lock, std::chrono::milliseconds(timeout_ms), [&] { return closed_; });
}

void PhoneLink::run() {
    LanFrameCutter cutter(lan_form_head(answer_), FRAME_MAX_BYTES);
    for (int64_t beat_ms = plat_now_ms() + HEARTBEAT_MS;;) {
        const auto left_ms = [&] { return std::max<int64_t>(beat_ms - plat_now_ms(), 0); };
        pollfd socket = {fd_, POLLIN, 0};
        const bool has_bytes = plat_poll({&socket, 1}, left_ms()) > 0;
        std::unique_lock lock(mtx_);
        // With reading off, the bytes stay in the socket and the thread sleeps here only until the
        // next beat is due, so heartbeats go on.
        const bool reads =
            has_bytes && plat_wait_for(changed_, lock, left_ms(), [&] { return reading_; });
        const bool is_due = left_ms() == 0;
        const bool beats = is_due && beating_;
        // Counted before sending, so that the answer can't arrive uncounted. The lock is released
        // because send takes it again.
        open_beats_ += beats;
        lock.unlock();

        if (is_due) beat_ms = plat_now_ms() + HEARTBEAT_MS;
        if (beats) (void)send(PHONE_HEARTBEAT, {});  // the next read tells of a failure
        if (reads && !read_once(cutter)) break;
    }
    const std::lock_guard lock(mtx_);
    closed_ = true;
    changed_.notify_all();
}

// One read may bring several frames or part of one; the cutter keeps the remainder for the next
// call.
bool PhoneLink::read_once(LanFrameCutter& cutter) {
    std::array<uint8_t, 16384> buffer;
    const int count = tal_net_recv(fd_, buffer);
    if (count <= 0) return false;
    cutter.add(text_of(std::span(buffer).first(size_t(count))));
    while (const auto bytes = cutter.next())
        if (!keep(*bytes)) return false;
    return true;
}

bool PhoneLink::keep(const std::string& bytes) {
    const std::lock_guard lock(mtx_);
    LAN_FRAME_S frame;
    if (lan_frame_open(answer_, bytes, key_, frame) != 0) return false;
    if (answer_ == LAN_FORM_LPV35 && lan_frame_take_word(frame) != 0) return false;
    // Drops only as many heartbeat frames as were sent by the reader: after two beats a third such
    // frame is queued for take.
    if (frame.type == PHONE_HEARTBEAT && open_beats_ > 0) {
        open_beats_--;
        return true;
    }
    if (frames_.size() == FRAMES_MAX) frames_.pop_front();
    frames_.push_back(std::move(frame));
    changed_.notify_all();
    return true;
}
