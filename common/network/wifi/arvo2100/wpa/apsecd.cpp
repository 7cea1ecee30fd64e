// apsecd.cpp: how the printer's own network is secured, and who may come in.
#include "common/network/wifi/arvo2100/wpa/apsecd.h"

#include <algorithm>

#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"

namespace {

struct mode_settings {
    std::uint32_t key_mgmt;
    std::uint32_t pairwise = 0, group = 0;  // WEP's follow from the key
    std::uint32_t protocols = 0;
    arvo_auth_algorithm auth_alg = ARVO_OPEN_SYSTEM;
};
// Indexed by arvo_security_mode. In the last one, too, guests need WPA2.
constexpr mode_settings modes[] = {
    {.key_mgmt = WIFI_KEY_MGMT_NONE, .pairwise = WIFI_CIPHER_NONE, .group = WIFI_CIPHER_NONE},
    {.key_mgmt = WIFI_KEY_MGMT_WEP},
    {.key_mgmt = WIFI_KEY_MGMT_WEP, .auth_alg = ARVO_SHARED_KEY},
    {.key_mgmt = WIFI_KEY_MGMT_PSK,
     .pairwise = WIFI_CIPHER_TKIP,
     .group = WIFI_CIPHER_TKIP,
     .protocols = WIFI_PROTOCOL_WPA},
    {.key_mgmt = WIFI_KEY_MGMT_PSK,
     .pairwise = WIFI_CIPHER_CCMP,
     .group = WIFI_CIPHER_CCMP,
     .protocols = WIFI_PROTOCOL_RSN},
    {.key_mgmt = WIFI_KEY_MGMT_PSK,
     .pairwise = WIFI_CIPHER_CCMP,
     .group = WIFI_CIPHER_TKIP,
     .protocols = WIFI_PROTOCOL_RSN},
};

// Sets what follows from `config.mode`. Returns false for an unknown one.
bool apply_mode(arvowifi_security_config &config)
{
    if (config.mode >= std::size(modes)) {
        WIFI_LOG(LOG_ERR, "<ERROR> apsecd key_mgmt(%d)\n", config.mode);
        return false;
    }
    const mode_settings &mode = modes[config.mode];
    config.key_mgmt = mode.key_mgmt;
    config.pairwise = mode.pairwise;
    config.group = mode.group;
    config.protocols = mode.protocols;
    config.auth_alg = mode.auth_alg;
    config.wep_key_index = 0;
    if (mode.key_mgmt == WIFI_KEY_MGMT_WEP)
        config.pairwise = config.group = wep_cipher_of(config.key_len);
    if (mode.key_mgmt == WIFI_KEY_MGMT_PSK) {
        WIFI_LOG(LOG_INFO, "apsecd key_mgmt(%d) wpa(%d)\n", config.key_mgmt, config.protocols);
        std::ranges::copy(crypto_psk_of({config.key, config.key_len}, config.name()), config.psk);
        config.psk_valid = true;
    }
    return true;
}

// What both sides can do: one of each. Nothing when that isn't enough.
std::optional<wifi_security> apsecd_validate_wpa_ie(const arvowifi_security_config &config,
                                                    byte_span element)
{
    std::optional<wifi_security> asked = wifi_read_security_element(element);
    if (!asked || !(asked->protocol & config.protocols) || asked->group != config.group)
        return std::nullopt;
    if (!(asked->key_mgmt & config.key_mgmt)) {
        WIFI_LOG(LOG_INFO, "k ARVO_FALSE\n");
        return std::nullopt;
    }
    std::uint32_t pairwise = asked->pairwise & config.pairwise;
    if (pairwise == 0)
        return std::nullopt;
    asked->key_mgmt &= config.key_mgmt;
    asked->pairwise = pairwise & WIFI_CIPHER_CCMP ? WIFI_CIPHER_CCMP : pairwise;
    asked->pmkids = {};
    return asked;
}

byte_span find_security_element(const arvowifi_security_config &config, byte_span elements)
{
    byte_span found;
    if (config.protocols & WIFI_PROTOCOL_RSN)
        found = wifi_find_element(elements, WIFI_ELEMENT_RSN);
    if (found.empty() && (config.protocols & WIFI_PROTOCOL_WPA))
        found = wifi_find_vendor_element(elements, WIFI_VENDOR_WPA);
    return found;
}

wifi_status_code apsecd_check_assoc_ies(const arvowifi_vif &vif, byte_span elements,
                                        apsecd_sta &station)
{
    bool comes_for_wps = (vif.wps_pbc_active || vif.wps_pin_active) &&
                         !wifi_find_vendor_element(elements, WIFI_VENDOR_WPS).empty();
    if (comes_for_wps)
        return WIFI_STATUS_SUCCESS;
    byte_span element = find_security_element(vif.config, elements);
    if (element.empty())
        return WIFI_STATUS_INVALID_ELEMENT;
    std::optional<wifi_security> suites = apsecd_validate_wpa_ie(vif.config, element);
    if (!suites)
        return WIFI_STATUS_INVALID_ELEMENT;
    // 802.11n excludes TKIP.
    if (suites->pairwise == WIFI_CIPHER_TKIP && arvo_link_of(station.link_id).has_ht)
        return WIFI_STATUS_UNSPECIFIED;
    station.suites = *suites;
    station.wpa_ie.assign(element.begin(), element.end());
    return WIFI_STATUS_SUCCESS;
}

}  // namespace

