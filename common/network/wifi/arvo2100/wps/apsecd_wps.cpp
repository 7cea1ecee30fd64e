#include "common/network/wifi/arvo2100/wps/apsecd_wps.h"

#include <algorithm>
#include <utility>

#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/wpa/apsecd.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wps/guests.h"
#include "common/network/wps/wps.h"
#include "common/system/platform/product.h"

// The access point's registrar. Only one guest registers at a time.
struct apsecd_wps {
    std::string pin;  // empty: the button

    std::optional<eap_wsc_registrar> exchange;
    wifi_address guest{};
    bool is_over = false;                  // once the last frame has left, the guest is thrown out
    std::vector<std::uint8_t> kept_frame;  // until it is answered or repeated
};

namespace {

constexpr unsigned repeat_after_s = 5;
constexpr std::uint16_t pin_methods = WPS_METHOD_KEYPAD | WPS_METHOD_VIRTUAL_DISPLAY,
                        all_methods = pin_methods | WPS_METHOD_VIRTUAL_BUTTON;

const wps_device_data device{
    .device_name = product.hotspot_device,
    .manufacturer = "arvotek",
    .model_name = "IOT",
    .model_number = "123",
    .serial_number = "12345",
    .type = wps_access_point_type,
    .os_version = 0x01020300,
    .config_methods = all_methods,
};

apsecd_wps *wps_of(const arvowifi_vif &vif)
{
    return vif.authenticator ? vif.authenticator->wps.get() : nullptr;
}

bool is_selected(const arvowifi_vif &vif)
{
    return vif.wps_pbc_active || vif.wps_pin_active;
}

// --- what the beacons say

void wps_registrar_build_ies(arvowifi_vif &vif)
{
    vif.beacon_wps_ie.clear();
    vif.probe_resp_wps_ie.clear();
    if (is_selected(vif)) {
        bool is_button = vif.wps_pbc_active;
        wps_message message;
        message.put_u8(WPS_VERSION, wps_version);
        message.put_u8(WPS_STATE, wps_configured);
        message.put_u8(WPS_SELECTED_REGISTRAR, 1);
        message.put_u16(WPS_DEV_PASSWORD_ID, is_button ? WPS_PASSWORD_BUTTON : WPS_PASSWORD_PIN);
        message.put_u16(WPS_SELECTED_CONFIG_METHODS, is_button ? all_methods : pin_methods);
        vif.beacon_wps_ie = wps_ie_wrap_registrar(message);
        message.put_u8(WPS_RESPONSE_TYPE, wps_access_point_response);
        message.put(WPS_UUID_E, wps_uuid_from_mac(vif.mac_addr));
        wps_build_device_attrs(device, message);
        message.put_u16(WPS_CONFIG_METHODS, device.config_methods);
        message.put_u8(WPS_RF_BANDS, wps_band_2_4_ghz);
        vif.probe_resp_wps_ie = wps_ie_wrap_registrar(message);
    }
    arvowifi_ap_update_beacon(vif);
}

void wps_registrar_selection_changed(arvowifi_vif &vif)
{
    WIFI_LOG(LOG_INFO, "WPS: Selected registrar information changed\n");
    if (is_selected(vif))
        WIFI_LOG(LOG_INFO, "WPS: Internal Registrar selected (pbc=%d)\n", vif.wps_pbc_active);
    wps_registrar_build_ies(vif);
}

// --- the mode's end

void wps_registrar_timeout(void *vif, std::uintptr_t);
void wps_send_eapol_timeout(void *vif, std::uintptr_t);

// A registration that runs may still end: only new ones are refused.
void end_mode(arvowifi_vif &vif, wps_state_t state)
{
    if (!is_selected(vif))
        return;
    arvowifi_eloop_cancel_timeout(wps_registrar_timeout, &vif);
    if (vif.wps_pin_active && state == WPS_STATE_SUCCESS)
        WIFI_LOG(LOG_INFO, "WPS: PIN completed internal Registrar\n");
    vif.wps_pbc_active = vif.wps_pin_active = false;
    wps_of(vif)->pin.clear();
    wps_registrar_selection_changed(vif);
    wps_ended(vif.id, state);
}

void wps_registrar_timeout(void *context, std::uintptr_t)
{
    auto &vif = *static_cast<arvowifi_vif *>(context);
    end_mode(vif, WPS_STATE_TIMEOUT);
}

// Whoever has seen message 6 can compute the whole PIN. If no right message 7 follows, the PIN
// must not serve again.
void end_exchange(arvowifi_vif &vif)
{
    apsecd_wps &wps = *wps_of(vif);
    arvowifi_eloop_cancel_timeout(wps_send_eapol_timeout, &vif);
    wps.kept_frame.clear();
    if (!wps.exchange)
        return;
    bool is_pin_revealed = wps.exchange->session.is_pin_revealed;
    wps.exchange.reset();
    if (is_pin_revealed && vif.wps_pin_active) {
        WIFI_LOG(LOG_INFO, "WPS: Full PIN information revealed and negotiation failed\n");
        end_mode(vif, WPS_STATE_FAILURE);
    }
}

// --- EAP

void send_eap(arvowifi_vif &vif, byte_span eap)
{
    apsecd_wps &wps = *wps_of(vif);
    wps.kept_frame = eapol_write(EAPOL_EAP, eap);
    arvowifi_eloop_cancel_timeout(wps_send_eapol_timeout, &vif);
    if (!wps.is_over)
        arvowifi_eloop_register_timeout(repeat_after_s, 0, wps_send_eapol_timeout, &vif);
    wpa_common_send_eapol(vif, wps.guest, wps.kept_frame);
}

// Sends the frame once more, in case that it was lost. Later the guest has probably gone.
void wps_send_eapol_timeout(void *context, std::uintptr_t)
{
    auto &vif = *static_cast<arvowifi_vif *>(context);
    WIFI_LOG(LOG_INFO, "wps_send_eapol_timeout tx retry!!\n");
    if (apsecd_wps *wps = wps_of(vif); wps && !wps->kept_frame.empty())
        wpa_common_send_eapol(vif, wps->guest, std::exchange(wps->kept_frame, {}));
}

// What a guest gets. Without types of security there is nothing to give: a WEP key can't be told.
wps_credential network_of(const arvowifi_security_config &config)
{
    wps_credential network{.ssid = std::string{as_text(config.name())}};
    if (!config.privacy) {
        network.auth_type = WPS_AUTH_OPEN;
        network.encr_type = WPS_ENCR_NONE;
    }
    if (!(config.key_mgmt & WIFI_KEY_MGMT_PSK))
        return network;
    network.key.assign(config.key, config.key_len);
    if (config.protocols & WIFI_PROTOCOL_RSN)
        network.auth_type |= WPS_AUTH_WPA2;
    if (config.protocols & WIFI_PROTOCOL_WPA)
        network.auth_type |= WPS_AUTH_WPA;
    if (config.pairwise & WIFI_CIPHER_CCMP)
        network.encr_type |= WPS_ENCR_AES;
    if (config.pairwise & WIFI_CIPHER_TKIP)
        network.encr_type |= WPS_ENCR_TKIP;
    return network;
}

void begin_exchange(arvowifi_vif &vif, const wifi_address &guest)
{
    apsecd_wps &wps = *wps_of(vif);
    // The present guest is about to prove the PIN, which would otherwise count as guessed.
    if (guest != wps.guest && wps.exchange && wps.exchange->session.is_pin_revealed &&
        !wps.kept_frame.empty())
        return;
    end_exchange(vif);
    if (!is_selected(vif))
        return;
    bool is_button = vif.wps_pbc_active;
    wps.guest = guest;
    wps.is_over = false;
    wps.exchange = {.session = {.device = &device,
                                .uuid = wps_uuid_from_mac(vif.mac_addr),
                                .password = is_button ? std::string{wps_button_password} : wps.pin,
                                .password_id = is_button ? WPS_PASSWORD_BUTTON : WPS_PASSWORD_PIN,
                                .exchange = {.is_registrar = true},
                                .state = WPS_R_WAIT_M1,
                                .network = network_of(vif.config)}};
    dh5_init(wps.exchange->session.exchange);
    send_eap(vif, eap_wsc_begin(*wps.exchange));
}

// The buttons of two devices are pressed, and one of them may be a neighbour's: neither comes in. A
// registration that runs ends too.
void refuse_to_choose(arvowifi_vif &vif)
{
    if (!vif.wps_pbc_active || !wps_are_guests_ambiguous())
        return;
    end_exchange(vif);
    end_mode(vif, WPS_STATE_SESSION_OVERLAP);
}

void apsecd_wsc_rx(arvowifi_vif &vif, const wifi_address &guest, byte_span eap)
{
    apsecd_wps &wps = *wps_of(vif);
    if (!wps.exchange || wps.is_over || guest != wps.guest)
        return;
    eap_wsc_turn turn = wps_serve_guest(*wps.exchange, eap);
    if (turn.outcome == eap_wsc_outcome::ignored)
        return;
    wps.is_over =
        turn.outcome == eap_wsc_outcome::registered || turn.outcome == eap_wsc_outcome::gave_up;
    send_eap(vif, turn.request);
    if (turn.outcome == eap_wsc_outcome::introduced)
        wps_show_guest(wps.exchange->session);
    else if (turn.outcome == eap_wsc_outcome::registered)
        end_mode(vif, WPS_STATE_SUCCESS);
    else if (turn.outcome == eap_wsc_outcome::gave_up)
        end_exchange(vif);
    refuse_to_choose(vif);
}

}  // namespace

