/*
 * Builds the one TLS server context of the process around a self-signed certificate made on the
 * spot. server_tls() creates the key, has certificate_for() issue the certificate, loads both into
 * the context, and then trust() writes the certificate to a temporary file and points
 * SSL_CERT_FILE at it. A client in this process finds it only if it reads that variable after the
 * first call of server_tls().
 */
#include "tests/support/http_server_tls.h"

#include "tests/support/temporary_folder.h"

#include <cstdio>
#include <cstdlib>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <stdexcept>
#include <unistd.h>

namespace aiselkwin_tests {

namespace {

X509* certificate_for(EVP_PKEY* key) {
    X509* const certificate = X509_new();
    X509_set_version(certificate, X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate), getpid());
    // Valid from an hour ago until a day from now; the hour keeps a small clock difference from
    // making it "not yet valid".
    X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
    X509_gmtime_adj(X509_getm_notAfter(certificate), 24 * 3600);
    X509_set_pubkey(certificate, key);
    X509_NAME* const name = X509_get_subject_name(certificate);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                               reinterpret_cast<unsigned char const*>("test server"), -1, -1, 0);
    // Issuer and subject are the same and its own key signs it, so a client that trusts this one
    // certificate needs no further chain.
    X509_set_issuer_name(certificate, name);
    X509_EXTENSION* const names = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name,
                                                      "IP:127.0.0.1,DNS:localhost,DNS:files.localhost");
    // Adding copies the extension, hence the free below. It has to happen before X509_sign, since
    // the signature covers the extensions.
    X509_add_ext(certificate, names, -1);
    X509_EXTENSION_free(names);
    X509_sign(certificate, key, EVP_sha256());
    return certificate;
}

// The client reads trusted certificates from the file that this variable names, like OpenSSL's own programs.
void trust(X509* certificate) {
    // Static, because clients open the file long after this function has returned.
    static TemporaryFolder const folder;
    auto const path = folder.path() / "certificate.pem";
    std::FILE* const file = std::fopen(path.c_str(), "w");
    PEM_write_X509(file, certificate);
    std::fclose(file);
    setenv("SSL_CERT_FILE", path.c_str(), 1);
}

} // namespace

SSL_CTX* server_tls() {
    static SSL_CTX* const context = [] {
        EVP_PKEY* const key = EVP_EC_gen("P-256");
        X509* const certificate = certificate_for(key);
        SSL_CTX* const made = SSL_CTX_new(TLS_server_method());
        if (SSL_CTX_use_certificate(made, certificate) != 1 || SSL_CTX_use_PrivateKey(made, key) != 1)
            throw std::runtime_error("the test server has no certificate");
        trust(certificate);
        // The context holds its own references to the certificate and the key, so only the local
        // ones are dropped here.
        X509_free(certificate);
        EVP_PKEY_free(key);
        return made;
    }();
    return context;
}

} // namespace aiselkwin_tests
