// wifi_setup.h: connects the printer to a Wi-Fi network at one go, as the set-up program on a USB
// host does.
#pragma once

#include <cstdint>

// The service commands with which a USB host has the printer join a network, and asks about the
// connection.
enum acl_wifi_code : std::uint16_t {
    acl_wifi_setup = 0xFF80,  // an acl_wifi_setup_t follows; the result is the reason of a failure
    acl_wifi_info = 0xFF81,   // an acl_wifi_info_t follows the response
};
// Registers them.
void acl_wifi_init();

// As the host sends it. The texts end with a zero.
struct __attribute__((packed)) acl_wifi_setup_t {
    char ssid[33];
    std::uint8_t sec_mode;  // a wifi_sec_mode_t. WIFI_SEC_WPA_OR_WPA2 keeps the stored passphrase.
    char wpa_passphrase[65];
    std::uint8_t wep_auth_mode;  // unused
    char wep_key[4][27];         // only the first is used
};
static_assert(sizeof(acl_wifi_setup_t) == 208);

// As the host gets it.
struct __attribute__((packed)) acl_wifi_info_t {
    std::uint8_t is_connected;
    char ssid[33];
    std::uint8_t bssid[6];       // zeros while the station isn't connected
    std::uint8_t sec_mode;       // a wifi_sec_mode_t
    std::uint8_t wep_auth_mode;  // a wifi_wep_auth_t
};
static_assert(sizeof(acl_wifi_info_t) == 42);

// The first four errors, and WIFI_SETUP_ERR_WPS_RUNS, come before anything is changed.
enum wifi_setup_result : int {
    WIFI_SETUP_OK = 1,
    WIFI_SETUP_ERR_SSID = 2,  // too long
    WIFI_SETUP_ERR_WEP_KEY = 3,
    WIFI_SETUP_ERR_PASSPHRASE = 4,
    WIFI_SETUP_ERR_SECURITY = 5,  // no such security mode
    WIFI_SETUP_ERR_NO_SUCH_SSID = 7,
    WIFI_SETUP_ERR_TIMEOUT = 8,
    WIFI_SETUP_ERR_RADIO = 11,           // the module doesn't start
    WIFI_SETUP_ERR_WPS_RUNS = 12,        // Wi-Fi Protected Setup is under way
    WIFI_SETUP_ERR_BAD_PASSPHRASE = 13,  // the network refuses it
    WIFI_SETUP_ERR_BAD_WEP_KEY = 14,
};

// Switches Wi-Fi on, stores the settings and waits for the connection, up to four minutes in all.
// The settings stay when the connection fails.
wifi_setup_result Wifi_sta_Setup(const acl_wifi_setup_t &setup);

// " K4300 Series" and the like, with the blank.
const char *wifi_oem_series_name();
