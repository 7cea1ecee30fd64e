// bed.h: what the start-up has found out about the scanner's bed, and the margins that follow.
#pragma once

#include <cstdint>

#include "common/scan/mechanism/scanmech.h"
#include "common/scan/mechanism/smech.h"

// Places are lines of 600 dpi from the carriage's stop. The bed has, from there on: the feeder's
// window, a dark frame, a white strip with the black mark on it, and the glass. The getters below
// need bed_set_mark() first.

constexpr std::int32_t feeder_window_line = 45;
// Where the sensor looks for the mark.
constexpr std::int32_t notch_scan_line = 130;

// Where the white strip is measured: the place for passes that stand, and the first line of those
// that move.
std::int32_t bed_get_calibration_line();
std::int32_t bed_get_strip_line();
// Where the glass begins for pages of that copy layout.
std::int32_t bed_get_page_line(smech_copy_layout layout, std::uint32_t dpi);

// The mark's edges as smech_notch_find() gives them. The flatbed's and the feeder's left margins
// follow from them, too.
void bed_set_mark(unsigned upper, unsigned right);

// What the feeder's sheets are scanned for. Each use has margins of its own.
enum class feeder_use { scan, copy, two_in_one };

// The record names a resolution and a colour mode, and gets or gives the margins of that row.
// SCANERR_NO_ENTRY: there is no such row.
SCANERR bed_get_flatbed_margins(scan_flatbed_margins &margins);
SCANERR bed_set_flatbed_margins(scan_flatbed_margins &margins);
SCANERR bed_get_feeder_margins(feeder_use use, scan_feeder_margins &margins);
SCANERR bed_set_feeder_margins(feeder_use use, scan_feeder_margins &margins);