int apsecd_wps_start(arvowifi_vif &vif, std::string_view pin)
{
    apsecd_wps *wps = wps_of(vif);
    if (!wps || (!pin.empty() && pin.size() != wps_pin_digits) ||
        network_of(vif.config).auth_type == 0)
        return -1;
    end_exchange(vif);
    wps->pin = pin;
    vif.wps_pbc_active = pin.empty();
    vif.wps_pin_active = !pin.empty();
    arvowifi_eloop_cancel_timeout(wps_registrar_timeout, &vif);
    arvowifi_eloop_register_timeout(wps_walk_time_s, 0, wps_registrar_timeout, &vif);
    wps_registrar_selection_changed(vif);
    return 0;
}

int apsecd_wps_stop(arvowifi_vif &vif)
{
    if (!wps_of(vif) || !is_selected(vif))
        return -1;
    end_exchange(vif);
    end_mode(vif, WPS_STATE_CANCEL);
    return 0;
}

// --- for `wpa`

void apsecd_init_wps(arvowifi_vif &vif)
{
    WIFI_LOG(LOG_INFO, "apsecd_init_wps\n");
    vif.wps_pbc_active = vif.wps_pin_active = false;
    vif.authenticator->wps = std::make_shared<apsecd_wps>();
    WIFI_LOG(LOG_INFO, "wps init end\n");
}

