// network_pages.cpp: the network configuration page and the network services page.
#include "common/network/interface/net_iface.h"
#include "common/network/interface/net_iface_vars.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/report_page.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/text.h"
#include "common/settings/oid/oid_names.h"
#include "kits/tcpip/address.h"

namespace {

constexpr int ipv4_section_y = 2552, ipv6_section_y = 3896;

// 0 for a setting that no module has registered: it counts as switched off.
std::uint32_t read_number(oid_t oid)
{
    return ipage_read_number(oid).value_or(0);
}

std::uint32_t read_number(oid_t oid, const char *log)
{
    std::uint32_t value = read_number(oid);
    ipage_log(log, value);
    return value;
}

std::string_view enabled_word(bool is_enabled)
{
    return is_enabled ? "Enabled" : "Disabled";
}

// --- the configuration

const char *network_in_use(bool is_connected)
{
    if (!is_connected)
        return " ";
    return ipage_read_string(OID_WIFI_INTF_BSSID).text[0] ? "WiFi" : "Ethernet";
}

void draw_interface(ipage_sections &page)
{
    page.section(ipage_first_section_y, "Basic Information");
    bool is_connected = read_number(OID_NETWORK_STATUS, "Internal Page:network status = 0x%08x\n") &
                        NET_IFACE_STATUS_LINK_UP;
    page.word("Connection Status", is_connected ? "Connected" : "Disconnected");
    const char *network = network_in_use(is_connected);
    ipage_log("Internal Page:using net = %s\n", network);
    page.text("Network Used", network);
    page.text_of_oid("Host Name", OID_NETWORK_HOST_NAME, "Internal Page:host name = %s\n");
    page.text_of_oid("Hardware Address", OID_NETWORK_MAC_ADDRESS,
                     "Internal Page:mac address = %s\n");
    page.number_of_oid("Total Packets Received", OID_NETWORK_STAT_TOT_PACKETS,
                       "Internal Page:total package = %d\n");
    page.number_of_oid("Bad Packets Received", OID_NETWORK_STAT_BAD_PACKETS,
                       "Internal Page:bad package = %d\n");
    page.number_of_oid("Framing Errors Received", OID_NETWORK_STAT_FRAMING_ERRORS_RECV,
                       "Internal Page:frame error = %d\n");
    page.number_of_oid("Total Packets Transmitted", OID_NETWORK_STAT_TOT_PACKETS_XMITTED,
                       "Internal Page:send package = %d\n");
}

// Asks the interface, not the settings: the printer doesn't use an address that another host has.
void draw_ipv4_value(ipage_sections &page, std::string_view label,
                     int (*get)(unsigned index, std::uint32_t *address), const char *log)
{
    std::uint32_t address;
    get(net_iface_main_index(), &address);
    std::string text = inet_addr_to_text(address);
    ipage_log(log, text.c_str());
    page.text(label, text);
}

void draw_ipv4(ipage_sections &page)
{
    page.section(ipv4_section_y, "IPv4 Configuration Information");
    std::uint32_t method =
        read_number(OID_NETWORK_IPV4_CONFIG_METHOD, "Internal Page:IPv4 config mode = %d\n");
    page.word("IPv4 Configured By", method == NET_IFACE_IPV4_OPTION_MANUAL ? "Custom" : "Auto");
    draw_ipv4_value(page, "IPv4 Address", net_iface_get_ipv4_addr,
                    "Internal Page:IPv4 adress = %s\n");
    draw_ipv4_value(page, "IPv4 Subnet Mask", net_iface_get_ipv4_subnet_mask,
                    "Internal Page:IPv4 submask = %s\n");
    draw_ipv4_value(page, "IPv4 Default Gateway", net_iface_get_ipv4_gateway,
                    "Internal Page:IPv4 default gateway = %s\n");
    page.text_of_oid("Bonjour Name", OID_NETWORK_BONJOUR_SERVICE_NAME,
                     "Internal Page:IPv4 bonjour name = %s\n");
    page.text_of_oid("DHCP Server Address", OID_NETWORK_IPV4_DHCP_SERVER_ADDR,
                     "Internal Page:IPv4 dhcp server = %s\n");
}

void draw_ipv6(ipage_sections &page)
{
    page.section(ipv6_section_y, "IPv6 Configuration Information");
    std::uint32_t enabled =
        read_number(OID_NETWORK_IPV6_ENABLED, "Internal Page:IPv6 status = %d\n");
    page.word("IPv6 status", enabled_word(enabled));
    page.text_of_oid("IPv6 Link-Local Address", OID_NETWORK_IPV6_LINK_LOCAL_ADDRESS,
                     "Internal Page:IPv6 link local address = %s\n");
    page.text_of_oid("IPv6 Stateless Address", OID_NETWORK_IPV6_STATELESS_ADDRESS,
                     "Internal Page:IPv6 stateless address = %s\n");
    page.text_of_oid("IPv6 Stateful Address", OID_NETWORK_IPV6_DHCPV6_ADDRESS,
                     "Internal Page:IPv6 dhcp server address = %s\n");
    page.text_of_oid("IPv6 DHCP Server Address", OID_NETWORK_IPV6_DHCP_SERVER_ADDR,
                     "Internal Page:IPv6 dhcp server = %s\n");
}

// --- the services

constexpr struct {
    std::string_view label;
    oid_t enabled;
    const char *log;
} services[] = {
    // WPS counts as enabled with any network status but 0.
    {"WPS Status", OID_NETWORK_STATUS, "Internal Page:WPS status = 0x%08x\n"},
    {"IPv4 Status", OID_NETWORK_IPV4_ENABLED, "Internal Page:IPv4 Status = %d\n"},
    {"IPv6 Status", OID_NETWORK_IPV6_ENABLED, "Internal Page:IPv6 Status = %d\n"},
    {"DHCPv6 Status", OID_NETWORK_DHCPV6_ENABLED, "Internal Page:DHCPv6 Status = %d\n"},
    {"LPD Status", OID_NETWORK_LPD_ENABLED, "Internal Page:LPD Status = %d\n"},
    {"Bonjour Status", OID_NETWORK_BONJOUR_ENABLED, "Internal Page:Bonjour Status = %d\n"},
    {"WSD Status", OID_NETWORK_WSD_ENABLED, "Internal Page:WSD Status = %d\n"},
    {"SNMP Status", OID_NETWORK_SNMP_ENABLED, "Internal Page:SNMP Status = %d\n"},
    {"Port9100 Status", OID_NETWORK_RAW_ENABLED, "Internal Page:Port9100 Status = %d\n"},
};

constexpr oid_t email_alerts[] = {
    OID_NETWORK_SMTP_EMAIL_PAPER_EMPTY,
    OID_NETWORK_SMTP_EMAIL_TONER_LOW_WARNING,
    OID_NETWORK_SMTP_EMAIL_CARTRIDGEEND,
    OID_NETWORK_SMTP_EMAIL_PAPERJAM,
};

void draw_services(ipage_sections &page)
{
    page.section(ipage_first_section_y, "Basic Information");
    for (const auto &service : services)
        page.word(service.label, enabled_word(read_number(service.enabled, service.log)));

    std::uint32_t alerts = 0;
    for (oid_t alert : email_alerts)
        alerts |= read_number(alert);
    ipage_log("Internal Page:Email Alert Status = %d\n", alerts);
    page.word("Email Alert Status", enabled_word(alerts));
}

}  // namespace

int content_net_config_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    if (language != ipage_chinese)
        ipage_log("Internal Page:start print net config info page for english\n");
    if (ipage_report_head(writer, language, "[ Network Configuration Information Page ]", 1)) {
        ipage_sections page{writer, language};
        draw_interface(page);
        draw_ipv4(page);
        draw_ipv6(page);
    }
    return ipage_report_tail(writer);
}

int content_net_serve_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log("Internal Page:content_net_serve_page\n");
    if (language != ipage_chinese)
        ipage_log("Internal Page:start print net serve info page for english\n");
    if (ipage_report_head(writer, language, "[ Network Services Status Information Page ]", 1)) {
        ipage_sections page{writer, language};
        draw_services(page);
    }
    return ipage_report_tail(writer);
}
