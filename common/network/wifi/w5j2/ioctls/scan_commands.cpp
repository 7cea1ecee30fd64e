// scan_commands.cpp: private commands that scan, and read the table of networks:
//
//     number of entries (4), and for each
//     length of the fixed fields, 16 (4) | length of the beacon (4)
//     fixed fields: BSSID (6) | channel (1) | signal below 0 dBm (1) | the module's clock (8)
//     beacon: time stamp (8), interval (2), capabilities (2), elements
#include <algorithm>

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/w5j2/ioctls/command_handlers.h"
#include "common/network/wifi/w5j2/ioctls/station_queries.h"
#include "common/network/wifi/w5j2/station/station.h"

int run_user_scan(dlan_interface &iface, wireless_request &request)
{
    return wosl_user_scan(
        iface, {static_cast<const std::uint8_t *>(request.data.pointer), request.data.length});
}

namespace {

// False, and nothing written, when there is no room for the entry and one byte more.
bool write_entry(byte_writer &out, const bss_entry &entry)
{
    constexpr std::size_t header_size = 24;
    constexpr std::uint32_t fixed_size = 16;
    if (out.left() <= header_size + entry.beacon.size())
        return false;
    out.le32(fixed_size);
    out.le32(static_cast<std::uint32_t>(entry.beacon.size()));
    out.bytes(entry.bssid);
    out.u8(entry.channel);
    out.u8(entry.signal_weakness);
    out.le64(entry.tsf);
    out.bytes(entry.beacon);
    return true;
}

}  // namespace

// The caller's buffer holds the number of the first entry that it wants, from 1. With 0 it gets
// that of the current network. Returns -E2BIG when not even one entry fits.
int run_scan_table(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t count_size = 4;
    constexpr std::size_t kept_free = 1;  // the buffer's last byte is never used
    std::span buffer{static_cast<std::uint8_t *>(request.data.pointer), request.data.length};
    if (buffer.size() <= count_size)
        return -EINVAL;
    std::uint32_t first = byte_reader{buffer}.le32();
    const std::vector<bss_entry> &networks = wlan_scan_table().entries();
    std::span<const bss_entry> wanted;
    if (first == 0 && iface.core().link_up)
        wanted = {&iface.core().joined_bss, 1};
    else if (first >= 1 && first <= networks.size())
        wanted = std::span{networks}.subspan(first - 1);

    byte_writer out{buffer.subspan(count_size, buffer.size() - count_size - kept_free)};
    std::uint32_t count = 0;
    while (count < wanted.size() && write_entry(out, wanted[count]))
        ++count;
    byte_writer{buffer}.le32(count);
    request.data.length = static_cast<std::uint16_t>(count_size + out.size());
    return count == 0 && !wanted.empty() ? -E2BIG : 0;
}
