/*
 * Checks how TransferQueues numbers, retries, merges and gives up messages, with a clock that the
 * fixture moves by itself. add queues a text for a peer, run lets the queues work up to a given
 * time and collects their attempts, and on_answer confirms an attempt by its peer and number. The
 * callbacks in type_ print the requests and note results in done_ and diversions in diverted_,
 * which the tests then compare.
 */
#include "lan_cluster/messages/transfer_queues.h"

#include <gmock/gmock.h>

#include <random>

#include "runtime/uni_text.h"

namespace {

using testing::ElementsAre;

class Transfer : public testing::Test {
protected:
    // The longest text that type_ accepts as fitting.
    static constexpr size_t FITS = 10;

    void add(const std::string& text, const std::string& peer = "p") {
        queues_->add(peer, {&type_, text});
    }
    // Runs up to that time, and gives the requests that it has sent.
    std::vector<std::string> run(int64_t until_ms) {
        // Cleared at the start and not at the end, so deliver_last can still answer an attempt of
        // the last run.
        attempts_.clear();
        // Jumps from one time the queues ask for to the next. The queues run at least once, so run
        // with the present time sends what was just added.
        for (int64_t next_ms; (next_ms = queues_->run(now_ms_)) <= until_ms;) now_ms_ = next_ms;
        now_ms_ = until_ms;
        std::vector<std::string> requests;
        for (const auto& attempt : attempts_) requests.push_back(attempt.request);
        return requests;
    }
    // Needs a last run that sent something.
    void deliver_last() {
        queues_->on_answer(attempts_.back().peer_id, attempts_.back().number, true);
    }
    void start(int32_t first_seq) {
        queues_.emplace([this](const auto& attempt) { attempts_.push_back(attempt); }, first_seq);
    }
    void SetUp() override { start(1); }

