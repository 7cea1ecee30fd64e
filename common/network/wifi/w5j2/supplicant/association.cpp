// association.cpp: when the supplicant scans, and which access point it joins with which ciphers.
#include <algorithm>

#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/w5j2/supplicant/sup_parts.h"
#include "common/network/wifi/wifi_log.h"
#include "kits/kernel/guards.h"

namespace {

constexpr unsigned refused_scan_ms = 10'000, failed_results_ms = 1'000, not_found_ms = 5'000;
constexpr unsigned refused_auth_limit_s = 5;

// Only networks with a passphrase will do: others of the same name aren't the user's.
std::optional<wifi_security> sup_select_suites(const w5j2_network &network)
{
    if (auto rsn = eapol_choose_suites(wifi_find_element(network.elements, WIFI_ELEMENT_RSN)))
        return rsn;
    return eapol_choose_suites(wifi_find_vendor_element(network.elements, WIFI_VENDOR_WPA));
}

// Of the access points with the wanted name the one that has refused least, since a neighbour's
// network may have the same name; and of these the strongest. Stores which ciphers to use.
const w5j2_network *choose(wpa_supplicant &wpa_s, const std::vector<w5j2_network> &found,
                           std::optional<wifi_security> &chosen)
{
    const w5j2_network *best = nullptr;
    // The lowest rank wins.
    auto rank = [&](const w5j2_network &network) {
        return std::pair{wpa_s.refusals.weighted_failures(network.bssid, network.channel),
                         network.signal_weakness};
    };
    for (const w5j2_network &network : found) {
        if (network.ssid != wpa_s.ssid)
            continue;
        std::optional<wifi_security> suites = sup_select_suites(network);
        if (!suites)
            continue;
        wpa_s.refusals.heard(network.bssid);
        if (best && rank(*best) <= rank(network))
            continue;
        best = &network;
        chosen = suites;
    }
    return best;
}

std::vector<std::uint8_t> copy(byte_span element)
{
    return {element.begin(), element.end()};
}

void keep_elements(wpa_supplicant &wpa_s, const w5j2_network &network)
{
    wpa_s.handshake.ap_rsn_ie = copy(wifi_find_element(network.elements, WIFI_ELEMENT_RSN));
    wpa_s.handshake.ap_wpa_ie = copy(wifi_find_vendor_element(network.elements, WIFI_VENDOR_WPA));
}

void sup_associate(wpa_supplicant &wpa_s, const w5j2_network &network, const wifi_security &suites)
{
    wpa_s.handshake.access_point = {};
    wpa_s.target_bssid = network.bssid;
    sup_cancel_scan(wpa_s);
    wpa_s.handshake.suites = suites;
    keep_elements(wpa_s, network);
    std::array<std::uint8_t, wifi_max_element> storage;
    byte_writer own{storage};
    wifi_write_security_element(own, suites);
    wpa_s.handshake.own_ie = copy(own.written());
    sup_set_state(wpa_s, SUP_ASSOCIATING);
    bool is_tried = wpa_driver_orvanta_associate(wpa_s.handshake.own_ie, network.bssid) == 0;
    sup_request_auth_timeout(wpa_s, is_tried ? sup_auth_limit_s : refused_auth_limit_s);
}

// Whoever else wants to scan needn't wait: the results will do here too.
bool gives_way()
{
    return sup_is_stopping() || tx_mutex_is_wanted(wlan_scan_lock());
}

void wpa_client_scan(void *context)
{
    auto &wpa_s = *static_cast<wpa_supplicant *>(context);
    if (wpa_s.countermeasures_on)
        return;  // their end scans again
    if (wpa_s.state == SUP_DISCONNECTED || wpa_s.state == SUP_INACTIVE)
        sup_set_state(wpa_s, SUP_SCANNING);
    if (!wpa_s.results_were_tried) {
        sup_on_scan_results(wpa_s);
        return;
    }
    const char *name = wpa_s.next_scan_is_broadcast ? nullptr : wpa_s.ssid.c_str();
    wpa_s.next_scan_is_broadcast = !wpa_s.next_scan_is_broadcast;
    if (WlanSetUserScan(name, gives_way) != 0)
        sup_request_scan(wpa_s, refused_scan_ms);
}

void sup_auth_timeout(void *context)
{
    auto &wpa_s = *static_cast<wpa_supplicant *>(context);
    sup_disassociate(wpa_s);
    sup_request_scan(wpa_s, 0);
}

}  // namespace

void sup_request_scan(wpa_supplicant &wpa_s, unsigned milliseconds)
{
    sup_cancel_scan(wpa_s);
    wpa_s.loop.add_timeout(milliseconds, wpa_client_scan, &wpa_s);
}

void sup_cancel_scan(wpa_supplicant &wpa_s)
{
    wpa_s.loop.remove_timeout(wpa_client_scan, &wpa_s);
}

void sup_request_auth_timeout(wpa_supplicant &wpa_s, unsigned seconds)
{
    sup_cancel_auth_timeout(wpa_s);
    wpa_s.loop.add_timeout(seconds * 1000, sup_auth_timeout, &wpa_s);
}

void sup_cancel_auth_timeout(wpa_supplicant &wpa_s)
{
    wpa_s.loop.remove_timeout(sup_auth_timeout, &wpa_s);
}

void sup_on_scan_results(wpa_supplicant &wpa_s)
{
    // Others scan too, and their first results lack the present network.
    if (wpa_s.countermeasures_on || wpa_s.state >= SUP_ASSOCIATING)
        return;
    // At first somebody else's results may do, and then nobody waits for a scan.
    bool are_first = !wpa_s.results_were_tried;
    wpa_s.results_were_tried = true;
    std::vector<w5j2_network> found;
    mutex_guard guard{wlan_scan_lock()};
    if (WlanGetScanList(found) != 0) {
        sup_request_scan(wpa_s, are_first ? 0 : failed_results_ms);
        return;
    }
    std::optional<wifi_security> suites;
    if (const w5j2_network *best = choose(wpa_s, found, suites))
        sup_associate(wpa_s, *best, *suites);
    else
        sup_request_scan(wpa_s, are_first ? 0 : not_found_ms);
}

// Doesn't wait for wlan_scan_lock(): somebody may hold it for longer than the access point waits
// for the handshake. Until that is done, no scan empties the table.
void sup_refresh_ap_ies(wpa_supplicant &wpa_s)
{
    std::vector<w5j2_network> found;
    WlanGetScanList(found);
    auto joined = std::ranges::find(found, wpa_s.handshake.access_point, &w5j2_network::bssid);
    if (joined != found.end())
        keep_elements(wpa_s, *joined);
}
