// uap_events.cpp: the module's events about the printer's own network. Those about a station begin
// with
//
//     a word (2) | the station's address (6) | TLVs
#include <algorithm>

#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/w5j2/access_point/uap_config.h"
#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/commands/operations.h"
#include "common/network/wifi/w5j2/data/data_parts.h"

namespace {

constexpr std::size_t tlvs_at = 8;

wifi_address address_in(byte_span event)
{
    byte_reader in{event};
    in.skip(2);
    return wifi_read_address(in);
}

byte_span tlvs_in(byte_span event)
{
    return event.subspan(std::min(tlvs_at, event.size()));
}

// Passes the event on with its number before it, as its users expect.
void pass_on(dlan_priv_rec &priv, dlan_driver_event driver_event, byte_span event)
{
    std::vector<std::uint8_t> whole(4 + event.size());
    byte_writer out{whole};
    out.le32(dlan_adapter.event_code);
    out.bytes(event);
    wlan_raise_os_event(priv, driver_event, whole);
}

// --- the network

// 802.11n and WMM are on if the beacons say so.
void on_started(dlan_priv_rec &priv, byte_span event)
{
    priv.mac_addr = address_in(event);
    byte_span wmm;
    priv.uap_11n_active = false;
    priv.uap_pkt_fwd_flags = 0;
    wlan_visit_tlvs(tlvs_in(event), [&](std::uint16_t type, byte_span value) {
        // Bit 0 changes its meaning: the module sets it when it forwards between stations itself,
        // uap_pkt_fwd_flags has it when the printer must. Then the flags are never 0.
        constexpr std::uint8_t module_forwards = 1, printer_forwards = 1;
        if (type == WIFI_ELEMENT_HT_CAPABILITIES)
            priv.uap_11n_active = true;
        else if (type == WIFI_ELEMENT_VENDOR && byte_reader{value}.be32() == WIFI_VENDOR_WMM)
            wmm = value;
        else if (type == uap_tlv_forwarding && !value.empty())
            priv.uap_pkt_fwd_flags = value[0] & module_forwards ? 0 : value[0] | printer_forwards;
    });
    wlan_data_state &data = wlan_data_of(priv);
    data.qos_active = !wmm.empty();
    data.wmm.rank_access_categories(wmm);
    pass_on(priv, DLAN_EVENT_UAP_STARTED, event);
}

void on_active(dlan_priv_rec &priv, byte_span event)
{
    priv.link_up = true;
    pass_on(priv, DLAN_EVENT_UAP_ACTIVE, event);
}

void on_idle(dlan_priv_rec &priv, byte_span event)
{
    priv.link_up = false;
    wlan_wmm_flush_interface(priv);
    priv.peers.clear();
    pass_on(priv, DLAN_EVENT_UAP_IDLE, event);
}

// --- stations

// The elements of the station's request to associate. The module passes on the frame's control word
// (2) and body.
byte_span association_elements(byte_span event)
{
    constexpr std::uint16_t kind_bits = 0xFC;   // of the control word: a wifi_frame_kind
    constexpr std::size_t fixed_fields = 4;     // capability, listen interval
    constexpr std::size_t more_when_again = 6;  // the address of the last access point
    byte_span elements;
    bool is_first = true;
    wlan_visit_tlvs(tlvs_in(event), [&](std::uint16_t type, byte_span value) {
        byte_reader frame{value};
        std::uint16_t kind = frame.le16() & kind_bits;
        if (type != uap_tlv_association_frame || !is_first ||
            (kind != WIFI_ASSOC_REQUEST && kind != WIFI_REASSOC_REQUEST))
            return;
        is_first = false;
        frame.skip(fixed_fields + (kind == WIFI_REASSOC_REQUEST ? more_when_again : 0));
        elements = frame.rest();
    });
    return elements;
}

// The module gives the four words about a station's WAPI in the other byte order.
std::vector<std::uint8_t> swap_wapi_words(byte_span event)
{
    constexpr std::uint16_t wapi_words = 0x0167;
    constexpr std::size_t word_size = 4, words = 4;
    std::vector<std::uint8_t> swapped{event.begin(), event.end()};
    bool is_first = true;
    wlan_visit_tlvs(tlvs_in(event), [&](std::uint16_t type, byte_span value) {
        if (type != wapi_words || value.size() < words * word_size || !is_first)
            return;
        is_first = false;
        auto place = swapped.begin() + (value.data() - event.data());
        for (std::size_t i = 0; i < words; ++i)
            std::reverse(place + i * word_size, place + (i + 1) * word_size);
    });
    return swapped;
}

void on_station_joined(dlan_priv_rec &priv, byte_span event)
{
    wifi_address address = address_in(event);
    byte_span elements = association_elements(event);
    std::vector<std::uint8_t> report{address.begin(), address.end()};
    report.insert(report.end(), elements.begin(), elements.end());
    wlan_raise_os_event(priv, DLAN_EVENT_STA_JOINED, report);

    // Frames that came for it while it was away have opened queues without its abilities.
    wlan_wmm_remove_peer(priv, address);
    peer_entry &peer = wlan_peer_add(priv, address);
    byte_span ht = wifi_read_elements(elements).ht_capabilities;
    peer.wmm = !wifi_find_vendor_element(elements, WIFI_VENDOR_WMM).empty();
    peer.ht = priv.uap_11n_active && wifi_has(ht);
    if (peer.ht)
        peer.max_amsdu = wlan_max_amsdu(ht);
    for (std::size_t tid = 0; tid < wlan_tids; ++tid)
        peer.ampdu_ranks[tid] = peer.ht ? wlan_data_of(priv).ranks[tid].user : wlan_no_aggregation;
    pass_on(priv, DLAN_EVENT_FORWARD,
            priv.sec_wapi_on ? swap_wapi_words(event) : std::vector(event.begin(), event.end()));
}

void on_station_left(dlan_priv_rec &priv, byte_span event)
{
    wifi_address address = address_in(event);
    wlan_raise_os_event(priv, DLAN_EVENT_STA_LEFT, event);
    wlan_wmm_remove_peer(priv, address);
    wlan_peer_delete(priv, address);
    pass_on(priv, DLAN_EVENT_FORWARD, event);
}

// TLVs with a station's address (6), and whether it dozes (1).
void on_station_dozes(dlan_priv_rec &priv, byte_span event)
{
    wlan_visit_tlvs(event, [&](std::uint16_t type, byte_span value) {
        byte_reader in{value};
        wifi_address address = wifi_read_address(in);
        std::uint8_t state = in.u8();
        peer_entry *peer = wlan_peer_find(priv, address);
        if (type != uap_tlv_power_save || in.failed() || !peer || peer->power_save == state)
            return;
        peer->power_save = state;
        wlan_wmm_set_peer_paused(priv, address, state != 0);
    });
}

// --- the module itself

void on_awake(dlan_priv_rec &, byte_span)
{
    // While a confirmation of sleep waits for its answer, that sets the state.
    if (dlan_adapter.power_state != DLAN_SLEEP_CONFIRMED)
        wlan_reset_power_state();
}

// For events that are the same for both interfaces.
void as_for_station(dlan_priv_rec &priv, byte_span)
{
    wlan_ops_sta_process_event(priv);
}

constexpr struct uap_event {
    std::uint16_t code;
    void (*handle)(dlan_priv_rec &, byte_span event);
} events[] = {
    {WLAN_EVENT_AWAKE, on_awake},
    {WLAN_EVENT_WANTS_TO_SLEEP, as_for_station},
    {WLAN_EVENT_STATION_LEFT, on_station_left},
    {WLAN_EVENT_STATION_JOINED, on_station_joined},
    {WLAN_EVENT_UAP_STARTED, on_started},
    {WLAN_EVENT_ADDBA_REQUEST, as_for_station},
    {WLAN_EVENT_DELBA, as_for_station},
    {WLAN_EVENT_BA_TIMEOUT, as_for_station},
    {WLAN_EVENT_TX_BUFFER_SIZE, as_for_station},
    {WLAN_EVENT_UAP_IDLE, on_idle},
    {WLAN_EVENT_UAP_ACTIVE, on_active},
    {WLAN_EVENT_HOST_SLEEP_CHANGED, as_for_station},
    {WLAN_EVENT_STATION_DOZES, on_station_dozes},
    {WLAN_EVENT_FRAMES_TAKEN, as_for_station},
};

}  // namespace

void wlan_ops_uap_process_event(dlan_priv_rec &priv)
{
    auto event = std::ranges::find(events, dlan_adapter.event_code, &uap_event::code);
    if (event != std::end(events))
        event->handle(priv, dlan_adapter.event_data);
    else
        pass_on(priv, DLAN_EVENT_FORWARD, dlan_adapter.event_data);
}
