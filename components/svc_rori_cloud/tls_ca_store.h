// CA certificates of hosts beside the cloud's own, fetched when they are needed.
#pragma once

#include <openssl/ssl.h>

#include <string_view>

// Adds the CA for `url` to this one connection. It may ask the cloud for it, so
// no lock is held by the caller. 0 also when the URL needs none; -6: not found.
int rori_iot_load_ca_for_url(SSL_CTX* ctx, std::string_view url);
