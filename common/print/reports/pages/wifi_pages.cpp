// wifi_pages.cpp: the Wi-Fi configuration page, and the list of the networks around.
#include <algorithm>
#include <memory>

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/settings/network_names.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/print/reports/pages/list_layout.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/report_page.h"
#include "common/print/reports/pages/wifi_wizard.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/text.h"
#include "common/settings/oid/oid_names.h"

namespace {

// The name of a wifi_sec_mode_t.
const char *security_name(std::uint32_t mode)
{
    // The mode number is the index, so the order of these names is the mapping: 3 gives
    // "WPA2_PSK". Moving a name changes what both the configuration page and the hotspot list
    // print.
    constexpr const char *names[] = {
        "None", "WEP", "WPA_PSK", "WPA2_PSK", "WPA_ENTERPRISE", "WPA2_ENTERPRISE", "SECURITY_AUTO"};
    // A mode of 7 or more has no name here and gives an empty string instead of a read past the
    // table.
    return mode < std::size(names) ? names[mode] : "";
}

// --- the configuration

class wifi_config_page {
public:
    wifi_config_page(ipage_writer &writer, ipage_language language) : page_{writer, language} {}

    void draw_station()
    {
        page_.section(ipage_first_section_y, "Basic Information");
        draw_switch("Wireless Status", OID_WIFI_INTF_ENABLED, WIFI_INTF_STA,
                    "Internal Page:wifi status = %d\n");
        // What the log calls the link mode is whether the Ethernet link is up.
        ipage_log("Internal Page:wifi link mode = %d\n", oid_number(OID_NETWORK_ETHERNET_OPENED));
        page_.word("Communication Mode", "Basic Connection Mode");
        // The BSSID is read first because it decides about the name: while it is empty, the SSID
        // isn't asked for and its row stays without a value.
        std::string bssid = oid_text(OID_WIFI_INTF_BSSID, WIFI_INTF_STA);
        std::string ssid = bssid.empty() ? "" : oid_text(OID_WIFI_INTF_SSID, WIFI_INTF_STA);
        ipage_log("Internal Page:wifi ssid name = %s\n", ssid.c_str());
        page_.text("Network Name (SSID)", ssid);
        ipage_log("Internal Page:wifi bssid name = %s\n", bssid.c_str());
        page_.text("BSSID", bssid);
        draw_security(WIFI_INTF_STA, "Internal Page:wifi sercurity mode = %d\n");
    }

    // Draws rows 0 to 12 of the second section in the order of these calls. The tests find each
    // value by its row number, so a row added or moved here shifts those after it.
    void draw_hotspot()
    {
        page_.section(ipage_second_section_y, "Wireless Hotspot Information");
        draw_switch("Wireless Hotspot Status", OID_WIFI_INTF_ENABLED, WIFI_INTF_UAP,
                    "Internal Page:wifi ap status = %d\n");
        // The prefix and the bare name go to the log separately. The page shows them joined,
        // through ipage_hotspot_name().
        ipage_log("Internal Page:wifi ssid prefix = %s\n",
                  oid_text(OID_WIFI_INTF_SSID_PREFIX, WIFI_INTF_UAP).c_str());
        ipage_log("Internal Page:wifi ap ssid = %s\n",
                  oid_text(OID_WIFI_INTF_SSID, WIFI_INTF_UAP).c_str());
        page_.text("SSID", ipage_hotspot_name());
        page_.text_of_oid("Hotspot IP Address", OID_WIFI_UAP_DHCP_ADDR,
                          "Internal Page:wifi ap dhcp address = %s\n");
        page_.text_of_oid("Subnet Mask", OID_WIFI_UAP_DHCP_SUBNET_MASK,
                          "Internal Page:wifi ap dhcp submask = %s\n");
        draw_switch("DHCP Service Status", OID_WIFI_UAP_DHCP_ENABLED, 0,
                    "Internal Page:wifi ap dhcp status = %d\n");
        page_.text_of_oid("Starting Address for IP Address Pool", OID_WIFI_UAP_DHCP_START_ADDR,
                          "Internal Page:wifi ip start address = %s\n");
        page_.text_of_oid("Ending Address for IP Address Pool", OID_WIFI_UAP_DHCP_END_ADDR,
                          "Internal Page:wifi ip end address = %s\n");
        // The lease is kept in seconds and shown in whole minutes: 86400 / 60 prints as "1440m".
        // The division drops a remainder, so 59 seconds would show as 0.
        page_.number("Lease Time", oid_number(OID_WIFI_UAP_DHCP_LEASE_TIME) / 60,
                     "Internal Page:wifi ip lease time = %d minutes\n", "m");
        draw_dns_server("Primary DNS Server Address", 0,
                        "Internal Page:wifi ip main dns server = %s\n");
        draw_dns_server("Secondary DNS Server Address", 1,
                        "Internal Page:wifi ip auxiliary dns server = %s\n");
        draw_security(WIFI_INTF_UAP, "Internal Page:wifi ap sercurity mode = %d\n");
        // The passphrase always takes two rows. One of 40 characters puts 32 in the first and 8 in
        // the second, and with one of up to 32 the second row is empty.
        ipage_passphrase_lines password = ipage_hotspot_passphrase();
        page_.text("Password", password.first);
        page_.more_text(password.second);
    }

private:
    // `log` is a format string that has to take exactly one integer. The number is logged as read,
    // while the page shows "On" for anything but 0.
    void draw_switch(std::string_view label, oid_t oid, std::uint32_t index, const char *log)
    {
        std::uint32_t is_on = oid_number(oid, index);
        ipage_log(log, is_on);
        page_.word(label, is_on ? "On" : "Off");
    }

