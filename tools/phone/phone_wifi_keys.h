// The app's side of the requests that carry a Wi-Fi password through the cloud: its key
// pair for "wifiSecure", and the sealing of a text.
#pragma once

#include <openssl/evp.h>

#include <memory>
#include <string>
#include <string_view>

class PhoneWifiKeys final {
public:
    PhoneWifiKeys();

    std::string pubkey() const;  // base64
    bool agree(std::string_view gateway_pubkey);
    // The members "iv", "hmac" and "data", as JSON text without braces.
    std::string wifi_seal(std::string_view local_key, std::string_view text) const;

    std::string secret;

private:
    using KEY_PTR = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
    KEY_PTR own_;
};

// The name of a network in those requests; base64.
std::string wifi_hash(std::string_view local_key, std::string_view ssid, std::string_view passwd);
