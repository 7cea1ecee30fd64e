#include "common/base/debug/console.h"
#include "common/base/debug/logger.h"
#include "common/devices/config/board_pins.h"
#include "common/devices/config/ethernet_config.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/config/storage_config.h"
#include "common/devices/config/wifi_config.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/uart/uart.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "kits/board/bus.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

namespace {

constexpr std::uint32_t bank_a = 0xFD040000;
constexpr std::uint32_t bank_c = 0xF8041000;

// A pad's electrical setting, above the number of its function. Nobody knows what these bits do.
constexpr std::uint32_t plain_pad = 1u << 12;
constexpr std::uint32_t pad_with_17 = plain_pad | 1u << 17;

std::uint32_t pad(std::uint32_t bank, unsigned pin)
{
    constexpr std::uint32_t pad_registers = 0x80;
    return bus_read32(bank + pad_registers + 4 * pin);
}

}  // namespace

class Board : public board_test {};

TEST_F(Board, believes_the_boot_loader_but_for_one_clock)
{
    EXPECT_EQ(bus_read32(boot_bus_mhz), 200);
    EXPECT_EQ(hwconfig_bus_mhz(), 198);
    bus_write32(boot_bus_mhz, 150);
    hwconfig_read_boot_words();
    EXPECT_EQ(hwconfig_bus_mhz(), 150);
}

TEST_F(Board, knows_which_memory_is_cached)
{
    std::uint32_t end = hwconfig_ddr_base() + hwconfig_ddr_size() - hwconfig_reserved_top();
    int on_stack = 0;
    static int in_image = 0;
    EXPECT_EQ(hwconfig_is_cached_addr(end - 1), 1);
    EXPECT_EQ(hwconfig_is_cached_addr(end), 0);
    EXPECT_EQ(hwconfig_is_cached_addr(bus_address(&on_stack)), 1);
    EXPECT_EQ(hwconfig_is_cached_addr(bus_address(&in_image)), 1);
    EXPECT_EQ(hwconfig_is_cached_addr(bank_a), 0);
}

TEST_F(Board, resets_shortly_after_it_was_told_to)
{
    bool reset = false;
    board.on_reset([&] { reset = true; });
    hwconfig_system_reset();
    EXPECT_FALSE(reset);
    board.run_for(1ms);
    EXPECT_TRUE(reset);
}

TEST_F(Board, gives_every_pad_its_last_function)
{
    board_pins_init();
    EXPECT_EQ(pad(bank_a, 27), plain_pad | 4);
    EXPECT_EQ(pad(bank_a, 2), pad_with_17 | 1);
    EXPECT_EQ(pad(bank_c, 27), 0);
    for (unsigned step_mode : {9, 11})  // these two first get another function
        EXPECT_EQ(pad(bank_c, step_mode), plain_pad);
    EXPECT_TRUE(board.pins().get({GPIO_BANK_C, 27}));

    board_pin_scan_motor(1, board_pin_undriven);
    EXPECT_EQ(pad(bank_c, 11), plain_pad | board_pin_undriven);
    board_pin_net_select(true);
    EXPECT_EQ(pad(bank_a, 7), plain_pad | 1);
}

TEST_F(Board, switches_the_wifi_module)
{
    std::uint8_t on = 1;
    EXPECT_EQ(wifi_module_power_on(), -1);
    gpio_init();
    wifi_module_power_open();
    wifi_module_power_state(&on);
    EXPECT_EQ(on, 0);
    EXPECT_EQ(wifi_module_power_on(), 0);
    wifi_module_power_state(&on);
    EXPECT_EQ(on, 1);
    EXPECT_TRUE(board.pins().get({GPIO_BANK_A, 3}));
    wifi_module_power_off();
    EXPECT_FALSE(board.pins().get({GPIO_BANK_A, 3}));
}

TEST_F(Board, limits_the_wifi_module_by_the_region)
{
    const struct {
        std::uint8_t region;
        bool channel_13, channel_14;
    } cases[] = {{wifi_region_us, false, false},
                 {wifi_region_europe, true, false},
                 {wifi_region_japan_only_14, true, true},
                 {7, false, false}};  // no region
    for (const auto &sample : cases) {
        const std::uint8_t *record;
        wifi_cal_config(sample.region, &record);
        // A channel's part begins with its number, the count of groups and a group's number.
        constexpr unsigned header_size = 12, part_size = 28, first_limit = 3;
        auto limit = [&](unsigned channel) {
            return record[header_size + part_size * (channel - 1) + first_limit];
        };
        EXPECT_GT(limit(6), 0);
        EXPECT_EQ(limit(13) > 0, sample.channel_13);
        EXPECT_EQ(limit(14) > 0, sample.channel_14);
    }
}

TEST_F(Board, resets_the_ethernet_phy)
{
    const eth_phy_config_t *phy;
    eth_phy_config(&phy);
    std::uint32_t begin = tx_time_get();
    EXPECT_EQ(phy->func_table->platform_init(), 0);
    EXPECT_EQ(tx_time_get() - begin, 6);  // three pauses of two ticks
    constexpr std::uint32_t phy_control = 0xFC102014, phy_running = 1u << 28, phy_awake = 1u << 1;
    EXPECT_EQ(bus_read32(phy_control), phy_running | phy_awake);
}

TEST_F(Board, times_the_boot_flash_by_the_bus_clock)
{
    bootspi_config_t flash;
    bootspi_config(&flash);
    // At 198 MHz, 20 ns take 4 clocks and 125 ns 25, and a fourth of it is less than 50 MHz.
    constexpr std::uint32_t fixed_bits = 0xD000, active = 0x100;
    EXPECT_EQ(flash.idle_control, 4u << 24 | 25u << 16 | fixed_bits | 4);
    EXPECT_EQ(flash.active_control, flash.idle_control | active);
}

TEST_F(Board, describes_itself_on_the_console)
{
    uart_init();
    dbg_init();
    dbg_uart_output_enable();
    logger_cmd_init();
    hwconfig_cmd_init();
    run_command("hwconfig ram");
    EXPECT_EQ(board.take_console(), "") << "the level is off by default";
    run_command("logger set DEVICES LOG_NOTICE");
    const struct {
        const char *command, *answer;
    } cases[] = {
        {"hwconfig ram", "Ram Size 32 MB"},  // test_ram_size
        {"hwconfig busspeed", "Bus Speed 198 MHz"},
        {"hwconfig procspeed", "Processor Speed 400 MHz"},
        {"hwconfig asicid", "Asicid Plat 0x1, Major Rev 0xa, Minor Rev 0x0"},
        {"hwconfig scanclk", "Scan clock freq 250 MHz"},
        {"hwconfig", "\tprocspeed"},
    };
    for (const auto &sample : cases) {
        run_command(sample.command);
        board.run_for(20ms);
        EXPECT_THAT(board.take_console(), testing::HasSubstr(sample.answer));
    }
}

TEST_F(Board, halts_on_command)
{
    hwconfig_cmd_init();
    EXPECT_HALT(run_command("hwconfig assert"), "Assert: \"0\"");
}
