// records.h: what the parts of the W5J2's driver hand to each other, and to its users, as bytes.
// Numbers are little-endian.
#pragma once

#include <cstdint>

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/frames/headers.h"

struct dlan_ssid {
    std::uint32_t length = 0;
    std::uint8_t bytes[32]{};

    byte_span name() const { return {bytes, length < sizeof bytes ? length : sizeof bytes}; }
};

// The network to find or to join.
struct dlan_network {
    dlan_ssid ssid;
    wifi_address bssid{};
    std::uint8_t spare[2]{};
    std::uint32_t table_index_plus_one = 0;  // in wlan_scan_table(); 0: go by name and address
};
static_assert(sizeof(dlan_network) == 48);

// How an interface is connected. Of the printer's own network, most fields are 0.
struct dlan_connection_info {
    std::uint32_t net_mode;  // a wlan_bss_mode
    dlan_ssid ssid;
    std::uint32_t table_index_plus_one;  // in wlan_scan_table(); 0: isn't there
    std::uint32_t channel;
    std::uint8_t band, spare[3];  // a wlan_band
    std::uint32_t region;         // as the module numbers them
    std::uint32_t media_connected;
    std::uint32_t radio_on;
    std::uint32_t max_power_dbm, min_power_dbm;
    std::uint32_t ibss_state;  // a dlan_ibss_state
    std::int32_t noise_floor;  // in dBm
    std::uint32_t wep_on;
    std::uint32_t host_sleep_configured;
    wifi_address bssid;
    std::uint8_t descriptor_bytes[2];  // 0
    std::uint16_t listen_interval;     // in beacon periods
    std::uint16_t association_id;
    std::uint8_t rates[32];  // in 500 kbit/s, 14 at most
};
static_assert(sizeof(dlan_connection_info) == 132);

// Limits of the settings for retries, and for the lengths in bytes above which a frame is announced
// (RTS) or sent in fragments.
constexpr std::uint32_t dlan_most_retries = 14, dlan_largest_rts = 2347,
                        dlan_smallest_fragment = 256, dlan_largest_fragment = 2346;

// --- scans

// A scan that a user plans.
struct __attribute__((packed)) user_scan_config {
    std::uint8_t keep_previous;  // the results of earlier scans stay
    std::uint8_t bss_mode;       // a wlan_bss_mode; 0: the default
    std::uint8_t probes;         // on each channel; 0: the default
    std::uint8_t reserved;
    wifi_address bssid;  // zeros: any
    struct {
        char text[33];
        std::uint8_t max_length;
    } ssids[10];  // until one has neither text nor length
    // Until one has the number 0. When that is the first, the region's channels are scanned, or
    // with 0x80 or 0x81 as its radio only those at 2.4 GHz or at 5 GHz.
    struct __attribute__((packed)) {
        std::uint8_t number;
        std::uint8_t radio;      // 0: 2.4 GHz, 1: 5 GHz
        std::uint8_t scan_type;  // a wlan_scan_type; 0: the default
        std::uint8_t reserved;
        std::uint32_t time_ms;  // 0: the default
    } channels[50];
};
static_assert(sizeof(user_scan_config) == 750);
// A passive scan only listens.
enum wlan_scan_type : std::uint8_t { WLAN_SCAN_ACTIVE = 1, WLAN_SCAN_PASSIVE = 2 };

// Places in requests for scans: the dlan_ssid of WLAN_REQ_SCAN_FOR_SSID, and the user_scan_config
// of WLAN_REQ_SCAN_BY_PLAN.
constexpr std::size_t scan_ssid_at = 12, scan_plan_at = 8;

// --- places in WLAN_REQ_MULTICAST_LIST: a dlan_multicast_mode, the number of groups, and their
// addresses

namespace dlan_multicast_list {
constexpr std::size_t mode_at = 4, count_at = 8, addresses_at = 12;
}  // namespace dlan_multicast_list

enum dlan_multicast_mode : std::uint32_t {
    DLAN_ALL_FRAMES = 1,  // promiscuous
    DLAN_LISTED_GROUPS = 2,
    DLAN_ALL_GROUPS = 4,
};
constexpr std::uint32_t dlan_most_groups = 32;

// --- keys

