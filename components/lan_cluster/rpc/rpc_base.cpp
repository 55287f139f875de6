/*
 * Builds and checks the signed frames and matches replies with the calls that wait for them. A
 * call gets a number, is entered as pending and is then sent; whichever of on_response and
 * rpc_base_async_timeout takes the entry out tells its callback. Requests and notifications go to
 * the handlers of the base once their HMAC fits the sender's key. The pending calls and the spent
 * numbers of each peer share one lock, which is let go before sending, checking an HMAC or calling
 * back.
 */
#include "lan_cluster/rpc/rpc_base.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "lan/rare_log.h"
#include "lan_cluster/deadline.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "svc_rori_cloud/cloud_cipher.h"

namespace {

constexpr uint16_t MAGIC = 0x55AA;
// Sequence 2, command 1 and zeros 20: what the length counts besides the payload. With the 7 bytes
// before them and the trailer of 34 this makes the 64 of RPC_FRAME_OVERHEAD.
constexpr size_t HEADER_SIZE = 23;
constexpr size_t RESERVED_SIZE = 20;
constexpr size_t HMAC_SIZE = 32;
constexpr size_t TRAILER_SIZE = HMAC_SIZE + 2;
constexpr size_t NUMBERS_MAX = 60'000;  // then all are free again; few sessions last so long

uint16_t byte_sum(std::string_view bytes) {
    uint16_t sum = 0;
    for (const uint8_t byte : bytes_of(bytes)) sum = uint16_t(sum + byte);
    return sum;
}

// Needs at least TRAILER_SIZE bytes, or the subtraction wraps. read_frame refuses short datagrams
// before anything calls this.
std::string_view covered(std::string_view bytes) {
    return bytes.substr(0, bytes.size() - TRAILER_SIZE);
}

// Anybody can send at any rate what isn't signed, also with another's address.
bool is_one_to_log() {
    static RareLog unsigned_frames;
    return unsigned_frames.count().has_value();
}

// All but the HMAC.
bool read_frame(std::string_view bytes, RPC_FRAME_S& frame) {
    if (bytes.size() < RPC_FRAME_OVERHEAD) {
        if (is_one_to_log()) PR_ERR("rpc frame data too samll");
        return false;
    }
    ByteReader in(bytes);
    const uint16_t magic = in.be16();
    const uint8_t version = in.u8();
    // What the datagram should measure by its own length field: a payload of 16 gives length 39,
    // and 39 + 64 - 23 = 80. In 64 bits even the largest length can't wrap round to a fitting
    // size.
    const uint64_t size = uint64_t{in.be32()} + RPC_FRAME_OVERHEAD - HEADER_SIZE;
    frame.sequence = in.be16();
    frame.command = in.u8();
    in.skip(RESERVED_SIZE);
    // Sized by what really arrived, not by the length field, so a false length can't lead the
    // reader past the end. The two are compared below.
    frame.payload = in.text(bytes.size() - RPC_FRAME_OVERHEAD);
    in.skip(HMAC_SIZE);
    const uint16_t sum = in.be16();

    const uint16_t own_sum = byte_sum(covered(bytes));
    if (magic == MAGIC && version == 0 && frame.command <= RPC_CMD_NONE && size == bytes.size() &&
        sum == own_sum)
        return true;
    if (!is_one_to_log()) return false;
    if (magic != MAGIC)
        PR_ERR("rpc frame error magic %04x", magic);
    else if (version != 0)
        PR_ERR("rpc frame error version %d", version);
    else if (frame.command > RPC_CMD_NONE)
        PR_ERR("rpc frame error command %d", frame.command);
    else if (size != bytes.size())
        PR_ERR("rpc frame error length %d, frame length %d", int(size), int(bytes.size()));
    else
        PR_ERR("rpc frame error hash %04x, frame hash %04x", own_sum, sum);
    return false;
}

// An empty key fits nothing. The bytes must have passed read_frame, which makes sure that the
// trailer is there.
bool is_signed(std::string_view bytes, std::string_view key) {
    const std::string_view hmac = bytes.substr(bytes.size() - TRAILER_SIZE, HMAC_SIZE);
    if (!key.empty() && cloud_equal(hmac, cloud_hmac(key, covered(bytes)))) return true;
    const auto got = bytes_of(hmac);
    if (is_one_to_log())
        PR_ERR("hmac check error recv:%02x %02x %02x %02x. calc:***", got[0], got[1], got[2],
               got[3]);
    return false;
}

// With the lock held.
RPC_NUMBERS_S& numbers_of(RPC_BASE_S& base, const RPC_PEER_S& peer) {
    RPC_NUMBERS_S& numbers = base.numbers[peer.id];
    // A new key frees all numbers, since replies under the old one no longer fit. So does the
    // 60,000th: 5,536 of the 65,536 are then still unused, and the search for a free one doesn't
    // run dry. Each caller notes one number at most, so the count can't jump over the limit.
    if (numbers.key != peer.key || numbers.count == NUMBERS_MAX) numbers = {peer.key};
    return numbers;
}

void note_number(RPC_NUMBERS_S& numbers, uint16_t sequence) {
    // Counts a number once however often it is noted, so that `count` stays the number of marks.
    if (!numbers.used[sequence]) numbers.count++;
    numbers.used[sequence] = true;
}

// Whoever gets the entry out under the lock is the only one to call its `tell`; the other side
// finds nothing.
std::optional<RPC_ASYNC_MSG_S> take(RPC_BASE_S& base, uint16_t sequence) {
    const std::lock_guard lock(base.mtx);
    auto call = base.pending.extract(sequence);
    return call ? std::optional(std::move(call.mapped())) : std::nullopt;
}

// A forged one leaves the call waiting.
int on_response(RPC_BASE_S& base, const RPC_PEER_S& from, std::string_view bytes,
                const RPC_FRAME_S& frame) {
    std::unique_lock lock(base.mtx);
    const auto it = base.pending.find(frame.sequence);
    if (it == base.pending.end()) return OPRT_NOT_FOUND;
    // Copied, because a timeout may remove the entry as soon as the lock is gone.
    const RPC_PEER_S asked = it->second.peer;
    lock.unlock();
    if (asked.ip != from.ip || asked.port != from.port) return OPRT_NOT_FOUND;
    // Checked with the key the call was made under, not the sender's present one, so a change of
    // key doesn't lose replies under way.
    if (!is_signed(bytes, asked.key)) return OPRT_COM_ERROR;

    const auto call = take(base, frame.sequence);
    if (!call) return OPRT_NOT_FOUND;  // its time ended just now
    PR_TRACE("delete async msg sequence %d", frame.sequence);
    call->tell(frame.payload);
    return OPRT_OK;
}

}  // namespace

