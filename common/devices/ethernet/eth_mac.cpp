// eth_mac.cpp: the driver's start and stop, its rings, and its interrupt.
#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/ethernet/eth_mac_context.h"
#include "common/devices/ethernet/eth_phy.h"
#include "common/devices/interrupt/irq.h"

eth_mac_context g_eth_mac_ctxt;

namespace {

eth_mac_context &mac = g_eth_mac_ctxt;

constexpr std::uint8_t phy_addr = 0;
constexpr unsigned reset_retries = 100;

constexpr std::uint32_t bus_software_reset = 1 << 0;
constexpr std::uint32_t bus_fixed_bursts_of_8 = 0x00010800;
constexpr std::uint32_t mmc_clear_on_read = 1 << 2;

// The MAC's own counters aren't used, and raise no interrupt.
constexpr struct {
    gmac_register offset;
    std::uint32_t value;
} initial_registers[] = {
    {gmac_bus_mode, bus_fixed_bursts_of_8},
    {gmac_operation_mode,
     gmac_rx_store_and_forward | gmac_tx_store_and_forward | gmac_forward_errors},
    {gmac_interrupt_enable, 0},
    {gmac_mmc_control, mmc_clear_on_read},
    {gmac_mmc_rx_mask, 0x00FFFFFF},
    {gmac_mmc_tx_mask, 0x01FFFFFF},
    {gmac_mmc_ipc_mask, 0x3FFF3FFF},
};

void serve_interrupt(std::uint32_t)
{
    std::uint32_t status = gmac_read(gmac_status);
    if (status & gmac_int_mmc)
        ETH_ERROR("ETH_MAC: unhandled MMC interrupt 0x%08x\n", gmac_read(gmac_mmc_ipc_interrupt));
    DBG_ASSERT(!(status & gmac_int_mmc));
    if (status & gmac_int_line) {
        gmac_read(gmac_line_status);
        eth_mac_report_link_change();
    }

    // A direction that a thread has masked stays pending: otherwise its scan would be missed.
    std::uint32_t masked = ~gmac_read(gmac_interrupt_enable) & (gmac_int_rx | gmac_int_tx);
    std::uint32_t events = status & gmac_dma_events & ~masked;
    gmac_write(gmac_status, events);
    unsigned received = events & gmac_int_rx ? eth_mac_rx_scan() : 0;
    unsigned transmitted = events & gmac_int_tx ? eth_mac_tx_scan() : 0;
    if (received || transmitted)
        mac.func_table.isr_notify_frame(received, transmitted);
}

int eth_mac_sw_reset()
{
    gmac_write(gmac_bus_mode, bus_software_reset);
    for (unsigned retries = reset_retries; gmac_read(gmac_bus_mode) & bus_software_reset;
         --retries) {
        if (retries == 0) {
            ETH_ERROR("ETH_MAC: timeout waiting for MAC SW reset (reg_data=0x%08x)\n",
                      gmac_read(gmac_bus_mode));
            ETH_TRACE("ETH_MAC: <==eth_mac_sw_reset ERR!\n");
            return ETH_MAC_RESET_FAILED;
        }
        ETH_TRACE("ETH_MAC: eth_mac_sw_reset retries=%d\n", retries);
        tx_thread_sleep(1);
    }
    ETH_TRACE("ETH_MAC: <==eth_mac_sw_reset OK\n");
    return ETH_MAC_OK;
}

int reset_mac_and_phy()
{
    eth_mac_config(&mac.platform);
    DBG_ASSERT(mac.platform && mac.platform->func_table);
    eth_mac_run_hook(mac.platform->func_table->platform_init);

    eth_phy_init({eth_mac_mdio_read, eth_mac_mdio_write});
    if (int result = eth_mac_sw_reset(); result != ETH_MAC_OK)
        return result;
    if (eth_phy_open(phy_addr, &mac.phy) != ETH_PHY_OK ||
        eth_phy_register_link_notify(mac.phy, eth_mac_report_link_change) != ETH_PHY_OK)
        return ETH_MAC_FAIL;
    return ETH_MAC_OK;
}

void release_rings()
{
    ETH_TRACE("ETH_MAC: ==>eth_mac_rdes_free_bufs\n");
    mac.rdes_chain.release();
    ETH_TRACE("ETH_MAC: <==eth_mac_rdes_free_bufs\n");
    ETH_TRACE("ETH_MAC: ==>eth_mac_tdes_free_bufs\n");
    mac.tdes_chain.release();
    ETH_TRACE("ETH_MAC: <==eth_mac_tdes_free_bufs\n");
}

}  // namespace

