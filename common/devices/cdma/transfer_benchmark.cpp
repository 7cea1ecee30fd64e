// How many bytes the simulated buses move in a second of the host's time.
#include <cstdlib>

#include <benchmark/benchmark.h>

#include "common/devices/bootspi/bootspi.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/eeprom/eeprom.h"
#include "common/devices/spi/spi.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/board/bus.h"
#include "machine/board/board.h"
#include "machine/core/context.h"
#include "machine/core/memory.h"
#include "oem/brivan/mfp_tesmar/init/startup.h"
#include "testing/test_ram.h"

namespace {

// The benchmarks share these two buffers. Their 4 << 20 bytes are also the largest length
// registered below, so a larger Arg needs larger buffers, too.
alignas(32) std::uint8_t source[4 << 20];
alignas(32) std::uint8_t target[4 << 20];

// Calls `transfer` once for each iteration with the registered length. Callers open and set up
// their device before this call and close it after, so that neither counts in the measured time.
template <typename Transfer>
void measure(benchmark::State &state, Transfer transfer)
{
    auto length = static_cast<std::uint32_t>(state.range(0));
    for (auto _ : state)
        transfer(length);
    // The iteration count is 64 bits wide, so the product is, too: 2000 rounds of 4 << 20 bytes
    // give 8,388,608,000, which 32 bits couldn't hold.
    state.SetBytesProcessed(state.iterations() * length);
}

void dma_copies_memory(benchmark::State &state)
{
    constexpr cdma_config_t config = {
        .flow_control = cdma_memory_to_memory, .source_increment = 1, .destination_increment = 1};
    cdma_handle_t channel;
    CdmaOpen(CDMA_FIND_CHANNEL, &channel);
    CdmaSetConfig(channel, &config);
    measure(state, [&](std::uint32_t length) {
        CdmaTransfer(channel, bus_address(source), bus_address(target), length, 0, nullptr,
                     nullptr);
    });
    CdmaClose(channel);
}

void spi(benchmark::State &state, spi_dma_option_t dma_option)
{
    constexpr std::uint32_t block = 0, slave = 0;
    spi_bus_config_t config = {.frequency_in_khz = 33'000,
                               .clk_phase = spi_clk_ph_low,
                               .clk_polarity = spi_clk_pol_low,
                               .data_frame_size = spi_dfs_08,
                               .endian = spi_ab_to_ab,
                               .dma_option = dma_option};
    spi_handle_t *device;
    spi_open(block, slave, &device);
    spi_set_config(device, &config);
    // The device stays selected for all iterations, so the time holds no switching of the chip
    // select.
    spi_set_cs(device, spi_cs_state_enabled);
    measure(state, [&](std::uint32_t length) {
        if (dma_option == spi_dma_option_enabled)
            spi_transfer_dma(device, length, source, target, nullptr, nullptr);
        else
            spi_transfer_cpu(device, length, source, target);
    });
    spi_set_cs(device, spi_cs_state_disabled);
    // Both variants leave the device set to transfers without DMA. The other settings stay as they
    // were, since the same record is passed again.
    config.dma_option = spi_dma_option_disabled;
    spi_set_config(device, &config);
    spi_close(device);
}

void spi_by_dma(benchmark::State &state)
{
    spi(state, spi_dma_option_enabled);
}

void spi_by_core(benchmark::State &state)
{
    spi(state, spi_dma_option_disabled);
}

void i2c_reads_eeprom(benchmark::State &state)
{
    eeprom_handle_t *eeprom;
    eeprom_open(MEM_I2C, &eeprom);
    measure(state, [&](std::uint32_t length) { eeprom_read(eeprom, target, 0, length); });
    eeprom_close(eeprom);
}

void i2c_writes_eeprom(benchmark::State &state)
{
    eeprom_handle_t *eeprom;
    eeprom_open(MEM_I2C, &eeprom);
    measure(state, [&](std::uint32_t length) {
        // Adding one changes every byte, even 255, which wraps to 0, so each pass differs from the
        // one before. This loop is part of the measured time.
        for (std::uint32_t i = 0; i < length; ++i)
            ++source[i];  // the driver writes only what changes
        eeprom_write(eeprom, source, 0, length);
    });
    eeprom_close(eeprom);
}

void reads_boot_flash(benchmark::State &state)
{
    bspi_handle_t *flash;
    bspi_open(MEM_SPI0, &flash);
    measure(state, [&](std::uint32_t length) { bspi_read(flash, target, 0, length); });
    bspi_close(flash);
}

BENCHMARK(dma_copies_memory)->Arg(4096)->Arg(4 << 20);
BENCHMARK(spi_by_dma)->Arg(4096);
BENCHMARK(spi_by_core)->Arg(256);
BENCHMARK(i2c_reads_eeprom)->Arg(2048);
BENCHMARK(i2c_writes_eeprom)->Arg(2048);
BENCHMARK(reads_boot_flash)->Arg(65536);

void run_benchmarks()
{
    // Held for as long as the benchmarks run.
    pwr_active_guard awake{pwr_mgr_get_uid("benchmark")};
    benchmark::RunSpecifiedBenchmarks();
    // _Exit() runs no destructors or atexit handlers and needn't flush the streams, so the results
    // are written out first.
    std::fflush(nullptr);
    std::_Exit(0);
}

}  // namespace

int main(int argc, char **argv)
{
    benchmark::Initialize(&argc, argv);
    machine::fit_ram(product_ram_size);
    machine::context core;
    static machine::board board;
    // The benchmarks run as a callback of the firmware's start, and the process ends inside it, in
    // run_benchmarks().
    firmware_start(run_benchmarks);
}
