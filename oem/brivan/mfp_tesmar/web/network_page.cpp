// network_page.cpp: network settings, which may take away the address that the browser is using.
#include <algorithm>
#include <cstdlib>

#include "common/base/bytes/byte_order.h"
#include "common/base/debug/dbg.h"
#include "common/network/interface/net_iface_vars.h"
#include "common/network/settings/service_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/services/ipp/ipp.h"
#include "common/services/wsd/wsd.h"
#include "common/settings/nvram/nvram.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/tcpip/address.h"
#include "oem/brivan/mfp_tesmar/web/site_request.h"

namespace {

// The settings whose change restarts the interface.
constexpr oid_t interface_oids[] = {
    OID_NETWORK_IPV4_CONFIG_METHOD,   OID_NETWORK_IPV4_ADDRESS,     OID_NETWORK_IPV4_SUBNET_MASK,
    OID_NETWORK_IPV4_DEFAULT_GATEWAY, OID_NETWORK_IPV4_PRIMARY_DNS, OID_NETWORK_IPV4_SECONDARY_DNS,
};

// Those whose change has the Wi-Fi station leave its network.
constexpr oid_t station_oids[] = {
    OID_WIFI_INFT_HW_ENABLED,
    OID_WIFI_INTF_ENABLED,
    OID_WIFI_INTF_SSID,
    OID_WIFI_INTF_WPA_PASSPHRASE,
};

bool touches(std::span<const web_change> changes, std::span<const oid_t> oids)
{
    return std::ranges::any_of(changes, [=](const web_change &change) {
        return std::ranges::count(oids, change.value->oid) > 0;
    });
}

std::string current_text(std::string_view name)
{
    return web_read(*web_find_value(name)).value_or("");
}

// What the value will be after the changes.
std::string text_after(std::span<const web_change> changes, std::string_view name)
{
    for (const web_change &change : changes) {
        if (change.value->name == name)
            return change.text;
    }
    return current_text(name);
}

constexpr char method_name[] = "OID_NETWORK_IPV4_CONFIG_METHOD";
constexpr char address_name[] = "OID_NETWORK_IPV4_ADDRESS";

bool is_manual(const std::string &method)
{
    return (std::atoi(method.c_str()) & NET_IFACE_IPV4_OPTION_MANUAL) != 0;
}

// How a browser can name the printer.
struct printer_names {
    std::string host;
    std::string address;
    bool has_manual_address;
};

printer_names current_names()
{
    return {.host = current_text("OID_NETWORK_HOST_NAME"),
            .address = current_text(address_name),
            .has_manual_address = is_manual(current_text(method_name))};
}

// Any other name, such as that of a port forward, stays as it is.
std::string new_name(const std::string &used, const printer_names &before)
{
    const printer_names now = current_names();
    if (used == before.address && now.has_manual_address)
        return now.address;
    if (used == before.address && before.has_manual_address)
        return now.host + ".local";  // nobody knows the new address yet
    for (const char *domain : {"", ".local", ".local."}) {
        if (before.host != now.host && str_equal_nocase(used, before.host + domain))
            return now.host + domain;
    }
    return used;
}

void follow_printer(const site_request &request, const printer_names &before, const char *done)
{
    http_authority used;
    if (http_resource_get_authority(request.handle, &used) != 0)
        return;
    std::string name = new_name(used.host, before);
    if (name == used.host)
        return site_show_done(request, done);
    // A redirect would arrive before the interface has restarted, so a page waits first.
    std::string origin = http_own_origin(request.handle);
    origin.replace(origin.find("//") + 2, std::string_view{used.host}.size(), name);
    site_show({request.handle, request.head, "wait.html"},
              {.variables = {{"next", origin + '/' + request.page + "?done=" + done}}});
}

// The next lease would overwrite the addresses.
std::optional<web_fault> check_automatic(std::span<const web_change> changes)
{
    for (const web_change &change : changes) {
        if (change.value->oid != OID_NETWORK_IPV4_CONFIG_METHOD &&
            touches({&change, 1}, interface_oids))
            return web_fault{change.value->name, std::string{change.value->label} +
                                                     " is set only with the method \"Manual\"."};
    }
    return std::nullopt;
}

}  // namespace

std::optional<web_fault> web_check_together(std::span<const web_change> changes)
{
    if (connmgr_get_current_port() == port_wifi && touches(changes, station_oids))
        return web_fault{changes[0].value->name, "A print job is coming over Wi-Fi, and would be "
                                                 "cut off. Save this again when it has come."};
    if (!touches(changes, interface_oids))
        return std::nullopt;
    if (!is_manual(text_after(changes, method_name)))
        return check_automatic(changes);
    constexpr char mask_name[] = "OID_NETWORK_IPV4_SUBNET_MASK";
    constexpr char gateway_name[] = "OID_NETWORK_IPV4_DEFAULT_GATEWAY";
    auto number = [=](const char *name) {
        return be32_to_cpu(inet_addr_or_zero(text_after(changes, name).c_str()));
    };
    std::uint32_t address = number(address_name), mask = number(mask_name),
                  gateway = number(gateway_name);

    if (mask == 0)
        return web_fault{mask_name, "Subnet mask is missing."};
    if ((address & ~mask) == 0 || (address & ~mask) == ~mask)
        return web_fault{address_name, "Address is not one that a host can have in this subnet."};
    if (gateway != 0 && (gateway & mask) != (address & mask))
        return web_fault{gateway_name, "Gateway is not in the printer's subnet."};
    return std::nullopt;
}

// While the station looks for a router whose WPS button is pressed, its new settings have to wait,
// and the panel switches it off when the time for that is over. So a network that is entered ends
// the search. Whoever only switches the station on goes on waiting for the button.
void web_after_save(std::span<const web_change> changes)
{
    constexpr oid_t network_oids[] = {OID_WIFI_INTF_SSID, OID_WIFI_INTF_WPA_PASSPHRASE};
    if (touches(changes, network_oids) && wifi_intf_is_station_in_wps())
        wifi_intf_stop_wps();
}

void web_after_put_back(std::span<const web_change> changes)
{
    if (touches(changes, interface_oids))
        net_iface_timer_cancel(net_iface_main_index());
}

void site_save_network(const site_request &request)
{
    const printer_names before = current_names();
    if (site_save_form(request))
        follow_printer(request, before, "saved");
}

void site_restore_network(const site_request &request)
{
    const printer_names before = current_names();
    dbg_printf("network interface variables restore defaults: \n");
    net_iface_var_restore_defaults(net_iface_main_index(), NET_IFACE_VAR_ALL);
    net_service_restore_defaults();
    ipp_var_restore_defaults();
    wsd_set_enabled(true);
    nvram_flush();  // whoever is told that they are back may switch the printer off
    follow_printer(request, before, "restored");
}
