#include "common/devices/spi/spi.h"

#include <algorithm>
#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/spi/spi_block.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

tx_event_flags spi_flags;

namespace {

// Bits of CTRLR0.
constexpr std::uint32_t ctrl_kept_at_reset = 0xFCCF;   // all but the frame format and the mode
constexpr std::uint32_t ctrl_frame_size = 0xF;         // the frame's bits, minus 1
constexpr std::uint32_t ctrl_smallest_frame_size = 3;  // spi_dfs_04
constexpr std::uint32_t ctrl_phase = 1u << 6;
constexpr std::uint32_t ctrl_polarity = 1u << 7;
constexpr std::uint32_t ctrl_loopback = 1u << 11;

constexpr std::uint32_t largest_divisor = 0xFFFE;
constexpr unsigned interrupt_slot = 1;

const spi_platform_config_t *my_platform_config = nullptr;
spi_handle_t *spi_handles = nullptr;
spi_block_t *spi_blocks = nullptr;
bool spi_init_complete = false;

void check(const spi_handle_t *my_handle)
{
    DBG_ASSERT(NULL != my_handle);
    DBG_ASSERT(SPI_HANDLE_COOKIE == my_handle->cookie);
    DBG_ASSERT(true == spi_init_complete);
    DBG_ASSERT(NULL != my_handle->device_info);
}

// Whether another device of the block is as asked.
template <typename Question>
bool any_other(const spi_handle_t *my_handle, Question question)
{
    return std::ranges::any_of(spi_devices(), [&](const spi_handle_t &each) {
        return &each != my_handle && each.block == my_handle->block && question(each);
    });
}

bool uses_dma(const spi_handle_t &handle)
{
    return handle.bus_config.dma_option == spi_dma_option_enabled;
}

// The divisor is even, and never makes the bus faster than asked.
void compute_divisor(spi_handle_t *my_handle)
{
    std::uint32_t bus_speed = hwconfig_bus_mhz() * 1000;
    DBG_ASSERT(0 != bus_speed);
    std::uint32_t wanted = my_handle->bus_config.frequency_in_khz;
    std::uint32_t divisor = bus_speed / wanted + (bus_speed % wanted != 0);
    divisor = std::clamp(divisor + divisor % 2, 2u, largest_divisor);
    my_handle->bus_divisor = divisor;
    my_handle->actual_khz = bus_speed / divisor;
}

// --- the start

void reset_registers(const spi_handle_t *my_handle)
{
    std::uint32_t level = my_handle->device_info->fifo_depth - 2;  // leaves two places free
    spi_write_bits(my_handle, SSIENR, 1, 0);
    spi_write(my_handle, CTRLR0, spi_read(my_handle, CTRLR0) & ctrl_kept_at_reset);
    for (spi_register quiet : {MWCR, TXFLR, RXFLR, ISR, RISR})
        DBG_ASSERT_TEXT_VALUE("0 == register", 0 == spi_read(my_handle, quiet), quiet);
    spi_read(my_handle, MSTICR);
    spi_write(my_handle, TXFTLR, level);
    spi_write(my_handle, RXFTLR, 0);
    spi_write(my_handle, DMATDLR, level);
    spi_write(my_handle, DMARDLR, 0);
    spi_write(my_handle, DMACR, 0);
    spi_write(my_handle, BAUDR, largest_divisor);
}

spi_bus_config_t read_config_back(const spi_handle_t *my_handle)
{
    std::uint32_t control = spi_read(my_handle, CTRLR0);
    std::uint32_t temp_info = control & ctrl_frame_size;
    DBG_ASSERT(temp_info >= 3);
    // The 1 only guards against a divisor of 0.
    std::uint32_t khz = hwconfig_bus_mhz() * 1000 / (spi_read(my_handle, BAUDR) + 1);
    return {.frequency_in_khz = std::max(khz, 1u),
            .clk_phase = control & ctrl_phase ? spi_clk_ph_high : spi_clk_ph_low,
            .clk_polarity = control & ctrl_polarity ? spi_clk_pol_high : spi_clk_pol_low,
            .data_frame_size = static_cast<spi_dfs_t>(temp_info - ctrl_smallest_frame_size),
            .endian = spi_ab_to_ab,
            .dma_option = spi_dma_option_disabled};
}

void create_block(spi_block_t &block)
{
    tx_status tx_res = tx_semaphore_create(block.lock, "spi hw block lock", 1);
    DBG_ASSERT_VALUE(TX_SUCCESS == tx_res, tx_res);
    tx_res = tx_event_flags_create(block.cdma_flags, "SPI DMA Flags");
    DBG_ASSERT_VALUE(TX_SUCCESS == tx_res, tx_res);
    block.need_to_configure_bus = true;
}

void create_device(spi_handle_t &handle, const spi_device_info_t &info)
{
    DBG_ASSERT(info.block < my_platform_config->number_of_hw_blocks);
    handle.cookie = SPI_HANDLE_COOKIE;
    handle.device_info = &info;
    handle.block = &spi_blocks[info.block];
    reset_registers(&handle);
    handle.bus_config = read_config_back(&handle);
    compute_divisor(&handle);
}

// --- the interrupt

void spi_isr(std::uint32_t argument)
{
    const auto *my_handle = bus_pointer<spi_handle_t>(argument);
    if (spi_read(my_handle, TXOICR) != 0)
        LOG_LINE(spi_log_id, LOG_ERR, "SPI: \n!!! SPI TX FIFO Overflowed !!!\n");
    spi_write_bits(my_handle, IMR, int_transmit_empty | int_transmit_overflow, 0);
    spi_read(my_handle, ICR);
    tx_event_flags_set(spi_flags, 1u << my_handle->device_info->block, TX_OR);
}

// --- settings

void check_config(const spi_bus_config_t *config)
{
    DBG_ASSERT(NULL != config);
    DBG_ASSERT(config->frequency_in_khz > 0);
    DBG_ASSERT(config->clk_phase <= spi_clk_ph_high);
    DBG_ASSERT(config->clk_polarity <= spi_clk_pol_high);
    DBG_ASSERT(config->data_frame_size <= spi_dfs_16);
    DBG_ASSERT(config->endian <= spi_ab_to_ba);
    DBG_ASSERT(config->dma_option <= spi_dma_option_disabled);
}

// The block has its two channels as long as one of its devices has DMA enabled.
void switch_dma(spi_handle_t *my_handle, bool on)
{
    if (on == uses_dma(*my_handle) || any_other(my_handle, uses_dma))
        return;
    spi_block_t &block = *my_handle->block;
    if (on) {
        int e_res = CdmaOpen(CDMA_FIND_CHANNEL, &block.cdma_rx_handle);
        DBG_ASSERT(OK == e_res);
        e_res = CdmaOpen(CDMA_FIND_CHANNEL, &block.cdma_tx_handle);
        DBG_ASSERT(OK == e_res);
        return;
    }
    int e_res = CdmaClose(block.cdma_rx_handle);
    DBG_ASSERT(OK == e_res);
    e_res = CdmaClose(block.cdma_tx_handle);
    DBG_ASSERT(OK == e_res);
    block.cdma_rx_handle = block.cdma_tx_handle = nullptr;
}

// The block keeps its settings until another device or another configuration needs it.
void configure_bus(const spi_handle_t *my_handle)
{
    spi_block_t &block = *my_handle->block;
    std::uint32_t slave = my_handle->device_info->slave;
    if (!block.need_to_configure_bus && block.last_slave_to_change_bus_config == slave)
        return;
    const spi_bus_config_t &config = my_handle->bus_config;
    std::uint32_t bus_divisor = my_handle->bus_divisor;
    DBG_ASSERT(0 == bus_divisor % 2);
    spi_write(my_handle, SSIENR, 0);
    spi_write_bits(my_handle, CTRLR0, ctrl_loopback | ctrl_phase | ctrl_polarity | ctrl_frame_size,
                   (my_handle->loopback ? ctrl_loopback : 0) |
                       (config.clk_phase == spi_clk_ph_high ? ctrl_phase : 0) |
                       (config.clk_polarity == spi_clk_pol_high ? ctrl_polarity : 0) |
                       (ctrl_smallest_frame_size + config.data_frame_size));
    spi_write(my_handle, BAUDR, bus_divisor);
    spi_write(my_handle, SSIENR, 1);
    block.need_to_configure_bus = false;
    block.last_slave_to_change_bus_config = slave;
}

void drive_chip_select(const spi_handle_t *my_handle, bool selected)
{
    if (!my_handle->device_info->chip_select)
        return;
    int e_res = gpio_write(my_handle->device_info->chip_select, selected);
    DBG_ASSERT(OK == e_res);
}

}  // namespace

