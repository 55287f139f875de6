// CA certificates of hosts beside the cloud's own, fetched when they are needed
// and kept until the process ends. A URL may be whole or just host and port.
//
// Call from any thread and with no lock held: both ask the cloud.
#pragma once

#include <openssl/ssl.h>

#include <string_view>

// Adds the CA for `url` to this one connection. 0 also when the URL needs none;
// -6: not found.
int rori_iot_load_ca_for_url(SSL_CTX* ctx, std::string_view url);

// The handler for rori_tls_init: the certificate of `url` was refused. Asks for
// the cloud's new certificates, as soon as there is a network, or fetches the
// CA of another host again.
void tls_ca_expired(int flag, std::string_view url);
