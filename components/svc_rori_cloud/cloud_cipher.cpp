/*
 * Derives keys from secrets and uses them to seal, open and sign texts, with mbedTLS doing the
 * cryptography. Sealing runs from cloud_seal, which draws an IV, through cloud_seal_iv to the
 * encrypt wrapper; cloud_open cuts the result apart again and hands it to the decrypt wrapper.
 * Signing derives its own key, takes an HMAC of the target and appends it in hex. Each wrapper
 * call sets up its own cipher context, so nothing is shared between calls.
 */
#include "svc_rori_cloud/cloud_cipher.h"

#include <mbedtls/gcm.h>
#include <mbedtls/hkdf.h>
#include <mbedtls/md.h>
#include <mbedtls/sha256.h>

#include <algorithm>
#include <cstdlib>

#include "runtime/hex_text.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"

namespace {

constexpr size_t GCM_KEY_SIZE = 16;
constexpr size_t SHA256_SIZE = 32;
constexpr std::string_view SIGN_MARK = "&sign=";

const unsigned char* bytes(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
// For output: mbedTLS writes into the bytes that are there, so the string must have its full size
// before.
unsigned char* bytes(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}

const mbedtls_md_info_t* sha256_info() {
    return mbedtls_md_info_from_type(MBEDTLS_MD_SHA256);
}

// Frees the context, and the key in it, on the early returns too.
struct GCM final {
    mbedtls_gcm_context ctx;
    GCM() { mbedtls_gcm_init(&ctx); }
    ~GCM() { mbedtls_gcm_free(&ctx); }
    int set_key(std::string_view key) {
        // Reads 16 bytes whatever the size of `key` is, so sound() has to pass first. The length
        // is given in bits: 128.
        return mbedtls_gcm_setkey(&ctx, MBEDTLS_CIPHER_ID_AES, bytes(key), GCM_KEY_SIZE * 8);
    }
};

// `extra` and `input` may have any length, also 0. The tag is not part of the parameters;
// decryption checks its length itself.
bool sound(const CIPHER_PARAMS_S& params) {
    if (params.cipher_type != CIPHER_TYPE_AES_128_GCM) {
        PR_ERR("Cipher not found");
        return false;
    }
    return params.key.size() == GCM_KEY_SIZE && params.iv.size() == CLOUD_IV_SIZE;
}

}  // namespace

std::string cloud_key(std::string_view secret, std::string_view use, size_t size) {
    std::string key(size, '\0');
    // Without a salt the same secret, use and size give the same key each time, which lets both
    // ends derive it on their own. HKDF with SHA-256 yields at most 255 * 32 = 8160 bytes.
    if (mbedtls_hkdf(sha256_info(), nullptr, 0, bytes(secret), secret.size(), bytes(use),
                     use.size(), bytes(key), size) != 0)
        abort();  // only for sizes that no caller may ask for
    return key;
}

// A pair of key and IV must not be used for two texts, as GCM then loses its protection;
// cloud_seal draws a new IV for that reason. An empty result means failure and can't be mistaken
// for a sealed text, which has at least 12 + 16 = 28 bytes.
std::string cloud_seal_iv(std::string_view key, std::string_view iv, std::string_view extra,
                          std::string_view text) {
    std::string sealed;
    std::string tag;
    if (mbedtls_cipher_auth_encrypt_wrapper({key, iv, extra, text}, sealed, tag) != OPRT_OK)
        return {};
    return std::string(iv) + sealed + tag;
}

std::string cloud_seal(std::string_view key, std::string_view extra, std::string_view text) {
    std::string iv(CLOUD_IV_SIZE, '\0');
    rori_tls_random(nullptr, bytes(iv), iv.size());
    return cloud_seal_iv(key, iv, extra, text);
}

int cloud_open(std::string_view key, std::string_view extra, std::string_view sealed,
               std::string& text) {
    // Must come before the subtraction, which would wrap around for a shorter text. Exactly 28
    // bytes are a sealed empty text.
    if (sealed.size() < CLOUD_IV_SIZE + CLOUD_TAG_SIZE) return OPRT_COM_ERROR;
    // For 30 bytes this is 2: the IV is bytes 0 to 11, the ciphertext 12 and 13, the tag 14 to 29.
    const size_t size = sealed.size() - CLOUD_IV_SIZE - CLOUD_TAG_SIZE;
    const CIPHER_PARAMS_S params{key, sealed.substr(0, CLOUD_IV_SIZE), extra,
                                 sealed.substr(CLOUD_IV_SIZE, size)};
    const std::string_view tag = sealed.substr(CLOUD_IV_SIZE + size);
    // All failures become one code, and `text` keeps its old content.
    return mbedtls_cipher_auth_decrypt_wrapper(params, tag, text) == OPRT_OK ? OPRT_OK
                                                                             : OPRT_COM_ERROR;
}

std::string cloud_sign(std::string_view secret, std::string_view target) {
    std::string out(target);
    out += SIGN_MARK;
    // 32 bytes of HMAC become 64 hex digits. They cover the target without the mark.
    out += cloud_hex(cloud_hmac(cloud_key(secret, "sign", SHA256_SIZE), target));
    return out;
}

bool cloud_sign_fits(std::string_view secret, std::string_view signed_target) {
    // 6 + 64 = 70 characters. A shorter text has no room for a signature, and the size below would
    // wrap around.
    const size_t tail = SIGN_MARK.size() + SHA256_SIZE * 2;
    if (signed_target.size() < tail) return false;
    const std::string_view target = signed_target.substr(0, signed_target.size() - tail);
    // Signs the front again and compares the whole text, so a wrong mark fails just like a wrong
    // digit.
    return cloud_equal(cloud_sign(secret, target), signed_target);
}

std::string cloud_sha256(std::string_view text) {
    std::string out(SHA256_SIZE, '\0');
    // The last argument 0 selects SHA-256; 1 would be SHA-224.
    mbedtls_sha256_ret(bytes(text), text.size(), bytes(out), 0);
    return out;
}

std::string cloud_hmac(std::string_view key, std::string_view text) {
    std::string out(SHA256_SIZE, '\0');
    mbedtls_md_hmac(sha256_info(), bytes(key), key.size(), bytes(text), text.size(), bytes(out));
    return out;
}

std::string cloud_hex(std::string_view text) {
    return lower_hex(bytes_of(text));
}

std::string cloud_file_digest(std::string_view key, std::string_view sha256) {
    // The HMAC runs over what uni_hex_to_ascs makes of the hash. Giving it the 32 raw bytes would
    // result in another digest.
    return cloud_hmac(key, uni_hex_to_ascs(bytes_of(sha256)));
}

bool cloud_equal(std::string_view a, std::string_view b) {
    if (a.size() != b.size()) return false;
    // Collects the differences of all bytes without an early exit. Volatile keeps the compiler
    // from ending the loop at the first one. Only the length shows in the time taken.
    volatile uint8_t differs = 0;
    for (size_t i = 0; i < a.size(); i++) differs = differs | static_cast<uint8_t>(a[i] ^ b[i]);
    return differs == 0;
}

// There is nothing to set up, so the random functions work without this call.
int rori_tls_rand_init() {
    return OPRT_OK;
}

int rori_tls_random_get(std::span<uint8_t> buffer) {
    uni_random_bytes(buffer);
    return OPRT_OK;
}

int rori_tls_random(void* /*ignored*/, unsigned char* buffer, size_t length) {
    return rori_tls_random_get({buffer, length});
}

int mbedtls_cipher_auth_encrypt_wrapper(const CIPHER_PARAMS_S& params, std::string& out,
                                        std::string& tag) {
    if (!sound(params)) return OPRT_INVALID_PARM;
    GCM gcm;
    int ret = gcm.set_key(params.key);
    if (ret != 0) return ret;

    // Results are built in locals and moved out at the end. A failure leaves `out` and `tag` as
    // they were, and `params` may even be views of them.
    std::string sealed(params.input.size(), '\0');
    std::string mark(CLOUD_TAG_SIZE, '\0');
    ret = mbedtls_gcm_crypt_and_tag(&gcm.ctx, MBEDTLS_GCM_ENCRYPT, params.input.size(),
                                    bytes(params.iv), params.iv.size(), bytes(params.extra),
                                    params.extra.size(), bytes(params.input), bytes(sealed),
                                    mark.size(), bytes(mark));
    if (ret != 0) return ret;
    out = std::move(sealed);
    tag = std::move(mark);
    return OPRT_OK;
}

int mbedtls_cipher_auth_decrypt_wrapper(const CIPHER_PARAMS_S& params, std::string_view tag,
                                        std::string& out) {
    // GCM itself would take a shorter tag, which proves less, so the full 16 bytes are demanded.
    if (!sound(params) || tag.size() != CLOUD_TAG_SIZE) return OPRT_INVALID_PARM;
    GCM gcm;
    int ret = gcm.set_key(params.key);
    if (ret != 0) return ret;

    std::string text(params.input.size(), '\0');
    ret = mbedtls_gcm_auth_decrypt(&gcm.ctx, params.input.size(), bytes(params.iv),
                                   params.iv.size(), bytes(params.extra), params.extra.size(),
                                   bytes(tag), tag.size(), bytes(params.input), bytes(text));
    // A tag that doesn't fit ends here, so text that was not verified never reaches `out`.
    if (ret != 0) return ret;
    out = std::move(text);
    return OPRT_OK;
}
