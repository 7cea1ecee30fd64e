// wifi_setup.h: connects the printer to a Wi-Fi network at one go, as the set-up program on a USB
// host does.
#pragma once

#include <cstdint>

// As the host sends it. The texts end with a zero.
struct __attribute__((packed)) acl_wifi_setup_t {
    char ssid[33];
    std::uint8_t sec_mode;  // a wifi_sec_mode_t. WIFI_SEC_WPA_OR_WPA2 keeps the stored passphrase.
    char wpa_passphrase[65];
    std::uint8_t wep_auth_mode;  // unused
    char wep_key[4][27];
};
static_assert(sizeof(acl_wifi_setup_t) == 208);

enum wifi_setup_result : int {
    WIFI_SETUP_OK = 1,
    WIFI_SETUP_ERR_SSID = 2,
    WIFI_SETUP_ERR_WEP_KEY = 3,
    WIFI_SETUP_ERR_PASSPHRASE = 4,
    WIFI_SETUP_ERR_SECURITY = 5,
    WIFI_SETUP_ERR_NO_SUCH_SSID = 7,
    WIFI_SETUP_ERR_TIMEOUT = 8,
    WIFI_SETUP_ERR_RADIO = 11,
    WIFI_SETUP_ERR_WPS_RUNS = 12,
    WIFI_SETUP_ERR_BAD_PASSPHRASE = 13,
    WIFI_SETUP_ERR_BAD_WEP_KEY = 14,
};

// Stores the settings and waits for the connection, up to four minutes in all.
wifi_setup_result Wifi_sta_Setup(const acl_wifi_setup_t &setup);

// " K4300 Series" and the like, with the blank.
const char *wifi_oem_series_name();

void acl_wifi_init();
