// TLS with a phone on the gateway's access point, under a key that both know.
//
// The gateway has accepted the connection, yet it is the TLS client. Only TLS 1.2 with
// two suites of plain PSK: with any other, a certificate could stand in for the key.
// The socket stays the caller's, and must not block. One thread at a time.
#pragma once

#include <poll.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

struct TLS_AP_S;
struct TLS_AP_FREE {
    void operator()(TLS_AP_S* tls) const;
};
using TLS_AP_PTR = std::unique_ptr<TLS_AP_S, TLS_AP_FREE>;

// The time-out is for the whole handshake, and `cancel` ends it when it gets ready. 0 or -1.
int rori_tls_connect_ap(TLS_AP_PTR& out, int fd, int timeout_s, std::string identity,
                        std::string key, pollfd cancel = {-1, 0, 0});

// The number of bytes; 0: none yet; -1: a failure, or the phone has closed. Read until 0
// before waiting on the socket.
int rori_tls_read_ap(TLS_AP_S& tls, std::span<uint8_t> buffer);
int rori_tls_write_ap(TLS_AP_S& tls, std::string_view data);  // all of it, or -1
