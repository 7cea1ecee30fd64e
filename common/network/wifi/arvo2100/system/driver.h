// driver.h: the records of the ARVO2100's driver: the module, and its two interfaces.
//
//     Wi-Fi layer ─ control ─┬─ station ──────┬─ data ─────┬─ transport ─ USB
//                            ├─ access_point ─┤            │
//                            └─ wpa, wps ─────┴─ messages ─┘
//
// Two threads work in the driver. The event thread (events.h) owns the state of the interfaces:
// joining, stations, keys, scans. The bottom half (transport/transport.h) moves frames and messages
// between the module and everybody else, and must never wait for the module's answer. What both use
// is in `data`, and its functions may be called by any thread.
#pragma once

#include <vector>

#include "common/network/wifi/chip.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/frames/headers.h"
#include "common/network/wifi/keys/refusals.h"
#include "common/network/wifi/wifi_log.h"

struct arvo_supplicant_t;
struct apsecd_ap;

enum arvo_iftype : std::uint8_t { ARVO_STATION = 0, ARVO_ACCESS_POINT = 1, ARVO_DOWN = 6 };
enum arvo_join_status : std::uint8_t {
    ARVO_IDLE = 0,
    ARVO_JOINED = 2,      // a station: the module listens to the network, which may still refuse it
    ARVO_AP_STARTED = 3,  // an access point: its network is on the air
};

constexpr unsigned arvo_vifs = 2;
constexpr unsigned arvo_max_links = 8;  // link ids 1 to 8; 0 is the station's access point
constexpr std::uint8_t arvo_first_retry_s = 2, arvo_slowest_retry_s = 60;  // between searches

enum arvo_security_mode : std::uint8_t {
    ARVO_MODE_OPEN,
    ARVO_MODE_WEP,
    ARVO_MODE_WEP_SHARED,
    ARVO_MODE_WPA,
    ARVO_MODE_WPA2,
    ARVO_MODE_WPA_AND_WPA2,
};

// How a station authenticates, by the numbers of 802.11.
enum arvo_auth_algorithm : std::uint16_t { ARVO_OPEN_SYSTEM = 0, ARVO_SHARED_KEY = 1 };
// The frames of an authentication, likewise. An open system has only the first two, and the second
// one is its result.
enum arvo_auth_transaction : std::uint16_t {
    ARVO_TRANSACTION_REQUEST = 1,
    ARVO_TRANSACTION_CHALLENGE = 2,
    ARVO_TRANSACTION_RESPONSE = 3,  // the challenge, enciphered
    ARVO_TRANSACTION_RESULT = 4,
};

// The network that an interface is to join or to run.
struct arvowifi_security_config {
    std::uint8_t ssid[wifi_max_ssid]{};
    std::uint8_t ssid_len = 0;
    wifi_address own_addr{};  // unused: see arvowifi_vif::mac_addr
    std::uint8_t key_len = 0;
    char key[65]{};                            // a WEP key, which may hold zeros, or a passphrase
    arvo_security_mode mode = ARVO_MODE_OPEN;  // what the user wants: `wpa` must not change it
    bool privacy = false;                      // there is a key

    // --- worked out by `wpa`

    std::uint32_t key_mgmt = 0;  // a set of wifi_key_mgmt
    bool psk_valid = false;      // `psk` has been made of the passphrase
    std::uint8_t psk[32]{};
    std::uint32_t pairwise = 0, group = 0;  // a wifi_cipher each
    std::uint32_t protocols = 0;            // a wifi_protocol, or 0 without WPA
    std::uint8_t wep_key_index = 0;
    arvo_auth_algorithm auth_alg = ARVO_OPEN_SYSTEM;

    byte_span name() const { return {ssid, ssid_len}; }
};

// What a beacon or probe response says of the network to join.
struct arvo_bss {
    wifi_address bssid{};
    std::uint8_t channel = 0;
    std::int8_t signal = 0;  // in dBm, of the last frame
    std::uint16_t capability = 0, beacon_interval = 100;
    std::uint8_t dtim_period = 1;
    bool wpa = false;  // the element WPA or RSN is there
    bool wps = false, privacy = false, wmm = false, short_preamble = false;
    bool ht = false;  // 802.11n, unless the chosen cipher rules it out
    wifi_rate_masks rates;
    std::vector<std::uint8_t> elements;  // all of them
};

enum arvo_cipher_suite : std::uint32_t {
    ARVO_SUITE_WEP40 = 0x000FAC01,
    ARVO_SUITE_TKIP = 0x000FAC02,
    ARVO_SUITE_CCMP = 0x000FAC04,
    ARVO_SUITE_WEP104 = 0x000FAC05,
};

// The key that arvowifi_set_key() is to put into the module.
struct arvo_pending_key {
    std::uint32_t pairwise_suite = 0, group_suite = 0;  // an arvo_cipher_suite, or 0
    // TKIP's pairwise key has two MIC keys behind its 16 bytes: one to send and one to receive.
    std::uint8_t data[32]{};
    std::uint8_t length = 0, index = 0;
};

struct arvowifi_vif {
    std::uint8_t id = 0;  // WIFI_INTF_STA or WIFI_INTF_UAP
    arvo_iftype iftype = ARVO_DOWN;
    arvo_join_status join_status = ARVO_IDLE;
    wifi_address mac_addr{};
    bool net_up = false;  // the Wi-Fi layer may send and receive

    arvowifi_security_config config;
    arvo_pending_key pending_key;

    // --- the station's

    arvo_bss bss;
    bool assoc_ok = false;                 // associated
    bool connected = false;                // and the handshake is done; set by `wpa`
    bool connecting = false;               // an attempt is running, or the next one is waiting
    bool must_be_silent = false;           // until the network has changed its channel
    std::uint8_t scan_retry_interval = 0;  // in seconds; grows until arvo_slowest_retry_s
    wifi_refusals refusals;                // of the wanted network's access points
    arvo_supplicant_t *supplicant = nullptr;

    // --- the access point's

    std::uint8_t channel = 0;
    bool hidden = false;
    apsecd_ap *authenticator = nullptr;

    // --- elements that `wpa` and `wps` add to frames, whole, with id and length

    std::vector<std::uint8_t> extra_ie;  // RSN and WPA: in association requests and beacons
    std::vector<std::uint8_t> beacon_wps_ie, probe_resp_wps_ie;

    // --- Wi-Fi Protected Setup

    bool wps_running = false;  // a station: only networks whose registrar waits are looked for
    unsigned wps_found = 0;    // their number
    // An access point: it waits for a guest who pushes a button, or who has a PIN.
    bool wps_pbc_active = false, wps_pin_active = false;

    bool is_station() const { return iftype == ARVO_STATION; }
    bool is_access_point() const { return iftype == ARVO_ACCESS_POINT; }
    bool is_up() const { return iftype != ARVO_DOWN; }
    const char *name() const { return id == WIFI_INTF_STA ? "wlan0" : "p2p0"; }
};

struct arvo_hw_priv {
    bool stopped = true;  // the module is gone, or given up: every request fails at once
    bool ready = false;   // it may be used
    arvowifi_vif vifs[arvo_vifs];
};
extern arvo_hw_priv hw_priv;

inline arvowifi_vif &arvo_station()
{
    return hw_priv.vifs[WIFI_INTF_STA];
}
inline arvowifi_vif &arvo_access_point()
{
    return hw_priv.vifs[WIFI_INTF_UAP];
}
// Null for another number.
inline arvowifi_vif *arvo_vif(unsigned id)
{
    return id < arvo_vifs ? &hw_priv.vifs[id] : nullptr;
}
