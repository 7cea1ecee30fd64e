// scan_counts.h: all pages that the scanner ever scanned. The scan manager counts them, and the
// copier's settings (common/copy/settings), where these functions are defined, keep them.
#pragma once

#include <cstdint>

struct scan_page_counts {
    std::uint32_t flatbed, feeder;
};
scan_page_counts Scanman_get_fp_scan_counts();
void Scanman_set_fp_scan_counts(const scan_page_counts &counts);
