// scan_config.h: switches for tests, which hold for every scan until they are changed. The command
// "scan config" sets them between scans; they are lost at power-off. NOQUAD, NOBPR, NOJOBNOTCH,
// SCANFROMHOME, NOESD, NOPS, PP_FORCE and PP_ON change nothing.
#pragma once

#include <cstdint>

enum scan_config_flag : std::uint32_t {
    SCAN_CONFIG_NOXMARGINS = 0x1,  // rows have the sensor's whole width
    SCAN_CONFIG_NOPC = 0x2,        // no pixel correction at all
    SCAN_CONFIG_NOPRNU = 0x4,      // the pixels' gains aren't evened out
    SCAN_CONFIG_NODSNU = 0x8,      // the pixels' dark levels aren't evened out
    SCAN_CONFIG_NOQUAD = 0x10,
    SCAN_CONFIG_PIPENET = 0x40,    // scans end at once, without a page
    SCAN_CONFIG_NOCAL = 0x80,      // nothing is calibrated, and earlier results aren't used
    SCAN_CONFIG_ICEFILE = 0x100,   // a picture takes the sensor's place: common/scan/test_input
    SCAN_CONFIG_NOPIE = 0x400,     // no image enhancement
    SCAN_CONFIG_NOLEDS = 0x800,    // the LEDs stay dark
    SCAN_CONFIG_CALONLY = 0x1000,  // scans end after their calibration
    SCAN_CONFIG_NOBPR = 0x2000,
    SCAN_CONFIG_NOJOBNOTCH = 0x4000,
    SCAN_CONFIG_SCANFROMHOME = 0x8000,
    SCAN_CONFIG_FAKESCAN = 0x10000,  // pages are made up, without sensor and mechanism
    SCAN_CONFIG_NOCISX = 0x20000,    // the interleave block stays in bypass
    SCAN_CONFIG_KEEP_CAL = 0x40000,  // the next scan of the job uses the same calibration
    SCAN_CONFIG_NOESD = 0x80000,
    SCAN_CONFIG_NOPS = 0x100000,
    SCAN_CONFIG_PP_FORCE = 0x200000,
    SCAN_CONFIG_PP_ON = 0x400000,
    SCAN_CONFIG_PIPEDRAIN = 0x800000,  // the pipeline gets no new memory
    SCAN_CONFIG_PRTEST = 0x1000000,    // PIPEDRAIN comes and goes, so that scans pause and resume
};

std::uint32_t scan_get_debug_flags();
void scan_set_debug_flags(std::uint32_t flags);
// Changes these bits alone.
void scan_set_debug_flag(std::uint32_t flags, bool on);
inline void scan_set_keep_cal(bool on)
{
    scan_set_debug_flag(SCAN_CONFIG_KEEP_CAL, on);
}
