// What a stranger may send to a station that registers, and to the registrar of the printer's own
// network.
//
// An input has a byte that chooses the awaited message, and then a list of:
//
//     kind (1) | length (2) | bytes
#include <cstdlib>

#include "common/network/wifi/frames/elements.h"
#include "common/network/wps/eap_wsc.h"

namespace {

constexpr wps_device_data device{.device_name = "printer", .type = {}};

// In the middle of a registration. Without a private key no session keys are computed, which would
// take a thousand times as long as all the rest.
wps_session session_in(wps_protocol_state state)
{
    return {.device = &device,
            .password = "12345670",
            .exchange = {.last_message = {0}},
            .state = state};
}

void visit_elements(byte_span data)
{
    wps_parse_attr attributes;
    if (wps_parse_msg(data, attributes) == 0 &&
        attributes.credentials().size() > wps_most_credentials)
        std::abort();
}

// Message 8 with these settings, as only somebody can make it who knows the PIN.
void read_settings(byte_span data)
{
    wps_session station = session_in(WPS_E_WAIT_M8);
    wps_message message, settings;
    settings.put(WPS_CREDENTIAL, data);
    wps_put_header(message, WPS_M8);
    message.put(WPS_ENROLLEE_NONCE, station.exchange.enrollee_nonce);
    wps_seal_encrypted_settings(station.exchange, message, std::move(settings));
    wps_put_authenticator(station.exchange, message);
    wps_enrollee_handle_message(station, WSC_OP_MSG, message.bytes());
    constexpr std::size_t longest_key = 64;
    if (station.network.ssid.size() > wifi_max_ssid || station.network.key.size() > longest_key)
        std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    enum : std::uint8_t { elements, settings, to_registrar };  // any other kind: to the station
    constexpr std::size_t longest_answer = 1500;               // fits into an Ethernet frame
    constexpr struct {
        wps_protocol_state station, registrar;
    } waiting[] = {{WPS_E_WAIT_M2, WPS_R_WAIT_M1},
                   {WPS_E_WAIT_M4, WPS_R_WAIT_M3},
                   {WPS_E_WAIT_M6, WPS_R_WAIT_M5},
                   {WPS_E_WAIT_M8, WPS_R_WAIT_M7}};
    byte_reader in{{data, size}};
    const auto &states = waiting[in.u8() % std::size(waiting)];
    eap_wsc_data station{.session = session_in(states.station), .state = EAP_WSC_MESG};
    eap_wsc_registrar registrar{.session = session_in(states.registrar)};
    registrar.session.exchange.is_registrar = true;
    while (in.left() > 3) {
        std::uint8_t kind = in.u8();
        byte_span bytes = in.bytes(in.be16());
        if (kind == elements)
            visit_elements(bytes);
        else if (kind == settings)
            read_settings(bytes);
        else if (kind == to_registrar)
            eap_wsc_serve(registrar, bytes);
        else if (eap_wsc_answer(station, bytes).size() > longest_answer ||
                 station.incoming.message.size() > eap_wsc_longest_message)
            std::abort();
    }
    // Nobody proved that he knows the PIN.
    if (!station.session.network.ssid.empty() || registrar.session.state == WPS_R_DONE)
        std::abort();
    return 0;
}
