// wps_access_point.cpp: a guest joins the printer's own network without knowing its passphrase.
//
// The module does the handshakes of that network itself. It admits a guest that comes to register
// without one, and lets only its EAPOL frames pass.
#include <algorithm>
#include <optional>
#include <utility>

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/keys/eapol_key.h"
#include "common/network/wifi/w5j2/access_point/uap_config.h"
#include "common/network/wifi/w5j2/wps/wps_parts.h"
#include "common/network/wifi/wifi_log.h"
#include "common/network/wps/guests.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr unsigned repeat_after_ms = 5'000;

// --- the network

std::optional<dlan_uap_bss_config_rec> wps_wlan_get_bss_config()
{
    struct {
        std::uint32_t action = 0;  // get
        dlan_uap_bss_config_rec config{};
    } command;
    if (w5j2_command(uap_interface, UAP_BSS_CONFIG, 0, &command, 0) >= 0)
        return command.config;
    WIFI_LOG(LOG_WARNING, "ERR:UAP_BSS_CONFIG get is not supported by %s\n", uap_interface);
    return std::nullopt;
}

// A module that has just come gets its network's name later.
std::optional<dlan_uap_bss_config_rec> wait_for_network()
{
    constexpr unsigned limit_s = 20;
    std::optional<dlan_uap_bss_config_rec> config = wps_wlan_get_bss_config();
    const bool is_wanted = wifi_uap_may_start(wifi_uap_get_settings());
    for (unsigned i = 0; i < limit_s && is_wanted && config && config->ssid.length == 0; ++i) {
        if (wps_user_abort())
            break;
        tx_thread_sleep(TX_TICKS_PER_SECOND);
        config = wps_wlan_get_bss_config();
    }
    return config;
}

// A guest couldn't find a hidden network, and a filter would keep it out.
bool can_admit_guests(const dlan_uap_bss_config_rec &config)
{
    if (config.ssid_broadcast == 0)
        WIFI_LOG(LOG_WARNING, "Network is configured as hidden/SSID broadcast disabled.\n");
    else if (config.filter_mode != 0)
        WIFI_LOG(LOG_WARNING, "Mac Address filtering enabled. ");
    else
        return true;
    WIFI_LOG(LOG_WARNING, "WPS registration will not continue!!\n");
    return false;
}

wps_credential wep_cred_info(const dlan_uap_bss_config_rec &config)
{
    wps_credential network{.ssid = std::string{as_text(config.ssid.name())},
                           .auth_type =
                               config.auth_mode == DLAN_AUTH_OPEN ? WPS_AUTH_OPEN : WPS_AUTH_SHARED,
                           .encr_type = WPS_ENCR_WEP};
    for (const auto &key : config.wep_keys) {
        if (!key.is_default)
            continue;
        std::size_t length = std::min<std::size_t>(key.length, sizeof key.bytes);
        network.key = as_text(byte_span{key.bytes}.first(length));
        network.key_index = static_cast<std::uint8_t>(key.index + 1);
        break;
    }
    return network;
}

// What a guest gets.
wps_credential load_cred_info(const dlan_uap_bss_config_rec &config)
{
    constexpr struct {
        std::uint16_t protocol, auth_type;
    } protocols[] = {{UAP_OPEN, WPS_AUTH_OPEN},
                     {UAP_WPA, WPS_AUTH_WPA},
                     {UAP_WPA2, WPS_AUTH_WPA2},
                     {UAP_WPA_AND_WPA2, WPS_AUTH_WPA | WPS_AUTH_WPA2}};
    constexpr struct {
        std::uint8_t cipher;
        std::uint16_t encr_type;
    } ciphers[] = {{UAP_TKIP, WPS_ENCR_TKIP}, {UAP_CCMP, WPS_ENCR_AES}};

    if (config.protocol == UAP_WEP)
        return wep_cred_info(config);
    wps_credential network{
        .ssid = std::string{as_text(config.ssid.name())},
        .key = {config.passphrase,
                std::min<std::size_t>(config.passphrase_length, sizeof config.passphrase)}};
    for (const auto &[protocol, auth_type] : protocols)
        if (config.protocol == protocol)
            network.auth_type = auth_type;
    std::uint8_t offered = config.protocol == UAP_WPA ? config.wpa_ciphers : config.wpa2_ciphers;
    for (const auto &[cipher, encr_type] : ciphers)
        if (offered & cipher)
            network.encr_type = static_cast<std::uint16_t>(network.encr_type | encr_type);
    // An open network keeps the ciphers and the passphrase that it had before.
    if (config.protocol == UAP_OPEN) {
        network.encr_type = 0;
        network.key.clear();
    }
    if (network.encr_type == 0)
        network.encr_type = WPS_ENCR_NONE;
    return network;
}

// --- the session. Only one guest registers at a time.

class guest_registration {
public:
    guest_registration(const wps_method &method, const wifi_address &own)
        : method_{method}, own_{own}
    {
    }

    wps_state_t run()
    {
        if (!socket_.is_open())
            return WPS_STATE_FAILURE;
        loop_.add_timeout(wps_walk_time_s * 1000, wps_registration_timeout, this);
        loop_.run([this] {
            if (wps_user_abort())
                finish(WPS_STATE_CANCEL);
            else if (method_.is_button() && wps_are_guests_ambiguous())
                finish(WPS_STATE_SESSION_OVERLAP);
        });
        return end_;
    }

private:
    static void wps_registration_timeout(void *self)
    {
        WIFI_LOG(LOG_INFO, "WPS Registration Timeout !\n");
        static_cast<guest_registration *>(self)->finish(WPS_STATE_TIMEOUT);
    }

