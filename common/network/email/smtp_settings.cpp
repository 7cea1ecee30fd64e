#include "common/network/email/smtp_settings.h"

#include <cstddef>
#include <cstring>

#include "common/network/email/email.h"
#include "common/network/interface/net_iface_vars.h"
#include "common/settings/nvram/stored_record.h"
#include "common/settings/oid/oid_names.h"

namespace {

constexpr std::size_t text_size = sizeof net_smtp_vars::server;

stored_record<net_smtp_vars> settings;

// The member at that offset of the record: a text, or the one byte of a flag.
char *text_at(const net_smtp_vars &record, std::size_t offset)
{
    return reinterpret_cast<char *>(const_cast<net_smtp_vars *>(&record)) + offset;
}

int test_text(oid_t, std::uint32_t, const oid_value &value)
{
    return std::strlen(value.text) < text_size ? 0 : OID_TOO_LONG;
}

int test_server(oid_t oid, std::uint32_t index, const oid_value &value)
{
    return net_iface_domain_is_invalid(value.text) ? OID_ERROR : test_text(oid, index, value);
}

int test_address(oid_t oid, std::uint32_t index, const oid_value &value)
{
    bool is_good = *value.text == '\0' || email_is_address(value.text);
    return is_good ? test_text(oid, index, value) : OID_ERROR;
}

template <std::size_t offset>
int get_text(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::string_view{text_at(*settings, offset)});
}

template <std::size_t offset>
int set_text(oid_t, std::uint32_t, const oid_value &value)
{
    return settings.change([&](net_smtp_vars &record) {
        std::strncpy(text_at(record, offset), value.text, text_size);
    });
}

// Web forms send an empty password when the user hasn't typed another.
int set_password(oid_t oid, std::uint32_t index, const oid_value &value)
{
    constexpr std::size_t offset = offsetof(net_smtp_vars, password);
    return *value.text ? set_text<offset>(oid, index, value) : 0;
}

template <std::size_t offset>
constexpr oid_callback_entry_t text_entry(oid_t oid, decltype(test_text) *test)
{
    return {oid, get_text<offset>, set_text<offset>, test};
}

template <std::size_t offset>
constexpr oid_callback_entry_t flag_entry(oid_t oid)
{
    return {oid,
            [](oid_t, std::uint32_t, oid_reply &reply) {
                return reply.put(std::uint32_t{*text_at(*settings, offset) != 0});
            },
            [](oid_t, std::uint32_t, const oid_value &value) {
                return settings.change(
                    [&](net_smtp_vars &record) { *text_at(record, offset) = value.number != 0; });
            },
            [](oid_t, std::uint32_t, const oid_value &value) {
                return value.number <= 1 ? 0 : OID_ERROR;
            }};
}

constexpr oid_callback_entry_t port_entry = {
    OID_NETWORK_SMTP_PORT,
    [](oid_t, std::uint32_t, oid_reply &reply) { return reply.put(std::uint32_t{settings->port}); },
    [](oid_t, std::uint32_t, const oid_value &value) {
        return settings.change(
            [&](net_smtp_vars &record) { record.port = static_cast<std::uint16_t>(value.number); });
    },
    [](oid_t, std::uint32_t, const oid_value &value) {
        return value.number >= 1 && value.number <= 0xFFFF ? 0 : OID_ERROR;
    },
};

#define AT(member) offsetof(net_smtp_vars, member)
constexpr oid_callback_entry_t oids[] = {
    text_entry<AT(server)>(OID_NETWORK_SMTP_SERVER, test_server),
    port_entry,
    text_entry<AT(username)>(OID_NETWORK_SMTP_USER_NAME, test_address),
    {OID_NETWORK_SMTP_USER_PASSWORD, nullptr, set_password, test_text},
    text_entry<AT(alert_address[0])>(OID_NETWORK_SMTP_CLIENT_ADDRESS1, test_address),
    text_entry<AT(alert_address[1])>(OID_NETWORK_SMTP_CLIENT_ADDRESS2, test_address),
    text_entry<AT(alert_address[2])>(OID_NETWORK_SMTP_CLIENT_ADDRESS3, test_address),
    text_entry<AT(alert_address[3])>(OID_NETWORK_SMTP_CLIENT_ADDRESS4, test_address),
    flag_entry<AT(alert_address_enabled[0])>(OID_NETWORK_CLIENT_ADDRESS1_ENABLE),
    flag_entry<AT(alert_address_enabled[1])>(OID_NETWORK_CLIENT_ADDRESS2_ENABLE),
    flag_entry<AT(alert_address_enabled[2])>(OID_NETWORK_CLIENT_ADDRESS3_ENABLE),
    flag_entry<AT(alert_address_enabled[3])>(OID_NETWORK_CLIENT_ADDRESS4_ENABLE),
    flag_entry<AT(alert_paper_empty)>(OID_NETWORK_SMTP_EMAIL_PAPER_EMPTY),
    flag_entry<AT(alert_toner_low)>(OID_NETWORK_SMTP_EMAIL_TONER_LOW_WARNING),
    flag_entry<AT(alert_toner_end)>(OID_NETWORK_SMTP_EMAIL_CARTRIDGEEND),
    flag_entry<AT(alert_paper_jam)>(OID_NETWORK_SMTP_EMAIL_PAPERJAM),
};
#undef AT

bool has_ended_texts(const net_smtp_vars &record)
{
    for (const char *text :
         {record.server, record.username, record.password, record.alert_address[0],
          record.alert_address[1], record.alert_address[2], record.alert_address[3]}) {
        if (text[text_size - 1] != '\0')
            return false;
    }
    return true;
}

}  // namespace

net_smtp_vars net_smtp_get_vars()
{
    return *settings;
}

void net_smtp_vars_init()
{
    settings.open("SMTP", 3, has_ended_texts);
    oid_register(oids);
}
