// eth_mac_rx.cpp: the receive ring. Every descriptor always has a buffer. The DMA fills it, the
// interrupt's scan measures it, and eth_mac_recv() swaps it for an empty one.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/ethernet/eth_mac_context.h"
#include "common/system/power/pwr_mgr.h"

namespace {

eth_mac_context &mac = g_eth_mac_ctxt;

enum rx_protocol { rx_other, rx_arp, rx_http };
// How long a received frame of each protocol keeps the system from sleeping.
constexpr std::uint32_t awake_ms_of[] = {20, 20, 1000};
// The HTTP time is the largest in the table, so no deadline lies further ahead than this.
// eth_mac_awake_ticks_left() relies on it to tell a deadline ahead from one that has passed.
constexpr std::uint32_t longest_awake_ticks = awake_ms_of[rx_http] / TX_MSEC_PER_TICK;

// A frame counts for the first error that it has.
constexpr struct {
    // count_frame() takes the first row with a matching bit, so the order of the rows decides. The
    // last row tests des0_error itself, the bit that count_frame() requires before it searches, so
    // the search finds a row.
    std::uint32_t bits;
    std::uint32_t eth_mac_driver_stats::*own;
    std::uint32_t eth_mac_rx_stats::*callers;
} error_classes[] = {
    {rdes0_late_collision, &eth_mac_driver_stats::rx_late_collision_errs,
     &eth_mac_rx_stats::late_collisions},
    {rdes0_crc, &eth_mac_driver_stats::rx_crc_errs, &eth_mac_rx_stats::crc_errors},
    {rdes0_ip_header_or_giant, &eth_mac_driver_stats::rx_ip_chksum_offload_errs,
     &eth_mac_rx_stats::ip_header_errors},
    {rdes0_payload_checksum, &eth_mac_driver_stats::rx_tcp_chksum_offload_errs,
     &eth_mac_rx_stats::payload_checksum_errors},
    {des0_error, &eth_mac_driver_stats::rx_misc_errs, &eth_mac_rx_stats::other_errors},
};

// The caller reports a shortage by returning a buffer without data or length.
bool is_valid(const eth_mac_buffer &buffer)
{
    return buffer.data && buffer.length > 0;
}

// Rounds up, so the memory behind a buffer must reach to the end of its last cache line. With
// 32-byte lines, 1520 would become 1536.
std::uint32_t whole_lines(std::uint32_t size)
{
    return (size + ETH_MAC_CACHE_LINE_SIZE - 1) / ETH_MAC_CACHE_LINE_SIZE * ETH_MAC_CACHE_LINE_SIZE;
}

void eth_mac_rdes_attach_buf(unsigned index, const eth_mac_buffer &buffer)
{
    DBG_ASSERT(buffer.length <= des1_buffer_size);
    // Dirty lines must leave the cache before the DMA owns the buffer. Written back later, they
    // would overwrite the received bytes.
    cpu_dcache_clean_range(buffer.data, whole_lines(buffer.length));
    eth_mac_descriptor_t &descriptor = mac.rdes_chain.fetch(index);
    if (descriptor.is_owned_by_dma())
        ETH_ERROR("ETH_MAC: %s: Error! DMA owns next buf\n", __func__);
    DBG_ASSERT(!descriptor.is_owned_by_dma());

    descriptor.des1 = (descriptor.des1 & ~des1_buffer_size) | buffer.length;
    descriptor.des2 = bus_address(buffer.data);
    descriptor.buf_ctxt1 = buffer.ctxt1;
    descriptor.buf_ctxt2 = buffer.ctxt2;
    // Without this, the scan would take the old seen flag for the end of the new frames and stop
    // here.
    descriptor.sw_flags = 0;
    descriptor.frame_len = 0;
    // Ownership passes after all other fields are set, because the DMA may use the descriptor as
    // soon as it sees this bit.
    descriptor.des0 = des0_own;
    descriptor_ring::publish(descriptor);
}

int eth_mac_rdes_ring_init(unsigned num_bufs)
{
    ETH_TRACE("ETH_MAC: ==>eth_mac_rdes_ring_init (num_bufs=%d)\n", num_bufs);
    int result = mac.rdes_chain.allocate(num_bufs) ? ETH_MAC_OK : ETH_MAC_FAIL;
    mac.rdes_chain.lay_out(0, 0);
    ETH_TRACE("ETH_MAC: <==eth_mac_rdes_ring_init (eth_mac_rcode=%d)\n", result);
    return result;
}

rx_protocol net_lp_get_rx_protocol(byte_span frame)
{
    constexpr std::size_t shortest_header = 20;  // of IPv4 and of TCP
    constexpr std::size_t ip_protocol_offset = 9, tcp_length_offset = 12;
    constexpr std::uint8_t tcp = 6;
    constexpr std::uint16_t http_port = 80;

    LOG_LINE(eth_log_id, LOG_DEBUG_H, "ETH_MAC: ==>net_lp_get_rx_protocol\r\n");
    byte_reader in{frame};
    std::uint16_t type = eth_read_type(in);
    if (type == ETH_TYPE_ARP)
        return rx_arp;
    byte_span ip = in.rest();
    if (type != ETH_TYPE_IPV4 || ip.size() < shortest_header || ip[ip_protocol_offset] != tcp)
        return rx_other;
    // The low nibble counts 32-bit words: 5 means a header of 20 bytes.
    in.skip((ip[0] & 0xF) * 4);
    byte_span segment = in.rest();
    // The high nibble of this byte is the TCP header's length in words. A header that reaches past
    // the end of the piece makes the frame rx_other.
    if (segment.size() < shortest_header || (segment[tcp_length_offset] >> 4) * 4u > segment.size())
        return rx_other;
    in.skip(sizeof(std::uint16_t));  // the source port
    // Only the destination port is compared, so requests to a web server here count and answers
    // from a remote one don't.
    return in.be16() == http_port ? rx_http : rx_other;
}

// Moves the deadline later but never earlier. An ARP frame 100 ms after a web request asks for 20
// ms while about 900 ms are left, so nothing changes.
void stay_awake_for(const eth_mac_buffer &frame)
{
    std::uint32_t milliseconds = awake_ms_of[net_lp_get_rx_protocol({frame.data, frame.length})];
    std::uint32_t ticks = milliseconds / TX_MSEC_PER_TICK;
    if (ticks <= eth_mac_awake_ticks_left())
        return;
    mac.awake_until = tx_time_get() + ticks;
    pwr_mgr_request_state(pwr_mgr_io_wake(milliseconds));
}

// Runs once per frame, with the status of its last descriptor. The kind of destination comes from
// mac.rx, where eth_mac_recv() stored it at the first piece.
void count_frame(std::uint32_t des0, eth_mac_rx_stats &stats)
{
    ++mac.stats.rx_frames;
    if (des0 & des0_error) {
        auto error = std::ranges::find_if(error_classes, [=](auto &e) { return des0 & e.bits; });
        ++stats.error_frames;
        ++(stats.*error->callers);
        ++(mac.stats.*error->own);
        return;
    }
    // The DMA's length includes the CRC, which the statistics leave out: a frame of 100 bytes is
    // reported as 104.
    std::uint32_t bytes = rdes0_frame_length(des0) - ETH_CRC_SIZE;
    ++mac.stats.rx_g_frames;
    mac.stats.rx_bytes += bytes;
    ++stats.good_frames;
    stats.good_bytes += bytes;
    if (mac.rx.destination == eth_destination::unicast)
        ++stats.unicast_frames;
    else if (mac.rx.destination == eth_destination::broadcast)
        ++stats.broadcast_frames;
}

void give_back_to_dma(const eth_mac_buffer &buffer)
{
    // While the descriptor is refilled, it is for a moment neither owned by the DMA nor seen. A
    // scan at that point would take it for a new frame.
    gmac_interrupt_guard masked{gmac_int_rx};
    eth_mac_rdes_attach_buf(mac.rx.accept_idx, buffer);
    mac.rx.accept_idx = mac.rdes_chain.next(mac.rx.accept_idx);
    // Wakes a receive DMA that was suspended for want of a free descriptor.
    gmac_write(gmac_rx_poll_demand, 0);
}

}  // namespace