enum dlan_auth_mode : std::uint32_t {
    DLAN_AUTH_OPEN = 0,
    DLAN_AUTH_SHARED_KEY = 1,
    DLAN_AUTH_NETWORK_EAP = 0x80,
    DLAN_AUTH_AUTOMATIC = 0xFF,
};
enum dlan_encrypt_mode : std::uint32_t {
    DLAN_ENCRYPT_NONE,
    DLAN_ENCRYPT_WEP_40,
    DLAN_ENCRYPT_TKIP,
    DLAN_ENCRYPT_CCMP,
    DLAN_ENCRYPT_WEP_104,
};

constexpr std::uint32_t dlan_wep40_key_size = 5, dlan_wep104_key_size = 13;
// In the index of a dlan_key: a bit of pairwise keys, and what stands for the WEP key in use.
constexpr std::uint32_t dlan_pairwise_key = 0x40000000;
constexpr std::uint32_t dlan_current_wep_key = 255;

struct dlan_key {
    std::uint32_t disable;       // switch WEP off
    std::uint32_t remove;        // WEP: empty the slot
    std::uint32_t index;         // WEP: 0 to 3, or the current one; else with dlan_pairwise_key
    std::uint32_t make_current;  // WEP: send with this one
    std::uint32_t length;
    std::uint8_t bytes[32];
    wifi_address peer;  // broadcast: a group key
    std::uint8_t spare[2];
    std::uint32_t is_wapi;
    std::uint8_t wapi_packet_number[16];
};
static_assert(sizeof(dlan_key) == 80);

// --- credentials for the module's own supplicant, as WLAN_REQ_PASSPHRASE has them

enum dlan_credential_kind : std::uint16_t {
    DLAN_CREDENTIAL_PASSPHRASE = 1,
    DLAN_CREDENTIAL_PMK = 2,
    DLAN_CREDENTIAL_NONE = 3,     // to set: removes what the network has
    DLAN_CREDENTIAL_UNKNOWN = 4,  // to get: whatever the network has
};

// Places in the request's payload. A passphrase has its length first; a PMK stands there alone.
namespace dlan_credential {
constexpr std::size_t ssid_length_at = 4, ssid_at = 8, bssid_at = 40, kind_at = 46;
constexpr std::size_t passphrase_length_at = 48, passphrase_at = 52, pmk_at = 48;
constexpr std::size_t ssid_size = 32, bssid_size = 6, passphrase_size = 64, pmk_size = 32;
}  // namespace dlan_credential

// --- an element for association requests, or TLVs that the module gets with the settings of host
// sleep, as WLAN_REQ_GENERIC_IE has them: places in its payload, and the two kinds

namespace dlan_generic_ie {
constexpr std::size_t kind_at = 4, length_at = 8, bytes_at = 12;
constexpr std::uint32_t for_association = 0, for_host_sleep = 1;
}  // namespace dlan_generic_ie

// --- traffic streams, which WLAN_REQ_TS_ADD and WLAN_REQ_TS_DELETE describe with a TSPEC:
//
//     to add one:     result (4) | time limit in ms (4) | status (4) | token (1) | length (1)
//                     | TSPEC
//     to delete one:  result (4) | reason (4) | length (1) | TSPEC

// Places in the payload of each request.
namespace dlan_ts_add {
constexpr std::size_t result_at = 4, time_limit_at = 8, status_at = 12, token_at = 16,
                      length_at = 17, tspec_at = 18;
}  // namespace dlan_ts_add
namespace dlan_ts_delete {
constexpr std::size_t result_at = 4, reason_at = 8, length_at = 12, tspec_at = 13;
}  // namespace dlan_ts_delete

// --- places in WLAN_REQ_EEPROM: offset and number of bytes (2 each), and in the answer the bytes

namespace dlan_eeprom {
constexpr std::size_t offset_at = 4, count_at = 6, bytes_at = 8;
}  // namespace dlan_eeprom

// --- the printer's own network

