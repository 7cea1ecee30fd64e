#include "common/network/wifi/arvo2100/wpa/wpa_common.h"

#include <algorithm>

#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"

namespace {

constexpr std::size_t shortest_key = 16;  // CCMP's

// Returns the key's length, 0 when there is none to install, or -1.
int length_to_install(byte_span key, std::uint32_t cipher)
{
    if (cipher == WIFI_CIPHER_NONE)
        return 0;
    if (cipher != WIFI_CIPHER_TKIP && cipher != WIFI_CIPHER_CCMP)
        return -1;
    std::size_t length = eapol_key_length(cipher);
    if (key.size() < length)
        return -1;
    if (std::ranges::all_of(key.first(shortest_key), [](std::uint8_t b) { return b == 0; })) {
        WIFI_LOG(LOG_INFO, "wpa_common_install_ptk all zero key drop\n\r");
        return -1;
    }
    return static_cast<int>(length);
}

int install(arvowifi_vif &vif, byte_span key, std::uint32_t cipher, bool is_pairwise,
            std::uint8_t key_index, std::uint8_t link_id)
{
    int length = length_to_install(key, cipher);
    if (length <= 0)
        return length;
    arvo_pending_key &pending = vif.pending_key;
    std::uint32_t suite = wifi_cipher_suite(WIFI_PROTOCOL_RSN, cipher);
    if (is_pairwise)
        pending.pairwise_suite = suite;
    else
        pending.group_suite = suite;
    pending.length = static_cast<std::uint8_t>(length);
    pending.index = key_index;
    std::ranges::copy(key.first(pending.length), pending.data);
    return arvowifi_set_key(vif, is_pairwise, link_id) == 0 ? 0 : -1;
}

}  // namespace

void wpa_common_send_eapol(arvowifi_vif &vif, const wifi_address &to, byte_span eapol)
{
    std::vector<std::uint8_t> ethernet(wifi_ethernet_header + eapol.size());
    byte_writer out{ethernet};
    out.bytes(to);
    out.bytes(vif.mac_addr);
    out.be16(wifi_eapol_type);
    out.bytes(eapol);
    arvowifi_tx_start(vif, ethernet, ARVO_TX_EAP_STATUS);
}

int wpa_common_install_ptk(arvowifi_vif &vif, const eapol_ptk &ptk, std::uint32_t cipher,
                           std::uint8_t link_id)
{
    constexpr std::uint8_t pairwise_index = 1;
    return install(vif, ptk.tk, cipher, true, pairwise_index, link_id);
}

int wpa_common_install_gtk(arvowifi_vif &vif, byte_span key, std::uint32_t cipher,
                           std::uint8_t key_index)
{
    return install(vif, key, cipher, false, key_index, arvo_group_key_link);
}

wifi_cipher wep_cipher_of(std::size_t key_length)
{
    return key_length == eapol_key_length(WIFI_CIPHER_WEP40) ? WIFI_CIPHER_WEP40
                                                             : WIFI_CIPHER_WEP104;
}

void wpa_comm_init_extra_ie(arvowifi_vif &vif)
{
    const arvowifi_security_config &config = vif.config;
    std::array<std::uint8_t, 2 * wifi_max_element> storage;
    byte_writer out{storage};
    for (std::uint32_t protocol : {WIFI_PROTOCOL_RSN, WIFI_PROTOCOL_WPA}) {
        if (config.protocols & protocol)
            wifi_write_security_element(out, {.protocol = protocol,
                                              .group = config.group,
                                              .pairwise = config.pairwise,
                                              .key_mgmt = config.key_mgmt});
    }
    vif.extra_ie.assign(out.written().begin(), out.written().end());
    WIFI_LOG(LOG_INFO, "wpa_comm_init_extra_ie len (%lu),proto(%s)\n", vif.extra_ie.size(),
             config.protocols & WIFI_PROTOCOL_WPA ? "ARVO_WPA_PROTO_WPA" : "ARVO_WPA_PROTO_RSN");
}
