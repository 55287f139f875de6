#include "zigbee_svc/locks/lock_keys.h"

#include <algorithm>
#include <mutex>

#include "runtime/aes128.h"
#include "runtime/hex_text.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_codec.h"

namespace {

constexpr size_t SALT_CHARS = 8;
constexpr size_t DYNAMIC_SALT_DIGITS = 4;
constexpr size_t GATEWAY_KEY_CHARS = 16;

struct STATE_S {
    std::mutex mtx;
    LOCK_SALTS_S salts;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::string setting(const cJSON* config, const char* name, size_t size) {
    const std::string text = json_string(config, name);
    return text.size() == size ? text : "";
}

int encrypt_decode_data_verify(std::span<const uint8_t> padded) {
    const size_t count = padded.back();
    if (count == 0 || count > AES128_BLOCK) return OPRT_COM_ERROR;
    return size_t(std::ranges::count(padded.last(count), count)) == count ? 0 : OPRT_COM_ERROR;
}

}  // namespace

void lock_salts_load(const cJSON* config) {
    const std::string dynamic = setting(config, "lock_dynamic_salt", DYNAMIC_SALT_DIGITS);
    const std::lock_guard lock(state().mtx);
    state().salts = {.lock = setting(config, "lock_salt", SALT_CHARS),
                     .rex_lock = setting(config, "rex_lock_salt", SALT_CHARS),
                     .dynamic = uni_ascs_to_hex(is_hex_text(dynamic) ? dynamic : "")};
}

LOCK_SALTS_S lock_salts() {
    const std::lock_guard lock(state().mtx);
    return state().salts;
}

LOCK_KEY lock_key_of(std::span<const uint8_t> bytes) {
    LOCK_KEY key{};
    std::ranges::copy(bytes.first(std::min(bytes.size(), key.size())), key.begin());
    return key;
}

LOCK_KEY encrypt_gen_base_key(std::string_view dev_id, uint16_t pan_id, const LOCK_KEY& nwk_key) {
    constexpr size_t ID_TAIL = 4;
    ByteWriter input;
    input.text(uni_hex_to_ascs(ByteWriter().le16(pan_id).view()))
        .bytes(std::span(nwk_key).last(8))
        .padded_text(dev_id.substr(dev_id.size() - std::min(dev_id.size(), ID_TAIL)), ID_TAIL);
    return uni_md5_digest(input.view());
}

LOCK_KEY lock_session_key(const LOCK_RANDOM& ours, const LOCK_RANDOM& theirs,
                          std::string_view salt) {
    return lock_key_of(ByteWriter().bytes(ours).bytes(theirs).text(salt).view());
}

LOCK_KEY gw_lock_gen_dynamic_key(std::string_view dev_id, std::string_view secret_key,
                                 std::string_view local_key, std::span<const uint8_t> salt) {
    ByteWriter both, input;
    both.padded_text(secret_key, GATEWAY_KEY_CHARS).padded_text(local_key, GATEWAY_KEY_CHARS);
    input.padded_text(secret_key, GATEWAY_KEY_CHARS)
        .text(dev_id)
        .bytes(uni_md5_digest(both.view()))
        .bytes(salt);
    return uni_md5_digest(input.view());
}

std::vector<uint8_t> lock_encrypt(std::span<const uint8_t> plain, const LOCK_KEY& key) {
    std::vector<uint8_t> sent;
    (void)aes128_ecb_encode(plain, sent, key);  // of nothing comes nothing
    return sent;
}

int lock_decrypt(std::span<const uint8_t> sent, const LOCK_KEY& key, std::vector<uint8_t>& plain) {
    std::vector<uint8_t> padded;
    if (const int ret = aes128_ecb_decode(sent, padded, key)) {
        PR_ERR("aes128_ecb_decode error:%d", ret);
        return ret;
    }
    if (const int ret = encrypt_decode_data_verify(padded)) {
        PR_ERR("encrypt_decode_data_verify error:%d", ret);
        return ret;
    }
    plain.assign(padded.begin(), padded.end() - padded.back());
    return 0;
}
