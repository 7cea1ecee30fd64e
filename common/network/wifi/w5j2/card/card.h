// card.h: the W5J2 as a network card: its two interfaces, as the Wi-Fi layer and the wireless
// extensions see them, and the way of frames and events from the driver's core (../commands) to
// them.
#pragma once

#include <string>
#include <string_view>

#include "common/network/wifi/w5j2/commands/core.h"
#include "common/network/wifi/w5j2/control/w5j2_control.h"
#include "kits/kernel/kernel.h"

// Tells the Wi-Fi class driver how to drive the module.
void w5j2_card_register();

// --- interfaces

struct dlan_statistics {
    std::uint32_t rx_packets, tx_packets, rx_bytes, tx_bytes, rx_errors, tx_errors, rx_dropped,
        tx_dropped;
};

// "dlan0", the station, or "uap0", the printer's own network.
struct dlan_interface {
    const char *name = "";
    std::uint8_t if_index = 0;
    wifi_address mac_addr{};

    bool media_connected = false;  // the station is in a network; the printer's own has stations
    bool bss_started = false;      // the printer's own network runs
    bool adhoc_sensed = false;     // there is somebody else in the ad hoc network
    // Whose frames it wants. These stay when the module is changed.
    bool is_promiscuous = false, wants_all_multicast = true;
    std::vector<wifi_address> multicast;
    dlan_statistics stats{};

    // --- the station's

    dlan_ssid saved_ssid;  // of the last network that was joined
    wifi_address saved_bssid{};
    bool reassoc_required = false;   // the link was lost, and is to come back
    bool reassoc_enabled = false;    // see wosl_set_reassociation()
    bool wext_scan_pending = false;  // somebody waits for the report of a scan
    // The number of a rate. It is set again when the station has come back to its network.
    std::uint16_t fixed_rate = automatic_rate;
    char nickname[16]{};
    std::uint8_t signal_level = 0, noise_level = 0;  // of the beacons, in dBm, plus 256
    std::uint8_t heartbeat_flags[2]{};  // whether each timer of WLAN_REQ_IDLE_TIMERS runs

    static constexpr std::uint16_t automatic_rate = 255;

    bool is_station() const { return if_index == 0; }
    dlan_priv_rec &core() const { return dlan_adapter.ifaces[if_index]; }
};
// They stay, without a module too.
dlan_interface &dlan_station_interface();
dlan_interface &dlan_uap_interface();
// By dlan_interface::if_index.
dlan_interface &dlan_interface_of(std::uint8_t if_index);
// Null for another name.
dlan_interface *dlan_find_interface(std::string_view name);

// Whether the station comes back to its network by itself.
void wosl_set_reassociation(dlan_interface &iface, bool on);
// Leaves the network, or stops the printer's own; with `all`, both. The station doesn't come back
// by itself then. Also ends host sleep and the timers of WLAN_REQ_IDLE_TIMERS. Returns 0, or
// -EFAULT when the timers go on.
int wosl_reset_connections(dlan_interface &iface, bool all);

// Forgets the connection, and asks the core for the interface's address again. Returns 0 or -1.
int wosl_reset_priv_state(dlan_interface &iface);
// Suspends the module's port. Returns 0, or -1 when the module doesn't agree to sleep.
int wosl_suspend_card();

// The versions of driver and firmware, such as "DADA5R2-14.68.29.p55-221.p11-".
std::string wosl_fw_version_text();

// --- from the core

// Gives a frame back to the Wi-Fi layer. The status is 0 when it was sent, or -1 when it was
// dropped.
void wosl_send_done(dlan_buffer frame, int status);
// Passes an Ethernet frame that the interface has received to the Wi-Fi layer. Returns 0, or -1
// when that had no room for it.
int wosl_receive_frame(dlan_priv_rec &priv, byte_span frame);
// `event` is a dlan_driver_event.
void mosl_recv_event(dlan_priv_rec &priv, std::uint32_t event, byte_span data);

enum class dlan_write { started, busy, failed };
// Starts a transfer to the module, and takes the buffer only then. When the transfer has ended, the
// buffer comes back through dlan_usb_write_done().
dlan_write wlan_write_data_async(dlan_buffer &buffer, dlan_port port);

// --- events for the supplicant, as the Linux wireless extensions have them

void wosl_send_bssid_event(const wifi_address &bssid);  // zeros: the network is lost, or left
void wosl_send_scan_event();
// The text, a zero, and then the data. Dropped when they are longer than this.
constexpr std::size_t dlan_longest_custom_event = 256;
void wosl_send_custom_event(std::string_view text, byte_span data = {});
void wosl_send_mic_failure_event(bool pairwise);

// An event for the handlers of ../control/w5j2_events.h. `data` begins with its number, in 4 bytes.
void wosl_forward_event(dlan_interface &iface, byte_span data);

// --- for the private commands and the wireless extensions, which ../ioctls defines

// Return 0 or an error number, which is negative unless a command says otherwise.
int wosl_wireless_request(dlan_interface &iface, std::uint32_t number, wireless_request &request);
int wosl_private_request(dlan_interface &iface, std::uint32_t number, wireless_request &request);

// --- for the printer's own network, which ../access_point defines. Return 0 or -1.

// Sends the module the network that these settings describe. It is used from the next start on.
int bss_configure(const wifi_intf_info_t &settings);
enum uap_order : std::uint32_t { UAP_START, UAP_STOP, UAP_RESET };
int send_bss_ctl_ioctl(uap_order order);
