// The queue of commands that wait for a device's answer. It knows no radio, cloud
// or clock, and has no lock: its owner tells it the time and guards it.
//
//   add ---> take_due, every 8 s up to `max_send` times ---> gone 16 s later
//                |
//             answer ---> gone, or for ACK_TO_CLOUD:
//                         take_result, every 3 s up to three times ---> gone
//
// A device gets one frame in 3 s, the one that has waited longest; commands with
// `priority` don't wait for that. A command with ACK_HAND_BACK is urgent, as the one
// that opens a door: no lock gets it later than 16 s after it was given. The radio keeps
// such a frame until the next is due, so a lock that comes back finds one at most. The
// same wish once more, as of somebody who taps again, makes no further frame: it only
// begins those 16 s anew.
//
// Commands whose results the cloud awaits make, change and delete codes. Each waits until the
// older ones are answered, or were sent for the last time: a code that is repeated behind its
// correction or its deletion would open the door to somebody.
#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The payload of each frame begins with a sequence number of two bytes.
enum RELIABLE_CMD_E : uint8_t {
    RELIABLE_DP_SET = 0x00,
    RELIABLE_DP_SEND = 0x04,
    RELIABLE_DP_QUERIED = 0x05,
    RELIABLE_MCU_QUERY = 0x10,
    RELIABLE_MCU_VERSION = 0x11,
    RELIABLE_MCU_NOTICE = 0x12,
    RELIABLE_MCU_BLOCK_REQ = 0x13,
    RELIABLE_MCU_BLOCK = 0x14,
    RELIABLE_MCU_RESULT = 0x15,
    RELIABLE_DYNAMIC_KEY = 0x20,
    RELIABLE_BASE_KEY = 0x21,
    RELIABLE_RANDOM = 0x22,
    RELIABLE_REPORT = 0x23,
    RELIABLE_TIME = 0x24,
    RELIABLE_NET_STAT = 0x25,
    RELIABLE_ANSWER = 0x26,
    RELIABLE_CHILD_INFO_REQ = 0x30,
    RELIABLE_CHILD_ADDED = 0x31,
    RELIABLE_CHILD_BOUND = 0x32,
    RELIABLE_CHILD_REMOVE = 0x33,
    RELIABLE_CHILD_DELETED = 0x34,
    RELIABLE_CHILD_DP_SET = 0x35,
    RELIABLE_CHILD_DATA = 0x36,
    RELIABLE_CHILD_QUERY = 0x39,
    RELIABLE_AUTH_REQ = 0x40,
    RELIABLE_AUTH_ANSWER = 0x41,
    RELIABLE_AUTH_CHECK = 0x42,
    RELIABLE_DYNAMIC_KEY_REQ = 0x43,
    RELIABLE_REMOTE_PWD = 0x44,
    RELIABLE_FINGER_START = 0x50,
    RELIABLE_FINGER_BLOCK_REQ = 0x51,
    RELIABLE_FINGER_BLOCK = 0x52,
    RELIABLE_FINGER_RESULT = 0x53,
    RELIABLE_WEATHER_REQ = 0x60,
    RELIABLE_WEATHER = 0x61,
};
constexpr size_t RELIABLE_SEQ_BYTES = 2;
constexpr uint16_t RELIABLE_SEQ_MAX = 65000;

enum LOCK_ENCRYPT_E : uint8_t { LOCK_PLAIN = 16, LOCK_ENCRYPTED = 17 };

// What becomes of the device's answer.
enum LOCK_ACK_E : uint8_t { ACK_HAND_BACK = 0, ACK_TO_CLOUD = 1, ACK_KEY_STEP = 2, ACK_DROP = 3 };

struct LOCK_CMD_S {
    std::string dev_id;
    uint8_t cmd = RELIABLE_DP_SET;
    std::vector<uint8_t> data = {};  // may hold keys and passwords: never log it
    uint8_t dpid = 0;
    uint8_t dp_type = 0;  // for frames that carry it beside `data`
    LOCK_ENCRYPT_E encrypt = LOCK_PLAIN;
    bool priority = false;
    uint8_t max_send = 0;  // 0: once, and no answer is awaited
    LOCK_ACK_E ack_type = ACK_DROP;
    bool need_seq = true;   // a sequence number of 0 in `data` is filled in
    bool keep_seq = false;  // but not here: it is that of the device's request
};