    // The log gets the raw number, so a mode that security_name() doesn't know can still be told
    // from the log when the page shows no name.
    void draw_security(std::uint32_t index, const char *log)
    {
        std::uint32_t mode = oid_number(OID_WIFI_INTF_SEC_MODE, index);
        ipage_log(log, mode);
        page_.word("Authentication Type", security_name(mode));
    }

    // `index` picks the server: 0 is the primary, 1 the secondary. `log` has to take exactly one
    // string.
    void draw_dns_server(std::string_view label, std::uint32_t index, const char *log)
    {
        std::string address = oid_text(OID_WIFI_UAP_DHCP_DNS_ADDRESS, index);
        ipage_log(log, address.c_str());
        page_.text(label, address);
    }

    ipage_sections page_;
};

// --- the networks around

constexpr ipage_column network_columns[] = {
    {.x = 377, .head = "No."},
    {.x = 755, .head = "Hotspot Name"},
    {.x = 2817, .head = "Authentication Type", .english_head_x = 2625, .holds_words = true},
    {.x = 3969, .head = "Signal Strength(%)", .english_head_x = 3773},
};
// The lowest baseline for an entry decides how many fit on a page. The tests count on 34, so a
// change of this limit or of the entry size has to keep their numbers in step.
constexpr ipage_list_layout network_list = {.title = "[  WiFi Hotspot List Page ]",
                                            .columns = network_columns,
                                            .head_size = ipage_item_size,
                                            .entry_size = ipage_item_size,
                                            .last_entry_y = 5781};

const char *signal_text(std::uint8_t bars)
{
    // The number of bars is the index: 0 gives an empty text and 3 gives "60%". Anything above 5
    // is clamped to the last text, "100%".
    constexpr const char *texts[] = {"", "20%", "40%", "60%", "80%", "100%"};
    return texts[std::min<std::size_t>(bars, std::size(texts) - 1)];
}

void add_networks(ipage_list &list)
{
    // The results are copied into a record of this function's own, which is freed on return. The
    // list is therefore built from one fixed set of entries.
    auto found = std::make_unique<scan_info>();
    wifi_intf_get_var_scan_info(found.get());
    ipage_log("Internal Page:available ssid number = %d\n", found->count);
    // There is no return after the note: with a count of 0 the loop below simply has nothing to go
    // through.
    if (found->count == 0) {
        ipage_log("Internal Page:WiFi scan done,but can't find an available access point\n");
        list.note("No available hotspots found for connection.");
    }
    int number = 0;
    // Only the first `count` entries hold results. first() requires that the count is no larger
    // than the array.
    for (const scan_entry &each : std::span{found->entries}.first(found->count)) {
        ++number;
        // The name comes as the bytes that the access point sent, in whatever charset. It is
        // converted before it reaches the log or the page.
        const std::string ssid = wifi_ssid_convert_charset(each.ssid);
        const char *signal = signal_text(each.signal_bars);
        ipage_log("Internal Page:ssid number = %2d,mode = %d,name = %s\n", number, each.sec_mode,
                  ssid.c_str());
        ipage_log("Internal Page:signal strength = %s\n", signal);
        // The cells have to follow the order of network_columns: number, name, authentication,
        // signal.
        list.add({std::to_string(number), ssid, security_name(each.sec_mode), signal});
    }
}

}  // namespace

int ipage_wifi_config_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log(language == ipage_chinese
                  ? "Internal Page:start print wifi config info page for chinese\n"
                  : "Internal Page:start print wifi config info page for english\n");
    // The body is drawn only if the head succeeded, but the tail runs in both cases and supplies
    // the result.
    if (ipage_report_head(writer, language, "[ WiFi Configuration Information Page ]", 1)) {
        wifi_config_page page{writer, language};
        page.draw_station();
        page.draw_hotspot();
    }
    return ipage_report_tail(writer);
}

int ipage_wifi_list_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log("Internal Page:wifi scan start ... \n");
    // This blocks until the scan ends or is given up, and its result decides what the list may
    // show.
    bool is_done = wifi_config_scan_and_wait();
    ipage_log("Internal Page:wifi scan done,let's print the result\n");
    ipage_list list{writer, language, network_list};
    // The stored results are read only after a successful scan. Otherwise they could be those of
    // an earlier one, and the page would pass them off as current.
    if (is_done) {
        add_networks(list);
    } else {
        ipage_log("Internal Page:WiFi scan timeout,you can have a try again\n");
        list.note("Hotspots scan timeout,you can have a try again.");
    }
    // Both branches come here, so a page with only a note is finished in the same way as a full
    // list.
    return list.finish();
}