std::span<spi_handle_t> spi_devices()
{
    return {spi_handles, spi_handles ? my_platform_config->number_of_devices : 0};
}

std::uint32_t spi_read(const spi_handle_t *my_handle, spi_register offset)
{
    return bus_read32(my_handle->device_info->base + offset);
}

void spi_write(const spi_handle_t *my_handle, spi_register offset, std::uint32_t value)
{
    bus_write32(my_handle->device_info->base + offset, value);
}

void spi_write_bits(const spi_handle_t *my_handle, spi_register offset, std::uint32_t mask,
                    std::uint32_t value)
{
    bus_write_bits(my_handle->device_info->base + offset, mask, value);
}

std::uint32_t spi_word_size(const spi_handle_t *my_handle)
{
    return my_handle->bus_config.data_frame_size <= spi_dfs_08 ? 1 : 2;
}

void spi_begin_transfer(spi_handle_t *my_handle, std::uint32_t interrupts)
{
    check(my_handle);
    DBG_ASSERT(true == my_handle->is_open);
    DBG_ASSERT(true == my_handle->transfer_active);
    while (spi_busy(my_handle))
        ;
    DBG_ASSERT(true == spi_rx_empty(my_handle));
    configure_bus(my_handle);
    spi_write(my_handle, IMR, 0);
    spi_read(my_handle, ICR);
    spi_write(my_handle, IMR, interrupts);
    irq_enable(my_handle->device_info->interrupt);
}

