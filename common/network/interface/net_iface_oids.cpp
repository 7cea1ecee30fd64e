// net_iface_oids.cpp: the interfaces' status and settings as OIDs.
//
// Writing stores a setting, and reading gives the value in use. Only a static interface gives its
// stored addresses, so that forms show what the user has set, even if another station has the
// address. Addresses are texts; one that the interface doesn't have reads as "0.0.0.0", or for IPv6
// as an empty text.
#include <bit>
#include <cstring>

#include "common/base/bytes/byte_order.h"
#include "common/network/interface/net_iface_ctxt.h"
#include "common/network/link/ethernet/net_eth.h"
#include "common/network/wifi/interface/wifi_link_stats.h"
#include "common/settings/oid/oid_names.h"

namespace {

// --- table entries. Each function below takes the index of an interface that exists

using getter = int (*)(unsigned index, oid_reply &reply);
using setter = int (*)(unsigned index, const oid_value &value);

template <auto function, typename Value>
int for_interface(oid_t, std::uint32_t oid_index, Value &value)
{
    unsigned index = oid_index == 0 ? net_iface_main_index() : oid_index;
    if (net_iface_get_by_index(index))
        return function(index, value);
    // The stack's loopback has an index too, and lies before the printer's interfaces.
    return tcpip_interface_by_index(index) ? OID_SKIP : OID_NO_MORE;
}

template <getter get>
constexpr oid_callback_entry_t read_only(oid_t oid)
{
    return {.oid = oid, .get = for_interface<get, oid_reply>, .values = any_number_of_values};
}

template <getter get, setter set, setter test>
constexpr oid_callback_entry_t writable(oid_t oid)
{
    return {.oid = oid,
            .get = for_interface<get, oid_reply>,
            .set = for_interface<set, const oid_value>,
            .test = for_interface<test, const oid_value>,
            .values = any_number_of_values};
}

int accept_if(bool is_valid)
{
    return is_valid ? 0 : OID_ERROR;
}

// --- numbers and switches

template <typename Number, int (*get)(unsigned, Number *)>
int get_number(unsigned index, oid_reply &reply)
{
    Number number;
    get(index, &number);
    return reply.put(std::uint32_t{number});
}

template <typename Number, int (*set)(unsigned, Number)>
int set_number(unsigned index, const oid_value &value)
{
    return set(index, static_cast<Number>(value.number));
}

int test_switch(unsigned, const oid_value &value)
{
    return accept_if(value.number <= 1);
}

template <int (*get)(unsigned, bool *), int (*set)(unsigned, bool)>
constexpr oid_callback_entry_t on_off(oid_t oid)
{
    return writable<get_number<bool, get>, set_number<bool, set>, test_switch>(oid);
}

int test_ipv4_options(unsigned, const oid_value &value)
{
    return accept_if(value.number != 0 && (value.number & ~net_iface_all_ipv4_options) == 0);
}

int get_dhcpv6_enabled(unsigned index, bool *enabled)
{
    std::uint16_t options;
    int result = net_iface_get_var_ipv6_config_options(index, &options);
    *enabled = options & NET_IFACE_IPV6_OPTION_DHCPV6;
    return result;
}

int set_dhcpv6_enabled(unsigned index, bool enabled)
{
    std::uint16_t options;
    net_iface_get_var_ipv6_config_options(index, &options);
    return net_iface_set_var_ipv6_config_options(index,
                                                 enabled ? options | NET_IFACE_IPV6_OPTION_DHCPV6
                                                         : options & ~NET_IFACE_IPV6_OPTION_DHCPV6);
}

// --- the link

int get_ethernet_opened(unsigned, oid_reply &reply)
{
    return reply.put(std::uint32_t{net_link_get_ethernet_state()});
}

int get_mac_address(unsigned index, oid_reply &reply)
{
    net_mac_address mac;
    unsigned link_index;
    net_iface_get_link_index(index, &link_index);
    if (net_iface_get_link_phys_addr(link_index, mac.data(), mac.size()) != 0)
        net_iface_get_phys_addr(mac.data(), mac.size());
    char text[sizeof "00:00:00:00:00:00"];
    dbg_snprintf(text, sizeof text, "%02X:%02X:%02X:%02X:%02X:%02X", mac[0], mac[1], mac[2], mac[3],
                 mac[4], mac[5]);
    return reply.put(std::string_view{text});
}

// --- frames, by cable and by Wi-Fi. A Wi-Fi module passes on only good ones

template <std::uint32_t eth_mac_rx_stats::*counter>
int get_bad_frames(unsigned, oid_reply &reply)
{
    eth_mac_rx_stats wired;
    net_eth_get_stats(&wired, nullptr);
    return reply.put(wired.*counter);
}

int get_received(unsigned, oid_reply &reply)
{
    eth_mac_rx_stats wired;
    net_eth_get_stats(&wired, nullptr);
    return reply.put(wired.good_frames + wired.error_frames + net_wlan_get_stats().received_frames);
}

int get_transmitted(unsigned, oid_reply &reply)
{
    eth_mac_tx_stats wired;
    net_eth_get_stats(nullptr, &wired);
    return reply.put(wired.good_frames + wired.error_frames + net_wlan_get_stats().sent_frames);
}

// --- the host name

int get_hostname(unsigned index, oid_reply &reply)
{
    char name[NET_IFACE_HOSTNAME_SIZE];
    net_iface_get_hostname(index, name, sizeof name);
    return reply.put(std::string_view{name});
}

int test_hostname(unsigned, const oid_value &value)
{
    if (std::strlen(value.text) >= NET_IFACE_HOSTNAME_SIZE)
        return OID_TOO_LONG;
    return accept_if(!net_iface_hostname_is_invalid(value.text));
}

// An empty name brings the default back.
int set_hostname(unsigned index, const oid_value &value)
{
    int result = net_iface_set_var_hostname(index, value.text);
    return result == NET_IFACE_OK
               ? net_iface_set_var_hostname_origin(index, NET_IFACE_ORIGIN_MANUAL)
               : result;
}

// --- IPv4

std::optional<std::uint32_t> parse_ipv4(const char *text)
{
    std::uint32_t address = inet_addr_or_zero(text);
    bool is_none = std::string_view{text} == "0.0.0.0" || text[0] == '\0';
    return address != 0 || is_none ? std::optional{address} : std::nullopt;
}

using address_getter = int(unsigned index, std::uint32_t *address);

template <address_getter *get>
int get_ipv4(unsigned index, oid_reply &reply)
{
    std::uint32_t address;
    get(index, &address);
    return reply.put(inet_addr_to_text(address));
}

template <address_getter *stored, address_getter *in_use>
int get_ipv4_setting(unsigned index, oid_reply &reply)
{
    std::uint32_t options;
    net_iface_get_var_ipv4_config_options(index, &options);
    bool is_static = options & NET_IFACE_IPV4_OPTION_MANUAL;
    return is_static ? get_ipv4<stored>(index, reply) : get_ipv4<in_use>(index, reply);
}

template <int (*set)(unsigned, std::uint32_t)>
int set_ipv4(unsigned index, const oid_value &value)
{
    return set(index, inet_addr_or_zero(value.text));
}

// An address that a station can have, or none.
int test_host_or_none(unsigned, const oid_value &value)
{
    std::optional<std::uint32_t> address = parse_ipv4(value.text);
    return accept_if(address && (*address == 0 || tm_is_host_address(*address)));
}

int test_own_address(unsigned index, const oid_value &value)
{
    return inet_addr_or_zero(value.text) == 0 ? OID_ERROR : test_host_or_none(index, value);
}

// A mask is ones, then zeros, so its two's complement has a single one.
int test_mask(unsigned, const oid_value &value)
{
    std::uint32_t mask = be32_to_cpu(inet_addr_or_zero(value.text));
    return accept_if(mask != 0 && std::has_single_bit(~mask + 1));
}

// Without a link the check is skipped: the address is probed again before it is used.
int set_own_address(unsigned index, std::uint32_t address)
{
    std::uint32_t current;
    net_iface_get_ipv4_addr(index, &current);
    if (address != current && net_iface_arp_check_addr(index, address) == NET_IFACE_ARP_IN_USE) {
        NET_LOG(LOG_ERR, "  Ipaddress is in used\n");
        return net_iface_oid_address_in_use;
    }
    return net_iface_set_var_ipv4_addr(index, address);
}

template <unsigned which>
int get_dns(unsigned index, std::uint32_t *address)
{
    return net_iface_get_ipv4_dns_addr(index, which, address);
}

template <unsigned which>
int set_dns(unsigned index, std::uint32_t address)
{
    return net_iface_set_var_ipv4_dns_addr(index, which, address);
}

// --- IPv6

int put_ipv6(const net_ipv6_addr &address, oid_reply &reply)
{
    return reply.put(address.is_zero() ? "" : inet_addr_to_text(address.addr));
}

int get_link_local(unsigned index, oid_reply &reply)
{
    net_ipv6_addr address;
    net_iface_get_ipv6_link_local_addr(index, &address);
    return put_ipv6(address, reply);
}

template <net_iface_ipv6_method method>
int get_best_ipv6(unsigned index, oid_reply &reply)
{
    net_ipv6_addr address;
    net_iface_ipv6_handle handle;
    net_iface_ipv6_addr_info info;
    net_iface_get_ipv6_preferred_addr(index, &address, &handle);
    while (net_iface_get_ipv6_addr_info(index, &info, handle) == NET_IFACE_OK &&
           info.config_method != method)
        net_iface_get_ipv6_next_preferred_addr(index, &address, &handle, handle);
    return put_ipv6(address, reply);
}

int get_dhcpv6_server(unsigned index, oid_reply &reply)
{
    net_ipv6_addr address;
    net_iface_get_dhcpv6_server_addr(index, &address);
    return put_ipv6(address, reply);
}

constexpr oid_callback_entry_t oids[] = {
    read_only<get_number<std::uint32_t, net_iface_get_status>>(OID_NETWORK_STATUS),
    read_only<get_mac_address>(OID_NETWORK_MAC_ADDRESS),
    read_only<get_ethernet_opened>(OID_NETWORK_ETHERNET_OPENED),
    writable<get_hostname, set_hostname, test_hostname>(OID_NETWORK_HOST_NAME),
    on_off<net_iface_get_var_raw_io_enabled, net_iface_set_var_raw_io_enabled>(
        OID_NETWORK_RAW_ENABLED),

    on_off<net_iface_get_var_ipv4_enabled, net_iface_set_var_ipv4_enabled>(
        OID_NETWORK_IPV4_ENABLED),
    // The bits of net_iface_ipv4_option: 1 is a static address.
    writable<get_number<std::uint32_t, net_iface_get_var_ipv4_config_options>,
             set_number<std::uint32_t, net_iface_set_var_ipv4_config_options>, test_ipv4_options>(
        OID_NETWORK_IPV4_CONFIG_METHOD),
    writable<get_ipv4_setting<net_iface_get_var_ipv4_addr, net_iface_get_ipv4_addr>,
             set_ipv4<set_own_address>, test_own_address>(OID_NETWORK_IPV4_ADDRESS),
    writable<get_ipv4_setting<net_iface_get_var_ipv4_subnet_mask, net_iface_get_ipv4_subnet_mask>,
             set_ipv4<net_iface_set_var_ipv4_subnet_mask>, test_mask>(OID_NETWORK_IPV4_SUBNET_MASK),
    writable<get_ipv4_setting<net_iface_get_var_ipv4_gateway, net_iface_get_ipv4_gateway>,
             set_ipv4<net_iface_set_var_ipv4_gateway>, test_host_or_none>(
        OID_NETWORK_IPV4_DEFAULT_GATEWAY),
    writable<get_ipv4<get_dns<0>>, set_ipv4<set_dns<0>>, test_host_or_none>(
        OID_NETWORK_IPV4_PRIMARY_DNS),
    writable<get_ipv4<get_dns<1>>, set_ipv4<set_dns<1>>, test_host_or_none>(
        OID_NETWORK_IPV4_SECONDARY_DNS),
    read_only<get_ipv4<net_iface_get_ipv4_boot_server_addr>>(OID_NETWORK_IPV4_DHCP_SERVER_ADDR),

    on_off<net_iface_get_var_ipv6_enabled, net_iface_set_var_ipv6_enabled>(
        OID_NETWORK_IPV6_ENABLED),
    on_off<get_dhcpv6_enabled, set_dhcpv6_enabled>(OID_NETWORK_DHCPV6_ENABLED),
    read_only<get_link_local>(OID_NETWORK_IPV6_LINK_LOCAL_ADDRESS),
    read_only<get_best_ipv6<NET_IFACE_IPV6_CONFIGURED_STATELESS>>(
        OID_NETWORK_IPV6_STATELESS_ADDRESS),
    read_only<get_best_ipv6<NET_IFACE_IPV6_CONFIGURED_DHCPV6>>(OID_NETWORK_IPV6_DHCPV6_ADDRESS),
    read_only<get_dhcpv6_server>(OID_NETWORK_IPV6_DHCP_SERVER_ADDR),

    read_only<get_received>(OID_NETWORK_STAT_TOT_PACKETS),
    read_only<get_bad_frames<&eth_mac_rx_stats::error_frames>>(OID_NETWORK_STAT_BAD_PACKETS),
    read_only<get_bad_frames<&eth_mac_rx_stats::crc_errors>>(OID_NETWORK_STAT_FRAMING_ERRORS_RECV),
    read_only<get_transmitted>(OID_NETWORK_STAT_TOT_PACKETS_XMITTED),
};

}  // namespace

void net_iface_oids_init()
{
    oid_register(oids);
}
