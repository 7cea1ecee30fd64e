// eth_mac.h: the driver of the Ethernet MAC. It moves frames between the wire and the caller's
// buffers without copying them, and sets up the PHY.
//
// Any thread may call. A buffer that the driver holds comes back through eth_mac_recv(),
// eth_mac_tx_complete() or `free_user_buf`.
//
// Functions that return an int give one of the results below, unless stated otherwise.
#pragma once

#include <cstdint>
#include <optional>

#include "common/devices/ethernet/eth_frame.h"

constexpr int ETH_MAC_OK = 0;
constexpr int ETH_MAC_FAIL = -1;
constexpr int ETH_MAC_RESET_FAILED = -11;
constexpr int ETH_MAC_INVALID_ADDRESS = -12;
constexpr int ETH_MAC_NO_BUFFER = -13;
constexpr int ETH_MAC_BUFFER_SIZES_DIFFER = -14;
constexpr int ETH_MAC_BUDGET_TOO_SMALL = -15;
constexpr int ETH_MAC_ALREADY_INITED = -16;
constexpr int ETH_MAC_NOT_READY = -18;                     // not initialised, not open, or asleep
constexpr int ETH_MAC_NO_FILTER_SLOT = ETH_MAC_NOT_READY;  // all are taken
constexpr int ETH_MAC_TIMEOUT = -19;                       // of the management bus to the PHY

// A setting of speed and duplex, or what the link runs at.
enum eth_link_option : std::uint8_t {
    ETH_LINK_AUTO = 0,  // only as a setting
    ETH_LINK_DOWN = 0,  // only as a state
    ETH_LINK_10_HALF,
    ETH_LINK_10_FULL,
    ETH_LINK_100_HALF,
    ETH_LINK_100_FULL,
    ETH_LINK_1000_HALF,
    ETH_LINK_1000_FULL,
};

// Memory that devices can reach, of at most 2047 bytes. The two contexts are the caller's.
struct eth_mac_buffer {
    std::uint8_t *data = nullptr;
    std::uint32_t length = 0;
    std::uint16_t ctxt1 = 0;
    void *ctxt2 = nullptr;
};

struct eth_mac_callbacks {
    // A receive buffer that has whole cache lines to itself, or one without data when there is
    // none. All have the same length.
    eth_mac_buffer (*get_user_buf)();
    void (*free_user_buf)(const eth_mac_buffer &buffer);
    // These two run in interrupt context, and only signal a thread. The counts are of buffers.
    void (*isr_notify_frame)(unsigned received, unsigned transmitted);
    void (*isr_notify_link)();  // may be null
};

// Statistics that the driver counts for its caller.
struct eth_mac_rx_stats {
    std::uint32_t good_frames, error_frames;
    std::uint32_t unicast_frames, broadcast_frames;  // of the good ones
    std::uint32_t late_collisions, crc_errors, payload_checksum_errors;
    std::uint32_t ip_header_errors;  // and giant frames
    std::uint32_t other_errors;
    std::uint32_t good_bytes;
};
struct eth_mac_tx_stats {
    std::uint32_t good_frames, error_frames;
    std::uint32_t unicast_frames, broadcast_frames;  // of the good ones
    std::uint32_t late_collisions, excess_collisions;
    std::uint32_t other_errors;  // underflows and flushed frames among them
    std::uint32_t carrier_errors, excess_deferrals, jabber_timeouts, checksum_errors;
    std::uint32_t good_bytes, deferrals, collisions;
};

// --- start and stop

// Resets MAC and PHY, and configures the link as by eth_mac_apply_config_options(). The receive
// ring will get as many buffers as fit `rx_budget_bytes`, and the transmit ring takes up to
// `max_bufs`.
int eth_mac_init(const eth_address &phys_addr, eth_link_option option,
                 const eth_mac_callbacks &func_table, std::uint32_t rx_budget_bytes,
                 unsigned max_bufs);
// The first open starts the MAC, and the last close stops it. Close returns how many opens remain.
int eth_mac_open();
int eth_mac_close();

eth_address eth_mac_get_phys_addr();
struct eth_phy_context *eth_mac_get_phy_hndl();

// --- frames

struct eth_mac_segment {
    eth_mac_buffer buffer;    // the length is that of the data; received frames include their CRC
    bool ends_frame = false;  // the frame's last segment, with which the statistics count it
    bool is_partial = false;  // a received frame that fills several buffers
};

// Returns the next received buffer. To be called for each that `isr_notify_frame` has announced.
// Frames with errors are delivered too, and counted as such. When `get_user_buf` has no
// replacement, the buffer is dropped instead, and the result is empty.
std::optional<eth_mac_segment> eth_mac_recv(eth_mac_rx_stats &stats);

// Queues a frame's next segment. After ETH_MAC_FAIL (the ring is full) it may be offered again.
// Unless the result is ETH_MAC_OK, the buffer stays the caller's.
int eth_mac_send(const eth_mac_buffer &buffer, bool last_segment);
// The next buffer that has been sent.
std::optional<eth_mac_segment> eth_mac_tx_complete(eth_mac_tx_stats &stats);

// --- the link

// Asks the PHY, and adapts the MAC when the link has changed.
eth_link_option eth_mac_get_link_status();
// Sets speed and duplex, or the nearest that the PHY has. A change takes the link down for a
// moment.
int eth_mac_apply_config_options(eth_link_option option);

// --- which destinations are received besides the own address and broadcasts

// Takes one of the 31 filter slots. A bit in `ignored_bytes` leaves that byte uncompared; bit 0 is
// for the first one. eth_mac_clear_multicast() leaves a permanent address.
int eth_mac_add_filter_addr(const eth_address &address, std::uint8_t ignored_bytes, bool permanent);
// Frees the address's slot, if it has one.
int eth_mac_remove_filter_addr(const eth_address &address);
// A slot while there is one, else a bit in the hash table.
int eth_mac_add_multicast(const eth_address &address);
// Empties the hash table, and all slots but those of permanent addresses.
int eth_mac_clear_multicast();

// --- power. There is no direct change between D2 and D3.

enum eth_mac_power_mode : std::uint8_t {
    ETH_MAC_D0 = 0,  // on
    ETH_MAC_D2 = 2,  // the low-power processor receives; nothing can be sent
    ETH_MAC_D3 = 3,  // off
};
// What the low-power processor needs to know in D2.
struct eth_mac_wake_config {
    eth_address phys_addr = {};
    std::uint32_t ipv4_addr = 0;  // in network byte order
    std::uint32_t wake_ms = 0;    // what the processor does with this time isn't known
};
// ETH_MAC_FAIL: D2 is refused because received frames wait for the caller or came a moment ago, and
// the MAC stays in D0. For D2 an open MAC needs at least 12 receive buffers, of at least 1520
// bytes.
int eth_mac_set_power_mode(eth_mac_power_mode mode, const eth_mac_wake_config &wake = {});
