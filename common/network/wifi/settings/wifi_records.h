// wifi_records.h: the stored records of the Wi-Fi settings, and the list of networks around.
#pragma once

#include <array>
#include <cstdint>

enum wifi_intf_id_t : std::uint8_t {
    WIFI_INTF_STA,
    WIFI_INTF_UAP,       // the printer's own network
    WIFI_INTF_WFD,       // Wi-Fi Direct
    WIFI_INTF_UAP_PRI0,  // a second configuration of the printer's own network
    WIFI_INTF_NUM,
};

enum wifi_sec_mode_t : std::uint8_t {
    WIFI_SEC_OPEN,
    WIFI_SEC_WEP,
    WIFI_SEC_WPA,
    WIFI_SEC_WPA2,
    WIFI_SEC_WPA_ENTERPRISE,
    WIFI_SEC_WPA2_ENTERPRISE,
    WIFI_SEC_WPA_OR_WPA2,  // either, with the stored passphrase. Only hosts set this
};
enum wifi_enc_mode_t : std::uint8_t { WIFI_ENC_TKIP, WIFI_ENC_AES, WIFI_ENC_BOTH };
enum wifi_wep_auth_t : std::uint8_t { WIFI_WEP_OPEN, WIFI_WEP_SHARED, WIFI_WEP_AUTO };
enum wifi_comm_mode_t : std::uint8_t { WIFI_AD_HOC = 1, WIFI_INFRASTRUCTURE = 2 };
enum wifi_mac_filter_t : std::uint8_t {
    WIFI_FILTER_OFF,
    WIFI_FILTER_WHITELIST,
    WIFI_FILTER_BLACKLIST
};

constexpr unsigned wifi_wep_keys = 4;
constexpr unsigned wifi_mac_filters = 16;
constexpr unsigned wifi_ssid_field = 49;

// The settings of one interface, as they lie in flash. Texts end with a zero.
struct __attribute__((packed)) wifi_intf_info_t {
    std::uint8_t is_enabled;
    std::uint8_t mac_addr[6];
    char ssid[wifi_ssid_field];
    std::uint8_t channel;
    std::uint8_t sec_mode;       // a wifi_sec_mode_t
    std::uint8_t wpa_encr_mode;  // a wifi_enc_mode_t
    char wpa_passphrase[65];
    std::uint8_t wep_auth_mode;       // a wifi_wep_auth_t
    std::uint8_t wep_key_len;         // nobody reads it
    char wep_key[wifi_wep_keys][27];  // as characters or hexadecimal digits
    std::uint8_t wep_cur_key;
    union {
        std::uint8_t comm_mode;             // the station's: a wifi_comm_mode_t
        char ssid_prefix[wifi_ssid_field];  // the others'
    };
    std::uint8_t mac_filter_mode;                       // a wifi_mac_filter_t
    std::uint8_t mac_filter_list[wifi_mac_filters][6];  // all zero: free
    std::uint8_t wfd_enabled;                           // Wi-Fi Direct
    std::uint8_t wps_pin_enabled;
    std::uint8_t is_enabled_before_low_power;
    std::uint8_t ed_mac_lower;  // see wifi_intf_set_var_ed_mac()
    std::uint8_t ed_mac_upper;
};
static_assert(sizeof(wifi_intf_info_t) == 386);

constexpr unsigned MAX_SSID_NAMES = 75;

enum wifi_wps_flags_t : std::uint8_t {
    WIFI_WPS_SUPPORTED = 1 << 0,
    WIFI_WPS_PUSH_BUTTON = 1 << 1,
    WIFI_WPS_BUTTON_PRESSED = 1 << 2,
};

struct __attribute__((packed)) scan_entry {
    char ssid[wifi_ssid_field];  // 1 to 32 bytes as received, then zeros
    std::uint8_t bssid[6];
    std::uint8_t mode;         // always WIFI_INFRASTRUCTURE
    std::uint8_t sec_mode;     // a wifi_sec_mode_t
    std::uint8_t signal_bars;  // 1 to 5
    std::int8_t signal_dbm;    // -100 to 0
    std::uint8_t rank;         // from 1, the strongest
    std::uint8_t channel;
    std::uint8_t wps_flags;
};
struct __attribute__((packed)) scan_info {
    std::uint8_t count = 0;
    std::uint8_t always_1 = 1, always_5 = 5;  // never read
    scan_entry entries[MAX_SSID_NAMES];
};
static_assert(sizeof(scan_info) == 4653);