    int64_t now_ms_ = 0;
    std::vector<LAN_MSG_ATTEMPT_S> attempts_;
    std::vector<std::pair<std::string, int>> done_;
    std::vector<std::string> diverted_;
    // Messages point to this object, so a test can still set merge after SetUp. Left empty, as
    // here, each message goes alone.
    LAN_MSG_TYPE_S type_ = {
        [](const std::string& text, int32_t seq) { return std::to_string(seq) + ':' + text; },
        [](const std::string& text) { return text.size() <= FITS; },
        {},
        [this](int result, auto&, const std::string& text, auto&) {
            done_.emplace_back(text, result);
        },
        [this](int, auto&, const std::string& text) {
            diverted_.push_back(text + " at " + std::to_string(now_ms_));
        }};
    // Declared last and so destroyed first, while the things its callbacks use still exist.
    std::optional<TransferQueues> queues_;
};

TEST_F(Transfer, TriesFiveTimesWithoutHoldingUpOtherPeers) {
    add("lost", "dead");
    add("next", "dead");
    add("a", "living");
    add("b", "living");
    // Each peer has its own count, so both begin with 1.
    EXPECT_THAT(run(0), ElementsAre("1:lost", "1:a"));
    deliver_last();
    EXPECT_THAT(run(0), ElementsAre("2:b"));
    deliver_last();
    // The first try was in run(0), so four more make five. The diversion at 2000 does not stop the
    // tries; only after the fifth does the next message go out.
    EXPECT_THAT(run(11'000), ElementsAre("1:lost", "1:lost", "1:lost", "1:lost", "2:next"));
    EXPECT_THAT(diverted_, ElementsAre("lost at 2000"));
    EXPECT_THAT(done_, ElementsAre(std::pair("a", 0), std::pair("b", 0), std::pair("lost", -20)));
}

TEST_F(Transfer, MergesWhatHasGatheredIfItFits) {
    type_.merge = [](std::span<const std::string> texts) { return uni_join(texts, '+'); };
    add("a");
    EXPECT_THAT(run(0), ElementsAre("1:a"));
    // These gather while "a" awaits its answer. "3:too long" has just 10 characters, so nothing
    // can join it, and "e" and "f" stay behind it to keep the order.
    for (const char* text : {"b", "c", "d", "too long", "e", "f"}) add(text);
    EXPECT_THAT(run(1000), ElementsAre("1:a")) << "a retry stays as it was";
    for (const char* request : {"2:b+c+d", "3:too long", "4:e+f"}) {
        deliver_last();
        EXPECT_THAT(run(1000), ElementsAre(request));
    }
}

TEST_F(Transfer, CountsOnPastTheHeadOfADeletedPeerWhoseMessagesGoAnotherWayOnce) {
    add("twice", "q");
    add("next", "q");
    // By now "twice" has been sent and diverted at 2000, while "next" still waits. Giving up must
    // divert only the second.
    run(2500);
    queues_->give_up("q");
    queues_->give_up("q", {&type_, "late"});
    EXPECT_THAT(diverted_, ElementsAre("twice at 2000", "next at 2500", "late at 2500"));
    done_.clear();

    add("sent");
    add("waiting");
    run(2500);
    // A copy, because the next run clears attempts_.
    const LAN_MSG_ATTEMPT_S old = attempts_.back();
    queues_->give_up("p");
    add("new");
    // Only "sent" had taken a number, so the count goes on with 2, and the late answer to 1 cannot
    // pass for one to "new".
    EXPECT_THAT(run(2500), ElementsAre("2:new"));
    queues_->on_answer("p", old.number, true);
    EXPECT_THAT(done_, ElementsAre(std::pair("sent", -20), std::pair("waiting", -20)));
}

TEST_F(Transfer, LosesTheNewerHalfOfAFullQueueAndHurriesThroughADeadPeers) {
    // The message "256" is one too many: 128 to 255 fail at once, and 0 to 127 and the new one
    // stay. These 129 then have to be through in 129 seconds.
    for (int i = 0; i <= 256; i++) add(std::to_string(i));
    ASSERT_EQ(done_.size(), 128u);
    EXPECT_EQ(done_.front(), std::pair(std::string("128"), -20));
    run(129 * 1000);
    EXPECT_EQ(done_.size(), 257u);
}

// The receiver is the rule by which the message queue takes a number.
TEST_F(Transfer, DeliversOnceAndInOrderOverABadLineAndTheWrap) {
    constexpr int COUNT = 200;
    // Starts about 100 below the largest number, so the wrap comes halfway.
    start(INT32_MAX - COUNT / 2);
    std::mt19937 random(1);
    std::multimap<int64_t, std::function<void()>> line;
    // Two copies with a 40% chance each: 36% of the packets are lost, 16% arrive twice, and delays
    // up to 1499 ms mix their order.
    const auto carry = [&](const std::function<void()>& arrive) {
        for (int copy = 0; copy < 2; copy++)
            if (random() % 100 < 40) line.emplace(now_ms_ + int64_t(random() % 1500), arrive);
    };
    int32_t last = 0;
    std::vector<int> received;
    for (int sent = 0; sent < COUNT || done_.size() < COUNT || !line.empty();) {
        // At most three messages are open at a time.
        if (sent < COUNT && sent - std::ssize(done_) < 3) add(std::to_string(sent++));
        run(now_ms_ + 100);
        for (const LAN_MSG_ATTEMPT_S& attempt : attempts_) {
            carry([&, attempt] {
                if (const int32_t seq = std::stoi(attempt.request); lan_msg_seq_is_new(seq, last)) {
                    last = seq;
                    received.push_back(
                        std::stoi(attempt.request.substr(attempt.request.find(':') + 1)));
                }
                // Old numbers are answered too, or a sender whose answer got lost would try on in
                // vain.
                carry([&, attempt] { queues_->on_answer("p", attempt.number, true); });
            });
        }
        while (!line.empty() && line.begin()->first <= now_ms_)
            line.extract(line.begin()).mapped()();
    }

    // No neighbour is greater or equal, so the texts rise strictly: none came twice or out of
    // order.
    EXPECT_EQ(std::ranges::adjacent_find(received, std::greater_equal()), received.end());
    EXPECT_LT(last, COUNT) << "it has wrapped";
    ASSERT_EQ(done_.size(), size_t{COUNT});
    int delivered = 0;
    for (int i = 0; i < COUNT; i++) {
        const auto& [text, result] = done_[size_t(i)];
        EXPECT_EQ(text, std::to_string(i));
        // A failed message may have arrived all the same, if only its answers were lost. One
        // reported as delivered must have arrived.
        EXPECT_TRUE(result == -20 || std::ranges::binary_search(received, i)) << i;
        delivered += result == 0;
    }
    // Some must fail too, or the line was not bad enough to prove anything.
    EXPECT_THAT(delivered, testing::AllOf(testing::Gt(COUNT / 2), testing::Lt(COUNT)));
}

}  // namespace
