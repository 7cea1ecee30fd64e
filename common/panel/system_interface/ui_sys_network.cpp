/*
 * Carries network settings between the panel's screens and the network modules, with addresses as
 * texts on the screens' side and as numbers on the other. Functions that take an `iface` map it
 * with index_of() and pass the result to the interface module. The simple getters and setters are
 * macros expanded by ui_sys_network.def; those written out below need a second argument or several
 * steps. No setting is kept here, so a getter asks the network modules again at each call.
 */
#include "common/panel/system_interface/ui_sys_network.h"

#include "common/network/dns/dns.h"
#include "common/network/link/net_link.h"
#include "common/network/log/net_log.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/system_interface/ui_sys_platform.h"
#include "common/services/discovery/mdns/mdns.h"
#include "common/services/discovery/slp/slp.h"
#include "kits/tcpip/address.h"

namespace {

// The panel's number isn't an index: 0 and 1 give the index of the main slot, 2 to 255 that of the
// access point's.
unsigned index_of(std::uint8_t iface)
{
    return net_iface_enum_to_index(iface <= 1 ? net_iface_main_slot : net_iface_access_point_slot);
}

void log(const char *words)
{
    NET_LOG(LOG_DEBUG, "Printer.Network: In %s\n", words);
}

// An all-zero address stands for none and gives an empty text, which a screen can test without
// parsing it.
std::string ipv6_text(const net_ipv6_addr &address)
{
    if (address.is_zero()) {
        NET_LOG(LOG_DEBUG, "Printer.Network: IPv6 is down\n");
        return {};
    }
    return inet_addr_to_text(address.addr);
}

}  // namespace

// clang-format off
#define GET_VALUE(name, type, source, words)   \
    type name(std::uint8_t iface)              \
    {                                          \
        log(words);                            \
        type value{};                          \
        source(index_of(iface), &value);       \
        return value;                          \
    }
#define SET_VALUE(name, type, target, words)   \
    void name(std::uint8_t iface, type value)  \
    {                                          \
        log(words);                            \
        target(index_of(iface), value);        \
    }
// `size` is both the length of the array, so it must be a compile-time constant, and the limit
// given to the source. A source that writes nothing leaves the text empty.
#define GET_TEXT(name, size, source, words)    \
    std::string name(std::uint8_t iface)       \
    {                                          \
        log(words);                            \
        char text[size] = "";                  \
        source(index_of(iface), text, size);   \
        return text;                           \
    }
#define SET_TEXT(name, target, words)               \
    void name(std::uint8_t iface, const char *text) \
    {                                               \
        log(words);                                 \
        target(index_of(iface), text);              \
    }
#define GET_IPV4(name, source, words)          \
    std::string name(std::uint8_t iface)       \
    {                                          \
        log(words);                            \
        std::uint32_t address = 0;             \
        source(index_of(iface), &address);     \
        return inet_addr_to_text(address);     \
    }
#define SET_IPV4(name, target, words)                        \
    void name(std::uint8_t iface, const char *address)       \
    {                                                        \
        log(words);                                          \
        target(index_of(iface), inet_addr_or_zero(address)); \
    }
// clang-format on
#include "common/panel/system_interface/ui_sys_network.def"

// --- DNS servers

std::string ui_sys_net_get_dns_server(std::uint8_t iface, unsigned which)
{
    std::uint32_t address = 0;
    net_iface_get_ipv4_dns_addr(index_of(iface), which, &address);
    return inet_addr_to_text(address);
}

std::string ui_sys_net_get_dhcp_dns_server(std::uint8_t iface, unsigned which)
{
    std::uint32_t address = 0;
    net_iface_get_dhcpv4_dns_addr(index_of(iface), which, &address);
    return inet_addr_to_text(address);
}

// Reads the stored setting that ui_sys_net_set_manual_dns_server() writes. The two getters above
// ask other sources, so they needn't show a server that was just set.
std::string ui_sys_net_get_manual_dns_server(std::uint8_t iface, unsigned which)
{
    std::uint32_t address = 0;
    net_iface_get_var_ipv4_dns_addr(index_of(iface), which, &address);
    return inet_addr_to_text(address);
}

void ui_sys_net_set_manual_dns_server(std::uint8_t iface, unsigned which, const char *address)
{
    net_iface_set_var_ipv4_dns_addr(index_of(iface), which, inet_addr_or_zero(address));
}

// --- the IPv4 method

