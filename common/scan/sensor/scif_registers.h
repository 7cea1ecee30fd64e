// scif_registers.h: the registers of the scan interface. See scif.h for what it does, and the scan
// sensor's record in scansen.h for the timing.
#pragma once

#include <cstdint>

constexpr std::uint32_t scif_base = 0xF9640000;

enum scif_register : std::uint32_t {
    // The sensor's configuration.
    SCFG1 = scif_base + 0x00,
    SCFG2 = scif_base + 0x04,
    SCFG3 = scif_base + 0x08,
    SCTRL = scif_base + 0x0C,   // control
    SCMD = scif_base + 0x10,    // queues a command
    SSTAT = scif_base + 0x14,   // status
    SIACK = scif_base + 0x18,   // acknowledges interrupts
    SCANX = scif_base + 0x1C,   // a line's width in pixels, minus 1
    SCYCLE = scif_base + 0x20,  // unknown
    // Edges of the pulses that start a line.
    STCFG1 = scif_base + 0x24,
    STCFG2 = scif_base + 0x28,
    STCFG3 = scif_base + 0x2C,
    STCFG4 = scif_base + 0x30,
    // Edges of the clocks in a pixel's period: the sensor's, and the analog front end's.
    CCFG = scif_base + 0x34,
    SCLK1 = scif_base + 0x38,
    SCLK2 = scif_base + 0x3C,
    SCLK3 = scif_base + 0x40,
    SCLK4 = scif_base + 0x44,
    SCLK5 = scif_base + 0x48,
    SCLK6 = scif_base + 0x4C,
    ACLK1 = scif_base + 0x50,
    ACLK2 = scif_base + 0x54,
    ACLK3 = scif_base + 0x58,
    ACLK4 = scif_base + 0x5C,
    ACLK5 = scif_base + 0x60,
    ACLK6 = scif_base + 0x64,
    // What the front end's data lines do in a pixel's period.
    LDATA10 = scif_base + 0x68,
    LDATA20 = scif_base + 0x70,
    LDATA30 = scif_base + 0x78,
    LDATA40 = scif_base + 0x80,
    LDATA50 = scif_base + 0x88,
    LDATA60 = scif_base + 0x90,
    // The sequence of the pixels.
    PSEQ1 = scif_base + 0x98,
    PSEQ2 = scif_base + 0x9C,
    BPWM = scif_base + 0xA0,    // unknown
    MCFG = scif_base + 0xA4,    // what the first line waits for
    AFEPC = scif_base + 0xAC,   // unknown
    CFGARB = scif_base + 0xB4,  // the paths from the sensor
    // Red, green and blue: from which pixel of a line to which the LED is lit, and its duty.
    LED0 = scif_base + 0xB8,
    LED1 = scif_base + 0xC0,
    LED2 = scif_base + 0xC8,
    LPWMCFG = scif_base + 0xD0,
    LPWM0 = scif_base + 0xD8,
    LPWM1 = scif_base + 0xE0,
    LPWM2 = scif_base + 0xE8,
};

constexpr unsigned scfg2_color_bit = 31;

// Bits of CFGARB.
constexpr unsigned cfgarb_parallel_bit = 0;
constexpr unsigned cfgarb_second_sensor_bit = 1;
constexpr unsigned cfgarb_external_bit = 16;