// The sum is taken before the HMAC is appended, as both cover the same bytes; taken later it would
// include the HMAC, and read_frame would refuse the frame.
std::string rpc_frame_write(const RPC_FRAME_S& frame, std::string_view key) {
    ByteWriter out;
    out.be16(MAGIC).u8(0).be32(uint32_t(HEADER_SIZE + frame.payload.size()));
    out.be16(frame.sequence).u8(frame.command).fill(RESERVED_SIZE).text(frame.payload);
    const uint16_t sum = byte_sum(text_of(out.view()));
    out.text(cloud_hmac(key, text_of(out.view()))).be16(sum);
    return std::string(text_of(out.view()));
}

int rpc_base_call_async(RPC_BASE_S& base, RPC_ASYNC_MSG_S call, std::string payload) {
    const RPC_PEER_S to = call.peer;
    std::unique_lock lock(base.mtx);
    RPC_NUMBERS_S& numbers = numbers_of(base, to);
    uint16_t sequence = 0;
    // Counts on, from 65,535 to 0. It passes over numbers pending for any peer, because `pending`
    // is keyed by number alone, and those already spent with this one.
    do {
        sequence = ++base.sequence;
    } while (base.pending.contains(sequence) || numbers.used[sequence]);
    note_number(numbers, sequence);
    // Entered before sending: the reply may arrive on another thread before `send` returns, and
    // must find its call.
    base.pending.emplace(sequence, std::move(call));
    lock.unlock();
    PR_TRACE("add async msg sequence %d", sequence);
    const int ret =
        base.send(to, rpc_frame_write({sequence, RPC_CMD_REQUEST, std::move(payload)}, to.key));
    if (ret != OPRT_OK) (void)take(base, sequence);
    return ret;
}

int rpc_base_reply(RPC_BASE_S& base, const RPC_PEER_S& to, uint16_t sequence, std::string payload) {
    std::unique_lock lock(base.mtx);
    const auto own = base.pending.find(sequence);
    if (own != base.pending.end() && own->second.peer.id == to.id) return OPRT_COM_ERROR;
    // The peer's number is spent for own calls too, since this reply, under the same key, would
    // otherwise fit a later call of ours.
    note_number(numbers_of(base, to), sequence);
    lock.unlock();
    return base.send(to, rpc_frame_write({sequence, RPC_CMD_RESPONSE, std::move(payload)}, to.key));
}

// A response goes its own way before the signature check, because its key is that of its call.
// Commands 3 and 4 are refused though their form is valid, and a signed RPC_CMD_NONE is accepted
// without effect.
int rpc_base_recv(RPC_BASE_S& base, const RPC_PEER_S& from, std::string_view bytes) {
    RPC_FRAME_S frame;
    if (!read_frame(bytes, frame)) return OPRT_COM_ERROR;
    if (frame.command == RPC_CMD_RESPONSE) return on_response(base, from, bytes, frame);
    if (frame.command > RPC_CMD_NOTIFY && frame.command != RPC_CMD_NONE) return OPRT_COM_ERROR;
    if (!is_signed(bytes, from.key)) return OPRT_COM_ERROR;
    if (frame.command == RPC_CMD_NONE) return OPRT_OK;
    return (frame.command == RPC_CMD_REQUEST ? base.on_request : base.on_notify)(from, frame);
}

int64_t rpc_base_async_timeout(RPC_BASE_S& base, int64_t now_ms) {
    std::vector<decltype(base.pending)::node_type> due;
    int64_t next_ms = DEADLINE_NEVER;
    std::unique_lock lock(base.mtx);
    // Due calls are moved out under the lock and told after it, so that a callback can make a new
    // call without a deadlock. The iterator steps on before its entry is extracted, which would
    // invalidate it.
    for (auto it = base.pending.begin(); it != base.pending.end();) {
        if (it->second.deadline_ms <= now_ms)
            due.push_back(base.pending.extract(it++));
        else
            next_ms = std::min(next_ms, it++->second.deadline_ms);
    }
    lock.unlock();
    for (const auto& call : due) {
        PR_TRACE("aync msg sequence %d timeout", call.key());
        call.mapped().tell(std::nullopt);
    }
    return next_ms;
}
