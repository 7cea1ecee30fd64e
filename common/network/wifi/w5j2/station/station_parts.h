// station_parts.h: the state of the station, which its sources share.
#pragma once

#include <array>

#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/commands/operations.h"
#include "common/network/wifi/w5j2/station/bss_table.h"
#include "common/network/wifi/w5j2/station/country.h"
#include "common/network/wifi/w5j2/station/station.h"

struct wlan_scan_settings {
    std::uint32_t type = WLAN_SCAN_ACTIVE;  // a wlan_scan_type
    std::uint32_t mode = WLAN_ANY_MODE;     // a wlan_bss_mode
    std::uint32_t probes = 4;               // on each channel
    // How long to stay there: when one network is wanted, when all are, and in a passive scan.
    std::uint32_t specific_ms = 110, active_ms = 200, passive_ms = 200;
};

struct wlan_station_state {
    wlan_bss_table networks;
    std::uint32_t last_scan_seconds = 0;
    wlan_scan_settings scan;
    bss_entry target;         // the network that the station is joining
    bool needs_keys = false;  // a handshake for them follows the association with `target`

    // What the region allows, and what networks have announced for 802.11d.
    wlan_channel_tables channels;
    wlan_learned_channels learned_channels;
    // What the next WLAN_CMD_COUNTRY_DOMAIN tells the module.
    struct {
        wlan_country country{'U', 'S', ' '};
        std::vector<wlan_country_triplet> triplets;
    } domain;

    // For 802.11h, in dBm and dB.
    std::uint8_t min_power = 5, max_power = 20, power_constraint = 0;
    std::uint8_t dfs_test = 0;  // the value of WLAN_REQ_DFS_TEST, which is only kept

    // Allowed rates, from bit 0 of each word on: of 802.11b, of 802.11g, and eight words of MCS.
    std::array<std::uint16_t, 10> rate_bitmaps{};
    std::uint32_t data_rate = 0;  // in 500 kbit/s; 0: automatic, or not known

    // The values of WLAN_REQ_PS_PARAMETERS, in its order. ../ioctls/private_commands.cpp has their
    // ranges, at "pscfg".
    std::array<std::uint16_t, 7> ps_params{0, 1, 0, 0, 10, 1000, 1};

    // What WLAN_REQ_ADDRESS_OFFLOAD has set: its bits, and the sleeping printer's addresses.
    std::uint32_t offload_ip_ops = 0;
    std::array<std::uint8_t, 16> offload_ip_cfg{};
};
extern wlan_station_state station_state;

constexpr std::size_t wlan_shortest_tlv = 5;        // type and length, and one byte
constexpr std::size_t wlan_longest_wake_tlvs = 68;  // of dlan_adapter.hs_extra_tlv

// `number` is a wlan_mib_object. Returns a dlan_status.
int wlan_set_mib(dlan_priv_rec &priv, std::uint32_t number, std::uint32_t value,
                 dlan_request_rec *request = nullptr);

// --- domain.cpp: 802.11d. Those that return an int give 0 or -1.

// The region's tables, or, while 802.11d is on, the universal ones for these bands.
wlan_channel_tables wlan_channels_in_force(std::uint8_t band_set);
// wlan_region_find_channel() in these tables.
std::optional<wlan_channel> wlan_region_lookup_channel(std::uint8_t band_set, unsigned channel);

// Switches 802.11d, and forgets what networks have announced. Returns a dlan_status.
int wlan_domain_enable(dlan_priv_rec &priv, bool on, dlan_request_rec *request = nullptr);
// While 802.11d is on, these two tell the module which channels it may use: those of the region on
// these bands, or those that scans have found. With a network, no channel gets more power than that
// announces.
int wlan_domain_apply_region(dlan_priv_rec &priv, std::uint8_t band_set);
int wlan_domain_apply_bss(dlan_priv_rec &priv, const bss_entry *network);
// Learns the channels that the networks found are on and those that they announce, and tells the
// module.
void wlan_domain_learn_from_scan(dlan_priv_rec &priv);
// Whether a scan may send there, and needn't only listen.
bool wlan_domain_allows_probes(const dlan_priv_rec &priv, const wlan_channel &channel,
                               std::uint8_t band);
// WLAN_REQ_DOMAIN: tells the module a user's list of channels. Returns a dlan_status.
int wlan_domain_ioctl_set(dlan_priv_rec &priv, dlan_request_rec &request);

// --- spectrum.cpp: 802.11h

// Whether others' radar must be looked for there.
bool wlan_spectrum_radar_flag(const dlan_priv_rec &priv, unsigned channel);
// Where to start an ad hoc network.
std::uint8_t wlan_spectrum_start_channel(const dlan_priv_rec &priv);
// Switches 802.11h in the module. Returns 0 or -1.
int wlan_spectrum_activate(dlan_priv_rec &priv, bool on);
// For commands that join or start a network: switch 802.11h as that needs it, and 802.11d on with
// it, set or clear WIFI_CAPABILITY_SPECTRUM, and write TLVs. The first returns false when the
// station is in a network that needs something else.
bool wlan_spectrum_prepare_join(byte_writer &out, dlan_priv_rec &priv, std::uint16_t &capability,
                                const bss_entry &network);
