/*
 * Decides by its contents whether a broadcast frame is kept during sleep, and keeps two counters
 * in on-chip memory. Frames to other destinations are kept without looking further; ARP is judged
 * by its target address, the rest by the UDP port.
 */
#include "machine/soc/low_power_receiver.h"

#include <cstring>

#include "machine/core/bus.h"
#include "machine/network/packets.h"
#include "machine/soc/ethernet_frames.h"

namespace machine {
namespace {

constexpr char name[] = "low-power receiver";

enum shared_word : std::uint32_t {
    own_ipv4_address = low_power_ring + 0x4A5C,
    total_frames = low_power_ring + 0x4A68,
    filtered_frames = low_power_ring + 0x4A6C,
};

// Behind 8 bytes of fixed ARP fields come the sender's 6 and 4 address bytes and the target's 6.
constexpr std::size_t arp_target_offset = ethernet_header_size + 24;
constexpr std::uint16_t dhcp_client_port = 68;
constexpr std::uint16_t netbios_name_port = 137;

std::uint32_t load(shared_word word)
{
    return device_read(name, word, 4).value_or(0);
}

bool asks_for_own_address(frame_view arp)
{
    std::uint32_t own = load(own_ipv4_address);
    // The size is tested first, so a frame cut short is dropped instead of read past its end.
    return arp.size() >= arp_target_offset + sizeof own &&
           std::memcmp(&arp[arp_target_offset], &own, sizeof own) == 0;
}

}  // namespace

bool low_power_receiver_keeps(frame_view received)
{
    if (ethernet_destination(received) != broadcast_mac)
        return true;
    if (ethernet_type(received) == type_arp)
        return asks_for_own_address(received);
    std::uint16_t port = udp4_destination_port(received);
    return port == netbios_name_port || port == dhcp_client_port;
}

void low_power_receiver_count(bool kept)
{
    device_write(name, total_frames, load(total_frames) + 1, 4);
    if (!kept)
        device_write(name, filtered_frames, load(filtered_frames) + 1, 4);
}

}  // namespace machine
