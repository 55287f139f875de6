/*
 * Makes a self-signed certificate with a new P-256 key, and reads a certificate back as one line
 * of base64. cloud_make_certificate creates the key, has make fill and sign the certificate, then
 * writes both as PEM files. The OpenSSL objects and files it holds belong to smart pointers, so
 * early returns release them too.
 */
#include "tools/cloud/cloud_certificate.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <random>

namespace {

// Turns a C function into a deleter type without state. unique_ptr does not call it for null, so
// fclose gets only open files.
template <auto FREE>
struct FREE_WITH {
    template <class T>
    void operator()(T* object) const {
        FREE(object);
    }
};
using KEY_PTR = std::unique_ptr<EVP_PKEY, FREE_WITH<EVP_PKEY_free>>;
using X509_PTR = std::unique_ptr<X509, FREE_WITH<X509_free>>;
using FILE_PTR = std::unique_ptr<FILE, FREE_WITH<fclose>>;

// The certificate is its own issuer in the context, from which OpenSSL derives the key
// identifiers; its public key must be set before. X509_add_ext adds a copy, so the extension is
// freed here in either case.
void add_extension(X509* cert, int id, const std::string& value) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, cert, cert, nullptr, nullptr, 0);
    X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, &context, id, value.c_str());
    if (extension) X509_add_ext(cert, extension, -1);
    X509_EXTENSION_free(extension);
}

X509_PTR make(EVP_PKEY* key, const CLOUD_CERT_S& spec) {
    X509_PTR cert(X509_new());
    X509_set_version(cert.get(), 2);  // counts from 0
    // Two certificates of one issuer must differ in their number.
    ASN1_INTEGER_set_uint64(X509_get_serialNumber(cert.get()), std::random_device()());
    const long day = 86400;
    // Starts a day early, for clocks that run behind. With valid_s = -3600 it starts 90000 seconds
    // ago and ended 3600 seconds ago: expired, but still with its start before its end.
    X509_gmtime_adj(X509_getm_notBefore(cert.get()),
                    static_cast<long>(std::min<int64_t>(0, spec.valid_s)) - day);
    X509_gmtime_adj(X509_getm_notAfter(cert.get()), static_cast<long>(spec.valid_s));

    X509_NAME* name = X509_get_subject_name(cert.get());
    const auto* text = reinterpret_cast<const unsigned char*>("rori cloud");
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, text, -1, -1, 0);
    X509_set_issuer_name(cert.get(), name);
    X509_set_pubkey(cert.get(), key);
    add_extension(cert.get(), NID_basic_constraints, "critical,CA:TRUE");
    add_extension(cert.get(), NID_subject_key_identifier, "hash");
    // Copies the identifier of the issuer, here the certificate itself, so the subject's
    // identifier must be added first.
    add_extension(cert.get(), NID_authority_key_identifier, "keyid:always");
    add_extension(cert.get(), NID_subject_alt_name, "DNS:" + spec.host + ",IP:" + spec.address);
    // Signing comes last because the signature covers all the fields set above.
    if (!X509_sign(cert.get(), key, EVP_sha256())) return nullptr;
    return cert;
}

// A new file gets mode 0600 as it is created, so a key is at no moment readable by other users.
FILE_PTR create(const std::string& path) {
    const int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    return FILE_PTR(fd < 0 ? nullptr : fdopen(fd, "w"));
}

}  // namespace

int cloud_make_certificate(const std::string& dir, const std::string& name,
                           const CLOUD_CERT_S& spec) {
    const KEY_PTR key(EVP_EC_gen("P-256"));
    if (!key) return -1;
    const X509_PTR cert = make(key.get(), spec);
    const FILE_PTR key_file = create(dir + "/" + name + "-key.pem");
    const FILE_PTR cert_file = create(dir + "/" + name + "-cert.pem");
    if (!cert || !key_file || !cert_file) return -1;
    // No cipher is given, so the key is written without a passphrase. The certificate follows only
    // if that worked.
    const bool ok = PEM_write_PrivateKey(key_file.get(), key.get(), nullptr, nullptr, 0, nullptr,
                                         nullptr) == 1 &&
                    PEM_write_X509(cert_file.get(), cert.get()) == 1;
    return ok ? 0 : -1;
}

// Despite the name the result is base64 of the DER bytes, without line breaks; empty if the file
// cannot be opened or holds no certificate.
std::string cloud_certificate_der(const std::string& path) {
    const FILE_PTR file(fopen(path.c_str(), "re"));
    if (!file) return {};
    const X509_PTR cert(PEM_read_X509(file.get(), nullptr, nullptr, nullptr));
    unsigned char* der = nullptr;
    const int size = cert ? i2d_X509(cert.get(), &der) : 0;
    if (size <= 0) return {};
    // Every 3 bytes, begun or full, become 4 characters, and EVP_EncodeBlock adds a zero byte: 500
    // bytes need 4 * 167 + 1 = 669. The resize then drops that zero, leaving 668.
    std::string text(4 * ((static_cast<size_t>(size) + 2) / 3) + 1, '\0');
    text.resize(static_cast<size_t>(
        EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), der, size)));
    OPENSSL_free(der);
    return text;
}