void apsecd_wps_release(arvowifi_vif &vif)
{
    if (!wps_of(vif))
        return;
    end_exchange(vif);
    end_mode(vif, WPS_STATE_FAILURE);
    vif.authenticator->wps.reset();
}

void wps_note_guest(arvowifi_vif &vif, const wifi_address &device, byte_span elements)
{
    wps_note_probe_request(device, elements);
    refuse_to_choose(vif);
}

void apsecd_eap_receive(arvowifi_vif &vif, const wifi_address &station, byte_span eap)
{
    if (!wps_of(vif))
        return;
    if (auto name = eap_read_identity(eap); !name)
        apsecd_wsc_rx(vif, station, eap);
    else if (*name == eap_enrollee_identity)
        begin_exchange(vif, station);
}

void apsecd_wsc_end(arvowifi_vif &vif)
{
    apsecd_wps *wps = wps_of(vif);
    if (!wps || !std::exchange(wps->is_over, false))
        return;
    end_exchange(vif);
    if (const apsecd_sta *station = apsecd_find_sta(vif, wps->guest))
        arvowifi_ap_deauth(vif, station->link_id, WIFI_REASON_LEAVING);
}

std::vector<std::uint8_t> wps_assoc_response_ie(arvowifi_vif &vif)
{
    if (!is_selected(vif))
        return {};
    wps_message message;
    message.put_u8(WPS_VERSION, wps_version);
    message.put_u8(WPS_RESPONSE_TYPE, wps_access_point_response);
    message.put_wfa_ext();
    return wps_ie_wrap(message.bytes());
}
