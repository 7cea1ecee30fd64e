// wifi_settings.h: the stored settings of the four Wi-Fi interfaces, of the radio, and what is
// known of the networks around.
//
// Any thread may call. A change is stored at once. Most are applied 1.75 s after the last one, by
// the configuration thread. Interface numbers are a wifi_intf_id_t; setters ignore others.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "common/network/wifi/settings/wifi_records.h"

constexpr int WIFI_VAR_ERROR = -1;
constexpr int WIFI_VAR_NOT_HERE = -12;  // the interface has no such setting

// --- whole records

// A copy of all settings of an interface; zeros for another number.
wifi_intf_info_t wifi_intf_get_info(std::uint8_t iface);

// --- single settings

// The numbers of one byte. When WIFI_IS_ENABLED, WIFI_WFD_ENABLED or WIFI_WPS_PIN_ENABLED of the
// station is set, its observers are told that it is on, or with 0 that it is off.
enum wifi_number : std::uint8_t {
    WIFI_IS_ENABLED,
    WIFI_SEC_MODE,       // a wifi_sec_mode_t
    WIFI_ENC_MODE,       // a wifi_enc_mode_t
    WIFI_WEP_AUTH_MODE,  // a wifi_wep_auth_t
    WIFI_WEP_KEY_LEN,    // only stored: the key itself tells its length
    WIFI_CHANNEL,        // isn't applied: the printer's own network reads it when it starts
    WIFI_COMM_MODE,      // a wifi_comm_mode_t, of the station only
    WIFI_WFD_ENABLED,
    WIFI_WPS_PIN_ENABLED,
    WIFI_ENABLED_BEFORE_LOW_POWER,  // isn't applied
};
std::uint8_t wifi_intf_get_var(std::uint8_t iface, wifi_number number);
void wifi_intf_set_var(std::uint8_t iface, wifi_number number, std::uint8_t value);

// The station has no prefix: its WIFI_COMM_MODE is stored in that place.
enum wifi_text : std::uint8_t { WIFI_SSID, WIFI_SSID_PREFIX, WIFI_WPA_PASSPHRASE };
std::string wifi_intf_get_text(std::uint8_t iface, wifi_text text);
// The name that a network of the printer has on the air: the prefix and the SSID, cut to
// wifi_max_ssid.
std::string wifi_network_name(std::string_view prefix, std::string_view ssid);
// What is too long for its field is cut.
void wifi_intf_set_text(std::uint8_t iface, wifi_text text, std::string_view value);
// Also secures the network, with WPA2 unless it has WPA. An empty passphrase opens it.
void wifi_intf_set_passphrase(std::uint8_t iface, std::string_view passphrase);

// Store one of the WEP keys 0 to 3, as characters or hexadecimal digits, and which of them is used.
// Return 0, or WIFI_VAR_ERROR for another index.
int wifi_intf_set_var_wep_key(std::uint8_t iface, std::uint8_t index, std::string_view key);
int wifi_intf_set_var_wep_cur_key(std::uint8_t iface, std::uint8_t index);

void wifi_intf_set_var_mac_addr(std::uint8_t iface, const std::uint8_t *six_bytes);
// The levels at which the module takes the channel for busy, as numbers that only it knows.
void wifi_intf_set_var_ed_mac(std::uint8_t iface, std::uint8_t lower, std::uint8_t upper);

// Stores the name and security of the station's network, as a scan for `wanted` has found them.
// Does nothing when another name has been set meanwhile. The security is stored only when it is WPA
// or WPA2, or, while neither is set, open or WEP. Applies nothing.
void wifi_intf_set_found_network(std::string_view wanted, const char *ssid, std::uint8_t sec_mode);

// --- keys

// 8 to 63 characters, or 64 hexadecimal digits.
bool wifi_is_passphrase(std::string_view text);
// The key that is written as 5 or 13 characters, or as 10 or 26 hexadecimal digits. Empty for any
// other text.
std::string wifi_read_wep_key(std::string_view text);
// What a user enters to join the network: its passphrase, or the WEP key in use. Empty for an open
// network.
std::string wifi_entered_key(const wifi_intf_info_t &info);
// Whether there is a key for the security mode. An open network needs none.
bool wifi_has_key(const wifi_intf_info_t &info);

// --- the address filter. Addresses are text, with any separators.

