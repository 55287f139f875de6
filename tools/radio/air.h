// The air: the network between the co-processor and the devices. Who may join,
// who hears whom, and what waits for a sleeper.
//
// A device is heard only while extended PAN id and key are its own, and it
// ignores a frame counter below the last it saw, so a wrong restore shows. All follow a
// running network to another channel. One that comes up with another channel or PAN id
// is looked for by sleepers alone: to the others it is gone. The first 16 mains devices
// are neighbours of the co-processor; the others hang on these.
//
// A sleeper is awake for 60 s after joining and 5 s after it has sent. Else it
// fetches its frames every 7 s, or as a fault tells it, and misses broadcasts.
#pragma once

#include <random>

#include "runtime/bytes.h"
#include "tools/radio/device.h"

constexpr size_t RADIO_PROXIES_MAX = 5;
constexpr uint8_t RADIO_LQI = 0xFF, RADIO_RSSI = 0xD8;

struct RADIO_TRANSIENT_KEY_S {
    RADIO_EUI eui;  // all 0xFF: for anybody
    RADIO_KEY key;
    int64_t until_ms;
};

struct RADIO_AIR_S {
    RadioTimeline time;
    std::mt19937 random;
    int join_gap_ms = 0;
    std::string lock_salt;
    size_t first_number = 1;
    std::function<void(uint8_t id, RADIO_BYTES parameters)> callback;  // to the host
    std::function<void(std::string line)> tell;
    std::function<void(const std::function<void()>&)> unlocked;  // runs a test's code

    // Kept in the file.
    RADIO_EUI eui{};
    RADIO_NETWORK_S network;
    std::vector<uint32_t> proxies;  // Green Power switches, by source id
    std::deque<RADIO_NODE_S> nodes;

    bool up = false;
    int downs = 0;           // so often the network has gone down
    int64_t keep_times = 1;  // so many times as long as it is told to, frames wait for sleepers
    int64_t open_until_ms = INT64_MIN;
    std::vector<RADIO_TRANSIENT_KEY_S> keys;
    uint8_t aps_sequence = 0;
    int64_t next_join_ms = INT64_MIN;
    RADIO_TIMER join_timer;
};

// For the co-processor.
void air_up(RADIO_AIR_S& air);
void air_move(RADIO_AIR_S& air, uint8_t channel);
void air_down(RADIO_AIR_S& air);
bool air_is_open(const RADIO_AIR_S& air);
void air_admit(RADIO_AIR_S& air);  // whoever may, joins soon
// `done` gets the status of the send, unless the network goes down before.
void air_unicast(RADIO_AIR_S& air, uint16_t node_id, const RADIO_FRAME_S& frame, int64_t keep_ms,
                 std::function<void(uint8_t status)> done);
void air_broadcast(RADIO_AIR_S& air, const RADIO_FRAME_S& frame);  // or to a group

RADIO_NODE_S* air_find(RADIO_AIR_S& air, uint16_t node_id);
bool air_hears(const RADIO_NODE_S& node);
std::vector<const RADIO_NODE_S*> air_neighbours(const RADIO_AIR_S& air);
// The joined devices that hang on this one; nullptr stands for the co-processor.
std::vector<const RADIO_NODE_S*> air_children(const RADIO_AIR_S& air, const RADIO_NODE_S* parent);
const RADIO_NODE_S* air_parent(const RADIO_NODE_S& node);

// An APS frame as the serial line has it, and the callback for a message that came in.
void air_put_aps(ByteWriter& out, const RADIO_FRAME_S& frame, bool from_host, uint8_t sequence);
void air_incoming(RADIO_AIR_S& air, uint8_t type, std::span<const uint8_t> aps, uint16_t sender,
                  std::span<const uint8_t> message);

// For the devices.
void air_send(RADIO_NODE_S& node, const RADIO_FRAME_S& frame);
void air_announce(RADIO_NODE_S& node);
void air_rejoin(RADIO_NODE_S& node, bool new_node_id);
void air_change_node_id(RADIO_NODE_S& node);  // and tells nobody
void air_leave(RADIO_NODE_S& node);
void air_send_green_power(RADIO_NODE_S& node, uint8_t command, std::span<const uint8_t> payload);
