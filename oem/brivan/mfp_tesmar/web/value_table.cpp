// value_table.cpp: all that the web may read or write. Everybody may read what isn't a secret.
#include <algorithm>
#include <array>

#include "common/network/interface/net_iface_vars.h"
#include "common/network/web/web_values.h"
#include "common/pages/media/media.h"
#include "common/services/jobs/values/smjob_printer_state.h"
#include "common/settings/oid/oid_names.h"

namespace {

// In alphabetical order.
constexpr auto paper_sizes = [] {
    // Computed at compile time and as long as media_sizes, so a size added there appears in the
    // form without a change here.
    std::array<web_choice, std::size(media_sizes)> choices{};
    std::ranges::transform(media_sizes, choices.begin(), [](const media_size_row &size) {
        return web_choice{size.code, size.label};
    });
    // The empty braces stand for the usual "less than". The labels are compared as string views,
    // since comparing pointers would give no alphabetical order and isn't possible at compile
    // time. Characters are compared one by one, so a label "A10" would come before "A2".
    std::ranges::sort(choices, {},
                      [](const web_choice &choice) { return std::string_view{choice.label}; });
    return choices;
}();

// The paper type is of the kind choice, so a form can set just what is listed here. A number such
// as 65537 must be refused and not cut down to 1 in 16 bits, as the site's tests check.
constexpr web_choice paper_types[] = {
    {media_type_plain, "Plain"},
    {media_type_thin, "Thin"},
    {media_type_light, "Light"},
    {media_type_heavy, "Heavy"},
    {media_type_extra_heavy, "Extra heavy"},
    {media_type_thick, "Thick"},
    {media_type_cardstock, "Card stock"},
    {media_type_labels, "Labels"},
    {media_type_envelope, "Envelope"},
    {media_type_transparency, "Transparency"},
};

// In seconds: 900 is 15 times 60. These are suggestions, because the value is of the kind setting
// and not choice. A script may store 77, and the page then shows that number as the selected one.
constexpr web_choice sleep_delays[] = {
    {60, "1 minute"},     {300, "5 minutes"}, {900, "15 minutes"},
    {1800, "30 minutes"}, {3600, "1 hour"},
};

// Gives words to a state that is only shown. Its row in the table therefore has neither a label
// nor a hint for a form.
constexpr web_choice printer_states[] = {
    {SMJOB_PRINTER_IDLE, "Idle"},
    {SMJOB_PRINTER_PROCESSING, "Processing"},
    {SMJOB_PRINTER_STOPPED, "Stopped"},
};

// The options are bits, and a method is the whole combination. DHCP with a link-local address to
// fall back on has both bits set and so needs its own row, besides those for each bit alone. A
// combination without a row, such as 7, is refused.
constexpr web_choice ipv4_methods[] = {
    {NET_IFACE_IPV4_OPTION_DHCP | NET_IFACE_IPV4_OPTION_AUTOIP, "DHCP, else link-local"},
    {NET_IFACE_IPV4_OPTION_DHCP, "DHCP only"},
    {NET_IFACE_IPV4_OPTION_BOOTP, "BOOTP"},
    {NET_IFACE_IPV4_OPTION_AUTOIP, "Link-local"},
    {NET_IFACE_IPV4_OPTION_MANUAL, "Manual"},
};

// Bytes, not characters: a letter that takes two bytes in UTF-8 fits 31 times, which makes 62. The
// contact and the location share this hint.
constexpr char short_text[] = "Up to 63 bytes.";
constexpr char email_address[] = "An e-mail address of up to 63 bytes.";
// For the gateway and the two DNS servers. A form may also leave the gateway empty, as the test
// that moves the printer to a new address does.
constexpr char optional_address[] = "0.0.0.0 stands for none.";

using enum web_kind;

// The first two fields of a web_value.
#define NAMED(oid) #oid, oid

// clang-format off
constexpr web_value values[] = {
    {NAMED(OID_PLATFORM_PRINT_NAME_STRING)},
    {NAMED(OID_PLATFORM_USB_MFG_STRING)},
    {NAMED(OID_PLATFORM_PRODUCT_SERIAL_NUM)},
    {NAMED(OID_PLATFORM_FW_VERSION)},
    {NAMED(OID_MEMORY_TOTAL_SIZE_IN_MBYTES)},

    {NAMED(OID_PRINT_STATUS_TEXT)},
    {NAMED(OID_SM_PRINTER_STATE), status, "", "", printer_states},
    {NAMED(OID_SM_PRINTER_STATE_REASONS), list},
    {NAMED(OID_SM_QUEUED_JOB_COUNT)},
    {NAMED(OID_PRINT_TRAY_HAS_PAPER)},
    {NAMED(OID_CONSUMABLE_MODEL_NAME)},
    {NAMED(OID_CONSUMABLE_PERCENT_REMAINING)},
    {NAMED(OID_CONSUMABLE_TOTAL_PAGES_PRINTED)},
    {NAMED(OID_PRINT_TOTAL_PAGE_COUNT)},
    {NAMED(OID_PRINT_A4_LETTER_PAGE_COUNT)},
    {NAMED(OID_PRINT_A5_PAGE_COUNT)},
    {NAMED(OID_PRINT_LEGAL_FOLIO_PAGE_COUNT)},
    {NAMED(OID_PRINT_B5_EXECUTIVE_PAGE_COUNT)},
    {NAMED(OID_PRINT_OTHER_PAGE_COUNT)},

    {NAMED(OID_PRINT_DEFAULT_MEDIA_SIZE), choice, "Paper size", "", paper_sizes},
    {NAMED(OID_PRINT_DEFAULT_MEDIA_TYPE), choice, "Paper type", "", paper_types},
    {NAMED(OID_PLATFORM_SLEEP_DELAY), setting, "Sleep after", "", sleep_delays},
    {NAMED(OID_PLATFORM_IO_TIMEOUT), setting, "I/O time-out",
     "How long a job waits for its sender: 1 to 65535 seconds."},
    {NAMED(OID_PRINT_CONTACT_INFO), setting, "Contact", short_text},
    {NAMED(OID_VENDOR_DEVICE_LOCATION), setting, "Location", short_text},
    {NAMED(OID_NETWORK_BONJOUR_SERVICE_NAME), setting, "Bonjour name",
     "Up to 63 bytes. Leave it empty for the default."},

    {NAMED(OID_NETWORK_MAC_ADDRESS)},
    {NAMED(OID_NETWORK_IPV6_LINK_LOCAL_ADDRESS)},
    // Set before the host name: when another device has the address, what was set before is put back,
    // and a host name that came from DHCP would then be stored as the user's own.
    {NAMED(OID_NETWORK_IPV4_ADDRESS), setting, "Address",
     "One that no other device has, such as 192.168.1.20."},
    {NAMED(OID_NETWORK_HOST_NAME), setting, "Host name",
     "Up to 15 letters and digits, with hyphens between them."},
    {NAMED(OID_NETWORK_IPV4_CONFIG_METHOD), choice, "Method", "", ipv4_methods},
    {NAMED(OID_NETWORK_IPV4_SUBNET_MASK), setting, "Subnet mask", "Such as 255.255.255.0."},
    {NAMED(OID_NETWORK_IPV4_DEFAULT_GATEWAY), setting, "Gateway", optional_address},
    {NAMED(OID_NETWORK_IPV4_PRIMARY_DNS), setting, "First DNS server", optional_address},
    {NAMED(OID_NETWORK_IPV4_SECONDARY_DNS), setting, "Second DNS server", optional_address},
    {NAMED(OID_NETWORK_IPV6_ENABLED), toggle, "IPv6"},
    {NAMED(OID_NETWORK_IPP_ENABLED), toggle, "IPP (port 631)"},
    {NAMED(OID_NETWORK_IPPS_ENABLED), toggle, "IPP over TLS (port 443)"},
    {NAMED(OID_NETWORK_RAW_ENABLED), toggle, "Raw printing (port 9100)"},
    {NAMED(OID_NETWORK_LPD_ENABLED), toggle, "LPD (port 515)"},
    {NAMED(OID_NETWORK_BONJOUR_ENABLED), toggle, "Bonjour"},
    {NAMED(OID_NETWORK_SNMP_ENABLED), toggle, "SNMP"},
    {NAMED(OID_NETWORK_LLMNR_ENABLED), toggle, "LLMNR"},
    {NAMED(OID_NETWORK_NETBIOS_ENABLED), toggle, "NetBIOS name service"},
    {NAMED(OID_NETWORK_SLP_ENABLED), toggle, "SLP"},
    {NAMED(OID_NETWORK_WSD_ENABLED), toggle, "Web Services on Devices (port 4499)"},
    {NAMED(OID_NETWORK_SNMP_COMMUNITY), secret, "SNMP community", "1 to 31 bytes."},

    {NAMED(OID_NETWORK_SMTP_SERVER), setting, "SMTP server", "A name of up to 63 bytes, or an IPv4 address."},
    {NAMED(OID_NETWORK_SMTP_PORT), setting, "Port", "Usually 25 or 587."},
    {NAMED(OID_NETWORK_SMTP_USER_NAME), setting, "User",
     "The account's e-mail address, which is also the sender. Up to 63 bytes."},
    {NAMED(OID_NETWORK_SMTP_USER_PASSWORD), secret, "Password", "Up to 63 bytes."},
    {NAMED(OID_NETWORK_SMTP_CLIENT_ADDRESS1), setting, "First address", email_address},
    {NAMED(OID_NETWORK_SMTP_CLIENT_ADDRESS2), setting, "Second address", email_address},
    {NAMED(OID_NETWORK_SMTP_CLIENT_ADDRESS3), setting, "Third address", email_address},
    {NAMED(OID_NETWORK_SMTP_CLIENT_ADDRESS4), setting, "Fourth address", email_address},
    {NAMED(OID_NETWORK_CLIENT_ADDRESS1_ENABLE), toggle, "Send to the first address"},
    {NAMED(OID_NETWORK_CLIENT_ADDRESS2_ENABLE), toggle, "Send to the second address"},
    {NAMED(OID_NETWORK_CLIENT_ADDRESS3_ENABLE), toggle, "Send to the third address"},
    {NAMED(OID_NETWORK_CLIENT_ADDRESS4_ENABLE), toggle, "Send to the fourth address"},
    {NAMED(OID_NETWORK_SMTP_EMAIL_PAPER_EMPTY), toggle, "The tray is empty"},
    {NAMED(OID_NETWORK_SMTP_EMAIL_TONER_LOW_WARNING), toggle, "Toner is low"},
    {NAMED(OID_NETWORK_SMTP_EMAIL_CARTRIDGEEND), toggle, "The cartridge is used up"},
    {NAMED(OID_NETWORK_SMTP_EMAIL_PAPERJAM), toggle, "Paper jams"},
    {NAMED(OID_ADDRBOOK_SEND_TEST_EMAIL), setting, "Test mail"},

    {NAMED(OID_WIFI_INTF_BSSID)},
    {NAMED(OID_WIFI_INFT_HW_ENABLED), toggle, "Wi-Fi"},
    {NAMED(OID_WIFI_INTF_ENABLED), toggle, "Join a network"},
    {NAMED(OID_WIFI_INTF_SSID), setting, "Network name", "Up to 32 bytes."},
    {NAMED(OID_WIFI_INTF_WPA_PASSPHRASE), secret, "Passphrase",
     "8 to 63 characters, or 64 hexadecimal digits. Leave it empty for an open network."},

    {NAMED(OID_HTTP_ADMIN_PASSWORD), secret, "New password", "1 to 32 bytes."},
};
// clang-format on

}  // namespace

// The one list that decides what the web can reach, so a new row has consequences. With just a
// name it can be read by everybody and a form that sends it is refused. A value that must not be
// shown needs the kind secret, which keeps it out of the settings that anybody may fetch as XML.
// The order of the rows counts too, as the note at the IPv4 address explains: a row that can fail
// belongs before those that are hard to put back.
std::span<const web_value> web_value_table()
{
    // A view of a constant array that lasts as long as the program, so callers may keep it and own
    // nothing. Its length comes from the array and needs no count to maintain.
    return values;
}
