// eth_mac_tx.cpp: the transmit ring. eth_mac_send() fills a descriptor, the DMA sends it, the
// interrupt's scan marks it as seen, and eth_mac_tx_complete() empties it.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/ethernet/eth_mac_context.h"

namespace {

eth_mac_context &mac = g_eth_mac_ctxt;

constexpr std::uint32_t flush_ticks = 6;

using own = eth_mac_driver_stats;
using callers = eth_mac_tx_stats;

// A frame counts for the first error that it has.
constexpr struct {
    // count_frame() uses the first row that matches, so the rows are in order of precedence. The
    // last row matches whatever error the others leave.
    std::uint32_t bits;
    std::uint32_t own::*own_counter;
    std::uint32_t callers::*callers_counter;
} error_classes[] = {
    {tdes0_late_collision, &own::tx_late_collision_errs, &callers::late_collisions},
    {tdes0_excess_collisions, &own::tx_excess_collision_errs, &callers::excess_collisions},
    {tdes0_jabber, &own::tx_jabber_errs, &callers::jabber_timeouts},
    {tdes0_flushed, &own::tx_frame_flushed_errs, &callers::other_errors},
    {tdes0_underflow, &own::tx_underflow_errs, &callers::other_errors},
    {tdes0_lost_carrier | tdes0_no_carrier, &own::tx_bad_carrier_errs, &callers::carrier_errors},
    {tdes0_excess_deferral, &own::tx_excess_deferral_errs, &callers::excess_deferrals},
    {tdes0_ip_header, &own::tx_ip_chksum_offload_errs, &callers::checksum_errors},
    {tdes0_payload_checksum, &own::tx_tcp_chksum_offload_errs, &callers::checksum_errors},
    {des0_error, &own::tx_misc_errs, &callers::other_errors},
};

// Runs once per frame, with the status of its last segment. Length and destination come from
// mac.tx, where eth_mac_tx_complete() gathered them from the segments. Deferrals and collisions
// are counted for failed frames too.
void count_frame(std::uint32_t des0, eth_mac_tx_stats &stats)
{
    ++mac.stats.tx_frames;
    if (des0 & (tdes0_deferred | tdes0_excess_deferral)) {
        ++mac.stats.tx_deferral_cnt;
        ++stats.deferrals;
    }
    mac.stats.tx_collision_cnt += tdes0_collisions(des0);
    stats.collisions += tdes0_collisions(des0);

    if (des0 & des0_error) {
        if (des0 & tdes0_underflow)
            des0 &= ~tdes0_late_collision;  // not valid after an underflow
        auto error = std::ranges::find_if(error_classes, [=](auto &e) { return des0 & e.bits; });
        ++stats.error_frames;
        ++(stats.*error->callers_counter);
        ++(mac.stats.*error->own_counter);
        return;
    }
    ++mac.stats.tx_g_frames;
    mac.stats.tx_bytes += mac.tx.completed_length;
    ++stats.good_frames;
    stats.good_bytes += mac.tx.completed_length;
    if (mac.tx.destination == eth_destination::unicast)
        ++stats.unicast_frames;
    else if (mac.tx.destination == eth_destination::broadcast)
        ++stats.broadcast_frames;
}

// Clears the seen flag, so that the scan will count the descriptor once the DMA has sent it.
void hand_to_dma(eth_mac_descriptor_t &descriptor)
{
    DBG_ASSERT(!descriptor.is_owned_by_dma());
    descriptor.sw_flags = 0;
    descriptor.des0 = des0_own;
    descriptor_ring::publish(descriptor);
}

// A size of 0 is what tells a free descriptor from one that was sent but not yet reclaimed, as
// both are seen and not owned by the DMA.
bool is_free(const eth_mac_descriptor_t &descriptor)
{
    return !descriptor.is_owned_by_dma() && descriptor.is_seen() && descriptor.buffer_size() == 0;
}

}  // namespace

int eth_mac_tx_start()
{
    ETH_TRACE("ETH_MAC: ==>eth_mac_tdes_ring_init (max_bufs=%d)\n", mac.max_bufs);
    int result = mac.tdes_chain.allocate(mac.max_bufs) ? ETH_MAC_OK : ETH_MAC_FAIL;
    if (result == ETH_MAC_OK)
        eth_mac_tx_rewind();
    ETH_TRACE("ETH_MAC: <==eth_mac_tdes_ring_init (eth_mac_rcode=%d)\n", result);
    return result;
}

// Returns the buffers still in the ring and starts again at index 0. Descriptors begin as seen and
// empty, which makes them free for eth_mac_send() and stops the scan at unused ones.
void eth_mac_tx_rewind()
{
    mac.tdes_chain.free_buffers();
    mac.tdes_chain.lay_out(tdes1_interrupt, sw_seen);
    mac.tx = {};
    gmac_write(gmac_tx_list, mac.tdes_chain.address(0));
}

unsigned eth_mac_tx_scan()
{
    for (unsigned found = 0;; ++found) {
        eth_mac_descriptor_t &descriptor = mac.tdes_chain.fetch(mac.tx.isr_idx);
        // The first segment of an unfinished frame also stops the scan, because it keeps its old
        // seen flag until hand_to_dma().
        if (descriptor.is_owned_by_dma() || descriptor.is_seen())
            return found;
        descriptor.sw_flags = sw_seen;
        descriptor_ring::publish(descriptor);
        mac.tx.isr_idx = mac.tdes_chain.next(mac.tx.isr_idx);
    }
}

