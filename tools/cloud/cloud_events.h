// What the gateways sent, kept until somebody waits for it.
//
// Call from any thread. Each event is taken once; the oldest of many are lost.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <string>

enum class CLOUD_EVENT_E {
    REQUEST,  // name: the API
    REPORT,   // name: the DP
    COMMAND,  // of a panel; name: the DP
    MESSAGE,  // name: the protocol number
};

struct CLOUD_EVENT_S {
    CLOUD_EVENT_E kind;
    std::string device;
    std::string name;
    std::string json;  // body, value or whole message
    std::string line;  // as the cloud told it
};

class CloudEvents final {
public:
    void add(CLOUD_EVENT_S event);
    // The oldest that fits; an empty device fits all. None when the time is over.
    std::optional<CLOUD_EVENT_S> take(CLOUD_EVENT_E kind, const std::string& device,
                                      const std::string& name, int timeout_ms);
    void forget(CLOUD_EVENT_E kind, const std::string& device, const std::string& name);

private:
    std::mutex mtx_;  // guards everything below
    std::condition_variable added_;
    std::deque<CLOUD_EVENT_S> events_;
};