// The enumerations uap_... are in ../access_point/uap_config.h.
struct dlan_uap_bss_config_rec {
    wifi_address mac_addr;
    std::uint8_t spare_6[2];
    dlan_ssid ssid;
    std::uint8_t ssid_broadcast;  // 0: hidden
    std::uint8_t reserved_45;
    std::uint8_t dtim_period;  // in beacon periods
    std::uint8_t spare_47;
    std::uint16_t beacon_period;                  // in 1.024 ms
    std::uint8_t rates[14];                       // in 500 kbit/s; bit 7: each station must have it
    std::uint16_t tx_data_rate, group_data_rate;  // the same; 0: automatic
    std::uint8_t tx_power_dbm;
    std::uint8_t tx_antenna, rx_antenna;  // 0 or 1
    std::uint8_t packet_forwarding;       // 1: the module forwards between stations
    std::uint16_t max_stations;
    std::uint16_t filter_mode;  // a wifi_mac_filter_t
    std::uint16_t filter_count;
    wifi_address filter[16];
    std::uint8_t spare_174[2];
    std::uint32_t station_age_out, ps_station_age_out;  // in a unit that only the module knows
    std::uint16_t rts_threshold, fragmentation_threshold, retry_limit, spare_190;
    std::uint32_t pairwise_timeout, pairwise_retries, group_timeout, group_retries;
    std::uint8_t preamble;     // 0 automatic, 1 short, 2 long
    std::uint8_t band_config;  // bit 0 5 GHz, bits 4 and 5 second channel, bit 6 automatic channel
    std::uint8_t channel, spare_211;
    std::uint16_t auth_mode;       // a dlan_auth_mode
    std::uint16_t protocol;        // a set of uap_protocol
    std::uint16_t key_management;  // a set of uap_key_management
    struct {
        std::uint8_t index, is_default;
        std::uint16_t length;
        std::uint8_t bytes[26];
    } wep_keys[4];
    std::uint8_t spare_338[2];
    std::uint8_t wpa_ciphers, wpa2_ciphers, group_cipher;  // sets of uap_cipher
    std::uint8_t rsn_replay_protection;
    std::uint32_t passphrase_length;
    char passphrase[64];
    std::uint32_t group_rekey_seconds;
    std::uint32_t mgmt_forwarding_mask;  // a bit for each subtype that the printer is to see
    // The element HT capabilities.
    std::uint16_t ht_capabilities;
    std::uint8_t ampdu_parameters, mcs_set[16], ht_spare[10];
    std::uint8_t coexistence;  // of networks with 20 and with 40 MHz
    std::uint16_t key_management_option;
    std::uint8_t spare_452[4];
    std::uint32_t channel_count;
    struct {
        std::uint8_t number, flags;  // UAP_5GHZ, or 0
    } channels[165];
    // The WMM parameter element.
    std::uint8_t wmm_header[6], qos_info, reserved_797;
    struct {
        std::uint8_t aci_aifsn, ecw;
        std::uint16_t txop_limit;
    } access_categories[4];  // best effort, background, video, voice
    std::uint8_t spare_814[2];
};
static_assert(sizeof(dlan_uap_bss_config_rec) == 816);

// --- elements that the module adds to frames

// For masks that have a bit for each subtype of management frames.
constexpr std::uint16_t dlan_frame_bit(wifi_frame_kind kind)
{
    return static_cast<std::uint16_t>(1 << (kind >> 4));
}
constexpr std::uint16_t dlan_all_frames = 0xFFFF;

constexpr std::uint16_t CUSTOM_IE_AUTO_INDEX = 0xFFFF;
constexpr std::size_t DLAN_CUSTOM_IE_HDR_SIZE = 6;
constexpr std::uint16_t DLAN_CUSTOM_IE_TYPE = 0x0169;

struct custom_ie_entry {
    std::uint16_t index;       // of the module's slot; CUSTOM_IE_AUTO_INDEX: one that has room
    std::uint16_t frame_mask;  // bits of dlan_frame_bit(); 0: removes it
    std::uint16_t ie_length;
    std::uint8_t ie_bytes[256];
};
static_assert(sizeof(custom_ie_entry) == DLAN_CUSTOM_IE_HDR_SIZE + 256);

// In a request and in a command, the entries have only as many bytes as they need.
struct custom_ie_list {
    std::uint16_t tlv_type;     // DLAN_CUSTOM_IE_TYPE
    std::uint16_t list_length;  // of all entries, in bytes
    custom_ie_entry entries[4];
};
static_assert(sizeof(custom_ie_list) == 1052);