// --- rings

bool descriptor_ring::allocate(unsigned count)
{
    DBG_ASSERT(count_ == 0);
    descriptors_ = static_cast<eth_mac_descriptor_t *>(
        mem_malloc_for_dma(mem_system, count * sizeof(eth_mac_descriptor_t)));
    count_ = descriptors_ ? count : 0;
    std::fill_n(descriptors_, count_, eth_mac_descriptor_t{});
    cpu_dcache_clean_range(descriptors_, count_ * sizeof(eth_mac_descriptor_t));
    return descriptors_;
}

void descriptor_ring::release()
{
    free_buffers();
    count_ = 0;
    mem_free(std::exchange(descriptors_, nullptr));
}

void descriptor_ring::lay_out(std::uint32_t des1, std::uint16_t sw_flags)
{
    for (unsigned i = 0; i < count_; ++i) {
        descriptors_[i] = {.des1 = des1 | (next(i) == 0 ? des1_end_of_ring : des1_chained),
                           .des3 = address(next(i)),
                           .sw_flags = sw_flags};
        publish(descriptors_[i]);
    }
}

void descriptor_ring::free_buffers()
{
    for (unsigned i = 0; i < count_; ++i) {
        eth_mac_descriptor_t &descriptor = fetch(i);
        if (descriptor.des2)
            mac.func_table.free_user_buf(eth_mac_buffer_of(descriptor));
        descriptor.des2 = 0;
        publish(descriptor);
    }
}

eth_mac_descriptor_t &descriptor_ring::fetch(unsigned index)
{
    DBG_ASSERT(index < count_);
    cpu_dcache_invalidate_range(descriptors_ + index, sizeof(eth_mac_descriptor_t));
    return descriptors_[index];
}

void descriptor_ring::publish(const eth_mac_descriptor_t &descriptor)
{
    cpu_dcache_clean_range(&descriptor, sizeof descriptor);
}

eth_mac_buffer eth_mac_buffer_of(const eth_mac_descriptor_t &descriptor)
{
    return {bus_pointer<std::uint8_t>(descriptor.des2), descriptor.buffer_size(),
            descriptor.buf_ctxt1, descriptor.buf_ctxt2};
}

// A frame without a whole header counts as neither unicast nor broadcast.
eth_destination eth_mac_destination_of(const eth_mac_buffer &frame)
{
    if (frame.length < ETH_HEADER_SIZE)
        return eth_destination::multicast;
    if (!(frame.data[0] & 1))
        return eth_destination::unicast;
    return std::equal(ETH_BROADCAST.begin(), ETH_BROADCAST.end(), frame.data)
               ? eth_destination::broadcast
               : eth_destination::multicast;
}

// --- start and stop

void eth_mac_run_hook(eth_hook_t hook)
{
    int result = hook ? hook() : 0;
    DBG_ASSERT_VALUE(result == 0, result);
}

void eth_mac_attach_interrupt()
{
    unsigned interrupt = mac.platform->interrupt;
    irq_attach_handler(interrupt, irq_any_slot, serve_interrupt, interrupt);
    irq_enable(interrupt);
}

void eth_mac_acknowledge_events()
{
    gmac_read(gmac_line_status);
    gmac_write(gmac_status, gmac_dma_events);
}

// A start that fails leaves no ring and keeps no buffer.
int eth_mac_start()
{
    int result = eth_mac_rx_start();
    if (result == ETH_MAC_OK)
        result = eth_mac_tx_start();
    if (result != ETH_MAC_OK) {
        gmac_write(gmac_interrupt_enable, 0);
        release_rings();
        return result;
    }
    eth_mac_acknowledge_events();
    gmac_write(gmac_interrupt_enable, gmac_running_interrupts);
    gmac_set_bits(gmac_operation_mode, gmac_start_rx | gmac_start_tx);
    gmac_set_bits(gmac_config, gmac_receiver_on | gmac_transmitter_on);
    return ETH_MAC_OK;
}

