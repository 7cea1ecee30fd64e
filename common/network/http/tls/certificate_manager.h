// certificate_manager.h: the certificate and the key that the printer shows to TLS clients.
//
// At first need the printer makes a self-signed pair, which stays until another is imported or the
// settings are reset. Any thread may call. A call may take a second, while other threads go on.
#pragma once

#include <optional>
#include <string>
#include <string_view>

struct ssl_st;

// A new server session (the TLS library's SSL) with the printer's certificate, for SSL_free(). Null
// when no certificate can be made.
ssl_st *cert_mgr_new_session();

struct cert_summary {
    std::string subject;
    std::string issuer;
    std::string valid_until;  // "2031-12-31"; empty if it never expires
    std::string fingerprint;  // SHA-256
    bool is_self_signed = false;
};
// Empty when no certificate can be made.
cert_summary cert_mgr_summary();

// Whether somebody has issued the certificate for this host name. What the printer has signed
// itself proves nothing: another host may have taken the name since.
bool cert_mgr_was_issued_for(const std::string &host);

// The certificate and its chain as PEM; never the key.
std::string cert_mgr_export();

// All but the common name may be empty.
struct cert_subject {
    std::string common_name;
    std::string organization;
    std::string country;  // two letters
};
// A signing request for the present key, as PEM. Nothing for an invalid subject.
std::optional<std::string> cert_mgr_signing_request(const cert_subject &subject);

enum class cert_result {
    ok,
    no_certificate,
    damaged_certificate,
    unreadable_key,  // damaged, or wrong password
    key_mismatch,
    too_weak,
    too_large,   // for the flash
    not_stored,  // or no new pair could be made
};

// Takes a PKCS#12 file, or PEM text: the printer's certificate, its chain, and its key. Without a
// key the certificate must be for the present one. Unless the result is `ok`, the old pair stays;
// but after `not_stored` the new one may be in use until the printer is switched off.
cert_result cert_mgr_import(std::string_view file, const std::string &password);
// Replaces the pair by a new self-signed one, for the printer's present names.
cert_result cert_mgr_renew();

void cert_mgr_init();
