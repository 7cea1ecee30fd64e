// dhcp_oids.cpp: the addresses of the printer's own network as OIDs.
#include "common/network/dhcp_server/dhcp_settings.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "kits/tcpip/address.h"

namespace {

std::uint32_t last_address(const dhcpd_info_t &info)
{
    return dhcpd_address_beside(info.startAddress, static_cast<unsigned>(info.last_host()));
}

template <auto address>
int get_address(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::string_view{inet_addr_to_text(std::invoke(address, dhcpd_var_get()))});
}

template <auto number>
int get_number(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::uint32_t{dhcpd_var_get().*number});
}

int get_dns_server(oid_t, std::uint32_t index, oid_reply &reply)
{
    return reply.put(std::string_view{inet_addr_to_text(dhcpd_var_get().dnsServer[index])});
}

constexpr oid_callback_entry_t entries[] = {
    {OID_WIFI_UAP_DHCP_ADDR, get_address<&dhcpd_info_t::serverAddress>},
    {OID_WIFI_UAP_DHCP_SUBNET_MASK, get_address<&dhcpd_info_t::subnetMask>},
    {OID_WIFI_UAP_DHCP_START_ADDR, get_address<&dhcpd_info_t::startAddress>},
    {OID_WIFI_UAP_DHCP_END_ADDR, get_address<last_address>},
    {OID_WIFI_UAP_DHCP_LEASE_TIME, get_number<&dhcpd_info_t::leaseTimeSecs>},
    {OID_WIFI_UAP_DHCP_ENABLED, get_number<&dhcpd_info_t::enable>},
    {.oid = OID_WIFI_UAP_DHCP_DNS_ADDRESS,
     .get = get_dns_server,
     .values = std::extent_v<decltype(dhcpd_info_t::dnsServer)>},
};

}  // namespace

void dhcpd_oids_init()
{
    oid_register(entries);
}
