/*
 * Checks order, spacing, repeats and results of a `CommandQueue` on a clock that the test moves
 * itself. Frames that `add` hands back at once and frames taken by `walk_until` are written into
 * one string, as device, first data byte and second, so "a1@0 a1@9 " shows a whole run. Each test
 * runs twice, with and without a new number for a repeat. `now_s_` carries on between calls, so a
 * test that starts over has to set it back.
 */
#include "zigbee_svc/reliable/command_queue.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using enum CommandQueue::ADDED_E;

LOCK_CMD_S password(const char* lock, uint8_t value) {
    return {.dev_id = lock, .data = {value}, .dpid = 24, .max_send = 3, .ack_type = ACK_TO_CLOUD};
}
// Unlike a password, it has priority and can come straight out of `add`, and it is sent twice at
// most.
LOCK_CMD_S unlock(const char* lock, uint8_t value) {
    return {.dev_id = lock,
            .data = {value},
            .dpid = 21,
            .priority = true,
            .max_send = 2,
            .ack_type = ACK_HAND_BACK};
}
LOCK_CMD_S status(uint8_t value) {
    return {.dev_id = "a", .cmd = RELIABLE_NET_STAT, .data = {value}, .max_send = 1};
}

// For both dialects: the parameter is whether a repeat has a new number.
class Queue : public testing::TestWithParam<bool> {
protected:
    CommandQueue::ADDED_E add(const LOCK_CMD_S& cmd) {
        std::optional<LOCK_CMD_NODE_S> at_once;
        const auto added = queue_.add(cmd, now_s_ * 1000, at_once);
        if (at_once) note(*at_once);
        return added;
    }
    void walk_until(int64_t end_s) {
        // More than one device may be due at the same second, so each step of 3 s takes until
        // nothing is left.
        for (; now_s_ <= end_s; now_s_ += 3)
            while (const auto node = queue_.take_due(now_s_ * 1000)) note(*node);
    }
    void note(const LOCK_CMD_NODE_S& node) {
        keeps_ms_.push_back(node.keep_ms);
        sent_ += node.desc.dev_id + std::to_string(node.desc.data[0]) + '@' +
                 std::to_string(now_s_) + ' ';
        seqs_.push_back(node.seq());
    }

    CommandQueue queue_{1, GetParam()};
    int64_t now_s_ = 0;
    std::string sent_;
    std::vector<uint16_t> seqs_;
    std::vector<uint16_t> keeps_ms_;
};
INSTANTIATE_TEST_SUITE_P(Dialects, Queue, testing::Bool());

