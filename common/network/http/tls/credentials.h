// credentials.h: a key with its certificates: making, reading and writing them.
//
// Some of this computes for a second, and all of it uses the library's error queue: call it within
// outside calls.
#pragma once

#include <vector>

#include "common/network/http/tls/certificate_manager.h"
#include "common/network/http/tls/openssl_owner.h"

struct credentials {
    openssl_owner<EVP_PKEY> key;
    std::vector<openssl_owner<X509>> chain;  // the printer's own certificate first
};

// With a new RSA-2048 key, for these host names and addresses. Empty on failure.
credentials credentials_make(const cert_subject &subject, const std::vector<std::string> &hosts);

// Reads PKCS#12 or PEM. Takes `present_key`, if there is one, when the file holds no key.
cert_result credentials_read(std::string_view file, const std::string &password,
                             EVP_PKEY *present_key, credentials *read);

std::string credentials_chain_pem(const credentials &pair);
// PKCS#8, encrypted with AES-128-CBC.
std::string credentials_key_pem(const credentials &pair, const std::string &password);

cert_summary credentials_summary(const credentials &pair);
bool credentials_have_name(const credentials &pair, const std::string &host);
std::optional<std::string> credentials_signing_request(const credentials &pair,
                                                       const cert_subject &subject,
                                                       const std::vector<std::string> &hosts);

// Null when the key or a signature is too weak for TLS.
openssl_owner<SSL_CTX> credentials_server_context(const credentials &pair);
