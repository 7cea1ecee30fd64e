// wps_scan_table.cpp: shows on the console which networks wait for the printer.
#include "common/base/debug/dbg.h"
#include "common/base/text/printable.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/w5j2/wps/wps_parts.h"
#include "kits/tcpip/address.h"

void wps_print_networks(const std::vector<w5j2_network> &waiting, const wps_method &method)
{
    constexpr const char *rule =
        "---------------------------------------------------------------------\n";
    if (waiting.empty()) {
        dbg_printf("\nNo device found with %s password.\n", method.is_button() ? "PBC" : "PIN");
        return;
    }
    dbg_printf("%s  # |  Mode | Chan# | WPA | WPS |       BSSID       |     SSID         \n%s",
               rule, rule);
    int number = 0;
    for (const w5j2_network &network : waiting) {
        wifi_elements elements = wifi_read_elements(network.elements);
        bool has_wpa = wifi_has(elements.wpa) || wifi_has(elements.rsn);
        dbg_printf(" %02d | Infra |  %03d  |  %c  |  Y%c | %s | %s\n", number++,
                   elements.channel.empty() ? 0 : elements.channel[0], has_wpa ? 'Y' : 'N',
                   method.is_button() ? '*' : '#', mac_addr_to_text(network.bssid).c_str(),
                   str_printable(network.ssid).c_str());
    }
    dbg_printf("\n");
}
