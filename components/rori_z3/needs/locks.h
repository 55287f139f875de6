// Locks whose frames are encrypted. All of this may send.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "gw_cntl/dev_if.h"
#include "tal_zigbee_host_slabs/host_message.h"

// The two kinds of session encryption keep their state apart.
enum ENCRYPT_CTX_E { ENCRYPT_CTX_RORI, ENCRYPT_CTX_REX };
constexpr ENCRYPT_CTX_E rori_encrypt_get_ctx() {
    return ENCRYPT_CTX_RORI;
}
constexpr ENCRYPT_CTX_E rex_encrypt_get_ctx() {
    return ENCRYPT_CTX_REX;
}

// Decrypts `frame.data` in its place.
int gw_encrypt_decode_data(ENCRYPT_CTX_E ctx, std::string_view dev_id, TY_APS_FRAME_S& frame);
int gw_encrypt_dev_add(ENCRYPT_CTX_E ctx, const DEV_IF_S& dev);
int rex_gw_encrypt_dev_add(ENCRYPT_CTX_E ctx, std::string_view dev_id);
int gw_encrypt_dev_del(ENCRYPT_CTX_E ctx, std::string_view dev_id);
int rex_gw_encrypt_del_dev(ENCRYPT_CTX_E ctx, std::string_view dev_id);

constexpr uint32_t REX_LOCK_WITH_SESSION_KEY = 17;
struct REX_LOCK_CMD_S {
    std::string dev_id;
    std::vector<uint8_t> data;  // the DP's bare value, 128 bytes at most; never log it
    uint8_t dpid = 0;
    uint8_t dp_type = 0;
    uint32_t encrypt = 0;  // REX_LOCK_WITH_SESSION_KEY, or it goes in the clear
    uint8_t max_send = 0;
    uint32_t ack_type = 0;  // the answer is 0 handed back, 1 acknowledged to the cloud, 2 dropped
    uint8_t priority = 0;   // not 0: at once, and first in the queue
};
int rex_encrypt_process_cmd(ENCRYPT_CTX_E ctx, const REX_LOCK_CMD_S& cmd);

struct REX_LOCK_ANSWER_S {
    uint32_t ack_type = 0;    // of the command that it answers; only 0 is reported
    uint8_t result_dpid = 0;  // 0: it was part of a key exchange
    uint8_t result_dp_type = 0;
    std::vector<uint8_t> result = {};  // the DP's bare value
};
// `data` is the frame behind its counter. On "delay_queue".
int rex_encrypt_process_rept(ENCRYPT_CTX_E ctx, std::string_view dev_id,
                             std::span<const uint8_t> data, REX_LOCK_ANSWER_S& out);
