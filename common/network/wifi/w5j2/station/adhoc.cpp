// adhoc.cpp: starts and joins networks without an access point. The commands are
//
//     start: name (32) | type, always 2 | beacon period (2) | 0 | elements IBSS (8) and channel (7)
//                | 0 (2) | capability (2) | rates (14) | TLVs
//     join:  BSSID (6) | name (32) | type, always 2 | beacon period (2) | 0 (17)
//                | elements channel (7) and IBSS (8) | capability (2) | rates (14) | 0 (4) | TLVs
#include <algorithm>

#include "common/network/wifi/interface/wifi_driver.h"
#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

constexpr std::uint8_t ad_hoc_type = 2;
// In dlan_priv_rec::rx_filter_bits: 802.11g frames are announced to stations that only know
// 802.11b.
constexpr std::uint16_t protects_slow_stations = 0x2000;

void write_padded(byte_writer &out, byte_span bytes, std::size_t size)
{
    bytes = bytes.first(std::min(bytes.size(), size));
    out.bytes(bytes);
    out.fill(size - bytes.size());
}

void write_ibss_element(byte_writer &out, std::uint16_t atim_window)
{
    out.u8(WIFI_ELEMENT_IBSS);
    out.u8(2);
    out.le16(atim_window);
    out.fill(4);
}

void write_channel_element(byte_writer &out, std::uint8_t channel)
{
    out.u8(WIFI_ELEMENT_CHANNEL);
    out.u8(1);
    out.u8(channel);
    out.fill(4);
}

std::uint16_t privacy(const dlan_priv_rec &priv)
{
    bool is_on = priv.sec_wep_state == WEP_ON || priv.ibss_aes_key_len != 0 || priv.sec_wpa_on ||
                 priv.sec_chip_psk_on;
    return is_on ? WIFI_CAPABILITY_PRIVACY : 0;
}

bool set_packet_filter(dlan_priv_rec &priv, std::uint16_t bits)
{
    return wlan_issue_command(priv, {.code = WLAN_CMD_PACKET_FILTER,
                                     .action = dlan_action_set,
                                     .data = dlan_bytes_of(bits)}) != DLAN_FAILED;
}

// --- starting one

// The channel that is set, or another of the band; 0 when that has none.
std::uint8_t choose_channel(const dlan_priv_rec &priv)
{
    std::uint8_t bands = dlan_adapter.adhoc_band_set;
    std::optional<wlan_channel> channel = wlan_region_lookup_channel(bands, priv.ibss_channel);
    if (!channel)
        channel = wlan_region_lookup_channel(bands, wlan_any_channel);
    return channel ? channel->channel : 0;
}

// For 802.11n: what this station knows, and how the network uses it.
void append_ht(byte_writer &out, std::uint8_t channel)
{
    constexpr std::uint8_t any_width = 0x04;
    constexpr std::uint16_t has_non_greenfield_stations = 0x04;
    std::uint8_t secondary = dlan_adapter.ibss_sec_chan;
    wlan_ht_capabilities_tlv(out, {}, dlan_adapter.adhoc_band_set & WLAN_BANDS_5GHZ);
    out.le16(WLAN_TLV_HT_OPERATION);
    out.le16(wlan_ht_operation_size);
    out.u8(channel);
    out.u8(secondary ? secondary | any_width : 0);
    out.le16(has_non_greenfield_stations);
    out.le16(0);
    out.u8(0xFF);  // all members know MCS 0 to 7
    out.fill(15);
}

// WPA without an access point: one cipher and no key management.
void use_wpa_none(dlan_priv_rec &priv)
{
    constexpr std::uint8_t element[] = {
        0xDD, 0x16,              // id, size
        0x00, 0x50, 0xF2, 0x01,  // WPA
        0x01, 0x00,              // version
        0x00, 0x50, 0xF2, 0x04,  // the group's cipher: CCMP
        0x01, 0x00,              // number of pairwise ciphers
        0x00, 0x50, 0xF2, 0x00,  // the same cipher as the group's
        0x01, 0x00,              // number of key managements
        0x00, 0x50, 0xF2, 0x00,  // none
    };
    priv.sec_wpa_elem.assign(std::begin(element), std::end(element));
}

// The order's data is the name.
bool wlan_build_adhoc_start(dlan_priv_rec &priv, const dlan_command_order &order, byte_writer &body)
{
    std::uint8_t bands = dlan_adapter.adhoc_band_set;
    std::uint8_t channel = choose_channel(priv);
    bool protects = bands & WLAN_BAND_G && priv.rx_filter_bits & protects_slow_stations;
    if (channel == 0 || (protects && !set_packet_filter(priv, priv.rx_filter_bits)))
        return false;
    priv.ibss_channel = channel;
    std::uint16_t capability = WIFI_CAPABILITY_IBSS | privacy(priv);
    if (bands != WLAN_BAND_B)
        capability |= WIFI_CAPABILITY_SHORT_SLOT;

    write_padded(body, order.data, wifi_max_ssid);
    body.u8(ad_hoc_type);
    body.le16(priv.ibss_beacon_period);
    body.u8(0);
    write_ibss_element(body, priv.ibss_atim_window);
    write_channel_element(body, channel);
    body.le16(0);
    byte_writer capability_field = body.reserve(2);
    write_padded(body, wlan_rates_supported(false, bands), wlan_max_rates);

    std::uint8_t radio_type = bands & WLAN_BANDS_5GHZ ? 1 : 0;  // see WLAN_TLV_CHANNEL_BAND
    if (bands & WLAN_BANDS_HT)
        radio_type |= static_cast<std::uint8_t>(dlan_adapter.ibss_sec_chan << 4);
    wlan_append_channel_band(body, radio_type, channel);
    if (wlan_domain_apply_region(priv, bands) != 0)
        return false;
    wlan_spectrum_prepare_start(body, priv, capability, channel);
    if (priv.sec_chip_psk_on)
        use_wpa_none(priv);
    if ((priv.sec_wpa_on || priv.sec_chip_psk_on) && priv.sec_wpa_elem.size() > 2)
        wlan_append_tlv(body, priv.sec_wpa_elem[0], byte_span{priv.sec_wpa_elem}.subspan(2));
    if (dlan_adapter.ibss_11n_on)
        append_ht(body, channel);
    capability_field.le16(capability);

    station_state.target = {};
    station_state.target.ssid = as_text(order.data);
    station_state.target.channel = channel;
    station_state.target.capability = capability;
    station_state.target.beacon_period = priv.ibss_beacon_period;
    station_state.target.band = bands & WLAN_BANDS_2GHZ ? WLAN_BAND_G : WLAN_BAND_A;
    station_state.target.rates = wlan_rates_active(priv);
    return true;
}

