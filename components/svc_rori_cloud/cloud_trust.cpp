#include "svc_rori_cloud/cloud_trust.h"

#include <curl/curl.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <cstdlib>
#include <fstream>
#include <memory>
#include <mutex>
#include <sstream>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "storage/rori_ws_db.h"
#include "storage/store_file.h"

namespace {

constexpr const char* SYSTEM_CA = "/etc/ssl/certs/ca-certificates.crt";
constexpr const char* CA_FILE = "rori_ca.pem";
constexpr const char* COUNT_KEY = "tls_ca_cnt";
constexpr int LEARNT_MAX = 32;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    TLS_CERT_EXPIRED_CB expired;
    TLS_IDENTITY_S identity;

    // Held while certificates are stored and the file is written, so that the
    // file always shows the set stored last. Taken before the store's lock.
    std::mutex file_mtx;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

struct X509_FREE {
    void operator()(X509* cert) const { X509_free(cert); }
};
using X509_PTR = std::unique_ptr<X509, X509_FREE>;

X509_PTR parse(std::string_view der) {
    const auto* at = reinterpret_cast<const unsigned char*>(der.data());
    const auto* end = at + der.size();
    X509_PTR cert(d2i_X509(nullptr, &at, static_cast<long>(der.size())));
    return at == end ? std::move(cert) : nullptr;
}

std::string to_pem(X509* cert) {
    const std::unique_ptr<BIO, int (*)(BIO*)> out(BIO_new(BIO_s_mem()), BIO_free);
    PEM_write_bio_X509(out.get(), cert);
    char* text = nullptr;
    const long size = BIO_get_mem_data(out.get(), &text);
    return {text, static_cast<size_t>(size)};
}

std::string learnt_key(int index) {
    return "tls_ca" + std::to_string(index);
}

int learnt_count() {
    std::string text;
    if (wd_common_read(COUNT_KEY, text) != OPRT_OK) return 0;
    return std::min(atoi(text.c_str()), LEARNT_MAX);
}

std::string read_all(const std::ifstream& file) {
    std::ostringstream text;
    text << file.rdbuf();
    return text.str();
}

std::string configured_pem() {
    const std::string path = cloud_setting("ca", SYSTEM_CA);
    const std::ifstream file(path, std::ios::binary);
    if (!file) PR_ERR("read ca file %s fail", path.c_str());
    return read_all(file) + "\n";
}

// With file_mtx held.
int write_ca_file() {
    std::string pem = configured_pem();
    const int count = learnt_count();
    for (int i = 0; i < count; i++) {
        std::string der;
        if (wd_common_read(learnt_key(i), der) != OPRT_OK) continue;
        if (const X509_PTR cert = parse(der)) pem += to_pem(cert.get());
    }
    const std::string path = rori_tls_ca_file();
    if (read_all(std::ifstream(path, std::ios::binary)) == pem) return OPRT_OK;  // spares the flash
    const int ret = replace_file(path, bytes_of(pem));
    if (ret != OPRT_OK) PR_ERR("write ca file fail:%d", ret);
    return ret;
}

}  // namespace

std::string cloud_setting(const char* name, std::string_view fallback) {
    // The installer's mode has no cloud, so nothing there finds a way to one.
    if (gw_mgr_get_engr_mode() && std::string_view(name) == "url") return {};
    const cJSON* rori = cJSON_GetObjectItem(rori_get_config().root.get(), "rori");
    const cJSON* item = cJSON_GetObjectItem(cJSON_GetObjectItem(rori, "cloud"), name);
    return cJSON_IsString(item) ? item->valuestring : std::string(fallback);
}

int rori_tls_init(TLS_CERT_EXPIRED_CB expired) {
    // The MQTT library sets itself up with its first client. Its own call for that
    // would slow down clients that exist already to one message a second.
    if (curl_global_init(CURL_GLOBAL_DEFAULT) != CURLE_OK) return OPRT_COM_ERROR;
    if (cloud_setting("url").empty()) PR_ERR("no cloud configured, the gateway stays offline");

    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        st.expired = std::move(expired);
    }
    return rori_tls_load_ca_from_db();
}

int rori_tls_load_ca_from_db() {
    const std::lock_guard lock(state().file_mtx);
    return write_ca_file();
}

int rori_tls_learn_ca(std::span<const std::string> ders) {
    if (ders.size() > LEARNT_MAX) return OPRT_COM_ERROR;
    for (const std::string& der : ders)
        if (!parse(der)) return OPRT_COM_ERROR;

    const std::lock_guard lock(state().file_mtx);
    for (size_t i = 0; i < ders.size(); i++) {
        const int ret = wd_common_write(learnt_key(static_cast<int>(i)), ders[i]);
        if (ret != OPRT_OK) return ret;
    }
    const int before = learnt_count();
    const int ret = wd_common_write(COUNT_KEY, with_nul(std::to_string(ders.size())));
    if (ret != OPRT_OK) return ret;
    for (int i = static_cast<int>(ders.size()); i < before; i++)
        (void)wd_common_delete(learnt_key(i));  // the count has dropped it already
    return write_ca_file();
}

int rori_tls_add_ca_cert(SSL_CTX* ctx, std::string_view der) {
    const X509_PTR cert = parse(der);
    if (!ctx || !cert) return OPRT_COM_ERROR;
    return X509_STORE_add_cert(SSL_CTX_get_cert_store(ctx), cert.get()) == 1 ? OPRT_OK
                                                                             : OPRT_COM_ERROR;
}

std::string rori_tls_ca_file() {
    const std::string store = wd_common_get_path();
    return (store.empty() ? rori_get_config().storage_path : store) + CA_FILE;
}

void rori_tls_cert_refused(std::string_view host) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const TLS_CERT_EXPIRED_CB expired = st.expired;
    lock.unlock();  // the handler makes requests of its own
    if (expired) expired(0, host);
}

int rori_tls_register_constant(std::string_view uuid, std::string_view auth_key,
                               std::string_view psk_key) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.identity = {std::string(uuid), std::string(auth_key), std::string(psk_key)};
    return OPRT_OK;
}

TLS_IDENTITY_S rori_tls_identity() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.identity;
}