void spi_end_transfer(spi_handle_t *my_handle)
{
    irq_disable(my_handle->device_info->interrupt);
    std::uint32_t actual;
    tx_status tx_res = tx_event_flags_get(spi_flags, 1u << my_handle->device_info->block,
                                          TX_OR_CLEAR, &actual, TX_NO_WAIT);
    DBG_ASSERT_VALUE((TX_SUCCESS == tx_res) || (TX_NO_EVENTS == tx_res), tx_res);
    DBG_ASSERT(true == spi_rx_empty(my_handle));
}

void spi_init()
{
    DBG_ASSERT(false == spi_init_complete);
    int e_res = dw_apb_ssi_v3_10a_config(&my_platform_config);
    DBG_ASSERT(OK == e_res);
    DBG_ASSERT(NULL != my_platform_config);
    std::uint32_t number_of_devices = my_platform_config->number_of_devices;
    DBG_ASSERT(0 != my_platform_config->number_of_devices);
    DBG_ASSERT(0 != my_platform_config->number_of_hw_blocks);

    spi_blocks = static_cast<spi_block_t *>(
        mem_calloc(my_platform_config->number_of_hw_blocks, sizeof(spi_block_t)));
    DBG_ASSERT(NULL != spi_blocks);
    spi_handles = static_cast<spi_handle_t *>(mem_calloc(number_of_devices, sizeof(spi_handle_t)));
    DBG_ASSERT(NULL != spi_handles);
    for (std::uint32_t i = 0; i < my_platform_config->number_of_hw_blocks; ++i)
        create_block(spi_blocks[i]);
    for (std::uint32_t i = 0; i < number_of_devices; ++i)
        create_device(spi_handles[i], my_platform_config->devices[i]);

    tx_status tx_res = tx_event_flags_create(spi_flags, "spi_flags");
    DBG_ASSERT_VALUE(TX_SUCCESS == tx_res, tx_res);
    spi_cmd_init();
    spi_init_complete = true;
}

