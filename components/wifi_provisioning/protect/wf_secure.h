// The secret under which the app sends Wi-Fi passwords through the cloud.
//
// Both ends agree on it by ECDH on secp256r1. The key of a request is the HMAC of that
// secret under the gateway's local key; its first 16 bytes sign the base64 text, and
// open it with AES-128-CBC. Pure; texts are as they stand in the requests.
#pragma once

#include <string>
#include <string_view>

constexpr int OPRT_WF_NO_SECRET = -936;
constexpr int OPRT_WF_WRONG_MAC = -2012;

struct WF_EXCHANGE_S {
    std::string secret;  // 32 bytes
    std::string own_pubkey;
};
// With a new key pair. -2: `peer_pubkey` is no uncompressed point of the curve.
int wf_secure_exchange(std::string_view peer_pubkey, WF_EXCHANGE_S& out);

struct WF_SEALED_S {
    std::string data;
    std::string iv;  // its first 16 characters are the IV
    std::string hmac;
};
// -9: "iv" or "hmac" have the wrong size; OPRT_WF_WRONG_MAC; else the cipher's code.
int wf_secure_open(std::string_view secret, std::string_view local_key, const WF_SEALED_S& sealed,
                   std::string& text);

// The 32 bytes of a "hash" or "hmac"; empty for any other text.
std::string wf_secure_digest_of(std::string_view base64);
