// openssl_owner.h: owners for the TLS library's objects.
#pragma once

#include <memory>

#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

struct openssl_deleter {
    void operator()(BIGNUM *object) const { BN_free(object); }
    void operator()(BIO *object) const { BIO_free(object); }
    void operator()(EVP_PKEY *object) const { EVP_PKEY_free(object); }
    void operator()(GENERAL_NAMES *object) const { GENERAL_NAMES_free(object); }
    void operator()(OSSL_PROVIDER *object) const { OSSL_PROVIDER_unload(object); }
    void operator()(PKCS12 *object) const { PKCS12_free(object); }
    void operator()(SSL *object) const { SSL_free(object); }
    void operator()(SSL_CTX *object) const { SSL_CTX_free(object); }
    void operator()(X509 *object) const { X509_free(object); }
    void operator()(X509_NAME *object) const { X509_NAME_free(object); }
    void operator()(X509_REQ *object) const { X509_REQ_free(object); }
};

template <typename Object>
using openssl_owner = std::unique_ptr<Object, openssl_deleter>;
