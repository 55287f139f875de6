// What the programs of a bad day hold: each round they must be back where they were in the
// morning. And what they write: a trouble may fill no disk with lines.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "tests/home/large_home.h"

// The machine, beyond that share of its cores. Then any time-out may pass on the fast clock, and
// its error tells nothing of the programs.
bool is_overloaded(double share = 1);

class Usage final {
public:
    explicit Usage(bool is_sanitized) : is_sanitized_(is_sanitized) {}

    // `root`: where the folders of its machine are seen.
    void watch(const std::string& name, const Program& program, const std::string& root);
    void remember();                // a home at rest
    void expect_same();             // again at rest
    void expect_no_errors() const;  // while nothing has gone wrong
    std::string summary() const;

private:
    struct HELD_S : USAGE_S {
        std::set<std::string> files;
    };
    struct WATCHED_S {
        std::string name;
        const Program& program;
        std::string root;
        HELD_S first{};
        long most_kb = 0;
        size_t log_bytes = 0;    // up to the last round
        size_t most_logged = 0;  // in a round
    };

    static HELD_S held_by(const WATCHED_S& one);
    static std::string text_of(const WATCHED_S& one, const HELD_S& now);
    bool is_back(const WATCHED_S& one, const HELD_S& now) const;

    const bool is_sanitized_;  // then their memory tells nothing
    std::vector<WATCHED_S> watched_;
};
