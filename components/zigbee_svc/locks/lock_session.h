// What both kinds of locks have in common, for the files of this folder: a queue, the
// records, the key exchange and the way of a result. A dialect gives the frames.
//
//   gateway                                  lock
//   base key, under the lock's id      --->
//                                      <---  its number
//   random_a, under the base key       --->
//                                      <---  random_b: both have the session key
//
// Nothing here sends, writes or asks the cloud unless it says so.
#pragma once

#include <map>
#include <mutex>

#include "rori_z3/needs/locks.h"
#include "runtime/json_ptr.h"
#include "zigbee_svc/locks/lock_keys.h"
#include "zigbee_svc/reliable/command_queue.h"

int gw_encrypt_init(ENCRYPT_CTX_E ctx);
void gw_lock_cmd_timer_cb(ENCRYPT_CTX_E ctx);  // every 3 s on "z3_work"

// The data points in which the keys travel.
enum LOCK_KEY_DP_E : uint8_t { DP_RANDOM = 0x55, DP_BASE_KEY = 0x56, DP_DYNAMIC_KEY = 0x57 };

constexpr uint32_t LOCK_SYNC_AFTER_CLOUD_S = 60;

struct LOCK_FRAME_S {
    uint16_t cluster = 0;
    uint8_t cmd_id = 0;
    uint8_t cmd_type = 0;
    std::vector<uint8_t> payload = {};
};

struct LOCK_DIALECT_S {
    bool (*is_one)(uint32_t uddd);
    std::string (*salt)();  // empty: no exchange can be finished
    LOCK_KEY (*id_key)(std::string_view dev_id);
    // The `data` of a command that carries this raw value.
    std::vector<uint8_t> (*raw_data)(uint8_t dpid, std::span<const uint8_t> value);
    // `key` is set when the frame is to be encrypted.
    LOCK_FRAME_S (*build)(const LOCK_CMD_NODE_S& node, const std::optional<LOCK_KEY>& key);
    // What the cloud wants of a result. None: it is malformed.
    std::optional<std::span<const uint8_t>> (*value_of)(std::span<const uint8_t> result);
    void (*cloud_came)();
    size_t data_max_bytes;
    uint8_t step_sends;
    bool renumbers;
};
extern const LOCK_DIALECT_S RORI_DIALECT, REX_DIALECT;

struct ENCRYPT_CNTL_S {
    explicit ENCRYPT_CNTL_S(const LOCK_DIALECT_S& speaks);

    ENCRYPT_DEV_S* find(std::string_view dev_id);
    ENCRYPT_DEV_S* find(std::string_view dev_id, uint64_t serial);  // null: gone, or a newer one
    ENCRYPT_DEV_S& add(std::string_view dev_id);  // in the place of any other, whose key it keeps

    const LOCK_DIALECT_S& dialect;

    // Held over each use of the stored keys, so that none is written after its lock
    // was deleted. Taken before `mtx`.
    std::mutex disk_mtx;
    std::mutex mtx;  // guards everything below, and is held for the three above
    CommandQueue queue;
    std::map<std::string, ENCRYPT_DEV_S, std::less<>> devices;
    uint64_t serials = 0;
};
ENCRYPT_CNTL_S& lock_session(ENCRYPT_CTX_E ctx);

// An encrypted command of one raw value.
LOCK_CMD_S lock_raw_command(ENCRYPT_CTX_E ctx, std::string_view dev_id, uint8_t dpid,
                            std::span<const uint8_t> value);

// Decrypts a frame of that state. The keys of the exchange count only while their
// step is queued; -6 when there is no key.
int lock_open_frame(ENCRYPT_CTX_E ctx, std::string_view dev_id, LOCK_STATE_E state,
                    std::span<const uint8_t> sent, std::vector<uint8_t>& plain);

// --- the key exchange; the next walk sends its frames, and stores its key

// The old key counts until the exchange has ended, for the lock may not answer. -1: no salt.
int lock_exchange_begin(ENCRYPT_CTX_E ctx, std::string_view dev_id);
// -6: no such step was sent to this device.
int lock_exchange_base_key_taken(ENCRYPT_CTX_E ctx, std::string_view dev_id, uint16_t seq);
int lock_exchange_end(ENCRYPT_CTX_E ctx, std::string_view dev_id, uint16_t seq,
                      const LOCK_RANDOM& random_b);
void lock_keys_save(ENCRYPT_CTX_E ctx);  // writes those that are not on the disk yet

// --- results

// -6: no such command was sent to this device; -2: it has its result, or wants an
// encrypted one.
int lock_take_result(ENCRYPT_CTX_E ctx, std::string_view dev_id, uint16_t seq, bool was_encrypted,
                     std::span<const uint8_t> result, LOCK_ACK_E& ack_type);
// A result for the cloud that the lock sends unasked. -1: the queue is full.
int lock_add_result(ENCRYPT_CTX_E ctx, std::string_view dev_id, uint8_t dpid,
                    std::span<const uint8_t> result);

// Waits for the cloud. `json` may be empty, and `result` null.
int lock_cloud_request(std::string_view api, std::string_view json, JSON_PTR* result);
