/*
 * Scans from a simulated image sensor and checks the pixels, the timing and the handling of
 * commands. A test says what light the sensor sees through glass.light, and glass.looks counts the
 * lines that have looked. Simple cases leave everything to scan(); those that care about commands
 * or interrupts call open(), queue commands themselves, then call receive() and close(). The last
 * test needs no scan and only reads back a register.
 */
#include "common/scan/sensor/scan_lines_fixture.h"
#include "common/scan/sensor/scif_registers.h"
#include "kits/board/bus.h"
#include "machine/core/clock.h"

constexpr std::uint32_t line_pixels = 2592;  // at 300 dpi, without the dark ones

class SensorLines : public scan_lines_fixture {};

TEST_F(SensorLines, bring_grey_into_memory_at_every_resolution)
{
    // A bright bar from 4 to 5 inch. The sensor has 1200 dots an inch.
    glass.light = [](machine::lamp, unsigned dot) {
        return static_cast<std::uint16_t>(dot >= 4800 && dot < 6000 ? 0xFFFF : 0);
    };
    for (std::uint32_t dpi : {300u, 600u, 1200u}) {
        std::vector<plane> planes = scan(SCAN_CMODE_MONO, dpi, 8);
        ASSERT_EQ(planes.size(), 1u);
        // Eight rows of 2592 pixels at 300 dpi, 5184 at 600 and 10368 at 1200.
        ASSERT_EQ(planes[0].pixels.size(), 8 * (dpi * line_pixels / 300));
        // A fiftieth of an inch at each resolution: 6 pixels at 300 dpi, 24 at 1200.
        std::uint32_t margin = dpi / 50;  // the gaps between the chips move the edges a little
        for (std::uint32_t row : {0u, 7u}) {
            EXPECT_LT(planes[0].at(row, 4 * dpi - margin), 1000) << dpi;
            EXPECT_GT(planes[0].at(row, 4 * dpi + margin), 9000) << dpi;
            EXPECT_GT(planes[0].at(row, 5 * dpi - margin), 9000) << dpi;
            EXPECT_LT(planes[0].at(row, 5 * dpi + margin), 1000) << dpi;
        }
    }
}

TEST_F(SensorLines, light_red_green_and_blue_in_turn)
{
    // Each line sees more than the last.
    glass.light = [&](machine::lamp colour, unsigned) {
        // The count already includes the present line, hence the - 1: the first look gives 0, red.
        EXPECT_EQ(static_cast<int>(colour), (glass.looks - 1) % 3);
        // Six looks are expected, and the last one's 60000 still fits in 16 bits.
        return static_cast<std::uint16_t>(10000 * glass.looks);
    };
    std::vector<plane> planes = scan(SCAN_CMODE_COLOR, 300, 2);
    ASSERT_EQ(planes.size(), 3u);
    EXPECT_EQ(glass.looks, 6);
    using sensor = machine::image_sensor;
    for (unsigned row = 0; row < 2; ++row) {
        for (unsigned color = 0; color < 3; ++color) {
            // The number of the look, counted from 1: blue in the second row is 3 * 1 + 2 + 1 = 6,
            // so its light is 60000 / 65535.
            double light = 10000 * (3 * row + color + 1) / 65535.0;
            double charge = light * sensor::led_strength[color] * sensor::full_scale;
            EXPECT_NEAR(planes[color].at(row, line_pixels / 2), charge + sensor::dark_level,
                        0.2 * charge + 300);
        }
    }
}

// 84 units of 32 pixels at 3906 kHz, and in colour three times as long.
TEST_F(SensorLines, take_the_time_that_the_motors_count_on)
{
    constexpr std::uint32_t rows = 100;
    // 84 * 32 = 2688 pixels at 3906 kHz take 688 microseconds.
    constexpr struct {
        scan_cmode cmode;
        double row_usec;
    } modes[] = {{SCAN_CMODE_MONO, 688}, {SCAN_CMODE_COLOR, 3 * 688}};
    for (auto [cmode, row_usec] : modes) {
        open(cmode, 300, rows, rows);
        // This is the simulated clock, so the speed of the host doesn't affect the result.
        machine::nanoseconds start = machine::now();
        scif_queue_scmd(scif_with_pixels, sclkper, rows);
        while (scif_command_executing()) {
        }
        double taken = std::chrono::duration<double, std::micro>(machine::now() - start).count();
        EXPECT_NEAR(taken / rows, row_usec, 0.01 * row_usec);
        receive();
        close();
    }
}

TEST_F(SensorLines, wait_for_a_busy_driver)
{
    // Nobody serves the interrupts, or loads buffers, until all rows are there.
    open(SCAN_CMODE_MONO, 300, 60, 20);
    {
        // Held until all three commands have run, and released before receive(), which needs the
        // interrupts served.
        pic_interrupt_guard guard;
        for (int i = 0; i < 3; ++i)
            scif_queue_scmd(scif_with_pixels, sclkper, 20);
        while (scif_command_executing()) {
        }
    }
    // Completions are counted, not merged: each acknowledgement takes away one, so three commands
    // need three, and only then is the bit clear.
    for (int i = 0; i < 3; ++i) {
        std::uint32_t status = scif_get_status();
        EXPECT_TRUE(status & SCIF_SSTAT_CMD_COMPLETE) << i;
        EXPECT_FALSE(status & SCIF_SSTAT_CMD_OVERRUN);
        scif_ack(status);
    }
    EXPECT_FALSE(scif_get_status() & SCIF_SSTAT_CMD_COMPLETE);
    EXPECT_EQ(receive()[0].pixels.size(), 60 * width);
    close();
}

TEST_F(SensorLines, start_with_the_motor)
{
    open(SCAN_CMODE_MONO, 300, 20, 20);
    constexpr bool of_flatbed = true;
    scif_set_mcfg(scif_lines_wait_for_motor, of_flatbed);
    scif_queue_scmd(scif_with_pixels, sclkper, 20);
    board.run_for(100ms);
    // The wrong motor: lines set to wait for the flatbed mustn't begin with the feeder, so no look
    // is expected even after another 100 ms.
    glass.start_of_motor(machine::scan_motor::feeder);
    board.run_for(100ms);
    EXPECT_EQ(glass.looks, 0);
    glass.start_of_motor(machine::scan_motor::flatbed);
    EXPECT_EQ(receive()[0].pixels.size(), 20 * width);
    close();
}

TEST_F(SensorLines, can_be_tried_with_register_values_from_the_data_store)
{
    scands_set("SCFG3", 0x12345678);
    scan_sensor_conf conf;
    // Without one of the two paths the setup's assertion would fail.
    conf.enable_external = true;
    scif_sensor_setup(conf);
    EXPECT_EQ(bus_read32(SCFG3), 0x12345678u);
}
