// certificate_manager.cpp: the pair is one block in flash, so a power failure leaves the old or the
// new one. The key in it is encrypted with a random password that lies in the EEPROM, so a copy of
// the flash doesn't give it away.
#include "common/network/http/tls/certificate_manager.h"

#include <algorithm>
#include <array>

#include <openssl/err.h>
#include <openssl/rand.h>

#include "common/network/http/log.h"
#include "common/network/http/syntax.h"
#include "common/network/http/tls/credentials.h"
#include "common/settings/nvram/stored_record.h"
#include "common/settings/oid/oid_names.h"
#include "kits/kernel/outside.h"

namespace {

struct certificate_record {
    char pem[10 * 1024] = {};  // the chain and the key, padded with NULs
};

using key_password = std::array<unsigned char, 16>;

struct usable_pair {
    credentials pair;
    openssl_owner<SSL_CTX> context;
};

struct {
    tx_mutex lock;
    stored_record<certificate_record> stored;
    key_password password;
    // Never destroyed: at the program's exit an outside call may still be using it.
    usable_pair &current = *new usable_pair;
    std::string current_pem;  // what `current` was read from
} manager;

// Runs the library's work in an outside call, and clears that host thread's error queue.
template <typename Work>
auto compute(Work work)
{
    decltype(work()) result{};
    outside_call([&] {
        result = work();
        ERR_clear_error();
    });
    return result;
}

std::string password_text()
{
    char text[2 * sizeof(key_password) + 1];
    OPENSSL_buf2hexstr_ex(text, sizeof text, nullptr, manager.password.data(),
                          manager.password.size(), '\0');
    return text;
}

// The password is made once. A reset of the settings keeps it, and removes only the key.
int load_password(nvram_init_type_t init_type, std::uint32_t, void *location, std::uint32_t,
                  std::uintptr_t)
{
    auto *stored = static_cast<key_password *>(location);
    const bool none_is_stored =
        init_type == NVRAM_NEW || init_type == NVRAM_BAD || init_type == NVRAM_VERSION_CHANGED;
    if (none_is_stored)
        RAND_bytes(stored->data(), static_cast<int>(stored->size()));
    manager.password = *stored;
    return NVRAM_WRITE_IF_CHANGED;
}

std::string stored_pem()
{
    const char *pem = manager.stored->pem;
    return {pem, strnlen(pem, sizeof manager.stored->pem)};
}

// The names by which clients reach the printer. They reach USB and port forwards as "localhost".
std::vector<std::string> own_hosts()
{
    std::vector<std::string> hosts;
    if (std::string name = oid_text(OID_NETWORK_HOST_NAME); !name.empty())
        hosts = {name + ".local", name};
    if (std::string address = oid_text(OID_NETWORK_IPV4_ADDRESS);
        !address.empty() && address != "0.0.0.0")
        hosts.push_back(address);
    hosts.insert(hosts.end(), {"localhost", "127.0.0.1"});
    return hosts;
}

// Makes the pair the current one, and stores it.
cert_result install(credentials pair)
{
    auto context = compute([&] { return credentials_server_context(pair); });
    if (!context)
        return cert_result::too_weak;
    std::string key = compute([&] { return credentials_key_pem(pair, password_text()); });
    std::string pem = credentials_chain_pem(pair) + key;
    if (pem.size() > sizeof manager.stored->pem)
        return cert_result::too_large;
    if (key.empty())
        return cert_result::not_stored;

    int status = manager.stored.change([&](certificate_record &record) {
        record = {};
        pem.copy(record.pem, sizeof record.pem);
    });
    manager.current = {std::move(pair), std::move(context)};
    manager.current_pem = pem;
    return status == 0 ? cert_result::ok : cert_result::not_stored;
}

cert_result install_self_signed()
{
    HTTP_LOG(LOG_INFO, "making a self-signed certificate\n");
    std::vector<std::string> hosts = own_hosts();
    cert_subject subject{.common_name = hosts.front(),
                         .organization = oid_text(OID_PLATFORM_USB_MFG_STRING)};
    credentials pair = compute([&] { return credentials_make(subject, hosts); });
    return pair.key ? install(std::move(pair)) : cert_result::not_stored;
}

// The printer's own certificates never expire, unlike most self-signed ones.
bool is_made_by_printer(const cert_summary &certificate)
{
    return certificate.is_self_signed && certificate.valid_until.empty();
}

// Brings `current` in line with the store, which a reset of the settings may have emptied.
void load()
{
    std::string pem = stored_pem();
    if (pem == manager.current_pem)
        return;
    manager.current_pem = pem;
    manager.current = compute([&] {
        usable_pair loaded;
        if (credentials_read(pem, password_text(), nullptr, &loaded.pair) == cert_result::ok)
            loaded.context = credentials_server_context(loaded.pair);
        return loaded;
    });
    if (!pem.empty() && !manager.current.context)
        HTTP_LOG(LOG_ERR, "the stored certificate is unusable\n");
}

bool have_pair()
{
    load();
    if (!manager.current.context)
        install_self_signed();
    return manager.current.context != nullptr;
}

}  // namespace

ssl_st *cert_mgr_new_session()
{
    mutex_guard guard{manager.lock};
    return have_pair() ? SSL_new(manager.current.context.get()) : nullptr;
}

cert_summary cert_mgr_summary()
{
    mutex_guard guard{manager.lock};
    if (!have_pair())
        return {};
    return compute([] { return credentials_summary(manager.current.pair); });
}

bool cert_mgr_was_issued_for(const std::string &host)
{
    mutex_guard guard{manager.lock};
    load();
    return manager.current.context && compute([&] {
               const credentials &pair = manager.current.pair;
               return !is_made_by_printer(credentials_summary(pair)) &&
                      credentials_have_name(pair, host);
           });
}

std::string cert_mgr_export()
{
    mutex_guard guard{manager.lock};
    return have_pair() ? credentials_chain_pem(manager.current.pair) : "";
}

std::optional<std::string> cert_mgr_signing_request(const cert_subject &subject)
{
    mutex_guard guard{manager.lock};
    if (!have_pair())
        return std::nullopt;
    // Clients compare the alternative names only, and no authority signs "localhost".
    std::vector<std::string> hosts = {subject.common_name};
    if (!http_parse_host(subject.common_name))
        hosts = {own_hosts().front()};
    return compute(
        [&] { return credentials_signing_request(manager.current.pair, subject, hosts); });
}

cert_result cert_mgr_import(std::string_view file, const std::string &password)
{
    mutex_guard guard{manager.lock};
    load();
    credentials pair;
    cert_result result = compute(
        [&] { return credentials_read(file, password, manager.current.pair.key.get(), &pair); });
    return result == cert_result::ok ? install(std::move(pair)) : result;
}

cert_result cert_mgr_renew()
{
    mutex_guard guard{manager.lock};
    return install_self_signed();
}

void cert_mgr_init()
{
    tx_mutex_create(manager.lock, "http_certificate_mutex", true);
    nvram_handle_t *password_block;
    nvram_register_eeprom_var(&password_block, "CRTP", 1, sizeof(key_password), load_password, 0);
    manager.stored.open("CERT", 1);
}
