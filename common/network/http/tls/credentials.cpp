#include "common/network/http/tls/credentials.h"

#include <algorithm>
#include <ctime>

#include <openssl/pem.h>
#include <openssl/rsa.h>

namespace {

constexpr std::size_t key_bits = 2048;
constexpr int serial_bits = 127;
constexpr int security_level = 2;  // 112 bits: RSA-2048, and no SHA-1
constexpr int not_critical = 0;    // a client may ignore the extension
constexpr int at_end = -1;         // where a part of a name or an extension is added
constexpr char tls_1_2_ciphers[] = "ECDHE+AESGCM:ECDHE+CHACHA20";

// The printer has no calendar clock. The end is RFC 5280's date for "never".
constexpr char valid_from[] = "20200101000000Z";
constexpr char valid_for_ever[] = "99991231235959Z";
constexpr int year_of_never = 9999;

// --- texts

openssl_owner<BIO> reader_of(std::string_view bytes)
{
    return openssl_owner<BIO>{BIO_new_mem_buf(bytes.data(), static_cast<int>(bytes.size()))};
}

// What `write` puts into a stream; empty if it fails.
template <typename Write>
std::string written_by(Write write)
{
    openssl_owner<BIO> stream{BIO_new(BIO_s_mem())};
    if (!stream || write(stream.get()) <= 0)
        return {};
    char *text;
    long length = BIO_get_mem_data(stream.get(), &text);
    return {text, static_cast<std::size_t>(length)};
}

std::string name_text(const X509_NAME *name)
{
    constexpr unsigned long readable =
        XN_FLAG_SEP_CPLUS_SPC | ASN1_STRFLGS_UTF8_CONVERT | ASN1_STRFLGS_ESC_CTRL;
    return written_by([=](BIO *out) { return X509_NAME_print_ex(out, name, 0, readable); });
}

std::string date_text(const ASN1_TIME *time)
{
    std::tm date{};
    char text[16] = "";
    if (ASN1_TIME_to_tm(time, &date) && date.tm_year + 1900 < year_of_never)
        std::strftime(text, sizeof text, "%F", &date);
    return text;
}

std::string fingerprint_text(const X509 *certificate)
{
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    char text[3 * EVP_MAX_MD_SIZE] = "";
    if (X509_digest(certificate, EVP_sha256(), digest, &length))
        OPENSSL_buf2hexstr_ex(text, sizeof text, nullptr, digest, length, ':');
    return text;
}

// --- making

openssl_owner<X509_NAME> make_name(const cert_subject &subject)
{
    const std::pair<int, const std::string &> parts[] = {
        {NID_countryName, subject.country},
        {NID_organizationName, subject.organization},
        {NID_commonName, subject.common_name},
    };
    constexpr int up_to_nul = -1, as_new_part = 0;
    openssl_owner<X509_NAME> name{X509_NAME_new()};
    if (!name || subject.common_name.empty())
        return nullptr;
    for (const auto &[kind, text] : parts) {
        auto *bytes = reinterpret_cast<const unsigned char *>(text.c_str());
        if (!text.empty() && !X509_NAME_add_entry_by_NID(name.get(), kind, MBSTRING_UTF8, bytes,
                                                         up_to_nul, at_end, as_new_part))
            return nullptr;
    }
    return name;
}

openssl_owner<GENERAL_NAMES> make_alternative_names(const std::vector<std::string> &hosts)
{
    openssl_owner<GENERAL_NAMES> names{GENERAL_NAMES_new()};
    for (const std::string &host : hosts) {
        GENERAL_NAME *name =
            a2i_GENERAL_NAME(nullptr, nullptr, nullptr, GEN_IPADD, host.c_str(), 0);
        if (!name)
            name = a2i_GENERAL_NAME(nullptr, nullptr, nullptr, GEN_DNS, host.c_str(), 0);
        if (name && !sk_GENERAL_NAME_push(names.get(), name))
            GENERAL_NAME_free(name);
    }
    return names;
}

bool add_extension(X509 *certificate, int kind, const char *value)
{
    X509_EXTENSION *extension = X509V3_EXT_nconf_nid(nullptr, nullptr, kind, value);
    bool is_added = extension && X509_add_ext(certificate, extension, at_end);
    X509_EXTENSION_free(extension);
    return is_added;
}

bool set_random_serial(X509 *certificate)
{
    openssl_owner<BIGNUM> serial{BN_new()};
    return serial && BN_rand(serial.get(), serial_bits, BN_RAND_TOP_ONE, BN_RAND_BOTTOM_ANY) &&
           BN_to_ASN1_INTEGER(serial.get(), X509_get_serialNumber(certificate));
}

// --- reading

// Without a callback of its own, the library would ask the host's terminal for the password.
int give_password(char *buffer, int size, int, void *password)
{
    return static_cast<int>(
        static_cast<const std::string *>(password)->copy(buffer, static_cast<std::size_t>(size)));
}

cert_result read_pem(std::string_view file, std::string password, credentials &read)
{
    constexpr std::string_view start = "-----BEGIN CERTIFICATE-----";
    for (auto at = file.find(start); at != file.npos; at = file.find(start, at + 1)) {
        X509 *each =
            PEM_read_bio_X509(reader_of(file.substr(at)).get(), nullptr, give_password, &password);
        if (!each)
            return cert_result::damaged_certificate;
        read.chain.emplace_back(each);
    }
    if (file.find("PRIVATE KEY-----") == file.npos)
        return cert_result::ok;
    read.key.reset(
        PEM_read_bio_PrivateKey(reader_of(file).get(), nullptr, give_password, &password));
    return read.key ? cert_result::ok : cert_result::unreadable_key;
}

cert_result read_pkcs12(PKCS12 *file, const std::string &password, credentials &read)
{
    EVP_PKEY *key = nullptr;
    X509 *own = nullptr;
    STACK_OF(X509) *others = nullptr;
    if (!PKCS12_parse(file, password.c_str(), &key, &own, &others))
        return cert_result::unreadable_key;
    read.key.reset(key);
    if (own)
        read.chain.emplace_back(own);
    while (X509 *each = sk_X509_shift(others))
        read.chain.emplace_back(each);
    sk_X509_free(others);
    return cert_result::ok;
}

}  // namespace

