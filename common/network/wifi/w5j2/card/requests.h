// requests.h: requests to the driver's core, one at a time, and the usual ones ready made.
//
//     dlan_request_rec request{WLAN_REQ_BEACON_PERIOD, DLAN_SET};
//     request.set(dlan_first_value, interval);
//     int status = wosl_request_ioctl(iface, request);
//
// They wait for the module, so the thread that runs the main loop must not make them. Events are
// handled in that thread, too. Unless it says otherwise, a function returns 0, or -1 when the core
// or the module refuses, or there is none.
#pragma once

#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/commands/commands.h"

// Waits at most 30 s, and then cancels. The request's result mostly says why it failed. It is still
// DLAN_OK when the module has gone, or sleeps.
int wosl_request_ioctl(dlan_interface &iface, dlan_request_rec &request);
// Doesn't wait. The answer is dropped, but for what the interface keeps of signal and noise.
void wosl_post_request(dlan_interface &iface, std::unique_ptr<dlan_request_rec> request);

// For requests with one value. Get stores it, and 0 when it fails.
int wosl_set_value(dlan_interface &iface, wlan_request sub_id, std::uint32_t value);
int wosl_get_value(dlan_interface &iface, wlan_request sub_id, std::uint32_t &value);

// --- the network

// Scans for one name, or for all networks, when the last scan has reported. The results are in
// wlan_scan_table() (../station/station.h) after wosl_wait_for_scan(): if a planned scan is
// running, this one relies on that, and returns at once.
int wosl_req_scan(dlan_interface &iface, const dlan_ssid *ssid = nullptr);
// Waits until no scan is running.
int wosl_wait_for_scan();
// Looks in that table for a network with this name, this address or both; with neither, for the
// strongest that suits the settings. Fills in the rest. When there is none, `network` stays as it
// is.
int wosl_req_find_bss(dlan_interface &iface, dlan_network &network);
// Joins the network, or starts it if it is an ad hoc one that isn't there.
int wosl_req_bss_start(dlan_interface &iface, const dlan_network &network);
// Leaves the network, or stops the printer's own. With `peer`, the station only has the module say
// goodbye to that address.
int wosl_req_disconnect(dlan_interface &iface, const wifi_address &peer = {});
// Asks the core how the interface is connected. A failure leaves `info` alone.
int wosl_req_bss_info(dlan_interface &iface, dlan_connection_info &info);
// Starts the station's ad hoc network, if there is one, again on the channel that has been set with
// WLAN_REQ_CHANNEL. Does nothing when `channel` is the one that it is on.
int wosl_adhoc_channel_change(dlan_interface &iface, std::uint32_t channel);
// Starts the radar check of the ad hoc channel. Doesn't wait for the module's report.
int wosl_req_join_wait(dlan_interface &iface);
// Gives the module its WEP keys again, which it forgets when it loses its network.
int wosl_req_renew_wep_keys(dlan_interface &iface);

// --- the interface

// Sets the module's address to iface.mac_addr.
int wosl_req_mac_address(dlan_interface &iface);
// Tells the module whose frames the interface wants: see dlan_interface::multicast. Doesn't wait.
void wosl_req_multicast_list(dlan_interface &iface);
// Sets iface.mac_addr to the module's address.
int wosl_req_fw_info(dlan_interface &iface);
// Also sets iface.signal_level and iface.noise_level.
int wosl_req_signal(dlan_interface &iface, dlan_signal &signal);
// wlan_set_assoc_elem(), see ../station/station.h. An element has up to 256 bytes.
int wosl_req_generic_ie(dlan_interface &iface, byte_span element);
// Sets the region of a country, such as "FR". An unknown one gets that of the US.
int wosl_req_region(dlan_interface &iface, std::string_view country);

// Refuse values that are out of range: see dlan_most_retries (../commands/records.h).
int wosl_req_retry_limit(dlan_interface &iface, std::uint32_t limit);
int wosl_req_rts_threshold(dlan_interface &iface, std::uint32_t bytes);
int wosl_req_frag_threshold(dlan_interface &iface, std::uint32_t bytes);

// --- sleep

// Has the module watch over the network, and wake the printer, while the port is suspended. Waits
// for its consent, at most 2 s, and returns whether it came.
bool wosl_hs_enable(dlan_interface &iface);
// Ends that. Doesn't wait.
void wosl_hs_cancel(dlan_interface &iface);

// --- commands that a user has made. The answer replaces the command. Return 0 or a negative error
// number.

// The buffer must have room for 2048 bytes.
int wosl_req_host_cmd(dlan_interface &iface, wireless_request &request);
// Here the length of the buffer (4 bytes) stands before the command.
int wosl_req_uap_host_cmd(dlan_interface &iface, wireless_request &request);
constexpr int dlan_no_free_slot = 14;
// Takes a whole custom_ie_list. An empty one, or one with nothing but an index (2 bytes), gets the
// elements that there are. Returns dlan_no_free_slot when no slot has room.
int wosl_req_custom_ie(dlan_interface &iface, wireless_request &request);

// Has the module add an element to the frames that the mask names, as in a custom_ie_entry. With a
// mask of 0 the element goes. Returns 0 or a negative error number.
int wosl_req_mgmt_ie(dlan_interface &iface, std::uint16_t frame_mask, byte_span element);

// Stores a text of the firmware in the request's buffer, which must have room for 128 bytes. Which
// one stands in the buffer's first 4 bytes, or, without flags, in the request's length. Returns 0
// or a negative error number.
int wosl_req_version_text(dlan_interface &iface, wireless_request &request);
