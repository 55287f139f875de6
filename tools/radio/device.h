// One simulated device: what it holds, what a person can do to it, and its reports.
//
// A change is reported to the bindings of its cluster, within the configured
// intervals. The devices of the maker "_TZ" also report to the co-processor
// unasked, however small the change, and after a command that changed nothing.
// After a power cut they say so with Basic 0x0001 and 0xFFE4, 1.5 s behind their announcement.
#pragma once

#include <deque>
#include <list>

#include "tools/radio/catalogue.h"
#include "tools/radio/radio_state.h"
#include "tools/radio/timeline.h"

struct RADIO_AIR_S;

struct RADIO_REPORTING_S {
    uint16_t min_s = 0;
    uint16_t max_s = 0;  // 0: only changes; 0xFFFF: not even those
    uint32_t change = 0;
};

struct RADIO_SLOT_S {
    RADIO_VALUE_S value;
    RADIO_BYTES initial{};
    std::optional<RADIO_REPORTING_S> reporting{};
    RADIO_BYTES told{};
    bool untold = false;
    int64_t quiet_until_ms = INT64_MIN;
    int64_t again_ms = 0;
};

// A frame that waits for a sleeper.
struct RADIO_PARCEL_S {
    RADIO_FRAME_S frame;
    std::function<void(uint8_t status)> done;
    RADIO_TIMER expiry{};
};

struct RADIO_DOWNLOAD_S {
    uint32_t version = 0;
    uint32_t size = 0;
    std::string file;
    RADIO_TIMER repeat;
};

// A fingerprint or an MCU's image, while it is pulled in blocks.
struct RADIO_FETCH_S {
    RADIO_BYTES name;  // as each request repeats it
    size_t size = 0;
    std::array<uint32_t, 2> sums{};
    RADIO_BYTES bytes;
    RADIO_TIMER timer;
};

// A frame in block transfer.
struct RADIO_LONG_S {
    uint16_t id = 0;
    size_t size = 0;
    uint16_t cluster = 0;
    RADIO_BYTES header, bytes;
    RADIO_TIMER timer;
};

// What a role is in the middle of.
struct RADIO_TALK_S {
    RADIO_BYTES base_key;  // or the cloud's secret: what a session key is made with
    RADIO_TIMER timer;
    RADIO_FETCH_S fetch;
    RADIO_LONG_S coming, going;
};

// Events refer to it, so it never moves and is never removed.
struct RADIO_NODE_S : RADIO_DEVICE_STATE_S {
    RADIO_AIR_S* air = nullptr;
    RADIO_DEVICE_S row;  // as it was given
    size_t number = 0;
    RADIO_EUI eui{};
    RADIO_KEY link_key{};
    std::vector<RADIO_ENDPOINT_S> endpoints;
    std::map<RADIO_ATTR_S, RADIO_SLOT_S> slots;

    // The network that it has joined.
    RADIO_EUI extended_pan_id{};
    RADIO_KEY key{};
    uint16_t pan_id = 0;
    uint8_t channel = 0;
    uint32_t counter_seen = 0;

    uint8_t zcl_sequence = 0;
    uint8_t zdo_sequence = 0;
    uint8_t aps_sequence = 0;
    uint16_t dp_sequence = 0;
    uint32_t green_power_counter = 0;
    bool green_power_on = false;
    bool owes_route = false;
    int64_t awake_until_ms = 0;
    std::list<RADIO_PARCEL_S> parcels;
    RADIO_DOWNLOAD_S download;
    RADIO_TALK_S talk;
    RADIO_TIMER key_timer, report_timer, identify_timer;
    std::map<uint8_t, RADIO_TIMER> off_timers;  // by endpoint
    std::map<RADIO_ATTR_S, RADIO_TIMER> move_timers;

    // For tests.
    bool silent = false;
    bool away = false;  // out of reach, and works on
    bool twice = false;
    int frames_to_drop = 0;  // both of the maker's cluster
    int answers_to_drop = 0;
    int64_t fetch_ms = 7000;  // how often it fetches its frames; 0: only when it sends
    uint8_t key_status = 0x34;
    int step_ms = 0;             // 0: a move takes no time
    bool counts_anew = false;    // with each thing that it tells of itself
    bool unbound = false;        // it takes no bindings, and reports nothing
    uint16_t own_code = 0;       // under which it reports other values with the same numbers
    int again = 0;               // so often it tells each event once more, with a new number
    int answers_at_most = 0;     // attributes in one answer; 0: all
    bool refuses_rest = false;   // and says that the other attributes don't fit into the answer
    bool answers_apart = false;  // each attribute in a frame of its own
    bool full = false;           // it has no room for a group or a scene
    bool insists = false;        // it asks for default responses, and repeats what has got none
    std::map<uint8_t, RADIO_TIMER> unanswered;  // by the number of its frame
    std::function<bool(const RADIO_FRAME_S&)> handler;
    std::deque<RADIO_FRAME_S> inbox;
};

// New from the factory. Its id is made of its number; 0: the next one.
RADIO_NODE_S& device_add(RADIO_AIR_S& air, const RADIO_DEVICE_S& row, size_t number = 0);
RADIO_DEVICE_STATE_S device_state(const RADIO_NODE_S& node);
bool device_has_habits(const RADIO_NODE_S& node);  // of the maker "_TZ"
uint8_t device_capabilities(const RADIO_NODE_S& node);

// What a person does. Results as StandInRadio's.
void device_look_for_network(RADIO_NODE_S& node);
int device_press(RADIO_NODE_S& node, uint8_t endpoint);
void device_tell(RADIO_NODE_S& node);  // once more how it stands
int device_set(RADIO_NODE_S& node, RADIO_ATTR_S at, std::span<const uint8_t> value);
void device_power(RADIO_NODE_S& node, bool on);
void device_leave(RADIO_NODE_S& node);  // and forgets all that the network has taught it

void device_receive(RADIO_NODE_S& node, const RADIO_FRAME_S& frame);
void device_restart(RADIO_NODE_S& node);
void device_reset_values(RADIO_NODE_S& node);

// Attributes; one that the device lacks is 0 and stays so. What is stored is
// told by the next device_report, which puts those of a cluster into one frame.
RADIO_SLOT_S* device_slot(RADIO_NODE_S& node, RADIO_ATTR_S at);
uint64_t device_number(RADIO_NODE_S& node, RADIO_ATTR_S at);
void device_store(RADIO_NODE_S& node, RADIO_SLOT_S& slot, std::span<const uint8_t> bytes);
void device_store(RADIO_NODE_S& node, RADIO_ATTR_S at, uint64_t number);
void device_configure(RADIO_SLOT_S& slot, const RADIO_REPORTING_S& reporting);
void device_report(RADIO_NODE_S& node);
