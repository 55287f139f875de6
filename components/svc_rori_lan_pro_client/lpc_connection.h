// One attempt to reach a device, and the connection that comes of it:
//
//   "init" -> "connectting" -> "key exching" ("3.4" and "3.5") -> "exching", usable
//
// Whatever goes wrong ends it for good and wakes "lpc_con"; the next attempt is a new
// object. Its socket is closed with the object, so nobody who holds one can write to
// a descriptor that has become another's.
//
// Any thread may send. With the connection's mutex held it draws the sequence number,
// seals the frame and writes to the socket, which never blocks. The table's mutex
// (lpc_nodes.h) is taken before it.
#pragma once

#include <poll.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "lan/lan_outbox.h"
#include "svc_rori_lan_pro_client/lpc_frames.h"

// Why one has ended, beside LPC_RECV_FAILED and the codes of runtime/types.h.
constexpr int LPC_NO_SOCKET = -11;
constexpr int LPC_SOCKET_OPTION_FAILED = -12;
constexpr int LPC_CONNECT_FAILED = -13;
constexpr int LPC_SEND_FAILED = -14;  // also of a send while it is not usable
constexpr int LPC_CONNECT_TIMEOUT = -20;
constexpr int LPC_EXCHANGE_FAILED = -952;

enum LPC_CON_ST_E : uint8_t {
    LPC_ST_INIT = 0,
    LPC_ST_CONNECTING = 1,
    LPC_ST_USABLE = 2,
    LPC_ST_KEY_EXCHANGE = 7,
    // Of a node whose connection has ended.
    LPC_ST_RETRY_WAIT = 5,
    LPC_ST_ERROR = 6,
};
const char* lpc_con_state_name(LPC_CON_ST_E state);

struct LPC_CON_PEER_S {
    std::string id;
    uint32_t ip = 0;
    std::string pv;
    std::string localkey;
    uint32_t first_seq = 0;  // of the frames behind the exchange
};

using LPC_FRAME_CB = std::function<void(const LPC_FRAME_S& frame)>;
// Hears a frame's sequence number before the frame is written, with the mutex held.
using LPC_NUMBERED_CB = std::function<void(uint32_t seq)>;

class LpcConnection final {
public:
    explicit LpcConnection(LPC_CON_PEER_S peer);  // makes no socket yet
    ~LpcConnection();
    LpcConnection(const LpcConnection&) = delete;
    LpcConnection& operator=(const LpcConnection&) = delete;

    // --- from any thread

    const std::string& id() const { return peer_.id; }
    LPC_CON_ST_E state() const { return state_; }  // the last one stays after the end
    int result() const { return result_; }         // 0 until it has ended
    bool is_usable() const { return state_ == LPC_ST_USABLE && result_ == 0; }
    // No broadcast may end it now: it is an attempt of less than 5 s, or its device has
    // proved the key, and has sent something within the last 10 s.
    bool holds_fast(int64_t now_ms) const { return result_ == 0 && now_ms < holds_until_ms_; }

    int send(uint32_t type, std::string_view text, const LPC_NUMBERED_CB& numbered = {});
    uint32_t hang_up();  // gives the sequence number that would have been next

    // --- from "lpc_con"

    void open();  // in the state "init"
    pollfd to_poll() const;
    int64_t deadline_ms() const;  // for becoming usable
    // After each wait: goes on as `events` allow, and hands on each frame of a usable one.
    void serve(short events, std::span<uint8_t> buffer, const LPC_FRAME_CB& deliver);
    bool take_heard();  // whether such a frame has come since the last call

private:
    void end(int result);
    void change_state(LPC_CON_ST_E state);
    void hold();
    int lpc_pack_send(uint32_t type, std::string_view payload, const LPC_NUMBERED_CB& numbered);
    void on_connected();
    void flush();
    void lpc_on_socket_recv(std::span<uint8_t> buffer, const LPC_FRAME_CB& deliver);
    void on_frame(const std::string& bytes, const LPC_FRAME_CB& deliver);
    int lpc_key_exch_on_frame(const LPC_FRAME_S& frame);

    const LPC_CON_PEER_S peer_;
    const LPC_PROTOCOL_S* const protocol_;  // null: `open` fails
    std::atomic<LPC_CON_ST_E> state_ = LPC_ST_INIT;
    std::atomic<int> result_ = 0;
    std::atomic<int64_t> holds_until_ms_;

    // "lpc_con" sets these before the connection is usable.
    int fd_ = -1;
    std::string key_;  // the local key, then that of the session

    // Of "lpc_con" alone.
    LanFrameCutter cutter_;
    int64_t deadline_ms_ = 0;
    std::string rand_a_;
    bool heard_ = false;

    mutable std::mutex mtx_;  // guards everything below, and writing to the socket
    uint32_t exchange_seq_ = 1;
    uint32_t seq_;
    LanOutbox outbox_;
};
