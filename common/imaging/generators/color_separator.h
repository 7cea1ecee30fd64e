// color_separator.h: taking a page of packed colour through the colour pipeline, strip by strip.
//
// The pipeline takes rows in fours. What is left of a strip comes out with the next; strips that
// are too short for it are gathered, and the last is padded with white that doesn't come out.
#pragma once

#include <cstdint>

#include "common/devices/pipp/pipp.h"
#include "common/devices/pipp/pipp_dma.h"
#include "common/imaging/generators/buffers.h"

constexpr unsigned black_channel = 3;  // of the outputs: cyan, magenta, yellow, black

// Rows with a byte of toner for each pixel, by output channel. A mono configuration has only black.
struct separated_rows {
    buffer_owner buffers[NUM_PIPP_ODMA_CHANNELS];
    strip planes[NUM_PIPP_ODMA_CHANNELS];
};

bool color_pipe_has_four_planes(const color_pipe_cfg_t &cfg);

class color_separator {
public:
    // `rows` lie in `buffer`, which is kept as long as the pipeline reads there. `color_table` is a
    // print mode's. The result may have no rows yet. Returns false when memory is short.
    bool separate(buffer_owner buffer, strip rows, const color_pipe_cfg_t &cfg,
                  const std::uint32_t *color_table, separated_rows &result);

private:
    bool gather(buffer_owner &buffer, strip &rows, std::uint32_t least_rows);
    bool gen_process_pipp_strip(strip rows, const color_pipe_cfg_t &cfg, separated_rows &result);

    row_store gathered_;
    buffer_owner held_input;       // the last strip that went in
    std::uint32_t rows_owed_ = 0;  // have come, and haven't left yet
};
