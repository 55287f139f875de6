// Watches whether the local network is there, and logs each change.
//
//   DOWN --success--> UPPING --third success in a row--> UP;  any failure --> DOWN
//
// Nothing starts it: the panel has no host to ask.
#pragma once

#include <functional>
#include <string>

namespace app {

class NetMonitor final {
public:
    enum State { DOWN = 0, UPPING = 1, UP = 2 };
    State step(bool reached);

private:
    State state() const;

    int successes_ = 0;  // in a row, until there are enough
};

// One ping, which may take 3 s. No shell sees the host.
bool net_ping(const std::string& host);

// A thread's body: tests once a second.
[[noreturn]] void thread_netStatusMonitor(const std::function<bool()>& test);

}  // namespace app
