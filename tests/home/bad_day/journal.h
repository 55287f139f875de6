// What has happened in the home of a bad day, to see a failure again: typed at the prompt
// of `./run --panel`, the lines do the same. Those with a "#" say what no command does.
//
// Call from one thread.
#pragma once

#include <cstdint>
#include <deque>
#include <string>

class Journal final {
public:
    // "press a001", or "# the disks are full". The time since the last one shows as "wait 3".
    void add(const std::string& line);
    std::string text() const;  // the last few hundred lines

private:
    std::deque<std::string> lines_;
    int64_t told_ms_ = 0;  // the time up to here is in the lines
};
