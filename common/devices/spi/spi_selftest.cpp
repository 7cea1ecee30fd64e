// spi_selftest.cpp: transfers at falling bit rates, on every block that has a device and isn't
// open. They check rates, settings and completion, but not the data, since any device may be
// connected.
#include "common/devices/spi/spi_selftest.h"

#include <span>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/spi/spi_block.h"

namespace {

constexpr std::uint32_t buffer_size = 256;
constexpr std::uint32_t first_part = 224;
constexpr std::uint32_t start_khz = 1000;
constexpr std::uint32_t longest_dma_ticks = 10'000;

// Divisors of the bus clock. The tests ask for the rates that these give; 4 stands twice, since a
// rate may also be set again.
constexpr std::uint32_t fast_divisors[] = {4, 4, 26, 52, 104, 208, 416, 832};
constexpr std::uint32_t slow_divisors[] = {20800, 0xFFFE};

tx_event_flags test_flags;  // by block: its DMA is done

#define SAY(...) LOG_LINE(spi_log_id, LOG_NOTICE, __VA_ARGS__)

class selection {
public:
    explicit selection(spi_handle_t *handle) : handle_{handle}
    {
        spi_set_cs(handle_, spi_cs_state_enabled);
    }
    ~selection() { spi_set_cs(handle_, spi_cs_state_disabled); }
    selection(const selection &) = delete;
    selection &operator=(const selection &) = delete;

private:
    spi_handle_t *handle_;
};

// --- the transfers at each rate

struct piece {
    std::uint32_t offset;
    std::uint32_t count;
};

// One after another, while the device stays selected.
spi_failure transfer_pieces(spi_handle_t *handle, const spi_test_buffers &buffers,
                            std::span<const piece> pieces)
{
    selection selected{handle};
    for (const auto &[offset, count] : pieces) {
        if (spi_transfer_cpu(handle, count, buffers.write_buffer() + offset,
                             buffers.read_buffer() + offset) != OK)
            return spi_cpu_transfer_failed;
    }
    return spi_test_passed;
}

spi_failure transfer_fast(spi_handle_t *handle, const spi_test_buffers &buffers)
{
    static constexpr piece whole[] = {{0, buffer_size}};
    static constexpr piece parts[] = {{0, first_part}, {first_part, buffer_size - first_part}};
    buffers.fill(buffer_size, 0xA5);
    spi_failure result = transfer_pieces(handle, buffers, whole);
    buffers.fill(buffer_size, 0xA5);
    return result != spi_test_passed ? result : transfer_pieces(handle, buffers, parts);
}

spi_failure transfer_slowly(spi_handle_t *handle, const spi_test_buffers &buffers)
{
    // Something like a frame for the panel, and then 8 bytes at every alignment.
    static constexpr std::uint8_t header[] = {0x02, 0x23, 0x00, 0x00, 0x02};
    static constexpr piece frame[] = {{0, sizeof header + sizeof spi_panel_pattern}};
    static constexpr piece shifted[] = {{0, 8}, {1, 8}, {2, 8}, {3, 8},
                                        {4, 8}, {5, 8}, {6, 8}, {7, 8}};
    auto *end = std::copy(std::begin(header), std::end(header), buffers.write_buffer());
    std::copy(std::begin(spi_panel_pattern), std::end(spi_panel_pattern), end);
    std::fill_n(buffers.read_buffer(), frame[0].count, std::uint8_t{0xFF});
    spi_failure result = transfer_pieces(handle, buffers, frame);
    buffers.fill(8, 0xA5);
    return result != spi_test_passed ? result : transfer_pieces(handle, buffers, shifted);
}

void on_dma_done(void *handle, int status)
{
    DBG_ASSERT(OK == status);
    auto *my_handle = static_cast<const spi_handle_t *>(handle);
    tx_event_flags_set(test_flags, 1u << my_handle->device_info->block, TX_OR);
}

spi_failure transfer_by_dma(spi_handle_t *handle, const spi_test_buffers &buffers,
                            std::uint32_t count)
{
    if (spi_transfer_dma(handle, count, buffers.write_buffer(), buffers.read_buffer(), on_dma_done,
                         handle) != OK)
        return spi_dma_start_failed;
    std::uint32_t actual;
    tx_status done = tx_event_flags_get(test_flags, 1u << handle->device_info->block, TX_OR_CLEAR,
                                        &actual, longest_dma_ticks);
    return done == TX_SUCCESS ? spi_test_passed : spi_dma_did_not_end;
}

// The whole with a callback; then two parts, the first without one, while the device stays
// selected.
spi_failure transfer_fast_by_dma(spi_handle_t *handle, const spi_test_buffers &buffers)
{
    buffers.fill(buffer_size, 0xA5);
    spi_failure result;
    {
        selection selected{handle};
        result = transfer_by_dma(handle, buffers, buffer_size);
    }
    if (result != spi_test_passed)
        return result;
    buffers.fill(buffer_size, 0xA5);
    selection selected{handle};
    if (spi_transfer_dma(handle, first_part, buffers.write_buffer(), buffers.read_buffer(), nullptr,
                         nullptr) != OK)
        return spi_synchronous_dma_failed;
    constexpr std::uint32_t rest = buffer_size - first_part;
    for (std::uint32_t i = 0; i < rest; ++i)
        buffers.write_buffer()[i] = static_cast<std::uint8_t>(3 * i);
    std::fill_n(buffers.read_buffer(), rest, std::uint8_t{0x5A});
    return transfer_by_dma(handle, buffers, rest);
}

// --- a test: its settings, its rates, and what it transfers at each

struct spi_test_t {
    const char *name;
    bool loopback;
    spi_clk_pol_t polarity;
    spi_dma_option_t dma_option;
    std::span<const std::uint32_t> divisors;
    spi_failure (*transfer)(spi_handle_t *handle, const spi_test_buffers &buffers);
};

constexpr spi_test_t cpu_fast = {.name = "CPU Fast Test",
                                 .loopback = false,
                                 .polarity = spi_clk_pol_low,
                                 .dma_option = spi_dma_option_disabled,
                                 .divisors = fast_divisors,
                                 .transfer = transfer_fast};
constexpr spi_test_t cpu_slow = {.name = "CPU Slow Test",
                                 .loopback = true,
                                 .polarity = spi_clk_pol_high,
                                 .dma_option = spi_dma_option_disabled,
                                 .divisors = slow_divisors,
                                 .transfer = transfer_slowly};
constexpr spi_test_t dma_fast = {.name = "DMA Fast Test",
                                 .loopback = false,
                                 .polarity = spi_clk_pol_high,
                                 .dma_option = spi_dma_option_enabled,
                                 .divisors = fast_divisors,
                                 .transfer = transfer_fast_by_dma};

bool set_rate(spi_handle_t *handle, spi_bus_config_t config, std::uint32_t khz)
{
    config.frequency_in_khz = khz;
    spi_set_config(handle, &config);
    std::uint32_t actual = spi_get_frequency(handle);
    SAY("SPI: Expected: %d Khz, Actual %d Khz ", khz, actual);
    return actual != 0 && actual <= khz;
}

spi_failure run_at_all_rates(const spi_test_t &test, spi_handle_t *handle,
                             const spi_test_buffers &buffers)
{
    const spi_bus_config_t config = {start_khz,  spi_clk_ph_high, test.polarity,
                                     spi_dfs_08, spi_ab_to_ab,    test.dma_option};
    if (!set_rate(handle, config, start_khz))
        return spi_start_rate_is_wrong;
    spi_bus_config_t told;
    spi_get_config(handle, &told);
    if (told != config)
        return spi_config_differs;
    for (std::uint32_t divisor : test.divisors) {
        if (!set_rate(handle, config, std::max(hwconfig_bus_mhz() * 1000 / divisor, 1u)))
            return spi_rate_is_wrong;
        spi_failure result = test.transfer(handle, buffers);
        if (result != spi_test_passed)
            return result;
    }
    return spi_test_passed;
}

void switch_dma_off(spi_handle_t *handle)
{
    spi_bus_config_t config;
    spi_get_config(handle, &config);
    config.dma_option = spi_dma_option_disabled;
    spi_set_config(handle, &config);
}

spi_failure run_on_device(const spi_test_t &test, const spi_handle_t &device,
                          const spi_test_buffers &buffers)
{
    std::uint32_t block = device.device_info->block;
    spi_handle_t *handle;
    if (spi_open(block, device.device_info->slave, &handle) != OK) {
        SAY("SPI: SPI: %s Skipping Block %d - It's open already!\n", test.name, block);
        return spi_test_passed;
    }
    SAY("SPI: SPI: %s Testing Block %d: Frequency: ", test.name, block);
    handle->loopback = test.loopback;
    spi_failure result = run_at_all_rates(test, handle, buffers);
    handle->loopback = false;
    switch_dma_off(handle);
    SAY("SPI: Done with Block %d\n", block);
    return spi_close(handle) == OK ? result : spi_close_failed;
}

// On the first device of each block.
spi_failure run(const spi_test_t &test, const spi_test_buffers &buffers)
{
    const spi_platform_config_t *platform;
    dw_apb_ssi_v3_10a_config(&platform);
    std::uint32_t first = 0;
    for (std::uint32_t block = 0; block < platform->number_of_hw_blocks; ++block) {
        std::uint32_t devices = platform->list_of_number_of_devices_per_block[block];
        if (devices == 0) {
            SAY("SPI: SPI: %s Skipping Block %d - It's not in use!\n", test.name, block);
            continue;
        }
        spi_failure result = run_on_device(test, spi_devices()[first], buffers);
        if (result != spi_test_passed)
            return result;
        first += devices;
    }
    return spi_test_passed;
}

spi_failure run_dma_test(const spi_test_buffers &buffers)
{
    tx_event_flags_create(test_flags, "SPI TEST Flags");
    spi_failure result = run(dma_fast, buffers);
    tx_event_flags_delete(test_flags);
    return result;
}

}  // namespace

