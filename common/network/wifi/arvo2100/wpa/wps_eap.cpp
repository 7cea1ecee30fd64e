// wps_eap.cpp: EAPOL frames of stations and access points, and the EAP packets of Wi-Fi Protected
// Setup in them.
//
//     EAPOL: version (1) | eapol_type (1) | length (2) | an EAP packet, or a key frame
//     EAP:   code (1) | identifier (1) | length (2) | type (1) | ...
#include <algorithm>

#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/wpa/apsecd.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/arvo2100/wpa/wpa_client.h"
#include "common/network/wps/eap_wsc.h"

namespace {

constexpr std::uint8_t last_eapol_type = 4;  // of 802.1X-2004

void wpa_wsc_send_identity(arvowifi_vif &vif, std::uint8_t identifier)
{
    WIFI_LOG(LOG_INFO, "WPS: wpa_wsc_rx_process identity\n");
    eap_packet answer = eap_identity_packet(EAP_RESPONSE, identifier, eap_enrollee_identity);
    if (wpa_eapol_send(vif, EAPOL_EAP, answer) != 0)
        WIFI_LOG(LOG_INFO, "WPS: wpa_wsc_rx_process eap id resp failed.\n");
}

void send_identity_request(arvowifi_vif &vif, const wifi_address &station)
{
    wpa_common_send_eapol(vif, station,
                          eapol_write(EAPOL_EAP, eap_identity_packet(EAP_REQUEST, 0)));
}

void apsecd_rx_eapol(arvowifi_vif &vif, const wifi_address &source, byte_span eapol)
{
    apsecd_sta *station = apsecd_find_sta(vif, source);
    byte_reader in{eapol};
    in.skip(1);
    std::uint8_t type = in.u8();
    byte_span body = in.bytes(in.be16());
    if (!station || in.failed())
        return;
    if (type == EAPOL_KEY)
        wpa_receive(vif, *station, eapol);
    else if (type == EAPOL_START)
        send_identity_request(vif, source);
    else if (type == EAPOL_EAP)
        apsecd_eap_receive(vif, source, body);
}

}  // namespace

void wpa_rx_eapol(arvowifi_vif &vif, byte_span ethernet)
{
    byte_reader in{ethernet};
    in.skip(6);  // the receiver
    wifi_address source{};
    std::ranges::copy(in.bytes(source.size()), source.begin());
    in.skip(2);  // the type
    if (in.failed())
        return;
    if (vif.is_access_point())
        apsecd_rx_eapol(vif, source, in.rest());
    else if (vif.is_station())
        arvowifi_wpa_client_rx_eapol(vif, in.rest());
}

int wpa_eapol_send(arvowifi_vif &vif, eapol_type type, byte_span body)
{
    if (!vif.assoc_ok) {
        WIFI_LOG(LOG_INFO, "BSSID not set when trying to send an EAPOL frame\n");
        return -1;
    }
    wpa_common_send_eapol(vif, vif.bss.bssid, eapol_write(type, body));
    return 0;
}

int wpa_wsc_rx_process(arvowifi_vif &vif, byte_span eapol)
{
    byte_reader in{eapol};
    in.skip(1);
    std::uint8_t packet_type = in.u8();
    byte_reader eap = in.nested(in.be16());
    byte_span packet = eap.rest();
    std::uint8_t code = eap.u8(), identifier = eap.u8();
    std::uint16_t length = eap.be16();
    if (eap.failed() || packet_type > last_eapol_type) {
        WIFI_LOG(LOG_INFO, "WPS: wpa_wsc_rx_process pkt length\tis invalid(%lu)\n", eapol.size());
        return -1;
    }
    if (length != packet.size()) {
        WIFI_LOG(LOG_INFO, "WPS: wpa_wsc_rx_process hdr len invalid(%lu, %d).\n", packet.size(),
                 length);
        return -4;
    }
    if (wps_client_is_finished()) {
        if (code != EAP_FAILURE) {
            WIFI_LOG(LOG_INFO, "WPS: finished--no handle \n");
            return 0;
        }
        WIFI_LOG(LOG_INFO, "WPS: wpa_wsc_rx_process Recv EAP Failure\n");
        arvowifi_sta_deauth(vif);
        return 0;
    }
    std::uint8_t type = eap.u8();
    if (type == EAP_IDENTITY) {
        wpa_wsc_send_identity(vif, identifier);
        return 0;
    }
    if (type != EAP_EXPANDED) {
        WIFI_LOG(LOG_INFO, "WPS: wpa_wsc_rx_process eap_type unknown(%d)\n", type);
        return 0;
    }
    std::vector<std::uint8_t> answer = eap_wsc_process(vif, packet);
    if (answer.empty())
        return -7;
    if (wpa_eapol_send(vif, EAPOL_EAP, answer) != 0)
        WIFI_LOG(LOG_INFO, "WPS: wpa_wsc_rx_process eap wsc resp failed.\n");
    return 0;
}
