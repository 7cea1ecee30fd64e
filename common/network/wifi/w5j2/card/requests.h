// requests.h: requests to the driver's core, one at a time, and the usual ones ready made.
//
//     dlan_request_rec request{WLAN_REQ_BEACON_PERIOD, DLAN_SET};
//     request.set(4, interval);
//     int status = wosl_request_ioctl(iface, request);
//
// They wait for the module, so the thread that runs the main loop must not make them, nor an event
// operation. Unless it says otherwise, a function returns 0, or -1 when the core or the module
// refuses, or there is none.
#pragma once

#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/commands/commands.h"

// Waits at most 30 s, and then cancels. The request's result says why it failed.
int wosl_request_ioctl(dlan_interface &iface, dlan_request_rec &request);
// Doesn't wait. The answer is dropped, but for what the interface keeps of signal and noise.
void wosl_post_request(dlan_interface &iface, std::unique_ptr<dlan_request_rec> request);

// One value, at place 4. Get stores it.
int wosl_set_value(dlan_interface &iface, wlan_request sub_id, std::uint32_t value);
int wosl_get_value(dlan_interface &iface, wlan_request sub_id, std::uint32_t &value);

// WLAN_REQ_RATE_CONFIG: whether the rate is automatic, whether it is given by its number (0) or in
// 500 kbit/s (1), and the rate.
constexpr std::size_t rate_automatic_at = 4, rate_kind_at = 8, rate_value_at = 12;

// --- the network

// Starts a scan, for one name or for all. Another one waits until the first has reported. The
// results are in the station's table then.
int wosl_req_scan(dlan_interface &iface, const dlan_ssid *ssid = nullptr);
// Waits until no scan is running.
int wosl_wait_for_scan();
int wosl_req_find_bss(dlan_interface &iface, dlan_network &network);
int wosl_req_bss_start(dlan_interface &iface, const dlan_network &network);
int wosl_req_disconnect(dlan_interface &iface, const wifi_address &peer = {});
int wosl_req_bss_info(dlan_interface &iface, dlan_connection_info &info);
// Moves an ad hoc network.
int wosl_adhoc_channel_change(dlan_interface &iface, std::uint32_t channel);
// The module forgets them when it loses its network.
int wosl_req_renew_wep_keys(dlan_interface &iface);

// --- the interface

// Sets the module's address to iface.mac_addr.
int wosl_req_mac_address(dlan_interface &iface);
// Sets it to iface.multicast and its flags. Doesn't wait.
void wosl_req_multicast_list(dlan_interface &iface);
int wosl_req_fw_info(dlan_interface &iface);
// The twelve values of WLAN_REQ_SIGNAL: strength, signal to noise, and noise, each of the last
// beacon, of beacons on average, of the last data, and of data on average.
int wosl_req_signal(dlan_interface &iface, std::int16_t (&values)[12]);
int wosl_req_generic_ie(dlan_interface &iface, byte_span element);
int wosl_req_region(dlan_interface &iface, std::string_view country);

// Refuse values that are out of range.
int wosl_req_retry_limit(dlan_interface &iface, std::uint32_t limit);     // 0 to 14
int wosl_req_rts_threshold(dlan_interface &iface, std::uint32_t bytes);   // 0 to 2347
int wosl_req_frag_threshold(dlan_interface &iface, std::uint32_t bytes);  // 256 to 2346

// --- sleep

// Has the module wake the printer, while the port is suspended. Returns whether it does.
bool wosl_hs_enable(dlan_interface &iface);
void wosl_hs_cancel(dlan_interface &iface);

// Starts the radar check. Doesn't wait for the module's report.
int wosl_req_join_wait(dlan_interface &iface);

// --- commands that a user has made. The answer replaces the command. Return 0 or a negative error
// number.

int wosl_req_host_cmd(dlan_interface &iface, wireless_request &request);
int wosl_req_uap_host_cmd(dlan_interface &iface, wireless_request &request);
int wosl_req_custom_ie(dlan_interface &iface, wireless_request &request);
int wosl_req_mgmt_ie(dlan_interface &iface, std::uint16_t frame_mask, byte_span element);
int wosl_req_version_text(dlan_interface &iface, wireless_request &request);
