#include "common/network/email/smtp_settings.h"

#include <cstddef>
#include <cstring>

#include "common/network/email/email.h"
#include "common/network/interface/net_iface_vars.h"
#include "common/settings/nvram/stored_record.h"
#include "common/settings/oid/oid_names.h"

namespace {

constexpr std::uint32_t record_version = 3;
constexpr std::size_t longest_text = sizeof net_smtp_vars::server - 1;

stored_record<net_smtp_vars> settings;

// A function that returns this member of the record it is given.
#define MEMBER(name) [](auto &record) -> auto & { return record.name; }

int test_text(oid_t, std::uint32_t, const oid_value &value)
{
    return std::strlen(value.text) <= longest_text ? 0 : OID_TOO_LONG;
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

template <auto member>
int get_text(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::string_view{member(*settings)});
}

template <auto member>
int set_text(oid_t, std::uint32_t, const oid_value &value)
{
    return settings.change(
        [&](net_smtp_vars &record) { std::strncpy(member(record), value.text, longest_text); });
}

// Web forms send an empty password when the user hasn't typed another.
int set_password(oid_t oid, std::uint32_t index, const oid_value &value)
{
    return *value.text ? set_text<MEMBER(password)>(oid, index, value) : 0;
}

template <auto member>
constexpr oid_callback_entry_t text_entry(oid_t oid, decltype(test_text) *test)
{
    return {oid, get_text<member>, set_text<member>, test};
}

template <auto member>
constexpr oid_callback_entry_t flag_entry(oid_t oid)
{
    return {oid,
            [](oid_t, std::uint32_t, oid_reply &reply) {
                return reply.put(std::uint32_t{member(*settings) != 0});
            },
            [](oid_t, std::uint32_t, const oid_value &value) {
                return settings.change(
                    [&](net_smtp_vars &record) { member(record) = value.number != 0; });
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

constexpr oid_callback_entry_t oids[] = {
    text_entry<MEMBER(server)>(OID_NETWORK_SMTP_SERVER, test_server),
    port_entry,
    text_entry<MEMBER(username)>(OID_NETWORK_SMTP_USER_NAME, test_address),
    {OID_NETWORK_SMTP_USER_PASSWORD, nullptr, set_password, test_text},
    text_entry<MEMBER(alert_address[0])>(OID_NETWORK_SMTP_CLIENT_ADDRESS1, test_address),
    text_entry<MEMBER(alert_address[1])>(OID_NETWORK_SMTP_CLIENT_ADDRESS2, test_address),
    text_entry<MEMBER(alert_address[2])>(OID_NETWORK_SMTP_CLIENT_ADDRESS3, test_address),
    text_entry<MEMBER(alert_address[3])>(OID_NETWORK_SMTP_CLIENT_ADDRESS4, test_address),
    flag_entry<MEMBER(alert_address_enabled[0])>(OID_NETWORK_CLIENT_ADDRESS1_ENABLE),
    flag_entry<MEMBER(alert_address_enabled[1])>(OID_NETWORK_CLIENT_ADDRESS2_ENABLE),
    flag_entry<MEMBER(alert_address_enabled[2])>(OID_NETWORK_CLIENT_ADDRESS3_ENABLE),
    flag_entry<MEMBER(alert_address_enabled[3])>(OID_NETWORK_CLIENT_ADDRESS4_ENABLE),
    flag_entry<MEMBER(alert_paper_empty)>(OID_NETWORK_SMTP_EMAIL_PAPER_EMPTY),
    flag_entry<MEMBER(alert_toner_low)>(OID_NETWORK_SMTP_EMAIL_TONER_LOW_WARNING),
    flag_entry<MEMBER(alert_toner_end)>(OID_NETWORK_SMTP_EMAIL_CARTRIDGEEND),
    flag_entry<MEMBER(alert_paper_jam)>(OID_NETWORK_SMTP_EMAIL_PAPERJAM),
};

bool are_texts_terminated(const net_smtp_vars &record)
{
    for (const char *text :
         {record.server, record.username, record.password, record.alert_address[0],
          record.alert_address[1], record.alert_address[2], record.alert_address[3]}) {
        if (text[longest_text] != '\0')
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
    settings.open("SMTP", record_version, are_texts_terminated);
    oid_register(oids);
}