// The buffers that are attached when this fails go back with the ring.
int eth_mac_rx_start()
{
    eth_mac_buffer first = mac.func_table.get_user_buf();
    if (!is_valid(first))
        return ETH_MAC_NO_BUFFER;
    // The first buffer's length sets the size of the ring: a budget of 24320 bytes with buffers of
    // 1520 gives 16 descriptors.
    unsigned rdes_cnt = mac.rx_budget_bytes / first.length;
    int result = rdes_cnt < 2 ? ETH_MAC_BUDGET_TOO_SMALL : eth_mac_rdes_ring_init(rdes_cnt);
    if (result != ETH_MAC_OK) {
        // This buffer isn't attached yet, so it would not go back with the ring.
        mac.func_table.free_user_buf(first);
        return result;
    }
    eth_mac_rdes_attach_buf(0, first);
    for (unsigned i = 1; i < rdes_cnt; ++i) {
        eth_mac_buffer buffer = mac.func_table.get_user_buf();
        if (!is_valid(buffer))
            return ETH_MAC_NO_BUFFER;
        eth_mac_rdes_attach_buf(i, buffer);
        // Compared only after attaching, so that a buffer of the wrong length also goes back with
        // the ring.
        if (buffer.length != first.length)
            return ETH_MAC_BUFFER_SIZES_DIFFER;
    }
    mac.rx = {};
    gmac_write(gmac_rx_list, mac.rdes_chain.address(0));
    return ETH_MAC_OK;
}

