// The queues of the reliable transfer as a value, without threads or a clock: one
// for each peer, of which only the head is under way. Peers never wait for each other.
//
// A head is tried five times under one sequence number, waiting 1, 1, 2, 3 and 4 s.
// A queue that has 256 messages loses its newer half. A peer that has failed more
// than ten times in a row loses its oldest messages five at a time.
#pragma once

#include <any>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <span>
#include <string>

#include "lan_cluster/deadline.h"

// One text for the two or three that wait; empty: they go one by one.
using LAN_MSG_MERGE_CB = std::function<std::string(std::span<const std::string> texts)>;
// Once for each message but those merged into another: 0, or LAN_CLS_TIMEOUT.
using LAN_MSG_DONE_CB = std::function<void(int result, const std::string& peer_id,
                                           const std::string& text, const std::any& arg)>;
// Once for a message that two attempts have not brought to its peer, or that is given up
// before: it may go another way. The attempts go on all the same.
using LAN_MSG_OTHER_WAY_CB =
    std::function<void(int attempts, const std::string& peer_id, const std::string& text)>;

struct LAN_MSG_TYPE_S {
    std::function<std::string(const std::string& text, int32_t seq)> func_msg2Json;  // the request
    std::function<bool(const std::string& text)> fits;  // a datagram, under any sequence number
    LAN_MSG_MERGE_CB merge = {};
    LAN_MSG_DONE_CB done = {};
    LAN_MSG_OTHER_WAY_CB other_way = {};
};

struct LAN_MSG_NODE_S {
    const LAN_MSG_TYPE_S* type;
    std::string text;
    std::any arg = {};
    int attempts = 0;
    bool is_diverted = false;  // it has gone the other way, if there is one
};

// Sequence numbers go from 1 to INT32_MAX and round. Whether `seq` comes after
// `last`, which is 0 before the first.
bool lan_msg_seq_is_new(int32_t seq, int32_t last);

struct LAN_MSG_ATTEMPT_S {
    uint64_t number;  // never used again
    std::string peer_id;
    std::string request;
    int64_t timeout_ms;
};

// The callbacks of the types run within these calls, and must not call back.
class TransferQueues final {
public:
    // `send` starts an attempt. One that can't be sent just waits for its time-out.
    explicit TransferQueues(std::function<void(const LAN_MSG_ATTEMPT_S&)> send,
                            int32_t first_seq = 1)
        : send_(std::move(send)), first_seq_(first_seq) {}

    void add(const std::string& peer_id, LAN_MSG_NODE_S message);
    void give_up(const std::string& peer_id);                          // all that waits for it
    void give_up(const std::string& peer_id, LAN_MSG_NODE_S message);  // for one that is no peer
    void clear_failures(const std::string& peer_id);
    void on_answer(const std::string& peer_id, uint64_t attempt, bool is_delivered);

    // Ends and starts attempts. Gives the time at which it wants to run again.
    int64_t run(int64_t now_ms);

private:
    // It outlives the peer: the receiver may still have the last number.
    struct LAN_MSG_PEER_S {
        std::string id;
        int32_t send_seq;
        std::deque<LAN_MSG_NODE_S> queue = {};
        int failures = 0;
        uint64_t attempt = 0;  // under way; 0: none
        Deadline timeout = {};
    };

    static void finish_head(LAN_MSG_PEER_S& peer, int result);
    static void fail_attempt(LAN_MSG_PEER_S& peer);
    static void merge(LAN_MSG_PEER_S& peer);
    void start_attempt(LAN_MSG_PEER_S& peer, int64_t now_ms);

    const std::function<void(const LAN_MSG_ATTEMPT_S&)> send_;
    const int32_t first_seq_;
    std::map<std::string, LAN_MSG_PEER_S> peers_;
    uint64_t attempts_ = 0;
};
