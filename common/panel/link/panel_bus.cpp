/*
 * Carries frames to the panel's controller over SPI and brings back what it sends meanwhile.
 * panel_bus_deliver() repeats panel_spi_transfer() while the frame is rejected, and falls back on
 * panel_reset(). The exchanges share the buffer `bus.received`, so a caller keeps a
 * panel_bus_guard for as long as it reads the result; the mutex nests, which lets the functions
 * here take it again. The request pin calls `wake` from its interrupt, so panel_bus_init() sets
 * that before it enables the pin.
 */
#include "common/panel/link/panel_bus.h"

#include <algorithm>
#include <array>
#include <functional>
#include <numeric>

#include "common/base/debug/assert.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/spi/spi.h"
#include "kits/kernel/guards.h"

namespace {

constexpr unsigned request_pin = 5;  // of bank A
constexpr unsigned reset_pin = 23;   // of bank B
constexpr std::uint32_t request_filter_ns = 10000;
constexpr std::uint32_t spi_block = 0, spi_slave = 0;

constexpr std::uint8_t accepted = 1;
constexpr std::uint8_t rejected = 0;
constexpr unsigned most_sends = 3;
constexpr std::uint32_t frame_gap_ticks = 2;

struct {
    tx_mutex lock;
    gpio_handle_t request = nullptr;
    gpio_handle_t reset = nullptr;
    void (*wake)() = nullptr;
    std::array<std::uint8_t, panel_longest_frame> received;
} bus;

void open_pins()
{
    int result = gpio_open(&bus.request, GPIO_BANK_A, request_pin, GPIO_DIRECTION_INPUT,
                           GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
    DBG_ASSERT_TEXT("0 == result", result == 0);
    result = gpio_open(&bus.reset, GPIO_BANK_B, reset_pin, GPIO_DIRECTION_OUTPUT,
                       GPIO_LOGIC_SETTING_ACTIVE_HIGH, 1);
    DBG_ASSERT_TEXT("0 == result", result == 0);
    gpio_write(bus.reset, 1);
}

void watch_request_pin()
{
    auto called = [](gpio_handle_t, unsigned, void *) { bus.wake(); };
    int result = gpio_register_isr(bus.request, called, nullptr, request_filter_ns,
                                   GPIO_ISR_TYPE_FALLING_EDGE);
    DBG_ASSERT_TEXT("0 == result", result == 0);
    // An edge from before is discarded, so the pin's level has to be checked once after this;
    // panel_link_init() provides for that with a signal of its own.
    gpio_clear_isr(bus.request);
    gpio_enable_isr(bus.request);
}

}  // namespace

void panel_bus_init(void (*wake)())
{
    constexpr std::uint32_t settle_ticks = 4;
    bus.wake = wake;
    tx_mutex_create(bus.lock, "panel bus", true);
    open_pins();
    watch_request_pin();
    tx_thread_sleep(settle_ticks);
}

bool panel_asks_for_attention()
{
    // The pin is low while the controller asks. Starting at 1 makes a read that stores nothing
    // count as no request.
    unsigned level = 1;
    gpio_read(bus.request, &level);
    return level == 0;
}

void panel_reset()
{
    panel_bus_guard guard;
    gpio_write(bus.reset, 0);
    tx_thread_sleep(1);
    gpio_write(bus.reset, 1);
    tx_thread_sleep(1);
    LOG_LINE(panel_log_id, LOG_NOTICE, "[up]reset panel\n");
}

std::uint8_t panel_check_byte(std::span<const std::uint8_t> bytes)
{
    // For example, 0x04, 0x00 and 0x07 give 0x03. No bytes give 0.
    return std::accumulate(bytes.begin(), bytes.end(), std::uint8_t{0}, std::bit_xor{});
}

panel_bus_guard::panel_bus_guard()
{
    tx_mutex_get(bus.lock, TX_WAIT_FOREVER);
}

panel_bus_guard::~panel_bus_guard()
{
    tx_mutex_put(bus.lock);
}

// While the printer saves power the DMA is off, so the core moves the bytes.
std::span<const std::uint8_t> panel_spi_transfer(std::span<const std::uint8_t> frame)
{
    constexpr spi_bus_config_t config = {.frequency_in_khz = 1000,
                                         .clk_phase = spi_clk_ph_high,
                                         .clk_polarity = spi_clk_pol_low,
                                         .data_frame_size = spi_dfs_08,
                                         .endian = spi_ab_to_ab,
                                         .dma_option = spi_dma_option_disabled};
    panel_bus_guard guard;
    // If the bus can't be opened, the zeros remain and read as `rejected`, so panel_bus_deliver()
    // tries again. A frame may have at most panel_longest_frame bytes, the size of this buffer.
    bus.received.fill(0);
    spi_handle_t *handle;
    if (spi_open(spi_block, spi_slave, &handle) == 0) {
        spi_set_config(handle, &config);
        spi_set_cs(handle, spi_cs_state_enabled);
        spi_transfer_cpu(handle, frame.size(), frame.data(), bus.received.data());
        spi_set_cs(handle, spi_cs_state_disabled);
        spi_close(handle);
    }
    return {bus.received.data(), frame.size()};
}

// Only a frame that the controller has rejected is sent again. Any other answer leads to its reset.
std::span<const std::uint8_t>
panel_bus_deliver(const char *name, std::span<const std::uint8_t> frame, std::size_t answer_place)
{
    panel_bus_guard guard;
    for (unsigned sends = 1;; ++sends) {
        std::span<const std::uint8_t> received = panel_spi_transfer(frame);
        std::uint8_t answer = received[answer_place];
        tx_thread_sleep(frame_gap_ticks);
        if (answer == accepted)
            return received;
        LOG_LINE(panel_log_id, LOG_ERR, "\n=====%s CRC error====\n", name);
        // A 0 allows a second and a third send; a 7, for instance, ends the loop at the first.
        if (answer != rejected || sends == most_sends)
            break;
        LOG_LINE(panel_log_id, LOG_ERR, "\n=====%s send :%d====\n", name, sends + 1);
    }
    panel_reset();
    // An empty span means failure; callers must test for it before they index.
    return {};
}