    void finish(wps_state_t end)
    {
        end_ = end;
        loop_.stop();
    }

    // --- frames

    void send(const eap_packet &eap)
    {
        last_frame_ = eapol_write(EAPOL_EAP, eap);
        silences_ = 0;
        transmit();
    }

    void transmit()
    {
        socket_.send(guest_, last_frame_);
        loop_.remove_timeout(tx_timer, this);
        loop_.add_timeout(repeat_after_ms, tx_timer, this);
    }

    // The frame may have been lost, or the guest has gone. Then others may register.
    static void tx_timer(void *context)
    {
        auto &self = *static_cast<guest_registration *>(context);
        if (self.registrar_ && ++self.silences_ < wps_frame_attempts)
            self.transmit();
        else
            self.end_exchange();
    }

    void wps_eapol_rx(const wifi_address &source, byte_span eapol)
    {
        byte_reader in{eapol};
        in.skip(1);  // the version
        std::uint8_t type = in.u8();
        byte_span eap = in.bytes(in.be16());
        if (in.failed())
            return;
        if (type == EAPOL_START)
            greet(source);
        else if (type == EAPOL_EAP && source == guest_)
            wps_eap_receive(eap);
    }

    void greet(const wifi_address &source)
    {
        WIFI_LOG(LOG_INFO, "EAPOL_START received\n");
        if (registrar_ && source != guest_) {
            WIFI_LOG(LOG_INFO, "EAPOL_START dropped!!\n");
            return;
        }
        end_exchange();
        guest_ = source;
        send(eap_identity_packet(EAP_REQUEST, 0));
    }

    void wps_eap_receive(byte_span eap)
    {
        if (auto name = eap_read_identity(eap)) {
            process_identity(*name);
            return;
        }
        if (!registrar_)
            return;
        eap_wsc_turn turn = wps_serve_guest(*registrar_, eap);
        if (turn.outcome == eap_wsc_outcome::ignored)
            return;
        send(turn.request);
        if (turn.outcome == eap_wsc_outcome::introduced) {
            wps_show_guest(registrar_->session);
        } else if (turn.outcome == eap_wsc_outcome::registered) {
            WIFI_LOG(LOG_INFO, "WPS Registration Protocol Completed Successfully !\n\n\n");
            finish(WPS_STATE_SUCCESS);
        } else if (turn.outcome == eap_wsc_outcome::gave_up) {
            end_exchange();
        }
    }

    // Only an enrollee may go on: a registrar would configure the network in place of joining it.
    void process_identity(std::string_view name)
    {
        end_exchange();
        if (name != eap_enrollee_identity) {
            WIFI_LOG(LOG_WARNING, "Unknown EAP Response Identity. Quitting\n");
            return;
        }
        // The user may have changed the network while it waited.
        std::optional<dlan_uap_bss_config_rec> config = wps_wlan_get_bss_config();
        if (!config)
            return;
        registrar_.emplace(eap_wsc_registrar{.session = {.device = &wps_party_defaults(),
                                                         .uuid = wps_device_uuid(),
                                                         .password = method_.password,
                                                         .password_id = method_.password_id,
                                                         .exchange = {.is_registrar = true},
                                                         .state = WPS_R_WAIT_M1,
                                                         .network = load_cred_info(*config)}});
        dh5_init(registrar_->session.exchange);
        send(eap_wsc_begin(*registrar_));
    }

    // Whoever has seen message 6 can compute the whole PIN. If no right message 7 follows, the PIN
    // must not serve again.
    void end_exchange()
    {
        loop_.remove_timeout(tx_timer, this);
        bool is_pin_known = registrar_ && registrar_->session.is_pin_revealed;
        registrar_.reset();
        if (is_pin_known && !method_.is_button())
            finish(WPS_STATE_FAILURE);
    }

    const wps_method &method_;
    const wifi_address own_;
    wps_state_t end_ = WPS_STATE_FAILURE;

    event_loop loop_;
    l2_packet_t socket_{
        loop_, uap_interface, own_,
        [this](const wifi_address &source, byte_span eapol) { wps_eapol_rx(source, eapol); }};
    wifi_address guest_{};
    std::optional<eap_wsc_registrar> registrar_;
    std::vector<std::uint8_t> last_frame_;
    unsigned silences_ = 0;  // how often it went out without an answer
};

}  // namespace

wps_state_t wps_registrar_start(const wps_method &method)
{
    std::optional<dlan_uap_bss_config_rec> config = wait_for_network();
    if (wps_user_abort())
        return WPS_STATE_CANCEL;
    if (!config || !can_admit_guests(*config))
        return WPS_STATE_FAILURE;
    if (wps_registrar_set_ie(method) != 0) {
        WIFI_LOG(LOG_ERR, "WPS Registrar failed to start\n");
        return WPS_STATE_FAILURE;
    }
    WIFI_LOG(LOG_INFO, "Wait for Enrollee to Connect.\n");
    wps_state_t end = guest_registration{method, config->mac_addr}.run();
    wps_registrar_clear_ie();
    return end;
}
