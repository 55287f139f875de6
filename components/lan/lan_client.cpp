/*
 * Turns one phone's LPV35 frames into dispatched requests, sends its answers and reports, and
 * negotiates the session key. The cutter's frames reach on_frame, which checks the sequence
 * number, picks the key, opens the frame and passes it to lan_handlers_dispatch; handlers come
 * back through answer, on_key_start or on_key_finish. request_key_ carries the key of the frame in
 * hand to those calls, so they belong inside its handling. Sending from any thread ends in
 * send_under, which numbers the frames.
 */
#include "lan/lan_client.h"

#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "lan/lan_handlers.h"
#include "lan/lan_keys.h"
#include "lan/rori_svc_lan.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "svc_rori_cloud/cloud_cipher.h"

namespace {

// Bounds what is received: the cutter skips the head of a longer frame. Frames sent are not
// measured against it.
constexpr size_t FRAME_MAX_BYTES = 4095;
constexpr uint32_t FIRST_SEQUENCES = 65535;
constexpr size_t HMAC_SIZE = 32;

void log_failed_send(int ret, size_t size, int error) {
    if (lan_svc_settings().quiet) return;
    if (ret == OPRT_LAN_SEND_FAILED)
        PR_ERR("ret:%d send_len:%zu errno:%d", ret, size, error);
    else if (ret == OPRT_LAN_CLIENT_FAULTY)
        PR_ERR("session is error");
    else
        PR_ERR("lpv35_frame_serialize fail:%d", ret);
}

}  // namespace

LanClient::LanClient(const LAN_ACCEPTED_S& accepted)
    : LanConnection(accepted, {LAN_HEAD_LPV35, FRAME_MAX_BYTES}),
      next_to_send_(uni_random_range(FIRST_SEQUENCES)) {}

bool LanClient::has_session() const {
    const std::lock_guard lock(key_mtx_);
    return !session_key_.empty();
}

// --- sending

int LanClient::send(uint32_t type, uint32_t word, std::string_view data) {
    std::unique_lock lock(key_mtx_);
    // A copy, so that key_mtx_ is free again before write takes the connection's mutex.
    const std::string session_key = session_key_;
    lock.unlock();
    return send_under(lan_key_to_send(type, session_key), type, word, data);
}

void LanClient::answer(uint32_t type, uint32_t word, std::string_view data) {
    (void)send_under(request_key_, type, word, data);  // logs, and ends a failed connection
}

int LanClient::send_under(std::string_view key, uint32_t type, uint32_t word,
                          std::string_view data) {
    LAN_FRAME_S frame{.type = type, .payload = lan_frame_with_word(word, data)};
    const auto [ret, size, error] = write([&](std::string& bytes) {
        // write runs this with its mutex held, so two threads cannot take one number, and numbers
        // go out in order. A frame that could not be made uses none up.
        frame.sequence = next_to_send_;
        const int wrapped = lan_frame_wrap(LAN_FORM_LPV35, frame, key, bytes);
        if (wrapped == OPRT_OK) next_to_send_++;
        return wrapped;
    });
    if (ret == OPRT_OK) return ret;
    log_failed_send(ret, size, error);
    return ret == OPRT_LAN_SEND_FAILED || ret == OPRT_LAN_CLIENT_FAULTY ? ret : OPRT_COM_ERROR;
}

// --- receiving

bool LanClient::accept_sequence(uint32_t sequence) {
    // Numbers must rise, but may leap. With 10 received last and a threshold of 5, 11 and 40 pass,
    // 8 is dropped, and 5 (10 - 5 >= 5) also ends the connection. The subtraction below cannot
    // wrap, as sequence is at most last_received_ there.
    if (sequence > last_received_) {
        last_received_ = sequence;
        return true;
    }
    const uint32_t threshold = lan_svc_settings().sequence_threshold;
    if (is_logged()) {
        PR_ERR("fd:%d, sequence error in:%u, pre:%u", number(), unsigned(sequence),
               unsigned(last_received_));
        PR_ERR("threshold:%u", unsigned(threshold));
    }
    if (last_received_ - sequence >= threshold) set_faulty();
    return false;
}

void LanClient::on_frame(const std::string& bytes) {
    const LAN_FRAME_HEAD_S head = *lan_frame_peek(bytes);  // the cutter has read it too
    if (!accept_sequence(head.sequence)) return;
    request_key_ = lan_key_to_receive(head.type, session_key_);
    if (request_key_.empty()) return set_faulty();

    if (head.type == LAN_TYPE_HEARTBEAT) {  // says nothing, so it is not opened
        PR_TRACE("lan heart beat:%d", number());
        note_sign_of_life();
        return answer(head.type, LAN_WORD_OK, {});
    }
    if (is_logged())
        PR_DEBUG("fd:%d, wk_stat = %d, type = %u", number(), get_gw_active_stat(),
                 unsigned(head.type));
    LAN_FRAME_S frame;
    if (const int ret = lan_frame_open(LAN_FORM_LPV35, bytes, request_key_, frame); ret != 0) {
        if (is_logged()) PR_ERR("lpv35_frame_parse fail:%d", ret);
        return set_faulty();
    }
    note_sign_of_life();
    // A frame of the negotiation may be another phone's, recorded.
    if (head.type < LAN_TYPE_KEY_START || head.type > LAN_TYPE_KEY_FINISH) note_key();
    lan_handlers_dispatch(*this, frame);
}

// --- the negotiation: after the activation its frames come under the local key

void LanClient::on_key_start(std::string_view text) {
    if (request_key_ != get_gw_cntl()->gw_ai.lckey) return;  // not activated
    if (text.size() < LAN_RAND_SIZE) {
        PR_ERR("len < RAND_LEN, len=%zu", text.size());
        return;
    }
    // Bytes beyond LAN_RAND_SIZE are ignored. A second start replaces both random strings, so the
    // finish must match the latest one.
    rand_a_ = text.substr(0, LAN_RAND_SIZE);
    rand_b_ = uni_random_string(LAN_RAND_SIZE);
    answer(LAN_TYPE_KEY_ANSWER, LAN_WORD_OK, rand_b_ + cloud_hmac(request_key_, rand_a_));
}

void LanClient::on_key_finish(std::string_view text) {
    if (text.size() < HMAC_SIZE) {
        PR_ERR("len < HMAC_LEN, len=%zu", text.size());
        return;
    }
    if (rand_b_.empty()) {
        PR_ERR("send type3 first");
        return;
    }
    // Emptied before the check, so each exchange serves for one attempt: another finish is turned
    // away above until a new start.
    const std::string rand_a = std::exchange(rand_a_, {});
    const std::string rand_b = std::exchange(rand_b_, {});
    if (!cloud_equal(text.substr(0, HMAC_SIZE), cloud_hmac(request_key_, rand_b))) {
        if (is_logged()) PR_ERR("verify hmac randB ERROR");
        return set_faulty();
    }
    std::string key;
    if (const int ret = lan_session_key("3.5", request_key_, rand_a, rand_b, key); ret != 0) {
        PR_ERR("aes128_gcm_encode error:%d", ret);
        return set_faulty();
    }
    // Not before the HMAC has matched: on_frame leaves this call out for the negotiation's frames.
    note_key();
    const std::lock_guard lock(key_mtx_);
    session_key_ = std::move(key);
}
