// core.h: the state of the W5J2's driver: the module, and its two interfaces.
//
//     Wi-Fi layer ─ control ─ ioctls ─┐
//                                     ├─ card ─ requests ─┬─ station, access_point ─ commands ─ USB
//              frames ────────────────┘                   └─ data ────────────────────────────┘
//
// There is one module. Its driver has no thread of its own: whoever brings something runs
// dlan_run_main_loop(), and only one thread at a time is in there. That one changes the state
// below; requests, too, run in their callers' threads, but one after another.
//
// State that only one folder needs is in a record of that folder. Some fields are only written:
// they are for whoever looks at the driver with a debugger.
#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/commands/bss_entry.h"
#include "common/network/wifi/w5j2/commands/records.h"
#include "common/network/wifi/wifi_log.h"

struct dlan_request_rec;

constexpr unsigned dlan_interfaces = 2;

// "UAP" stands for the printer's own network, here and in all names of the driver.
enum dlan_role : std::uint8_t { DLAN_STATION = 0, DLAN_UAP = 1 };

// --- frames on their way

// The module's ports: commands, answers and events pass the first one, frames the second.
enum dlan_port : unsigned { DLAN_COMMAND_PORT = 1, DLAN_DATA_PORT = 2 };

enum dlan_buffer_kind : std::uint8_t { DLAN_COMMAND = 1, DLAN_DATA = 2, DLAN_EVENT = 3 };
enum dlan_buffer_flag : std::uint32_t {
    DLAN_REQUEUED = 0x01,  // the data port was busy
    DLAN_OS_OWNED = 0x02,  // comes from the card, and goes back with wosl_send_done()
};

struct dlan_buffer_rec {
    std::vector<std::uint8_t> memory;
    std::size_t offset = 0, length = 0;  // of the data in `memory`

    dlan_buffer_kind kind = DLAN_DATA;
    std::uint32_t flags = 0;
    std::uint8_t if_index = 0;
    std::uint8_t priority = 0;       // 0 to 7
    std::uint32_t arrived_tick = 0;  // when it was queued last

    // The Wi-Fi layer's frame of which this is a copy; null for other frames.
    std::uint8_t *upper_frame = nullptr;
    int upper_length = 0;
    void *upper_context = nullptr;

    std::span<std::uint8_t> data() { return std::span{memory}.subspan(offset, length); }
    byte_span data() const { return byte_span{memory}.subspan(offset, length); }
    // Puts `count` bytes before the data, where they must be free, and returns all.
    std::span<std::uint8_t> push(std::size_t count)
    {
        offset -= count;
        length += count;
        return data();
    }
    // Takes bytes off the front.
    void pull(std::size_t count)
    {
        offset += count;
        length -= count;
    }
};
using dlan_buffer = std::unique_ptr<dlan_buffer_rec>;

// Room before each Ethernet frame, for the module's descriptor.
constexpr std::size_t dlan_tx_headroom = 96;
// A buffer with `length` zero bytes behind `headroom` free ones.
dlan_buffer wlan_alloc_buffer(std::size_t length, std::size_t headroom, dlan_buffer_kind kind);

// --- an interface

struct dlan_wep_key {
    std::uint32_t length = 0;
    std::uint8_t bytes[16]{};
};

// A station of the printer's own network, or of an ad hoc one.
struct peer_entry {
    wifi_address mac_addr{};
    bool wmm = false, ht = false;
    // For each priority, how much it wants a session of block acknowledgement: see wlan_tid_ranks
    // (../data/data_parts.h).
    std::uint8_t ampdu_ranks[8]{};
    std::uint16_t max_amsdu = 4096;  // in bytes
    bool has_key = false;
    std::uint8_t power_save = 0;  // not 0 while it dozes
};

enum dlan_wep_state : std::uint8_t {
    WEP_ON,
    WEP_OFF,
    WEP_KEY_CHANGED,  // not on yet: a key was stored, and none has been made current
};

enum dlan_ibss_state : std::uint8_t {
    IBSS_NONE,
    IBSS_STARTED,
    IBSS_JOINED,
    IBSS_MERGED,  // with another one, whose BSSID it has now
};

// Strength and noise in dBm, in the order in which the module tells them.
struct dlan_signal_levels {
    std::int16_t data = 0, data_noise = 0;  // of the last frame
    std::int16_t average_data = 0, average_data_noise = 0;
    std::int16_t beacon = 0, beacon_noise = 0;  // of the last one
    std::int16_t average_beacon = 0, average_beacon_noise = 0;
};

struct dlan_priv_rec {
    std::uint8_t if_index = 0;  // in dlan_adapter.ifaces: 0 station, 1 the printer's own network
    // As the module knows it: its type, and its number among those of its type.
    dlan_role if_type = DLAN_STATION;
    std::uint8_t if_number = 0;
    dlan_role if_role = DLAN_STATION;        // what it works as: always its type
    wifi_address mac_addr = wifi_broadcast;  // broadcast: not known yet