apsecd_ap *apsecd_ap_create()
{
    return new apsecd_ap;
}

void apsecd_ap_free(arvowifi_vif &vif)
{
    if (!vif.authenticator)
        return;
    apsecd_wps_release(vif);
    for (const std::unique_ptr<apsecd_sta> &station : vif.authenticator->stations) {
        if (station)
            apsecd_handshake_stop(vif, *station);
    }
    delete vif.authenticator;
    vif.authenticator = nullptr;
}

int apsecd_start_security(arvowifi_vif &vif)
{
    arvowifi_security_config &config = vif.config;
    if (!apply_mode(config))
        return -1;
    wpa_comm_init_extra_ie(vif);
    WIFI_LOG(LOG_INFO, "apsecd(%.*s)(%d %d) start to beacon\n", config.ssid_len, config.ssid,
             config.key_mgmt, config.group);
    if (int error = arvowifi_ap_start_bss(vif); error != 0)
        return error;
    if (config.key_mgmt == WIFI_KEY_MGMT_WEP) {
        // A guest proves a shared key before it associates.
        arvowifi_set_wep_key(vif, config.key, config.group, config.wep_key_index,
                             arvo_group_key_link);
        arvowifi_set_wep_default_key(vif);
    }
    if (config.protocols != 0) {
        vif.authenticator->gtk.resize(eapol_key_length(config.group));
        crypto_random(vif.authenticator->gtk);
        if (wpa_common_install_gtk(vif, vif.authenticator->gtk, config.group,
                                   apsecd_ap::group_key_index) != 0)
            return -1;
    }
    apsecd_init_wps(vif);
    return 0;
}

wifi_status_code apsecd_assoc_event(arvowifi_vif &vif, byte_span request, std::uint8_t link_id)
{
    const arvowifi_security_config &config = vif.config;
    if (link_id == 0 || link_id > arvo_max_links)
        return WIFI_STATUS_FULL;
    std::optional<wifi_header> header = wifi_read_header(request);
    if (!header)
        return WIFI_STATUS_UNSPECIFIED;
    auto station = std::make_unique<apsecd_sta>();
    station->address = header->transmitter;
    station->link_id = link_id;
    if (config.protocols != 0) {
        wifi_status_code status = apsecd_check_assoc_ies(vif, wifi_elements_of(request), *station);
        if (status != WIFI_STATUS_SUCCESS)
            return status;
    }
    apsec_sta_del(vif, station->address);
    vif.authenticator->stations[link_id - 1u] = std::move(station);
    return WIFI_STATUS_SUCCESS;
}

void apsecd_assoc_answered(arvowifi_vif &vif, std::uint8_t link_id)
{
    if (!vif.authenticator || link_id == 0 || link_id > arvo_max_links)
        return;
    apsecd_sta *station = vif.authenticator->stations[link_id - 1u].get();
    if (!station || vif.config.protocols == 0)
        return;
    if (station->wpa_ie.empty())
        apsecd_limit_registration(vif, *station);
    else
        apsecd_4way_start(vif, *station);
}

apsecd_sta *apsecd_find_sta(arvowifi_vif &vif, const wifi_address &station)
{
    if (!vif.authenticator)
        return nullptr;
    auto found = std::ranges::find_if(vif.authenticator->stations, [&](const auto &known) {
        return known && known->address == station;
    });
    return found == vif.authenticator->stations.end() ? nullptr : found->get();
}

void apsec_sta_del(arvowifi_vif &vif, const wifi_address &station)
{
    apsecd_sta *known = apsecd_find_sta(vif, station);
    if (!known)
        return;
    WIFI_LOG(LOG_INFO, "apsec_sta_del\n");
    WIFI_LOG(LOG_INFO, "apsecd sta_del\n");
    apsecd_handshake_stop(vif, *known);
    vif.authenticator->stations[known->link_id - 1u].reset();
}
