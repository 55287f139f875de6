// Opens the locks of a bad day, and judges each opening.
//
// A lock may open as often as somebody has wanted it, or less, but never without a wish, nor
// long after it. What doesn't open is never told as opened.
//
// The locks' protocol repeats a frame whose answer is lost, and the lock tells that by its
// number. It is excused once, and only where the radio was reset in between.
#pragma once

#include <deque>
#include <optional>

#include "tests/home/bad_day/day.h"

class Unlocks final {
public:
    explicit Unlocks(DAY_S& day) : day_(day) {}

    // Those behind both gateways; some fetch their frames seldom.
    std::vector<std::string> locks() const;
    std::vector<std::string> quick_locks() const;

    void unlock(const std::string& lock);      // by some road; waits for nothing
    bool has_opened(const std::string& lock);  // since its last command
    bool awaits(const std::string& lock);      // it may open for an earlier one

    // Later commands have come through on all roads, so the gateways have the earlier ones or
    // never will. Their time runs from here.
    void roads_are_clear();
    // One is out of reach when somebody opens it, and is back some time later. It may have missed
    // the first try by then, and must not get both. Call the second now and then.
    void lose_one();
    void look_at_all();

    std::string summary() const;

private:
    struct WISH_S {
        int resets = 0;  // of the radio, as the next
        std::optional<int64_t> until_ms{};
    };
    struct LOCK_S {
        size_t seen = 0;  // of its openings
        bool has_opened = false;
        std::deque<WISH_S> wishes;
        std::optional<int> resets_before_answer;  // of the last opening; none: it was a repeat
    };

    LOCK_S& look_at(const std::string& id);
    void count_opening(const std::string& id, LOCK_S& lock, int64_t at_ms, bool is_repeat);

    DAY_S& day_;
    std::map<std::string, LOCK_S> locks_;
    std::string lost_;  // empty: all are in reach
    int64_t back_ms_ = 0;
    int commands_ = 0, opened_ = 0, repeats_ = 0;
};
