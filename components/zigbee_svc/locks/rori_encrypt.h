// The encrypted session with a door lock, and the way of every acknowledged frame.
//
// A frame is {sequence number, data}. An encrypted one gets the time and a counter
// behind it, and goes under AES-128-ECB. `ctx` chooses between these locks and those
// of rex_lock_encrypt.h. What the device layer calls stands in rori_z3/needs/locks.h.
//
// Call from any thread; what sends sleeps, see rori_z3/host_link.h.
#pragma once

#include "gw_cntl/dev_if.h"
#include "rori_z3/needs/locks.h"
#include "zigbee_svc/reliable/command_queue.h"

// Once, before the SDK starts: keys go with a lock that the cloud doesn't know.
void rori_encrypt_subscribe();

// Sends a command with `priority` or without `max_send` at once; the walk sends the
// others. -1: no key, a duplicate, or the queue is full; -2: more than 122 bytes.
// Without `max_send`, the result of the send. What is refused is not sent.
int gw_process_cmd(const LOCK_CMD_S& cmd, ENCRYPT_CTX_E ctx = ENCRYPT_CTX_RORI);

// Takes a decrypted frame of the key exchange, or a command's result, and doesn't
// sleep. OPRT_RELIABLE_PASS: the result is to be reported as data points; -6: it
// answers nothing.
int rori_encrypt_recv(const DEV_IF_S& dev, uint8_t cmd, std::span<const uint8_t> payload,
                      ENCRYPT_CTX_E ctx = ENCRYPT_CTX_RORI);

// Both kinds of locks hear of it, get the dynamic key that they lack, and are sent the
// cloud's list of passwords soon.
void rori_encrypt_cloud_came();

// A record without a key, in the place of all that there was.
int gw_encrypt_dev_add_bare(ENCRYPT_CTX_E ctx, std::string_view dev_id);
bool gw_encrypt_is_keyed(ENCRYPT_CTX_E ctx, std::string_view dev_id);
bool gw_encrypt_has_devices(ENCRYPT_CTX_E ctx);

// Both send. The second follows the lock's answer to the first: it gets the time and
// the state of the cloud, and is asked for its version and its values.
int gw_lock_send_dynamic_key(std::string_view dev_id);
void rori_encrypt_mcu_sync(const DEV_IF_S& dev);

// Tells the cloud what a lock has made of a password, and waits for it.
int rori_lock_pwd_ack_req(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> value);
