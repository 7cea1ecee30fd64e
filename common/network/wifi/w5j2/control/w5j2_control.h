// w5j2_control.h: between the Wi-Fi layer and the driver of a W5J2, which is a whole MAC: it takes
// requests of the Linux wireless extensions, and private commands.
//
// The driver hands its entries over when the firmware runs, and takes them back when the module has
// gone. Both calls are made in the host stack's thread.
#pragma once

#include <cstdint>
#include <span>

#include "common/network/wifi/settings/wifi_records.h"

struct tx_mutex;

// A request as <linux/wireless.h> has it, but with a longer name and this processor's pointers.
struct wireless_request {
    char name[64] = {};  // "dlan0", the station, or "uap0", the printer's own network
    union {
        struct {
            void *pointer;
            std::uint16_t length;
            std::uint16_t flags;  // the sub-command of a private command
        } data = {};
        struct {
            std::int32_t mantissa;
            std::int16_t exponent;
            std::uint8_t index;
            std::uint8_t flags;
        } frequency;
        struct {
            std::int32_t value;
            std::uint8_t fixed;
            std::uint8_t disabled;
            std::uint16_t flags;
        } parameter;
        struct {
            std::uint8_t length, family;  // 1: Ethernet
            std::uint8_t bytes[14];
        } address;
        std::uint32_t mode;
        char text[16];
    };
};

// The station interface, as the driver knows it.
struct w5j2_station {
    std::uint8_t mac_addr[6];
    std::uint8_t bssid[6];
    bool link_up;
    bool is_ad_hoc;
    bool ibss_peer_seen;  // there is somebody else in the ad hoc network
};

struct w5j2_supplicant_config {
    char ssid[52];
    std::uint32_t encryption_mode;  // a wifi_enc_mode_t
    char passphrase[65];
    bool is_enabled;  // the supplicant joins the network, and does its handshakes
};

// Entries that return an int give 0, or another number when they fail.
struct w5j2_driver {
    // A request of the wireless extensions to the station. Returns 0 or a negative error.
    int (*request)(std::uint32_t number, wireless_request &request);
    // A private command, to the interface that the request names: see w5j2_command() (w5j2_shim.h).
    int (*command)(std::uint32_t number, wireless_request &request);
    void (*get_station)(w5j2_station &station);
    void (*get_mac_addr)(std::uint8_t vif, std::uint8_t *six_bytes);
    void (*switch_off_802_11d)();
    // SupConfig(), see ../supplicant/supplicant.h
    int (*configure_supplicant)(const w5j2_supplicant_config &config);
    // The element RSN or WPA, whole, for the next association requests. Returns 0 or an error.
    int (*set_wpa_ie)(std::span<const std::uint8_t> element);
    // Off makes the station forget that element. The supplicant does so while it keeps away from a
    // network in which somebody forges TKIP frames.
    void (*set_wpa_enabled)(bool enabled);
    // Any network may be joined, and without a key, while a session of Wi-Fi Protected Setup is on.
    void (*set_wps_session)(bool on);
    // wlan_set_assoc_elem(), see ../station/station.h
    int (*set_assoc_element)(std::span<const std::uint8_t> element);
    // wps_main(), see ../wps/w5j2_wps.h
    int (*run_wps)(std::uint8_t vif, const char *ssid, const char *pin);

    // The printer's own network.
    int (*configure_access_point)(const wifi_intf_info_t &settings);
    int (*switch_access_point)(bool on);

    // For the entries send, is_busy, set_multicast and run of wifi_chip (../../chip.h), which says
    // what they do.
    int (*send)(std::uint8_t vif, std::uint8_t *frame, int length, void *context);
    bool (*has_queued_frames)(std::uint8_t vif);
    int (*set_multicast)(std::uint8_t vif, const std::uint8_t *addresses, unsigned count);
    void (*run_main_loop)();
};
// The record must stay, also after w5j2_control_stop().
void w5j2_control_start(const w5j2_driver &driver);
void w5j2_control_stop();

// Held by whoever scans, until he has read the table of networks, and by whoever joins one of them:
// each scan empties the table first, and the module passes over a scan while another one runs.
tx_mutex &wlan_scan_lock();

// The channel of the network that the station is joining. The printer's own network moves there
// when the station can't join from another channel.
void w5j2_set_sta_target_channel(std::uint8_t channel);
// Returns that channel, or 0 when there is none, and forgets it.
std::uint8_t w5j2_take_sta_target_channel();
