// The live log: each line that is logged from now on goes to one receiver.
//
// Logging never waits for the receiver. Lines gather in a buffer, which
// "wq_system" empties a few times a second; when it can't keep up, lines are
// lost.
#pragma once

#include <functional>
#include <string>
#include <string_view>

struct LIVE_LOG_S {
    std::string output;  // its name in the log manager
    // Both run on "wq_system". What `send` logs itself is not printed.
    std::function<void(std::string_view line)> send;
    std::function<bool()> is_wanted;  // asked before each sending; false ends it
};
// On "wq_system". Ends the one before.
int live_log_start(LIVE_LOG_S log);