TEST_P(Queue, RepeatsSpacesAndReplaces) {
    // A repeat comes 9 s after the send before it, and two frames to one device keep 3 s apart,
    // while another device need not wait: a2 goes at 3, b1 at 0. A newer unlock replaces the
    // older, so a1 has no repeat at 9. A newer status replaces one that waits. Commands with no
    // `max_send` go out once each, even if they are equal.
    const struct {
        const char* what;
        std::vector<LOCK_CMD_S> given;
        int first_walk_s;
        const char* sent;
    } cases[] = {
        {"repeats", {password("a", 1)}, 0, "a1@0 a1@9 a1@18 "},
        {"a duplicate", {password("a", 1), password("a", 1)}, 0, "a1@0 a1@9 a1@18 "},
        {"spacing",
         {password("a", 1), status(2), password("b", 1)},
         0,
         "a1@0 b1@0 a2@3 a1@9 b1@9 a1@18 b1@18 "},
        {"an unlock first", {password("a", 1), unlock("a", 9)}, 0, "a9@0 a1@3 a9@9 a1@12 a1@21 "},
        {"the newer unlock",
         {unlock("a", 1), unlock("b", 1), unlock("a", 0)},
         0,
         "a1@0 b1@0 a0@0 b1@9 a0@9 "},
        {"an unlock is never late", {unlock("a", 1)}, 17, "a1@0 "},
        {"the newest status", {status(1), status(0), status(1)}, 0, "a1@0 "},
        {"once", {{.dev_id = "a", .data = {1}}, {.dev_id = "a", .data = {1}}}, 0, "a1@0 a1@0 "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        now_s_ = 0;
        sent_.clear();
        for (const LOCK_CMD_S& cmd : c.given) add(cmd);
        // Skipping ahead shows a queue that nobody visited: at 17 s the unlock's repeat, due at 9
        // s, is dropped instead of sent late.
        now_s_ = c.first_walk_s;
        walk_until(40);
        EXPECT_EQ(sent_, c.sent);
        EXPECT_EQ(queue_.size(), 0U);
    }
}

// A lock that comes back finds one frame at the radio, and none of a wish that is 16 s old.
TEST_P(Queue, WhoeverTapsAgainMakesNoFurtherFrame) {
    for (const int tap_s : {0, 2, 4}) {
        now_s_ = tap_s;
        EXPECT_EQ(add(unlock("a", 1)), ADDED);
    }
    now_s_ = 6;
    walk_until(40);
    EXPECT_EQ(sent_, "a1@0 a1@9 a1@18 ");
    // The last tap at 4 s lets the wish live until 20 s. The frame of 18 s may therefore wait at
    // the radio for only 2000 ms, the earlier ones for the full 7500.
    EXPECT_THAT(keeps_ms_, ElementsAre(7500, 7500, 2000));
}

TEST_P(Queue, NoCodeComesBackBehindItsCorrectionOrItsDeletion) {
    // The newer command waits for all three sends of the older one, at 0, 9 and 18 s. Were they
    // mixed, a late a1 could undo a2. Lock b is not held up.
    for (const uint8_t dpid : {24, 25}) {
        SCOPED_TRACE(int{dpid});
        now_s_ = 0;
        sent_.clear();
        LOCK_CMD_S newer = password("a", 2);
        newer.dpid = dpid;
        add(password("a", 1));
        add(newer);
        add(password("b", 1));
        walk_until(60);
        EXPECT_EQ(sent_, "a1@0 b1@0 a1@9 b1@9 a1@18 b1@18 a2@21 a2@30 a2@39 ");
    }
}

TEST_P(Queue, AnyNumberOfTheCommandAnswersItButOnlyFromItsDevice) {
    add(password("a", 1));
    EXPECT_FALSE(queue_.find("a", 1));  // not sent yet
    walk_until(33);
    EXPECT_EQ(seqs_,
              (GetParam() ? std::vector<uint16_t>{1, 2, 3} : std::vector<uint16_t>{1, 1, 1}));
    EXPECT_FALSE(queue_.find("b", 1));
    // Number 1 still finds the command when its repeats went out as 2 and 3, and even 15 s after
    // the last send.
    ASSERT_TRUE(queue_.find("a", 1));

    queue_.answer(queue_.find("a", 1)->ticket, std::vector<uint8_t>(100), 0);
    std::vector<int64_t> tries_ms;
    for (int64_t ms = 0; ms < 20'000; ms += 1000) {
        const auto node = queue_.take_result(ms);
        if (!node) continue;
        EXPECT_FALSE(queue_.take_result(ms + 5000));  // it is in flight
        EXPECT_EQ(node->result.size(), 100U);
        // A result that could not be told is offered again 3 s later. After the third failure it
        // is given up, and the queue is empty.
        queue_.result_told(node->ticket, false, ms);
        tries_ms.push_back(ms);
    }
    EXPECT_THAT(tries_ms, ElementsAre(0, 3000, 6000));
    EXPECT_EQ(queue_.size(), 0U);
}

TEST_P(Queue, AFullQueueTakesAnUnlock) {
    // 200 passwords fill the queue. A duplicate is recognised before the limit counts, and an
    // unlock gets in beyond it.
    for (uint8_t n = 0; n < 200; ++n) ASSERT_EQ(add(password("a", n)), ADDED);
    EXPECT_EQ(add(password("a", 7)), DUPLICATE);
    EXPECT_EQ(add(password("b", 0)), FULL);
    EXPECT_EQ(add(unlock("b", 1)), ADDED);
    EXPECT_EQ(sent_, "b1@0 ");
    queue_.forget("a");
    EXPECT_EQ(add(password("b", 0)), ADDED);
}

TEST_P(Queue, NumbersWrapAroundThoseThatAreQueued) {
    add(password("a", 1));
    // Runs the counter up to 65000, after which it begins again at 1. That number belongs to the
    // queued password, so 2 comes next.
    while (queue_.next_seq() != 65000) {
    }
    EXPECT_EQ(queue_.next_seq(), 2);
}

}  // namespace
