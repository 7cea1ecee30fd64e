// spi_cmd.cpp: the "spi" command, which lists the devices and runs the driver's tests.
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/spi/spi_block.h"

namespace {

void show_usage()
{
    cmd_printf("Supported commands:\n");
    cmd_printf("'spi info' - lists information about the SPI devices on this system\n");
    cmd_printf("'spi test' - runs all spi tests\n");
    cmd_printf("'spi test cpu' - runs only the cpu spi tests\n");
    cmd_printf("'spi test dma' - runs only the dma spi tests\n");
}

void show_devices()
{
    for (const spi_handle_t &handle : spi_devices()) {
        cmd_printf("SPI Bus %d, Slave %d ", handle.device_info->block, handle.device_info->slave);
        if (handle.is_open)
            cmd_printf("Open - Expected Bus Frequency: %d Khz - Actual Bus Frequency: %d Khz",
                       handle.bus_config.frequency_in_khz, handle.actual_khz);
        else
            cmd_printf("Closed ");
        if (handle.device_info->test_only)
            cmd_printf("- Test Only Device ");
        cmd_printf("\n");
    }
}

constexpr struct {
    const char *name;
    const char *begin;
    spi_failure (*run)();
    const char *end;
} tests[] = {
    {"cpu", "TESTING SPI...cpu\n", [] { return spi_test_suite(false); },
     "SPI TEST COMPLETE...CPU PASSED!\n"},
    {"dma", "TESTING SPI...dma\n", spi_unit_test_dma, "SPI TEST COMPLETE...DMA PASSED!\n"},
    {"lcd1", "TESTING SPI... pnl LCD display\n", [] { return spi_panel_test_frame(1); },
     "LCD display... PASSED!\n"},
    {"lcd2", "TESTING SPI... pnl LCD display\n", [] { return spi_panel_test_frame(2); },
     "LCD display... PASSED!\n"},
    {"clr1", "TESTING SPI... clr LCD display\n", [] { return spi_panel_test_clear(1); },
     "CLEAN LCD display... PASSED!\n"},
    {"clr2", "TESTING SPI... clr LCD display\n", [] { return spi_panel_test_clear(2); },
     "CLEAN LCD display... PASSED!\n"},
    // Reads the keys, though its texts speak of the display.
    {"key", "TESTING SPI... clr LCD display\n", spi_panel_test_key,
     "CLEAN LCD display... PASSED!\n"},
};

void run_test(const char *begin, spi_failure (*run)(), const char *end)
{
    cmd_printf("%s", begin);
    int i_res = run();
    DBG_ASSERT_VALUE(0 == i_res, i_res);
    cmd_printf("%s", end);
}

void run_test_named(const char *name)
{
    constexpr std::size_t compared_characters = 4;
    for (const auto &test : tests) {
        if (std::strncmp(name, test.name, compared_characters) == 0)
            return run_test(test.begin, test.run, test.end);
    }
    cmd_printf("Bad test parameter: %s\n", name);
}

int spi_cmd(int argc, char **argv)
{
    if (argc < 2)
        show_usage();
    else if (std::strcmp(argv[1], "info") == 0)
        show_devices();
    else if (std::strcmp(argv[1], "test") == 0 && argc == 2)
        run_test(
            "TESTING SPI...\n", [] { return spi_test_suite(true); },
            "SPI TEST COMPLETE...PASSED!\n");
    else if (std::strcmp(argv[1], "test") == 0 && argc == 3)
        run_test_named(argv[2]);
    return CMD_OK;
}

}  // namespace

void spi_cmd_init()
{
    int i_res = cmd_register("spi", "Show the SPI devices, and test their driver", nullptr, nullptr,
                             spi_cmd);
    DBG_ASSERT_VALUE(CMD_OK == i_res, i_res);
}
