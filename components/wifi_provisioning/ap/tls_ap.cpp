#include "wifi_provisioning/ap/tls_ap.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <utility>

#include "runtime/plat_wait.h"
#include "runtime/tal_net.h"
#include "runtime/types.h"

// The library works on memory: on the socket itself it would raise SIGPIPE.
struct TLS_AP_S {
    int fd = -1;
    std::string identity;
    std::string key;
    std::unique_ptr<SSL, decltype(&SSL_free)> ssl{nullptr, SSL_free};
};

void TLS_AP_FREE::operator()(TLS_AP_S* tls) const {
    delete tls;
}

namespace {

constexpr char SUITES[] = "PSK-AES128-GCM-SHA256:PSK-AES128-CBC-SHA256";

unsigned give_key(SSL* ssl, const char* /*hint*/, char* identity, unsigned identity_max,
                  unsigned char* key, unsigned key_max) {
    const auto& tls = *static_cast<const TLS_AP_S*>(SSL_get_app_data(ssl));
    if (tls.identity.size() >= identity_max || tls.key.size() > key_max) return 0;
    std::copy_n(tls.identity.c_str(), tls.identity.size() + 1, identity);
    std::ranges::copy(tls.key, key);
    return unsigned(tls.key.size());
}

bool set_up(TLS_AP_S& tls) {
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> ctx(SSL_CTX_new(TLS_client_method()),
                                                                SSL_CTX_free);
    if (!ctx || !SSL_CTX_set_min_proto_version(ctx.get(), TLS1_2_VERSION) ||
        !SSL_CTX_set_max_proto_version(ctx.get(), TLS1_2_VERSION) ||
        !SSL_CTX_set_cipher_list(ctx.get(), SUITES))
        return false;
    SSL_CTX_set_options(ctx.get(), SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_psk_client_callback(ctx.get(), give_key);
    tls.ssl.reset(SSL_new(ctx.get()));
    SSL* ssl = tls.ssl.get();
    if (!ssl) return false;
    SSL_set_bio(ssl, BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    return SSL_get_rbio(ssl) && SSL_get_wbio(ssl) && SSL_set_app_data(ssl, &tls);
}

// So little is sent that a full socket means a phone that doesn't read.
bool send_pending(TLS_AP_S& tls) {
    std::array<uint8_t, 1024> bytes;
    for (;;) {
        const int size = BIO_read(SSL_get_wbio(tls.ssl.get()), bytes.data(), bytes.size());
        if (size <= 0) return true;
        if (tal_net_send(tls.fd, std::span(bytes).first(size_t(size))) != size) return false;
    }
}

// One call of the library, with what one read of the socket brings if it needs more.
// Its positive result; 0: it still needs more; -1.
template <class Call>
int advance(TLS_AP_S& tls, Call call) {
    for (bool has_read = false;; has_read = true) {
        ERR_clear_error();
        const int ret = call(tls.ssl.get());
        const bool needs_more =
            ret <= 0 && SSL_get_error(tls.ssl.get(), ret) == SSL_ERROR_WANT_READ;
        if (!send_pending(tls) || (ret <= 0 && !needs_more)) return OPRT_COM_ERROR;
        if (ret > 0 || has_read) return std::max(ret, 0);

        std::array<uint8_t, 1024> bytes;
        const int size = tal_net_recv(tls.fd, bytes);
        if (size < 0 && tal_net_would_block(tls.fd)) return 0;
        if (size <= 0 || BIO_write(SSL_get_rbio(tls.ssl.get()), bytes.data(), size) != size)
            return OPRT_COM_ERROR;
    }
}

}  // namespace

int rori_tls_connect_ap(TLS_AP_PTR& out, int fd, int timeout_s, std::string identity,
                        std::string key, pollfd cancel) {
    TLS_AP_PTR tls(new TLS_AP_S{fd, std::move(identity), std::move(key)});
    if (!set_up(*tls)) return OPRT_COM_ERROR;
    const int64_t until_ms = plat_now_ms() + plat_peer_ms(int64_t{timeout_s} * 1000);
    int ret = 0;
    while ((ret = advance(*tls, SSL_connect)) == 0) {
        pollfd fds[] = {cancel, {fd, POLLIN, 0}};
        const int64_t left_ms = until_ms - plat_now_ms();
        if (left_ms <= 0 || (plat_poll(fds, left_ms) < 0 && errno != EINTR) || fds[0].revents)
            return OPRT_COM_ERROR;
    }
    if (ret < 0) return ret;
    out = std::move(tls);
    return OPRT_OK;
}

int rori_tls_read_ap(TLS_AP_S& tls, std::span<uint8_t> buffer) {
    return advance(tls, [&](SSL* ssl) { return SSL_read(ssl, buffer.data(), int(buffer.size())); });
}

int rori_tls_write_ap(TLS_AP_S& tls, std::string_view data) {
    ERR_clear_error();
    const int size = int(data.size());
    return SSL_write(tls.ssl.get(), data.data(), size) == size && send_pending(tls)
               ? size
               : OPRT_COM_ERROR;
}