// Begins a list of that form. `length` is that of all entries.
inline void dlan_begin_custom_ies(byte_writer &out, std::size_t length)
{
    out.le16(DLAN_CUSTOM_IE_TYPE);
    out.le16(static_cast<std::uint16_t>(length));
}
// Writes an entry. `elements` may be empty.
inline void dlan_append_custom_ie(byte_writer &out, std::uint16_t index, std::uint16_t frame_mask,
                                  byte_span elements)
{
    out.le16(index);
    out.le16(frame_mask);
    out.le16(static_cast<std::uint16_t>(elements.size()));
    out.bytes(elements);
}

// --- signals: what the module has measured, in dBm. WLAN_REQ_SIGNAL has a bit for each value that
// there is (2), and a dlan_signal.

// The places in each part of a dlan_signal.
enum dlan_signal_source : std::size_t {
    DLAN_LAST_BEACON,
    DLAN_AVERAGE_BEACON,
    DLAN_LAST_DATA,
    DLAN_AVERAGE_DATA,
};
struct dlan_signal {
    std::int16_t strength[4], above_noise[4], noise[4];
};
static_assert(sizeof(dlan_signal) == 24);
constexpr std::size_t dlan_signal_at = 6;  // its place in the request

// --- places in WLAN_REQ_FW_INFO: dlan_adapter_rec::fw_release, the interface's address, and of the
// station also ht_mcs_chip (1)

namespace dlan_fw_info {
constexpr std::size_t release_at = 4, address_at = 8, mcs_at = 14;
}  // namespace dlan_fw_info

// --- the second channel of an ad hoc network, as WLAN_REQ_BANDS and the module number it

enum dlan_second_channel : std::uint8_t {
    DLAN_NO_SECOND_CHANNEL = 0,
    DLAN_SECOND_CHANNEL_ABOVE = 1,
    DLAN_SECOND_CHANNEL_BELOW = 3,
};

// --- places in WLAN_REQ_HOST_SLEEP: whether the module is told (1), or the values only stored (0);
// what wakes the printer; the pin, and the delay

namespace dlan_host_sleep {
constexpr std::size_t apply_at = 4, conditions_at = 8, gpio_at = 12, gap_at = 16;
}  // namespace dlan_host_sleep

// --- places in WLAN_REQ_UAP_PS_MODE, which says how the module sleeps as an access point: which of
// the others are there (2), the mode (2), and two groups of values (12 each)

namespace dlan_access_point_sleep {
constexpr std::size_t flags_at = 4, mode_at = 6, ctwindow_at = 8, inactivity_at = 20;
constexpr std::size_t group_size = 12;
}  // namespace dlan_access_point_sleep

// --- places in WLAN_REQ_IDLE_TIMERS (2 bytes each): the period of the printer's signs of life, in
// units of 100 ms, and 1 to end them; a period and a value that only the module reads, and 1 to end
// that period

namespace dlan_idle_timers {
constexpr std::size_t period_at = 4, end_at = 6;
constexpr std::size_t module_period_at = 8, module_value_at = 10, module_end_at = 12;
constexpr std::uint16_t keep_period = 0xFFFF;
}  // namespace dlan_idle_timers

// --- places in WLAN_REQ_RATE_CONFIG: whether the rate is automatic, whether it is given by its
// number (0) or in 500 kbit/s (1), and the rate

constexpr std::size_t rate_automatic_at = 4, rate_kind_at = 8, rate_value_at = 12;
constexpr std::uint32_t rate_in_half_megabits = 1;  // the second kind

// --- places in WLAN_REQ_TX_POWER: whether the module chooses the power, and the power

constexpr std::size_t power_automatic_at = 4, power_dbm_at = 8;

// --- places in WLAN_REQ_BANDS: sets of wlan_band for the station and for ad hoc networks, the
// channel of those and their dlan_second_channel, and in an answer all bands of the module

namespace dlan_bands {
constexpr std::size_t station_at = 4, adhoc_at = 8, adhoc_channel_at = 12,
                      adhoc_second_channel_at = 16, module_at = 20;
}  // namespace dlan_bands

// --- places in WLAN_REQ_SCAN_SETTINGS: see wlan_scan_settings (../station/station_parts.h)

namespace dlan_scan_settings {
constexpr std::size_t type_at = 4, mode_at = 8, probes_at = 12, specific_ms_at = 16,
                      active_ms_at = 20, passive_ms_at = 24;
}  // namespace dlan_scan_settings
