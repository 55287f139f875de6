// Opens the locks of a bad day, and ties each opening to its command.
//
// A lock gets a command only when the one before has opened it or can't come any more. So
// an opening either answers that one command, or repeats the frame of the opening before,
// which the lock tells by its number, or nobody has asked for it.
//
// The locks' protocol repeats a frame whose answer is lost. That is excused once, and only
// where the radio was reset in between. All else fails the test.
#pragma once

#include <optional>

#include "tests/home/bad_day/day.h"

class Unlocks final {
public:
    explicit Unlocks(DAY_S& day) : day_(day) {}

    std::vector<std::string> free_locks();  // that await no command
    bool is_free(const std::string& lock);
    void unlock(const std::string& lock);      // a free one; waits for nothing
    bool has_opened(const std::string& lock);  // since its last command

    // Later commands have come through on all roads, so the gateway has the earlier ones or
    // never will. Their time runs from here.
    void roads_are_clear();

    std::string summary() const;

private:
    struct LOCK_S {
        size_t seen = 0;  // of its openings
        bool awaits = false;
        bool has_opened = false;
        std::optional<int64_t> lost_at_ms;
        int resets_at_command = 0;                // of the radio, as the next
        std::optional<int> resets_before_answer;  // of the last opening; none: it was a repeat
    };

    LOCK_S& look_at(const std::string& id);
    void count_opening(const std::string& id, LOCK_S& lock, bool is_repeat);

    DAY_S& day_;
    std::map<std::string, LOCK_S> locks_;
    int commands_ = 0, opened_ = 0, lost_ = 0, repeats_ = 0;
};
