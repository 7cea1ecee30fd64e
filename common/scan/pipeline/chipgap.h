// chipgap.h: fills the gaps between the chips of the image sensor.
//
// The sensor's chips lie end to end, and where two meet, a line lacks one pixel. Rows are put
// together again from the segments between the gaps, with the mean of both neighbours in each gap.
// The far end of a row is cut off by as many pixels.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

// In sensor pixels, dummies too: the first gap, and the distance between two (0: there is one
// alone). Each is at most 65536, or SCANERR_INVALID_PARAM is returned.
SCANERR chipgap_set_params(std::uint32_t first_gap, std::uint32_t segsize);
void chipgap_get_params(std::uint32_t &first_gap, std::uint32_t &segsize);

// For each scan, before its first row: rows reach from sensor pixel `left` to `right`, both
// included, and have 8 or 16 bits a pixel.
void chipgap_precalculate_segment_positions(std::uint32_t left, std::uint32_t right,
                                            std::uint32_t bits_per_pixel);
// Write the row with its gaps filled to `dst_row`, and halt when that is too short.
void chipgap_interpolate_row_8(const std::uint8_t *src_row, std::uint8_t *dst_row,
                               std::uint32_t dst_row_bytes);
void chipgap_interpolate_row_16(const std::uint8_t *src_row, std::uint8_t *dst_row,
                                std::uint32_t dst_row_bytes);

// Prints where the segments of the rows lie, before and after.
void chipgap_dump_segments();