    bool link_up = false;  // associated, or in an ad hoc network; or the printer's network runs
    // For WLAN_CMD_PACKET_FILTER. What the first ones mean is the module's secret; the sources that
    // change others name them.
    std::uint16_t rx_filter_bits = 0x0013;
    wlan_bss_mode net_mode = WLAN_INFRASTRUCTURE;
    std::uint16_t tx_power_level = 0;  // in dBm
    std::uint8_t tx_power_max_dbm = 0, tx_power_min_dbm = 0;
    std::uint32_t beamform_cap = 0;  // as in the element HT capabilities
    std::uint32_t rate_fixed = 0;    // not used: see wlan_station_state::rate_bitmaps
    bool rate_auto = true;
    std::uint8_t tx_rate = 0, rx_rate = 0;  // as wlan_rate_from_index() takes them
    std::uint8_t rx_rate_flags = 0;         // a set of wlan_rate_flag

    dlan_signal_levels signal;
    std::uint16_t max_amsdu = 0;  // in bytes, of the access point; 0: it takes none

    // --- the network that the station is in

    bss_entry joined_bss;
    std::uint8_t conn_band = 0;                // a wlan_band
    std::vector<std::uint8_t> assoc_response;  // capabilities (2), status (2), id (2), elements
    std::uint16_t listen_interval = 10;        // in beacon periods

    // --- ad hoc networks

    std::uint16_t ibss_beacon_period = 100, ibss_atim_window = 0;  // in 1.024 ms
    std::uint8_t ibss_channel = 6;
    bool ibss_peer_seen = false;
    dlan_ibss_state ibss_state = IBSS_NONE;
    bool ibss_chan_stale = false;  // another channel is to be chosen
    std::uint8_t ibss_aes_key[16]{};
    std::uint8_t ibss_aes_key_len = 0;

    // --- 802.11d and 802.11h

    bool dot11d_state = false, dot11d_wanted = false;    // is on; is on at the user's wish
    bool dot11h_enabled = false, dot11h_active = false;  // may be used; is in use
    bool tx_blocked = false;                             // the network wants silence

    // --- security

    bool sec_wpa_on = false, sec_rsn_on = false, sec_wapi_on = false;
    bool sec_chip_psk_on = false;  // the module has the passphrase, and does the handshake itself
    dlan_wep_state sec_wep_state = WEP_OFF;
    std::uint32_t sec_auth_mode = DLAN_AUTH_AUTOMATIC;   // a dlan_auth_mode
    std::uint32_t sec_encrypt_mode = DLAN_ENCRYPT_NONE;  // a dlan_encrypt_mode
    dlan_wep_key sec_wep_slots[4];
    std::uint8_t sec_wep_tx_index = 0;
    std::vector<std::uint8_t> sec_wpa_elem, sec_wapi_elem;  // whole elements
    std::vector<std::uint8_t> assoc_ie_buf;                 // others for association requests
    std::vector<std::uint8_t> wps_elem_saved;               // for probe requests
    bool wps_active = false;
    bool group_key_installed = false;

    // With port control, only the handshake passes until the port is open.
    bool eapol_port_ctrl = false, eapol_port_open = false;
    // A handshake for keys is under way. Until its end there are no scans and no aggregation, and
    // the Wi-Fi layer isn't told of the link.
    bool scan_held = false;

    // --- the printer's own network

    std::deque<peer_entry> peers;
    bool uap_11n_active = false;
    // 0: the module forwards frames between stations. Otherwise bit 0 is set, and the printer
    // forwards them (../data/receive.cpp), but with bit 1 none to groups, and with bit 2 none to
    // single stations.
    std::uint8_t uap_pkt_fwd_flags = 0;
    std::uint32_t mgmt_frame_fwd_mask = 0;  // a bit for each subtype that the driver is to see

    bool is_station() const { return if_role == DLAN_STATION; }
};

peer_entry *wlan_peer_find(dlan_priv_rec &priv, const wifi_address &mac_addr);
// Returns the existing entry, if there is one.
peer_entry &wlan_peer_add(dlan_priv_rec &priv, const wifi_address &mac_addr);
void wlan_peer_delete(dlan_priv_rec &priv, const wifi_address &mac_addr);

// --- the module

enum dlan_hw_status : std::uint8_t {
    DLAN_READY,
    DLAN_INITIALISING,
    DLAN_INIT_DONE,
    DLAN_RESET,  // takes only the command that starts its functions
    DLAN_CLOSING,
    DLAN_NOT_READY,
};
enum dlan_power_state : std::uint8_t {
    DLAN_AWAKE,
    DLAN_ASKED_TO_SLEEP,
    DLAN_SLEEP_CONFIRMED,  // sent, not yet answered
    DLAN_ASLEEP,
};

