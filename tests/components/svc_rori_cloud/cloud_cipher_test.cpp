/*
 * Holds signing, sealing and key derivation to fixed results, so that a changed format shows even
 * where sealing and opening still agree with each other. Sealed data is the IV, then the encrypted
 * text, then the tag. An answer is tied to its request by taking the request's tag as its extra
 * data. Opening has to fail on changed input and leave the output string as it was.
 */
#include "svc_rori_cloud/cloud_cipher.h"

#include <gtest/gtest.h>

#include "runtime/tal_log.h"

namespace {

constexpr const char* AUTH = "0123456789abcdef0123456789abcdef";
constexpr const char* SECRET = "SecKey0123456789";

std::string count(char first, size_t size) {
    std::string out;
    for (size_t i = 0; i < size; i++) out += static_cast<char>(first + i);
    return out;
}

constexpr const char* TARGET =
    "/api?api=rori.device.reset&device=gw0123456789abcdef01&version=1.0&sign="
    "f3952e7fc9818dfbc39ed6ec58e77c87c928229c535c7de3496d009bfc93a6bc";

TEST(CloudCipher, SignsTargets) {
    const std::string url = "/url?env=pro&region=AY&ts=1709251200&uuid=rori0123456789ab";
    const std::string good =
        url + "&sign=1e46e7385c3c83ce0affdb8582ab7fa19f511e1bafa9f50c31ba73193e77f175";
    EXPECT_EQ(cloud_sign(AUTH, url), good);
    // The first 66 characters of TARGET end just before "&sign=", so signing them has to give back
    // the whole of TARGET.
    EXPECT_EQ(cloud_sign(SECRET, std::string(TARGET).substr(0, 66)), TARGET);

    EXPECT_TRUE(cloud_sign_fits(AUTH, good));
    EXPECT_FALSE(cloud_sign_fits(SECRET, good));
    EXPECT_FALSE(cloud_sign_fits(AUTH, url));
    EXPECT_FALSE(cloud_sign_fits(AUTH, ""));
    std::string other = good;
    // Index 9 is the "p" of "env=pro". The signature stays the same, but the text it covers now
    // reads "env=qro".
    other[9] = 'q';
    EXPECT_FALSE(cloud_sign_fits(AUTH, other));
}

TEST(CloudCipher, SealsRequestsAndAnswers) {
    const std::string key = cloud_key(SECRET, "body");
    const std::string request =
        cloud_seal_iv(key, count(0, 12), TARGET, R"({"resetFactory":true,"t":1709251200})");
    // 64 bytes: the 12 of the IV (00 to 0b), 36 of encrypted text, as long as the JSON, and the
    // tag of 16.
    EXPECT_EQ(cloud_hex(request),
              "000102030405060708090a0b93fa10ebcb5512188597c19d3c842f29b50c5941c224af4aeb3160f5f6c9"
              "d4eb92afa27610863e5c7ef368fd5be41cf48f5d4f63");
    // The tag differs from request to request, so an answer sealed with it can't be passed off as
    // the answer to another request.
    const std::string tag = request.substr(request.size() - CLOUD_TAG_SIZE);
    const std::string text = R"({"success":true,"t":1709251201,"result":true})";
    const std::string answer = cloud_seal_iv(key, count(16, 12), tag, text);
    EXPECT_EQ(cloud_hex(answer),
              "101112131415161718191a1b978d9628456d40fae514c8e003f6f08ad00848e9d66ea6322acc5fdb8215"
              "b3c9bf868c64926f02e70e7ab162356d1aa16848c49bcd55a252b2b6a6bafe");
    std::string got;
    EXPECT_EQ(cloud_open(key, tag, answer, got), 0);
    EXPECT_EQ(got, text);
}

TEST(CloudCipher, OpensOnlyWhatWasSealed) {
    const std::string key = cloud_key(SECRET, "body");
    const std::string sealed = cloud_seal(key, "extra", "text");
    EXPECT_NE(sealed, cloud_seal(key, "extra", "text")) << "a fresh IV each time";
    // A failed call must not write to its output. The check for "untouched" below covers the
    // failures of both loops and of the three calls after them.
    std::string got = "untouched";
    for (size_t size = 0; size < sealed.size(); size++)
        EXPECT_EQ(cloud_open(key, "extra", sealed.substr(0, size), got), -1) << size;
    // Runs through the IV, the encrypted text and the tag: one wrong bit in each byte is enough to
    // be refused.
    for (size_t at = 0; at < sealed.size(); at++) {
        std::string flipped = sealed;
        flipped[at] ^= 1;
        EXPECT_EQ(cloud_open(key, "extra", flipped, got), -1) << at;
    }
    EXPECT_EQ(cloud_open(key, "other", sealed, got), -1);
    // Keys of one secret differ by purpose: "mqtt" does not open what "body" sealed.
    EXPECT_EQ(cloud_open(cloud_key(SECRET, "mqtt"), "extra", sealed, got), -1);
    EXPECT_EQ(cloud_open("short", "extra", sealed, got), -1);
    EXPECT_EQ(got, "untouched");
    EXPECT_EQ(cloud_open(key, "extra", sealed, got), 0);
    EXPECT_EQ(got, "text");
}

TEST(CloudCipher, DerivesLoginsAndFileDigests) {
    EXPECT_EQ(cloud_hex(cloud_key(SECRET, "mqtt")), "f727e1d50eb015d3ea39907a94c2626c");
    EXPECT_EQ(cloud_hex(cloud_key(AUTH, "mqtt")), "8d82bd4596c5c55f5b93f77388452dce");
    EXPECT_EQ(cloud_hex(cloud_file_digest(SECRET, cloud_sha256("hello"))),
              "afd5186ea36940fe932dbdeac0a2eb89fe88e9b45041330594c78eaa25dec276");
}

TEST(CloudCipher, RefusesOtherCipherTypesAndLengths) {
    std::string log;
    tal_log_create_manage_and_init(LOG_LEVEL_ERR, 1024,
                                   [&](std::string_view line) { log += line; });
    const std::string key = count(0, 16);
    const std::string iv = count(0, 12);
    // Each case spoils one thing: the type is 15, the key is empty, or the 16 bytes of the key
    // stand where an IV of 12 belongs.
    const struct {
        const char* what;
        CIPHER_PARAMS_S params;
    } cases[] = {
        {"type", {key, iv, "", "text", 15}},
        {"no key", {"", iv, "", "text"}},
        {"long IV", {key, key, "", "text"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        std::string out;
        std::string tag;
        EXPECT_EQ(mbedtls_cipher_auth_encrypt_wrapper(c.params, out, tag), -2);
        EXPECT_EQ(mbedtls_cipher_auth_decrypt_wrapper(c.params, key, out), -2);
    }
    EXPECT_NE(log.find("Cipher not found"), std::string::npos);
}

}  // namespace
