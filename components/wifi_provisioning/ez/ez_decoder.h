// What the two decoders of sniffed frames share.
//
// A decoder is pure: it is fed from one thread, and a new one starts from nothing.
// Its results are 0 for a step done, -1 for a frame of no use, -2 for a wrong
// channel, and OPRT_EZ_IN_PROGRESS.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "wifi_provisioning/link/tkl_wifi.h"
#include "wifi_provisioning/link/wifi_state.h"

constexpr int OPRT_EZ_IN_PROGRESS = -2816;

struct EZ_SENDER_S {
    WIFI_MAC source{};
    WIFI_MAC bssid{};
};

enum EZ_ENCODING_E { EZ_MULTICAST = 0, EZ_BROADCAST = 1 };

// Neither may destroy the decoder.
struct EZ_DECODER_CBS_S {
    // A phone is sending on that channel. A frame summary has no addresses.
    std::function<void(EZ_ENCODING_E encoding, const std::optional<EZ_SENDER_S>& sender,
                       uint8_t channel)>
        lock;
    // Once, at the frame after the last one that was needed.
    std::function<void(const WIFI_CREDENTIALS_S& credentials)> finish;
    uint32_t mode = 0;  // for the log
};
