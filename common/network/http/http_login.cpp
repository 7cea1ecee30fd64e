/*
 * Decides who may change things through the web server, and keeps the administrator's password as
 * a salted hash. http_admit_administrator() first has refusal() say whether a login could help at
 * all, then takes the password from the request and hashes it with the stored salt for comparison.
 * Console and OID both set the password through http_set_password(), which replaces the whole
 * record. http_login_init() has to run before all this, since it creates the mutex and opens the
 * record.
 */
#include "common/network/http/http_login.h"

#include <array>

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include "common/base/digest/base64.h"
#include "common/network/http/http_reply.h"
#include "common/network/http/log.h"
#include "common/settings/nvram/stored_record.h"
#include "common/settings/oid/oid_names.h"
#include "kits/kernel/outside.h"

namespace {

constexpr std::string_view administrator = "admin";
constexpr char challenge[] = R"(Basic realm="Printer administration", charset="UTF-8")";
constexpr std::uint32_t penalty_ticks = TX_TICKS_PER_SECOND;
// Used for new passwords only. Each record keeps its own count, so those already stored still
// match after a change here.
constexpr std::uint32_t hash_iterations = 100'000;

using password_hash = std::array<std::uint8_t, 32>;

// PBKDF2 with HMAC-SHA-256.
struct password_record {
    std::uint32_t iterations = 0;  // 0: there is no password
    std::array<std::uint8_t, 16> salt = {};
    password_hash hash = {};
};

struct {
    stored_record<password_record> stored;
    tx_mutex one_refusal;
} login;

std::optional<password_hash> hash_password(std::string_view password, const password_record &how)
{
    password_hash hash;
    bool is_made = false;
    // The function writes to locals by reference, so outside_call() must not return before it has
    // finished.
    outside_call([&] {
        is_made =
            PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()), how.salt.data(),
                              static_cast<int>(how.salt.size()), static_cast<int>(how.iterations),
                              EVP_sha256(), static_cast<int>(hash.size()), hash.data()) == 1;
    });
    return is_made ? std::optional{hash} : std::nullopt;
}

bool is_password(std::string_view password)
{
    // A copy, so that salt and hash belong together even if the password is changed during the
    // slow hashing.
    password_record record = *login.stored;
    auto hash = hash_password(password, record);
    // CRYPTO_memcmp takes equally long wherever the first difference lies, so the time tells
    // nothing about the hash.
    return hash && CRYPTO_memcmp(hash->data(), record.hash.data(), hash->size()) == 0;
}

// The field is "Basic " and the Base64 of "user:password".
bool is_right_login(std::string_view field)
{
    if (!str_equal_nocase(str_take_until(field, " "), "Basic"))
        return false;
    // Decoded in place, which fits because 4 characters give at most 3 bytes.
    std::string decoded{field};
    int length = base64_decode_string(decoded.data(), decoded.c_str());
    if (length < 0)
        return false;
    std::string_view credentials{decoded.data(), static_cast<std::size_t>(length)};
    // Cuts at the first colon only, so a password may hold colons: "admin:a:b" leaves "a:b".
    // Another user name is refused without any hashing.
    return str_take_until(credentials, ":") == administrator && is_password(credentials);
}

// Wrong passwords are refused one a second, and keep their connections until then. So more
// connections give no more guesses, and the right password needn't wait for any of them.
bool try_login(std::string_view field)
{
    if (is_right_login(field))
        return true;
    HTTP_LOG(LOG_NOTICE, "wrong login\n");
    mutex_guard waits_its_turn{login.one_refusal};
    tx_thread_sleep(penalty_ticks);
    return false;
}

// Why no login can help; empty if one can.
std::string refusal(http_request_t request)
{
    if (!http_has_password())
        return "There is no password yet. Set one on the printer's console: http password TEXT";
    if (!http_is_private(request))
        return "This needs an encrypted connection: " + http_secure_origin(request);
    return {};
}

int set_password(oid_t, std::uint32_t, const oid_value &value)
{
    return http_set_password(value.text, std::strlen(value.text));
}

// Only the console may remove the password.
int test_password(oid_t, std::uint32_t, const oid_value &value)
{
    std::size_t length = std::strlen(value.text);
    return length == 0 ? OID_EMPTY : length > http_longest_password ? OID_TOO_LONG : 0;
}

constexpr oid_callback_entry_t login_oids[] = {
    {OID_HTTP_ADMIN_PASSWORD, nullptr, set_password, test_password},
};

}  // namespace

int http_set_password(const char *text, std::size_t length)
{
    if (length > http_longest_password)
        return -1;
    password_record record;
    // With length 0 the record keeps its 0 iterations, which means that there is no password.
    // Otherwise it is complete before it is stored, so a failure up to there leaves the old
    // password in force.
    if (length > 0) {
        record.iterations = hash_iterations;
        if (RAND_bytes(record.salt.data(), static_cast<int>(record.salt.size())) != 1)
            return -1;
        auto hash = hash_password({text, length}, record);
        if (!hash)
            return -1;
        record.hash = *hash;
    }
    int result = login.stored.change([&](password_record &stored) { stored = record; });
    plat_var_notify(PLAT_EVENT_WEB_PASSWORD);
    return result;
}

// Only the hash is kept, so there is no password to give: the caller gets an empty text and
// success.
int http_get_password(char *buffer, std::size_t size)
{
    if (size > 0)
        buffer[0] = '\0';
    return 0;
}

bool http_has_password()
{
    return login.stored->iterations != 0;
}

bool http_is_private(http_request_t request)
{
    // The starting values are the strict ones: if the calls below leave them alone, the request
    // doesn't count as private. USB does, even without TLS.
    bool is_network = true, is_secure = false;
    http_resource_is_network(request, &is_network);
    http_resource_is_secure(request, &is_secure);
    return is_secure || !is_network;
}

// When this returns false, the answer has been sent, and the caller must not send another.
bool http_admit_administrator(http_request_t request)
{
    // Comes before the challenge, which would have a browser ask for the password and send it
    // readable over a plain connection.
    if (std::string reason = refusal(request); !reason.empty()) {
        http_reply_status(request, http_forbidden, reason);
        return false;
    }
    // Needs a variable of its own, since `field` is a view into it.
    request_head head = http_request_head(request);
    std::string_view field = head.field("Authorization");
    // A request without a login is challenged at once. The delay is only for wrong ones, as
    // browsers usually try without first.
    if (!field.empty() && try_login(field))
        return true;
    http_reply_status(request, http_unauthorized, "Log in as \"admin\".",
                      {{"WWW-Authenticate", challenge}});
    return false;
}

void http_login_init()
{
    tx_mutex_create(login.one_refusal, "http_login_mutex", true);
    login.stored.open("HTTP", 1);
    // Comes last, because set_password() writes to the record opened above.
    oid_register(login_oids);
}
