#include "common/network/wifi/arvo2100/wps/wps_client.h"

#include <algorithm>
#include <memory>

#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/arvo2100/wpa/wpa_client.h"
#include "common/network/wps/eap_wsc.h"
#include "common/network/wps/station_network.h"
#include "common/network/wps/wps.h"
#include "common/network/wps/wps_model.h"
#include "common/system/platform/product.h"

namespace {

constexpr unsigned after_success_s = 3, after_failure_s = 1;  // until the station leaves
constexpr std::uint8_t scan_interval_s = 2;

const wps_device_data &own_device()
{
    const char *model = "", *number = "";
    wps_get_model_name(&model);
    wps_get_model_number(&number);
    static wps_device_data device;  // a session keeps a pointer to it
    device = {.device_name = model,
              .manufacturer = product.maker,
              .model_name = model,
              .model_number = number,
              .serial_number = "60718293",  // all printers send this one
              .type = wps_printer_type,
              .os_version = 1,
              .config_methods = WPS_METHOD_PHYSICAL_BUTTON | WPS_METHOD_PHYSICAL_DISPLAY};
    return device;
}

// A radio whose registrar waits. Those of one router show the same UUID, and count once.
struct waiting_registrar {
    wifi_address bssid;
    std::vector<std::uint8_t> uuid;  // from its probe response
};

enum wps_mode : std::uint8_t { WPS_MODE_NONE, WPS_MODE_PBC, WPS_MODE_PIN };

struct {
    wps_mode mode = WPS_MODE_NONE;
    std::string pin;
    std::unique_ptr<eap_wsc_data> transport;  // since the association
    bool is_stored = false;                   // the network is in the settings
    std::vector<waiting_registrar> registrars;
} client;

std::uint16_t password_id()
{
    return client.mode == WPS_MODE_PBC ? WPS_PASSWORD_BUTTON : WPS_PASSWORD_PIN;
}

// A registrar that was told a PIN doesn't serve those who come for the button.
bool may_serve(const wps_parse_attr &registrar)
{
    bool wants_button = registrar.number(WPS_DEV_PASSWORD_ID) == WPS_PASSWORD_BUTTON;
    return !registrar.has(WPS_DEV_PASSWORD_ID) || wants_button == (client.mode == WPS_MODE_PBC);
}

void wpas_wps_timeout(void *vif, std::uintptr_t);
void wpa_wps_done(void *vif, std::uintptr_t);

void finish(arvowifi_vif &vif, wps_state_t state)
{
    if (client.mode == WPS_MODE_NONE)
        return;
    arvowifi_eloop_cancel_timeout(wpas_wps_timeout, &vif);
    arvowifi_eloop_cancel_timeout(wpa_wps_done, &vif);
    client = {};
    vif.wps_running = false;
    arvowifi_sta_leave(vif);
    vif.config = {};
    wps_ended(vif.id, state);
}

void wpas_wps_timeout(void *vif, std::uintptr_t)
{
    WIFI_LOG(LOG_INFO, "WPS: Requested operation timed out \n");
    finish(*static_cast<arvowifi_vif *>(vif), WPS_STATE_TIMEOUT);
}

void wpa_wps_done(void *vif, std::uintptr_t)
{
    WIFI_LOG(LOG_INFO, "wpa_wps_done\n");
    finish(*static_cast<arvowifi_vif *>(vif),
           client.is_stored ? WPS_STATE_SUCCESS : WPS_STATE_FAILURE);
}

void start(arvowifi_vif &vif, wps_mode mode, std::string_view pin)
{
    arvowifi_sta_leave(vif);
    client = {};
    client.mode = mode;
    client.pin = pin;
    vif.config = {};
    vif.wps_running = true;
    vif.connecting = true;
    vif.scan_retry_interval = scan_interval_s;
    arvowifi_eloop_cancel_timeout(wpa_wps_done, &vif);
    arvowifi_eloop_cancel_timeout(wpas_wps_timeout, &vif);
    arvowifi_eloop_register_timeout(wps_walk_time_s, 0, wpas_wps_timeout, &vif);
    wps_begin_walk(wps_walk_time_s);
    // If it can't begin now, it is tried again.
    arvowifi_sta_scan(vif);
}

// A registrar may also tell networks of another band, which the module can't hear.
const wps_credential &choose(const arvowifi_vif &vif, const std::vector<wps_credential> &told)
{
    auto own = std::ranges::find(told, as_text(vif.config.name()), &wps_credential::ssid);
    return own == told.end() ? told.back() : *own;
}

// The registration has ended. The station stays for a moment, so that its last message still leaves
// and the registrar can say goodbye.
void end_soon(arvowifi_vif &vif)
{
    const wps_session &session = client.transport->session;
    if (session.state == WPS_E_FINISHED)
        client.is_stored = wps_store_network(choose(vif, session.networks)) == 0;
    vif.connecting = false;
    arvowifi_eloop_cancel_timeout(wpas_wps_timeout, &vif);
    arvowifi_eloop_register_timeout(client.is_stored ? after_success_s : after_failure_s, 0,
                                    wpa_wps_done, &vif);
}

}  // namespace