void wlan_spectrum_prepare_start(byte_writer &out, dlan_priv_rec &priv, std::uint16_t &capability,
                                 std::uint8_t channel);
// The module reports that frames must wait, that they needn't any longer, and that the network goes
// to another channel, where the station doesn't follow.
void wlan_spectrum_tx_stop(dlan_priv_rec &priv);
void wlan_spectrum_tx_resume(dlan_priv_rec &priv);
void wlan_spectrum_channel_switch(dlan_priv_rec &priv);
// Whether the last WLAN_REQ_RADAR_CHECK has found radar.
bool wlan_spectrum_saw_radar();

// --- network_choice.cpp

// Return the strongest usable network, on a band and channel that may be used, or null. With null
// for `bssid`, any address will do.
const bss_entry *wlan_find_by_ssid(const dlan_priv_rec &priv, const std::string &ssid,
                                   const wifi_address *bssid, wlan_bss_mode mode);
const bss_entry *wlan_find_by_bssid(const dlan_priv_rec &priv, const wifi_address &bssid,
                                    wlan_bss_mode mode);
const bss_entry *wlan_find_best_network(const dlan_priv_rec &priv);
// Whether the network is of this mode and suits the station's security settings. Neither counts for
// WLAN_ANY_MODE, during a session of Wi-Fi Protected Setup, and for access points while the station
// is at one.
bool wlan_is_network_usable(const dlan_priv_rec &priv, const bss_entry &network,
                            wlan_bss_mode mode);

// --- scan.cpp. Return a dlan_status.

// Without `user`, a scan for all networks on all channels. Empties the table of networks, unless
// `user` wants to keep them.
int wlan_start_scan(dlan_priv_rec &priv, dlan_request_rec *request,
                    const user_scan_config *user = nullptr);
// Removes only the networks of this name from the table.
int wlan_scan_for_ssid(dlan_priv_rec &priv, dlan_request_rec *request, const std::string &ssid);

// --- association.cpp, adhoc.cpp. Return a dlan_status.

int wlan_request_associate(dlan_priv_rec &priv, dlan_request_rec &request,
                           const bss_entry &network);
int wlan_request_adhoc_start(dlan_priv_rec &priv, dlan_request_rec &request, const dlan_ssid &ssid);
int wlan_request_adhoc_join(dlan_priv_rec &priv, dlan_request_rec &request,
                            const bss_entry &network);
// Leaves the network, or has the module say goodbye to `peer`. DLAN_DONE when there is no network.
int wlan_request_disconnect(dlan_priv_rec &priv, dlan_request_rec *request,
                            const wifi_address &peer = {});
// For commands that join: what the network has and the module knows, and TLVs.
std::uint16_t wlan_capability_for(const bss_entry &network);
void wlan_append_security(byte_writer &out, const dlan_priv_rec &priv, const bss_entry &network);
// The rates that both know, or nothing when a fixed rate isn't among them.
std::optional<wlan_rates> wlan_common_rates_for_bss(const dlan_priv_rec &priv,
                                                    const bss_entry &network);
// The rates of the station's network, or without one those that the station offers.
wlan_rates wlan_rates_active(const dlan_priv_rec &priv);

// --- station_events.cpp

// The station is in no network any longer. Forgets all that belonged to the connection, drops the
// frames that wait, and raises DLAN_EVENT_LINK_LOST.
void wlan_reset_connection(dlan_priv_rec &priv);
// Tells how the network wants its neighbours to be watched, if it does.
void wlan_report_obss_params(dlan_priv_rec &priv);

// --- security.cpp

// Gives the module the key for ad hoc networks again, if there is one. Each join needs that.
void wlan_reinstall_ibss_key(dlan_priv_rec &priv);

// --- requests by their groups. Return a dlan_status.

int wlan_scan_request(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_bss_request(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_information_request(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_security_request(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_wps_request(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_rate_request(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_radio_ioctl_radio_control(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_tx_power_request(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_power_request(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_spectrum_request(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_misc_request(dlan_priv_rec &priv, dlan_request_rec &request);

// Sets or gets a value that only the driver keeps (4).
template <typename Value>
int wlan_value_request(Value &kept, dlan_request_rec &request)
{
    if (request.op == DLAN_SET)
        kept = static_cast<Value>(request.get(dlan_first_value));
    else
        request.set(dlan_first_value, static_cast<std::uint32_t>(kept));
    return DLAN_DONE;
}

// --- tables of commands

std::span<const dlan_command_row> wlan_domain_commands();
std::span<const dlan_command_row> wlan_spectrum_commands();
std::span<const dlan_command_row> wlan_scan_commands();
std::span<const dlan_command_row> wlan_association_commands();
std::span<const dlan_command_row> wlan_adhoc_commands();
std::span<const dlan_command_row> wlan_sleep_commands();
std::span<const dlan_command_row> wlan_rate_commands();
std::span<const dlan_command_row> wlan_custom_element_commands();
