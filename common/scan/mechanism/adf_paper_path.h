// adf_paper_path.h: how far a sheet has come through the document feeder during a scan. The
// pipeline counts rows from the sensor before the scan line.
#pragma once

#include <cstdint>

#include "common/scan/mechanism/scanmech.h"
#include "common/scan/settings/scanvar.h"

struct adf_paper_path {
    bool in_page = false;  // paper is in the path
    std::uint32_t row_counter = 0;
    // The rows at which the sensor saw the sheet's top and bottom. 0: not yet.
    std::uint32_t tof = 0, bof = 0;
    scan_scale pie_scale;
    scan_feeder_margins margins{};  // of the scan's resolution and colour mode
    bool use_duplex = false;
    std::uint32_t duplex_page_side = 1;  // 1 front, 2 back
};

adf_paper_path adf_paper_path_init(const scanvar &sv);
void adf_paper_path_debug_log(const adf_paper_path &path);
