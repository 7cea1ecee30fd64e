// eth_mac_power.cpp: the MAC's power modes.
//
// In D2 the MAC receives into a small ring in on-chip memory, which the low-power processor
// watches. On the way back to D0 those frames are copied to the end of the driver's own ring, where
// they precede whatever the DMA receives next into its start.
#include <algorithm>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/ethernet/eth_mac_context.h"
#include "common/devices/interrupt/irq.h"
#include "common/system/power/pwr_mgr.h"

namespace {

eth_mac_context &mac = g_eth_mac_ctxt;

constexpr std::uint32_t dma_stop_ticks = 4;
constexpr std::uint32_t drain_ticks = 100;

// A bit for each state in which a DMA process is moving data or descriptors.
// Receive: 1 fetches a descriptor, 5 closes one, 7 stores data.
constexpr unsigned rx_busy_states = 1 << 1 | 1 << 5 | 1 << 7;
// Transmit: 1 fetches a descriptor, 2 waits for the frame's status, 3 reads data, 7 closes one.
constexpr unsigned tx_busy_states = 1 << 1 | 1 << 2 | 1 << 3 | 1 << 7;

void stop_rx_dma()
{
    gmac_clear_bits(gmac_operation_mode, gmac_start_rx);
    bool rx_idle = eth_mac_yield_until(dma_stop_ticks, [] {
        return !(rx_busy_states >> gmac_rx_state(gmac_read(gmac_status)) & 1);
    });
    DBG_ASSERT(rx_idle);
}

void stop_tx_dma()
{
    auto state = [] { return gmac_tx_state(gmac_read(gmac_status)); };
    gmac_clear_bits(gmac_operation_mode, gmac_start_tx);
    bool tx_idle =
        eth_mac_yield_until(dma_stop_ticks, [&] { return !(tx_busy_states >> state() & 1); });
    if (!tx_idle)
        ETH_ERROR("ETH_MAC: timeout waiting for tx idle (state=%d, ticks=%d)\n", state(),
                  dma_stop_ticks);
    DBG_ASSERT(tx_idle);
}

// Does what the interrupt handler would for received frames. Returns whether there were any.
bool announce_received()
{
    irq_guard masked;
    unsigned received = eth_mac_rx_scan();
    if (received > 0)
        mac.func_table.isr_notify_frame(received, 0);
    return received > 0;
}

// --- the shared area

std::uint32_t lp_descriptor(unsigned index)
{
    return lp_descriptors + index % ETH_MAC_PWR_RDES_CNT * ETH_MAC_CACHE_LINE_SIZE;
}

std::uint32_t lp_buffer(unsigned index)
{
    return lp_buffers + index % ETH_MAC_PWR_RDES_CNT * ETH_MAC_PWR_RX_BUF_SIZE_ALIGNED;
}

void fill_area(const eth_mac_wake_config &wake)
{
    bus_write32(lp_mac_base, mac.platform->base);
    bus_write32(lp_mac_interrupt, mac.platform->interrupt);
    for (std::uint32_t i = 0; i < ETH_ADDRESS_SIZE; ++i)
        bus_write8(lp_phys_addr + i, wake.phys_addr[i]);
    bus_write32(lp_ipv4_addr, wake.ipv4_addr);
    bus_write32(lp_wake_ticks, mac.is_started() ? wake.wake_ms / TX_MSEC_PER_TICK : 0);
    bus_write8(lp_link_option, mac.link);
    bus_write8(lp_mac_is_open, mac.is_started());
}

void lay_out_area_ring()
{
    for (unsigned i = 0; i < ETH_MAC_PWR_RDES_CNT; ++i) {
        bool is_last = i + 1 == ETH_MAC_PWR_RDES_CNT;
        const std::uint32_t words[] = {
            des0_own, (is_last ? des1_end_of_ring : des1_chained) | ETH_MAC_PWR_RX_BUF_SIZE,
            lp_buffer(i), is_last ? 0 : lp_descriptor(i + 1)};
        for (std::uint32_t word = 0; word < std::size(words); ++word)
            bus_write32(lp_descriptor(i) + 4 * word, words[word]);
    }
}

void copy_from_area(unsigned index, eth_mac_descriptor_t &target)
{
    eth_mac_buffer buffer = eth_mac_buffer_of(target);
    DBG_ASSERT(buffer.data && buffer.length >= ETH_MAC_PWR_RX_BUF_SIZE);
    std::uint32_t des0 = bus_read32(lp_descriptor(index));
    std::uint32_t length = ETH_MAC_PWR_RX_BUF_SIZE;
    if (des0 & rdes0_last)
        length = std::min(length, rdes0_frame_length(des0));
    for (std::uint32_t offset = 0; offset < length; offset += 4) {
        std::uint32_t word = bus_read32(lp_buffer(index) + offset);
        std::memcpy(buffer.data + offset, &word, sizeof word);
    }
    cpu_dcache_clean_range(buffer.data, length);
    target.des0 = des0;
    descriptor_ring::publish(target);
}

// The filled descriptors lie just before the one that the DMA would use next.
void take_over_area_frames()
{
    unsigned rdes_cnt = mac.rdes_chain.count();
    DBG_ASSERT(rdes_cnt >= ETH_MAC_PWR_RDES_CNT);
    unsigned next = (gmac_read(gmac_current_rdes) - lp_descriptors) / ETH_MAC_CACHE_LINE_SIZE;
    unsigned end = next + ETH_MAC_PWR_RDES_CNT;  // the same descriptor, since the index wraps
    unsigned filled = 0;
    while (filled < ETH_MAC_PWR_RDES_CNT &&
           !(bus_read32(lp_descriptor(end - filled - 1)) & des0_own))
        ++filled;

    for (unsigned age = filled; age > 0; --age)
        copy_from_area(end - age, mac.rdes_chain.fetch(rdes_cnt - age));
    mac.rx = {};
    mac.rx.isr_idx = mac.rx.accept_idx = (rdes_cnt - filled) % rdes_cnt;
    gmac_write(gmac_rx_list, mac.rdes_chain.address(0));
}

// --- into D2

void report_drain_timeout()
{
    const tx_thread *self = tx_thread_identify();
    dbg_printf("####TIMEOUT####\n");
    dbg_printf("thread info: name=\"%s\" pri=%d\n", self->name, self->priority);
    dbg_printf("DMA status reg: %08x\n", gmac_read(gmac_status));
    dbg_printf("DMA enable reg: %08x\n", gmac_read(gmac_interrupt_enable));
    eth_mac_dump_rx_ring(dbg_printf);
}

// Waits, without the mutex, until the caller has taken every received buffer.
bool drain_rx_ring()
{
    bool drained = eth_mac_yield_until(drain_ticks, [] {
        mutex_guard guard{mac.lock};
        if (!mac.is_started())
            return true;
        if (announce_received()) {
            ++mac.stats.rx_missed_ints;
            mac.stats.status_at_missed_int = gmac_read(gmac_status);
        }
        return mac.rdes_chain.fetch(mac.rx.accept_idx).is_owned_by_dma();
    });
    if (!drained)
        report_drain_timeout();
    return drained;
}

// Returns false while received traffic keeps the system awake.
bool may_sleep()
{
    std::uint32_t remaining_ms = eth_mac_awake_ticks_left() * TX_MSEC_PER_TICK;
    if (remaining_ms == 0)
        return true;
    ETH_TRACE("ETH_MAC: delaying %dms\n", remaining_ms);
    pwr_mgr_request_state(pwr_mgr_io_wake(remaining_ms));
    return false;
}

// Returns whether D2 has been entered. If not, reception is stopped and the MAC is held open.
bool begin_d2(const eth_mac_wake_config &wake)
{
    mutex_guard guard{mac.lock};
    eth_mac_get_link_status();
    fill_area(wake);
    if (!mac.is_started()) {
        irq_detach_handler(mac.platform->interrupt);
        mac.cur_pwr_mode = ETH_MAC_D2;
        return true;
    }
    ++mac.ref_cnt;
    stop_rx_dma();
    return false;
}

void hand_over_reception()
{
    lay_out_area_ring();
    gmac_write(gmac_rx_list, lp_descriptors);
    eth_mac_tx_flush();
    stop_tx_dma();
    irq_detach_handler(mac.platform->interrupt);
    eth_mac_acknowledge_events();
    mac.cur_pwr_mode = ETH_MAC_D2;
}

int eth_mac_pwr_trans_D0_to_D2(const eth_mac_wake_config &wake)
{
    ETH_TRACE("ETH_MAC: ==>%s\n", __func__);
    if (begin_d2(wake))
        return ETH_MAC_OK;
    bool drained = drain_rx_ring();

    mutex_guard guard{mac.lock};
    if (!mac.is_started())
        return ETH_MAC_FAIL;
    bool sleeps = drained && may_sleep();
    if (sleeps)
        hand_over_reception();
    gmac_set_bits(gmac_operation_mode, gmac_start_rx);
    if (!sleeps)
        eth_mac_close();
    return sleeps ? ETH_MAC_OK : ETH_MAC_FAIL;
}

// --- back from D2

void eth_mac_pwr_trans_D2_to_D0()
{
    ETH_TRACE("ETH_MAC: ==>%s\n", __func__);
    if (eth_mac_get_link_status() != bus_read8(lp_link_option))
        eth_mac_report_link_change();
    // A shutdown may have stopped the MAC in D2, in spite of the extra reference.
    if (!bus_read8(lp_mac_is_open) || !mac.is_started()) {
        eth_mac_attach_interrupt();
        return;
    }
    eth_mac_tx_rewind();
    stop_rx_dma();
    eth_mac_acknowledge_events();
    take_over_area_frames();
    announce_received();
    eth_mac_attach_interrupt();
    gmac_set_bits(gmac_operation_mode, gmac_start_rx | gmac_start_tx);
    eth_mac_close();
}

// --- the three modes

int eth_mac_pwr_enter_mode_D0(const eth_mac_wake_config &)
{
    mutex_guard guard{mac.lock};
    int result = ETH_MAC_OK;
    if (mac.cur_pwr_mode == ETH_MAC_D2) {
        eth_mac_pwr_trans_D2_to_D0();
    } else if (mac.cur_pwr_mode == ETH_MAC_D3) {
        irq_enable(mac.platform->interrupt);
        result = mac.is_open() ? eth_mac_start() : ETH_MAC_OK;
    }
    mac.cur_pwr_mode = ETH_MAC_D0;
    return result;
}

int eth_mac_pwr_enter_mode_D2(const eth_mac_wake_config &wake)
{
    DBG_ASSERT(mac.cur_pwr_mode != ETH_MAC_D3);
    return mac.cur_pwr_mode == ETH_MAC_D2 ? ETH_MAC_OK : eth_mac_pwr_trans_D0_to_D2(wake);
}

int eth_mac_pwr_enter_mode_D3(const eth_mac_wake_config &)
{
    mutex_guard guard{mac.lock};
    DBG_ASSERT(mac.cur_pwr_mode != ETH_MAC_D2);
    eth_mac_stop();
    irq_disable(mac.platform->interrupt);
    mac.cur_pwr_mode = ETH_MAC_D3;
    return ETH_MAC_OK;
}

}  // namespace

int eth_mac_set_power_mode(eth_mac_power_mode pwr_mode, const eth_mac_wake_config &wake)
{
    static constexpr struct {
        const char *name;
        int (*enter)(const eth_mac_wake_config &);
    } modes[] = {
        {"eth_mac_pwr_enter_mode_D0", eth_mac_pwr_enter_mode_D0},
        {"eth_mac_pwr_enter_mode_D0", eth_mac_pwr_enter_mode_D0},  // the MAC has no D1
        {"eth_mac_pwr_enter_mode_D2", eth_mac_pwr_enter_mode_D2},
        {"eth_mac_pwr_enter_mode_D3", eth_mac_pwr_enter_mode_D3},
    };
    ETH_TRACE("ETH_MAC: ==>%s (pwr_mode=%d)\n", __func__, pwr_mode);
    DBG_ASSERT(pwr_mode < std::size(modes));
    if (!mac.inited)
        return ETH_MAC_NOT_READY;
    const auto &[name, enter] = modes[pwr_mode];
    ETH_TRACE("ETH_MAC: ==>%s (cur_pwr_mode=%d)\n", name, mac.cur_pwr_mode);
    int result = enter(wake);
    ETH_TRACE("ETH_MAC: <==%s\n", name);
    return result;
}
