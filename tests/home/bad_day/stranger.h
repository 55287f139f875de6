// Somebody on the LAN, who hears what all machines say, and repeats it: as it came, with their
// addresses, and once more from his own.
//
// Or he says that he is one of the gateways, and returns to the others what they tell him then.
//
// He knows no keys but those that anybody has. The home's Wi-Fi lamps and the cloud hear
// nothing of him.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <string>
#include <thread>

class Stranger final {
public:
    Stranger();  // begins to listen
    bool hears_all() const { return fd_ >= 0; }
    ~Stranger();
    Stranger(const Stranger&) = delete;
    Stranger& operator=(const Stranger&) = delete;

    void repeat();  // what he has heard so far; returns when he is through
    // False: he hasn't heard the machine with that address yet.
    bool pass_for(const std::string& ip, const std::function<void()>& meanwhile);

private:
    struct PACKET_S {
        std::string frame;    // with its Ethernet header
        std::string payload;  // of the datagram
        uint32_t from = 0;    // as in the packet, like the others
        uint32_t to = 0;
        uint16_t port = 0;
    };
    struct CALL_S {  // what one end of a TCP connection has said
        uint32_t to = 0;
        uint16_t port = 0;
        std::map<uint32_t, std::string> parts;  // by their sequence numbers
    };

    void listen(const std::stop_token& stop);
    void keep(const std::string& frame);
    void say(const PACKET_S& packet) const;
    static void call(const CALL_S& call);

    int fd_ = -1;
    std::deque<PACKET_S> packets_;
    std::map<std::string, CALL_S> calls_;  // by both ends' addresses
    std::jthread ear_;
};
