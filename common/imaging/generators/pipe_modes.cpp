#include "common/imaging/generators/pipe_modes.h"

#include <algorithm>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/pages/modes/print_mode.h"

namespace {

struct mode_row {
    std::uint8_t id;              // of the print mode
    std::uint8_t pipr_cfg_mode;   // index into pipr_pipe_cfg_array, in pipr_configs.cpp
    std::uint8_t pipp_cfg_index;  // index into color_pipe_cfg_array, in pipp.cpp
};

constexpr mode_row modes[] = {
    {print_mode_copy, 14, 1},
    {print_mode_document, 2, 5},
    {print_mode_halftoned, 7, 10},
    // Pages don't get these, of which only the ids are known.
    {3, 15, 0},
    {5, 14, 1},
    {7, 15, 0},
    {9, 29, 1},
    {10, 14, 1},
    {11, 30, 1},
    {12, 15, 0},
    {13, 18, 5},
    {15, 25, 10},
    {16, 1, 5},
    {17, 24, 5},
    {18, 2, 5},
    {19, 3, 5},
    {21, 27, 5},
    {22, 28, 5},
    {23, 31, 1},
    {27, 23, 2},
    {28, 10, 2},
    {29, 10, 3},
    {40, 20, 10},
    {42, 20, 10},
    {43, 7, 10},
    {44, 21, 10},
    {45, 12, 10},
    {46, 19, 5},
    {47, 16, 5},
    {48, 17, 5},
    {49, 22, 5},
};

}  // namespace

pipe_mode pipe_mode_of(std::uint32_t print_mode_id)
{
    auto row = std::ranges::find(modes, print_mode_id, &mode_row::id);
    DBG_ASSERT_VALUE(row != std::end(modes), print_mode_id);
    return {color_pipe_cfg_array[row->pipp_cfg_index], pipr_pipe_cfg_array[row->pipr_cfg_mode]};
}
