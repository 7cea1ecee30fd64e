// station_queries.h: what the wireless extensions and the private commands ask of the driver's
// core.
#pragma once

#include <array>
#include <vector>

#include "common/network/wifi/w5j2/card/requests.h"

// What the module has counted, in the order of the names that run_statistics() prints
// (control_commands.cpp): multicast frames sent, failures, retries and so on.
using dlan_counters = std::array<std::uint32_t, 16>;
enum dlan_station_counter : std::size_t {
    COUNTED_FAILURES = 1,
    COUNTED_RETRIES = 2,
    COUNTED_MISSING_ACKS = 7,
    COUNTED_DAMAGED = 10,
    COUNTED_SENT = 11,
};
// The printer's own network has other counters, in the order of `counter_ids`
// (../access_point/uap_commands.cpp). These count frames that were discarded.
enum dlan_uap_counter : std::size_t {
    UAP_COUNTED_RETRIES = 7,
    UAP_COUNTED_OTHERS = 12,
    UAP_COUNTED_FRAGMENTS = 15,
};
// Returns 0, or another number when the module didn't answer.
int wosl_req_stats(dlan_interface &iface, dlan_counters &counters);

// Rates in 500 kbit/s. Bit 7 marks a basic one.
std::vector<std::uint8_t> wosl_req_supported_rates(dlan_interface &iface);

struct dlan_channel {
    std::uint32_t number, frequency_mhz;
};
std::vector<dlan_channel> wosl_req_channel_list(dlan_interface &iface);

// IW_MODE_AUTO, IW_MODE_ADHOC or IW_MODE_INFRA.
std::uint32_t wosl_req_bss_mode(dlan_interface &iface);

// `on` is what a caller has given: other values than 0 and 1 are refused. Returns 0 or a negative
// error number.
int wosl_set_radio(dlan_interface &iface, std::uint8_t on);

// Takes a user_scan_config, or the beginning of one, and waits for the scan's end. Returns 0 or -1.
int wosl_user_scan(dlan_interface &iface, byte_span plan);
