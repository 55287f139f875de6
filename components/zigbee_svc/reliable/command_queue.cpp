#include "zigbee_svc/reliable/command_queue.h"

#include <algorithm>

namespace {

constexpr int64_t SPACING_MS = 3000;
constexpr int64_t ACK_RETRY_MS = 3000;
constexpr uint8_t ACK_TRIES = 3;
constexpr int64_t KEEP_MS = CommandQueue::REPEAT_MS - 500;  // gone before the next is due
constexpr int64_t URGENT_LEAST_MS = 1000;                   // less time would reach no sleeper

bool replaces(const LOCK_CMD_S& newer, const LOCK_CMD_S& older) {
    if (newer.dev_id != older.dev_id) return false;
    if (newer.cmd == RELIABLE_NET_STAT) return older.cmd == RELIABLE_NET_STAT;
    return newer.ack_type == ACK_HAND_BACK && older.ack_type == ACK_HAND_BACK &&
           newer.dpid == older.dpid;
}

bool is_same(const LOCK_CMD_S& a, const LOCK_CMD_S& b) {
    return a.dpid == b.dpid && a.cmd == b.cmd && a.dev_id == b.dev_id && a.data == b.data;
}

bool goes_before(const LOCK_CMD_NODE_S& a, const LOCK_CMD_NODE_S& b) {
    return a.desc.priority != b.desc.priority ? a.desc.priority : a.due_ms < b.due_ms;
}

}  // namespace

CommandQueue::CommandQueue(uint16_t first_seq, bool renumbers, int64_t repeat_ms)
    : seq_(uint16_t(first_seq - 1)), renumbers_(renumbers), repeat_ms_(repeat_ms) {}

uint16_t CommandQueue::next_seq() {
    const auto has_it = [this](const LOCK_CMD_NODE_S& node) {
        return std::ranges::count(node.seqs, seq_) != 0;
    };
    do {
        seq_ = uint16_t(seq_ % RELIABLE_SEQ_MAX + 1);
    } while (std::ranges::any_of(nodes_, has_it));
    return seq_;
}

CommandQueue::ADDED_E CommandQueue::add(const LOCK_CMD_S& cmd, int64_t now_ms,
                                        std::optional<LOCK_CMD_NODE_S>& send_now) {
    if (renew(cmd, now_ms)) return ADDED;
    nodes_.remove_if([&](const LOCK_CMD_NODE_S& node) { return replaces(cmd, node.desc); });
    if (cmd.max_send == 0) {
        send_now = make_node(cmd, LOCK_STATE_COMMAND, now_ms);
        return ADDED;
    }
    const auto is_copy = [&](const LOCK_CMD_NODE_S& node) { return is_same(cmd, node.desc); };
    if (std::ranges::any_of(nodes_, is_copy)) return DUPLICATE;
    if (!cmd.priority && is_full()) return FULL;

    nodes_.push_back(make_node(cmd, LOCK_STATE_COMMAND, now_ms));
    if (cmd.priority) send_now = count_send(nodes_.back(), now_ms);
    return ADDED;
}

void CommandQueue::add_step(const LOCK_CMD_S& cmd, LOCK_STATE_E step, int64_t now_ms) {
    nodes_.push_back(make_node(cmd, step, now_ms));
}

CommandQueue::ADDED_E CommandQueue::add_result(const LOCK_CMD_S& cmd,
                                               std::span<const uint8_t> result, int64_t now_ms) {
    if (is_full()) return FULL;
    nodes_.push_back(make_node(cmd, LOCK_STATE_RESULT, now_ms));
    nodes_.back().result.assign(result.begin(), result.end());
    return ADDED;
}

const LOCK_CMD_NODE_S* CommandQueue::find(std::string_view dev_id, uint16_t seq) const {
    for (const LOCK_CMD_NODE_S& node : nodes_)
        if (node.send_cnt > 0 && std::ranges::count(node.seqs, seq) && node.desc.dev_id == dev_id)
            return &node;
    return nullptr;
}

bool CommandQueue::has(std::string_view dev_id, LOCK_STATE_E state) const {
    return std::ranges::any_of(nodes_, [&](const LOCK_CMD_NODE_S& node) {
        return node.state == state && node.desc.dev_id == dev_id;
    });
}

void CommandQueue::answer(uint64_t ticket, std::span<const uint8_t> result, int64_t now_ms) {
    const auto node = std::ranges::find(nodes_, ticket, &LOCK_CMD_NODE_S::ticket);
    if (node == nodes_.end()) return;
    if (node->desc.ack_type != ACK_TO_CLOUD) {
        nodes_.erase(node);
        return;
    }
    node->state = LOCK_STATE_RESULT;
    node->result.assign(result.begin(), result.end());
    node->due_ms = now_ms;
}

void CommandQueue::forget(std::string_view dev_id) {
    nodes_.remove_if([&](const LOCK_CMD_NODE_S& node) { return node.desc.dev_id == dev_id; });
}

