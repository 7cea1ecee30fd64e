// association.cpp: joins networks with an access point, and leaves all kinds. The module
// authenticates and associates by itself:
//
//     BSSID (6) | capability (2) | listen interval (2) | beacon period (2) | 0 (1) | TLVs
//
// It answers with the body of the association response.
#include <algorithm>

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_driver.h"
#include "common/network/wifi/w5j2/control/w5j2_control.h"
#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

constexpr std::size_t longest_response = 500;

// Returns false when the network hasn't the fixed rate that the user wants.
bool append_rates(byte_writer &out, const dlan_priv_rec &priv, const bss_entry &network)
{
    std::optional<wlan_rates> rates = wlan_common_rates_for_bss(priv, network);
    if (rates)
        wlan_append_tlv(out, WLAN_TLV_RATES, *rates);
    return rates.has_value();
}

// The module's own clock and the network's, at the moment of the beacon.
void append_timestamps(byte_writer &out, const bss_entry &network)
{
    out.le16(WLAN_TLV_TSF);
    out.le16(16);
    out.le64(network.tsf);
    out.le64(network.beacon_timestamp);
}

bool wlan_build_associate(dlan_priv_rec &priv, const dlan_command_order &, byte_writer &body)
{
    constexpr std::uint8_t no_contention[6] = {};
    const bss_entry &network = station_state.target;
    std::uint16_t capability = wlan_capability_for(network);
    constexpr std::size_t before_tlvs = 13;
    byte_writer start = body.reserve(before_tlvs);
    wlan_append_tlv(body, WLAN_TLV_SSID, as_byte_span(network.ssid));
    wlan_append_tlv(body, WLAN_TLV_DS_PARAM, {&network.channel, 1});
    wlan_append_tlv(body, WLAN_TLV_CF_PARAM, no_contention);
    if (!append_rates(body, priv, network))
        return false;
    if (priv.sec_auth_mode != DLAN_AUTH_AUTOMATIC) {
        bool has_wep = priv.sec_wep_state == WEP_ON;
        auto type = static_cast<std::uint16_t>(has_wep ? priv.sec_auth_mode : DLAN_AUTH_OPEN);
        wlan_append_tlv(body, WLAN_TLV_AUTH_TYPE, dlan_bytes_of(type));
    }
    bool uses_ht = wlan_uses_ht(network);
    if (!uses_ht)
        wlan_append_channel_band(body, network.is_5ghz(), network.channel);
    wlan_append_security(body, priv, network);
    if (uses_ht)
        wlan_ht_join_tlvs(body, priv, network);
    wlan_wmm_append_info_tlv(body, priv, network);
    if (priv.sec_wapi_on)
        wlan_append_tlv(body, WLAN_TLV_WAPI_IE, priv.sec_wapi_elem);
    if (!priv.assoc_ie_buf.empty())
        wlan_append_tlv(body, WLAN_TLV_EXTRA_IE, priv.assoc_ie_buf);
    priv.assoc_ie_buf.clear();
    append_timestamps(body, network);
    std::uint8_t band = network.band;
    if (wlan_domain_apply_region(priv, band) != 0 || wlan_domain_apply_bss(priv, &network) != 0 ||
        !wlan_spectrum_prepare_join(body, priv, capability, network))
        return false;

    // Kept for the answer, since these are cleared when an older connection ends meanwhile.
    station_state.needs_keys =
        priv.sec_wpa_on || priv.sec_rsn_on || priv.sec_chip_psk_on || priv.sec_wapi_on;
    start.bytes(network.bssid);
    start.le16(capability);
    start.le16(priv.listen_interval);
    start.le16(network.beacon_period);
    start.u8(0);
    return true;
}

// --- answers

void take_connection(dlan_priv_rec &priv)
{
    const bss_entry &network = priv.joined_bss = station_state.target;
    station_state.networks.shift_clocks(network.beacon_timestamp - network.tsf);
    priv.link_up = true;
    priv.conn_band = network.band;
    byte_span ht = wifi_read_elements(network.elements()).ht_capabilities;
    priv.max_amsdu = wifi_has(ht) ? wlan_max_amsdu(ht) : 0;
    dlan_adapter.tx_sleep_enable = dlan_adapter.tx_paused = dlan_adapter.null_frame_owed = false;

    priv.scan_held = station_state.needs_keys;  // until the handshake is done
    priv.eapol_port_open = priv.eapol_port_ctrl && !station_state.needs_keys;
    wlan_data_joined(priv, network);
}

