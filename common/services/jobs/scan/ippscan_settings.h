// ippscan_settings.h: what an eSCL client wants of a scan: the user data of its network job.
//
// The record must last until smjob_create() has returned; the scan keeps a copy.
#pragma once

#include <cstdint>

// The enumerators are indexes of the words in escl_terms.h.
enum escl_format : std::uint8_t { escl_pdf, escl_jpeg };
enum escl_source : std::uint8_t { escl_feeder = 0, escl_platen = 2 };
enum escl_color : std::uint8_t { escl_black_and_white, escl_gray8, escl_rgb24, escl_rgb48 };

struct ippscan_settings_t {
    static constexpr std::uint32_t expected_cookie = 0x6553434C;  // "eSCL"
    static constexpr std::int32_t default_dpi = 150;

    std::uint32_t cookie = expected_cookie;
    // The region, in units of an inch / region_units. By default it is the whole glass.
    std::int32_t height = 3550;
    std::int32_t width = 2550;
    std::int32_t x_offset = 0;
    std::int32_t y_offset = 0;
    std::uint8_t intent = 0;  // has no effect on the scan
    escl_format document_format = escl_jpeg;
    escl_source input_source = escl_platen;
    escl_color color_mode = escl_rgb24;
    std::int32_t x_resolution = default_dpi;  // in dots per inch, both ways
    std::int32_t y_resolution = default_dpi;  // only logged
    std::int32_t region_units = 300;
    std::uint8_t color_space = 0;  // has no effect on the scan
    std::uint8_t duplex = 0;       // has no effect on the scan

    bool is_color() const { return color_mode == escl_rgb24 || color_mode == escl_rgb48; }

    // Converts a length of the region, and rounds to the nearest.
    std::int32_t region_length(std::int32_t length, std::int32_t units_per_inch) const
    {
        return (length * units_per_inch + region_units / 2) / region_units;
    }
};
