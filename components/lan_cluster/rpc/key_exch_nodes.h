// The two ends of key exchanges (key_exch.h) on TCP 6682.
//
// Node A connects, on the thread "lan_key_exch". Node B serves one connection at a
// time on "lan_nsvr"; while this gateway follows a master, only from that address.
// Call from any thread; nothing waits. Callbacks run with no lock held.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

constexpr uint16_t LAN_KEY_EXCH_PORT = 6682;

enum KEY_EXCH_PHASE_E {
    KEY_EXCH_UNDER_WAY = 1,  // node B has answered a first frame under the right key
    KEY_EXCH_FINISHED = 2,
};

struct LAN_KEY_EXCH_RESULT_S {
    KEY_EXCH_PHASE_E phase = KEY_EXCH_FINISHED;
    int result = 0;
    std::string key;  // the session key, after success
    uint32_t ip = 0;  // of the other end
};
using LAN_KEY_EXCH_CB = std::function<void(const LAN_KEY_EXCH_RESULT_S& outcome)>;

// `tell` hears how it finished, within 30 s, unless it is cancelled before.
void lan_key_exch_nodeA_start(uint32_t attempt, uint32_t ip, const std::string& local_key,
                              LAN_KEY_EXCH_CB tell);
void lan_key_exch_nodeA_cancel(uint32_t attempt);

// `tell` hears nothing of a connection that never shows the local key.
int lan_key_exch_nodeB_init(LAN_KEY_EXCH_CB tell);  // opens nothing yet
void lan_key_exch_nodeB_open();                     // unless it is open