// Returns the number of newly filled descriptors, which is more than the number of frames when a
// frame spans several.
unsigned eth_mac_rx_scan()
{
    for (unsigned found = 0;; ++found) {
        eth_mac_descriptor_t &descriptor = mac.rdes_chain.fetch(mac.rx.isr_idx);
        // In a full ring that nobody empties, no descriptor belongs to the DMA. The seen flag then
        // ends the loop.
        if (descriptor.is_owned_by_dma() || descriptor.is_seen())
            return found;
        bool is_first = descriptor.des0 & rdes0_first;
        bool is_last = descriptor.des0 & rdes0_last;
        if (is_first)
            mac.rx.scanned_length = 0;
        // The last descriptor reports the length of the whole frame. For 1604 bytes in buffers of
        // 1520, the first piece gets 1520 and the last 84. Should the total be below what was
        // scanned, the difference wraps and std::min limits it to the buffer.
        std::uint32_t rest = rdes0_frame_length(descriptor.des0) - mac.rx.scanned_length;
        descriptor.frame_len =
            is_last ? std::min(rest, descriptor.buffer_size()) : descriptor.buffer_size();
        descriptor.sw_flags = sw_seen;
        if (!is_first || !is_last)
            descriptor.sw_flags |= sw_partial;
        descriptor_ring::publish(descriptor);
        mac.rx.scanned_length += descriptor.frame_len;
        mac.rx.isr_idx = mac.rdes_chain.next(mac.rx.isr_idx);
    }
}

std::uint32_t eth_mac_awake_ticks_left()
{
    // Unsigned subtraction survives a wrap of the tick counter. Five ticks past the deadline it
    // gives 0xFFFFFFFB, which exceeds the longest time and so counts as 0.
    std::uint32_t left = mac.awake_until - tx_time_get();
    return left <= longest_awake_ticks ? left : 0;
}

// Returns one piece per call, and its buffer then belongs to the caller. The result is also empty
// when a piece had to be dropped for want of a replacement buffer.
std::optional<eth_mac_segment> eth_mac_recv(eth_mac_rx_stats &stats)
{
    mutex_guard guard{mac.lock};
    if (!mac.is_started())
        return std::nullopt;
    // A copy, because give_back_to_dma() overwrites the descriptor in the ring before its status
    // is used below.
    const eth_mac_descriptor_t descriptor = mac.rdes_chain.fetch(mac.rx.accept_idx);
    if (!descriptor.is_seen())
        return std::nullopt;

    eth_mac_buffer filled = eth_mac_buffer_of(descriptor);
    eth_mac_buffer empty = mac.func_table.get_user_buf();
    bool ends_frame = descriptor.des0 & rdes0_last;
    if (!is_valid(empty)) {
        if (ends_frame)
            count_frame(des0_error, stats);  // a dropped frame is one of the other errors
        give_back_to_dma(filled);
        return std::nullopt;
    }
    give_back_to_dma(empty);

    // Drops stale cache lines, so that the CPU reads what the DMA wrote. This covers the length
    // from before it is cut to the received bytes.
    cpu_dcache_invalidate_range(filled.data, whole_lines(filled.length));
    filled.length = descriptor.frame_len;
    // Only the first piece holds the Ethernet header, but the frame is counted at its last one.
    if (descriptor.des0 & rdes0_first)
        mac.rx.destination = eth_mac_destination_of(filled);
    if (ends_frame)
        count_frame(descriptor.des0, stats);
    stay_awake_for(filled);
    return eth_mac_segment{.buffer = filled,
                           .ends_frame = ends_frame,
                           .is_partial = (descriptor.sw_flags & sw_partial) != 0};
}