void eth_mac_stop()
{
    if (!mac.is_started())
        return;
    eth_mac_tx_flush();  // the last frame may be the release of a DHCP lease
    gmac_write(gmac_interrupt_enable, 0);
    gmac_clear_bits(gmac_config, gmac_receiver_on | gmac_transmitter_on);
    gmac_clear_bits(gmac_operation_mode, gmac_start_rx | gmac_start_tx);
    release_rings();
}

int eth_mac_init(const eth_address &phys_addr, eth_link_option option,
                 const eth_mac_callbacks &func_table, std::uint32_t rx_budget_bytes,
                 unsigned max_bufs)
{
    if (mac.inited)
        return ETH_MAC_ALREADY_INITED;
    DBG_ASSERT(func_table.get_user_buf && func_table.free_user_buf && func_table.isr_notify_frame);
    DBG_ASSERT(cpu_get_dcache_line_size() == ETH_MAC_CACHE_LINE_SIZE);
    ETH_TRACE("ETH_MAC: %s: cache_line_size=%d\n", __func__, cpu_get_dcache_line_size());
    ETH_INFO("ETH_MAC: Using MAC address %02X:%02X:%02X:%02X:%02X:%02X\n", phys_addr[0],
             phys_addr[1], phys_addr[2], phys_addr[3], phys_addr[4], phys_addr[5]);
    if (phys_addr == eth_address{}) {
        ETH_ERROR("ETH_MAC: Invalid MAC address!\n");
        return ETH_MAC_INVALID_ADDRESS;
    }
    tx_status threadx_rcode = tx_mutex_create(mac.lock, "eth_mac", true);
    if (threadx_rcode != TX_SUCCESS)
        ETH_ERROR("ETH_MAC: error creating mutex (threadx_rcode=0x%02x)\n", threadx_rcode);
    DBG_ASSERT(threadx_rcode == TX_SUCCESS);

    mutex_guard guard{mac.lock};
    mac.func_table = func_table;
    mac.phys_addr = phys_addr;
    mac.rx_budget_bytes = rx_budget_bytes;
    mac.max_bufs = max_bufs;
    bus_write32(lp_total_frames, 0);
    bus_write32(lp_filtered_frames, 0);
    if (int result = reset_mac_and_phy(); result != ETH_MAC_OK)
        return result;

    gmac_write(gmac_config,
               gmac_no_carrier_sense | gmac_port_mii | gmac_speed_100 | gmac_checksum_offload);
    for (const auto &[offset, value] : initial_registers)
        gmac_write(offset, value);
    eth_mac_filter_init();
    mac.inited = true;
    eth_mac_apply_config_options(option);
    eth_mac_attach_interrupt();
    eth_mac_register_commands();
    return ETH_MAC_OK;
}

int eth_mac_open()
{
    if (!mac.inited)
        return ETH_MAC_NOT_READY;
    mutex_guard guard{mac.lock};
    bool starts_now = !mac.is_open() && mac.cur_pwr_mode != ETH_MAC_D3;
    int result = starts_now ? eth_mac_start() : ETH_MAC_OK;
    if (result == ETH_MAC_OK)
        ++mac.ref_cnt;
    return result;
}

int eth_mac_close()
{
    if (!mac.inited) {
        ETH_TRACE("ETH_MAC: <==eth_mac_close (not inited!)\n");
        return 0;
    }
    mutex_guard guard{mac.lock};
    if (mac.is_open() && --mac.ref_cnt == 0)
        eth_mac_stop();
    ETH_TRACE("ETH_MAC: <==eth_mac_close (refs=%d)\n", mac.ref_cnt);
    return static_cast<int>(mac.ref_cnt);
}

eth_address eth_mac_get_phys_addr()
{
    return mac.phys_addr;
}

eth_phy_context *eth_mac_get_phy_hndl()
{
    return mac.phy;
}
