// piehp.h: the halftone stage: it turns grey rows into rows of 1, 2 or 4 bits a pixel. See
// row_stage.h.
//
// Dark pixels become set bits, or clear ones with scanvar::hp_alg_invert_data. At 2 and 4 bits all
// bits of a pixel are alike.
#pragma once

#include <cstdint>

#include "common/scan/pipeline/row_stage.h"
#include "common/scan/settings/scanvar.h"

// The messages for finished buffers of its read side and its write side.
constexpr std::uint32_t SMSG_HP_RDMA_DATA = 50;
constexpr std::uint32_t SMSG_HP_WDMA_DATA = 51;

// The length of a grey row and of the row that is made of it. Both are padded to what a DMA takes.
struct piehp_row {
    std::int32_t pixels_in, pixels_out, bytes_in, bytes_out;

    bool operator==(const piehp_row &) const = default;
};
// For rows of `ppr` grey pixels, and `bpp` bits a pixel in the new ones. Doubling gives two pixels
// for each.
piehp_row piehp_calc_row(std::int32_t ppr, std::uint32_t bpp, bool doubling);

extern row_stage piehp;

void piehp_onetime_init();
// Opens both sides for a scan, with `buffers` buffers for the new rows. Returns false when memory
// is short.
bool piehp_open(const scanvar &sv, const piehp_row &row, int buffers, std::int32_t total_rows,
                std::uint32_t rows_per_buffer);
