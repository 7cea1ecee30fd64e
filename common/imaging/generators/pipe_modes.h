// pipe_modes.h: which configurations of the colour pipeline (PIPP) and of the raster pipeline
// (PIPR) a print mode uses.
#pragma once

#include <cstdint>

#include "common/devices/pipp/pipp.h"
#include "common/devices/pipr/pipr.h"

struct pipe_mode {
    const color_pipe_cfg_t &pipp;
    const pipr_pipe_cfg_t &pipr;
};

// By the id of a print_mode_t. One that has no configurations is a programming error.
pipe_mode pipe_mode_of(std::uint32_t print_mode_id);
