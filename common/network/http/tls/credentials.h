// credentials.h: a key with its certificates: making, reading and writing them.
//
// Call these functions within outside calls (see openssl_port.h): some compute for a second, and
// they leave errors in the library's queue. Only credentials_chain_pem() is short enough to do
// without.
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

// Reads PKCS#12 or PEM into `read`, which must be empty, and is unusable unless the result is `ok`.
// Takes `present_key`, if there is one, when the file holds no key.
cert_result credentials_read(std::string_view file, const std::string &password,
                             EVP_PKEY *present_key, credentials *read);

std::string credentials_chain_pem(const credentials &pair);
// PKCS#8, encrypted with AES-128-CBC. Empty on failure.
std::string credentials_key_pem(const credentials &pair, const std::string &password);

cert_summary credentials_summary(const credentials &pair);
// Whether the certificate is for that host name.
bool credentials_have_name(const credentials &pair, const std::string &host);
// See cert_mgr_signing_request(). `hosts` become the alternative names.
std::optional<std::string> credentials_signing_request(const credentials &pair,
                                                       const cert_subject &subject,
                                                       const std::vector<std::string> &hosts);

// Null when the key or a signature is too weak for TLS.
openssl_owner<SSL_CTX> credentials_server_context(const credentials &pair);
