// eth_mac_context.h: what the sources of the MAC driver share.
//
// The mutex serialises the threads. The interrupt handler takes none: it only moves the two
// `isr_idx` and marks descriptors as seen, and threads mask it while they rewrite a descriptor.
//
// Functions return ETH_MAC_OK or an error of eth_mac.h, where nothing else is said.
#pragma once

#include <cstdint>

#include "common/base/memory/memory.h"
#include "common/devices/config/ethernet_config.h"
#include "common/devices/ethernet/eth_log.h"
#include "common/devices/ethernet/eth_mac.h"
#include "common/devices/ethernet/eth_mac_registers.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

class descriptor_ring {
public:
    // Returns false when memory is short.
    bool allocate(unsigned count);
    void release();
    // Empties all descriptors and chains them. Each begins with these control bits and flags.
    void lay_out(std::uint32_t des1, std::uint16_t sw_flags);
    // Gives back the buffers that are attached.
    void free_buffers();

    unsigned count() const { return count_; }
    unsigned next(unsigned index) const { return (index + 1) % count_; }
    std::uint32_t address(unsigned index) const { return bus_address(descriptors_ + index); }
    // The descriptor as the DMA has left it. After a change, publish() it.
    eth_mac_descriptor_t &fetch(unsigned index);
    static void publish(const eth_mac_descriptor_t &descriptor);

private:
    eth_mac_descriptor_t *descriptors_ = nullptr;
    unsigned count_ = 0;
};

enum class eth_destination : std::uint8_t { multicast, unicast, broadcast };

// What "ethdrv stats" shows. The g_frames are those without an error. `rx_giant_frame_errs` stays
// 0, since the hardware doesn't tell giant frames from those with a wrong IP header.
struct eth_mac_driver_stats {
    std::uint32_t rx_frames, rx_g_frames, rx_bytes, rx_late_collision_errs, rx_giant_frame_errs,
        rx_crc_errs, rx_ip_chksum_offload_errs, rx_tcp_chksum_offload_errs, rx_misc_errs;
    std::uint32_t tx_frames, tx_g_frames, tx_bytes, tx_ip_chksum_offload_errs,
        tx_tcp_chksum_offload_errs, tx_jabber_errs, tx_frame_flushed_errs, tx_underflow_errs,
        tx_bad_carrier_errs, tx_late_collision_errs, tx_excess_collision_errs,
        tx_excess_deferral_errs, tx_deferral_cnt, tx_collision_cnt, tx_misc_errs;
    std::uint32_t rx_missed_ints, status_at_missed_int;
};

struct eth_mac_context {
    bool inited = false;
    tx_mutex lock;
    const eth_mac_config_t *platform = nullptr;
    eth_mac_callbacks func_table = {};
    eth_phy_context *phy = nullptr;
    eth_address phys_addr = {};
    std::uint32_t rx_budget_bytes = 0;
    unsigned max_bufs = 0;

    unsigned ref_cnt = 0;
    eth_mac_power_mode cur_pwr_mode = ETH_MAC_D0;
    eth_link_option link = ETH_LINK_DOWN;
    std::uint32_t permanent_slots = 0;  // a bit for each filter slot
    std::uint32_t awake_until = 0;      // a tick count: received traffic keeps the system awake

    descriptor_ring rdes_chain;
    struct {
        unsigned isr_idx = 0;              // the next for the interrupt's scan
        unsigned accept_idx = 0;           // the next for the caller
        std::uint32_t scanned_length = 0;  // of the frame that the scan is in
        eth_destination destination = {};  // of the frame that the caller is taking
    } rx;

    descriptor_ring tdes_chain;
    struct {
        unsigned insert_idx = 0;                       // the next to fill
        unsigned isr_idx = 0;                          // the next for the interrupt's scan
        unsigned complete_idx = 0;                     // the next to hand back
        std::optional<unsigned> tdes_frame_start_idx;  // while a frame lacks its last segment
        // Of the frame that is being handed back.
        std::uint32_t completed_length = 0;
        eth_destination destination = {};
    } tx;

    eth_mac_driver_stats stats = {};

    bool is_open() const { return ref_cnt > 0; }
    // The rings exist.
    bool is_started() const { return rdes_chain.count() > 0; }
};
extern eth_mac_context g_eth_mac_ctxt;

// --- registers

inline std::uint32_t gmac_read(std::uint32_t offset)
{
    return bus_read32(g_eth_mac_ctxt.platform->base + offset);
}
inline void gmac_write(std::uint32_t offset, std::uint32_t value)
{
    bus_write32(g_eth_mac_ctxt.platform->base + offset, value);
}
inline void gmac_set_bits(std::uint32_t offset, std::uint32_t bits)
{
    gmac_write(offset, gmac_read(offset) | bits);
}
inline void gmac_clear_bits(std::uint32_t offset, std::uint32_t bits)
{
    gmac_write(offset, gmac_read(offset) & ~bits);
}

// Masks the receive or the transmit interrupt.
class gmac_interrupt_guard {
public:
    explicit gmac_interrupt_guard(gmac_interrupt_bit bit) : bit_{bit}
    {
        gmac_clear_bits(gmac_interrupt_enable, bit_);
    }
    ~gmac_interrupt_guard() { gmac_set_bits(gmac_interrupt_enable, bit_); }
    gmac_interrupt_guard(const gmac_interrupt_guard &) = delete;
    gmac_interrupt_guard &operator=(const gmac_interrupt_guard &) = delete;

private:
    gmac_interrupt_bit bit_;
};

// Lets other threads run until `is_done()`. Returns false when that takes more than `ticks`.
template <typename Condition>
bool eth_mac_yield_until(std::uint32_t ticks, Condition is_done)
{
    for (std::uint32_t start = tx_time_get(); !is_done(); tx_thread_relinquish()) {
        if (tx_time_get() - start > ticks)
            return false;
    }
    return true;
}

// --- eth_mac.cpp

// The caller holds the mutex for these two, and to start, rewind or flush the rings (below).
int eth_mac_start();
void eth_mac_stop();

void eth_mac_attach_interrupt();
void eth_mac_acknowledge_events();
void eth_mac_run_hook(eth_hook_t hook);
eth_mac_buffer eth_mac_buffer_of(const eth_mac_descriptor_t &descriptor);
eth_destination eth_mac_destination_of(const eth_mac_buffer &frame);

// --- eth_mac_link.cpp

int eth_mac_mdio_read(std::uint8_t phy_addr, std::uint8_t reg, std::uint16_t *value);
int eth_mac_mdio_write(std::uint8_t phy_addr, std::uint8_t reg, std::uint16_t value);
// Calls `isr_notify_link`, and keeps the system awake while the link settles. Any context.
void eth_mac_report_link_change();

// --- eth_mac_rx.cpp and eth_mac_tx.cpp. The scans return how many descriptors have finished.

int eth_mac_rx_start();
unsigned eth_mac_rx_scan();
std::uint32_t eth_mac_awake_ticks_left();

int eth_mac_tx_start();
// Empties the ring, and points the stopped DMA at its start.
void eth_mac_tx_rewind();
unsigned eth_mac_tx_scan();
// Gives the frames that are queued a moment to leave.
void eth_mac_tx_flush();

// --- eth_mac_filter.cpp and eth_mac_cmd.cpp

void eth_mac_filter_init();

void eth_mac_dump_rx_ring(int (*print)(const char *format, ...));
void eth_mac_register_commands();