// What wakes the sleeping printer: a set of conditions, a pin and a delay.
enum dlan_wake_condition : std::uint32_t {
    DLAN_WAKE_BROADCAST = 1,
    DLAN_WAKE_UNICAST = 2,
    DLAN_WAKE_EVENT = 4,  // of the module itself
    DLAN_WAKE_MULTICAST = 8,
};
constexpr std::uint32_t dlan_no_host_sleep = 0xFFFFFFFF;  // instead of conditions
constexpr std::uint32_t dlan_usual_wake_conditions =
    DLAN_WAKE_BROADCAST | DLAN_WAKE_UNICAST | DLAN_WAKE_EVENT;
// The pin and the delay are in numbers that only the module knows. With dlan_no_wake_gap, any
// transfer shows that it is awake.
constexpr std::uint8_t dlan_usual_wake_gpio = 0xFF, dlan_usual_wake_gap = 200;
constexpr std::uint8_t dlan_no_wake_gap = 0xFF;

struct dlan_adapter_rec {
    dlan_hw_status hw_status = DLAN_NOT_READY;
    bool removed = true;  // there is no module, or it is going
    dlan_priv_rec ifaces[dlan_interfaces];

    std::uint32_t fw_release = 0;  // patch, major, minor and build number, from the top byte on
    std::uint32_t fw_capabilities = 0;
    std::uint16_t antenna_count = 0;
    std::uint16_t max_custom_ie_index = 16;  // how many custom elements the module keeps
    bool radio_on = true;
    // The regions, each one of wifi_region_codes: for all bands, for 2.4 and for 5 GHz. The first
    // is 0 when the others differ.
    std::uint16_t region_id = wifi_region_us;
    std::uint8_t region_id_bg = wifi_region_us, region_id_a = wifi_region_us;
    // Sets of wlan_band.
    std::uint8_t chip_band_set = 0, adhoc_band_set = 0, sta_band_set = 0;

    // 802.11n: what the module can do, and what is used of it on 2.4 and on 5 GHz: sets of
    // dlan_ht_capability.
    std::uint32_t ht_cap_chip = 0, ht_cap_user_bg = 0, ht_cap_user_a = 0;
    std::uint8_t ht_mcs_chip = 0, ht_rx_mcs_bytes = 0;  // bits 0 to 3: how many streams it receives
    bool ibss_11n_on = false;
    dlan_second_channel ibss_sec_chan = DLAN_NO_SECOND_CHANNEL;

    // The longest transfer with a frame, in bytes: as asked for, at present, and at most.
    std::uint16_t txbuf_cfg_size = 2048, txbuf_cur_size = 2048, txbuf_max_size = 2048;

    bool scan_running = false;

    // --- the module's event that is being handled: its number, and what follows that

    std::uint16_t event_code = 0;
    std::vector<std::uint8_t> event_data;

    bool data_port_busy = false;  // it takes no frame until the next one has been written

    // --- sleep. The module dozes between beacons, and deeper while the printer sleeps.

    dlan_power_state power_state = DLAN_AWAKE;
    bool power_save_mode = true;   // it may doze
    bool sleep_confirmed = false;  // the module has answered that it sleeps
    bool wakeup_pending = false;   // not used: a module that is written to wakes by itself
    // With WLAN_REQ_SLEEP_PERIOD it also sleeps after each frame that is marked as the last.
    bool tx_sleep_gate = false;    // the module has been told a period
    bool tx_sleep_enable = false;  // and has slept since: the last frame is marked
    bool tx_paused = false;        // the last frame has been sent: nothing more until it wakes
    bool null_frame_owed = false;  // it wasn't marked, so an empty one must follow
    // It knows what wakes the printer; it watches over the network alone.
    bool host_sleep_configured = false, host_sleep_active = false;
    std::uint32_t host_sleep_conditions = dlan_usual_wake_conditions;
    std::uint8_t host_sleep_gpio = dlan_usual_wake_gpio, host_sleep_gap = dlan_usual_wake_gap;
    std::vector<std::uint8_t> hs_extra_tlv;  // behind these three in WLAN_CMD_HOST_SLEEP
    std::uint32_t cmd_timeout_count = 0;     // of commands in a row

    std::uint32_t cnt_deauth = 0, cnt_disassoc = 0, cnt_link_lost = 0;
};
extern dlan_adapter_rec dlan_adapter;

inline dlan_priv_rec &dlan_station()
{
    return dlan_adapter.ifaces[0];
}
inline dlan_priv_rec &dlan_uap()
{
    return dlan_adapter.ifaces[1];
}
// The interface with this number and type, as the module knows them. Null when there is none.
dlan_priv_rec *wlan_find_priv_by_bss(std::uint8_t if_number, std::uint8_t if_type);
