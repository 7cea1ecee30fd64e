// network_choice.cpp: which of the networks found suits the station's settings.
#include "common/network/wifi/frames/security_elements.h"
#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

bool band_is_allowed(const bss_entry &network)
{
    return dlan_adapter.sta_band_set & (network.is_5ghz() ? WLAN_BANDS_5GHZ : WLAN_BANDS_2GHZ);
}

// With 802.11n a network must offer CCMP, or TKIP: nothing else is known there.
bool has_known_cipher(const dlan_priv_rec &priv, const bss_entry &network, byte_span element)
{
    if (priv.net_mode != WLAN_INFRASTRUCTURE || !wlan_uses_ht(network))
        return true;
    std::optional<wifi_security> security = wifi_read_security_element(element);
    return security && security->pairwise & (WIFI_CIPHER_CCMP | WIFI_CIPHER_TKIP);
}

template <typename Matches>
const bss_entry *find_strongest(const dlan_priv_rec &priv, wlan_bss_mode mode, Matches matches)
{
    const bss_entry *best = nullptr;
    for (const bss_entry &network : station_state.networks.entries()) {
        bool is_possible = matches(network) && band_is_allowed(network) && network.frequency != 0 &&
                           wlan_is_network_usable(priv, network, mode);
        if (is_possible && (!best || network.signal_weakness < best->signal_weakness))
            best = &network;
    }
    return best;
}

}  // namespace

bool wlan_is_network_usable(const dlan_priv_rec &priv, const bss_entry &network, wlan_bss_mode mode)
{
    if (mode == WLAN_ANY_MODE)
        return true;
    if (priv.link_up && priv.net_mode == WLAN_INFRASTRUCTURE &&
        network.mode() == WLAN_INFRASTRUCTURE)
        return true;
    if (!network.element(WIFI_ELEMENT_CHANNEL_SWITCH).empty())
        return false;  // it is about to leave its channel
    if (priv.wps_active)
        return true;
    if (mode != network.mode())
        return false;

    byte_span wpa = network.vendor_element(WIFI_VENDOR_WPA),
              rsn = network.element(WIFI_ELEMENT_RSN);
    bool is_protected = !wpa.empty() || !rsn.empty();
    if (priv.sec_chip_psk_on)
        return is_protected &&
               (has_known_cipher(priv, network, wpa) || has_known_cipher(priv, network, rsn));
    if (priv.sec_wapi_on)
        return !network.element(WIFI_ELEMENT_WAPI).empty();
    if (priv.sec_wep_state == WEP_ON)
        return !priv.sec_wpa_on && !priv.sec_rsn_on && priv.ibss_aes_key_len == 0 &&
               network.has_privacy();
    if (priv.sec_wep_state != WEP_OFF)
        return false;
    if (priv.sec_wpa_on)
        return !wpa.empty() && has_known_cipher(priv, network, wpa);
    if (priv.sec_rsn_on)
        return !rsn.empty() && has_known_cipher(priv, network, rsn);
    // Open; or enciphered without WPA, with the key for ad hoc networks or an encryption mode, but
    // not both.
    bool has_key = priv.ibss_aes_key_len != 0,
         is_enciphered = priv.sec_encrypt_mode != DLAN_ENCRYPT_NONE;
    return !is_protected && network.has_privacy() == (has_key || is_enciphered) &&
           !(has_key && is_enciphered);
}

const bss_entry *wlan_find_by_ssid(const dlan_priv_rec &priv, const std::string &ssid,
                                   const wifi_address *bssid, wlan_bss_mode mode)
{
    return find_strongest(priv, mode, [&](const bss_entry &network) {
        return network.ssid == ssid && (!bssid || network.bssid == *bssid);
    });
}

const bss_entry *wlan_find_by_bssid(const dlan_priv_rec &priv, const wifi_address &bssid,
                                    wlan_bss_mode mode)
{
    return find_strongest(priv, mode,
                          [&](const bss_entry &network) { return network.bssid == bssid; });
}

const bss_entry *wlan_find_best_network(const dlan_priv_rec &priv)
{
    return find_strongest(priv, priv.net_mode, [](const bss_entry &) { return true; });
}
