// The device layer's end of the host's channel, for tests and benchmarks that play it.
#pragma once

#include <unistd.h>

#include <chrono>
#include <optional>

#include "tal_zigbee_host_slabs/host_channel.h"

class DeviceLayerPort final {
public:
    ~DeviceLayerPort() { close(fd_); }

    static void send(TO_HOST_E type, const auto&... payload) {
        host_channel_send(Z3_HOST_PORT, host_msg(type, payload...));
    }

    // The next one of this type within a real minute; those before it are dropped.
    template <class PAYLOAD>
    std::optional<PAYLOAD> next(FROM_HOST_E type,
                                std::chrono::milliseconds wait = std::chrono::minutes(1)) {
        const auto until = std::chrono::steady_clock::now() + wait;
        for (TY_Z3_MSG_S msg; std::chrono::steady_clock::now() < until;) {
            PAYLOAD payload{};
            if (host_channel_recv(fd_, msg, 1000) && msg.type == uint32_t(type) &&
                host_decode(msg.payload, payload))
                return payload;
        }
        return std::nullopt;
    }

    // Returns when the host has handled all that was sent to it, with a radio that answers.
    bool link_check() {
        for (TY_Z3_MSG_S old; host_channel_recv(fd_, old, 0);) {
        }
        for (int tries = 0; tries < 60; ++tries) {
            send(TO_HOST_E::link_check);
            if (next<Z3_VERSION_S>(FROM_HOST_E::link_check, std::chrono::seconds(1))) return true;
        }
        return false;
    }

private:
    const int fd_ = host_channel_open(Z3_DEVICE_LAYER_PORT);
};