credentials credentials_make(const cert_subject &subject, const std::vector<std::string> &hosts)
{
    credentials made;
    made.key.reset(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", key_bits));
    X509 *own = made.chain.emplace_back(X509_new()).get();
    openssl_owner<X509_NAME> name = make_name(subject);
    bool is_made = made.key && own && name && X509_set_version(own, X509_VERSION_3) &&
                   set_random_serial(own) && X509_set_subject_name(own, name.get()) &&
                   X509_set_issuer_name(own, name.get()) && X509_set_pubkey(own, made.key.get()) &&
                   ASN1_TIME_set_string_X509(X509_getm_notBefore(own), valid_from) &&
                   ASN1_TIME_set_string_X509(X509_getm_notAfter(own), valid_for_ever) &&
                   add_extension(own, NID_basic_constraints, "critical,CA:FALSE") &&
                   add_extension(own, NID_ext_key_usage, "serverAuth") &&
                   X509_add1_ext_i2d(own, NID_subject_alt_name, make_alternative_names(hosts).get(),
                                     not_critical, X509V3_ADD_DEFAULT) == 1 &&
                   X509_sign(own, made.key.get(), EVP_sha256());
    return is_made ? std::move(made) : credentials{};
}

cert_result credentials_read(std::string_view file, const std::string &password,
                             EVP_PKEY *present_key, credentials *read)
{
    if (file.empty())
        return cert_result::no_certificate;
    // macOS and older programs encrypt with RC2 or DES, which only this provider has.
    constexpr int beside_default = 1;
    const openssl_owner<OSSL_PROVIDER> old_ciphers{
        OSSL_PROVIDER_try_load(nullptr, "legacy", beside_default)};
    openssl_owner<PKCS12> archive{d2i_PKCS12_bio(reader_of(file).get(), nullptr)};
    cert_result result =
        archive ? read_pkcs12(archive.get(), password, *read) : read_pem(file, password, *read);
    if (result != cert_result::ok)
        return result;
    if (read->chain.empty())
        return cert_result::no_certificate;
    if (!read->key && present_key && EVP_PKEY_up_ref(present_key))
        read->key.reset(present_key);

    auto own = std::ranges::find_if(read->chain, [read](const openssl_owner<X509> &certificate) {
        return read->key && X509_check_private_key(certificate.get(), read->key.get()) == 1;
    });
    if (own == read->chain.end())
        return cert_result::key_mismatch;
    std::rotate(read->chain.begin(), own, own + 1);
    return cert_result::ok;
}

std::string credentials_chain_pem(const credentials &pair)
{
    std::string text;
    for (const auto &each : pair.chain)
        text += written_by([&](BIO *out) { return PEM_write_bio_X509(out, each.get()); });
    return text;
}

std::string credentials_key_pem(const credentials &pair, const std::string &password)
{
    return written_by([&](BIO *out) {
        return PEM_write_bio_PKCS8PrivateKey(out, pair.key.get(), EVP_aes_128_cbc(),
                                             password.data(), static_cast<int>(password.size()),
                                             nullptr, nullptr);
    });
}

cert_summary credentials_summary(const credentials &pair)
{
    constexpr int verify_signature = 1;
    X509 *own = pair.chain.front().get();
    return {.subject = name_text(X509_get_subject_name(own)),
            .issuer = name_text(X509_get_issuer_name(own)),
            .valid_until = date_text(X509_get0_notAfter(own)),
            .fingerprint = fingerprint_text(own),
            .is_self_signed = X509_self_signed(own, verify_signature) == 1};
}

bool credentials_have_name(const credentials &pair, const std::string &host)
{
    return X509_check_host(pair.chain.front().get(), host.data(), host.size(), 0, nullptr) == 1;
}

std::optional<std::string> credentials_signing_request(const credentials &pair,
                                                       const cert_subject &subject,
                                                       const std::vector<std::string> &hosts)
{
    openssl_owner<X509_REQ> request{X509_REQ_new()};
    openssl_owner<X509_NAME> name = make_name(subject);
    STACK_OF(X509_EXTENSION) *extensions = nullptr;
    bool is_made =
        request && name && X509_REQ_set_subject_name(request.get(), name.get()) &&
        X509_REQ_set_pubkey(request.get(), pair.key.get()) &&
        X509V3_add1_i2d(&extensions, NID_subject_alt_name, make_alternative_names(hosts).get(),
                        not_critical, X509V3_ADD_DEFAULT) == 1 &&
        X509_REQ_add_extensions(request.get(), extensions) &&
        X509_REQ_sign(request.get(), pair.key.get(), EVP_sha256());
    sk_X509_EXTENSION_pop_free(extensions, X509_EXTENSION_free);
    if (!is_made)
        return std::nullopt;
    return written_by([&](BIO *out) { return PEM_write_bio_X509_REQ(out, request.get()); });
}

openssl_owner<SSL_CTX> credentials_server_context(const credentials &pair)
{
    openssl_owner<SSL_CTX> owner{SSL_CTX_new(TLS_server_method())};
    SSL_CTX *context = owner.get();
    if (!context)
        return nullptr;
    SSL_CTX_set_security_level(context, security_level);
    SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION | SSL_OP_CIPHER_SERVER_PREFERENCE);
    // Sessions are resumed by tickets, which cost the printer no memory.
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    // TLS 1.3 sends them after the handshake, where CUPS 2.4 takes them for a failed read and
    // reconnects for ever. So only TLS 1.2 gets them.
    SSL_CTX_set_num_tickets(context, 0);
    bool is_usable = SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION) &&
                     SSL_CTX_set_cipher_list(context, tls_1_2_ciphers) &&
                     SSL_CTX_use_certificate(context, pair.chain.front().get()) == 1 &&
                     SSL_CTX_use_PrivateKey(context, pair.key.get()) == 1;
    for (std::size_t i = 1; i < pair.chain.size(); ++i)
        is_usable = is_usable && SSL_CTX_add1_chain_cert(context, pair.chain[i].get());
    return is_usable ? std::move(owner) : nullptr;
}
