// What surrounds the Zigbee services, played by the test: the host, the cloud and the
// key-value store. Device layer, engine and registry are real.
//
// The clock stands still, and a pause takes no time. The time of day is 1700000000, the
// first sequence number 1, and each random value A1A2A3A4.
#pragma once

#include <gmock/gmock.h>

#include <future>
#include <map>

#include "components/smart_frame/engine_world.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

using TEXTS = std::vector<std::string>;
using BYTES = std::vector<uint8_t>;
using FRAMES = std::vector<TY_APS_FRAME_S>;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr char DEV[] = "a001000000000001";
constexpr char OTHER[] = "a001000000000002";

constexpr uint32_t LOCK = 0x0FD00900, FINGER_LOCK = 0x0F500903, AUTH_LOCK = 0x8F500900;
constexpr uint32_t REX_LOCK = 0x01000901, MCU = 0x0AD00200, BRIDGE = 0x08120600;

// Change it only while the services rest.
struct SERVICE_WORLD_S {
    bool sends_fail = false;
    uint8_t channel = 11;
    std::function<void(const TY_Z3_MSG_S&)> on_send;  // in the sender's thread

    // By the end of an API's name; "fail" fails. Any other gives `true`.
    std::map<std::string, std::string> answers;
    std::shared_future<void> hold;  // each answer waits for it

    std::map<std::string, std::string, std::less<>> stored;
    int read_result = 0;  // not 0: each one fails so, as in the next
    int write_result = 0;
};
SERVICE_WORLD_S& service_world();

BYTES bin(std::string digits);  // blanks don't count
std::string hex(std::span<const uint8_t> bytes);
std::string hex(uint32_t number, size_t bytes);
TEXTS hexes(TEXTS with_blanks);

void note(const std::string& line);  // for `calls`

class Services : public testing::Test {
protected:
    Services();
    ~Services() override { settle(); }

    // Bound, with the DPs 1 (bool), 2 (value), 3 (enum), 6 (raw), 21 (bool), 24 and 202 (raw).
    void add(const std::string& id, uint32_t uddd, uint32_t uddd2 = 0);

    // These return when all that follows from them is done.
    void settle(bool cloud_too = true);
    void pass_s(int seconds);
    void says(const std::string& id, uint8_t cmd, const BYTES& payload, uint16_t cluster = 0xEF00,
              uint8_t cmd_type = Z3_CMD_CLUSTER);
    int dispatch(const std::string& id, uint8_t cmd, const BYTES& payload);  // as if decrypted

    // Since the last call. A frame as a text is its command and its payload; a request the
    // end of its API's name and its body; a report its "dps".
    FRAMES frames();
    TEXTS sent();
    TEXTS messages();  // to the host, but for frames: type and payload
    TEXTS requests();
    TEXTS reports();
    TEXTS calls();

    SERVICE_WORLD_S& world_ = service_world();
    TempDir dir_;
};
