/*
 * Agrees on a secret with the gateway through a fresh P-256 key pair and encrypts Wi-Fi data under
 * a key derived from it. The public key goes out as base64, agree takes the other side's, and
 * wifi_seal needs the secret that agree leaves behind.
 */
#include "tools/phone/phone_wifi_keys.h"

#include <openssl/core_names.h>
#include <openssl/ec.h>

#include "runtime/aes128.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "svc_rori_cloud/cloud_cipher.h"

PhoneWifiKeys::PhoneWifiKeys()
    : own_(EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"), EVP_PKEY_free) {}

std::string PhoneWifiKeys::pubkey() const {
    // An uncompressed P-256 point: one byte of form and two coordinates of 32.
    std::array<uint8_t, 65> point{};
    EVP_PKEY_get_octet_string_param(own_.get(), OSSL_PKEY_PARAM_ENCODED_PUBLIC_KEY, point.data(),
                                    point.size(), nullptr);
    return uni_base64_encode(point);
}

bool PhoneWifiKeys::agree(std::string_view gateway_pubkey) {
    std::vector<uint8_t> point;
    const KEY_PTR peer(EVP_PKEY_new(), EVP_PKEY_free);
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> ctx(
        EVP_PKEY_CTX_new(own_.get(), nullptr), EVP_PKEY_CTX_free);
    std::array<uint8_t, 32> agreed{};
    size_t size = agreed.size();
    // The peer key starts empty and must get the curve from the own key before it can accept a
    // point. The secret counts only if every step succeeded.
    const bool ok = uni_base64_decode(gateway_pubkey, point) == 0 &&
                    EVP_PKEY_copy_parameters(peer.get(), own_.get()) == 1 &&
                    EVP_PKEY_set1_encoded_public_key(peer.get(), point.data(), point.size()) == 1 &&
                    EVP_PKEY_derive_init(ctx.get()) == 1 &&
                    EVP_PKEY_derive_set_peer(ctx.get(), peer.get()) == 1 &&
                    EVP_PKEY_derive(ctx.get(), agreed.data(), &size) == 1;
    secret = text_of(agreed);
    return ok;
}

// The key is the first 16 bytes of an HMAC over local key and secret. The second HMAC covers the
// base64 text, not the raw bytes. The result has no braces, so the caller must place it inside an
// object.
std::string PhoneWifiKeys::wifi_seal(std::string_view local_key, std::string_view text) const {
    const std::string key = cloud_hmac(local_key, secret).substr(0, 16);
    const std::string iv = uni_random_string(16);
    std::vector<uint8_t> sealed;
    (void)aes128_cbc_encode(bytes_of(text), bytes_of(key).first<16>(), bytes_of(iv).first<16>(),
                            sealed);  // fails only without a text
    const std::string data = uni_base64_encode(sealed);
    return R"("iv":")" + iv + R"(","hmac":")" + uni_base64_encode(bytes_of(cloud_hmac(key, data))) +
           R"(","data":")" + data + '"';
}

// The three texts are joined in this order with nothing between them.
std::string wifi_hash(std::string_view local_key, std::string_view ssid, std::string_view passwd) {
    return uni_base64_encode(
        bytes_of(cloud_sha256(std::string(local_key) + std::string(ssid) + std::string(passwd))));
}