int wpas_wps_start_pbc(arvowifi_vif &vif)
{
    start(vif, WPS_MODE_PBC, wps_button_password);
    return 0;
}

int wpas_wps_start_pin(arvowifi_vif &vif, std::string_view pin)
{
    if (pin.size() != wps_pin_digits) {
        WIFI_LOG(LOG_INFO, "WPS: wpas_wps_start_pin, pin code has %lu characters.\n", pin.size());
        return -1;
    }
    start(vif, WPS_MODE_PIN, pin);
    return 0;
}

int wpas_wps_cancel(arvowifi_vif &vif)
{
    if (client.mode == WPS_MODE_NONE)
        return -1;
    // A network that is stored already stays.
    finish(vif, client.is_stored ? WPS_STATE_SUCCESS : WPS_STATE_CANCEL);
    return 0;
}

// --- for `wpa` and `station`

bool wps_note_registrar(arvowifi_vif &vif, const wifi_address &bssid, byte_span element)
{
    wps_parse_attr attributes;
    if (element.size() < wps_vendor_size ||
        wps_parse_msg(element.subspan(wps_vendor_size), attributes) != 0 || !may_serve(attributes))
        return false;
    if (vif.wps_found == 0)
        client.registrars.clear();
    auto known = std::ranges::find(client.registrars, bssid, &waiting_registrar::bssid);
    if (known == client.registrars.end())
        known = client.registrars.insert(known, {bssid, {}});
    if (byte_span uuid = attributes[WPS_UUID_E]; !uuid.empty())
        known->uuid.assign(uuid.begin(), uuid.end());
    vif.wps_found = 0;
    for (auto one = client.registrars.begin(); one != client.registrars.end(); ++one) {
        auto is_same = [&](const waiting_registrar &other) {
            return !one->uuid.empty() && other.uuid == one->uuid;
        };
        if (std::none_of(client.registrars.begin(), one, is_same))
            ++vif.wps_found;
    }
    return true;
}

void wps_session_overlap(arvowifi_vif &vif)
{
    finish(vif, WPS_STATE_SESSION_OVERLAP);
}

void wps_client_associated(arvowifi_vif &vif)
{
    client.transport = std::make_unique<eap_wsc_data>(
        eap_wsc_data{.session = {.device = &own_device(),
                                 .uuid = wps_uuid_from_mac(vif.mac_addr),
                                 .password = client.pin,
                                 .password_id = password_id(),
                                 .exchange = {.enrollee_mac = vif.mac_addr}}});
    wpa_eapol_send(vif, EAPOL_START);
}

void wps_client_release(arvowifi_vif &vif)
{
    finish(vif, WPS_STATE_FAILURE);
}

bool wps_client_is_finished()
{
    return !client.transport || client.transport->state == EAP_WSC_ENDED;
}

std::vector<std::uint8_t> eap_wsc_process(arvowifi_vif &vif, byte_span eap)
{
    if (!client.transport)
        return {};
    bool was_finished = wps_client_is_finished();
    std::vector<std::uint8_t> answer = eap_wsc_answer(*client.transport, eap);
    if (!was_finished && wps_client_is_finished())
        end_soon(vif);
    return answer;
}

std::vector<std::uint8_t> wps_probe_request_ie(arvowifi_vif &vif)
{
    if (client.mode == WPS_MODE_NONE || !vif.is_station())
        return {};
    return wps_build_probe_request_ie(own_device(), wps_uuid_from_mac(vif.mac_addr), password_id());
}

std::vector<std::uint8_t> wps_assoc_request_ie(arvowifi_vif &vif)
{
    if (client.mode == WPS_MODE_NONE || !vif.is_station())
        return {};
    return wps_build_assoc_request_ie(own_device());
}