spi_test_buffers::spi_test_buffers(std::uint32_t size)
{
    for (auto *buffer : {&write_buffer_, &read_buffer_})
        buffer->reset(static_cast<std::uint8_t *>(mem_malloc_for_dma(mem_system, size)));
}

spi_failure spi_test_suite(bool with_dma)
{
    spi_test_buffers buffers{buffer_size};
    if (!buffers)
        return spi_no_memory;
    spi_failure result = run(cpu_fast, buffers);
    if (result == spi_test_passed)
        result = run(cpu_slow, buffers);
    if (result == spi_test_passed && with_dma)
        result = run_dma_test(buffers);
    return result;
}

spi_failure spi_unit_test_dma()
{
    spi_test_buffers buffers{buffer_size};
    if (!buffers)
        return spi_no_memory;
    spi_handle_t *handle;
    if (spi_open(spi_panel_block, spi_panel_slave, &handle) != OK) {  // the panel's link may use it
        cmd_printf("SPI: %s Skipping Block %d - It's open already!\n", dma_fast.name,
                   spi_panel_block);
        return spi_test_passed;
    }
    constexpr std::uint32_t khz = 10;
    const spi_bus_config_t config = {khz,        spi_clk_ph_high, spi_clk_pol_low,
                                     spi_dfs_08, spi_ab_to_ab,    spi_dma_option_enabled};
    spi_set_config(handle, &config);
    cmd_printf("_spi_unit_test_dma: SPI set Frequency:%dkhz\n", khz);
    cmd_printf("Expected: %d Khz, Actual %d Khz ====\n", khz, spi_get_frequency(handle));

    buffers.fill(buffer_size, 0);
    tx_event_flags_create(test_flags, "SPI TEST Flags");
    spi_failure result;
    {
        selection selected{handle};
        result = transfer_by_dma(handle, buffers, buffer_size);
    }
    for (std::uint32_t i = 0; i < buffer_size; ++i)
        cmd_printf("i:%d,tx:0x%2x,rx:0x%2x\n", i, buffers.write_buffer()[i],
                   buffers.read_buffer()[i]);
    switch_dma_off(handle);
    SAY("SPI: Done with Block %d\n", spi_panel_block);
    spi_close(handle);
    tx_event_flags_delete(test_flags);
    return result;
}
