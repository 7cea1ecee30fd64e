// bss_table.h: the networks that scans have found.
#pragma once

#include <optional>

#include "common/network/wifi/w5j2/commands/bss_entry.h"

// Reads a network as the module reports it:
//
//     BSSID (6) | signal (1) | body of the beacon or probe response
//
// Its `band`, `frequency` and `tsf` aren't in there, and are left to the caller. Nothing for a
// malformed one.
std::optional<bss_entry> wlan_parse_bss_descriptor(byte_span descriptor);

class wlan_bss_table {
public:
    static constexpr std::size_t capacity = 64;

    // Replaces what was known of the same network. When the table is full, the one with the weakest
    // signal goes, which may be the new one.
    void store(bss_entry entry);
    // Networks of this name stay in a full table, however weak they are. Empty: none does.
    void look_for(std::string ssid) { wanted_ = std::move(ssid); }
    void clear() { entries_.clear(); }
    // Removes all networks of this name.
    void forget(const std::string &ssid);
    // The module's clock was changed by so many microseconds, to that of the network joined.
    void shift_clocks(std::uint64_t by);

    const std::vector<bss_entry> &entries() const { return entries_; }
    // Null when there is none.
    const bss_entry *find(const wifi_address &bssid, const std::string &ssid) const;

private:
    // How weak the signal is, or 0 for the name that is looked for. The greatest leaves a full
    // table.
    unsigned weakness(const bss_entry &entry) const;

    std::vector<bss_entry> entries_;
    std::string wanted_;
};