// The DMA works through the ring in order, so waiting for the newest descriptor covers the older
// ones. A timeout is only logged.
void eth_mac_tx_flush()
{
    // Adding the count keeps the index from going below zero: in a ring of 16, insert index 0
    // gives 15.
    unsigned newest = (mac.tx.insert_idx + mac.tdes_chain.count() - 1) % mac.tdes_chain.count();
    auto has_left = [=] { return !mac.tdes_chain.fetch(newest).is_owned_by_dma(); };
    if (!eth_mac_yield_until(flush_ticks, has_left))
        ETH_ERROR("ETH_MAC: timeout waiting for tx complete all\n");
}

// After ETH_MAC_OK the ring holds the buffer until eth_mac_tx_complete() returns it. After any
// other result it remains the caller's.
int eth_mac_send(const eth_mac_buffer &buffer, bool last_segment)
{
    DBG_ASSERT(buffer.data && buffer.length > 0);
    if (!mac.inited)
        return ETH_MAC_NOT_READY;
    mutex_guard guard{mac.lock};
    if (!mac.is_started() || mac.cur_pwr_mode != ETH_MAC_D0)
        return ETH_MAC_NOT_READY;
    if (buffer.length > des1_buffer_size)
        return ETH_MAC_FAIL;
    // Writes the data back to memory, where the DMA reads it.
    cpu_dcache_clean_range(buffer.data, buffer.length);

    // hand_to_dma() clears the seen flag before it sets ownership. A scan in between would report
    // the segment as sent.
    gmac_interrupt_guard masked{gmac_int_tx};
    eth_mac_descriptor_t &descriptor = mac.tdes_chain.fetch(mac.tx.insert_idx);
    if (!is_free(descriptor)) {
        ETH_INFO("ETH_MAC: no tx descriptors available\n");
        return ETH_MAC_FAIL;
    }
    // The start index has a value only while a frame is open, that is, after a segment that wasn't
    // the last.
    bool is_first = !mac.tx.tdes_frame_start_idx;
    // ORing suffices because a free descriptor has size 0 and no first or last bit. The interrupt
    // bit from the layout stays.
    descriptor.des1 |= buffer.length;
    if (is_first)
        descriptor.des1 |= tdes1_first;
    if (last_segment)
        descriptor.des1 |= tdes1_last;
    descriptor.des2 = bus_address(buffer.data);
    descriptor.buf_ctxt1 = buffer.ctxt1;
    descriptor.buf_ctxt2 = buffer.ctxt2;
    descriptor_ring::publish(descriptor);

    // The first segment is handed over last, so that the DMA never starts on part of a frame.
    if (is_first)
        mac.tx.tdes_frame_start_idx = mac.tx.insert_idx;
    else
        hand_to_dma(descriptor);
    mac.tx.insert_idx = mac.tdes_chain.next(mac.tx.insert_idx);
    if (last_segment) {
        hand_to_dma(mac.tdes_chain.fetch(*mac.tx.tdes_frame_start_idx));
        mac.tx.tdes_frame_start_idx.reset();
        // Wakes a transmit DMA that was suspended because it found nothing to send.
        gmac_write(gmac_tx_poll_demand, 0);
    }
    return ETH_MAC_OK;
}

std::optional<eth_mac_segment> eth_mac_tx_complete(eth_mac_tx_stats &stats)
{
    mutex_guard guard{mac.lock};
    // The first segment of an open frame has a buffer, is seen and isn't owned by the DMA, so it
    // would pass the checks below as sent. Without an open frame the index is empty and equals
    // nothing.
    if (!mac.is_started() || mac.tx.complete_idx == mac.tx.tdes_frame_start_idx)
        return std::nullopt;
    eth_mac_descriptor_t &descriptor = mac.tdes_chain.fetch(mac.tx.complete_idx);
    if (!descriptor.des2 || descriptor.is_owned_by_dma() || !descriptor.is_seen())
        return std::nullopt;
    mac.tx.complete_idx = mac.tdes_chain.next(mac.tx.complete_idx);

    // The buffer is read out before the fields are cleared below.
    eth_mac_segment sent{.buffer = eth_mac_buffer_of(descriptor),
                         .ends_frame = (descriptor.des1 & tdes1_last) != 0};
    // Starts the sums of a new frame. The destination can only be read here, as later segments
    // don't begin with the Ethernet header.
    if (descriptor.des1 & tdes1_first) {
        mac.tx.completed_length = 0;
        mac.tx.destination = eth_mac_destination_of(sent.buffer);
    }
    mac.tx.completed_length += sent.buffer.length;
    if (sent.ends_frame)
        count_frame(descriptor.des0, stats);

    // Makes the descriptor free for eth_mac_send() again, but keeps the interrupt bit that the
    // layout set once for all rounds.
    descriptor.des1 &= ~(tdes1_first | tdes1_last | des1_buffer_size);
    descriptor.des2 = 0;
    descriptor_ring::publish(descriptor);
    return sent;
}