void spi_get_handle(std::uint32_t block, std::uint32_t slave, spi_handle_t **handle)
{
    DBG_ASSERT(true == spi_init_complete);
    DBG_ASSERT(block < my_platform_config->number_of_hw_blocks);
    auto devices = spi_devices();
    auto found = std::ranges::find_if(devices, [&](const spi_handle_t &each) {
        return each.device_info->block == block && each.device_info->slave == slave;
    });
    DBG_ASSERT_TEXT("true == found_device", found != devices.end());
    *handle = &*found;
}

int spi_open(std::uint32_t block, std::uint32_t slave, spi_handle_t **handle)
{
    spi_handle_t *my_handle;
    spi_get_handle(block, slave, &my_handle);
    check(my_handle);
    semaphore_guard guard{my_handle->block->lock};
    if (my_handle->is_open)
        return -1;
    if (!any_other(my_handle, [](auto &each) { return each.is_open; }))
        irq_attach_handler(my_handle->device_info->interrupt, interrupt_slot, spi_isr,
                           bus_address(my_handle));
    my_handle->is_open = true;
    *handle = my_handle;
    return OK;
}

int spi_close(spi_handle_t *my_handle)
{
    check(my_handle);
    semaphore_guard guard{my_handle->block->lock};
    DBG_ASSERT(spi_dma_option_disabled == my_handle->bus_config.dma_option);
    DBG_ASSERT(true == my_handle->is_open);
    if (!any_other(my_handle, [](auto &each) { return each.is_open; }))
        irq_detach_handler(my_handle->device_info->interrupt);
    my_handle->is_open = false;
    return OK;
}

int spi_set_config(spi_handle_t *my_handle, const spi_bus_config_t *config)
{
    check(my_handle);
    check_config(config);
    semaphore_guard guard{my_handle->block->lock};
    switch_dma(my_handle, config->dma_option == spi_dma_option_enabled);
    my_handle->bus_config = *config;
    my_handle->block->need_to_configure_bus = true;
    compute_divisor(my_handle);
    return OK;
}

int spi_get_config(spi_handle_t *my_handle, spi_bus_config_t *config)
{
    check(my_handle);
    DBG_ASSERT(NULL != config);
    semaphore_guard guard{my_handle->block->lock};
    *config = my_handle->bus_config;
    return OK;
}

std::uint32_t spi_get_frequency(spi_handle_t *my_handle)
{
    check(my_handle);
    semaphore_guard guard{my_handle->block->lock};
    return my_handle->actual_khz;
}

int spi_set_cs(spi_handle_t *my_handle, spi_cs_state_t state)
{
    check(my_handle);
    if (state == spi_cs_state_enabled) {
        tx_semaphore_get(my_handle->block->lock, TX_WAIT_FOREVER);
        DBG_ASSERT(true == my_handle->is_open);
        DBG_ASSERT(false == my_handle->transfer_active);
        drive_chip_select(my_handle, true);
        spi_write(my_handle, SER, 1u << my_handle->device_info->slave);
        my_handle->transfer_active = true;
        return OK;
    }
    DBG_ASSERT(spi_cs_state_disabled == state);
    DBG_ASSERT(true == my_handle->is_open);
    DBG_ASSERT(true == my_handle->transfer_active);
    spi_write(my_handle, SER, 0);
    drive_chip_select(my_handle, false);
    my_handle->transfer_active = false;
    tx_semaphore_put(my_handle->block->lock);
    return OK;
}

int spi_dummy_transfer(spi_handle_t *my_handle)
{
    return spi_transfer_cpu(my_handle, 1, nullptr, nullptr);
}

bool spi_rx_empty(const spi_handle_t *my_handle)
{
    check(my_handle);
    return !(spi_read(my_handle, SR) & sr_has_received);
}

bool spi_busy(const spi_handle_t *my_handle)
{
    check(my_handle);
    return spi_read(my_handle, SR) & sr_busy;
}
