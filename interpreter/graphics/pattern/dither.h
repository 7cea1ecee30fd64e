// dither.h: dither matrices that jobs download, and copies of the built-in one that PCL XL turns
// with its page.
//
// A pixel gets ink when its gray (0 is white) plus its threshold reaches 256. PDI1.udditherID names
// an entry of the table that goes with the render method.
#pragma once

#include <cstdint>

#include "interpreter/graphics/pattern/table.h"

struct PDIditherMatrix {
    PDIipoint size;
    PDIowned<std::uint8_t[]> threshMat;  // row by row
};

constexpr bool PDIisUserHalftone(int method)
{
    return method == RM_UserHalftone || method == RM_MonoUserHalftone;
}

// A downloaded matrix.
struct uddp {
    bool inUse() const { return usecount > 0 || thresh[0].threshMat; }

    std::int32_t usecount;      // palettes and graphics states that select the matrix
    std::uint8_t num_planes;    // 1 or 3
    PDIditherMatrix thresh[3];  // a gray device uses the first
};

extern PDItable<uddp, 128, 128> pUDDP_table;

bool PDI1setupUDDTable();
void PDI1freeUDDTable();

// An empty entry, for the caller to fill, or PDI1_NO_ENTRY. Entries that nobody selects are freed
// when room is needed: give the new one a use before the next allocation.
int PDI1_next_uddp();

// Frees the matrices that nobody selects, or all. Returns their number.
int PDI1releaseUDDMatrices(bool all);

// Enters a matrix with one use. Returns its index, or PDI1_NO_ENTRY.
int PDIXLaddUDD(PDIditherMatrix matrix);

// The built-in cell of RM_PCLGrayHalftone, turned with a page of PCL XL.
struct ADJ_DITH_MATRIX {
    bool inUse() const { return method != RM_HalftoneNum; }

    std::int32_t usecount = 0;
    PDIipoint anchor{};
    PDIrotation rotation = RotNone;
    std::uint8_t method = RM_HalftoneNum;
    int depth = 0;             // of the page: the built-in cell has other thresholds for each
    PDIditherMatrix matrix{};  // without thresholds when the built-in cell serves as it is
};

extern PDItable<ADJ_DITH_MATRIX, 4, 4> pAdjDithMat_table;

bool PDIsetupAdjDithMatTable();
void PDIfreeAdjDithMatTable();
int PDIfreeAdjDithMatEntries(bool all);  // or those that nobody selects; returns their number

// The entry with these values, or PDI1_NO_ENTRY. One that is `created` has one use; one that was
// found doesn't get another.
int PDIgetAdjDithMatEntry(int method, PDIrotation rotation, PDIipoint anchor, bool &created);

// Shifts a downloaded matrix right and down by the amounts of `origin`, whatever their signs, or
// gives an adjusted entry its turned copy.
void PDIadjustDitherMatrix(int method, int index, PDIrotation rotation, PDIipoint origin);

// Count the uses of an entry in the table of the method. Other methods have none.
void PDIXLholdDither(int method, int dindex);
void PDIXLreleaseDither(int method, int dindex);

// A counter that changes whenever the thresholds of an index may have changed.
std::uint32_t PDI1ditherGeneration();