// --- joining one

bool wlan_build_adhoc_join(dlan_priv_rec &priv, const dlan_command_order &, byte_writer &body)
{
    constexpr std::uint8_t wants_protection = 0x02;
    const bss_entry &network = station_state.target;
    byte_span erp = wifi_read_elements(network.elements()).erp;
    if (wifi_has(erp) && erp[0] & wants_protection &&
        !set_packet_filter(priv, priv.rx_filter_bits | protects_slow_stations))
        return false;
    std::uint16_t capability = wlan_capability_for(network) | privacy(priv);

    body.bytes(network.bssid);
    write_padded(body, as_byte_span(network.ssid), wifi_max_ssid);
    body.u8(ad_hoc_type);
    body.le16(network.beacon_period);
    body.fill(17);
    write_channel_element(body, network.channel);
    write_ibss_element(body, 0);
    byte_writer capability_field = body.reserve(2);
    write_padded(body, network.rates, wlan_max_rates);
    body.fill(4);

    wlan_append_channel_band(body, network.is_5ghz(), network.channel);
    if (wlan_domain_apply_region(priv, network.band) != 0 ||
        wlan_domain_apply_bss(priv, &network) != 0 ||
        !wlan_spectrum_prepare_join(body, priv, capability, network))
        return false;
    wlan_append_security(body, priv, network);
    if (dlan_adapter.chip_band_set & WLAN_BAND_GN)
        wlan_ht_join_tlvs(body, priv, network);
    capability_field.le16(capability);
    return true;
}

// --- answers

void begin_network(dlan_priv_rec &priv, dlan_ibss_state state)
{
    priv.joined_bss = station_state.target;
    priv.conn_band = priv.joined_bss.band;
    priv.link_up = true;
    priv.ibss_state = state;
    wlan_data_joined(priv, priv.joined_bss);
    wifi_sta_set(WLAN_ADHOC);
    wlan_raise_os_event(priv, DLAN_EVENT_CONNECTED, priv.joined_bss.bssid);
}

// Returns false, as the answer's function must.
bool fail_network(dlan_priv_rec &priv, dlan_request_rec *request)
{
    if (priv.link_up) {
        // Counts as connected, on purpose: wlan_reset_connection() reports the end.
        wifi_sta_set(WLAN_ADHOC);
        wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_DOWN);
        wlan_reset_connection(priv);
    }
    priv.joined_bss = {};
    if (request)
        request->result = DLAN_JOIN_FAILED;
    return false;
}

// 0 (3) | BSSID (6) | 0 (2) | result (1)
bool answer_start(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    body.skip(3);
    byte_span bssid = body.bytes(6);
    body.skip(2);
    std::uint8_t result = body.u8();
    if (body.failed() || result != 0)
        return fail_network(priv, request);
    std::ranges::copy(bssid, station_state.target.bssid.begin());
    begin_network(priv, IBSS_STARTED);
    return true;
}

bool answer_join(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    std::uint8_t result = body.u8();
    if (body.failed() || result != 0)
        return fail_network(priv, request);
    begin_network(priv, IBSS_JOINED);
    return true;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_ADHOC_START, wlan_build_adhoc_start, answer_start},
    {WLAN_CMD_ADHOC_JOIN, wlan_build_adhoc_join, answer_join},
};

}  // namespace

std::span<const dlan_command_row> wlan_adhoc_commands()
{
    return rows;
}

int wlan_request_adhoc_start(dlan_priv_rec &priv, dlan_request_rec &request, const dlan_ssid &ssid)
{
    if (wlan_spectrum_saw_radar())
        return request.fail(DLAN_UNSUPPORTED);
    return wlan_issue_command(
        priv, {.code = WLAN_CMD_ADHOC_START, .action = dlan_action_set, .data = ssid.name()},
        &request);
}

int wlan_request_adhoc_join(dlan_priv_rec &priv, dlan_request_rec &request,
                            const bss_entry &network)
{
    if (priv.link_up && priv.joined_bss.ssid == network.ssid && priv.joined_bss.mode() == WLAN_IBSS)
        return request.fail(DLAN_UNSUPPORTED);
    station_state.target = network;
    return wlan_issue_command(priv, {.code = WLAN_CMD_ADHOC_JOIN, .action = dlan_action_set},
                              &request);
}
