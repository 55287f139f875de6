// The frames of calls between gateways, and the calls that wait for their reply.
// Numbers are big-endian, sizes in bytes:
//
//   55aa 00 length 4 | sequence 2, command 1, zeros 20, payload | HMAC 32, sum 2
//
// The length counts what stands between the bars. The HMAC (SHA-256) and the sum of
// the bytes each cover all before the second bar. Keys have 16 bytes.
//
// It knows no sockets and no cipher. Call from any thread; callbacks run with no
// lock held.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

constexpr size_t RPC_FRAME_OVERHEAD = 64;

enum RPC_COMMAND_E : uint8_t {
    RPC_CMD_REQUEST = 0,
    RPC_CMD_RESPONSE = 1,
    RPC_CMD_NOTIFY = 2,
    // 3 and 4 are request and response without an HMAC, which nobody may send.
    RPC_CMD_NONE = 5,
};

struct RPC_FRAME_S {
    uint16_t sequence = 0;
    uint8_t command = RPC_CMD_REQUEST;
    std::string payload;
};
std::string rpc_frame_write(const RPC_FRAME_S& frame, std::string_view key);

// The other end.
struct RPC_PEER_S {
    std::string id;
    uint32_t ip = 0;
    uint16_t port = 0;
    std::string key;
};

// Once for each call that was sent; without a payload when its time is over.
using RPC_REPLY_CB = std::function<void(const std::optional<std::string>& payload)>;

struct RPC_ASYNC_MSG_S {
    RPC_PEER_S peer;
    int64_t deadline_ms;
    RPC_REPLY_CB tell;
};

// The numbers that have served for a call between the two ends under the present key. A
// reply says no more than its call's number. So no call of this end takes one again: else
// whoever stands in the way could bring an old reply, or our own, as the receipt for a call
// that never arrived. The other end may take any; some just count on.
struct RPC_NUMBERS_S {
    std::string key;
    size_t count = 0;
    std::vector<bool> used = std::vector<bool>(UINT16_MAX + 1);
};

struct RPC_BASE_S {
    std::function<int(const RPC_PEER_S& to, std::string_view frame)> send;
    std::function<int(const RPC_PEER_S& from, const RPC_FRAME_S& frame)> on_request;
    std::function<int(const RPC_PEER_S& from, const RPC_FRAME_S& frame)> on_notify;

    std::mutex mtx = {};  // guards everything below
    uint16_t sequence = 0;
    std::map<uint16_t, RPC_ASYNC_MSG_S> pending = {};
    std::map<std::string, RPC_NUMBERS_S> numbers = {};  // by peer
};

// Both give the result of `send`. After a failure `tell` is not called. -1 also for a reply
// while an own call with its number waits for that peer's: the peer repeats its call under
// another.
int rpc_base_call_async(RPC_BASE_S& base, RPC_ASYNC_MSG_S call, std::string payload);
int rpc_base_reply(RPC_BASE_S& base, const RPC_PEER_S& to, uint16_t sequence, std::string payload);

// Checks one datagram and hands it on; a reply is checked with the key of its call.
// The handler's result; -1: spoilt or forged; -6: no call waits for it.
int rpc_base_recv(RPC_BASE_S& base, const RPC_PEER_S& from, std::string_view bytes);

// Ends all calls that are due. Gives the next deadline, or DEADLINE_NEVER.
int64_t rpc_base_async_timeout(RPC_BASE_S& base, int64_t now_ms);