bool wlan_ret_802_11_associate(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    byte_span response = body.rest();
    std::uint16_t capability = body.le16(), status = body.le16();
    response = response.first(std::min(response.size(), longest_response));
    priv.assoc_response.assign(response.begin(), response.end());
    if (body.failed() || status != 0) {
        if (request)
            request->result = static_cast<std::uint32_t>(capability << 16 | status);
        return false;
    }
    take_connection(priv);
    WIFI_LOG(LOG_INFO, "wlan_ret_802_11_associate\n");
    wifi_sta_set(WLAN_ASSOCIATED);
    if (!priv.scan_held)
        wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_UP);
    wlan_raise_os_event(priv, DLAN_EVENT_CONNECTED, priv.joined_bss.bssid);
    wlan_report_obss_params(priv);
    return true;
}

// BSSID (6) | reason (2)
bool build_deauthentication(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.bytes(order.data);
    body.le16(WIFI_REASON_LEAVING);
    return true;
}

bool answer_deauthentication(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *)
{
    ++dlan_adapter.cnt_deauth;
    if (std::ranges::equal(body.bytes(6), priv.joined_bss.bssid))
        wlan_reset_connection(priv);
    return true;
}

bool answer_stop(dlan_priv_rec &priv, byte_reader, dlan_request_rec *)
{
    wlan_reset_connection(priv);
    return true;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_ASSOCIATE, wlan_build_associate, wlan_ret_802_11_associate},
    {WLAN_CMD_DEAUTHENTICATE, build_deauthentication, answer_deauthentication},
    {WLAN_CMD_ADHOC_STOP, nullptr, answer_stop},
};

}  // namespace

std::span<const dlan_command_row> wlan_association_commands()
{
    return rows;
}

// --- what all joins have in common

std::uint16_t wlan_capability_for(const bss_entry &network)
{
    constexpr std::uint16_t known_bits = 0x25FF;  // to the module
    std::uint16_t capability = network.capability & known_bits;
    if (dlan_adapter.sta_band_set == WLAN_BAND_B)
        capability &= static_cast<std::uint16_t>(~WIFI_CAPABILITY_SHORT_SLOT);
    return capability;
}

void wlan_append_security(byte_writer &out, const dlan_priv_rec &priv, const bss_entry &network)
{
    auto append = [&](byte_span element) {
        if (element.size() > 2)
            wlan_append_tlv(out, element[0], element.subspan(2));
    };
    if (priv.wps_active)
        return;
    if (priv.sec_wpa_on || priv.sec_rsn_on) {
        append(priv.sec_wpa_elem);
    } else if (priv.sec_chip_psk_on) {
        append(network.vendor_element(WIFI_VENDOR_WPA));
        append(network.element(WIFI_ELEMENT_RSN));
    }
}

wlan_rates wlan_rates_active(const dlan_priv_rec &priv)
{
    if (priv.link_up)
        return priv.joined_bss.rates;
    bool is_infrastructure = priv.net_mode == WLAN_INFRASTRUCTURE;
    byte_span rates =
        wlan_rates_supported(is_infrastructure, is_infrastructure ? dlan_adapter.sta_band_set
                                                                  : dlan_adapter.adhoc_band_set);
    return {rates.begin(), rates.end()};
}

std::optional<wlan_rates> wlan_common_rates_for_bss(const dlan_priv_rec &priv,
                                                    const bss_entry &network)
{
    auto find = [](const wlan_rates &rates, std::uint8_t wanted) {
        return std::ranges::find_if(rates, [=](std::uint8_t rate) {
            return (rate & wlan_rate_without_mark) == (wanted & wlan_rate_without_mark);
        });
    };
    wlan_rates common;
    for (std::uint8_t own : wlan_rates_active(priv)) {
        auto theirs = find(network.rates, own);
        if (theirs != network.rates.end())
            common.push_back(*theirs);
    }
    auto fixed = static_cast<std::uint8_t>(station_state.data_rate);
    if (!priv.rate_auto && find(common, fixed) == common.end())
        return std::nullopt;
    return common;
}

// --- requests

int wlan_request_associate(dlan_priv_rec &priv, dlan_request_rec &request, const bss_entry &network)
{
    if (priv.net_mode != WLAN_INFRASTRUCTURE || network.mode() != WLAN_INFRASTRUCTURE)
        return request.fail(DLAN_UNSUPPORTED);
    priv.assoc_response.clear();
    station_state.target = network;
    w5j2_set_sta_target_channel(network.channel);
    return wlan_issue_command(priv, {.code = WLAN_CMD_ASSOCIATE, .action = dlan_action_set},
                              &request);
}

int wlan_request_disconnect(dlan_priv_rec &priv, dlan_request_rec *request,
                            const wifi_address &peer)
{
    if (!priv.link_up)
        return DLAN_DONE;
    if (priv.net_mode != WLAN_INFRASTRUCTURE)
        return wlan_issue_command(priv, {.code = WLAN_CMD_ADHOC_STOP}, request);
    const wifi_address &to = peer == wifi_address{} ? priv.joined_bss.bssid : peer;
    return wlan_issue_command(priv, {.code = WLAN_CMD_DEAUTHENTICATE, .data = to}, request);
}
