// eth_mac_registers.h: the MAC's registers and descriptors, and the area of on-chip memory that the
// driver shares with the low-power processor.
#pragma once

#include <cstdint>

enum gmac_register : std::uint32_t {
    gmac_config = 0x0000,
    gmac_frame_filter = 0x0004,
    gmac_hash_high = 0x0008,
    gmac_hash_low = 0x000C,
    gmac_gmii_address = 0x0010,
    gmac_gmii_data = 0x0014,
    gmac_address0 = 0x0040,     // each of the 32 slots has a high and a low word
    gmac_line_status = 0x00D8,  // reading it acknowledges gmac_int_line
    gmac_mmc_control = 0x0100,
    gmac_mmc_rx_mask = 0x010C,
    gmac_mmc_tx_mask = 0x0110,
    gmac_mmc_ipc_mask = 0x0200,
    gmac_mmc_ipc_interrupt = 0x0208,
    gmac_address16 = 0x0800,
    gmac_bus_mode = 0x1000,
    gmac_tx_poll_demand = 0x1004,
    gmac_rx_poll_demand = 0x1008,
    gmac_rx_list = 0x100C,
    gmac_tx_list = 0x1010,
    gmac_status = 0x1014,
    gmac_operation_mode = 0x1018,
    gmac_interrupt_enable = 0x101C,
    gmac_current_tdes = 0x1048,
    gmac_current_rdes = 0x104C,
    gmac_current_tbuf = 0x1050,
    gmac_current_rbuf = 0x1054,
};

enum gmac_config_bit : std::uint32_t {
    gmac_receiver_on = 1 << 2,
    gmac_transmitter_on = 1 << 3,
    gmac_link_up = 1 << 8,
    gmac_checksum_offload = 1 << 10,
    gmac_full_duplex = 1 << 11,
    gmac_no_receive_own = 1 << 13,
    gmac_speed_100 = 1 << 14,
    gmac_port_mii = 1 << 15,
    gmac_no_carrier_sense = 1 << 16,
};

enum gmac_filter_bit : std::uint32_t {
    gmac_multicast_by_hash = 1 << 2,
    gmac_invert_source_filter = 1 << 8,
    gmac_filter_sources = 1 << 9,
    gmac_hash_or_slot = 1 << 10,  // either lets a frame pass
};

enum gmac_operation_bit : std::uint32_t {
    gmac_start_rx = 1 << 1,
    gmac_forward_errors = 1 << 7,
    gmac_start_tx = 1 << 13,
    gmac_tx_store_and_forward = 1 << 21,
    gmac_rx_store_and_forward = 1 << 25,
};

// Bits of the status register. The enable register has those of the DMA's events as well.
enum gmac_interrupt_bit : std::uint32_t {
    gmac_int_tx = 1 << 0,
    gmac_int_tx_no_buffer = 1 << 2,
    gmac_int_tx_jabber = 1 << 3,
    gmac_int_rx_overflow = 1 << 4,
    gmac_int_rx = 1 << 6,
    gmac_int_rx_early = 1 << 14,
    gmac_int_line = 1 << 26,
    gmac_int_mmc = 1 << 27,
};
constexpr std::uint32_t gmac_dma_events = 0x1E7FF;  // acknowledged by writing them to the status
constexpr std::uint32_t gmac_running_interrupts =
    gmac_dma_events &
    ~(gmac_int_tx_no_buffer | gmac_int_tx_jabber | gmac_int_rx_overflow | gmac_int_rx_early);

// The states of the two DMA processes.
constexpr unsigned gmac_rx_state(std::uint32_t status)
{
    return status >> 17 & 7;
}
constexpr unsigned gmac_tx_state(std::uint32_t status)
{
    return status >> 20 & 7;
}

// --- descriptors

constexpr std::uint32_t ETH_MAC_CACHE_LINE_SIZE = 32;

constexpr std::uint32_t des0_error = 1 << 15;
constexpr std::uint32_t des0_own = 1u << 31;  // the DMA has the descriptor