// Returns 0 when the address is in the list now, or WIFI_VAR_ERROR when it is none or the list is
// full.
int wifi_intf_add_mac_filter(std::uint8_t iface, const char *address);
void wifi_intf_remove_mac_filter(std::uint8_t iface, const char *address);
// Empties the list and switches the filter off. With an empty list, nothing changes.
void wifi_intf_flush_mac_filter(std::uint8_t iface);
unsigned wifi_intf_get_mac_filter_count(std::uint8_t iface);
// `mode` is a wifi_mac_filter_t. With an empty list, only WIFI_FILTER_OFF is taken.
void wifi_intf_set_var_mac_filter_mode(std::uint8_t iface, std::uint8_t mode);
// Whether the filter lets this station join. For drivers of modules that don't filter themselves.
bool wifi_intf_mac_filter_admits(const wifi_intf_info_t &info, const std::uint8_t *six_bytes);

// --- defaults

enum wifi_settings_group : std::uint8_t {
    wifi_is_enabled_group,
    wifi_ssid_group,
    wifi_sec_mode_group,
    wifi_enc_mode_group,
    wifi_passphrase_group,
    wifi_wep_auth_mode_group,
    wifi_wep_key_len_group,
    wifi_wep_keys_group,
    wifi_wep_cur_key_group,
    wifi_channel_group,
    wifi_comm_mode_group,
    wifi_ssid_prefix_group,
    wifi_mac_filter_mode_group,
    wifi_mac_filter_list_group,
    wifi_enabled_before_low_power_group,
    wifi_wfd_enabled_group,
    wifi_wps_pin_enabled_group,
    wifi_ed_mac_group,
    wifi_all_groups = 19,  // all but the MAC address
};
// Restores a wifi_settings_group of an interface. Returns 0, WIFI_VAR_NOT_HERE for a group that the
// interface hasn't, or WIFI_VAR_ERROR when there is no such interface.
int wifi_intf_var_restore_defaults(std::uint8_t iface, std::uint8_t group);
// The same for the radio's settings, whose table is in wifi_radio_settings.cpp.
constexpr std::uint8_t wifi_all_hw_groups = 6;
void wifi_intf_hw_var_restore_defaults(std::uint8_t group);
// Restores every setting of all interfaces and of the radio, but for the MAC addresses, the region
// and "World Wide Safe".
void wifi_intf_var_oem_restore_wireless_defaults();

// --- the radio. A change switches the module off, and on again if it is needed.

// Whether Wi-Fi is allowed at all, whatever the interfaces' own settings say.
bool wifi_intf_get_var_hw_enable();
void wifi_intf_set_var_hw_enable(bool on);
// Whether the next start switches the interfaces on or off as WIFI_ENABLED_BEFORE_LOW_POWER says,
// which clears this. Until then it changes nothing.
bool wifi_intf_get_var_saved_before_low_power();
void wifi_intf_set_var_saved_before_low_power(bool saved);

// Numbers of regions. Japan has three, for different channels.
constexpr std::uint8_t wifi_region_us = 0x10, wifi_region_canada = 0x20, wifi_region_europe = 0x30,
                       wifi_region_france = 0x32, wifi_region_japan_only_14 = 0x40,
                       wifi_region_japan_without_14 = 0x41, wifi_region_china = 0x50,
                       wifi_region_japan = 0xFF;
constexpr std::uint8_t wifi_region_spain = 0x31;  // has a name, but isn't supported
// The regions that are supported.
constexpr std::array<std::uint8_t, 8> wifi_region_codes{
    wifi_region_us,     wifi_region_canada,        wifi_region_europe,
    wifi_region_france, wifi_region_japan_only_14, wifi_region_japan_without_14,
    wifi_region_china,  wifi_region_japan};
// The stored region, or the US when that isn't supported. It is shown and logged: no module gets
// it.
std::uint8_t wifi_intf_get_var_locale();
// Returns 0, or WIFI_VAR_ERROR for a region that isn't supported.
int wifi_intf_set_var_locale(std::uint8_t region);
// "World Wide Safe", a mode of the module. It is always on when the stored region isn't supported.
bool wifi_intf_get_var_wws();
void wifi_intf_set_var_wws(bool world_wide_safe);

// --- what is known now, and isn't stored

// The networks that the last scan found.
void wifi_intf_get_var_scan_info(scan_info *found);
void wifi_intf_set_var_scan_info(const scan_info &found);
// Whether a scan is running.
bool wifi_intf_get_scan_state();
void wifi_intf_set_scan_state(bool scanning);

// Whether the last search before joining has found a network of the station's name.
bool is_ssid_exist_wifi();
void set_ssid_exist_wifi(bool exists);

// Fills the buffer with random letters and digits, and a zero at the end.
void wifi_intf_random_alnum(char *buffer, std::size_t size);

// Loads the settings. Called once, at the start.
void wifi_intf_var_init();
// Registers OID_WIFI_INTF_*.
void wifi_oids_init();
// The result of setting an OID of the station while a print job comes over Wi-Fi: the station would
// drop its connection.
constexpr int wifi_is_in_use = -1002;
