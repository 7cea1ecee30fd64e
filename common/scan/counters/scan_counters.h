// scan_counters.h: how many pages were copied and scanned. Others read the counters as OIDs.
#pragma once

#include <cstdint>

void scan_counter_oids_init();

// All pages that the scanner ever scanned. The scan manager counts them.
struct scan_page_counts {
    std::uint32_t flatbed, feeder;
};
scan_page_counts Scanman_get_fp_scan_counts();
void Scanman_set_fp_scan_counts(const scan_page_counts &counts);
