#include "common/imaging/generators/pipe_modes.h"

#include <algorithm>
#include <iterator>

#include "common/base/debug/assert.h"

namespace {

// A print mode's id, and the places of its configurations in pipr_pipe_cfg_array and
// color_pipe_cfg_array. Pages get only the modes that common/pages/modes/print_mode.h names.
struct mode_row {
    std::uint8_t id, pipr_cfg_mode, pipp_cfg_index;
};

constexpr mode_row modes[] = {
    {1, 14, 1},   {3, 15, 0},  {5, 14, 1},   {7, 15, 0},   {9, 29, 1},   {10, 14, 1},  {11, 30, 1},
    {12, 15, 0},  {13, 18, 5}, {14, 2, 5},   {15, 25, 10}, {16, 1, 5},   {17, 24, 5},  {18, 2, 5},
    {19, 3, 5},   {21, 27, 5}, {22, 28, 5},  {23, 31, 1},  {27, 23, 2},  {28, 10, 2},  {29, 10, 3},
    {40, 20, 10}, {41, 7, 10}, {42, 20, 10}, {43, 7, 10},  {44, 21, 10}, {45, 12, 10}, {46, 19, 5},
    {47, 16, 5},  {48, 17, 5}, {49, 22, 5},
};

}  // namespace

pipe_mode pipe_mode_of(std::uint32_t print_mode_id)
{
    auto row = std::ranges::find(modes, print_mode_id, &mode_row::id);
    DBG_ASSERT_VALUE(row != std::end(modes), print_mode_id);
    return {color_pipe_cfg_array[row->pipp_cfg_index], pipr_pipe_cfg_array[row->pipr_cfg_mode]};
}
