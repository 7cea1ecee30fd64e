// cal_strip.h: makes one clean line of many rows of the white strip.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/calibration/cal_pass.h"

// The middle value of each column over the first 60 rows, at most. Noise and dust don't count in
// it.
void average_lines(const std::uint16_t *samples, std::uint32_t num_rows,
                   std::span<std::uint16_t> line);

// Finds 60 rows that lie well inside the strip, from `start` to before `end`. The samples are `nr`
// rows of `ppr` pixels; fewer than 60 rows are all taken.
cal_error find_cal_strip(const std::uint16_t *samples, std::uint32_t ppr, std::uint32_t nr,
                         std::uint32_t &start, std::uint32_t &end);
