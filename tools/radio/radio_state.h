// What a test or a person can see of the stand-in radio.
#pragma once

#include <string>

#include "tools/radio/radio_frame.h"

// What the co-processor keeps over a reset.
struct RADIO_NETWORK_S {
    bool formed = false;
    RADIO_EUI extended_pan_id{};
    uint16_t pan_id = 0;
    uint8_t channel = 0;
    int8_t power = 0;
    RADIO_KEY key{};
    uint8_t key_sequence = 0;
    RADIO_KEY link_key{};
    uint32_t frame_counter = 0;
    uint32_t aps_counter = 0;
};

struct RADIO_BINDING_S {
    uint8_t endpoint = 0;
    uint16_t cluster = 0;
    RADIO_EUI to{};  // zeros: to the group
    uint16_t group = 0;

    bool operator==(const RADIO_BINDING_S&) const = default;
};

struct RADIO_MEMBER_S {
    uint8_t endpoint = 0;
    uint16_t group = 0;

    bool operator==(const RADIO_MEMBER_S&) const = default;
};

struct RADIO_SCENE_S {
    RADIO_MEMBER_S of{};
    uint8_t id = 0;
    RADIO_BYTES fields{};
};

struct RADIO_LOCK_S {
    RADIO_BYTES key{};  // of the session; empty: it has none, as the next
    RADIO_BYTES dynamic_key{};
    uint32_t time = 0;    // as it was told last; 0: it doesn't know. Not stored, as the next
    int64_t time_ms = 0;  // when that was, by plat_now_ms
    bool has_cloud = false;
    int openings = 0;  // by commands
    int key_uses = 0;  // by hand
    int remote_passwords = 0;
    std::vector<RADIO_BYTES> reports{};  // not acknowledged yet
    std::vector<uint16_t> fingers{};
    std::vector<uint16_t> opened_by{};  // the number of each opening's frame; not stored, as
    std::vector<int64_t> opened_ms{};   // its time, by plat_now_ms
};

struct RADIO_CHILD_S {
    uint16_t address = 0;
    bool bound = false;
    bool on = false;
};

struct RADIO_IR_FILE_S {
    std::string remote;
    std::string json;
};

struct RADIO_BLASTER_S {
    std::vector<RADIO_IR_FILE_S> files;  // of a remote the whole one, then those of further keys
    std::vector<std::string> commands;   // the last ones, but for files: "NUMBER JSON"
    bool is_learning = false;
};

struct RADIO_DEVICE_STATE_S {
    std::string id;    // its EUI-64 in hex digits, as the gateway names it
    std::string name;  // "light1", "light2", "door1"
    std::string kind;
    uint16_t node_id = 0;
    bool joined = false;
    bool looking = false;  // for an open network
    bool powered = true;
    bool heard = false;     // it has power, and the radio runs the network that it has joined
    bool is_set_up = true;  // false: an attribute of its maker's own waits to be configured
    uint32_t version = 0;   // of its firmware
    std::vector<RADIO_BINDING_S> bindings;
    std::vector<RADIO_MEMBER_S> groups;
    std::vector<RADIO_SCENE_S> scenes;

    // By its role.
    RADIO_LOCK_S lock;
    RADIO_BLASTER_S blaster;
    std::vector<RADIO_CHILD_S> children;
    uint8_t mcu_version = 0x42;  // 1.0.2
    RADIO_BYTES file;            // the last fingerprint or MCU image that came whole
};

struct RADIO_COMMAND_S {
    uint16_t id = 0;
    RADIO_BYTES parameters{};

    bool operator==(const RADIO_COMMAND_S&) const = default;
};

struct RADIO_STATE_S {
    RADIO_EUI eui{};
    RADIO_NETWORK_S network;
    bool up = false;
    bool open = false;  // devices may join
    bool busy = false;  // it would refuse a broadcast: it takes 9 in 9 s

    // Since the last reset, each in the order of its coming.
    std::vector<std::pair<uint8_t, uint16_t>> configuration;
    std::vector<std::pair<uint8_t, uint8_t>> policies;
    std::vector<uint8_t> endpoints;
    std::vector<RADIO_KEY> transient_keys;  // that still hold
    std::vector<RADIO_COMMAND_S> commands;  // the last 1024, also refused ones

    uint16_t firmware = 0;  // 0: erased
    bool in_bootloader = false;
    int blocks = 0;  // that the bootloader has taken in its last transfer
    int resets = 0;  // since start()

    std::vector<RADIO_DEVICE_STATE_S> devices;  // in the order of pairing
};