// What a command is, and with that the key of its frame.
enum LOCK_STATE_E : uint8_t {
    LOCK_STATE_BASE_KEY = 0,
    LOCK_STATE_RANDOM = 1,
    LOCK_STATE_COMMAND = 3,
    LOCK_STATE_RESULT = 4,  // answered; the cloud has yet to be told
};

struct LOCK_CMD_NODE_S {
    LOCK_CMD_S desc;
    LOCK_STATE_E state = LOCK_STATE_COMMAND;
    uint64_t ticket = 0;              // never used again
    std::vector<uint16_t> seqs = {};  // all that it has had, the present one last
    uint8_t send_cnt = 0;
    uint8_t ack_cnt = 0;
    bool in_flight = false;  // the cloud is being told
    int64_t given_ms = 0;
    int64_t due_ms = 0;    // of the next send, or the next try at the cloud
    uint16_t keep_ms = 0;  // how long the radio keeps this frame for a sleeper; 0: as usual
    std::vector<uint8_t> result = {};

    uint16_t seq() const { return seqs.back(); }
};

class CommandQueue final {
public:
    static constexpr size_t MAX_WAITING = 200;  // of the commands without `priority`
    static constexpr int64_t REPEAT_MS = 8000;

    // `renumbers`: each repeat has a number of its own. The 16 s above are twice `repeat_ms`.
    CommandQueue(uint16_t first_seq, bool renumbers, int64_t repeat_ms = REPEAT_MS);

    uint16_t next_seq();  // 1 to RELIABLE_SEQ_MAX, and none that is queued

    enum ADDED_E { ADDED, DUPLICATE, FULL };
    // Another urgent command for a DP, or a newer network status, replaces the older.
    // What is to be sent at once comes in `send_now`, and counts as sent.
    ADDED_E add(const LOCK_CMD_S& cmd, int64_t now_ms, std::optional<LOCK_CMD_NODE_S>& send_now);
    // A step of the key exchange. It is due at once.
    void add_step(const LOCK_CMD_S& cmd, LOCK_STATE_E step, int64_t now_ms);
    // A result that no command has asked for.
    ADDED_E add_result(const LOCK_CMD_S& cmd, std::span<const uint8_t> result, int64_t now_ms);

    // Pointers hold until the next change.
    const LOCK_CMD_NODE_S* find(std::string_view dev_id, uint16_t seq) const;
    bool has(std::string_view dev_id, LOCK_STATE_E state) const;
    void answer(uint64_t ticket, std::span<const uint8_t> result, int64_t now_ms);
    void forget(std::string_view dev_id);

    // Each gives the next one and counts it as tried. The first also drops what has
    // expired.
    std::optional<LOCK_CMD_NODE_S> take_due(int64_t now_ms);
    std::optional<LOCK_CMD_NODE_S> take_result(int64_t now_ms);
    void result_told(uint64_t ticket, bool success, int64_t now_ms);

    size_t size() const { return nodes_.size(); }

private:
    LOCK_CMD_NODE_S make_node(const LOCK_CMD_S& cmd, LOCK_STATE_E state, int64_t now_ms);
    bool is_full() const;
    bool waits_for_older(const LOCK_CMD_NODE_S& node, int64_t now_ms) const;
    bool renew(const LOCK_CMD_S& cmd, int64_t now_ms);
    int64_t urgent_left_ms(const LOCK_CMD_NODE_S& node, int64_t now_ms) const;
    bool has_sends_left(const LOCK_CMD_NODE_S& node, int64_t now_ms) const;
    bool has_expired(const LOCK_CMD_NODE_S& node, int64_t now_ms) const;
    LOCK_CMD_NODE_S count_send(LOCK_CMD_NODE_S& node, int64_t now_ms);

    uint16_t seq_;  // the last one given
    const bool renumbers_;
    const int64_t repeat_ms_;
    uint64_t tickets_ = 0;
    std::list<LOCK_CMD_NODE_S> nodes_;                     // oldest first
    std::map<std::string, int64_t, std::less<>> sent_ms_;  // by device, while it matters
};
