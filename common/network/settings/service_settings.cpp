#include "common/network/settings/service_settings.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <vector>

#include "common/base/text/str.h"
#include "common/settings/nvram/stored_record.h"
#include "common/settings/oid/oid_names.h"

namespace {

struct service_record {
    std::uint8_t is_enabled[8] = {1, 1, 1, 1, 1, 1};  // by net_service, and two to spare
    char bonjour_name[net_longest_bonjour_name + 1] = {};
    char snmp_community[32] = "public";
};

struct {
    stored_record<service_record> stored;
    std::vector<void (*)()> watchers;
} settings;

void call_watchers()
{
    for (auto changed : settings.watchers)
        changed();
}

// Calls the watchers if `edit` has changed anything. Returns what stored_record::change() does.
template <typename Change>
int change(Change edit)
{
    service_record before = *settings.stored;
    int result = settings.stored.change(edit);
    if (std::memcmp(&before, &*settings.stored, sizeof before) != 0)
        call_watchers();
    return result;
}

std::string default_bonjour_name()
{
    const char *model;
    const std::uint8_t *mac;
    plat_get_model_name(&model);
    plat_get_mac_address(&mac);
    char name[net_longest_bonjour_name + 1];
    std::snprintf(name, sizeof name, "%s (%02X%02X%02X)", model, mac[3], mac[4], mac[5]);
    return name;
}

bool is_valid_name(std::string_view name)
{
    return name.size() <= net_longest_bonjour_name &&
           std::ranges::none_of(name, [](unsigned char ch) { return std::iscntrl(ch); });
}

// --- OIDs

template <net_service service>
constexpr oid_callback_entry_t switch_entry(oid_t oid)
{
    return {oid,
            [](oid_t, std::uint32_t, oid_reply &reply) {
                return reply.put(std::uint32_t{net_service_is_enabled(service)});
            },
            [](oid_t, std::uint32_t, const oid_value &value) {
                return net_service_set_enabled(service, value.number != 0);
            },
            [](oid_t, std::uint32_t, const oid_value &value) {
                return value.number <= 1 ? 0 : OID_ERROR;
            }};
}

int get_name(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(net_bonjour_name());
}

int set_name(oid_t, std::uint32_t, const oid_value &value)
{
    return net_set_bonjour_name(value.text);
}

int test_name(oid_t, std::uint32_t, const oid_value &value)
{
    return is_valid_name(value.text) ? 0 : OID_ERROR;
}

int set_community(oid_t, std::uint32_t, const oid_value &value)
{
    return change([&](service_record &record) {
        std::ranges::fill(record.snmp_community, '\0');
        str_copy(record.snmp_community, sizeof record.snmp_community, value.text);
    });
}

int test_community(oid_t, std::uint32_t, const oid_value &value)
{
    std::size_t length = std::strlen(value.text);
    return length > 0 && length < sizeof service_record::snmp_community ? 0 : OID_ERROR;
}

// The printer has one location, which the print settings keep.

int get_location(oid_t, std::uint32_t, oid_reply &reply)
{
    char text[256];
    int result = oid_get_string(OID_PRINT_CONSUMER_POSITION, 0, text, sizeof text);
    return result == 0 ? reply.put(std::string_view{text}) : result;
}

int set_location(oid_t, std::uint32_t, const oid_value &value)
{
    int result = oid_set_string(OID_PRINT_CONSUMER_POSITION, 0, value.text);
    call_watchers();
    return result;
}

int test_location(oid_t, std::uint32_t, const oid_value &value)
{
    return oid_test_string(OID_PRINT_CONSUMER_POSITION, 0, value.text);
}

constexpr oid_callback_entry_t service_oids[] = {
    switch_entry<net_service::lpd>(OID_NETWORK_LPD_ENABLED),
    switch_entry<net_service::bonjour>(OID_NETWORK_BONJOUR_ENABLED),
    switch_entry<net_service::snmp>(OID_NETWORK_SNMP_ENABLED),
    switch_entry<net_service::llmnr>(OID_NETWORK_LLMNR_ENABLED),
    switch_entry<net_service::nbns>(OID_NETWORK_NETBIOS_ENABLED),
    switch_entry<net_service::slp>(OID_NETWORK_SLP_ENABLED),
    // Nobody can read it, since it serves as a password.
    {.oid = OID_NETWORK_SNMP_COMMUNITY, .set = set_community, .test = test_community},
    {OID_NETWORK_BONJOUR_SERVICE_NAME, get_name, set_name, test_name},
    {OID_VENDOR_DEVICE_LOCATION, get_location, set_location, test_location},
};

}  // namespace

bool net_service_is_enabled(net_service service)
{
    return settings.stored->is_enabled[static_cast<int>(service)] != 0;
}

int net_service_set_enabled(net_service service, bool enabled)
{
    return change(
        [=](service_record &record) { record.is_enabled[static_cast<int>(service)] = enabled; });
}

std::string net_bonjour_name()
{
    const char *name = settings.stored->bonjour_name;
    return *name ? name : default_bonjour_name();
}

int net_set_bonjour_name(std::string_view name)
{
    if (!is_valid_name(name))
        return -1;
    return change([=](service_record &record) {
        std::ranges::fill(record.bonjour_name, '\0');
        name.copy(record.bonjour_name, net_longest_bonjour_name);
    });
}

bool net_snmp_community_matches(std::string_view community)
{
    return community == settings.stored->snmp_community;
}

void net_service_restore_defaults()
{
    change([](service_record &record) { record = {}; });
}

void net_service_settings_watch(void (*changed)())
{
    settings.watchers.push_back(changed);
}

void net_service_settings_init()
{
    settings.stored.open("NSVC", 1, [](const service_record &record) {
        return record.bonjour_name[net_longest_bonjour_name] == '\0' &&
               record.snmp_community[sizeof record.snmp_community - 1] == '\0';
    });
    oid_register(service_oids);
}
