// panel_scan.h: the values of the control panel's scan settings. The panel stores them, and a
// report prints them.
#pragma once

#include <cstdint>

enum scan_resolution_index : std::uint8_t { scan_75_dpi, scan_150_dpi, scan_300_dpi, scan_600_dpi };
constexpr std::uint32_t scan_resolutions[] = {75, 150, 300, 600};  // by scan_resolution_index

enum scan_color : std::uint8_t { scan_mono, scan_grey, scan_in_color };
enum scan_format : std::uint8_t { scan_jpeg, scan_tiff, scan_pdf };
// The panel doesn't offer landscape A5, cards and 173 by 249 mm.
enum scan_scope : std::uint8_t {
    scan_full_platen,
    scan_a4,
    scan_a5,
    scan_a5_landscape,
    scan_b5,
    scan_letter,
    scan_card,
    scan_legal,
    scan_folio,
    scan_173_by_249_mm,
};
