// scif_registers.h: the registers of the scan interface. See scif.h for what it does, and the scan
// sensor's record in scansen.h for the timing.
#pragma once

#include <cstdint>

#include "common/devices/registers/registers.h"

constexpr std::uint32_t scif_base = 0xF9640000;

enum scif_register : std::uint32_t {
    SCFG1 = scif_base + 0x00,   // scan_sensor_conf::flags and fields
    SCFG2 = scif_base + 0x04,   // colour, LEDs, the pixel's period
    SCFG3 = scif_base + 0x08,   // scan_sensor_conf::codes
    SCTRL = scif_base + 0x0C,   // clock, execution of commands, interrupts, reset
    SCMD = scif_base + 0x10,    // queues a command
    SSTAT = scif_base + 0x14,   // SCIF_SSTAT_...
    SIACK = scif_base + 0x18,   // acknowledges what SSTAT says
    SCANX = scif_base + 0x1C,   // the line's pixels, less 1
    SCYCLE = scif_base + 0x20,  // not known
    STCFG1 = scif_base + 0x24,  // scan_sensor_conf::line_start
    STCFG2 = scif_base + 0x28,  // the sensor's start pulse
    STCFG3 = scif_base + 0x2C,  // scan_sensor_conf::more_starts
    STCFG4 = scif_base + 0x30,
    CCFG = scif_base + 0x34,   // scan_sensor_conf::clock_flags and clock_places
    SCLK1 = scif_base + 0x38,  // edges of the sensor's clocks
    SCLK2 = scif_base + 0x3C,
    SCLK3 = scif_base + 0x40,
    SCLK4 = scif_base + 0x44,
    SCLK5 = scif_base + 0x48,
    SCLK6 = scif_base + 0x4C,
    ACLK1 = scif_base + 0x50,  // edges of the front end's clocks
    ACLK2 = scif_base + 0x54,
    ACLK3 = scif_base + 0x58,
    ACLK4 = scif_base + 0x5C,
    ACLK5 = scif_base + 0x60,
    ACLK6 = scif_base + 0x64,
    LDATA10 = scif_base + 0x68,  // steps of the front end's data lines, two each
    LDATA20 = scif_base + 0x70,
    LDATA30 = scif_base + 0x78,
    LDATA40 = scif_base + 0x80,
    LDATA50 = scif_base + 0x88,
    LDATA60 = scif_base + 0x90,
    PSEQ1 = scif_base + 0x98,  // scan_sensor_conf::sequence
    PSEQ2 = scif_base + 0x9C,
    BPWM = scif_base + 0xA0,     // not known
    MCFG = scif_base + 0xA4,     // which motor the first line waits for
    AFEPC = scif_base + 0xAC,    // not known
    CFGARB = scif_base + 0xB4,   // the paths from the sensor: see below
    LED0 = scif_base + 0xB8,     // red: from which pixel to which of a line it is lit
    LED1 = scif_base + 0xC0,     // green
    LED2 = scif_base + 0xC8,     // blue
    LPWMCFG = scif_base + 0xD0,  // the period of the LEDs' PWM
    LPWM0 = scif_base + 0xD8,    // how much of that each LED is lit
    LPWM1 = scif_base + 0xE0,
    LPWM2 = scif_base + 0xE8,
};

// Fields of SCFG2.
constexpr unsigned scfg2_color_bit = 31;
constexpr unsigned scfg2_red_led_bit = 16, scfg2_green_led_bit = 17, scfg2_blue_led_bit = 18;
constexpr register_place scfg2_pixel_period{0, 8};  // in scan clocks, less 1

// Fields of MCFG.
constexpr register_place mcfg_line_start{13, 2};  // scif_line_start
constexpr unsigned mcfg_flatbed_bit = 11;

// Fields of LED0 to LED2.
constexpr register_place led_on_pixel{16, 16}, led_off_pixel{0, 16};

// Field of LPWMCFG.
constexpr register_place lpwmcfg_period{16, 16};

// Fields of LPWM0 to LPWM2. What the upper one means isn't known.
constexpr register_place lpwm_lit{0, 16};
constexpr register_field lpwm_upper_half{16, 16, 1};

// Bits of CFGARB. The first and the last open the two paths from the sensor, of which a scan needs
// at least one. How these differ isn't known.
constexpr unsigned cfgarb_parallel_bit = 0;
constexpr unsigned cfgarb_second_sensor_bit = 1;
constexpr unsigned cfgarb_external_bit = 16;
