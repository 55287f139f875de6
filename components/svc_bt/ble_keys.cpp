#include "svc_bt/ble_keys.h"

#include <iterator>

#include "runtime/aes128.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "svc_rori_cloud/cloud_cipher.h"

// The cipher fails only for what is no whole blocks, so its results are not asked for.
namespace {

// What goes into each mode's key.
constexpr struct {
    bool is_of_login, has_pair_rand, has_user_rand;
} MODES[] = {
    {},
    {false, false, false},
    {false, true, false},
    {false, true, true},
    {true, false, false},
    {true, true, false},
};

AES128_KEY cipher_key_of(const BLE_KEYS_S& keys) {
    return std::span(keys.auth_key).first<AES128_BLOCK>();
}

BLE_BLOCK aes_generate_key1(const BLE_KEYS_S& keys) {
    auto bytes = ByteWriter().bytes(keys.auth_key).bytes(keys.regist_key).take();
    (void)aes128_cbc_encode_raw(bytes, cipher_key_of(keys), BLE_BLOCK{}, bytes);
    return ByteReader(std::span(bytes).last(AES128_BLOCK)).array<AES128_BLOCK>();
}

}  // namespace

bool ble_key_generate(const BLE_KEYS_S& keys, uint8_t mode, BLE_BLOCK& key) {
    if (mode >= std::size(MODES)) return false;
    if (mode == BLE_MODE_PLAIN) return true;
    if (mode == BLE_MODE_AUTH) {
        PR_TRACE("got key, mode:%d", mode);
        key = aes_generate_key1(keys);
        return true;
    }
    const auto& [is_of_login, has_pair_rand, has_user_rand] = MODES[mode];
    if (has_pair_rand && keys.pair_rand == BLE_SHORT_KEY{}) {
        PR_ERR("ble_key_generate err, pair_rand is not same");
        return false;
    }
    if (has_user_rand && keys.user_rand == BLE_SHORT_KEY{}) {
        PR_ERR("ble_key_generate err, not user_rand");
        return false;
    }
    ByteWriter hashed;
    if (is_of_login) hashed.bytes(keys.login_key);
    if (!is_of_login) hashed.bytes(aes_generate_key1(keys));
    if (has_pair_rand) hashed.bytes(keys.pair_rand);
    if (has_user_rand) hashed.bytes(keys.user_rand);
    key = uni_md5_digest(hashed.view());
    return true;
}

int rori_ble_encrypt(const BLE_KEYS_S& keys, uint8_t mode, const BLE_BLOCK& iv,
                     std::vector<uint8_t> plain, std::vector<uint8_t>& frame) {
    if (mode >= std::size(MODES)) return BLE_CIPHER_NO_MODE;
    BLE_BLOCK key{};
    if (!ble_key_generate(keys, mode, key)) {
        PR_ERR("key err");
        return BLE_CIPHER_NO_KEY;
    }
    ByteWriter out;
    out.u8(mode);
    if (mode != BLE_MODE_PLAIN) {
        out.bytes(iv);
        rori_ble_pkcs_pad(plain);
        (void)aes128_cbc_encode_raw(plain, key, iv, plain);
    }
    frame = out.bytes(plain).take();
    return BLE_CIPHER_OK;
}

int rori_ble_decrypt(BLE_KEYS_S& keys, std::span<const uint8_t> frame,
                     std::vector<uint8_t>& plain) {
    if (frame.size() <= AES128_BLOCK) return BLE_CIPHER_TOO_SHORT;
    ByteReader in(frame);
    const uint8_t mode = in.u8();
    if (mode >= std::size(MODES)) return BLE_CIPHER_NO_MODE;
    if (mode == BLE_MODE_PLAIN) {
        plain.assign(frame.begin() + 1, frame.end());
        return BLE_CIPHER_OK;
    }
    const BLE_BLOCK iv = in.array<AES128_BLOCK>();
    if (in.left() == 0 || in.left() % AES128_BLOCK != 0) return BLE_CIPHER_NO_BLOCKS;
    if (mode == BLE_MODE_AUTH) keys.regist_key = iv;
    BLE_BLOCK key{};
    if (!ble_key_generate(keys, mode, key)) return BLE_CIPHER_NO_KEY;
    plain.resize(in.left());
    (void)aes128_cbc_decode_raw(in.rest(), key, iv, plain);
    return BLE_CIPHER_OK;
}

void rori_ble_pkcs_pad(std::vector<uint8_t>& bytes) {
    const size_t missing = (AES128_BLOCK - bytes.size() % AES128_BLOCK) % AES128_BLOCK;
    bytes.insert(bytes.end(), missing, uint8_t(missing));
}

BLE_BLOCK rori_ble_devid_encrypt(std::span<const uint8_t> seed, const BLE_BLOCK& device_id) {
    const MD5_DIGEST key = uni_md5_digest(seed);
    BLE_BLOCK out{};
    (void)aes128_cbc_encode_raw(device_id, key, key, out);
    return out;
}

std::array<uint8_t, 48> rori_ble_devid_hex_encrypt(const BLE_BLOCK& key,
                                                   const BLE_BLOCK& device_id) {
    auto text = ByteWriter().text(cloud_hex(text_of(device_id))).u8(0).take();
    rori_ble_pkcs_pad(text);
    std::array<uint8_t, 48> out{};
    (void)aes128_ecb_encode_raw(text, out, key);
    return out;
}

BLE_BLOCK rori_ble_regist_key_encrypt(const BLE_KEYS_S& keys) {
    BLE_BLOCK out{};
    (void)aes128_ecb_encode_raw(keys.regist_key, out, cipher_key_of(keys));
    return out;
}
