/*
 * Agrees on a secret with the app and opens the texts that the app seals with it. The exchange
 * gives the caller the secret to keep and the public key to send; the caller hands the secret back
 * for each text to open. A text is decrypted only after its HMAC has matched.
 */
#include "wifi_provisioning/protect/wf_secure.h"

#include <mbedtls/ecdh.h>

#include <array>
#include <vector>

#include "runtime/aes128.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "wifi_provisioning/link/wifi_state.h"

namespace {

// An uncompressed point: one byte for its form and two coordinates of 32 bytes, 1 + 32 + 32.
constexpr size_t POINT_SIZE = 65;
constexpr size_t DIGEST_SIZE = 32;

class Ecdh final {
public:
    Ecdh() { mbedtls_ecdh_init(&ctx_); }
    ~Ecdh() { mbedtls_ecdh_free(&ctx_); }
    // A copy would free the same library memory twice.
    Ecdh(const Ecdh&) = delete;
    Ecdh& operator=(const Ecdh&) = delete;

    mbedtls_ecdh_context* get() { return &ctx_; }

private:
    mbedtls_ecdh_context ctx_;
};

}  // namespace

// The library takes and gives a point behind a byte with its length, and checks the
// peer's against the curve when it makes the secret.
int wf_secure_exchange(std::string_view peer_pubkey, WF_EXCHANGE_S& out) {
    std::vector<uint8_t> peer;
    if (uni_base64_decode(peer_pubkey, peer) != OPRT_OK || peer.size() != POINT_SIZE)
        return OPRT_INVALID_PARM;
    peer.insert(peer.begin(), POINT_SIZE);

    Ecdh ecdh;
    std::array<uint8_t, 1 + POINT_SIZE> own{};
    std::array<uint8_t, DIGEST_SIZE> secret{};
    size_t size = 0;
    // The order matters: the secret needs both the own key pair and the peer's point. The first
    // failure ends the chain, and the destructor frees the context on every path.
    if (mbedtls_ecdh_setup(ecdh.get(), MBEDTLS_ECP_DP_SECP256R1) != 0 ||
        mbedtls_ecdh_make_public(ecdh.get(), &size, own.data(), own.size(), rori_tls_random,
                                 nullptr) != 0 ||
        mbedtls_ecdh_read_public(ecdh.get(), peer.data(), peer.size()) != 0 ||
        mbedtls_ecdh_calc_secret(ecdh.get(), &size, secret.data(), secret.size(), rori_tls_random,
                                 nullptr) != 0)
        return OPRT_INVALID_PARM;
    // The app gets the 65 bytes of the point without the length byte in front.
    out = {std::string(text_of(secret)), uni_base64_encode(std::span(own).subspan(1))};
    return OPRT_OK;
}

int wf_secure_open(std::string_view secret, std::string_view local_key, const WF_SEALED_S& sealed,
                   std::string& text) {
    const std::string hmac = wf_secure_digest_of(sealed.hmac);
    if (hmac.empty() || sealed.iv.size() < AES128_BLOCK) return OPRT_WIFI_BAD_MEMBER;
    const std::string key = cloud_hmac(local_key, secret).substr(0, AES128_BLOCK);
    // The HMAC covers the base64 text as it was sent, so it is checked before anything is decoded.
    if (!cloud_equal(hmac, cloud_hmac(key, sealed.data))) {
        PR_ERR("wifi protect hamc error");
        return OPRT_WF_WRONG_MAC;
    }
    std::vector<uint8_t> bytes;
    int ret = uni_base64_decode(sealed.data, bytes);
    if (ret == OPRT_OK)
        ret = aes128_cbc_decode(bytes, bytes_of(key).first<AES128_BLOCK>(),
                                bytes_of(sealed.iv).first<AES128_BLOCK>(), bytes);
    if (ret != OPRT_OK) {
        PR_ERR("wifi aes cbc encode error %d", ret);
        return ret;
    }
    const int length = aes_get_actual_length(bytes);
    // A negative length is an error code and goes to the caller; `text` is still untouched.
    if (length < 0) {
        PR_ERR("aes_get_actual_length fail. %d", length);
        return length;
    }
    text = text_of(bytes).substr(0, size_t(length));
    return OPRT_OK;
}

std::string wf_secure_digest_of(std::string_view base64) {
    std::vector<uint8_t> bytes;
    // Checks the decoded size: "AAAA" is valid base64 but gives 3 bytes, so the result is empty,
    // which callers take as unfit.
    if (uni_base64_decode(base64, bytes) != OPRT_OK || bytes.size() != DIGEST_SIZE) return {};
    return std::string(text_of(bytes));
}
