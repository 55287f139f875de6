// Whom the gateway trusts: one PEM file with the configured certificates and
// those that the cloud has sent since ("learnt"). Both libraries that talk TLS
// read it at each connect, so a new certificate counts from then on.
//
// Call from any thread, except rori_tls_init: once, before the first connect.
#pragma once

#include <openssl/ssl.h>

#include <functional>
#include <span>
#include <string>
#include <string_view>

// Told when the cloud's own certificate was refused: 0 and the host. Runs in
// the thread of the request; it may make requests itself.
using TLS_CERT_EXPIRED_CB = std::function<void(int flag, std::string_view host)>;

// After the configuration and the key-value store.
int rori_tls_init(TLS_CERT_EXPIRED_CB expired);

// Puts the learnt certificates of the key-value store into the file. Damaged
// ones are left out.
int rori_tls_load_ca_from_db();
// Replaces the learnt certificates (DER), in the store and in the file. -1 when
// one is no certificate: then nothing changes.
int rori_tls_learn_ca(std::span<const std::string> ders);
// Trusts a certificate for the connections of `ctx`. -1: no certificate.
int rori_tls_add_ca_cert(SSL_CTX* ctx, std::string_view der);

// A text of the configuration's object "rori"."cloud": "url", "ca" or "env".
std::string cloud_setting(const char* name, std::string_view fallback = {});

std::string rori_tls_ca_file();                     // path, for curl and Paho
void rori_tls_cert_refused(std::string_view host);  // calls the handler

// Who the gateway is in connections with a shared key.
struct TLS_IDENTITY_S {
    std::string uuid;
    std::string auth_key;
    std::string psk_key;
};
int rori_tls_register_constant(std::string_view uuid, std::string_view auth_key,
                               std::string_view psk_key);
TLS_IDENTITY_S rori_tls_identity();

// The first step of the core's start; nothing to do on Linux.
inline int rori_os_adapter_init() {
    return 0;
}

// Nothing to do: certificates are always checked, and fetched when missing.
inline void rori_tls_set_cert_loaded(int /*loaded*/) {}
inline int cloud_operation_require_ca(std::string_view /*host*/, int /*flag*/) {
    return 0;
}
