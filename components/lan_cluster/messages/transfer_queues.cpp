#include "lan_cluster/messages/transfer_queues.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "lan_cluster/cluster_node.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

constexpr int ATTEMPTS_MAX = 5;
constexpr int ATTEMPTS_BEFORE_OTHER_WAY = 2;
constexpr int FAILURES_MAX = 10;
constexpr size_t DISCARD_COUNT = 5;
constexpr size_t QUEUE_MAX = 256;
constexpr size_t MERGE_MAX = 3;
constexpr int32_t HALF_OF_ALL_SEQS = 1 << 30;

using QUEUE = std::deque<LAN_MSG_NODE_S>;

void count_on(int32_t& seq) {
    seq = seq == INT32_MAX ? 1 : seq + 1;
}

void divert(const std::string& peer_id, LAN_MSG_NODE_S& message) {
    if (std::exchange(message.is_diverted, true) || !message.type->other_way) return;
    message.type->other_way(message.attempts, peer_id, message.text);
}

void finish(const std::string& peer_id, LAN_MSG_NODE_S& message, int result) {
    if (result != OPRT_OK) divert(peer_id, message);
    if (message.type->done) message.type->done(result, peer_id, message.text, message.arg);
}

void discard(const std::string& peer_id, QUEUE& queue, size_t first, size_t count) {
    const auto begin = queue.begin() + ptrdiff_t(first);
    const auto end = begin + ptrdiff_t(std::min(count, queue.size() - first));
    for (auto it = begin; it != end; ++it) finish(peer_id, *it, LAN_CLS_TIMEOUT);
    queue.erase(begin, end);
}

}  // namespace

bool lan_msg_seq_is_new(int32_t seq, int32_t last) {
    if (seq <= 0 || last == 0) return seq > 0;
    return seq > last ? seq - last <= HALF_OF_ALL_SEQS : last - seq > HALF_OF_ALL_SEQS;
}

void TransferQueues::add(const std::string& peer_id, LAN_MSG_NODE_S message) {
    QUEUE& queue = peers_.try_emplace(peer_id, peer_id, first_seq_).first->second.queue;
    if (queue.size() >= QUEUE_MAX) {
        PR_WARN("msg to peer %s num %d. start fast discard msg ", peer_id.c_str(),
                int(queue.size()));
        discard(peer_id, queue, QUEUE_MAX / 2, QUEUE_MAX);
    } else if (queue.size() == QUEUE_MAX / 2) {
        PR_WARN("msg to peer %s LAN MSG num %d", peer_id.c_str(), int(queue.size()));
    }
    queue.push_back(std::move(message));
}

void TransferQueues::give_up(const std::string& peer_id) {
    const auto it = peers_.find(peer_id);
    if (it == peers_.end()) return;
    LAN_MSG_PEER_S& peer = it->second;
    // The head may have arrived, and the next would then pass for its duplicate.
    if (!peer.queue.empty() && peer.queue.front().attempts > 0) finish_head(peer, LAN_CLS_TIMEOUT);
    discard(peer_id, peer.queue, 0, QUEUE_MAX);
    peer.failures = 0;
}

void TransferQueues::give_up(const std::string& peer_id, LAN_MSG_NODE_S message) {
    PR_WARN("id %s not exist", peer_id.c_str());
    finish(peer_id, message, LAN_CLS_TIMEOUT);
}

void TransferQueues::clear_failures(const std::string& peer_id) {
    if (const auto it = peers_.find(peer_id); it != peers_.end()) it->second.failures = 0;
}

void TransferQueues::on_answer(const std::string& peer_id, uint64_t attempt, bool is_delivered) {
    const auto it = peers_.find(peer_id);
    if (it == peers_.end() || it->second.attempt != attempt) return;  // it has ended before
    LAN_MSG_PEER_S& peer = it->second;
    if (!is_delivered) return fail_attempt(peer);
    PR_TRACE("__send_async_cb. id[%s] seq:%d OK", peer_id.c_str(), peer.send_seq);
    peer.failures = 0;
    finish_head(peer, OPRT_OK);
}

int64_t TransferQueues::run(int64_t now_ms) {
    int64_t next_ms = DEADLINE_NEVER;
    for (auto& [id, peer] : peers_) {
        if (peer.timeout.take(now_ms)) fail_attempt(peer);
        if (peer.attempt == 0 && !peer.queue.empty()) start_attempt(peer, now_ms);
        next_ms = std::min(next_ms, peer.timeout.at_ms());
    }
    return next_ms;
}

void TransferQueues::finish_head(LAN_MSG_PEER_S& peer, int result) {
    finish(peer.id, peer.queue.front(), result);
    peer.queue.pop_front();
    peer.attempt = 0;
    peer.timeout.stop();
    count_on(peer.send_seq);
}

void TransferQueues::fail_attempt(LAN_MSG_PEER_S& peer) {
    LAN_MSG_NODE_S& head = peer.queue.front();
    const int attempts = head.attempts;
    PR_DEBUG("__send_async_cb retry id:%s seq:%d", peer.id.c_str(), peer.send_seq);
    peer.attempt = 0;
    peer.timeout.stop();
    if (attempts == ATTEMPTS_BEFORE_OTHER_WAY) divert(peer.id, head);
    if (attempts == ATTEMPTS_MAX) {
        PR_WARN("discard msg to id [%s]", peer.id.c_str());
        finish_head(peer, LAN_CLS_TIMEOUT);
    }
    if (++peer.failures <= FAILURES_MAX || attempts == 1) return;
    PR_WARN("retry cnt:%d, try to discard some msg to id [%s]", peer.failures, peer.id.c_str());
    discard(peer.id, peer.queue, 0, DISCARD_COUNT);
    peer.failures -= 2;
    count_on(peer.send_seq);
}

void TransferQueues::merge(LAN_MSG_PEER_S& peer) {
    const LAN_MSG_TYPE_S& type = *peer.queue.front().type;
    if (!type.merge) return;
    std::vector<std::string> texts;
    for (const LAN_MSG_NODE_S& message : peer.queue) {
        if (message.type != &type || texts.size() == MERGE_MAX) break;
        texts.push_back(message.text);
    }
    if (texts.size() < 2) return;
    std::string merged = type.merge(texts);
    if (merged.empty() || !type.fits(merged)) {
        PR_DEBUG("merge fail.");
        return;
    }
    PR_DEBUG("merge msg cnt:%d.", int(texts.size()));
    peer.queue.front().text = std::move(merged);
    peer.queue.erase(peer.queue.begin() + 1, peer.queue.begin() + std::ssize(texts));
}

void TransferQueues::start_attempt(LAN_MSG_PEER_S& peer, int64_t now_ms) {
    if (peer.queue.front().attempts == 0) merge(peer);
    LAN_MSG_NODE_S& head = peer.queue.front();
    const int64_t timeout_ms = plat_peer_ms(int64_t{std::max(head.attempts++, 1)} * 1000);
    peer.attempt = ++attempts_;
    peer.timeout.set(now_ms + timeout_ms);
    send_({peer.attempt, peer.id, head.type->func_msg2Json(head.text, peer.send_seq), timeout_ms});
}