std::optional<LOCK_CMD_NODE_S> CommandQueue::take_due(int64_t now_ms) {
    nodes_.remove_if([&](const LOCK_CMD_NODE_S& node) { return has_expired(node, now_ms); });
    std::erase_if(sent_ms_, [&](const auto& sent) { return now_ms - sent.second >= SPACING_MS; });

    LOCK_CMD_NODE_S* first = nullptr;
    for (LOCK_CMD_NODE_S& node : nodes_) {
        if (node.due_ms > now_ms || !has_sends_left(node, now_ms)) continue;
        if (!node.desc.priority && sent_ms_.contains(node.desc.dev_id)) continue;
        if (waits_for_older(node, now_ms)) continue;
        if (!first || goes_before(node, *first)) first = &node;
    }
    if (!first) return std::nullopt;
    return count_send(*first, now_ms);
}

std::optional<LOCK_CMD_NODE_S> CommandQueue::take_result(int64_t now_ms) {
    for (LOCK_CMD_NODE_S& node : nodes_) {
        if (node.state != LOCK_STATE_RESULT || node.in_flight || node.due_ms > now_ms) continue;
        node.in_flight = true;
        ++node.ack_cnt;
        return node;
    }
    return std::nullopt;
}

void CommandQueue::result_told(uint64_t ticket, bool success, int64_t now_ms) {
    const auto node = std::ranges::find(nodes_, ticket, &LOCK_CMD_NODE_S::ticket);
    if (node == nodes_.end()) return;
    node->in_flight = false;
    node->due_ms = now_ms + ACK_RETRY_MS;
    // What is given up comes again with the cloud's next list.
    if (success || node->ack_cnt >= ACK_TRIES) nodes_.erase(node);
}

LOCK_CMD_NODE_S CommandQueue::make_node(const LOCK_CMD_S& cmd, LOCK_STATE_E state, int64_t now_ms) {
    return {.desc = cmd,
            .state = state,
            .ticket = ++tickets_,
            .seqs = {next_seq()},
            .given_ms = now_ms,
            .due_ms = now_ms};
}

bool CommandQueue::is_full() const {
    const auto waits = [](const LOCK_CMD_NODE_S& node) { return !node.desc.priority; };
    return size_t(std::ranges::count_if(nodes_, waits)) >= MAX_WAITING;
}

bool CommandQueue::waits_for_older(const LOCK_CMD_NODE_S& node, int64_t now_ms) const {
    if (node.desc.ack_type != ACK_TO_CLOUD) return false;
    for (const LOCK_CMD_NODE_S& older : nodes_) {
        if (&older == &node) return false;
        if (older.desc.ack_type == ACK_TO_CLOUD && has_sends_left(older, now_ms) &&
            older.desc.dev_id == node.desc.dev_id)
            return true;
    }
    return false;
}

// The one that was sent last is still on its way.
bool CommandQueue::renew(const LOCK_CMD_S& cmd, int64_t now_ms) {
    if (cmd.ack_type != ACK_HAND_BACK || cmd.max_send == 0) return false;
    for (LOCK_CMD_NODE_S& node : nodes_) {
        if (!is_same(cmd, node.desc) || node.desc.ack_type != ACK_HAND_BACK) continue;
        if (node.due_ms <= now_ms) return false;
        node.given_ms = now_ms;
        node.desc.max_send = uint8_t(std::min(node.send_cnt + cmd.max_send, int{UINT8_MAX}));
        return true;
    }
    return false;
}

int64_t CommandQueue::urgent_left_ms(const LOCK_CMD_NODE_S& node, int64_t now_ms) const {
    return node.given_ms + 2 * repeat_ms_ - now_ms;
}

bool CommandQueue::has_sends_left(const LOCK_CMD_NODE_S& node, int64_t now_ms) const {
    const bool is_late =
        node.desc.ack_type == ACK_HAND_BACK && urgent_left_ms(node, now_ms) < URGENT_LEAST_MS;
    return node.state != LOCK_STATE_RESULT && node.send_cnt < node.desc.max_send && !is_late;
}

bool CommandQueue::has_expired(const LOCK_CMD_NODE_S& node, int64_t now_ms) const {
    return node.state != LOCK_STATE_RESULT && !has_sends_left(node, now_ms) &&
           now_ms >= node.due_ms + repeat_ms_;
}

LOCK_CMD_NODE_S CommandQueue::count_send(LOCK_CMD_NODE_S& node, int64_t now_ms) {
    if (renumbers_ && node.send_cnt > 0) node.seqs.push_back(next_seq());
    ++node.send_cnt;
    node.due_ms = now_ms + repeat_ms_;
    if (node.desc.ack_type == ACK_HAND_BACK)
        node.keep_ms = uint16_t(std::min(KEEP_MS, urgent_left_ms(node, now_ms)));
    // A lock that got two, or one behind the end of the exchange, would have a key that nobody
    // else knows.
    if (node.state == LOCK_STATE_RANDOM) node.keep_ms = uint16_t(KEEP_MS);
    sent_ms_[node.desc.dev_id] = now_ms;
    return node;
}
