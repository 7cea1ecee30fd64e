// station_wext.h: requests of the Linux wireless extensions to the station. They return 0 or a
// negative error number.
//
// For requests with an iw_point, `request.data.pointer` is the caller's buffer.
#pragma once

#include <cerrno>

#include <sys/socket.h>

#include <linux/wireless.h>

#include "common/network/wifi/w5j2/card/requests.h"

using wext_handler = int (*)(dlan_interface &iface, wireless_request &request);

struct wext_row {
    std::uint32_t number;
    wext_handler run;
};

// station_join.cpp
int wosl_wext_set_essid(dlan_interface &, wireless_request &);
int wosl_wext_get_essid(dlan_interface &, wireless_request &);
int wosl_wext_set_wap(dlan_interface &, wireless_request &);
int wosl_wext_get_wap(dlan_interface &, wireless_request &);
int wosl_wext_set_mlme(dlan_interface &, wireless_request &);
int wosl_wext_set_scan(dlan_interface &, wireless_request &);

// station_scan_results.cpp
int wosl_wext_get_scan(dlan_interface &, wireless_request &);

// station_keys.cpp
int wosl_wext_set_encode(dlan_interface &, wireless_request &);
int wosl_wext_get_encode(dlan_interface &, wireless_request &);
int wosl_wext_set_encode_ext(dlan_interface &, wireless_request &);
int wosl_wext_set_genie(dlan_interface &, wireless_request &);
int wosl_wext_get_genie(dlan_interface &, wireless_request &);
int wosl_wext_set_auth(dlan_interface &, wireless_request &);
int wosl_wext_get_auth(dlan_interface &, wireless_request &);

// station_texts.cpp: a command as a text, whose reply replaces it
int wosl_wext_set_priv(dlan_interface &, wireless_request &);

// The error number for a status of ../card/requests.h.
inline int error_of(int status)
{
    return status == 0 ? 0 : -EFAULT;
}

// --- for both interfaces

constexpr std::int32_t wext_mhz = 100'000;        // frequencies are in units of 10 Hz
constexpr std::uint8_t wext_ethernet = 1;         // the family of an address
constexpr std::uint8_t wext_unknown_noise = 160;  // -96 dBm
// The flags of SIOCSIWESSID: join any network, or the one with this name.
constexpr std::uint16_t wext_join_any = 0, wext_join_this = 1, wext_join_without_scan = 0xFFFF;

// For requests that change nothing, and for those that aren't supported.
int wext_accept(dlan_interface &, wireless_request &);
int wext_refuse(dlan_interface &, wireless_request &);
int wext_get_name(dlan_interface &, wireless_request &);

// Signal, noise and losses, and the mode as the status.
iw_statistics wosl_get_wireless_stats(dlan_interface &iface);

// From 0 to 5, the best.
std::uint8_t wosl_rssi_to_quality(int dbm);
// Fills in what the interface can do. The record must be empty before.
void wext_fill_range(iw_range &range, std::span<const std::uint8_t> rates,
                     std::span<const iw_freq> channels);