void ui_sys_net_set_ipv4_method(std::uint8_t iface, bool dynamic)
{
    unsigned index = index_of(iface);
    // The options are a set of bits, read here, changed in one bit and written back, so that the
    // other methods stay as they were.
    std::uint32_t options = ui_sys_net_get_ipv4_config_options(iface);
    if (dynamic) {
        options &= ~NET_IFACE_IPV4_OPTION_MANUAL;
    } else {
        // The zeros go in before the write below turns the manual method on, so an earlier manual
        // address doesn't come back with it. A second call with `dynamic` false wipes what was set
        // since the first.
        net_iface_set_var_ipv4_addr(index, 0);
        net_iface_set_var_ipv4_subnet_mask(index, 0);
        net_iface_set_var_ipv4_gateway(index, 0);
        options |= NET_IFACE_IPV4_OPTION_MANUAL;
    }
    net_iface_set_var_ipv4_config_options(index, options);
}

// --- IPv6 addresses

std::string ui_sys_net_get_ipv6_link_local_addr(std::uint8_t iface)
{
    net_ipv6_addr address;
    net_iface_get_ipv6_link_local_addr(index_of(iface), &address);
    return ipv6_text(address);
}

std::string ui_sys_net_get_ipv6_preferred_addr(std::uint8_t iface)
{
    net_ipv6_addr address;
    net_iface_get_ipv6_preferred_addr(index_of(iface), &address);
    return ipv6_text(address);
}

// Walks the addresses with a handle: the first call sets it and the second goes on from there.
// Without a first address the handle stays null, and the second call is left out.
std::string ui_sys_net_get_ipv6_next_preferred_addr(std::uint8_t iface)
{
    net_ipv6_addr first, next;
    net_iface_ipv6_handle handle = nullptr;
    net_iface_get_ipv6_preferred_addr(index_of(iface), &first, &handle);
    if (handle)
        net_iface_get_ipv6_next_preferred_addr(index_of(iface), &next, nullptr, handle);
    return ipv6_text(next);
}

bool ui_sys_net_get_ipv6_addr_info(std::uint8_t iface, net_iface_ipv6_addr_info *info)
{
    net_ipv6_addr address;
    net_iface_ipv6_handle handle = nullptr;
    net_iface_get_ipv6_preferred_addr(index_of(iface), &address, &handle);
    // Without a handle, && stops before the query, and `info` stays as the caller left it.
    return handle && net_iface_get_ipv6_addr_info(index_of(iface), info, handle) == NET_IFACE_OK;
}

std::string ui_sys_net_get_manual_ipv6_addr(std::uint8_t iface)
{
    net_ipv6_addr address;
    net_iface_get_var_ipv6_addr(index_of(iface), &address);
    return ipv6_text(address);
}

void ui_sys_net_set_manual_ipv6_addr(std::uint8_t iface, const char *address)
{
    net_ipv6_addr value;
    // The write below stores the whole struct, so the stored one is read first and only its
    // address replaced. A fresh struct would lose the length of the prefix.
    net_iface_get_var_ipv6_addr(index_of(iface), &value);
    if (std::optional<tm_in6_addr> addr = tfInet6Addr(address)) {
        value.addr = *addr;
        net_iface_set_var_ipv6_addr(index_of(iface), value);
    }
}

// --- states

bool ui_sys_eth_link_state()
{
    return net_link_get_ethernet_state();
}

bool ui_sys_uap_link_state()
{
    return net_link_get_uap_state();
}

std::uint8_t ui_sys_net_iface_state()
{
    return net_iface_get_last_ipv4_cfg_state();
}

bool ui_sys_net_resolve(const char *hostname, std::uint32_t *ipv4_addr)
{
    return dns_resolve_hostname(hostname, ipv4_addr) == 0;
}

// ui_sys_wired_restore_defaults() resets the variables of the main interface, not those of the
// printer's own Wi-Fi network. SLP and mDNS are reset even when it fails.
void ui_sys_net_restore_defaults()
{
    log("Restore Defaults");
    ui_sys_wired_restore_defaults();
    net_slp_var_restore_defaults();
    net_mdns_var_restore_defaults();
}

void ui_sys_net_info_init()
{
    // Captures nothing, so it depends on nothing that ends with this function. It only raises an
    // event and leaves the drawing to the panel.
    auto redraw = [](std::uint32_t, std::uintptr_t) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "msg_task: ip change\n");
        pnl_sts_event_set(UI_EVT_REFRESH);
    };
    // Asks for IPv4 events of the main interface only: changes of IPv6 addresses or of the
    // printer's own network don't come this way.
    net_iface_register_event_cb(index_of(ui_sys_main_interface), NET_IFACE_EVENT_IPV4, redraw, 0);
}
