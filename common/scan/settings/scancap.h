// scancap.h: what the product's scanner can do.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

constexpr int SCAN_CAP_DPI_MAX = 6;
constexpr int SCAN_CAP_DATA_TYPE_MAX = 20;

struct scancap {
    // Rising, and ended by a 0.
    using dpi_list = std::uint32_t[SCAN_CAP_DPI_MAX];

    bool has_adf;
    bool has_flatbed;
    bool has_duplex;
    bool has_nsensor;  // a second sensor, for the back of a sheet
    dpi_list fb_horiz_dpi, fb_vert_dpi;
    dpi_list adf_horiz_dpi, adf_vert_dpi;
    std::uint8_t scan_data_type[SCAN_CAP_DATA_TYPE_MAX];  // of the enum scan_data_type, up to a 0
};

scancap scancap_get();

// Whether the flatbed (source 0) or the feeder (1) has the resolution.
bool scancap_has_dpi(int source, std::uint32_t dpi);
bool scancap_has_data_type(std::uint8_t type);

// The smallest resolution of the hardware that isn't below `dpi`, or else its largest. Sources are
// those of a scanvar. SCANERR_NO_ENTRY: it has none.
SCANERR scancap_pick_horiz_dpi(int doc_src, std::uint32_t dpi, std::uint32_t &out);
SCANERR scancap_pick_vert_dpi(int doc_src, std::uint32_t dpi, std::uint32_t &out);

// Prints the capabilities in the scan log.
void scancap_dump();
