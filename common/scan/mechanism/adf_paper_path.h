// adf_paper_path.h: how far a sheet has come through the document feeder during a scan. The
// pipeline keeps this record: see pipe_feeder.h.
#pragma once

#include <cstdint>

#include "common/scan/mechanism/scanmech.h"
#include "common/scan/settings/scanvar.h"

enum adf_page_side : std::uint32_t { adf_front = 1, adf_back = 2 };

struct adf_paper_path {
    bool in_page = false;           // a sheet is at the sensor before the scan line
    std::uint32_t row_counter = 0;  // since the scan began, in rows of the sensor
    // The rows with which the sheet's top and bottom reach the scan line, as soon as the sensor has
    // seen them. A new top sets `bof` to 0, and a new bottom `tof`.
    std::uint32_t tof = 0, bof = 0;
    scan_scale pie_scale;           // from rows of the sensor to those that the client gets
    scan_feeder_margins margins{};  // of the scan's resolution and colour mode
    bool use_duplex = false;
    adf_page_side duplex_page_side = adf_front;
};

// For the beginning of a scan.
adf_paper_path adf_paper_path_init(const scanvar &sv);
void adf_paper_path_debug_log(const adf_paper_path &path);