enum rdes0_bit : std::uint32_t {
    rdes0_payload_checksum = 1 << 0,
    rdes0_crc = 1 << 1,
    rdes0_late_collision = 1 << 6,
    rdes0_ip_header_or_giant = 1 << 7,
    rdes0_last = 1 << 8,
    rdes0_first = 1 << 9,
};
// In a frame's last descriptor; with the CRC.
constexpr std::uint32_t rdes0_frame_length(std::uint32_t des0)
{
    return des0 >> 16 & 0x3FFF;
}

enum tdes0_bit : std::uint32_t {
    tdes0_deferred = 1 << 0,
    tdes0_underflow = 1 << 1,
    tdes0_excess_deferral = 1 << 2,
    tdes0_excess_collisions = 1 << 8,
    tdes0_late_collision = 1 << 9,
    tdes0_no_carrier = 1 << 10,
    tdes0_lost_carrier = 1 << 11,
    tdes0_payload_checksum = 1 << 12,
    tdes0_flushed = 1 << 13,
    tdes0_jabber = 1 << 14,
    tdes0_ip_header = 1 << 16,
};
constexpr std::uint32_t tdes0_collisions(std::uint32_t des0)
{
    return des0 & tdes0_excess_collisions ? 16 : des0 >> 3 & 0xF;
}

enum des1_bit : std::uint32_t {
    des1_buffer_size = 0x7FF,  // the field's mask
    des1_chained = 1 << 24,
    des1_end_of_ring = 1 << 25,
    tdes1_first = 1 << 29,
    tdes1_last = 1 << 30,
    tdes1_interrupt = 1u << 31,
};

enum descriptor_sw_flag : std::uint16_t {
    sw_seen = 1 << 0,     // the interrupt's scan has passed it since the DMA finished
    sw_partial = 1 << 1,  // the received frame fills several descriptors
};

// Four words for the hardware, and the driver's own. One cache line, so that cleaning a descriptor
// never touches its neighbour.
struct eth_mac_descriptor_t {
    std::uint32_t des0;  // status
    std::uint32_t des1;  // control
    std::uint32_t des2;  // the buffer
    std::uint32_t des3;  // the next descriptor
    void *buf_ctxt2;     // these two are the contexts of eth_mac_buffer
    std::uint16_t buf_ctxt1;
    std::uint16_t sw_flags;   // descriptor_sw_flag bits
    std::uint32_t frame_len;  // this descriptor's share of a received frame

    bool is_owned_by_dma() const { return des0 & des0_own; }
    bool is_seen() const { return sw_flags & sw_seen; }
    std::uint32_t buffer_size() const { return des1 & des1_buffer_size; }
};
static_assert(sizeof(eth_mac_descriptor_t) == ETH_MAC_CACHE_LINE_SIZE);

// --- the shared area

constexpr unsigned ETH_MAC_PWR_RDES_CNT = 12;
constexpr std::uint32_t ETH_MAC_PWR_RX_BUF_SIZE = 1520;
constexpr std::uint32_t ETH_MAC_PWR_RX_BUF_SIZE_ALIGNED = 1536;

enum low_power_area : std::uint32_t {
    lp_descriptors = 0xFF20B000,
    lp_buffers = lp_descriptors + 0x0180,
    lp_mac_base = lp_descriptors + 0x4980,
    lp_mac_interrupt = lp_descriptors + 0x4984,
    lp_phys_addr = lp_descriptors + 0x4A54,  // the MAC address
    lp_ipv4_addr = lp_descriptors + 0x4A5C,
    lp_wake_ticks = lp_descriptors + 0x4A60,   // see eth_mac_wake_config::wake_ms
    lp_link_option = lp_descriptors + 0x4A64,  // a byte: the eth_link_option before the sleep
    lp_mac_is_open = lp_descriptors + 0x4A65,  // a byte
    lp_total_frames = lp_descriptors + 0x4A68,
    lp_filtered_frames = lp_descriptors + 0x4A6C,
};
